/*
 * Turns the bone weights of a Skin or Physique modifier into a skin on the engine's entity. Both
 * ways first compare the modifier's point count with the mesh, then store the resting vertices,
 * the influences and the bones' bind matrices. An influence names its bone by index, so the skin's
 * bones and the list of host nodes must keep the same order. At the end the filled skin is
 * searched for bones that are missing, which decides whether it stays. Modifiers whose effect gets
 * lost are only reported.
 */
#include "maxplugin/Max2Zko.h"

#include "Sources/objects/QXClassRegistry.h"
#include "animation/RQXSkin.h"
#include "entities/RQX3dEntity.h"
#include "export/GeMeshDesc.h"
#include "geometry/mesh/QXMesh.h"
#include "platform/host/HostClassIds.h"
#include "platform/host/HostInterface.h"
#include "platform/host/HostModifiers.h"
#include "platform/host/HostScene.h"

#include <algorithm>
#include <vector>

namespace {

/// A new skin for the entity, whose vertices rest as the mesh stands now.
QXSkin& MakeRestingSkin(RQX3dEntity& entity, QXMesh& mesh)
{
    QXSkin& skin = *entity.MakeSkin();
    const int count = mesh.GetDeformVertexCount();
    skin.ResizeVertices(count);
    const QXVertexArray<JxVec3> positions = mesh.GetDeformPositions();
    for (int i = 0; i < count; ++i)
        skin.FetchVertexRecord(i)->StoreInitialPosition(positions[i]);
    // Skins of patch meshes get resting positions, but no normals.
    if (QXObjectDerivesFrom(&mesh, QXClassIds::PatchMesh))
        return skin;
    skin.ResizeNormals(count);
    const QXVertexArray<JxVec3> normals = mesh.GetNormalArray();
    for (int i = 0; i < count; ++i)
        skin.StoreNormal(i, normals[i]);
    return skin;
}

/// The host vertex that a vertex of the engine's mesh was made from.
int HostVertex(const GeMeshDesc* description, int vertex)
{
    // Several vertices of the mesh may come from one point: if vertices 4 and 9 both have
    // pointIndex 2, both take the weights of host vertex 2. Without a description the index passes
    // through unchanged.
    const GeVertex* const built = description != nullptr ? description->vertices.GetAt(vertex) : nullptr;
    return built != nullptr ? built->pointIndex : vertex;
}

/// Whether the weights of a Skin or Physique are for the points that the mesh was made from: modifiers above
/// it may have added some or taken some away. Meshes of patches have no description.
bool BindsAllPoints(Max2Zko& exporter, const Node& node, const GeMeshDesc* description, int boundPoints)
{
    // Without a description the counts aren't compared, so callers must still check each host
    // vertex against the number of bound ones.
    if (description == nullptr || description->points.Count() == boundPoints)
        return true;
    exporter.Report(ReportLevel::Steps,
                    "%s : No skin, since the modifiers above it change the number of vertices\r\n",
                    node.name.c_str());
    return false;
}

/// The bone moves the skin from where it stands now. It may be null.
void BindBone(QXSkinBoneData& bone, RQX3dEntity* entity)
{
    // A bone without an entity keeps its slot, so that the indexes of the bones after it still
    // fit. It gets no bind matrix here, and FindLostBone finds it later if it has weight.
    bone.AttachBoneEntity(entity);
    if (entity != nullptr)
        bone.StoreBindMatrix(entity->GetWorldToLocal());
}

void SetInfluence(QXSkinVertexData& vertex, int influence, int bone, float weight)
{
    vertex.StoreBone(influence, bone);
    vertex.StoreWeight(influence, weight);
}

/// One that moves vertices, but isn't in the file; null when there is none.
const Node* FindLostBone(QXSkin& skin, const std::vector<Node*>& bones, bool onlySelected)
{
    // When only selected nodes are exported, a bone that isn't selected counts as lost even if it
    // has an entity.
    const auto isInFile = [&](int bone) {
        return skin.FetchBoneRecord(bone)->FetchBoneEntity() != nullptr &&
               (!onlySelected || bones[static_cast<std::size_t>(bone)]->selected);
    };
    for (int i = 0; i < skin.CountVertices(); ++i) {
        const QXSkinVertexData& vertex = *skin.FetchVertexRecord(i);
        for (int k = 0; k < vertex.CountInfluences(); ++k) {
            const int bone = vertex.FetchBone(k);
            // An influence of weight 0 moves nothing, so a missing bone that has only such
            // influences doesn't cost the entity its skin.
            if (vertex.FetchWeight(k) != 0.0f && !isInFile(bone))
                return bones[static_cast<std::size_t>(bone)];
        }
    }
    return nullptr;
}

} // namespace

// Needs the influences and bone entities in place, since the search runs over them. Reports the
// first lost bone it meets, even when the skin stays. DropSkin is called only when the animations
// don't play in turn.
bool Max2Zko::KeepSkin(const Node& node, RQX3dEntity& entity, const std::vector<Node*>& bones)
{
    const Node* const lost = FindLostBone(*entity.GetSkinData(), bones, onlySelected);
    if (lost == nullptr)
        return true;
    ReportLeftOut(("bone " + lost->name + ", which moves").c_str(), node.name);
    // Other animations of a character play on its skin, too.
    return options.PlaysInTurn() || !entity.DropSkin();
}

