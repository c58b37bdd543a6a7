#include "export/GeMeshDesc.h"

#include <algorithm>
#include <bit>
#include <cassert>

void GeMeshDesc::AddUV(const JxVec4& values, int channel)
{
    assert(channel >= 0 && channel < MaxChannels);
    uvs[channel].PushBack(values);
}

void GeMeshDesc::AddFace(int a, int b, int c, QXMaterial* material, int faceLayers)
{
    faces.PushBack({{a, b, c}, faceLayers, material});
}

int GeMeshDesc::AddLayers(const GeTextureLayers& faceLayers)
{
    const auto found = std::find_if(layers.begin(), layers.end(), [&](const GeTextureLayers& known) {
        return known.base == faceLayers.base &&
               std::equal(known.stages.begin(), known.stages.end(), faceLayers.stages.begin(),
                          faceLayers.stages.end());
    });
    const auto index = static_cast<int>(found - layers.begin());
    if (found == layers.end())
        layers.PushBack(faceLayers);
    return index;
}

void GeMeshDesc::AddNormalFace(int a, int b, int c)
{
    normalFaces.PushBack({a, b, c});
}

void GeMeshDesc::AddColorFace(int a, int b, int c)
{
    colorFaces.PushBack({a, b, c});
}

void GeMeshDesc::AddChannelFace(int a, int b, int c, int channel)
{
    assert(channel >= 0 && channel < MaxChannels);
    uvFaces[channel].PushBack({a, b, c});
}

void GeMeshDesc::AddMaterialChannel(QXMaterial* material, bool multiplies)
{
    channelMaterials.PushBack(material);
    channelDimensions.PushBack(0);
    channelMultiplies.PushBack(multiplies);
}

bool GeMeshDesc::AddExtendedChannel(int dimension)
{
    if (dimension < QXChannelDataType::Float1 || dimension > QXChannelDataType::Float4)
        return false;
    channelMaterials.PushBack(nullptr);
    channelDimensions.PushBack(dimension);
    channelMultiplies.PushBack(false);
    return true;
}

void GeMeshDesc::AddBlendShapeName(const char* name)
{
    blendShapeNames.PushBack(name);
}

void GeMeshDesc::AddBlendShape(const GeBlendShape& shape)
{
    blendShapes.PushBack(shape);
}

void GeMeshDesc::AddBlendShapeWeight(float weight)
{
    blendShapeWeights.PushBack(weight);
}

float GeMeshDesc::BlendShapeWeight(int index) const
{
    const float* weight = blendShapeWeights.GetAt(index);
    return weight ? *weight : 0.0f;
}

JxColor GeMeshDesc::VertexColor(const GeVertex& vertex) const
{
    return vertex.colorIndex != GeVertex::None ? colors[vertex.colorIndex] : JxColor{1.0f, 1.0f, 1.0f, 1.0f};
}

JxVec4 GeMeshDesc::VertexUV(const GeVertex& vertex, int channel) const
{
    return channel < activeChannels ? uvs[channel][vertex.uvIndex[channel]] : JxVec4{};
}

JxVec4 GeMeshDesc::LayerUV(const GeVertex& vertex, int layer) const
{
    // Those that found no room lie as the faces' own images do.
    return VertexUV(vertex, layer < layerChannels ? activeChannels - layerChannels + layer : 0);
}

static bool AreBelow(const GeCorners& indexes, int count)
{
    return std::all_of(indexes.begin(), indexes.end(), [=](int i) { return i >= 0 && i < count; });
}

namespace {
/// Which values the vertices get, beside the active channels.
struct UsedValues
{
    bool colors;
    bool normals;
};
} // namespace

