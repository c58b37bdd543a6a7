/*
 * Blends weighted shapes into a mesh and takes them out again. ApplyBlendShapes turns weights into
 * one factor per target, and ApplyBlendShapeFactors writes the base records and adds the scaled
 * deltas, into the mesh's own vertices or into the rest positions of a skin. The base records are
 * the only starting point, so repeated calls don't add up. areShapesAtRest tells whether the
 * mesh's vertices hold the base records without expression; code that changes those records asks
 * it first. Tangent deltas are built when first needed and dropped whenever shapes change.
 */
#include "animation/QXSkin.h"
#include "entities/RQX3dEntity.h"
#include "geometry/mesh/RQXMesh.h"
#include "geometry/mesh/ResizeFilled.h"
#include "mathlib/math/JxTransform.h"

#include <algorithm>

void RQXMesh::SetBlendShapes(const QXBlendShapeData& shapes)
{
    // Those that go can't take back their expression any more. To look for skins that have it takes long.
    if (!blendShapeFactors.IsEmpty())
        PutShapesAtRest();
    // The old base records are what puts the vertices back, so they may be replaced only after
    // PutShapesAtRest.
    blendShapes = shapes;
    ForgetBounds();
    ShapesChanged();
    // Empty, unlike an array of zeros, means there is nothing to take back, and the next
    // SetBlendShapes can skip the search for skins.
    blendShapeFactors.Clear(); // until somebody applies them
}

void RQXMesh::ShapesChanged()
{
    // The vertices needn't agree with the new base records, so nothing may be read back from them
    // into the shapes until the factors are applied again.
    areShapesAtRest = false;
    ClearBlendShapeFactors(); // which an expression may have come with
    FreeBlendShapeTangents();
    ComputeBlendShapeExtents();
}

const JxString& RQXMesh::GetBlendShapeName(int index) const
{
    // Static, because the reference has to outlive the call.
    static const JxString none;
    const JxString* const name = blendShapes.names.GetAt(index);
    return name != nullptr ? *name : none;
}

int RQXMesh::FindBlendShape(const char* name) const
{
    // The first of several equal names wins.
    for (int i = 0; i < blendShapes.names.Count(); ++i)
        if (blendShapes.names[i] == name)
            return i;
    return -1;
}

void RQXMesh::FreeBlendShapeTangents()
{
    // Empty arrays no longer match the counts of targets and base records, which makes
    // ApplyBlendShapes build them again.
    baseTangents.Free();
    tangentDeltas.Free();
}

void RQXMesh::ComputeBlendShapeExtents()
{
    blendShapeReach = 0.0f;
    // Set before the early return, so that a mesh without targets doesn't keep the extents of
    // earlier ones.
    blendShapeBox = {{}, {}};
    if (blendShapes.targets.IsEmpty())
        return;

    // How far all targets together can move each vertex in the negative and the positive directions.
    struct Reach
    {
        JxVec3 negative;
        JxVec3 positive;
    };
    // Both directions are summed apart because factors lie between 0 and 1. If three targets move
    // a vertex along x by -2, 3 and 1, the sums are -2 and 4, and no mix of the three can leave
    // that range.
    JxArray<Reach> reaches;
    reaches.Resize(vertices.Count());
    for (const QXBlendShapeTarget& target : blendShapes.targets)
        for (const QXBlendShapeVertex& delta : target.deltas)
            if (Reach* const reach = reaches.GetAt(delta.vertex))
                for (int axis = 0; axis < 3; ++axis)
                    (delta.position[axis] < 0.0f ? reach->negative : reach->positive)[axis] +=
                        delta.position[axis];
    for (const Reach& reach : reaches)
        blendShapeReach =
            std::max({blendShapeReach, JxLengthVec3(reach.negative), JxLengthVec3(reach.positive)});

    JxBox box;
    for (const QXBlendShapeVertex& base : blendShapes.baseVertices)
        if (const Reach* const reach = reaches.GetAt(base.vertex)) {
            box.GrowToPoint(base.position + reach->negative);
            box.GrowToPoint(base.position + reach->positive);
        }
    if (box.IsValid())
        blendShapeBox = box;
}

// Applying them

