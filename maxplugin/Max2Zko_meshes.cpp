/*
 * Turns a geometry node of the host into an engine mesh, or gives the entity the mesh of an
 * earlier node with the same object, material and offset. ConvertMesh lets MeshDescriber fill one
 * description, then adds blend shapes, builds the vertices and creates the mesh. The describer's
 * calls depend on their order: faces collect the surfaces by material id, further channels and
 * layers read them, and colours read the materials of the described faces. Materials are only
 * looked up by key, so they must have been converted before.
 */
#include "maxplugin/Max2Zko.h"

#include "entities/RQX3dEntity.h"
#include "export/GeExportContext.h"
#include "export/GeMeshDesc.h"
#include "geometry/material/QXMaterial.h"
#include "geometry/mesh/QXMesh.h"
#include "maxplugin/ExtendedChannel.h"
#include "maxplugin/HostAxes.h"
#include "maxplugin/MeshCorners.h"
#include "platform/host/HostClassIds.h"
#include "platform/host/HostGeometry.h"
#include "platform/host/HostMaterials.h"
#include "platform/host/HostModifiers.h"
#include "platform/host/HostScene.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <random>
#include <utility>

namespace {
constexpr int FirstFurtherChannel = 2; // of the host's mesh
// Counted beyond channel 0, which holds the coordinates of the faces' own materials. Map channels
// and layers share this number.
constexpr int MostFurtherChannels = 7;
constexpr int VertexWeights = 1; // channel of the vertex data

/// Which of the channel's vertices a corner has. Without faces they are numbered like those of another list.
std::uint32_t IndexIn(const MapChannel& channel, std::size_t face, std::size_t corner,
                      std::uint32_t otherwise)
{
    return face < channel.faces.size() ? channel.faces[face][corner] : otherwise;
}

/// Which of the vertex's normals the face has there; -1 for the face's own.
int FindNormal(const Face& face, const RenderVertex& vertex)
{
    const auto count = static_cast<int>(vertex.normals.size());
    // A normal that was set explicitly wins over the smoothing groups.
    if ((vertex.flags & RenderVertex::SpecifiedNormal) != 0 && count > 0)
        return 0;
    // Without smoothing groups the face is flat and shares no normal with its neighbours.
    if (face.smoothingGroups == 0)
        return -1;
    // A lone normal is taken even if no group matches. Among several, the last that shares a group
    // wins: for a face with groups 6 and normals with groups 1, 2 and 4, the result is index 2.
    // Several without a match leave -1.
    int found = count == 1 ? 0 : -1;
    for (int i = 0; i < count; ++i) {
        if ((vertex.normals[static_cast<std::size_t>(i)].smoothingGroups & face.smoothingGroups) != 0)
            found = i;
    }
    return found;
}
} // namespace

/// Builds the description of one mesh. Everything of a corner stands in the order 0, 2, 1: the engine's axes
/// turn the faces round.
class Max2Zko::MeshDescriber
{
public:
    // Keeps references to the exporter, the node and the description, so all three must outlive
    // the describer. The offset is read once and used for points and normals.
    MeshDescriber(Max2Zko& exporter, Node& node, GeMeshDesc& description)
        : exporter(exporter), node(node), description(description), offset(ObjectOffsetMatrix(node))
    {}

    void AddPoints(const Mesh& mesh);
    void AddFaces(const Mesh& mesh);
    void AddFurtherChannels(const Mesh& mesh);
    void AddLayerChannels(const Mesh& mesh);
    void AddColors(const Mesh& mesh);
    void AddNormals(Mesh& mesh);
    /// For a mesh that may bend: corners that have one normal as long as it's flat won't have it then.
    void AddBentNormals(Mesh mesh);

private:
    /// A material on faces, and where its image lies.
    struct Surface
    {
        // Null if no engine material was made under the key.
        QXMaterial* material = nullptr;
        const MapChannel* coordinates = nullptr; ///< null: all corners are at (0, 0)
        std::optional<TextureTransform> transform;
        // The coordinates then come from the visible edges of each face, not from a map channel.
        bool isFaceMapped = false;
    };
    /// What applies to all faces of one material id.
    struct FaceSurfaces
    {
        Surface own;
        std::vector<Surface> layers;
        // Stays NoLayers for an id without layers, which is how AddFurtherChannels tells the two
        // sorts apart.
        int layersIndex = GeFace::NoLayers;
    };

