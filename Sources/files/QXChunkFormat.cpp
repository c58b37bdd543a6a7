/*
 * Defines how chunks lie in memory and in files, and walks through chunks nested in one another. A
 * packed chunk is the data size, the data, and then a count and entries for each list whose option
 * bit is set; older headers and nested chunks keep the sizes together in front instead. Loading
 * first checks the sizes against the bytes at hand, and only then are layouts, which are plain
 * pointers into the words, built from them. The position lists lead the walk to nested chunks, and
 * bad positions or sizes end it early.
 */
#include "Sources/files/QXChunkFormat.h"

#include "Sources/files/QXChunk.h"

#include <algorithm>
#include <cstring>

namespace {
// Bounds the recursion, so that deeply nested data can't use up the stack.
constexpr int MostLevels = 1000;
constexpr int HeaderBytes = 4;

// The lists of a packed chunk in their order.
constexpr struct
{
    // The order is that of storage, not of the option bits, and has to match the one in
    // ChunkWriter::Pack.
    std::uint32_t option;
    QXPositionList QXChunkLayout::*list;
} PackedLists[] = {
    {QXChunkOptions::HasReferences, &QXChunkLayout::references},
    {QXChunkOptions::HasNestedChunks, &QXChunkLayout::nestedChunks},
    {QXChunkOptions::HasManagerValues, &QXChunkLayout::managerValues},
};

int ReadWord(const void* words, std::size_t index)
{
    // Copied bytewise because stored chunks may start at an address that isn't a multiple of 4.
    std::int32_t value;
    std::memcpy(&value, static_cast<const std::uint8_t*>(words) + 4 * index, 4);
    return value;
}

/// Sizes as headers hold them whose lists follow the data without counts.
struct HeaderSizes
{
    int data;
    int references;
    int nestedChunks;
    int managerValues;

    /// Words of data and lists; -1 when a size is negative.
    std::int64_t Sum() const
    {
        // Checked before adding, since a negative size could cancel out a large one and give a
        // plausible sum.
        if (std::min({data, references, nestedChunks, managerValues}) < 0)
            return -1;
        return std::int64_t{data} + references + nestedChunks + managerValues;
    }

    // The parts lie back to back. With 10 data words, 2 references and 1 nested chunk the lists
    // start at words 10, 12 and 13. Nothing is checked here; the caller compares Sum with the
    // available words first.
    QXChunkLayout Place(int formatVersion, std::uint32_t* words) const
    {
        QXChunkLayout layout{formatVersion, words, data, {}, {}, {}};
        layout.references = {words + data, references};
        layout.nestedChunks = {layout.references.entries + references, nestedChunks};
        layout.managerValues = {layout.nestedChunks.entries + nestedChunks, managerValues};
        return layout;
    }
};

/// What the header of a stored chunk says. Data of older formats are stored only when they mean the same
/// today.
std::uint8_t StoredFormat(std::uint8_t formatVersion)
{
    // LoadOldHeader repacks old content in today's arrangement, so when stored it must be
    // announced with a header number that leads to LoadPackedWords.
    const bool hasOldHeader = formatVersion <= QXChunkFormats::LastWithOldHeader;
    return hasOldHeader ? std::uint8_t{QXChunkFormats::Current} : formatVersion;
}

int VisitLevel(const std::function<int(const QXChunkLayout&)>& visitor, const QXChunkLayout& layout,
               int level)
{
    // A container is visited before the chunks nested in it, and the sum adds up what the visitor
    // answers for each.
    int sum = visitor(layout);
    if (level == MostLevels)
        return sum;
    QXPositionWalk walk(layout, layout.nestedChunks);
    while (walk.Next()) {
        // A run starts with its count, and an item takes at least one word. A count that can't fit
        // ends the walk of this container, with the sum so far.
        const int count = walk.IsRun() ? walk.RunCount(1) : 1;
        if (count < 0)
            return sum;
        // In a run the first item stands behind the count word.
        int position = walk.Position() + (walk.IsRun() ? 1 : 0);
        for (int i = 0; i < count; ++i) {
            const QXNestedChunk nested = QXReadNestedChunk(layout, position);
            if (nested.kind == QXNestedChunk::Damaged)
                return sum;
            // Null chunks and those with data only aren't visited, but their extent is still
            // stepped over to reach the next item.
            if (nested.kind == QXNestedChunk::Complete)
                sum += VisitLevel(visitor, nested.layout, level + 1);
            position += nested.extent;
        }
        walk.Pass(position);
    }
    return sum;
}
} // namespace