/// How much of a target a weight gives.
static float FindFactor(const QXBlendShapeTarget& target, const JxArray<float>& shapeWeights)
{
    const float* const weight = shapeWeights.GetAt(target.weightIndex);
    if (weight == nullptr)
        return 0.0f;
    // The factor is 1 at the peak and changes linearly on both sides. With a peak of 0.5 and
    // slopes of 2 and -2, the weights 0.25 and 0.75 both give 0.5, and a weight of 1 gives 0. A
    // slope of 0 keeps the full factor on its side.
    const float slope = *weight <= target.peakWeight ? target.slopeBelow : target.slopeAbove;
    return std::clamp((*weight - target.peakWeight) * slope + 1.0f, 0.0f, 1.0f);
}

void RQXMesh::ApplyBlendShapes(const RQX3dEntity& entity, const QXRenderContext* renderContext,
                               const JxArray<float>& shapeWeights)
{
    // Weights belong to names by position. An array of another length is ignored, and the mesh
    // keeps the expression it has.
    if (shapeWeights.Count() != blendShapes.names.Count())
        return;

    // A skin moves the vertices on from its own rest positions, unless the rasterizer does it.
    QXSkin* skin = entity.GetSkinData();
    bool isSkinned = skin != nullptr;
    if (isSkinned && renderContext != nullptr && skin->CanSkinInHardware(&entity, renderContext)) {
        // isSkinned stays true: the expression goes into the mesh's own vertices, but
        // ApplyBlendShapeFactors still finishes as for a skinned mesh.
        skin = nullptr;
    } else if (isSkinned && skin->CountVertices() != vertices.Count()) {
        skin = nullptr; // it belongs to another mesh
        isSkinned = false;
    }

    // Tangents are moved only along with the mesh's own vertices, not when the expression goes
    // into a skin.
    const bool movesTangents = !tangents.IsEmpty() && skin == nullptr;
    // This has to come before the factors are set, since building the tangents overwrites them.
    if (movesTangents && (tangentDeltas.Count() != blendShapes.targets.Count() ||
                          baseTangents.Count() != blendShapes.baseVertices.Count()))
        BuildBlendShapeTangents();
    // ApplyBlendShapeFactors writes normals only to a skin that has one for each vertex. One
    // without any gets them captured first, with the base positions in place, so that an earlier
    // expression doesn't get into them.
    if (skin != nullptr && skin->CountNormals() == 0 && !IsMadeOfPatches()) {
        ClearBlendShapeFactors(); // the pose at rest is without expression
        ApplyBlendShapeFactors(skin, isSkinned, false);
        skin->CaptureRestNormals(this);
    }
    blendShapeFactors.Clear();
    for (const QXBlendShapeTarget& target : blendShapes.targets)
        blendShapeFactors.PushBack(FindFactor(target, shapeWeights));
    ApplyBlendShapeFactors(skin, isSkinned, movesTangents);
}

void RQXMesh::ClearBlendShapeFactors()
{
    // One factor for each target, as ApplyBlendShapeFactors reads them by target index. The
    // vertices stay as they are until it runs.
    blendShapeFactors.Resize(blendShapes.targets.Count());
    std::fill(blendShapeFactors.begin(), blendShapeFactors.end(), 0.0f);
}