    Surface ReadSurface(const Mesh& mesh, const ResolvedMaterial& material) const;
    /// Layers take the place of the mesh's channels, so what those lay over the faces comes last among them.
    std::vector<ResolvedMaterial> ResolveLayers(const Mesh& mesh, int materialId) const;
    const FaceSurfaces& SurfacesOf(const Mesh& mesh, int materialId);
    void AddCoordinates(const Mesh& mesh, int face, const Surface& surface, int channel);
    /// Whether faces show other images on the channel than this material's, which lies over all of them.
    bool HasOtherImages(int channel, const ResolvedMaterial& drawn) const;
    bool AddMaterialChannel(const Mesh& mesh, const ResolvedMaterial& material, int channel);
    bool AddExtendedChannel(const Mesh& mesh, int hostChannel, int channel, const std::string* property);

    Max2Zko& exporter;
    Node& node;
    GeMeshDesc& description;
    Matrix3 offset;
    // Filled on demand by SurfacesOf. A std::map leaves its entries in place when others are
    // added, so the references handed out stay valid.
    std::map<int, FaceSurfaces> surfaces; ///< by material id
    // AddFurtherChannels later removes the ids with layers from this list, if there are others.
    std::vector<int> materialIds;         ///< in the order of their first faces
};

// The offset is applied in the host's axes and the axes are swapped afterwards; the other way
// round the matrix would act on the wrong axes.
void Max2Zko::MeshDescriber::AddPoints(const Mesh& mesh)
{
    description.points.Reserve(mesh.VertexCount());
    for (const Point3& vertex : mesh.vertices)
        description.points.PushBack(SwapAxes(vertex * offset));
}

// Gathers what is needed to lay a material over faces. A channel the mesh doesn't have gives null
// coordinates, and a material without an image gives no transform.
Max2Zko::MeshDescriber::Surface Max2Zko::MeshDescriber::ReadSurface(const Mesh& mesh,
                                                                    const ResolvedMaterial& material) const
{
    return {exporter.exportContext->FindMaterial(material.key), mesh.Map(material.mapChannel),
            ReadTextureTransform(material.image),
            material.material != nullptr &&
                (material.material->Requirements() & MaterialRequirements::FaceMap) != 0};
}

std::vector<ResolvedMaterial> Max2Zko::MeshDescriber::ResolveLayers(const Mesh& mesh, int materialId) const
{
    std::vector<ResolvedMaterial> layers = exporter.ResolveLayers(node.material, materialId);
    // If the material has no layers of its own this loop doesn't run, and the channels are left to
    // AddFurtherChannels. Otherwise a channel joins the layers if it has vertices and an engine
    // material was made for it.
    for (int channel = FirstFurtherChannel; !layers.empty() && channel < mesh.ChannelCount(); ++channel) {
        const ResolvedMaterial above = exporter.ResolveMaterial(node.material, materialId, channel);
        const MapChannel* const map = mesh.Map(channel);
        if (exporter.exportContext->FindMaterial(above.key) != nullptr && map != nullptr &&
            !map->vertices.empty())
            layers.push_back(above);
    }
    return layers;
}

// Works out the surfaces of a material id at its first use and returns the stored ones afterwards.
// That first use also enters the id in materialIds and may add layers to the description.
const Max2Zko::MeshDescriber::FaceSurfaces& Max2Zko::MeshDescriber::SurfacesOf(const Mesh& mesh,
                                                                               int materialId)
{
    const auto [entry, isNew] = surfaces.try_emplace(materialId);
    FaceSurfaces& found = entry->second;
    if (!isNew)
        return found;
    materialIds.push_back(materialId);
    found.own = ReadSurface(mesh, exporter.ResolveMaterial(node.material, materialId, 0));
    GeTextureLayers layers;
    layers.base = found.own.material;
    // The surface and its stage are added together, so layer number n in found.layers belongs to
    // stage n.
    for (const ResolvedMaterial& layer : ResolveLayers(mesh, materialId)) {
        found.layers.push_back(ReadSurface(mesh, layer));
        layers.AddStage(found.layers.back().material, true, true, layer.isLight);
    }
    if (!layers.stages.IsEmpty())
        found.layersIndex = description.AddLayers(layers);
    // The description needs as many layer channels as the id with the most layers, up to the
    // limit. Ids with 2 and 3 layers give 3, and one with 9 gives 7.
    description.layerChannels =
        std::max(description.layerChannels, std::min(layers.stages.Count(), MostFurtherChannels));
    return found;
}

