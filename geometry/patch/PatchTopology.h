#pragma once

#include "geometry/patch/PatchModel.h"

/// Which patches share vertices. Where they meet without a common smoothing group or with different texture
/// coordinates, each has vertices of its own. Patches that name something missing are left out.
class PatchTopology
{
public:
    /// A vertex at a corner: the first ones are those of the model, in their order, the rest are copies.
    struct CornerVertex
    {
        int point = 0;
        int patch = -1; ///< the first that uses it, and at which corner
        int corner = 0;
        int next = -1;             ///< another vertex at the same point
        bool joinsNormals = false; ///< a copy for the sake of texture coordinates only
    };

    /// The vertices between the ends of an edge, in its direction, that lie on a side of one patch.
    struct Run
    {
        bool IsOf(int otherPatch, int otherSide) const { return patch == otherPatch && side == otherSide; }

        int patch = -1;
        int side = 0;
        bool isReversed = false; ///< the side runs against the edge
    };

    struct Edge
    {
        int RunCount() const { return runs[0].patch < 0 ? 0 : isShared ? 1 : 2; }

        std::array<Run, 2> runs; ///< that of the edge's first patch is the first
        bool isShared = true;    ///< its patches use the same vertices
        bool isSmooth = false;   ///< its patches have a smoothing group in common
    };

    void Build(const PatchModel& model);

    bool IsDrawn(int patch) const { return corners[patch][0] >= 0; }
    /// With each side cut into so many segments.
    std::int64_t CountVertices(int segments) const;
    std::int64_t CountFaces(int segments) const;

    JxArray<CornerVertex> vertices;
    JxArray<Edge> edges;
    JxArray<std::array<int, 4>> corners; ///< of each patch, as indexes of vertices; -1 when it isn't drawn
    int triangleCount = 0;
    int quadCount = 0;
    int runCount = 0; ///< of all edges

private:
    void JoinSides(const PatchModel& model, int patch);
    int FindCornerVertex(const PatchModel& model, int patch, int corner);
};

/// Whether a side of a patch runs against the edge that it names.
bool QXIsSideReversed(const QXPatch& patch, int side, const QXPatchEdge& edge);
