// Cuts meshes with several layered materials into one mesh for each of them.

#include "Sources/QXEngineContext.h"
#include "Sources/objects/QXObjectCast.h"
#include "animation/QXObjectAnimation.h"
#include "animation/QXSkin.h"
#include "animation/controllers/QXAnimControllerSet.h"
#include "behavior/scenes/QXGroup.h"
#include "entities/characters/RQXBodyPart.h"
#include "entities/characters/RQXCharacter.h"
#include "export/GeExportContext.h"
#include "export/GeMeshDesc.h"
#include "export/HoldValue.h"
#include "export/ObjectUsers.h"
#include "export/UnbuiltMeshes.h"
#include "geometry/material/QXMaterial.h"
#include "geometry/mesh/QXMesh.h"
#include "mathlib/math/JxTransform.h"

#include <algorithm>
#include <numeric>
#include <vector>

namespace {

/// The faces that become one mesh, and how its vertices are numbered.
struct GeSplitGroup
{
    // An index into the description's layers. It is kept in the group because a group's place
    // among the others changes once empty ones are removed.
    int layers = GeFace::NoLayers; ///< of the mesh's description
    std::vector<int> faces;
    // The two lists are each other's inverse: numbers[vertices[i]] is i for every vertex of the
    // piece. Skin, morph and blend shape data are all cut with their help, so they have to agree.
    std::vector<int> vertices; ///< the whole mesh's vertex for each one of the piece
    std::vector<int> numbers;  ///< the piece's vertex for each one of the whole mesh; -1 when it isn't used
};

std::array<int, 3> CornersOf(const QXMesh& mesh, int face)
{
    std::array<int, 3> corners;
    mesh.GetFaceVertexIndices(face, corners[0], corners[1], corners[2]);
    return corners;
}

/// The vertices that stay, under their new numbers.
JxArray<QXBlendShapeVertex> Renumber(const JxArray<QXBlendShapeVertex>& vertices,
                                     const std::vector<int>& numbers)
{
    JxArray<QXBlendShapeVertex> renumbered;
    for (QXBlendShapeVertex vertex : vertices) {
        // A negative index becomes a huge unsigned one, so the single comparison below catches
        // both ends of the range.
        const auto old = static_cast<std::size_t>(vertex.vertex);
        vertex.vertex = old < numbers.size() ? numbers[old] : -1;
        if (vertex.vertex >= 0)
            renumbered.PushBack(vertex);
    }
    return renumbered;
}

void CopyVertices(const QXMesh& from, QXMesh& to, const std::vector<int>& vertices)
{
    // Makes room first, because the setters below write to vertices by index.
    to.SetVertexCount(static_cast<int>(vertices.size()));
    const bool hasWeights = from.GetVertexWeightCount() > 0;
    // The target may be the original mesh, refilled as the first piece. Setting the count to 0
    // clears weights it might still have when the source has none.
    to.SetVertexWeightCount(hasWeights ? to.GetVertexCount() : 0);
    for (int i = 0; i < to.GetVertexCount(); ++i) {
        const int source = vertices[static_cast<std::size_t>(i)];
        JxVec3 vector;
        from.GetVertexPosition(source, vector);
        to.SetVertexPosition(i, vector);
        from.GetVertexNormal(source, vector);
        to.SetVertexNormal(i, vector);
        float u = 0.0f;
        float v = 0.0f;
        from.GetVertexUV(source, u, v);
        to.SetVertexUV(i, u, v);
        to.SetVertexColor(i, from.GetVertexColor(source));
        to.SetVertexSpecularColor(i, from.GetVertexSpecularColor(source));
        if (hasWeights)
            to.SetVertexWeight(i, from.GetVertexWeight(source));
    }
}

void CopyChannels(const QXMesh& from, QXMesh& to, const std::vector<int>& vertices)
{
    // Here too the target may be the original mesh with its old channels. Removing index 0 until
    // nothing is left avoids trouble with indexes that move.
    while (to.GetChannelCount() > 0)
        to.RemoveChannel(0);
    for (int channel = 0; channel < from.GetChannelCount(); ++channel) {
        // The new channel's index can differ from the source's, as refused channels are skipped.
        // All writes below therefore use the new index and all reads the old one.
        const int made =
            to.AddChannelEx(from.GetChannelMaterial(channel), false, from.GetChannelDataType(channel));
        if (made < 0)
            continue;
        to.SetChannelSourceBlend(made, from.GetChannelSourceBlend(channel));
        to.SetChannelDestBlend(made, from.GetChannelDestBlend(channel));
        to.SetChannelLit(made, from.IsChannelLit(channel));
        to.ActivateChannel(made, from.IsChannelActive(channel));
        for (int i = 0; i < to.GetVertexCount(); ++i) {
            // Has room for four floats and starts at zero, so components that a channel type
            // doesn't fill are passed on as 0.
            float values[4] = {};
            from.GetChannelVertexData(vertices[static_cast<std::size_t>(i)], channel, values);
            to.SetChannelVertexData(i, made, values);
        }
    }
}

/// Fills the target with the group's part of the source.
void BuildSubMesh(QXMesh& source, QXMesh& target, GeSplitGroup& group)
{
    // The source must not be the target, since the target is resized while the source is still
    // being read. SplitMesh hands in a copy for that reason.
    group.numbers.assign(static_cast<std::size_t>(source.GetVertexCount()), -1);
    for (const int face : group.faces) {
        for (const int corner : CornersOf(source, face)) {
            int& number = group.numbers[static_cast<std::size_t>(corner)];
            // Numbers vertices in the order in which the faces first use them: a first face with
            // corners 7, 3, 9 makes them 0, 1, 2. A corner seen before keeps its number, so faces
            // within a piece still share vertices. A vertex on the border of two groups ends up in
            // both pieces.
            if (number < 0) {
                number = static_cast<int>(group.vertices.size());
                group.vertices.push_back(corner);
            }
        }
    }
    target.SetLitMode(source.GetLitMode());
    target.SetUVLooping(source.GetUVLooping());
    CopyVertices(source, target, group.vertices);
    target.SetFaceCount(static_cast<int>(group.faces.size()));
    for (int i = 0; i < target.GetFaceCount(); ++i) {
        const int face = group.faces[static_cast<std::size_t>(i)];
        const auto corners = CornersOf(source, face);
        const auto number = [&](int corner) {
            return group.numbers[static_cast<std::size_t>(corners[static_cast<std::size_t>(corner)])];
        };
        target.SetFaceVertexIndices(i, number(0), number(1), number(2));
        target.SetFaceMaterial(i, source.GetFaceMaterial(face));
    }
    CopyChannels(source, target, group.vertices);

    QXBlendShapeData shapes;
    source.GetBlendShapes(shapes);
    shapes.baseVertices = Renumber(shapes.baseVertices, group.numbers);
    // Every shape stays in the list, even when none of its vertices are in this piece. So a shape
    // has the same index in all pieces, which MakeChild relies on when it copies the weights.
    for (QXBlendShapeTarget& shape : shapes.targets)
        shape.deltas = Renumber(shape.deltas, group.numbers);
    target.SetBlendShapes(shapes);
    // Done last, since the normals of the faces depend on the positions and corners set above.
    target.NormalsChanged();
    target.PositionsChanged();
    target.BuildFaceNormals();
}

/// Draws the layers of the group's faces as channels of the mesh.
void ApplyTextureLayers(QXMesh& mesh, const GeMeshDesc& description, const GeSplitGroup& group)
{
    const GeTextureLayers* const layers = description.layers.GetAt(group.layers);
    if (!layers)
        return;
    // What is drawn so far lies over other faces.
    for (int channel = mesh.GetChannelCount() - 1; channel >= 0; --channel) {
        if (mesh.GetChannelDataType(channel) == QXChannelDataType::UV)
            mesh.RemoveChannel(channel);
    }
    for (int i = 0; i < layers->stages.Count(); ++i) {
        const GeTextureStage& stage = layers->stages[i];
        // Channels that stayed may come first, so this index needn't equal i. The coordinates are
        // read for stage i but stored under the channel's index.
        const int channel = mesh.AddChannel(stage.material, false);
        mesh.ActivateChannel(channel, stage.active);
        mesh.SetChannelLit(channel, stage.lit);
        mesh.SetChannelDestBlend(channel, stage.destBlend);
        mesh.SetChannelSourceBlend(channel, stage.sourceBlend);
        for (int vertex = 0; vertex < mesh.GetVertexCount(); ++vertex) {
            // The description knows the vertices by their numbers in the uncut mesh, so the
            // piece's number has to be turned back.
            const int whole = group.vertices[static_cast<std::size_t>(vertex)];
            const JxVec4 uv = description.LayerUV(description.vertices[whole], i);
            mesh.SetVertexUV(vertex, uv.x, uv.y, channel);
        }
    }
}

/// Which of the bones it is; their number for none.
int BoneOf(const QXSkin& skin, const QXSkinVertexData& vertex, int influence)
{
    // Answers one past the last bone for anything out of range: with 5 bones, both -1 and 9 become
    // 5. The caller keeps an extra slot for that value.
    const int bone = vertex.FetchBone(influence);
    return bone >= 0 && bone < skin.CountBones() ? bone : skin.CountBones();
}

/// Keeps the bones and vertices that the group uses.
void RebuildSubSkin(QXSkin& whole, RQX3dEntity& entity, const RQX3dEntity& wholeEntity,
                    const GeSplitGroup& group)
{
    // The extra slot at the end is for influences without a valid bone. At first -1 means unused
    // and 0 merely used; the loop after that puts in the final numbers. If only bones 1 and 4 of
    // five are used, they become 0 and 1.
    std::vector<int> boneNumbers(static_cast<std::size_t>(whole.CountBones()) + 1, -1);
    std::vector<int> bones;
    for (const int vertex : group.vertices) {
        QXSkinVertexData* record = whole.FetchVertexRecord(vertex);
        for (int i = 0; i < record->CountInfluences(); ++i)
            boneNumbers[static_cast<std::size_t>(BoneOf(whole, *record, i))] = 0;
    }
    for (int bone = 0; bone < whole.CountBones(); ++bone) {
        if (boneNumbers[static_cast<std::size_t>(bone)] < 0)
            continue;
        boneNumbers[static_cast<std::size_t>(bone)] = static_cast<int>(bones.size());
        bones.push_back(bone);
    }
    // Influences without a bone get the new bone count, which is out of range in the smaller skin
    // just as it was in the whole one.
    boneNumbers.back() = static_cast<int>(bones.size());

    // The entity may be the one whose skin is being cut. The whole skin has to be a separate copy,
    // or it would vanish here while still needed.
    entity.DropSkin();
    QXSkin& skin = *entity.MakeSkin();
    JxMat4 bind;
    whole.FetchObjectBindMatrix(bind);
    skin.StoreObjectBindMatrix(bind);
    skin.SetMatrixMode(whole.QueryMatrixMode());
    skin.ResizeBones(static_cast<int>(bones.size()));
    for (int i = 0; i < skin.CountBones(); ++i) {
        QXSkinBoneData* from = whole.FetchBoneRecord(bones[static_cast<std::size_t>(i)]);
        QXSkinBoneData* to = skin.FetchBoneRecord(i);
        RQX3dEntity* bone = from->FetchBoneEntity();
        // A mesh may hang on its own entity as a bone. Each piece then hangs on the entity that
        // shows it, not on the first one.
        to->AttachBoneEntity(bone == &wholeEntity ? &entity : bone);
        to->StoreBindMatrix(*from->FetchBindMatrix());
        to->StoreReservedWord(from->FetchReservedWord());
    }
    const int vertexCount = static_cast<int>(group.vertices.size());
    // Normals are taken over only if there is one for each vertex; otherwise the vertex numbers
    // wouldn't fit them.
    const bool hasNormals = whole.CountNormals() == whole.CountVertices();
    skin.ResizeVertices(vertexCount);
    skin.ResizeNormals(hasNormals ? vertexCount : 0);
    for (int i = 0; i < vertexCount; ++i) {
        const int vertex = group.vertices[static_cast<std::size_t>(i)];
        QXSkinVertexData* from = whole.FetchVertexRecord(vertex);
        QXSkinVertexData* to = skin.FetchVertexRecord(i);
        to->StoreInitialPosition(*from->FetchInitialPosition());
        to->ResizeInfluences(from->CountInfluences());
        for (int j = 0; j < from->CountInfluences(); ++j) {
            to->StoreBone(j, boneNumbers[static_cast<std::size_t>(BoneOf(whole, *from, j))]);
            to->StoreWeight(j, from->FetchWeight(j));
        }
        if (hasNormals) {
            const JxVec4& normal = *whole.FetchNormal(vertex);
            skin.StoreNormal(i, {normal.x, normal.y, normal.z});
        }
    }
}

/// Gives the target the group's part of each of the source's morph keys. They may be the same animation.
void SplitMorphAnimation(const QXObjectAnimation& source, QXObjectAnimation& target,
                         const GeSplitGroup& group)
{
    QXMorphController* from = source.FetchMorphController();
    if (!from)
        return;
    // All parts are gathered before the target gets its controller. If source and target are the
    // same animation, making a new one could take away the keys still being read.
    std::vector<QXMorphKey> keys;
    const int vertexCount = static_cast<int>(group.vertices.size());
    for (int i = 0; i < from->GetKeyCount(); ++i) {
        QXMorphKey& whole = *from->FetchKey(i);
        const bool hasNormals = whole.GetNormals() != nullptr;
        QXMorphKey& part = keys.emplace_back(whole.time, vertexCount, hasNormals);
        for (int j = 0; j < vertexCount; ++j) {
            const int vertex = group.vertices[static_cast<std::size_t>(j)];
            // A key may have fewer vertices than the mesh. Those it lacks keep the values that a
            // new key starts with.
            if (vertex >= whole.GetVertexCount())
                continue;
            if (whole.GetPositions())
                part.GetPositions()[j] = whole.GetPositions()[vertex];
            if (hasNormals)
                part.GetNormals()[j] = whole.GetNormals()[vertex];
        }
    }
    auto* to = static_cast<QXMorphController*>(target.MakeController(QXControllerType::Morph));
    if (!to)
        return;
    // The count has to fit the keys, which were all made with that many vertices.
    to->SetVertexCount(vertexCount);
    for (const QXMorphKey& key : keys)
        to->InsertMorphKey(&key, key.GetNormals() != nullptr);
}

/// Files hold world matrices alone. From that of something that has vanished nobody learns how others stand
/// to it.
bool TellsLocalPlaces(RQX3dEntity& entity)
{
    constexpr float tolerance = 1e-3f;
    const JxMat4 identity;
    JxMat4 itself;
    // A matrix times its inverse gives the identity. An entity scaled to zero has no inverse, so
    // the product is something else and the place of its children can't be worked out from the
    // file.
    JxMultiplyAffineMatrices(itself, entity.GetWorldToLocal(), entity.GetWorldTransform());
    for (int row = 0; row < 4; ++row)
        if (!(JxLengthVec3(itself.GetRow(row) - identity.GetRow(row)) < tolerance))
            return false;
    return true;
}

/// Keeps an entity where its parent is.
void HoldPlace(QXObjectAnimation& animation)
{
    HoldValue(animation, QXControllerType::LinearPosition, JxVec3());
    HoldValue(animation, QXControllerType::LinearRotation, JxQuat());
    HoldValue(animation, QXControllerType::LinearScale, JxVec3(1, 1, 1));
}

/// The weights of blend shapes are the same for all pieces.
void CopyNamedControllers(const QXObjectAnimation& source, QXObjectAnimation& target)
{
    for (int i = 0; i < source.CountNamedControllers(); ++i) {
        // Named entries may lack a controller. The keys are copied whole, not cut, because they
        // belong to a shape and not to single vertices.
        const QXNamedController& entry = source.FetchNamedEntry(i);
        if (entry.controller)
            target.MakeController(entry.controller->GetType(), entry.name.CStr())
                ->CopyKeysFrom(*entry.controller);
    }
}

} // namespace

