/*
 * Moves a chunk between three states: idle with packed words, being written through a ChunkWriter,
 * and being read through pointers into the packed words. Writing takes the words away and Finish
 * packs them again, so words and writer are not set together. Sections form a chain: each starts
 * with its tag and the position of the next section, 0 for the last. Searches follow that chain,
 * and appending another chunk shifts its links and listed positions to their new place.
 */
#include "Sources/files/QXChunk.h"

#include "Sources/files/QXChunkFormat.h"

#include <algorithm>
#include <cassert>

namespace {
// A run mark isn't a position and stays as it is: with offset 10, the entries 3, mark, 7 become
// 13, mark, 17.
void AppendPositions(JxArray<std::uint32_t>& list, const QXPositionList& added, int offset)
{
    for (int i = 0; i < added.count; ++i) {
        const std::uint32_t entry = added.entries[i];
        list.PushBack(entry == QXPositionList::RunMark ? entry : entry + static_cast<std::uint32_t>(offset));
    }
}
} // namespace

std::unique_ptr<QXChunk> QXNewChunk(QXClassId ownerClass, QXSceneFile* file)
{
    return std::make_unique<QXChunk>(ownerClass, file);
}

std::unique_ptr<QXChunk> QXCopyChunk(const QXChunk& source)
{
    std::unique_ptr<QXChunk> copy = QXNewChunk(0);
    copy->CopyFrom(source);
    return copy;
}

QXChunk::QXChunk(QXClassId ownerClass, QXSceneFile* file)
    : ownerClass(static_cast<std::int8_t>(ownerClass)), file(file)
{
    if (file != nullptr)
        options |= QXChunkOptions::BoundToFile;
}

QXChunk::~QXChunk() = default;

void QXChunk::CopyFrom(const QXChunk& source)
{
    if (this == &source)
        return;
    // This also clears the damage flag, so that TakeHeader takes over the source's flag instead of
    // adding it to an old one.
    Reset();
    ownerClass = source.ownerClass;
    referencesAreSavedIds = false;
    TakeHeader(source);
    // A source that is being written stays so; the copy gets packed words and no writer.
    if (source.writer != nullptr)
        SetContent(source.writer->Layout());
    else if (source.words != nullptr)
        SetContent(source.Layout());
    if (source.reader.data == nullptr)
        return;
    BeginReading();
    // The copy has its own memory, so the read position is carried over as an offset, not as a
    // pointer.
    reader.next += source.Position();
    reader.lastSection = source.reader.lastSection;
}

void QXChunk::Reset()
{
    ownerClass = 0;
    damaged = false;
    // The binding to the file and the choice about unsaved references outlive a reset.
    options &= static_cast<std::uint8_t>(~(QXChunkOptions::Lists | QXChunkOptions::InMemory));
    words = nullptr;
    ownWords.Free();
    reader = {};
    writer.reset();
}

void QXChunk::SetKeepUnsavedReferences(bool keep)
{
    options &= static_cast<std::uint8_t>(~QXChunkOptions::KeepsUnsavedReferences);
    if (keep)
        options |= QXChunkOptions::KeepsUnsavedReferences;
}

int QXChunk::PayloadSize() const
{
    return 4 * (writer != nullptr ? writer->Size() : Layout().dataSize);
}

int QXChunk::Position() const
{
    return writer != nullptr ? writer->Position() : static_cast<int>(reader.next - reader.data);
}

QXChunkLayout QXChunk::Layout() const
{
    return QXReadPackedWords(options, formatVersion, words);
}

void QXChunk::SetContent(const QXChunkLayout& content)
{
    SetWords(content.ListOptions(), QXPackWords(content));
}

void QXChunk::SetWords(std::uint32_t lists, QXWordBlock packed)
{
    // From here on the words are the chunk's own, so a mark for borrowed ones must go.
    options &= static_cast<std::uint8_t>(~(QXChunkOptions::Lists | QXChunkOptions::InMemory));
    options |= lists;
    ownWords = std::move(packed);
    words = ownWords.begin();
}

/// All of the header but the owner class.
void QXChunk::TakeHeader(const QXChunk& other)
{
    objectVersion = other.objectVersion;
    formatVersion = other.formatVersion;
    options = static_cast<std::uint8_t>(other.options & ~QXChunkOptions::InMemory);
    file = other.file;
    // Damage adds up: taking in an intact chunk doesn't clear it.
    damaged = damaged || other.damaged;
}

void QXChunk::BeginWriting()
{
    // Reset sets the owner class to 0, so it is kept across the call.
    const std::int8_t owner = ownerClass;
    Reset();
    ownerClass = owner;
    formatVersion = QXChunkFormats::Current;
    writer = std::make_unique<ChunkWriter>();
}

/// Starts writing behind the content that the chunk has.
void QXChunk::ContinueWriting()
{
    if (writer != nullptr)
        return;
    if (words == nullptr)
        return BeginWriting();
    // The writer copies the content out of the old words, which may be freed only after this.
    writer = std::make_unique<ChunkWriter>(Layout());
    options &= static_cast<std::uint8_t>(~QXChunkOptions::InMemory);
    words = nullptr;
    ownWords.Free();
    reader = {};
}