void Max2Zko::ReportLostModifiers(const Node& node, const FoundModifier& bones)
{
    if (IsReshapedAbove(node, bones))
        ReportLeftOut("order of bones and modifiers in", node.name);
    // With the bone modifier suspended, the validity of the object tells what the rest of the
    // stack does. If it is valid from 0 to 4800 in a range from 0 to 16000, something besides the
    // bones changes the shape. The suspension must come before Evaluate.
    SuspendedModifiers suspended;
    suspended.Suspend(bones.modifier);
    if (options.exportAnimation &&
        !node.Evaluate(0).object->ValidityAt(0).Covers(hostInterface->AnimationRange()))
        ReportLeftOut("all but the bones that moves", node.name);
}

// Until MakeRestingSkin a return of false means that no skin was made. After that, false comes
// only from KeepSkin.
bool Max2Zko::ConvertSkin(Node& node, RQX3dEntity& entity)
{
    const FoundModifier modifier = FindSkin(node);
    const auto* source = InterfaceOf<SkinInterface>(modifier.modifier);
    if (source == nullptr || source->BoneCount() == 0)
        return false;
    const SkinContext* binding = source->ContextOf(&node);
    QXMesh* mesh = entity.GetActiveMesh();
    if (binding == nullptr || mesh == nullptr)
        return false;
    const GeMeshDesc* description = exportContext->FindMeshDesc(GeKeyOf(mesh));
    if (!BindsAllPoints(*this, node, description, binding->VertexCount()))
        return false;
    Report(ReportLevel::Steps, "%s : Saving Skin Data\r\n", node.name.c_str());

    QXSkin& skin = MakeRestingSkin(entity, *mesh);
    // These stand in the order of the modifier's own bone indexes, which AssignedBone is checked
    // against below.
    const std::vector<Node*> bones = BonesOf(node);
    skin.ResizeBones(source->BoneCount());
    for (int i = 0; i < skin.CountBones(); ++i)
        BindBone(*skin.FetchBoneRecord(i), FindNodeEntity(bones[static_cast<std::size_t>(i)]));
    // Set beforehand, so that the node's matrix at time 0 counts if InitialMatrix leaves its
    // argument as it is.
    Matrix3 bindMatrix = node.NodeMatrix(0);
    source->InitialMatrix(&node, bindMatrix);
    skin.StoreObjectBindMatrix(ToEngineMatrix(bindMatrix));

    for (int i = 0; i < skin.CountVertices(); ++i) {
        const int hostVertex = HostVertex(description, i);
        // Possible where the counts weren't compared: with 10 bound points and 12 vertices in a
        // patch mesh, vertices 10 and 11 get no influences here.
        if (hostVertex >= binding->VertexCount())
            continue;
        QXSkinVertexData& vertex = *skin.FetchVertexRecord(i);
        vertex.ResizeInfluences(binding->BoneCount(hostVertex));
        for (int k = 0; k < vertex.CountInfluences(); ++k) {
            int bone = binding->AssignedBone(hostVertex, k);
            // With 3 bones, an index of -1 or 3 becomes 0 and keeps its weight. Bone 0 exists,
            // because a modifier without bones was turned away above.
            if (bone < 0 || bone >= skin.CountBones()) {
                Report(ReportLevel::Steps,
                       "WARNING: Invalid bone index in vertex bone list. Setting this bone to index 0\r\n");
                bone = 0;
            }
            SetInfluence(vertex, k, bone, binding->BoneWeight(hostVertex, k));
        }
    }
    if (!KeepSkin(node, entity, bones))
        return false;
    ReportLostModifiers(node, modifier);
    return true;
}

namespace {

/// The export interface of a Physique modifier and what it knows about one node; given back at the end.
class PhysiqueReader
{
public:
    PhysiqueReader(Modifier* modifier, const Node& node)
        : modifier(modifier), source(InterfaceOf<PhysiqueExportInterface>(modifier)),
          context(source != nullptr ? source->ContextOf(&node) : nullptr)
    {
        if (context == nullptr)
            return;
        // Has to come before the first vertex is read: Bind accepts only the types Rigid and
        // RigidBlended.
        context->ConvertToRigid(true);
        context->AllowBlending(true);
    }
    ~PhysiqueReader()
    {
        // The context goes back through the source, so it must be released before the source is.
        // The source is released even when it gave no context.
        if (context != nullptr)
            source->ReleaseContext(context);
        if (source != nullptr)
            modifier->ReleaseInterface(PhysiqueExportInterface::Id, source);
    }
    // A copy would release the same context and interface a second time.
    PhysiqueReader(const PhysiqueReader&) = delete;
    PhysiqueReader& operator=(const PhysiqueReader&) = delete;

