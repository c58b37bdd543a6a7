/*
 * Walks the words of a chunk and of the chunks nested in it, and changes or gathers the object ids
 * and manager numbers that stand there. Places come from the chunk's position lists, or for ids in
 * formats up to LastWithMarkers from a search for markers. The methods hand a small operation to
 * one of the visitors, which QXVisitChunkTree applies to the layouts. Translating writes into the
 * words in place and therefore begins with BeginTranslation, while finding just reads.
 */
#include "Sources/QXEngineContext.h"
#include "Sources/files/QXChunk.h"
#include "Sources/files/QXChunkFormat.h"
#include "Sources/managers/QXObjectManager.h"
#include "Sources/objects/QXDependencyContext.h"
#include "mathlib/containers/JxBitSet.h"
#include "mathlib/containers/QXGuid.h"

#include <algorithm>
#include <iterator>

namespace {
/// Calls the operation with each object id that the position list names; how many there were.
template <class Operation>
int VisitListedIds(const QXChunkLayout& layout, Operation operation)
{
    int visited = 0;
    QXPositionWalk walk(layout, layout.references);
    while (walk.Next()) {
        const int count = walk.IsRun() ? walk.RunCount(1) : 1;
        // A negative count ends the walk, so later entries of the list stay unvisited.
        if (count < 0)
            break;
        std::uint32_t* const ids = layout.data + walk.Position() + (walk.IsRun() ? 1 : 0);
        std::for_each_n(ids, count, operation);
        // The walk learns where the visited words end: a run at position 10 with 3 ids has them at
        // 11 to 13, so 14 is passed.
        walk.Pass(static_cast<int>(ids - layout.data) + count);
        visited += count;
    }
    return visited;
}

/// The same for chunks whose ids stand behind markers.
template <class Operation>
int VisitMarkedIds(const QXChunkLayout& layout, Operation operation)
{
    int visited = 0;
    std::uint32_t* next = layout.data;
    std::uint32_t* const end = next + layout.dataSize;
    const auto isAt = [&](const auto& marker) {
        // Strictly greater, so that a word stands behind the marker: the id itself or the count of
        // a run.
        return end - next > std::ssize(marker) && std::equal(std::begin(marker), std::end(marker), next);
    };
    while (next != end) {
        int count = 0;
        if (isAt(QXIdMarkers::Item)) {
            next += QXIdMarkers::ItemSize;
            count = 1;
        } else if (isAt(QXIdMarkers::Run)) {
            next += QXIdMarkers::RunSize;
            count = static_cast<int>(*next++);
        } else {
            ++next;
        }
        // Covers a step without a marker, where count is still 0, an empty run, and a count too
        // large for the rest of the data. The search then goes on at next, already behind the
        // marker.
        if (count <= 0 || count > end - next)
            continue;
        std::for_each_n(next, count, operation);
        next += count;
        visited += count;
    }
    return visited;
}

/// Calls the operation with each value that the position list names as a number of this manager; how many
/// there were.
template <class Operation>
int VisitManagerInts(const QXChunkLayout& layout, const QXGuid& manager, Operation operation)
{
    int visited = 0;
    QXPositionWalk walk(layout, layout.managerValues);
    while (walk.Next()) {
        // A run has its count in front of the manager.
        const int guidOffset = walk.IsRun() ? 1 : 0;
        const int headerSize = guidOffset + 2;
        const int count = walk.IsRun() ? walk.RunCount(headerSize) : 1;
        if (count < 0 || walk.Position() + headerSize + count > layout.dataSize)
            break;
        const std::uint32_t* const guid = layout.data + walk.Position() + guidOffset;
        std::uint32_t* const values = layout.data + walk.Position() + headerSize;
        // Passed before the manager is compared, so the values of other managers are stepped over
        // too. A run at 10 with 4 values has the count at 10, the GUID at 11 and 12 and the values
        // at 13 to 16, so 17 is passed.
        walk.Pass(walk.Position() + headerSize + count);
        if (QXGuid(guid[0], guid[1]) != manager)
            continue;
        std::for_each_n(values, count, operation);
        visited += count;
    }
    return visited;
}
} // namespace

/// Starts reading words that may be changed: those of others are copied first.
void QXChunk::BeginTranslation()
{
    Finish();
    if ((options & QXChunkOptions::BorrowsWords) != 0)
        SetContent(Layout());
    BeginReading();
}

int QXChunk::TranslateObjectIds(QXEngineContext* context, const QXDependencyContext* walk)
{
    BeginTranslation();
    if (context == nullptr && walk == nullptr)
        return 0;
    const auto translate = [&](QXObjectId& id) {
        if (walk != nullptr)
            walk->RemapId(id);
        else
            id = context->GetObjectManager()->TranslateLoadedId(id);
    };
    const auto visit = [&](const QXChunkLayout& layout) {
        return layout.formatVersion <= QXChunkFormats::LastWithMarkers ? VisitMarkedIds(layout, translate)
                                                                       : VisitListedIds(layout, translate);
    };
    return QXVisitChunkTree(visit, Layout());
}

int QXChunk::TranslateManagerInts(const QXGuid& manager, const std::int32_t* table, int tableSize)
{
    if (table == nullptr)
        return 0;
    BeginTranslation();
    const auto translate = [&](std::uint32_t& value) {
        // Negative values become large unsigned ones and stay as they are. With the table {5, 7}
        // of size 2, 1 turns into 7, while 2 and -1 remain but still count as visited.
        if (value < static_cast<std::uint32_t>(std::max(tableSize, 0)))
            value = static_cast<std::uint32_t>(table[value]);
    };
    const auto visit = [&](const QXChunkLayout& layout) {
        return VisitManagerInts(layout, manager, translate);
    };
    return QXVisitChunkTree(visit, Layout());
}

void QXChunk::FindManagerInts(const QXGuid& manager, int end, JxBitSet& found)
{
    // No word is changed here, so borrowed ones needn't be copied as in BeginTranslation.
    Finish();
    const auto mark = [&](std::uint32_t value) {
        if (value < static_cast<std::uint32_t>(std::max(end, 0)))
            found.SetBit(value);
    };
    const auto visit = [&](const QXChunkLayout& layout) { return VisitManagerInts(layout, manager, mark); };
    QXVisitChunkTree(visit, Layout());
}