/// Gives every layered material of a mesh a mesh of its own.
class GeExportContext::LayerSplitter
{
public:
    explicit LayerSplitter(GeExportContext& scene) : scene(scene), users(FindMeshUsers(*scene.engineContext))
    {}

    /// Answers the number of pieces; 0 for a mesh without layered materials, -1 when it can't be cut.
    int SplitMesh(QXMesh& mesh);
    /// Deletes the listed materials that no listed mesh shows, on faces or in channels.
    void RemoveUnusedMaterials();

private:
    void DistributeSubMeshes(RQX3dEntity& entity, const std::vector<QXMesh*>& pieces,
                             const std::vector<GeSplitGroup>& groups);
    RQX3dEntity* MakeChild(RQX3dEntity& entity, QXMesh& piece, int number);

    GeExportContext& scene;
    const ObjectUsers<RQX3dEntity> users; ///< before anything was cut
};

/// Shows the pieces where the whole mesh was seen. The entity keeps the first one; children of it show the
/// others, each with its part of the skin and of what animates the mesh.
void GeExportContext::LayerSplitter::DistributeSubMeshes(RQX3dEntity& entity,
                                                         const std::vector<QXMesh*>& pieces,
                                                         const std::vector<GeSplitGroup>& groups)
{
    // When the entity's matrix can't be inverted, each of its animations gets a counterpart for
    // every child, to hold the child in place. Otherwise only animations with morph or named
    // controllers matter, since a child follows its parent anyway.
    const bool isLost = !TellsLocalPlaces(entity);
    std::vector<QXObjectAnimation*> animations;
    for (int i = 0; i < entity.AnimationCount(); ++i) {
        QXObjectAnimation* animation = entity.AnimationAt(i);
        if (isLost || animation->FetchMorphController() || animation->CountNamedControllers() > 0)
            animations.push_back(animation);
    }
    std::unique_ptr<QXSkin> skin;
    // The mesh itself has already become the first piece, so its own vertex count would be too
    // small. The numbers list still has one entry for each vertex of the uncut mesh.
    const int wholeCount = static_cast<int>(groups[0].numbers.size());
    // A skin with another number of vertices can't be cut by these groups. The entity then keeps
    // it as it is, and the children get none.
    if (const QXSkin* own = entity.GetSkinData(); own && own->CountVertices() == wholeCount) {
        // A copy is needed because the entity's own skin is dropped when the first piece gets its
        // part.
        skin = own->MakeCopy();
        skin->SetMatrixMode(own->QueryMatrixMode()); // which copies begin without
    }

    for (std::size_t i = 1; i < pieces.size(); ++i) {
        RQX3dEntity* child = MakeChild(entity, *pieces[i], static_cast<int>(i));
        // If the child can't be made, this entity goes without the piece; the others are still
        // handed out.
        if (!child)
            continue;
        if (skin)
            RebuildSubSkin(*skin, *child, entity, groups[i]);
        for (const QXObjectAnimation* whole : animations) {
            if (QXObjectAnimation* part = scene.CreateObjectAnimation(child, child->GetName(), 0)) {
                SplitMorphAnimation(*whole, *part, groups[i]);
                CopyNamedControllers(*whole, *part);
                // Gives the part the same length, so that it runs as long as the animation it was
                // cut from.
                part->SetLength(whole->QueryLength());
                if (isLost)
                    HoldPlace(*part);
            }
        }
    }
    // The entity itself comes last. Its morph keys are cut in place, and the children's parts had
    // to be taken from the whole keys before that.
    if (skin)
        RebuildSubSkin(*skin, entity, entity, groups[0]);
    for (QXObjectAnimation* whole : animations)
        SplitMorphAnimation(*whole, *whole, groups[0]);
}

