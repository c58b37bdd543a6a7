/*
 * Reads the vertices, faces and lines of a mesh from chunks older than the grouped layout.
 * LoadLegacyGeometry goes through the sections it finds, and a missing section leaves that part of
 * the mesh alone. Each loader branches on the object version; the newest vertex layout goes to the
 * block reader that current chunks use too. Indices are checked and normals built at the end, when
 * the lists are complete.
 */
#include "Sources/files/QXChunk.h"
#include "geometry/material/QXMaterial.h"
#include "geometry/mesh/MeshSections.h"
#include "geometry/mesh/RQXMesh.h"

using Sections = MeshSections;
using BlockFlags = QXVertexBlockFlags;

// How meshes were saved before their faces had groups. Object version 0 has one record after the other,
// versions 1 to 4 have whole vertices and versions 5 to 8 one list for each of their values.

void RQXMesh::LoadLegacyGeometry(QXChunk& chunk)
{
    // Stays 0 without a vertex section and before version 5; the vertex normals then count as
    // loaded and just those of the faces are built.
    std::uint32_t blockFlags = 0;
    if (chunk.FindSection(Sections::Vertices))
        blockFlags = LoadLegacyVertices(chunk);
    if (chunk.FindSection(Sections::Faces))
        LoadLegacyFaces(chunk);
    if (chunk.FindSection(Sections::Lines))
        LoadLegacyLines(chunk);
    CheckIndices();
    InvalidateRenderData();
    if ((blockFlags & BlockFlags::NoNormals) != 0)
        BuildNormals();
    else
        BuildFaceNormals();
}

std::uint32_t RQXMesh::LoadLegacyVertices(QXChunk& chunk)
{
    const int version = chunk.ObjectVersion();
    const bool isLit = GetLitMode() == QXLitMode::Lit;
    if (version >= 5)
        return LoadVertexBlock(chunk, {.headWords = 0, .hasColors = !isLit, .hasNormals = isLit});

    const bool isOldest = version == 0;
    // Version 0 has a size word before position and normal: 4 + 4 + 2 colours + 2 coordinates = 12
    // words. Lit vertices take 3 + 3 + 2, unlit ones 3 + 2 + 2.
    SetVertexCount(chunk.FetchCount(isOldest ? 12 : isLit ? 8 : 7));
    PositionsChanged();
    for (int i = 0; i < vertices.Count(); ++i) {
        QXMeshVertex& vertex = vertices[i];
        if (isOldest) {
            chunk.FetchBlockInto(&vertex.position, sizeof(JxVec3));
            chunk.FetchBlockInto(&vertex.normal, sizeof(JxVec3));
        } else {
            chunk.FetchVec3(vertex.position);
            if (isLit)
                chunk.FetchVec3(vertex.normal);
        }
        if (isOldest || !isLit) {
            colors[i].diffuse = chunk.FetchDword();
            colors[i].specular = chunk.FetchDword();
        }
        vertex.uv.x = chunk.FetchFloat();
        vertex.uv.y = chunk.FetchFloat();
    }
    return 0;
}

void RQXMesh::LoadLegacyFaces(QXChunk& chunk)
{
    if (chunk.ObjectVersion() == 0) {
        constexpr int words = 5;
        SetFaceCount(chunk.FetchCount(words));
        for (int face = 0; face < faces.Count(); ++face) {
            for (int corner = 0; corner < 3; ++corner)
                faceIndices[3 * face + corner] = chunk.FetchDword();
            chunk.SkipWords(1);
            SetFaceMaterial(face, FetchMaterial(chunk));
        }
        return;
    }

    // One list of faces for each material.
    SetFaceCount(chunk.FetchCount(2));
    if (faces.IsEmpty())
        return;
    int first = 0;
    for (int left = chunk.FetchCount(2); left > 0; --left) {
        QXMaterial* const material = FetchMaterial(chunk);
        const int count = chunk.FetchCount(2);
        // Compared with the faces still unfilled: with 10 in all and 6 done, a list of 5 would run
        // past the end.
        if (count > faces.Count() - first)
            return chunk.MarkDamaged();
        const auto group = static_cast<std::uint16_t>(FindOrAddGroup(material));
        for (int face = first; face < first + count; ++face) {
            // 0x00020001 gives corners 1 and 2; the third is the low half of the next word.
            const std::uint32_t pair = chunk.FetchDword();
            faceIndices[3 * face] = pair & 0xFFFF;
            faceIndices[3 * face + 1] = pair >> 16;
            faceIndices[3 * face + 2] = chunk.FetchDword() & 0xFFFF;
            faces[face].group = group;
        }
        first += count;
    }
}

void RQXMesh::LoadLegacyLines(QXChunk& chunk)
{
    SetLineCount(chunk.FetchCount(2));
    const int size = lines.Count() * static_cast<int>(sizeof(std::uint32_t));
    // Version 0 has bare words, later versions a block whose size must match the line count.
    if (chunk.ObjectVersion() == 0)
        chunk.FetchRawBytes(size, lines.begin());
    else if (chunk.FetchBlockInto(lines.begin(), size) != size)
        chunk.MarkDamaged();
}