// Adds exactly three coordinates and one face to the channel. The indices 3 * face and so on are
// right only if it is called once for each face of the mesh, in order.
void Max2Zko::MeshDescriber::AddCoordinates(const Mesh& mesh, int face, const Surface& surface, int channel)
{
    std::array<TextureCoordinates, 3> corners{};
    // Face mapping comes first and ignores any map channel. With neither, the corners keep the
    // zeros they start with.
    if (surface.isFaceMapped)
        corners = FaceMapCoordinates(mesh.faces[static_cast<std::size_t>(face)]);
    else if (surface.coordinates != nullptr)
        corners = ReadCorners(*surface.coordinates, face);
    for (TextureCoordinates& corner : corners) {
        // Called even without a transform, since it also turns v round for the engine.
        ApplyTextureTransform(corner, surface.transform);
        description.AddUV(corner.u, corner.v, channel);
    }
    description.AddChannelFace(3 * face, 3 * face + 1, 3 * face + 2, channel);
}

// Keeps the faces in the mesh's order. AddColors relies on this when it looks up the described
// face by the same index.
void Max2Zko::MeshDescriber::AddFaces(const Mesh& mesh)
{
    description.faces.Reserve(mesh.FaceCount());
    description.uvs[0].Reserve(3 * mesh.FaceCount());
    description.uvFaces[0].Reserve(mesh.FaceCount());
    for (int f = 0; f < mesh.FaceCount(); ++f) {
        const Face& face = mesh.faces[static_cast<std::size_t>(f)];
        const FaceSurfaces& shown = SurfacesOf(mesh, face.materialId);
        const FaceCorners& vertices = face.vertices;
        // Corners 1 and 2 change places here, as in the coordinates, colours and normals of the
        // same face.
        description.AddFace(static_cast<int>(vertices[0]), static_cast<int>(vertices[2]),
                            static_cast<int>(vertices[1]), shown.own.material, shown.layersIndex);
        AddCoordinates(mesh, f, shown.own, 0);
    }
}

// Gives the host's map channels from 2 upwards to engine channels, either as the image of a
// material or as plain numbers. It needs the ids that AddFaces collected, and must run before
// AddLayerChannels, which counts on from here.
void Max2Zko::MeshDescriber::AddFurtherChannels(const Mesh& mesh)
{
    if (mesh.faces.empty())
        return;
    // Faces with layers become meshes of their own, so what lies over the others is told by these.
    const auto layered = std::ranges::stable_partition(
        materialIds, [this](int id) { return surfaces.at(id).layersIndex == GeFace::NoLayers; });
    // The range returned holds the ids with layers, moved to the end. They are erased unless every
    // id has layers, as the list would then be empty. The stable partition keeps the rest in the
    // order of their first faces.
    if (layered.begin() != materialIds.begin())
        materialIds.erase(layered.begin(), layered.end());
    int made = 0;
    // Layers have taken their channels already: with 3 layer channels, 4 are left here.
    const int most = MostFurtherChannels - description.layerChannels;
    for (int channel = FirstFurtherChannel; channel < mesh.ChannelCount(); ++channel) {
        const MapChannel* map = mesh.Map(channel);
        if (map == nullptr || map->vertices.empty())
            continue;
        const ResolvedMaterial material = exporter.ResolveChannel(node.material, materialIds, channel);
        const std::string* property = node.UserProperty("MapChannel:" + std::to_string(channel));
        // A user property "MapChannel:" with the channel's number describes the components. An
        // empty one, or "-none-", counts as no name.
        const bool isNamed = property != nullptr && !property->empty() && *property != "-none-";
        if (!isNamed && HasOtherImages(channel, material))
            exporter.ReportLeftOut("lightmaps of some faces of", node.name);
        // A channel without a name or a material is exported only if the options take all
        // coordinates.
        if (!isNamed && material.material == nullptr && !exporter.options.TakesAllUVs())
            continue;
        // Tested after the channels that are passed over, so the report appears only when a
        // channel that was wanted finds no room.
        if (made == most)
            return exporter.ReportLeftOut("further map channels of", node.name);
        const bool added = isNamed || material.material == nullptr
                               ? AddExtendedChannel(mesh, channel, made + 1, isNamed ? property : nullptr)
                               : AddMaterialChannel(mesh, material, made + 1);
        // Only channels really added are counted, which leaves no gaps in the engine's numbering:
        // host channels 2 and 5 become 1 and 2.
        made += added ? 1 : 0;
    }
}

