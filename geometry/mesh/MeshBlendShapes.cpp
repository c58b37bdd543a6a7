/*
 * Keeps the blend shapes of a mesh and works out how far they can move its vertices. Setting new
 * shapes marks the bounds as out of date, measures the extents again and frees the factors and
 * tangents that went with the old shapes. The extents need the mesh's vertex count, so they must
 * be computed again whenever vertices are renumbered.
 */
#include "geometry/mesh/RQXMesh.h"

#include <algorithm>

void RQXMesh::SetBlendShapes(const QXBlendShapeData& shapes)
{
    blendShapes = shapes;
    meshFlags &= ~QXMeshFlags::BoundsValid;
    ComputeBlendShapeExtents();
    blendShapeFactors.Free();
    FreeBlendShapeTangents();
}

const JxString& RQXMesh::GetBlendShapeName(int index) const
{
    static const JxString none;
    const JxString* const name = blendShapes.names.GetAt(index);
    return name != nullptr ? *name : none;
}

int RQXMesh::FindBlendShape(const char* name) const
{
    for (int i = 0; i < blendShapes.names.Count(); ++i)
        if (blendShapes.names[i] == name)
            return i;
    return -1;
}

void RQXMesh::FreeBlendShapeTangents()
{
    baseTangents.Free();
    tangentDeltas.Free();
}

void RQXMesh::ComputeBlendShapeExtents()
{
    blendShapeReach = 0.0f;
    blendShapeBox = {{}, {}};
    if (blendShapes.targets.IsEmpty())
        return;

    // How far all targets together can move each vertex in the negative and the positive directions.
    struct Reach
    {
        JxVec3 negative;
        JxVec3 positive;
    };
    JxArray<Reach> reaches;
    reaches.Resize(vertices.Count());
    // The two directions are summed apart, since targets need not act together: moves of +2 and -3
    // along x give a reach of 2 and -3, not -1. Deltas for vertices the mesh lacks are skipped.
    for (const QXBlendShapeTarget& target : blendShapes.targets)
        for (const QXBlendShapeVertex& delta : target.deltas)
            if (Reach* const reach = reaches.GetAt(delta.vertex))
                for (int axis = 0; axis < 3; ++axis)
                    (delta.position[axis] < 0.0f ? reach->negative : reach->positive)[axis] +=
                        delta.position[axis];
    for (const Reach& reach : reaches)
        blendShapeReach =
            std::max({blendShapeReach, JxLengthVec3(reach.negative), JxLengthVec3(reach.positive)});

    // Without a usable base vertex this stays invalid and the zero box set above remains.
    JxBox box;
    for (const QXBlendShapeVertex& base : blendShapes.baseVertices)
        if (const Reach* const reach = reaches.GetAt(base.vertex)) {
            box.GrowToPoint(base.position + reach->negative);
            box.GrowToPoint(base.position + reach->positive);
        }
    if (box.IsValid())
        blendShapeBox = box;
}
