/*
 * Chains successive renumberings into one pair of tables, from present vertices to those of the
 * state and back, and turns them into split maps for either direction. Each Add builds on the
 * tables that the one before it left, so the calls must come in the order of the renumberings.
 */
#include "geometry/mesh/VertexHistory.h"

#include <algorithm>
#include <numeric>

void VertexHistory::Add(const QXVertexSplitMap& map, const JxArray<std::int32_t>& newIndexes)
{
    if (IsEmpty()) {
        stateIndexes.Resize(map.GetOldVertexCount());
        std::iota(stateIndexes.begin(), stateIndexes.end(), 0u);
        presentIndexes.Resize(map.GetOldVertexCount());
        std::iota(presentIndexes.begin(), presentIndexes.end(), 0);
    }
    // With state indexes {0, 1, 2} and a map whose old vertices are {2, 0}, the result is {2, 0}.
    JxArray<std::uint32_t> arranged(map.GetNewVertexCount());
    for (int i = 0; i < map.GetNewVertexCount(); ++i)
        arranged.PushBack(stateIndexes[map.GetOldVertex(i)]);
    stateIndexes = std::move(arranged);
    for (std::int32_t& index : presentIndexes)
        index = index >= 0 ? newIndexes[index] : -1;
}

QXVertexSplitMap VertexHistory::FromState() const
{
    return {stateIndexes.begin(), stateIndexes.Count(), presentIndexes.Count()};
}

QXVertexSplitMap VertexHistory::ToState(const JxArray<std::uint32_t>& faceIndices) const
{
    JxArray<std::int32_t> sources = presentIndexes;
    for (int i = 0; i < stateIndexes.Count(); ++i) // of a split vertex, another part may be left
        if (std::int32_t& source = sources[static_cast<int>(stateIndexes[i])]; source < 0)
            source = i;
    for (int i = 0; i + 2 < faceIndices.Count(); i += 3) {
        std::int32_t* corners[3];
        for (int corner = 0; corner < 3; ++corner)
            corners[corner] = sources.GetAt(static_cast<int>(faceIndices[i + corner]));
        if (std::find(corners, corners + 3, nullptr) != corners + 3)
            continue;
        // When all three corners are unknown this is -1 and the face changes nothing. Corners
        // filled here help the faces after it.
        const std::int32_t known = std::max({*corners[0], *corners[1], *corners[2]});
        for (std::int32_t* const corner : corners)
            *corner = *corner >= 0 ? *corner : known;
    }
    JxArray<std::uint32_t> oldIndices(sources.Count());
    // A vertex that still has no source takes present vertex 0, since -1 is no index.
    for (const std::int32_t source : sources)
        oldIndices.PushBack(static_cast<std::uint32_t>(std::max(source, 0)));
    return {oldIndices.begin(), oldIndices.Count(), stateIndexes.Count()};
}