// Compares the engine textures and not the materials, so two materials with the same image count
// as alike. Ids without an image on this channel don't count as different.
bool Max2Zko::MeshDescriber::HasOtherImages(int channel, const ResolvedMaterial& drawn) const
{
    const auto imageOf = [this](const ResolvedMaterial& material) {
        const QXMaterial* const made = exporter.exportContext->FindMaterial(material.key);
        return made != nullptr ? made->GetTexture() : nullptr;
    };
    return std::any_of(materialIds.begin(), materialIds.end(), [&](int materialId) {
        const QXTexture* const image = imageOf(exporter.ResolveMaterial(node.material, materialId, channel));
        return image != nullptr && image != imageOf(drawn);
    });
}

bool Max2Zko::MeshDescriber::AddMaterialChannel(const Mesh& mesh, const ResolvedMaterial& material,
                                                int channel)
{
    Surface surface = ReadSurface(mesh, material);
    // Returns before anything is added, so the caller can use the same engine channel for the next
    // host channel.
    if (surface.material == nullptr)
        return false;
    surface.isFaceMapped = false; // that is said of what the faces themselves show
    description.AddMaterialChannel(surface.material, material.isLight);
    for (int f = 0; f < mesh.FaceCount(); ++f)
        AddCoordinates(mesh, f, surface, channel);
    return true;
}

// Adds one channel for each layer over all faces, after those of the materials. With two entries
// in channelMaterials the first layer goes to channel 3.
void Max2Zko::MeshDescriber::AddLayerChannels(const Mesh& mesh)
{
    const int first = description.channelMaterials.Count() + 1;
    for (int layer = 0; layer < description.layerChannels; ++layer) {
        for (int f = 0; f < mesh.FaceCount(); ++f) {
            const auto& layers = SurfacesOf(mesh, mesh.faces[static_cast<std::size_t>(f)].materialId).layers;
            const auto index = static_cast<std::size_t>(layer);
            // A face with fewer layers still gets an entry from an empty surface, or the indices
            // of the faces after it would no longer fit.
            AddCoordinates(mesh, f, index < layers.size() ? layers[index] : Surface{}, first + layer);
        }
    }
}

