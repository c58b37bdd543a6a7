/*
 * Gives access to the vertices one by one, as strided arrays and for deforming, and keeps what
 * depends on them in step. Methods such as PositionsChanged and NormalsChanged set flags and call
 * RefillBuffers; whoever writes through an array is to call the matching one. Deforming has a
 * fixed order: GetDeformPositions puts the shapes at rest, the caller changes the positions, and
 * DeformPositionsDone refreshes the mesh and takes the new rest. The methods that translate, scale
 * and rotate follow this order, as does ChangeFrame.
 */
#include "geometry/kernels/GeometryKernels.h"
#include "geometry/mesh/RQXMesh.h"
#include "geometry/mesh/ResizeFilled.h"
#include "mathlib/math/JxMat4.h"
#include "mathlib/math/JxTransform.h"

#include <algorithm>

using Flags = QXMeshFlags;

/// Wider than a count, which may be the largest there is.
static std::int64_t RoundUpToFour(std::int64_t count)
{
    // 5 + 3 is 8 and stays so; 8 + 3 is 11 and loses its two low bits, which gives 8 again.
    return (count + 3) & ~std::int64_t{3};
}

void RQXMesh::SetVertexCount(int count)
{
    count = std::max(count, 0);
    // Nothing below happens for an unchanged count, so shapes, blend records and progressive data
    // survive such a call.
    if (count == vertices.Count())
        return;
    if (!blendShapeFactors.IsEmpty())
        PutShapesAtRest(); // nobody will when they are gone
    if (count > vertices.Capacity()) {
        vertices.Reserve(RoundUpToFour(count));
        colors.Reserve(RoundUpToFour(count));
    }
    ResizeFilled(vertices, count, QXMeshVertex());
    ResizeFilled(colors, count, QXVertexColorPair());
    tangents.Free(); // the next drawing builds them
    binormals.Free();
    for (QXMeshChannel& channel : channels) {
        channel.FitData(count);
        channel.FitColors(count);
        channel.BuildIndexLists(faceIndices.begin(), faceIndices.Count(), count, false);
    }
    if (!weights.IsEmpty())
        SetVertexWeightCount(count);
    // Blend records are dropped, not resized, and so are the progressive data and the shapes.
    // Whoever changes the count must set them again afterwards.
    SetBlendRecords({}, 0);
    progressive.reset(); // its levels are those of the old vertices
    history = VertexHistory();
    blendShapes.Clear();
    ShapesChanged();
    ForgetBounds();
    InvalidateRenderData();
}

// Single values

void RQXMesh::SetVertexColor(int index, std::uint32_t argb)
{
    if (QXVertexColorPair* const pair = colors.GetAt(index)) {
        pair->diffuse = argb;
        // The qualified name calls this class's version even if a derived class overrides it. The
        // next three setters do the same.
        RQXMesh::ColorsChanged();
    }
}

void RQXMesh::SetVertexSpecularColor(int index, std::uint32_t argb)
{
    if (QXVertexColorPair* const pair = colors.GetAt(index)) {
        pair->specular = argb;
        RQXMesh::ColorsChanged();
    }
}

void RQXMesh::SetVertexNormal(int index, const JxVec3& normal)
{
    if (QXMeshVertex* const vertex = vertices.GetAt(index)) {
        vertex->normal = normal;
        RQXMesh::NormalsChanged();
    }
}

void RQXMesh::SetVertexPosition(int index, const JxVec3& position)
{
    if (QXMeshVertex* const vertex = vertices.GetAt(index)) {
        vertex->position = position;
        RQXMesh::PositionsChanged();
    }
}

/// The texture coordinates of a vertex in a channel, or null. Channels without data have none of their own.
const JxVec2* RQXMesh::FindUV(int index, int channel) const
{
    if (index < 0 || index >= vertices.Count())
        return nullptr;
    if (channel < 0)
        return &vertices[index].uv;
    const QXMeshChannel* const found = ChannelAt(channel);
    // The result is read as a pair, so a channel with a single float per vertex has none to give.
    return found != nullptr && found->ElementFloats() >= 2 ? found->UVAt(index) : nullptr;
}