// Needs a factor for every target and, with tangents, baseTangents and tangentDeltas that run
// parallel to the base records and deltas. A vertex moved by a target needs a base record too, or
// its deltas would pile up from call to call.
void RQXMesh::ApplyBlendShapeFactors(QXSkin* skin, bool isSkinned, bool withTangents)
{
    // Only vertices that some target moves have ever left their places.
    const int count = skin != nullptr ? skin->CountVertices() : vertices.Count();
    const bool hasNormals = skin == nullptr || skin->CountNormals() == count;
    withTangents = withTangents && tangents.Count() == count;
    const auto positionAt = [&](int vertex) -> JxVec3& {
        return skin != nullptr ? *skin->FetchVertexRecord(vertex)->FetchInitialPosition()
                               : vertices[vertex].position;
    };
    const auto setNormal = [&](int vertex, const JxVec3& normal) {
        if (skin != nullptr)
            skin->StoreNormal(vertex, normal);
        else
            vertices[vertex].normal = normal;
    };
    const auto normalAt = [&](int vertex) {
        if (skin == nullptr)
            return vertices[vertex].normal;
        const JxVec4& normal = *skin->FetchNormal(vertex);
        return JxVec3{normal.x, normal.y, normal.z};
    };
    // Records may name vertices that aren't there: with 100 vertices, index 100 is passed over.
    const auto exists = [&](int vertex) { return vertex >= 0 && vertex < count; };

    // First everything goes back to the base, then the deltas are added. A base x of 10 with
    // deltas 4 and -2 at factors 0.5 and 0.25 gives 10 + 2 - 0.5 = 11.5, however often this runs.
    for (int i = 0; i < blendShapes.baseVertices.Count(); ++i) {
        const QXBlendShapeVertex& base = blendShapes.baseVertices[i];
        if (!exists(base.vertex))
            continue;
        positionAt(base.vertex) = base.position;
        if (hasNormals)
            setNormal(base.vertex, base.normal);
        if (withTangents) {
            tangents[base.vertex] = baseTangents[i].tangent;
            binormals[base.vertex] = baseTangents[i].binormal;
        }
    }
    for (int i = 0; i < blendShapes.targets.Count(); ++i) {
        const float factor = blendShapeFactors[i];
        const JxArray<QXBlendShapeVertex>& deltas = blendShapes.targets[i].deltas;
        // A factor of 0 ends the loop at once, so targets that aren't in use cost next to nothing.
        for (int j = 0; factor != 0.0f && j < deltas.Count(); ++j) {
            const QXBlendShapeVertex& delta = deltas[j];
            if (!exists(delta.vertex))
                continue;
            positionAt(delta.vertex) += delta.position * factor;
            if (hasNormals)
                setNormal(delta.vertex, normalAt(delta.vertex) + delta.normal * factor);
            if (withTangents) {
                tangents[delta.vertex] += tangentDeltas[i][j].tangent * factor;
                binormals[delta.vertex] += tangentDeltas[i][j].binormal * factor;
            }
        }
    }

    if (isSkinned) {
        areShapesAtRest = false; // what follows moves the pose, not the shape
        ++positionStamp;
        RefillBuffers();
        return;
    }
    // Without any factors this is true as well.
    areShapesAtRest = std::all_of(blendShapeFactors.begin(), blendShapeFactors.end(),
                                  [](float factor) { return factor == 0.0f; });
    meshFlags &= ~QXMeshFlags::FaceNormalsValid;
    // Tangents that weren't moved by deltas are built from the new positions.
    // BuildBlendShapeTangents relies on this when it passes false.
    if (!withTangents && HasMeshFlag(QXMeshFlags::KeepsTangents))
        BuildTangentFrames();
    // The bounds hold every shape and stay.
    ForgetPose();
    meshFlags |= QXMeshFlags::PositionsChanged;
    NormalsChanged();
}

// Following who moves the mesh. A skin has the last word about where vertices are, and knows them at rest:
// what else moves the mesh lasts until the next drawing, and the shapes stay with the skin.

void RQXMesh::PutShapesAtRest()
{
    if (blendShapes.baseVertices.IsEmpty())
        return;
    const JxArray<QXSkin*> skins = ListSkins(vertices.Count());
    if (!skins.IsEmpty()) {
        // The flag describes the mesh's own vertices and can't tell whether a skin holds an
        // expression, so every skin listed is reset regardless of it.
        areShapesAtRest = false;
        ClearBlendShapeFactors();
        for (QXSkin* const skin : skins)
            ApplyBlendShapeFactors(skin, true, false);
    } else if (!areShapesAtRest) {
        ClearBlendShapeFactors();
        ApplyBlendShapeFactors(nullptr, false, !baseTangents.IsEmpty());
    }
}