// Stores the channel as one to four plain numbers for each corner. The user property tells which
// components to take; without one, those that vary over the mesh are used. False means that no
// channel was added.
bool Max2Zko::MeshDescriber::AddExtendedChannel(const Mesh& mesh, int hostChannel, int channel,
                                                const std::string* property)
{
    const MapChannel& map = *mesh.Map(hostChannel);
    ExtendedChannel format;
    if (property != nullptr) {
        int badComponent = -1;
        format = ParseExtendedChannel(*property, badComponent);
        // An unknown character is reported but doesn't end the export by itself; that depends on
        // the dimension tested next.
        if (badComponent >= 0)
            exporter.Report(
                ReportLevel::Always,
                "Unknown character '%c' at for component %d. Please check the naming convention of the "
                "channel in Tools/ChannelInfo.\r\n",
                format.unknownCharacter, badComponent);
        if (format.dimension == 0) {
            exporter.Report(ReportLevel::Steps, "\r\nInvalid Extended channel %d.", hostChannel);
            return false;
        }
        exporter.Report(ReportLevel::Verbose,
                        "\r\nExtended Channel%d Created. name= %s, type= float%d (%c,%c,%c,%c)", hostChannel,
                        property->c_str(), format.dimension, format.Letter(0), format.Letter(1),
                        format.Letter(2), format.Letter(3));
    } else {
        format = FindVaryingComponents(map, mesh.FaceCount());
        // A dimension of 0 means that no component varies, so the channel would tell nothing.
        if (format.dimension == 0) {
            exporter.Report(ReportLevel::Steps, "\r\nInvalid Extended channel. All components were equals.");
            return false;
        }
        exporter.Report(ReportLevel::Verbose,
                        "\r\nNo Material Detected. Exporting a FLOAT%d extended channel.", format.dimension);
    }
    if (!description.AddExtendedChannel(format.dimension))
        return false;
    for (int f = 0; f < mesh.FaceCount(); ++f) {
        for (const int corner : EngineCornerOrder) {
            const Point3 value = CornerValue(map, f, corner);
            // The second component is turned round like the v of texture coordinates: 0.25 is
            // stored as 0.75. The others keep their value.
            description.AddUV(JxVec4{format.Value(0, value), 1.0f - format.Value(1, value),
                                     format.Value(2, value), format.Value(3, value)},
                              channel);
        }
        description.AddChannelFace(3 * f, 3 * f + 1, 3 * f + 2, channel);
    }
    return true;
}

// Adds a colour for each corner if the mesh has a channel for vertex colours. AddFaces must have
// run, because the opacity comes from the material of the described face.
void Max2Zko::MeshDescriber::AddColors(const Mesh& mesh)
{
    const MapChannel* colors = mesh.Map(MapChannelNumber::VertexColor);
    if (colors == nullptr)
        return;
    const MapChannel* alphas = mesh.Map(MapChannelNumber::VertexAlpha);
    for (int f = 0; f < mesh.FaceCount(); ++f) {
        const auto face = static_cast<std::size_t>(f);
        // The colours take the place of the material's, and with them of its transparency.
        const QXMaterial* const material = description.faces[f].material;
        const float opacity = material != nullptr ? material->GetDiffuse().a : 1.0f;
        for (const std::size_t corner : EngineCornerOrder) {
            const std::uint32_t colorIndex =
                IndexIn(*colors, face, corner, mesh.faces[face].vertices[corner]);
            // Without faces of its own the alpha channel is numbered like the colours, and these
            // in turn like the mesh's vertices.
            const std::uint32_t alphaIndex =
                alphas != nullptr ? IndexIn(*alphas, face, corner, colorIndex) : colorIndex;
            // An index beyond the channel's vertices gives white, and for alpha 1, so faulty
            // numbering never reads past the list.
            const Point3 color =
                colorIndex < colors->vertices.size() ? colors->vertices[colorIndex] : Point3{1, 1, 1};
            const bool hasAlpha = alphas != nullptr && alphaIndex < alphas->vertices.size();
            // Alpha is the x of the alpha channel times the material's opacity: 0.5 and 0.5 give
            // 0.25.
            description.colors.PushBack(
                {color.x, color.y, color.z, opacity * (hasAlpha ? alphas->vertices[alphaIndex].x : 1.0f)});
        }
        description.AddColorFace(3 * f, 3 * f + 1, 3 * f + 2);
    }
}

// The mesh isn't const because ShownNormals builds normals in it. It returns three for each face,
// in the order these indices expect.
void Max2Zko::MeshDescriber::AddNormals(Mesh& mesh)
{
    description.normals = ShownNormals(mesh, offset);
    for (int f = 0; f < mesh.FaceCount(); ++f)
        description.AddNormalFace(3 * f, 3 * f + 1, 3 * f + 2);
}

// Takes a copy, since the vertices are overwritten. At random places flat neighbours are flat no
// longer, so corners that merely happened to share a normal get different ones, while smoothed
// corners still agree.
void Max2Zko::MeshDescriber::AddBentNormals(Mesh mesh)
{
    // The same places each time: animations of a character from other scenes must find the same vertices.
    std::mt19937 random;
    std::uniform_real_distribution<float> any(-1.0f, 1.0f);
    for (Point3& vertex : mesh.vertices)
        vertex = {any(random), any(random), any(random)};
    description.bentNormals = ShownNormals(mesh, {});
}

