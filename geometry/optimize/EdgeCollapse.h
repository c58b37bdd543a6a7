#pragma once

#include "mathlib/containers/JxArray.h"
#include "mathlib/math/JxVector.h"

#include <array>
#include <cstdint>

/// Takes the vertices out of a mesh one by one, each time the one that is missed least: it moves into a
/// neighbour, and the faces between the two go. What an edge costs grows with its length and with the bend of
/// the surface along it.
class EdgeCollapse
{
public:
    /// Three indexes for each face, all of them different.
    EdgeCollapse(const JxArray<JxVec3>& positions, const JxArray<std::uint32_t>& indices);

    /// Takes out all vertices.
    void Run();

    /// The place of each vertex in the order of their worth: the first to go comes last.
    const JxArray<std::int32_t>& GetNewIndexes() const { return newIndexes; }
    /// By new index: the vertex, a lower one, that each moves into; 0 for those that just go.
    const JxArray<std::uint32_t>& GetCollapseMap() const { return collapseMap; }

private:
    static constexpr int None = -1;

    struct Vertex
    {
        JxVec3 position;
        JxArray<int> neighbours; ///< those that it shares a face with
        JxArray<int> faces;
        int target = None;
        float cost = 0.0f;
        int heapPosition = None;
    };

    struct Face
    {
        std::array<int, 3> corners;
        JxVec3 normal;

        bool Has(int vertex) const
        {
            return corners[0] == vertex || corners[1] == vertex || corners[2] == vertex;
        }
    };

    void ComputeNormal(Face& face) const;
    void ComputeCost(int vertex);
    void ListNormals(int vertex);
    float ComputeEdgeCost(float length, const JxArray<JxVec3>& edgeSides, float limit, int& widest) const;

    void Collapse(int vertex);
    void RemoveFace(int face);
    void MoveCorner(int face, int from, int to);
    void Join(int a, int b);
    /// Two vertices are no neighbours any more unless they share another face.
    void PartUnlessJoined(int a, int b);

    float HeapCost(int position) const;
    void Swap(int a, int b);
    void MoveUp(int position);
    void MoveDown(int position);
    void Push(int vertex);
    int TakeCheapest();

    JxArray<Vertex> vertices;
    JxArray<Face> faces;
    JxArray<int> heap; ///< of vertices; None in places that have been given up
    // Normals of the faces at the vertex whose cost is computed: all, and by neighbour those at its edge.
    JxArray<JxVec3> around;
    JxArray<JxArray<JxVec3>> sides;

    JxArray<std::int32_t> newIndexes;
    JxArray<std::uint32_t> collapseMap;
};
