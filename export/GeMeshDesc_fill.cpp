/*
 * Copies a mesh description into a QXMesh, with FillMesh running the steps in order. Vertices and
 * faces come first, since channels and blend shapes refer to vertices by the numbers given there.
 * Blend shapes come last, because their positions at rest are read back from the mesh once its
 * normals are dealt with.
 */
#include "export/GeMeshDesc.h"
#include "geometry/mesh/QXMesh.h"
#include "render/rasterizer/QXRenderStates.h"

#include <algorithm>

static void FillGeometry(const GeMeshDesc& description, QXMesh& mesh)
{
    const JxArray<GeVertex>& vertices = description.vertices;
    mesh.SetVertexCount(vertices.Count());
    for (int i = 0; i < vertices.Count(); ++i) {
        const JxVec4 uv = description.VertexUV(vertices[i], 0);
        mesh.SetVertexPosition(i, vertices[i].position);
        mesh.SetVertexColor(i, JxColorToArgb(description.VertexColor(vertices[i])));
        mesh.SetVertexNormal(i, vertices[i].normal);
        mesh.SetVertexUV(i, uv.x, uv.y);
    }

    mesh.SetFaceCount(description.builtFaces.Count());
    for (int i = 0; i < description.builtFaces.Count(); ++i) {
        const auto& [corners, layers, material] = description.builtFaces[i];
        mesh.SetFaceVertexIndices(i, corners[0], corners[1], corners[2]);
        mesh.SetFaceMaterial(i, material);
    }
}

/// Adds the channel behind the base coordinates that has this index.
static void AddChannel(const GeMeshDesc& description, QXMesh& mesh, int index)
{
    int channel;
    // A channel with a material is drawn over the mesh, multiplying what lies below or covering it
    // by alpha. Without one it only carries coordinates, of the dimension that the description
    // gives.
    if (QXMaterial* material = description.channelMaterials[index]) {
        channel = mesh.AddChannel(material, true);
        const bool multiplies = description.channelMultiplies[index];
        mesh.SetChannelSourceBlend(channel, multiplies ? QXBlendFactor::Zero : QXBlendFactor::SourceAlpha);
        mesh.SetChannelDestBlend(channel,
                                 multiplies ? QXBlendFactor::SourceColor : QXBlendFactor::InverseSourceAlpha);
    } else {
        channel = mesh.AddChannelEx(nullptr, false, description.channelDimensions[index]);
    }
    for (int i = 0; i < description.vertices.Count(); ++i) {
        // Set 0 is already in the vertices themselves, so channel 0 takes set 1, channel 1 takes
        // set 2.
        const JxVec4 uv = description.VertexUV(description.vertices[i], index + 1);
        const float values[] = {uv.x, uv.y, uv.z, uv.w};
        mesh.SetChannelVertexData(i, channel, values);
    }
}

static void FillBlendShapes(const GeMeshDesc& description, QXMesh& mesh)
{
    QXBlendShapeData shapes;
    shapes.names = description.blendShapeNames;
    shapes.targets = description.builtBlendShapes;

    // Marks the vertices that at least one target moves, so that only these get a base record. If
    // the targets hold deltas for vertices 5, 2 and 5 again, the base lists 2 and 5, once each and
    // in rising order.
    JxArray<bool> moves;
    moves.Resize(description.vertices.Count());
    std::fill(moves.begin(), moves.end(), false);
    for (const QXBlendShapeTarget& target : shapes.targets) {
        for (const QXBlendShapeVertex& delta : target.deltas)
            moves[delta.vertex] = true;
    }
    for (int i = 0; i < moves.Count(); ++i) {
        if (!moves[i])
            continue;
        QXBlendShapeVertex atRest{i, {}, {}};
        mesh.GetVertexPosition(i, atRest.position);
        mesh.GetVertexNormal(i, atRest.normal);
        shapes.baseVertices.PushBack(atRest);
    }
    mesh.SetBlendShapes(shapes);
}

void GeMeshDesc::FillMesh(QXMesh& mesh) const
{
    if (unlit)
        mesh.SetLitMode(QXLitMode::Prelit);
    FillGeometry(*this, mesh);
    // Channels whose number doesn't agree with that of the coordinates can't be told apart.
    if (channelMaterials.Count() == activeChannels - 1 - layerChannels) {
        for (int i = 0; i < channelMaterials.Count(); ++i)
            AddChannel(*this, mesh, i);
    }
    // FillGeometry has already written the description's normals, so BuildNormals is kept for lit
    // meshes that came without any.
    if (unlit || HasVertexNormals())
        mesh.BuildFaceNormals();
    else
        mesh.BuildNormals();
    FillBlendShapes(*this, mesh);
}