int QXCountPackedWords(std::uint32_t options, const void* words, std::size_t available)
{
    // Adds up count words and contents part by part. A data size of 3 and one list of 2 entries
    // give 1 + 3 + 1 + 2 = 7 words.
    std::size_t total = 0;
    const auto add = [&](bool present) {
        if (!present)
            return true;
        // The bound is tested before the count is read; a missing count becomes -1 and fails like
        // a negative one.
        const int count = total < available ? ReadWord(words, total) : -1;
        total += 1 + static_cast<std::size_t>(std::max(count, 0));
        return count >= 0 && total <= available;
    };
    bool sound = add(true);
    // Stops at the first bad part, since the place of each count depends on the sizes before it.
    for (const auto& entry : PackedLists)
        sound = sound && add((options & entry.option) != 0);
    return sound && total <= QXMaxChunkWords ? static_cast<int>(total) : -1;
}

QXChunkLayout QXReadPackedWords(std::uint32_t options, int formatVersion, std::uint32_t* words)
{
    QXChunkLayout layout;
    layout.formatVersion = formatVersion;
    if (words == nullptr)
        return layout;
    // Sizes and counts are taken as they stand, so words from outside must have passed
    // QXCountPackedWords with the same options.
    layout.dataSize = static_cast<int>(words[0]);
    layout.data = words + 1;
    const std::uint32_t* next = layout.data + layout.dataSize;
    for (const auto& entry : PackedLists) {
        if ((options & entry.option) == 0)
            continue;
        // The count is present only when the option bit is set; a wrong bit would make other words
        // be read as a count.
        const int count = static_cast<int>(*next);
        layout.*entry.list = {next + 1, count};
        next += 1 + count;
    }
    return layout;
}

std::uint32_t QXChunkLayout::ListOptions() const
{
    std::uint32_t options = 0;
    // Empty lists get no bit, just as packing leaves out their count, so that reader and writer
    // agree on what follows the data.
    for (const auto& entry : PackedLists)
        options |= (this->*entry.list).count > 0 ? entry.option : 0;
    return options;
}

QXWordBlock QXPackWords(const QXChunkLayout& layout)
{
    std::int64_t total = std::int64_t{1} + layout.dataSize;
    for (const auto& entry : PackedLists)
        total += (layout.*entry.list).count > 0 ? 1 + (layout.*entry.list).count : 0;

    QXWordBlock words;
    words.Resize(static_cast<int>(total));
    *words.begin() = static_cast<std::uint32_t>(layout.dataSize);
    // The layout's pointers must stay valid up to the return, as data and lists are copied from
    // them into the new block.
    std::uint32_t* out = std::copy_n(layout.data, layout.dataSize, words.begin() + 1);
    for (const auto& entry : PackedLists) {
        const QXPositionList& list = layout.*entry.list;
        if (list.count == 0)
            continue;
        *out++ = static_cast<std::uint32_t>(list.count);
        out = std::copy_n(list.entries, list.count, out);
    }
    return words;
}

int QXNextSection(const std::uint32_t* data, int dataSize, int section)
{
    // The section must have its link inside the data. Links have to point forward, so a walk along
    // them ends even in damaged data. A target also needs room for tag and link: with 12 words, 10
    // is accepted and 11 ends the chain.
    const int next = static_cast<int>(data[section + 1]);
    return next > section && next < dataSize - 1 ? next : -1;
}

int QXFindLastSection(const std::uint32_t* data, int dataSize)
{
    int last = -1;
    // Fewer than two words can't hold a section, so the answer is then -1.
    for (int section = dataSize < 2 ? -1 : 0; section >= 0; section = QXNextSection(data, dataSize, section))
        last = section;
    return last;
}

