/*
 * Edits the faces and lines of a mesh and which material each face uses. Face i owns a record with
 * its normal and group number, plus three entries of faceIndices from 3 * i; line i owns two
 * entries of lines. Setting corners stores them unchecked and clears FaceNormalsValid; the next
 * read through GetFaceRecordArray then rebuilds the normals, after CheckIndices has repaired bad
 * indices. A face names a group and the group holds the material, so a material can change without
 * touching faces.
 */
#include "animation/QXSkin.h"
#include "geometry/kernels/GeometryKernels.h"
#include "geometry/mesh/RQXMesh.h"
#include "geometry/mesh/ResizeFilled.h"

#include <algorithm>
#include <utility>

using Flags = QXMeshFlags;

// Faces

void RQXMesh::SetFaceCount(int count)
{
    count = std::max(count, 0);
    if (count > faces.Capacity()) {
        faces.Reserve(count);
        faceIndices.Reserve(std::int64_t{3} * count);
    }
    // Both arrays must change together, since the other methods check a face number against faces
    // alone before they read faceIndices.
    ResizeFilled(faces, count, QXMeshFace());
    ResizeFilled(faceIndices, 3 * count, 0);
    meshFlags &= ~Flags::FaceNormalsValid;
    Touch();
    InvalidateRenderData();
}

void RQXMesh::GetFaceVertexIndices(int face, int& a, int& b, int& c) const
{
    // A face out of range leaves a, b and c as the caller set them.
    if (face < 0 || face >= faces.Count())
        return;
    const std::uint32_t* const index = faceIndices.begin() + std::ptrdiff_t{3} * face;
    a = static_cast<int>(index[0]);
    b = static_cast<int>(index[1]);
    c = static_cast<int>(index[2]);
}

void RQXMesh::SetFaceVertexIndices(int face, int a, int b, int c)
{
    if (face < 0 || face >= faces.Count())
        return;
    std::uint32_t* const index = faceIndices.begin() + std::ptrdiff_t{3} * face;
    index[0] = static_cast<std::uint32_t>(a);
    index[1] = static_cast<std::uint32_t>(b);
    index[2] = static_cast<std::uint32_t>(c);
    meshFlags &= ~Flags::FaceNormalsValid;
    InvalidateRenderData();
}

const JxVec3& RQXMesh::GetFaceNormal(int face)
{
    if (face < 0 || face >= faces.Count())
        return JxZeroVec3;
    // Going through the record array, not faces directly, gives the lazy rebuild its chance to run
    // first.
    return GetFaceRecordArray()[face].normal;
}

QXMeshVertex* RQXMesh::GetFaceVertex(int face, int corner)
{
    if (face < 0 || face >= faces.Count() || corner < 0 || corner > 2)
        return nullptr;
    return vertices.GetAt(static_cast<int>(faceIndices[3 * face + corner]));
}

QXMeshFace* RQXMesh::GetFaceRecordArray()
{
    if (!faces.IsEmpty() && !HasMeshFlag(Flags::FaceNormalsValid))
        BuildFaceNormals();
    return faces.begin();
}

// A bad face or line is collapsed onto vertex 0 and not removed, so the numbers of the others stay
// the same. With 4 vertices, face (1, 2, 4) becomes (0, 0, 0). A negative index was stored as a
// huge unsigned value and fails the same test.
void RQXMesh::CheckIndices()
{
    const auto end = static_cast<std::uint32_t>(vertices.Count());
    if (end == 0)
        return;
    for (std::uint32_t* index = faceIndices.begin(); index != faceIndices.end(); index += 3)
        if (std::max({index[0], index[1], index[2]}) >= end)
            index[0] = index[1] = index[2] = 0;
    for (std::uint32_t* index = lines.begin(); index != lines.end(); index += 2)
        if (std::max(index[0], index[1]) >= end)
            index[0] = index[1] = 0;
}

void RQXMesh::BuildNormals()
{
    if (faces.IsEmpty() || vertices.IsEmpty())
        return;
    CheckIndices();
    meshFlags |= Flags::ComputedNormals | Flags::NormalsChanged | Flags::FaceNormalsValid;
    RefillBuffers();
    QXBuildVertexNormals(faces.begin(), faceIndices.begin(), faces.Count(), vertices.begin(),
                         vertices.Count());
}

void RQXMesh::BuildFaceNormals()
{
    // Leaving early keeps FaceNormalsValid clear, so the normals are tried again once there are
    // vertices.
    if (faces.IsEmpty() || vertices.IsEmpty())
        return;
    CheckIndices();
    meshFlags |= Flags::FaceNormalsValid;
    QXBuildFaceNormals(faces.begin(), faceIndices.begin(), faces.Count(), vertices.begin());
}