// Converts the geometry of one node and selects the result on the entity. It leaves without a mesh
// if the object isn't geometry, can't be evaluated as triangles, or has colours but no points or
// faces.
void Max2Zko::ConvertMesh(Node& node, RQX3dEntity& entity)
{
    SuspendedModifiers morphers;
    // The mesh must be described in its basic shape, so the modifiers held in morphers stay off
    // until that is done.
    SuspendShapes(node, morphers);

    const HostObject* object = node.Evaluate(0).object;
    if (object == nullptr || object->SuperClass() != GeometrySuperClass)
        return;
    Evaluated<TriObject> source = EvalTriObject(node, 0);
    if (source == nullptr)
        return;
    const char* name = node.name.c_str();
    QXMesh* shared = FindInstanceMesh(node, object);
    // A node with a skin always gets a mesh of its own, even if another node shows the same
    // object.
    if (shared != nullptr && FindSkin(node).modifier == nullptr) {
        entity.SelectMesh(shared, true);
        // The modifiers must work again before the weights of the shapes are copied from the node.
        morphers.Resume();
        CopyShapeWeights(node, entity);
        Report(ReportLevel::Steps, "%sMesh Instance : %s.....", Indentation().CStr(), name);
        return;
    }

    const bool hasColors = source->mesh.Map(MapChannelNumber::VertexColor) != nullptr;
    if (hasColors && (source->mesh.vertices.empty() || source->mesh.faces.empty()))
        return;
    Report(ReportLevel::Steps, "%sMesh : %s.....", Indentation().CStr(), name);
    Report(ReportLevel::DetailedSteps, "\r\n%s%d Max Vertices, %d Faces", Indentation().CStr(),
           source->mesh.VertexCount(), source->mesh.FaceCount());

    GeMeshDesc description(hasColors);
    MeshDescriber describer(*this, node, description);
    describer.AddPoints(source->mesh);
    describer.AddFaces(source->mesh);
    describer.AddFurtherChannels(source->mesh);
    describer.AddLayerChannels(source->mesh);
    describer.AddColors(source->mesh);
    describer.AddNormals(source->mesh);
    const bool mayBend = MayBend(node, *object);
    // What rests in a character may bend in an animation from another scene.
    if (mayBend || (options.exportAsCharacter && !FollowsBones(node)))
        describer.AddBentNormals(source->mesh);

    if (!morphers.IsEmpty()) {
        // The evaluated mesh is let go before the modifiers come back, because it belongs to the
        // state without them. The second evaluation gives the mesh that the blend shapes and the
        // vertex weights below are read from.
        source.reset();
        morphers.Resume();
        source = EvalTriObject(node, 0);
        if (source == nullptr)
            return;
    }
    if (options.HasBlendShapes())
        ConvertBlendShapes(node, source->mesh, description);

    // Must follow the blend shapes and all channels, as the vertices are built from what the
    // description holds. The faces turned below exist only after this.
    description.BuildVertices(true);
    description.blendShapes.Free(); // large, and built now
    // A negative determinant means that the offset mirrors the points, for example a scale of -1
    // on one axis.
    if (ObjectOffsetMatrix(node).Determinant() < 0.0f) {
        // The mirrored points turn the faces round.
        for (GeFace& face : description.builtFaces)
            std::swap(face.corners[1], face.corners[2]);
    }
    // Tells CreateMesh whether the description is of use after the mesh exists: for bending, for
    // nodes that follow bones and for layers.
    const bool isNeededLater = mayBend || FollowsBones(node) || !description.layers.IsEmpty();
    QXMesh* mesh =
        exportContext->CreateMesh(&description, (node.name + "_Mesh").c_str(), GeKeyOf(&node), isNeededLater);
    if (mesh == nullptr)
        return;
    entity.SelectMesh(mesh, true);
    for (int i = 0; i < description.blendShapeNames.Count(); ++i)
        entity.SetShapeWeight(i, description.BlendShapeWeight(i));
    // Recorded only when the mesh exists, so that later nodes never find a null one.
    AddInstanceRecord(node, object, mesh);
    if (options.deactivateMeshChannels)
        mesh->ActivateAllChannels(false);
    Report(ReportLevel::Verbose, "\r\n%s=> %d Vertices for mesh %s", Indentation().CStr(),
           mesh->GetVertexCount(), name);

    const std::vector<float>* weights = source->mesh.VertexData(VertexWeights);
    if (weights == nullptr || weights->empty())
        return;
    mesh->SetVertexWeightCount(mesh->GetVertexCount());
    // Building may split a host point into several vertices, so each vertex looks up its weight
    // through pointIndex. Points beyond the list get 0.
    for (int i = 0; i < mesh->GetVertexCount() && i < description.vertices.Count(); ++i) {
        const auto point = static_cast<std::size_t>(description.vertices[i].pointIndex);
        mesh->SetVertexWeight(i, point < weights->size() ? (*weights)[point] : 0.0f);
    }
}