    // Must be true before VertexCount or Bind is called, since both use the context without a
    // check.
    bool IsOpen() const { return context != nullptr; }
    int VertexCount() const { return context->VertexCount(); }

    /// Binds the vertex as the host's vertex is bound. False when that follows no bones rigidly.
    bool Bind(QXSkinVertexData& vertex, int hostVertex)
    {
        PhysiqueVertex* const bound =
            hostVertex < context->VertexCount() ? context->VertexAt(hostVertex) : nullptr;
        if (bound == nullptr)
            return false;
        const PhysiqueVertexType type = bound->Type();
        const bool isBlended = type == PhysiqueVertexType::RigidBlended;
        const bool isBound = isBlended || type == PhysiqueVertexType::Rigid;
        if (isBound) {
            vertex.ResizeInfluences(isBlended ? bound->NodeCount() : 1);
            // Blended weights are divided by their sum: 0.5 and 0.3 add up to 0.8 and become 0.625
            // and 0.375. The test for a positive sum prevents a division by zero. A rigid vertex
            // follows its one node with weight 1.
            float sum = 0.0f;
            for (int k = 0; k < vertex.CountInfluences(); ++k)
                sum += isBlended ? bound->WeightAt(k) : 1.0f;
            for (int k = 0; k < vertex.CountInfluences(); ++k)
                SetInfluence(vertex, k, IndexOf(bound->NodeAt(k)),
                             isBlended && sum > 0.0f ? bound->WeightAt(k) / sum : 1.0f);
        }
        // Each vertex taken from the context is given back, whatever its type. Nothing may read it
        // after this, so the result was worked out before.
        context->ReleaseVertex(bound);
        return isBound;
    }

    /// The nodes that bound vertices follow, by the indexes of their bones.
    const std::vector<Node*>& Bones() const { return bones; }

private:
    // Numbers the bones in the order in which they first turn up: nodes A, B, A give 0, 1, 0. The
    // index is taken before push_back, which can invalidate the iterators.
    int IndexOf(Node* bone)
    {
        const auto found = std::find(bones.begin(), bones.end(), bone);
        const auto index = found - bones.begin();
        if (found == bones.end())
            bones.push_back(bone);
        return static_cast<int>(index);
    }

    Modifier* modifier;
    PhysiqueExportInterface* source;
    PhysiqueContext* context;
    std::vector<Node*> bones;
};

} // namespace

// For a Skin these are all bones of the modifier, with or without weight; for a Physique only
// those that bound vertices follow.
std::vector<Node*> Max2Zko::BonesOf(const Node& node)
{
    if (const auto* skin = InterfaceOf<SkinInterface>(FindSkin(node).modifier)) {
        std::vector<Node*> bones;
        for (int i = 0; i < skin->BoneCount(); ++i)
            bones.push_back(skin->BoneNode(i));
        return bones;
    }
    PhysiqueReader physique(FindWorkingModifier(node, PhysiqueClass).modifier, node);
    // Only scratch space: Bind is called here for the bones it collects. They are met in the order
    // of host vertices, which may differ from the order in ConvertPhysiqueToSkin, so indexes of
    // the two lists must not be mixed.
    RQXSkinVertexData vertex;
    for (int i = 0; physique.IsOpen() && i < physique.VertexCount(); ++i)
        physique.Bind(vertex, i);
    return physique.Bones();
}

bool Max2Zko::ConvertPhysiqueToSkin(Node& node, RQX3dEntity& entity)
{
    const FoundModifier modifier = FindWorkingModifier(node, PhysiqueClass);
    PhysiqueReader physique(modifier.modifier, node);
    QXMesh* mesh = entity.GetActiveMesh();
    if (!physique.IsOpen() || mesh == nullptr)
        return false;
    const GeMeshDesc* description = exportContext->FindMeshDesc(GeKeyOf(mesh));
    if (!BindsAllPoints(*this, node, description, physique.VertexCount()))
        return false;
    Report(ReportLevel::Steps, "%s : Converting Physique modifier to Skinning\r\n", node.name.c_str());

    QXSkin& skin = MakeRestingSkin(entity, *mesh);
    for (int i = 0; i < skin.CountVertices(); ++i) {
        // A vertex that can't be bound is reported and passed over, and the conversion goes on
        // with the others.
        if (!physique.Bind(*skin.FetchVertexRecord(i), HostVertex(description, i)))
            Report(ReportLevel::Steps, "%s : Invalid skin vertex type (Not Rigid)\r\n", node.name.c_str());
    }
    // The list of bones is complete only after the last Bind, so the bones can't be sized or bound
    // any earlier.
    skin.ResizeBones(static_cast<int>(physique.Bones().size()));
    for (int i = 0; i < skin.CountBones(); ++i)
        BindBone(*skin.FetchBoneRecord(i), FindNodeEntity(physique.Bones()[static_cast<std::size_t>(i)]));
    skin.StoreObjectBindMatrix(ToEngineMatrix(node.NodeMatrix(0)));
    if (!KeepSkin(node, entity, physique.Bones()))
        return false;
    ReportLostModifiers(node, modifier);
    return true;
}