/// A child that shows the piece and stands for the entity wherever that is listed.
RQX3dEntity* GeExportContext::LayerSplitter::MakeChild(RQX3dEntity& entity, QXMesh& piece, int number)
{
    // For an entity named Box cut into three, the children are Box_SM1 and Box_SM2; Box itself
    // shows piece 0.
    JxString name;
    name.PrintFormatted("%s_SM%d", entity.GetName(), number);
    const auto* const bodyPart = QXCastObject<RQXBodyPart>(&entity, QXClassIds::BodyPart);
    RQXBodyPart* childPart = bodyPart ? scene.MakeBodyPart(name.CStr(), 0) : nullptr;
    // For a body part both pointers name the same object. The typed one is kept for AddPart
    // further down.
    RQX3dEntity* child = bodyPart ? childPart : scene.Create3dObject(name.CStr(), 0);
    if (!child)
        return nullptr;
    child->AttachToParent(&entity, false);
    // Without a parent it would become the character's root.
    if (bodyPart && bodyPart->GetOwnerCharacter())
        bodyPart->GetOwnerCharacter()->AddPart(childPart);
    child->SelectMesh(&piece, true);
    child->SetVisibility(entity.IsShown() ? 1 : 0);
    // The weights are copied by index, which works because every piece has all the shapes of the
    // whole mesh.
    for (int shape = 0; shape < piece.GetBlendShapeCount(); ++shape)
        child->SetShapeWeight(shape, entity.GetShapeWeight(shape));
    scene.splitEntities.emplace(&entity, child);
    for (const auto& group : scene.groups) {
        if (entity.IsInGroup(group.value))
            group.value->AddObject(child);
    }
    return child;
}