// The key by which nodes share a mesh. Material and offset belong to it because both are built
// into the mesh: the same object with another offset has other points. bit_cast needs the stored
// form to be exactly as large as the matrix.
InstanceRecord::InstanceRecord(const Node& node, const HostObject* object)
    : object(object), material(node.material),
      offset(std::bit_cast<decltype(offset)>(Max2Zko::ObjectOffsetMatrix(node)))
{}

void Max2Zko::AddInstanceRecord(const Node& node, const HostObject* object, QXMesh* mesh)
{
    running.instances.insert({{node, object}, mesh});
}

QXMesh* Max2Zko::FindInstanceMesh(const Node& node, const HostObject* object) const
{
    const auto found = running.instances.find({node, object});
    return found != running.instances.end() ? found->second : nullptr;
}

// Uses the normal that FindNormal picks for the smoothing groups, or the face's own at -1. The
// mesh's normals must have been built before.
Point3 Max2Zko::CornerNormal(const Mesh& mesh, int face, const RenderVertex& vertex)
{
    const int index = FindNormal(mesh.faces[static_cast<std::size_t>(face)], vertex);
    return index >= 0 ? vertex.normals[static_cast<std::size_t>(index)].normal : mesh.FaceNormal(face);
}

// Returns three normals for each face, in the order 0, 2, 1 and in the engine's axes. Explicitly
// specified normals are used for the whole mesh if there are any, otherwise those of the smoothing
// groups.
JxArray<JxVec3> Max2Zko::ShownNormals(Mesh& mesh, const Matrix3& offset)
{
    mesh.BuildNormals();
    const bool isSpecified = mesh.normalSpec.AnySpecified();
    if (isSpecified)
        mesh.normalSpec.Build(mesh);
    // What a matrix scales along one axis leans its normals the other way.
    const Matrix3 inverse = offset.Inverse();
    const bool isOffset = !(offset == Matrix3());
    JxArray<JxVec3> normals(3 * mesh.FaceCount());
    for (int face = 0; face < mesh.FaceCount(); ++face) {
        const FaceCorners& vertices = mesh.faces[static_cast<std::size_t>(face)].vertices;
        for (const int corner : EngineCornerOrder) {
            const auto vertex = static_cast<int>(vertices[static_cast<std::size_t>(corner)]);
            Point3 normal = isSpecified ? mesh.normalSpec.Normal(face, corner).Normalized()
                                        : CornerNormal(mesh, face, mesh.RenderVertexAt(vertex));
            // The dot products with the rows of the inverse multiply by its transpose. With x
            // doubled, (0.707, 0.707, 0) becomes (0.354, 0.707, 0) and, at length 1 again, (0.447,
            // 0.894, 0).
            if (isOffset)
                normal = Point3{DotProduct(normal, inverse.rows[0]), DotProduct(normal, inverse.rows[1]),
                                DotProduct(normal, inverse.rows[2])}
                             .Normalized();
            normals.PushBack(SwapAxes(normal));
        }
    }
    return normals;
}