void RQXMesh::TransformShapes(const JxMat4& matrix, const JxMat4& normalMatrix, bool withSkin)
{
    // While an expression is in the vertices, the base records stay as they are, unless the caller
    // moves the skin along.
    if (!areShapesAtRest && !withSkin)
        return;
    // Gives the turned normal its former length, so that a scale in the matrix doesn't change it.
    const auto turn = [&](const JxVec3& normal) {
        JxVec3 turned;
        return JxNormalizeVec3(JxRotateVector(turned, normalMatrix, normal)) * JxLengthVec3(normal);
    };
    // Keeps the normals from before the turn, which the deltas below still need after the base
    // records have been overwritten.
    JxArray<JxVec3> restNormals;
    ResizeFilled(restNormals, vertices.Count(), JxZeroVec3);
    for (QXBlendShapeVertex& base : blendShapes.baseVertices) {
        if (JxVec3* const normal = restNormals.GetAt(base.vertex))
            *normal = base.normal;
        JxTransformPoint(base.position, matrix, base.position);
        base.normal = turn(base.normal);
    }
    for (QXBlendShapeTarget& target : blendShapes.targets)
        for (QXBlendShapeVertex& delta : target.deltas) {
            JxRotateVector(delta.position, matrix, delta.position);
            // Because turn() restores lengths, a delta can't be turned by itself; both end points
            // are turned and subtracted. For a rest normal (0,0,1), a delta (1,0,-1) and a quarter
            // turn from x to y, this gives (0,1,0) - (0,0,1) = (0,1,-1).
            if (const JxVec3* const normal = restNormals.GetAt(delta.vertex))
                delta.normal = turn(*normal + delta.normal) - turn(*normal);
        }
    FreeBlendShapeTangents();
    ComputeBlendShapeExtents();
}

/// Where the vertices are now, the next drawing adds the expression again.
void RQXMesh::TakeRestOfShapes()
{
    // With an expression in the vertices, it would become part of the rest and be added a second
    // time.
    if (!areShapesAtRest)
        return;
    for (int i = 0; i < blendShapes.baseVertices.Count(); ++i) {
        QXBlendShapeVertex& base = blendShapes.baseVertices[i];
        const QXMeshVertex* const vertex = vertices.GetAt(base.vertex);
        if (vertex == nullptr)
            continue;
        base.position = vertex->position;
        base.normal = vertex->normal;
        if (!baseTangents.IsEmpty())
            baseTangents[i] = {tangents[base.vertex], binormals[base.vertex]};
    }
    ComputeBlendShapeExtents();
}

/// Finds out how each target turns the tangents, so that they needn't be built anew for every change.
void RQXMesh::BuildBlendShapeTangents()
{
    FreeBlendShapeTangents();
    const JxArray<QXBlendShapeTarget>& targets = blendShapes.targets;
    ClearBlendShapeFactors();
    ApplyBlendShapeFactors(nullptr, false, false);
    // Copies, because each target applied below builds the mesh's tangents anew.
    const JxArray<JxVec3> restTangents = tangents;
    const JxArray<JxVec3> restBinormals = binormals;
    const auto frameOf = [](const QXBlendShapeVertex& record, const JxArray<JxVec3>& tangents,
                            const JxArray<JxVec3>& binormals) {
        const JxVec3* const tangent = tangents.GetAt(record.vertex);
        // A record without a vertex still gets an entry, which keeps the indexes parallel.
        return tangent != nullptr ? TangentFrame{*tangent, binormals[record.vertex]} : TangentFrame();
    };
    for (const QXBlendShapeVertex& base : blendShapes.baseVertices)
        baseTangents.PushBack(frameOf(base, restTangents, restBinormals));

    tangentDeltas.Resize(targets.Count());
    for (int i = 0; i < targets.Count(); ++i) {
        // One target at a time at full strength; ApplyBlendShapeFactors later scales the
        // difference by the factor. The last target is still in the vertices on return, until the
        // caller applies the real factors.
        blendShapeFactors[i] = 1.0f;
        ApplyBlendShapeFactors(nullptr, false, false);
        blendShapeFactors[i] = 0.0f;
        for (const QXBlendShapeVertex& delta : targets[i].deltas) {
            const TangentFrame rest = frameOf(delta, restTangents, restBinormals);
            const TangentFrame moved = frameOf(delta, tangents, binormals);
            tangentDeltas[i].PushBack({moved.tangent - rest.tangent, moved.binormal - rest.binormal});
        }
    }
}