QXNestedChunk QXReadNestedChunk(const QXChunkLayout& container, int position)
{
    QXNestedChunk nested;
    const int left = container.dataSize - position;
    if (left <= 0)
        return nested;
    std::uint32_t* const words = container.data + position;
    // The size word doesn't count itself in the newer form: size 9 means 10 words in all. 0 stands
    // for a null chunk, which is just this one word.
    const int size = static_cast<int>(words[0]);
    if (size <= 0) {
        nested.kind = size == 0 ? QXNestedChunk::Null : QXNestedChunk::Damaged;
        nested.extent = 1;
        return nested;
    }
    // Cut to what the container has: size 20 with 12 words left gives an extent of 12.
    nested.extent = size < left ? size + 1 : left;

    const bool hasLists = container.formatVersion > QXChunkFormats::LastWithMarkers;
    const bool hasManagerValues = container.formatVersion > QXChunkFormats::LastWithoutManagerValues;
    // The header is one word shorter in formats without a count of manager values.
    const int headerSize = hasManagerValues ? QXNestedChunk::HeaderSize : QXNestedChunk::HeaderSize - 1;
    if (hasLists && size < left && size + 1 >= headerSize) {
        const HeaderSizes sizes{ReadWord(words, 3), ReadWord(words, 5), ReadWord(words, 6),
                                hasManagerValues ? ReadWord(words, 7) : 0};
        // Data and lists must fill the chunk exactly. Otherwise the words may still be an old
        // nested chunk, which is tried below.
        if (sizes.Sum() == size + 1 - headerSize) {
            nested.kind = QXNestedChunk::Complete;
            nested.ownerClass = words[1];
            nested.objectVersion = words[2] & 0xFF;
            nested.boundToFile = words[4] == 1;
            // Word 2 holds the object version in its lowest byte and the format in its third:
            // 0x00050012 gives version 0x12 and format 5.
            nested.layout = sizes.Place(words[2] >> 16 & 0xFF, words + headerSize);
            return nested;
        }
    }

    // The size word of old nested chunks counts itself.
    constexpr int OldHeaderSize = 4;
    const int oldDataSize = left < OldHeaderSize ? -1 : ReadWord(words, 2);
    // In a container with lists the old form has to prove itself by its size: 6 data words need a
    // size word of 4 + 6 = 10. Older containers hold no other form.
    const bool isOld = !hasLists || size - OldHeaderSize == oldDataSize;
    if (isOld && oldDataSize >= 0 && oldDataSize <= left - OldHeaderSize) {
        nested.kind = QXNestedChunk::DataOnly;
        // Corrects the extent set above, which took the size word as not counting itself.
        nested.extent = OldHeaderSize + oldDataSize;
        nested.ownerClass = words[1];
        nested.layout.data = words + OldHeaderSize;
        nested.layout.dataSize = oldDataSize;
    }
    return nested;
}

bool QXPositionWalk::Next()
{
    if (index >= list.count)
        return false;
    // A mark announces that the next entry is the position of a run; a mark at the end of the list
    // has no position and ends the walk.
    isRun = list.entries[index] == QXPositionList::RunMark;
    index += isRun ? 1 : 0;
    if (index >= list.count)
        return false;
    position = static_cast<int>(list.entries[index++]);
    // Positions must rise and lie inside the data, so no place is visited twice. Entries too large
    // for an int turn negative and fail here as well.
    if (position < passed || position >= layout.dataSize) {
        // Makes later calls answer false too.
        index = list.count;
        return false;
    }
    passed = position + 1;
    return true;
}

int QXPositionWalk::RunCount(int headerSize) const
{
    const int count = static_cast<int>(layout.data[position]);
    // Counts one word per item as the least: with 20 data words, a run at 10 and a header of 1
    // word, up to 9 items pass.
    return count >= 0 && count <= layout.dataSize - position - headerSize ? count : -1;
}

int QXVisitChunkTree(const std::function<int(const QXChunkLayout&)>& visitor, const QXChunkLayout& layout)
{
    return VisitLevel(visitor, layout, 1);
}

QXStoredChunk QXChunk::Store()
{
    static constexpr std::uint32_t NoData = 0;

    // Packs what a writer holds; before that words is null and the chunk would look empty.
    Finish();
    if (PayloadSize() != 0 && formatVersion <= QXChunkFormats::LastWithoutManagerValues)
        return {};
    const std::uint8_t header[HeaderBytes] = {objectVersion, static_cast<std::uint8_t>(ownerClass),
                                              StoredFormat(formatVersion),
                                              static_cast<std::uint8_t>(options & ~QXChunkOptions::InMemory)};
    QXStoredChunk stored;
    // Copied as bytes, so their order in the file doesn't depend on the machine's byte order.
    std::memcpy(&stored.header, header, HeaderBytes);
    // An empty chunk is stored as a data size of 0, which makes 8 bytes with the header. The word
    // is static because the result points to it after the return.
    stored.words = words == nullptr ? &NoData : words;
    stored.wordCount = std::max(QXCountPackedWords(options, stored.words, QXMaxChunkWords), 0);
    return stored;
}