int GeExportContext::LayerSplitter::SplitMesh(QXMesh& mesh)
{
    // Description and mesh are read with the same vertex numbers, so their counts have to match;
    // otherwise the mesh is left alone.
    const GeMeshDesc* const description = scene.FindMeshDesc(GeKeyOf(&mesh));
    if (!description || description->layers.IsEmpty() ||
        mesh.GetVertexCount() != description->vertices.Count())
        return 0;
    // Files draw a channel over the whole mesh, so faces without layers need a mesh without the channels. It
    // comes last.
    std::vector<GeSplitGroup> parts(static_cast<std::size_t>(description->layers.Count()) + 1);
    for (int face = 0; face < mesh.GetFaceCount(); ++face) {
        // With two sets of layers and faces marked 0, 1, none, 0, the groups hold faces {0, 3},
        // {1} and {2}, which makes three pieces.
        const int layers = description->builtFaces[face].layers;
        GeSplitGroup& part =
            layers != GeFace::NoLayers ? parts[static_cast<std::size_t>(layers)] : parts.back();
        part.layers = layers;
        part.faces.push_back(face);
    }
    std::erase_if(parts, [](const GeSplitGroup& part) { return part.faces.empty(); });
    // All faces look alike, so nothing has to be cut. ApplyTextureLayers still reads the group's
    // vertex list, so it gets one in which each vertex stands for itself.
    if (parts.size() == 1) {
        parts[0].vertices.resize(static_cast<std::size_t>(mesh.GetVertexCount()));
        std::iota(parts[0].vertices.begin(), parts[0].vertices.end(), 0);
        ApplyTextureLayers(mesh, *description, parts[0]);
        return 1;
    }

    // The mesh stays in use as the first piece, so whatever refers to it needn't be changed.
    std::vector<QXMesh*> pieces{&mesh};
    while (pieces.size() < parts.size()) {
        JxString name;
        name.PrintFormatted("%s_SM%d", mesh.GetName(), static_cast<int>(pieces.size()));
        QXMesh* piece = scene.CreateMesh(nullptr, name.CStr(), 0, false);
        // Failed pieces are noted as null as well, or the loop wouldn't end. The check further
        // down finds them before the mesh itself is touched.
        pieces.push_back(piece);
        if (piece) // channel settings may name it
            scene.meshes.Insert(GeKeyOf(piece), piece);
    }
    const QXDependencyOptions alone; // the copy shares the materials
    // The pieces are read from this copy, because the first of them overwrites the mesh.
    auto* whole = static_cast<QXMesh*>(scene.engineContext->CopyObject(&mesh, &alone));
    if (!whole || std::find(pieces.begin(), pieces.end(), nullptr) != pieces.end())
        return -1;
    for (std::size_t i = 0; i < parts.size(); ++i) {
        BuildSubMesh(*whole, *pieces[i], parts[i]);
        ApplyTextureLayers(*pieces[i], *description, parts[i]);
    }
    scene.engineContext->DestroyObject(whole, QXDeletionFlags::Silent); // nobody knows it

    for (RQX3dEntity* entity : users.Of(&mesh)) {
        // Only where the mesh is the active one are children made for the other pieces.
        if (entity->GetActiveMesh() == &mesh)
            DistributeSubMeshes(*entity, pieces, parts);
    }
    return static_cast<int>(pieces.size());
}

