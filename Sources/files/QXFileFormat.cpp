/*
 * Lays out the bytes of a scene file: a fixed head, a header buffer with the object table and
 * plug-in list, a data buffer with the chunks, and the included files behind them.
 * QXMeasureSceneFile must run first, because the builders take buffer sizes and file offsets from
 * its result and because QXBuildDataBuffer frees the chunks that it measures. FitFile belongs
 * between the two steps, as the builders narrow 64-bit sizes to 32 bits. Measuring and building
 * describe the same layout twice, so a field added to one must be added to the other.
 */
#include "Sources/files/QXFileFormat.h"

#include "Sources/QXStrings.h"
#include "Sources/files/QXBufferParser.h"
#include "Sources/files/QXStreamWriter.h"

#include <algorithm>
#include <limits>

namespace {
constexpr char Signature[8] = "Zelk Fi";
// Set in a stored id to mark a reference, so the ids themselves have to stay below it.
constexpr std::uint32_t ReferenceBit = 0x80000000;
constexpr std::int32_t IncludedFilesWord = 4;

constexpr int RecordSize = 16;
constexpr int GuidSize = 8;
constexpr int WordSize = 4;

constexpr int RoundUpToWord(std::int64_t size)
{
    return static_cast<int>((size + WordSize - 1) / WordSize * WordSize);
}

// Stores the lowest byte first, whatever the machine's own order, and moves the caller's pointer
// on: 0x07032008 becomes 08 20 03 07.
void PutWord(std::uint8_t*& at, std::uint32_t word)
{
    for (int shift = 0; shift < 32; shift += 8)
        *at++ = static_cast<std::uint8_t>(word >> shift);
}

void WriteWord(QXMemoryBufferParser& buffer, std::uint32_t word)
{
    std::uint8_t bytes[WordSize];
    std::uint8_t* at = bytes;
    PutWord(at, word);
    buffer.Write(bytes, WordSize);
}

void WriteGuid(QXMemoryBufferParser& buffer, const QXGuid& guid)
{
    WriteWord(buffer, guid.first);
    WriteWord(buffer, guid.second);
}

// SaveSerialized without a destination just measures. A missing chunk counts 0, which matches the
// lone size word that WriteChunk leaves for it.
int StoredSize(QXChunk* chunk)
{
    return chunk != nullptr ? chunk->SaveSerialized(nullptr) : 0;
}

std::int64_t RecordsSize(const std::vector<QXSceneFileObject>& entries)
{
    std::int64_t size = 0;
    for (const QXSceneFileObject& entry : entries)
        size += RecordSize + entry.name.Length();
    return size;
}
} // namespace

// The 8 signature bytes, closing zero included, and 14 words of 4 bytes fill the 64 bytes exactly.
// Another word would run past the array unless Size grows with it.
void QXSceneFileHeader::Write(std::uint8_t (&bytes)[Size]) const
{
    std::uint8_t* at = std::copy(std::begin(Signature), std::end(Signature), bytes);
    for (const std::uint32_t word :
         {checksum, FormatConstant, FileVersion, 0u, writeMode, headerStoredSize, dataStoredSize, dataSize,
          managerCount, objectCount, highestId, productVersion, productBuild, headerSize})
        PutWord(at, word);
}

bool QXSceneFileSizes::FitFile() const
{
    return QXSceneFileHeader::Size + header + data <= std::numeric_limits<std::int32_t>::max();
}

QXSceneFileSizes QXMeasureSceneFile(const std::vector<QXSceneFileObject>& entries,
                                    const JxArray<QXSceneFileManager>& managers,
                                    const JxArray<QXPluginDependency>& dependencies)
{
    QXSceneFileSizes sizes;
    // The list is rounded up as a whole, not name by name: a single object with a 5-letter name
    // takes 16 + 5 = 21 bytes, so 24. With the plug-in count and the two closing words, a header
    // without plug-ins then has 24 + 4 + 8 = 36 bytes.
    sizes.header = (RecordsSize(entries) + WordSize - 1) / WordSize * WordSize;
    sizes.header += WordSize;
    for (const QXPluginDependency& dependency : dependencies)
        sizes.header += 2 * WordSize + GuidSize * std::int64_t{dependency.guids.Count()};
    sizes.header += 2 * WordSize;

    for (const QXSceneFileManager& manager : managers)
        sizes.managers += GuidSize + WordSize + StoredSize(manager.chunk.get());
    sizes.data = sizes.managers;
    for (const QXSceneFileObject& entry : entries) {
        // Kept in table order, because QXBuildHeaderBuffer looks the sizes up by the entry's
        // place.
        sizes.objects.PushBack(StoredSize(entry.chunk.get()));
        sizes.data += WordSize + sizes.objects.Back();
    }
    return sizes;
}