void RQXMesh::SetVertexUV(int index, float u, float v, int channel)
{
    const JxVec2* const uv = FindUV(index, channel);
    if (uv == nullptr)
        return;
    // FindUV is const because the getter uses it too. This method is not, so it may write to the
    // mesh's own data.
    const_cast<JxVec2&>(*uv) = {u, v};
    if (channel < 0) {
        meshFlags |= Flags::UVsChanged;
        BlendLevelsAgain();
    } else {
        // The channel is in range here, since FindUV has found it.
        channels[channel].isBufferCurrent = false;
    }
}

std::uint32_t RQXMesh::GetVertexColor(int index) const
{
    const QXVertexColorPair* const pair = colors.GetAt(index);
    // 0 is also a possible color, so it does not tell the caller that the vertex is missing.
    return pair != nullptr ? pair->diffuse : 0;
}

std::uint32_t RQXMesh::GetVertexSpecularColor(int index) const
{
    const QXVertexColorPair* const pair = colors.GetAt(index);
    return pair != nullptr ? pair->specular : 0;
}

void RQXMesh::GetVertexNormal(int index, JxVec3& normal) const
{
    // Without such a vertex the caller's value stays as it was. The getters for position and
    // texture coordinates work the same way.
    if (const QXMeshVertex* const vertex = vertices.GetAt(index))
        normal = vertex->normal;
}

void RQXMesh::GetVertexPosition(int index, JxVec3& position) const
{
    if (const QXMeshVertex* const vertex = vertices.GetAt(index))
        position = vertex->position;
}

void RQXMesh::GetVertexUV(int index, float& u, float& v, int channel) const
{
    if (const JxVec2* const uv = FindUV(index, channel)) {
        u = uv->x;
        v = uv->y;
    }
}

// Arrays

QXVertexArray<JxVec3> RQXMesh::GetPositionArray()
{
    if (vertices.IsEmpty())
        return {};
    // A view, not a copy: the stride steps over the rest of each vertex. Do not keep it across a
    // change of the vertex count, which may move the array.
    return {&vertices[0].position, sizeof(QXMeshVertex)};
}

QXVertexArray<JxVec3> RQXMesh::GetNormalArray()
{
    if (vertices.IsEmpty())
        return {};
    return {&vertices[0].normal, sizeof(QXMeshVertex)};
}

QXVertexArray<JxVec2> RQXMesh::GetUVArray(int channel)
{
    if (channel != BaseChannel) {
        QXMeshChannel* const found = ChannelAt(channel);
        if (found == nullptr)
            return {};
        // A channel marked BaseUVs goes on to the coordinates in the vertices instead of its own.
        if (!found->HasFlags(QXChannelFlags::BaseUVs))
            return {found->UVAt(0), static_cast<std::uint32_t>(found->ElementFloats() * sizeof(float))};
    }
    if (vertices.IsEmpty())
        return {};
    return {&vertices[0].uv, sizeof(QXMeshVertex)};
}

QXVertexArray<std::uint32_t> RQXMesh::GetColorArray(int channel)
{
    if (colors.IsEmpty())
        return {};
    if (channel < 0)
        return {&colors[0].diffuse, sizeof(QXVertexColorPair)};
    QXMeshChannel* const found = ChannelAt(channel);
    if (found == nullptr || found->colors.IsEmpty())
        return {};
    return {found->colors.begin(), sizeof(std::uint32_t)};
}

QXVertexArray<std::uint32_t> RQXMesh::GetSpecularArray()
{
    if (colors.IsEmpty())
        return {};
    return {&colors[0].specular, sizeof(QXVertexColorPair)};
}

// What follows from changes

