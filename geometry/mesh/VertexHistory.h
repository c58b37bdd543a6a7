#pragma once

#include "geometry/mesh/QXVertexSplitMap.h"

/// How a mesh has numbered its vertices anew since its last state. States, and those of its skins and vertex
/// animations, know the numbers from before.
class VertexHistory
{
public:
    /// The numbers are still those of the state.
    bool IsEmpty() const { return stateIndexes.IsEmpty(); }
    int CountStateVertices() const { return presentIndexes.Count(); }
    int FindInState(int vertex) const { return IsEmpty() ? vertex : static_cast<int>(stateIndexes[vertex]); }

    /// Takes what the present vertices become. The indexes are those to use in place of the present ones, -1
    /// for vertices that go.
    void Add(const QXVertexSplitMap& map, const JxArray<std::int32_t>& newIndexes);

    QXVertexSplitMap FromState() const;
    /// Takes the faces of the state. Vertices that have gone since were of faces without area: they fall
    /// together with others of these.
    QXVertexSplitMap ToState(const JxArray<std::uint32_t>& faceIndices) const;

private:
    JxArray<std::uint32_t> stateIndexes;  ///< of each present vertex
    JxArray<std::int32_t> presentIndexes; ///< of each vertex of the state; -1 for one that has gone
};
