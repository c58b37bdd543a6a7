#pragma once

#include "export/GeTextureLayers.h"
#include "geometry/mesh/MeshTypes.h"
#include "mathlib/containers/JxArray.h"
#include "mathlib/containers/JxString.h"
#include "mathlib/math/JxVector.h"
#include "mathlib/pictures/JxColor.h"

#include <array>

class QXMaterial;
class QXMesh;

/// One index for each corner of a triangle.
using GeCorners = std::array<int, 3>;

struct GeFace
{
    /// In place of an index: nothing lies over the material.
    static constexpr int NoLayers = -1;

    GeCorners corners{};
    int layers = NoLayers; ///< index in the description's list
    QXMaterial* material = nullptr;
};

/// By how much a blend shape moves the corners of one face.
struct GeBlendShapeDelta
{
    int face = 0;
    std::array<JxVec3, 3> positions;
    std::array<JxVec3, 3> normals;
};

/// One target of a blend shape. A shape has several when it passes through others on its way to full weight.
struct GeBlendShape
{
    int weightIndex = 0; ///< the shape, by its name's index
    float peakWeight = 0.0f;
    float slopeBelow = 0.0f;
    float slopeAbove = 0.0f;
    JxArray<GeBlendShapeDelta> deltas;
};

/// A vertex built for the engine: where it stands and which values it has.
struct GeVertex
{
    static constexpr int MaxChannels = 8;
    /// In place of an index: no such value.
    static constexpr int None = -1;

    JxVec3 position;
    JxVec3 normal;
    int pointIndex = None;
    int normalIndex = None;
    int colorIndex = None;
    std::array<int, MaxChannels> uvIndex{}; ///< one for each channel that was built
};

/// A mesh as modelling programs keep it, on its way to the engine. Points, normals, colours and texture
/// coordinates stand in lists of their own; the corners of the faces name values of each list. An engine
/// vertex has one value of each, so BuildVertices makes one vertex for every combination that occurs.
///
/// Fill the lists, call BuildVertices, and hand the description to GeExportContext::CreateMesh. Positions,
/// normals and coordinates are the engine's already. Materials are borrowed.
class GeMeshDesc
{
public:
    /// Channel 0 has the coordinates of the vertices themselves, the others those of the mesh's channels.
    static constexpr int MaxChannels = GeVertex::MaxChannels;

    /// The vertices of an unlit mesh show their colours and need no normals.
    explicit GeMeshDesc(bool unlit = false) : unlit(unlit) {}

    // The channel is 0 to 7. A channel of floats takes all four values.
    void AddUV(float u, float v, int channel) { AddUV(JxVec4{u, v, 0.0f, 0.0f}, channel); }
    void AddUV(const JxVec4& values, int channel);

    void AddFace(int a, int b, int c, QXMaterial* material, int layers = GeFace::NoLayers);
    /// The index under which faces name these layers. Equal ones have one index.
    int AddLayers(const GeTextureLayers& faceLayers);

    // Which value each corner of the next face has. A list that doesn't fit the faces or the values is
    // dropped: every point then has the value of its own index.
    void AddNormalFace(int a, int b, int c);
    void AddColorFace(int a, int b, int c);
    void AddChannelFace(int a, int b, int c, int channel);

    /// Channel 1 and those behind it are described in their order: drawn with a material, or as plain numbers
    /// (false, and no channel, unless there are 1 to 4 of them for each vertex).
    /// One that multiplies darkens what lies below; all others cover it by their alpha.
    void AddMaterialChannel(QXMaterial* material, bool multiplies = false);
    bool AddExtendedChannel(int dimension);

    // Blend shapes: their names, their weights at the start in the same order, and their targets.
    void AddBlendShapeName(const char* name);
    void AddBlendShape(const GeBlendShape& shape);
    void AddBlendShapeWeight(float weight);
    /// 0 for a shape without weight.
    float BlendShapeWeight(int index) const;

    /// Makes vertices, builtFaces and builtBlendShapes. False, with nothing built, without faces or points
    /// and when a face names a point that doesn't exist. Without expand every point becomes one vertex with
    /// the values of its own index, and there are no blend shapes.
    bool BuildVertices(bool expand = true);

    /// Brings the built vertices up to date after points and normals got the values of another moment. False
    /// when nothing is built.
    bool RefreshVertices();

    /// Gives a new mesh what was built: nothing when nothing was.
    void FillMesh(QXMesh& mesh) const;

    /// White without colours.
    JxColor VertexColor(const GeVertex& vertex) const;
    /// 0 without coordinates.
    JxVec4 VertexUV(const GeVertex& vertex, int channel) const;
    /// Where the layer lies at the vertex.
    JxVec4 LayerUV(const GeVertex& vertex, int layer) const;
    /// Whether the built vertices have normals.
    bool HasVertexNormals() const { return !vertices.IsEmpty() && vertices[0].normalIndex != GeVertex::None; }

    JxArray<JxVec3> points;
    JxArray<JxVec3> normals;
    JxArray<JxColor> colors;
    std::array<JxArray<JxVec4>, MaxChannels> uvs;

    /// Of a mesh that may bend, for each normal: what it would be in a shape in which no two normals of a
    /// point are equal by chance and every face has an area. Corners that differ in it become vertices of
    /// their own, even if their normals are equal now. Empty for meshes that never bend.
    JxArray<JxVec3> bentNormals;

    JxArray<GeFace> faces;
    JxArray<GeCorners> normalFaces;
    JxArray<GeCorners> colorFaces;
    std::array<JxArray<GeCorners>, MaxChannels> uvFaces;

    JxArray<QXMaterial*> channelMaterials; ///< of channel 1 and those behind it; null for plain numbers
    JxArray<int> channelDimensions;        ///< 0 for channels with a material
    JxArray<bool> channelMultiplies;

    JxArray<GeTextureLayers> layers; ///< until the mesh is cut into one for each of them
    /// The last channels of coordinates belong to the layers, one to each from the lowest, not to the mesh.
    int layerChannels = 0;

    JxArray<JxString> blendShapeNames;
    JxArray<GeBlendShape> blendShapes;
    JxArray<float> blendShapeWeights;

    bool unlit;

    // Made by BuildVertices.
    JxArray<GeVertex> vertices;
    JxArray<GeFace> builtFaces; ///< corners name vertices
    JxArray<QXBlendShapeTarget> builtBlendShapes;
    int activeChannels = 0; ///< how many channels of coordinates the vertices have
};