/// Drops the lists that don't name an existing value for each corner, and finds out what there is enough of.
static UsedValues PrepareValues(GeMeshDesc& mesh)
{
    const auto prepare = [&](JxArray<GeCorners>& corners, int valueCount) {
        const auto exist = [=](const GeCorners& indexes) { return AreBelow(indexes, valueCount); };
        if (corners.Count() != mesh.faces.Count() || !std::all_of(corners.begin(), corners.end(), exist))
            corners.Clear();
        return !corners.IsEmpty() || valueCount >= mesh.points.Count();
    };
    mesh.activeChannels = 0;
    while (mesh.activeChannels < GeMeshDesc::MaxChannels && !mesh.uvs[mesh.activeChannels].IsEmpty())
        ++mesh.activeChannels;
    for (int channel = 0; channel < mesh.activeChannels; ++channel) {
        // Without one of them the others can't be told apart.
        if (!prepare(mesh.uvFaces[channel], mesh.uvs[channel].Count()))
            mesh.activeChannels = 0;
    }
    return {.colors = prepare(mesh.colorFaces, mesh.colors.Count()),
            .normals = prepare(mesh.normalFaces, mesh.normals.Count())};
}

/// The vertex for a corner of a face, or for the point alone where no list names values by corner.
static GeVertex MakeVertex(const GeMeshDesc& mesh, const UsedValues& used, int point, int face = 0,
                           int corner = 0)
{
    const auto indexIn = [=](const JxArray<GeCorners>& corners) {
        return corners.IsEmpty() ? point : corners[face][corner];
    };
    GeVertex vertex;
    vertex.pointIndex = point;
    vertex.position = mesh.points[point];
    if (used.normals) {
        vertex.normalIndex = indexIn(mesh.normalFaces);
        vertex.normal = mesh.normals[vertex.normalIndex];
    }
    if (used.colors)
        vertex.colorIndex = indexIn(mesh.colorFaces);
    for (int channel = 0; channel < mesh.activeChannels; ++channel)
        vertex.uvIndex[channel] = indexIn(mesh.uvFaces[channel]);
    return vertex;
}

namespace {
/// Finds built vertices by their values.
class VertexTable
{
public:
    VertexTable(GeMeshDesc& mesh) : mesh(mesh)
    {
        buckets.Resize(static_cast<int>(std::bit_ceil(static_cast<std::uint32_t>(mesh.faces.Count()))));
        std::fill(buckets.begin(), buckets.end(), GeVertex::None);
    }

    /// Index of the vertex that equals this one, which is added when there is none.
    int FindOrAdd(const GeVertex& vertex)
    {
        int& first = buckets[static_cast<int>(Hash(vertex) & (buckets.Count() - 1u))];
        for (int i = first; i != GeVertex::None; i = next[i]) {
            if (AreEqual(mesh.vertices[i], vertex))
                return i;
        }
        next.PushBack(first);
        first = mesh.vertices.Count();
        mesh.vertices.PushBack(vertex);
        return first;
    }

private:
    /// The point alone would do for most meshes, and keeps buckets in the order of the faces. The values tell
    /// the vertices of a point apart in which thousands of faces meet.
    std::uint32_t Hash(const GeVertex& vertex) const
    {
        const JxVec3& normal = BentNormal(vertex);
        float sum = normal.x + 1.7f * normal.y + 2.3f * normal.z;
        for (int channel = 0; channel < mesh.activeChannels; ++channel) {
            const JxVec4& uv = mesh.uvs[channel][vertex.uvIndex[channel]];
            sum += 3.1f * uv.x + 4.7f * uv.y;
        }
        // 0 and -0 are equal, so they need the same bits.
        const std::uint32_t spread = std::bit_cast<std::uint32_t>(sum + 0.0f) * 0x9E3779B1u >> 20;
        return static_cast<std::uint32_t>(vertex.pointIndex) + spread;
    }

    bool AreEqual(const GeVertex& a, const GeVertex& b) const
    {
        if (a.pointIndex != b.pointIndex || a.normal != b.normal || BentNormal(a) != BentNormal(b) ||
            mesh.VertexColor(a) != mesh.VertexColor(b))
            return false;
        for (int channel = 0; channel < mesh.activeChannels; ++channel) {
            const JxVec4 first = mesh.VertexUV(a, channel);
            const JxVec4 second = mesh.VertexUV(b, channel);
            // Texture coordinates have two numbers, plain data up to four.
            const int* const dimension = mesh.channelDimensions.GetAt(channel - 1);
            const int count = dimension != nullptr ? *dimension : 0;
            if (first.x != second.x || first.y != second.y || (count > 2 && first.z != second.z) ||
                (count > 3 && first.w != second.w))
                return false;
        }
        return true;
    }