// With null nothing is copied, so a first call can find the size and a second fill a buffer, which
// must have at least that many bytes.
int QXChunk::SaveSerialized(void* buffer)
{
    const QXStoredChunk stored = Store();
    if (buffer != nullptr && stored.wordCount != 0) {
        std::memcpy(buffer, &stored.header, HeaderBytes);
        std::memcpy(static_cast<std::uint8_t*>(buffer) + HeaderBytes, stored.words,
                    std::size_t{4} * stored.wordCount);
    }
    return stored.Size();
}

bool QXChunk::LoadSerialized(const void* bytes, std::size_t size, bool borrow)
{
    Reset();
    if (bytes == nullptr || size < HeaderBytes)
        return false;
    const auto* const header = static_cast<const std::uint8_t*>(bytes);
    objectVersion = header[0];
    ownerClass = static_cast<std::int8_t>(header[1]);
    formatVersion = header[2];
    // The header values stay readable, but no words are taken, since their arrangement is unknown
    // here.
    if (formatVersion > QXChunkFormats::Current)
        return true;

    const std::uint8_t* const stored = header + HeaderBytes;
    // Rounds down; up to 3 bytes behind the last whole word are ignored.
    const std::size_t available = (size - HeaderBytes) / 4;
    const bool loaded = formatVersion > QXChunkFormats::LastWithOldHeader
                            ? LoadPackedWords(header[3], stored, available, borrow)
                            : LoadOldHeader(stored, available);
    // The header fields are set by now, and a failed load must not leave them behind.
    if (!loaded)
        Reset();
    return loaded;
}

bool QXChunk::LoadPackedWords(std::uint32_t storedOptions, const void* stored, std::size_t available,
                              bool borrow)
{
    const int count = QXCountPackedWords(storedOptions, stored, available);
    if (count < 0)
        return false;
    const bool isAligned = reinterpret_cast<std::uintptr_t>(stored) % alignof(std::uint32_t) == 0;
    options = static_cast<std::uint8_t>(storedOptions & ~QXChunkOptions::InMemory);
    // Unbound references aren't table indices, so the chunk lets go of its file.
    if ((options & QXChunkOptions::BoundToFile) == 0)
        file = nullptr;
    // Words at an odd address can't be used in place and are copied even if borrowing was asked
    // for.
    if (borrow && isAligned) {
        // Whoever writes into the words makes them the chunk's own first.
        words = static_cast<std::uint32_t*>(const_cast<void*>(stored));
        options |= QXChunkOptions::BorrowsWords;
        return true;
    }
    ownWords.Resize(count);
    std::memcpy(ownWords.begin(), stored, std::size_t{4} * count);
    words = ownWords.begin();
    return true;
}

bool QXChunk::LoadOldHeader(const void* stored, std::size_t available)
{
    const bool hasManagerValues = formatVersion > QXChunkFormats::LastWithoutManagerValues;
    const std::size_t headerSize = hasManagerValues ? 6 : 5;
    if (available < headerSize)
        return false;
    // Word 0 is the owner class, read below, and word 2 is skipped. Before manager values were
    // counted the header ended one word earlier.
    const HeaderSizes sizes{ReadWord(stored, 1), ReadWord(stored, 3), ReadWord(stored, 4),
                            hasManagerValues ? ReadWord(stored, 5) : 0};
    const std::int64_t count = sizes.Sum();
    if (sizes.data <= 0 || count < 0 || static_cast<std::uint64_t>(count) > available - headerSize)
        return false;

    // A copy is needed because the layout takes word pointers and the stored bytes may be
    // unaligned. SetContent then packs it again with a count before each list.
    JxArray<std::uint32_t> content;
    content.Resize(static_cast<int>(count));
    std::memcpy(content.begin(), static_cast<const std::uint8_t*>(stored) + 4 * headerSize,
                std::size_t{4} * content.Count());
    ownerClass = static_cast<std::int8_t>(ReadWord(stored, 0));
    // Clears the default for unsaved references as well; SetContent adds the list bits afterwards.
    options = 0;
    file = nullptr;
    SetContent(sizes.Place(formatVersion, content.begin()));
    return true;
}