void RQXMesh::PositionsChanged()
{
    // Moved positions make the face normals stale. PoseDone calls RefreshPositions directly
    // instead, so that it can keep face normals that still hold.
    meshFlags &= ~Flags::FaceNormalsValid;
    ForgetPose();
    RefreshPositions();
}

void RQXMesh::RefreshPositions()
{
    meshFlags |= Flags::PositionsChanged;
    ForgetBounds();
    BlendLevelsAgain();
    RefillBuffers();
}

void RQXMesh::UVsChanged(int channel)
{
    if (channel == BaseChannel) {
        meshFlags |= Flags::UVsChanged;
        BlendLevelsAgain();
        RefillBuffers();
    } else if (QXMeshChannel* const found = ChannelAt(channel)) {
        found->isBufferCurrent = false;
        if (found->dataType != QXChannelDataType::UV)
            RefillBuffers();
    }
}

void RQXMesh::NormalsChanged()
{
    ChangeMeshFlags(Flags::NormalsChanged, Flags::ComputedNormals);
    BlendLevelsAgain();
    RefillBuffers();
}

void RQXMesh::ColorsChanged()
{
    meshFlags |= Flags::ColorsChanged;
    RefillBuffers();
}

// Deforming

QXVertexArray<JxVec3> RQXMesh::GetDeformPositions()
{
    // Without this the caller would change positions that still have the shapes in them, and
    // TakeRestOfShapes would later take those for the rest.
    PutShapesAtRest();
    return GetPositionArray();
}

int RQXMesh::GetDeformVertexCount() const
{
    return vertices.Count();
}

void RQXMesh::GetDeformPosition(int index, JxVec3& position) const
{
    GetVertexPosition(index, position);
}

void RQXMesh::SetDeformPosition(int index, const JxVec3& position)
{
    SetVertexPosition(index, position);
}

void RQXMesh::DeformPositionsDone(bool rebuildNormals, bool faceNormalsStale)
{
    PoseDone(rebuildNormals, faceNormalsStale);
    TakeRestOfShapes();
}

void RQXMesh::PoseDone(bool rebuildNormals, bool faceNormalsStale)
{
    if (!tangents.IsEmpty())
        BuildTangentFrames();
    // faceNormalsStale counts only when the normals are not rebuilt. ScaleVertices passes true for
    // both with patches and so takes the first branch.
    if (rebuildNormals)
        BuildNormals();
    else if (faceNormalsStale)
        meshFlags &= ~Flags::FaceNormalsValid;
    ForgetPose();
    RefreshPositions();
}

QXVertexArray<JxVec2> RQXMesh::GetDeformUVs(int channel)
{
    return GetUVArray(channel);
}

int RQXMesh::GetDeformUVCount(int) const
{
    return GetDeformVertexCount();
}

void RQXMesh::GetDeformUV(int index, float& u, float& v, int channel) const
{
    GetVertexUV(index, u, v, channel);
}

void RQXMesh::SetDeformUV(int index, float u, float v, int channel)
{
    SetVertexUV(index, u, v, channel);
}

void RQXMesh::DeformUVsDone(int channel)
{
    UVsChanged(channel);
}

// Moving everything

void RQXMesh::TranslateVertices(const JxVec3& offset)
{
    const QXVertexArray<JxVec3> positions = GetDeformPositions();
    const int count = GetDeformVertexCount();
    if (!positions || count == 0)
        return;
    for (int i = 0; i < count; ++i)
        positions[i] += offset;
    DeformPositionsDone(true, false);
}

void RQXMesh::ScaleVertices(float x, float y, float z, const JxVec3* pivot)
{
    ScaleVertices(JxVec3{x, y, z}, pivot);
}