void GeExportContext::LayerSplitter::RemoveUnusedMaterials()
{
    const UnbuiltMeshes unbuilt(scene.engineContext->ListObjectsOfClass(QXClassIds::Mesh, true));
    std::vector<const QXObject*> used;
    JxArray<QXObject*> unused;
    for (QXObject* object : scene.saveList) {
        if (!QXObjectDerivesFrom(object, QXClassIds::Mesh))
            continue;
        auto* mesh = static_cast<QXMesh*>(object);
        for (int i = 0; i < mesh->GetMaterialCount(); ++i)
            used.push_back(mesh->GetMaterial(i));
        for (int i = 0; i < mesh->GetChannelCount(); ++i)
            used.push_back(mesh->GetChannelMaterial(i));
    }
    // Sorted for the binary search below. The same material may be listed many times, which does
    // no harm there.
    std::sort(used.begin(), used.end());
    for (QXObject* object : scene.saveList) {
        if (QXObjectDerivesFrom(object, QXClassIds::Material) &&
            !std::binary_search(used.begin(), used.end(), object))
            unused.PushBack(object);
    }
    // Deleted only after the walk through the save list, not during it.
    scene.DeleteObjects(unused);
}

int GeExportContext::SplitMeshesByMultilayerMaterial()
{
    int pieces = 0;
    LayerSplitter splitter(*this);
    // Taken before the first cut, so the pieces made in the loop aren't visited and cut again.
    const JxArray<QXObject*> allMeshes = engineContext->ListObjectsOfClass(QXClassIds::Mesh, true);
    // A mesh left whole but given its layers counts as 1, and a failure as 0: answers of 3, 0, 1
    // and -1 add up to 4.
    for (QXObject* mesh : allMeshes)
        pieces += std::max(splitter.SplitMesh(*static_cast<QXMesh*>(mesh)), 0);
    // Waits until all meshes are done, because a material that one mesh no longer shows may still
    // be in use by another.
    splitter.RemoveUnusedMaterials();
    return pieces;
}