    /// Equal for corners that have one normal in every shape of the mesh.
    const JxVec3& BentNormal(const GeVertex& vertex) const
    {
        const JxVec3* const bent = mesh.bentNormals.GetAt(vertex.normalIndex);
        return bent != nullptr ? *bent : vertex.normal;
    }

    GeMeshDesc& mesh;
    JxArray<int> buckets; ///< the first vertex of each, a power of two of them
    JxArray<int> next;    ///< vertex in the same bucket
};
} // namespace

/// What a target does to the vertices. `movedBy` names the target that moved each vertex last.
static QXBlendShapeTarget BuildTarget(const GeBlendShape& shape, const JxArray<GeFace>& faces, int target,
                                      JxArray<int>& movedBy)
{
    QXBlendShapeTarget built;
    built.weightIndex = shape.weightIndex;
    built.peakWeight = shape.peakWeight;
    built.slopeBelow = shape.slopeBelow;
    built.slopeAbove = shape.slopeAbove;
    for (const GeBlendShapeDelta& delta : shape.deltas) {
        const GeFace* face = faces.GetAt(delta.face);
        for (int corner = 0; face && corner < 3; ++corner) {
            const int vertex = face->corners[corner];
            const bool moves = delta.positions[corner] != JxZeroVec3 || delta.normals[corner] != JxZeroVec3;
            // Corners that share a vertex move alike, so the first one tells.
            if (!moves || movedBy[vertex] == target)
                continue;
            movedBy[vertex] = target;
            built.deltas.PushBack({vertex, delta.positions[corner], delta.normals[corner]});
        }
    }
    return built;
}

bool GeMeshDesc::BuildVertices(bool expand)
{
    vertices.Clear();
    builtFaces.Clear();
    builtBlendShapes.Clear();
    activeChannels = 0;
    const auto namesPoints = [&](const GeFace& face) { return AreBelow(face.corners, points.Count()); };
    if (faces.IsEmpty() || points.IsEmpty() || !std::all_of(faces.begin(), faces.end(), namesPoints))
        return false;

    builtFaces = faces;
    vertices.Reserve(points.Count());
    if (!expand) {
        normalFaces.Clear();
        colorFaces.Clear();
        for (JxArray<GeCorners>& corners : uvFaces)
            corners.Clear();
        const UsedValues used = PrepareValues(*this);
        for (int point = 0; point < points.Count(); ++point)
            vertices.PushBack(MakeVertex(*this, used, point));
        return true;
    }

    const UsedValues used = PrepareValues(*this);
    VertexTable table(*this);
    for (int face = 0; face < faces.Count(); ++face) {
        for (int corner = 0; corner < 3; ++corner) {
            const GeVertex vertex = MakeVertex(*this, used, faces[face].corners[corner], face, corner);
            builtFaces[face].corners[corner] = table.FindOrAdd(vertex);
        }
    }

    JxArray<int> movedBy;
    movedBy.Resize(vertices.Count());
    std::fill(movedBy.begin(), movedBy.end(), GeVertex::None);
    for (const GeBlendShape& shape : blendShapes)
        builtBlendShapes.PushBack(BuildTarget(shape, builtFaces, builtBlendShapes.Count(), movedBy));
    return true;
}

bool GeMeshDesc::RefreshVertices()
{
    if (points.IsEmpty() || vertices.IsEmpty())
        return false;
    const bool refreshNormals = !unlit && HasVertexNormals();
    for (GeVertex& vertex : vertices) {
        vertex.position = points[vertex.pointIndex];
        if (refreshNormals)
            vertex.normal = normals[vertex.normalIndex];
    }
    return true;
}