void QXChunk::Finish()
{
    if (writer != nullptr) {
        const std::uint32_t lists = writer->Layout().ListOptions();
        SetWords(lists, writer->Pack());
    }
    writer.reset();
    reader = {};
}

void QXChunk::BeginReading()
{
    // Must come first: during writing words is null, and Layout would find no content.
    Finish();
    const QXChunkLayout layout = Layout();
    reader = {layout.data, layout.data, layout.data + layout.dataSize};
}

void QXChunk::BeginSection(std::uint32_t tag)
{
    if (writer == nullptr)
        BeginWriting();
    // A first section with 3 words of content fills positions 0 to 4: tag, link, content. The next
    // one starts at 5, and 5 is then written into the link at position 1.
    const int section = writer->Position();
    assert(writer->lastSection >= 0 || section == 0); // the chain begins with the first word
    if (writer->lastSection >= 0)
        writer->Data()[writer->lastSection + 1] = static_cast<std::uint32_t>(section);
    writer->lastSection = section;
    PutDword(tag);
    PutDword(0);
}

/// Walks the chain of sections from one section up to another, which is left out; -1 stands for its end.
int QXChunk::FindSectionBetween(int first, int last, std::uint32_t tag) const
{
    const int dataSize = static_cast<int>(reader.end - reader.data);
    for (int section = first; section >= 0 && section != last;
         section = QXNextSection(reader.data, dataSize, section))
        if (reader.data[section] == tag)
            return section;
    return -1;
}

bool QXChunk::FindSection(std::uint32_t tag)
{
    if (reader.data == nullptr)
        BeginReading();
    const int dataSize = static_cast<int>(reader.end - reader.data);
    if (dataSize < 2)
        return false;

    // Objects look for their sections in the order in which they wrote them.
    const int start = QXNextSection(reader.data, dataSize, reader.lastSection);
    // With sections at 0, 5 and 9 and the last hit at 5, this looks at 9 and the second walk at 0
    // and 5. After a hit in the last section start is -1, so this walk is empty and the second
    // covers the whole chain.
    int section = FindSectionBetween(start, -1, tag);
    if (section < 0)
        section = FindSectionBetween(0, start, tag);
    if (section < 0)
        return false;
    reader.lastSection = section;
    reader.next = reader.data + section + 2;
    return true;
}

int QXChunk::FindSectionWithSize(std::uint32_t tag)
{
    if (reader.data == nullptr)
        BeginReading();
    const int dataSize = static_cast<int>(reader.end - reader.data);
    const int section = dataSize < 2 ? -1 : FindSectionBetween(0, -1, tag);
    if (section < 0)
        return -1;
    reader.lastSection = section;
    reader.next = reader.data + section + 2;
    const int next = QXNextSection(reader.data, dataSize, section);
    // The two words for tag and link don't count: a section at 5 followed by one at 9 has 4 * (9 -
    // 5 - 2) = 8 bytes.
    return 4 * ((next < 0 ? dataSize : next) - section - 2);
}

void QXChunk::AbsorbChunk(std::unique_ptr<QXChunk> other)
{
    if (other == nullptr)
        return;
    if (PayloadSize() > 0)
        return AppendChunk(*other);

    // The other chunk's writer, often null, replaces this one below, so the state is noted to
    // resume writing behind the absorbed words.
    const bool wasWriting = writer != nullptr;
    TakeHeader(*other);
    // TakeHeader drops the marks for borrowed memory, but here the words themselves move over and
    // their marks must come along.
    options = other->options;
    words = other->words;
    ownWords = std::move(other->ownWords);
    reader = other->reader;
    writer = std::move(other->writer);
    if (wasWriting)
        ContinueWriting();
}

void QXChunk::AppendChunk(QXChunk& other)
{
    // Ends any writing in the other chunk, so that its Layout describes packed words.
    other.BeginReading();
    ContinueWriting();
    const QXChunkLayout added = other.Layout();
    const int ownFormat = formatVersion;
    TakeHeader(other);
    // Without added data the words here keep their own format number; otherwise the other chunk's
    // number applies to the whole.
    if (added.dataSize == 0) {
        formatVersion = static_cast<std::uint8_t>(ownFormat);
        return;
    }

    const int start = writer->Position();
    writer->MakeRoom(added.dataSize);
    // Taken after MakeRoom, which may move the memory.
    std::uint32_t* const data = writer->next;
    writer->next = std::copy_n(added.data, added.dataSize, data);
    if (writer->lastSection >= 0)
        writer->Data()[writer->lastSection + 1] = static_cast<std::uint32_t>(start);
    // Rebuilds the copied links. With start 10 and added sections at 0 and 5, the first link
    // becomes 15, the second 0, and lastSection ends at 15, where the next section will be linked.
    for (int section = added.dataSize < 2 ? -1 : 0; section >= 0;) {
        const int next = QXNextSection(added.data, added.dataSize, section);
        data[section + 1] = next < 0 ? 0 : static_cast<std::uint32_t>(start + next);
        writer->lastSection = start + section;
        section = next;
    }
    AppendPositions(writer->references, added.references, start);
    AppendPositions(writer->nestedChunks, added.nestedChunks, start);
    AppendPositions(writer->managerValues, added.managerValues, start);
}
