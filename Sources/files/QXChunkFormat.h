#pragma once

#include "Sources/QXTypes.h"
#include "Sources/files/QXChunkCursors.h"

#include <cstddef>
#include <functional>

/// Numbers of the chunk formats. All can be read, the last one is written.
struct QXChunkFormats
{
    enum : int
    {
        LastWithMarkers = 3, ///< object ids stand behind marker words, not in a position list
        LastWithoutManagerValues = 4,
        LastWithOldHeader = 5, ///< the data are as today
        Current = 7,
    };
};

/// Words in front of the object ids of chunks without a position list, for a single id and for a run, whose
/// count follows them. A missing reference and an empty run are a single 0.
struct QXIdMarkers
{
    static constexpr int ItemSize = 3;
    static constexpr int RunSize = 5;
    static constexpr std::uint32_t Item[ItemSize] = {0xE32BC4C9, 0x134212E3, 0xFCBAE9DC};
    static constexpr std::uint32_t Run[RunSize] = {0xE192BD47, 0x13246628, 0x13EAB3CE, 0x7891AEFC,
                                                   0x13984562};
};

/// Most words of a packed chunk: its size in bytes, with the header, fits in 31 bits.
constexpr int QXMaxChunkWords = 0x1FFFFFFE;

/// Places in a chunk's data, in words from its start and rising. An entry of 0 or more is the place of one
/// item; a RunMark says that the entry behind it is the place of the count word of a run.
struct QXPositionList
{
    static constexpr std::uint32_t RunMark = 0xFFFFFFFF;

    const std::uint32_t* entries = nullptr;
    int count = 0;
};

/// Where everything stands in one chunk, on its own or nested in another.
struct QXChunkLayout
{
    int formatVersion = 0;
    std::uint32_t* data = nullptr;
    int dataSize = 0;
    QXPositionList references;
    QXPositionList nestedChunks;
    QXPositionList managerValues;

    /// QXChunkOptions of the lists that aren't empty.
    std::uint32_t ListOptions() const;
};

/// Words of a packed chunk: the data size, the data, then each list that the options announce, with its
/// count. -1 when that is more than there is. The words may stand at any address.
int QXCountPackedWords(std::uint32_t options, const void* words, std::size_t available);

/// The layout of packed words that were counted before; null is an empty chunk.
QXChunkLayout QXReadPackedWords(std::uint32_t options, int formatVersion, std::uint32_t* words);

/// Packed words of that layout, with the lists that aren't empty.
QXWordBlock QXPackWords(const QXChunkLayout& layout);

/// Sections form a chain: a tag, then the position of the next section, or 0. Position of the section behind
/// this one, -1 at the end of the chain. A link that leaves the data or doesn't lead forward ends it too.
int QXNextSection(const std::uint32_t* data, int dataSize, int section);
/// -1 when the data are too short for a section.
int QXFindLastSection(const std::uint32_t* data, int dataSize);

/// A nested chunk as it stands in the data of its container.
struct QXNestedChunk
{
    /// Words in front of the data, as written today.
    static constexpr int HeaderSize = 8;

    enum Kind
    {
        Null,
        Complete,
        DataOnly, ///< of an old container; its ids stand behind markers
        Damaged,
    };

    Kind kind = Damaged;
    int extent = 0; ///< words up to what follows in the container
    QXClassId ownerClass = 0;
    int objectVersion = 0;
    bool boundToFile = false;
    QXChunkLayout layout;
};

QXNestedChunk QXReadNestedChunk(const QXChunkLayout& container, int position);

/// Steps through a position list. Ends at the first entry that leaves the data or goes back behind what was
/// passed: damaged lists can't make it visit a word twice.
class QXPositionWalk
{
public:
    QXPositionWalk(const QXChunkLayout& layout, const QXPositionList& list) : layout(layout), list(list) {}

    bool Next();
    /// The place of the item, or of the run's count word.
    int Position() const { return position; }
    bool IsRun() const { return isRun; }
    /// The run's count word. -1 when so many words don't follow the run's header.
    int RunCount(int headerSize) const;
    /// Tells where the item or run ends.
    void Pass(int end) { passed = end; }

private:
    const QXChunkLayout& layout;
    QXPositionList list;
    int index = 0;
    int position = 0;
    int passed = 0;
    bool isRun = false;
};

/// Runs the visitor on the chunk and on all that are nested in it, down to a thousand levels; the sum of the
/// answers.
int QXVisitChunkTree(const std::function<int(const QXChunkLayout&)>& visitor, const QXChunkLayout& layout);