std::unique_ptr<QXMemoryBufferParser> QXBuildHeaderBuffer(const QXSceneFileSizes& sizes,
                                                          const std::vector<QXSceneFileObject>& entries,
                                                          const JxArray<QXPluginDependency>& dependencies,
                                                          int includedFileCount)
{
    auto buffer = std::make_unique<QXMemoryBufferParser>(static_cast<int>(sizes.header));
    if (!buffer->IsValid())
        return nullptr;

    // Offsets count from the start of the file as if nothing were packed. With a 36-byte header
    // and no managers, the first object is at 64 + 36 = 100.
    std::int64_t offset = QXSceneFileHeader::Size + sizes.header + sizes.managers;
    for (std::size_t i = 0; i < entries.size(); ++i) {
        const QXSceneFileObject& entry = entries[i];
        // The last name takes the bytes along that round up the list.
        const bool isLast = i + 1 == entries.size();
        const int nameStart = buffer->Position() + RecordSize;
        // For a lone 5-letter name, nameStart is 16 and the end goes from 21 up to 24, so the
        // stored length is 8. The 3 bytes skipped below are zero, since the buffer is allocated
        // cleared.
        const int nameLength =
            isLast ? RoundUpToWord(nameStart + entry.name.Length()) - nameStart : entry.name.Length();
        WriteWord(*buffer, entry.isReference ? entry.id | ReferenceBit : entry.id);
        WriteWord(*buffer, entry.classId);
        WriteWord(*buffer, static_cast<std::uint32_t>(offset));
        WriteWord(*buffer, static_cast<std::uint32_t>(nameLength));
        buffer->Write(entry.name.CStr(), entry.name.Length());
        buffer->Skip(nameLength - entry.name.Length());
        offset += WordSize + sizes.objects[static_cast<int>(i)];
    }

    WriteWord(*buffer, static_cast<std::uint32_t>(dependencies.Count()));
    for (const QXPluginDependency& dependency : dependencies) {
        WriteWord(*buffer, static_cast<std::uint32_t>(dependency.category));
        WriteWord(*buffer, static_cast<std::uint32_t>(dependency.guids.Count()));
        for (const QXGuid& guid : dependency.guids)
            WriteGuid(*buffer, guid);
    }
    WriteWord(*buffer, IncludedFilesWord);
    WriteWord(*buffer, static_cast<std::uint32_t>(includedFileCount));
    // Checksum and Pack of this buffer start at the position, so it has to be back at the
    // beginning.
    buffer->Seek(0);
    return buffer;
}

std::unique_ptr<QXMemoryBufferParser> QXBuildDataBuffer(const QXSceneFileSizes& sizes,
                                                        std::vector<QXSceneFileObject>& entries,
                                                        JxArray<QXSceneFileManager>& managers)
{
    auto buffer = std::make_unique<QXMemoryBufferWriter>(static_cast<int>(sizes.data));
    if (!buffer->IsValid())
        return nullptr;
    bool complete = true;
    for (QXSceneFileManager& manager : managers) {
        WriteGuid(*buffer, manager.manager);
        // The write stands before the && so that it is tried even after an earlier failure. The
        // chunk is freed either way, so a failed build can't be repeated with the same entries.
        complete = buffer->WriteChunk(manager.chunk.get()) && complete;
        manager.chunk.reset();
    }
    for (QXSceneFileObject& entry : entries) {
        complete = buffer->WriteChunk(entry.chunk.get()) && complete;
        entry.chunk.reset();
    }
    return complete ? std::move(buffer) : nullptr;
}

bool QXWriteIncludedFile(QXStreamWriter& stream, const JxString& fileName)
{
    constexpr int PieceSize = 1 << 20;

    const JxStringRef name = QXFileNameIn(fileName.CStr());
    JxFile file;
    std::int64_t left = file.Open(fileName.CStr(), JxFileMode::Read) ? file.Size() : 0;
    // The size is stored in 32 bits. Nothing has gone into the stream yet at this point.
    if (left > std::numeric_limits<std::int32_t>::max())
        return false;

    std::uint8_t word[WordSize];
    const auto writeWord = [&](std::int64_t value) {
        std::uint8_t* at = word;
        PutWord(at, static_cast<std::uint32_t>(value));
        return stream.Write(word, WordSize) != 0;
    };
    if (!writeWord(name.Length()) || (!name.IsEmpty() && stream.Write(name.CStr(), name.Length()) == 0) ||
        !writeWord(left))
        return false;
    const auto piece = std::make_unique<std::uint8_t[]>(PieceSize);
    while (left > 0) {
        const int count = static_cast<int>(std::min<std::int64_t>(left, PieceSize));
        // The size already stands in the stream, so a file that has become shorter since it was
        // opened must end in failure.
        if (file.Read(piece.get(), count) != count || stream.Write(piece.get(), count) == 0)
            return false;
        left -= count;
    }
    return true;
}