void RQXMesh::ScaleVertices(const JxVec3& scale, const JxVec3* pivot)
{
    const QXVertexArray<JxVec3> positions = GetDeformPositions();
    const int count = GetDeformVertexCount();
    if (!positions || count == 0)
        return;
    const auto multiply = [&](const JxVec3& vector) {
        return JxVec3{vector.x * scale.x, vector.y * scale.y, vector.z * scale.z};
    };
    JxMat4 matrix;
    for (int axis = 0; axis < 3; ++axis)
        matrix[axis][axis] = scale[axis];
    TransformShapes(matrix, matrix);
    // The pivot may be one of the positions.
    const JxVec3 fixed = pivot != nullptr ? *pivot : JxZeroVec3;
    // With a scale of 2 and a pivot at 1, a position of 3 goes to 1 + 2 * (3 - 1) = 5, and the
    // pivot itself stays.
    for (int i = 0; i < count; ++i)
        positions[i] = pivot != nullptr ? fixed + multiply(positions[i] - fixed) : multiply(positions[i]);
    if (IsMadeOfPatches()) {
        DeformPositionsDone(true, true);
        return;
    }
    for (QXMeshVertex& vertex : vertices)
        vertex.normal = JxNormalizeVec3(multiply(vertex.normal));
    DeformPositionsDone(false, true);
}

void RQXMesh::RotateVertices(const JxVec3& axis, float angle)
{
    const QXVertexArray<JxVec3> positions = GetDeformPositions();
    const int count = GetDeformVertexCount();
    if (!positions || count == 0)
        return;
    JxMat4 rotation;
    JxMatrixFromAxisAngle(rotation, axis, angle);
    // A rotation turns points and normals alike, so one matrix serves for both.
    TransformShapes(rotation, rotation);
    JxRotateStridedVectors(positions, positions, rotation, count);
    DeformPositionsDone(true, false);
}

void RQXMesh::ChangeFrame(const JxMat4& matrix, bool withSkin)
{
    // Adds this change to those since the last state. SaveState starts them anew when it saves
    // vertices without a file.
    JxMultiplyAffineMatrices(sinceState.frame, matrix, sinceState.frame);
    // Stretched with the surface, the normals would no longer stand upright on it.
    JxMat4 turn = matrix;
    // The transposed inverse keeps them upright. Stretch x by 2: the direction (1, -1, 0) in a
    // surface becomes (2, -1, 0) and its normal (1, 1, 0) becomes (0.5, 1, 0), with a dot product
    // of 1 - 1 = 0. The matrix itself would give (2, 1, 0) and 4 - 1 = 3.
    if (JxInvertAffineMatrix(turn, matrix))
        JxTransposeMatrix(turn, turn);
    if (const QXVertexArray<JxVec3> positions = GetDeformPositions()) {
        // Where a skin has the shapes, their normals go the way of the skin's.
        TransformShapes(matrix, areShapesAtRest ? turn : matrix, withSkin);
        JxTransformStridedPoints(positions, positions, matrix, GetDeformVertexCount());
    }
    for (QXMeshVertex& vertex : vertices)
        vertex.normal = JxNormalizeVec3(JxRotateVector(vertex.normal, turn, vertex.normal));
    NormalsChanged();
    // Patches rebuild their normals. Other meshes keep those turned above and only have their face
    // normals marked as stale.
    DeformPositionsDone(IsMadeOfPatches(), true);
}

// Weights

void RQXMesh::SetVertexWeightCount(int count)
{
    // A negative count becomes 0, and added vertices start with a weight of 0.
    ResizeFilled(weights, std::max(count, 0), 0.0f);
}

float RQXMesh::GetVertexWeight(int index) const
{
    return index >= 0 && index < weights.Count() ? weights[index] : 0.0f;
}

void RQXMesh::SetVertexWeight(int index, float weight)
{
    if (index >= 0 && index < weights.Count())
        weights[index] = weight;
}

void RQXMesh::SetBlendRecords(JxArray<QXVertexBlendRecord> records, int influences, std::uint32_t rest)
{
    blendedRest = rest;
    // Must come before the move, which takes the elements out of records. No records also mean no
    // influences, whatever the caller passes.
    influenceCount = records.IsEmpty() ? 0 : influences;
    blendRecords = std::move(records);
    Touch();
    RefillBuffers();
}