void RQXMesh::TurnFaces()
{
    for (int face = 0; face < faces.Count(); ++face) {
        // Swapping two corners reverses the winding and keeps the first corner: (4, 7, 9) becomes
        // (4, 9, 7). The normal is negated to match, so FaceNormalsValid can stay as it is.
        std::swap(faceIndices[3 * face + 1], faceIndices[3 * face + 2]);
        faces[face].normal = -faces[face].normal;
    }
    ChangeChannelTriangles([](JxArray<std::uint32_t>& triangles) {
        for (int i = 0; i < triangles.Count(); i += 3)
            std::swap(triangles[i + 1], triangles[i + 2]);
    });
    InvalidateRenderData();
}

// Beyond turning the faces, this negates the normals of vertices, blend shapes and skins, so that
// shading agrees with the new winding. A second call turns everything back, including isInsideOut.
void RQXMesh::ReverseWinding()
{
    TurnFaces();
    sinceState.isInsideOut = !sinceState.isInsideOut;
    for (QXMeshVertex& vertex : vertices)
        vertex.normal = -vertex.normal;
    for (QXBlendShapeVertex& base : blendShapes.baseVertices)
        base.normal = -base.normal;
    // Deltas are negated along with the base, so a weighted sum of both is negated too: 1 + (-0.5)
    // gives 0.5, and -1 + 0.5 gives -0.5.
    for (QXBlendShapeTarget& target : blendShapes.targets)
        for (QXBlendShapeVertex& delta : target.deltas)
            delta.normal = -delta.normal;
    FreeBlendShapeTangents();
    for (QXSkin* const skin : ListSkins(vertices.Count()))
        for (int i = 0; i < skin->CountNormals(); ++i) {
            const JxVec4& normal = *skin->FetchNormal(i);
            skin->StoreNormal(i, {-normal.x, -normal.y, -normal.z});
        }
    DeformPositionsDone(false, false);
}

// Materials of faces

QXMaterial* RQXMesh::GetFaceMaterial(int face) const
{
    return face >= 0 && face < faces.Count() ? groups[faces[face].group]->material : nullptr;
}

void RQXMesh::SetFaceMaterial(int face, QXMaterial* material)
{
    if (face < 0 || face >= faces.Count())
        return;
    const int group = FindOrAddGroup(material);
    if (faces[face].group == group)
        return;
    // The cast loses nothing, as FindOrAddGroup keeps group numbers below 0x10000.
    faces[face].group = static_cast<std::uint16_t>(group);
    InvalidateRenderData();
}

void RQXMesh::SetFacesMaterial(const int* list, int count, QXMaterial* material)
{
    const auto group = static_cast<std::uint16_t>(FindOrAddGroup(material));
    // Entries for which GetAt finds no face are skipped.
    for (int i = 0; i < count; ++i)
        if (QXMeshFace* const face = faces.GetAt(list[i]))
            face->group = group;
    InvalidateRenderData();
}

void RQXMesh::ReplaceMaterial(QXMaterial* oldMaterial, QXMaterial* newMaterial, bool merge)
{
    if (oldMaterial == newMaterial)
        return;
    // A group can simply be given the new material if neither side is null. With merge, that holds
    // only while the new material has no group yet; otherwise the faces move to the existing one.
    const bool keepsGroup =
        oldMaterial != nullptr && newMaterial != nullptr && (!merge || FindMaterialGroup(newMaterial) < 0);
    // Materials that became one have several groups.
    for (int i = groups.Count() - 1; i >= 0; --i) {
        if (groups[i]->material != oldMaterial)
            continue;
        if (keepsGroup) {
            groups[i]->material = newMaterial;
            Touch();
            continue;
        }
        MoveFaces(i, FindOrAddGroup(newMaterial));
        if (newMaterial == nullptr)
            RemoveGroup(i);
    }
}

void RQXMesh::SetMeshMaterial(QXMaterial* material)
{
    // With one material and nothing drawn by group 0, changing that group's material is enough and
    // the faces need no new numbers. GetMaterialCount comes first because it brings the groups and
    // their counts up to date.
    if (GetMaterialCount() == 1 && groups[0]->indexCount == 0) {
        ReplaceMaterial(groups[1]->material, material, false);
        return;
    }
    const auto group = static_cast<std::uint16_t>(FindOrAddGroup(material));
    for (QXMeshFace& face : faces)
        face.group = group;
    InvalidateRenderData();
}

// Lines

void RQXMesh::SetLineCount(int count)
{
    ResizeFilled(lines, 2 * std::max(count, 0), 0);
    ++partsStamp;
}

void RQXMesh::SetLine(int line, int a, int b)
{
    if (line < 0 || line >= GetLineCount())
        return;
    lines[2 * line] = static_cast<std::uint32_t>(a);
    lines[2 * line + 1] = static_cast<std::uint32_t>(b);
}

void RQXMesh::GetLine(int line, int& a, int& b) const
{
    if (line < 0 || line >= GetLineCount())
        return;
    a = static_cast<int>(lines[2 * line]);
    b = static_cast<int>(lines[2 * line + 1]);
}

int RQXMesh::MakeLineStrip(int firstLine, int count, int firstVertex)
{
    for (int i = 0; i < count; ++i)
        SetLine(firstLine + i, firstVertex + i, firstVertex + i + 1);
    return firstLine + std::max(count, 0);
}