std::array<TextureCoordinates, 3> Max2Zko::FaceMapCoordinates(const Face& face)
{
    // By pattern of visible edges: the hidden edge, and how far each table is turned.
    constexpr int HiddenEdge[] = {0, 1, 0, 2, 0, 1, 0, 2};
    constexpr int TurnsOfLower[] = {2, 0, 2, 0, 2, 1, 2, 0};
    constexpr int TurnsOfUpper[] = {0, 0, 0, 1, 0, 2, 0, 1};
    constexpr TextureCoordinates Lower[] = {{0, 0}, {1, 1}, {1, 0}};
    constexpr TextureCoordinates Upper[] = {{0, 1}, {1, 1}, {0, 0}};

    const std::uint32_t pattern = face.visibleEdges & Face::AllEdges;
    // For pattern 3 the hidden edge is 2, and vertices 1 and 2 are compared. If the first is
    // smaller, start is 0 and the lower table is read from its beginning: (0, 0), (1, 1), (1, 0).
    // Otherwise start is 1 and the upper table gives (1, 1), (0, 0), (0, 1).
    const int hidden = HiddenEdge[pattern];
    const int previous = (hidden + 2) % 3;
    const bool isLower =
        face.vertices[static_cast<std::size_t>(previous)] < face.vertices[static_cast<std::size_t>(hidden)];
    const auto& table = isLower ? Lower : Upper;
    // May reach 4, so each use below is brought back into the table by the remainder.
    const int start = 2 - hidden + (isLower ? TurnsOfLower : TurnsOfUpper)[pattern];
    return {table[start % 3], table[(start + 1) % 3], table[(start + 2) % 3]};
}

// Copies the placing of an image out of the host's texture. No image gives an empty result, which
// ApplyTextureTransform takes as no transform.
std::optional<TextureTransform> Max2Zko::ReadTextureTransform(const BitmapTexture* image)
{
    constexpr int CropBlock = 1;
    constexpr int CropOn = 6;

    if (image == nullptr)
        return {};
    TextureTransform transform;
    transform.wrapU = (image->tiling & TilingFlags::WrapU) != 0;
    transform.wrapV = (image->tiling & TilingFlags::WrapV) != 0;
    transform.mirrorU = (image->tiling & TilingFlags::MirrorU) != 0;
    transform.mirrorV = (image->tiling & TilingFlags::MirrorV) != 0;
    transform.uOffset = image->uOffset;
    transform.vOffset = image->vOffset;
    transform.uTiling = image->uTiling;
    transform.vTiling = image->vTiling;
    transform.angle = image->angle;
    // Without the block, the cropping keeps the values a new TextureTransform starts with.
    if (const ParameterBlock* block = image->Block(CropBlock)) {
        int isOn = 0;
        block->Get(CropOn, isOn);
        transform.cropOn = isOn != 0;
        block->Get(0, transform.cropU);
        block->Get(1, transform.cropV);
        block->Get(2, transform.cropWidth);
        block->Get(3, transform.cropHeight);
    }
    return transform;
}

// Works in a fixed order: v is turned round, then cropping, then tiling and offset. The angle is
// not applied, which is why ReportLostMaps reports it.
void Max2Zko::ApplyTextureTransform(TextureCoordinates& coordinates,
                                    const std::optional<TextureTransform>& transform)
{
    coordinates.v = 1.0f - coordinates.v;
    if (!transform)
        return;
    if (transform->cropOn) {
        // NaN in the start or size leaves this axis uncropped. With a width of 0.5 and a start of
        // 0.25, u runs from 0.25 to 0.75.
        if (!std::isnan(transform->cropU) && !std::isnan(transform->cropWidth))
            coordinates.u = coordinates.u * transform->cropWidth + transform->cropU;
        if (!std::isnan(transform->cropV) && !std::isnan(transform->cropHeight))
            coordinates.v = coordinates.v * transform->cropHeight + transform->cropV;
    }
    // Tiling stretches about the middle of the image: a u of 0.75 with a tiling of 2 and an offset
    // of 0.1 becomes 0.9.
    coordinates.u = (coordinates.u - 0.5f) * transform->uTiling + 0.5f - transform->uOffset;
    // The offset has the opposite sign to that of u because v has been turned round. A host v of
    // 0.25 is 0.75 by now, and an offset of 0.1 makes it 0.85, the same as turning 0.15 round.
    coordinates.v = (coordinates.v - 0.5f) * transform->vTiling + 0.5f + transform->vOffset;
}
