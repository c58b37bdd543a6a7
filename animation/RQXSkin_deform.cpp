/*
 * Moves a skin's vertices to the pose of its bones, either by writing them into the mesh or by
 * handing matrices and blend weights to the rasterizer. DeformMesh leads to DeformActiveMesh,
 * which limits influences, reduces bones and captures normals as needed before it takes one of the
 * two ways. It sets objectToLocal first, which both makers of boneMatrices read. Boxes and a hash
 * of the state at rest are made on demand and kept until the rest changes; the hash spares a mesh
 * that already holds this skin's data from being filled again.
 */
#include "Sources/QXEngineContext.h"
#include "Sources/objects/QXRenderContext.h"
#include "animation/RQXSkin.h"
#include "entities/RQX3dEntity.h"
#include "geometry/mesh/RQXMesh.h"
#include "mathlib/JxTimer.h"
#include "mathlib/math/JxTransform.h"
#include "render/QXShaderManager.h"
#include "render/rasterizer/QXRasterizerContext.h"
#include "render/rasterizer/QXRasterizerDriver.h"

#include <algorithm>
#include <bit>
#include <xmmintrin.h>

namespace {

/// Matrices that rasterizers take at once.
constexpr int MostHardwareMatrices = 84;

bool IsPatchMesh(const QXMesh& mesh)
{
    return QXObjectDerivesFrom(&mesh, QXClassIds::PatchMesh);
}

/// Of the present level of detail: a pose is made for one drawing.
int CountDrawnPoints(const QXMesh& mesh)
{
    return mesh.HasProgressiveMesh() ? mesh.GetRenderedVertexCount() : mesh.GetDeformVertexCount();
}

/// A point goes through the first matrix, then through the second.
JxMat4 Chain(const JxMat4& first, const JxMat4& second)
{
    JxMat4 product;
    return JxMultiplyAffineMatrices(product, second, first);
}

const JxMat4& WorldToView(const QXRenderContext& renderContext)
{
    const RQX3dEntity* const viewpoint = renderContext.Viewpoint();
    return viewpoint != nullptr ? viewpoint->GetWorldToLocal() : JxIdentityMatrix;
}

const QXRenderContext* MainRenderContext(const QXEngineContext* context)
{
    return context != nullptr ? context->GetMainRenderContext() : nullptr;
}

} // namespace

// Bone matrices

bool RQXSkin::BuildBoneMatrices(QXEngineContext* context)
{
    if (MainRenderContext(context) == nullptr)
        return false;
    for (int i = 0; i < bones.Count(); ++i)
        boneMatrices[i] = FindSoftwareMatrix(bones[i], objectToLocal);
    // MatrixOf leads numbers that aren't bones here: with 3 bones, both 7 and -1 give the matrix
    // at 3, and the vertex stays in place.
    boneMatrices[bones.Count()] = JxIdentityMatrix;
    return true;
}

void RQXSkin::BuildHardwareBoneMatrices(QXEngineContext* context)
{
    const QXRenderContext* const view = MainRenderContext(context);
    if (view == nullptr)
        return;
    JxMat4 fromWorld; // to where the matrices lead
    if (matrixMode == QXSkinMatrixMode::Object)
        fromWorld = objectToLocal;
    else if (matrixMode == QXSkinMatrixMode::View)
        fromWorld = WorldToView(*view);
    JxMat4 still; // for what no bone moves
    // In object mode this would cancel out: the inverse of objectToLocal leads to the world and
    // objectToLocal straight back. In the other modes vertices that no bone moves still have to be
    // brought from object space to the world or the view.
    if (matrixMode != QXSkinMatrixMode::Object) {
        JxInvertAffineMatrix(still, objectToLocal);
        still = Chain(still, fromWorld);
    }
    std::fill(boneMatrices.begin(), boneMatrices.end(), still);
    for (int i = 0; i < bones.Count(); ++i) {
        if (bones[i].FetchBoneEntity() != nullptr)
            boneMatrices[i] = FindBoneMatrix(bones[i], fromWorld);
    }
}

JxMat4 RQXSkin::FindBoneMatrix(const RQXSkinBoneData& bone, const JxMat4& fromWorld) const
{
    // The bone's entity must not be null. Points go from the object at bind time through the world
    // into the bone's space, then out again by where the bone is now. Along x, with the object
    // bound at 10, the bone at 12 and a vertex at 3: that is 13 in the world and 1 from the bone.
    // With the bone now at 15 it becomes 16, and with the object still at 10 it ends at 6, moved
    // by 3 as the bone was.
    return Chain(Chain(objectBindMatrix, *bone.FetchBindMatrix()),
                 Chain(bone.FetchBoneEntity()->GetWorldTransform(), fromWorld));
}

/// A bone without an entity leaves vertices where they are.
JxMat4 RQXSkin::FindSoftwareMatrix(const RQXSkinBoneData& bone, const JxMat4& toLocal) const
{
    return bone.FetchBoneEntity() != nullptr ? FindBoneMatrix(bone, toLocal) : JxIdentityMatrix;
}

JxMat4 RQXSkin::FindObjectToLocal(const RQX3dEntity& entity) const
{
    // Without the flag the entity's present place is taken out again, so the skin follows its
    // bones alone. With it the place at bind time is used, and moving the entity moves the skin as
    // well.
    if ((entity.GetEntityFlags() & QX3dEntityFlags::SkinUsesBindMatrix) == 0)
        return entity.GetWorldToLocal();
    JxMat4 matrix;
    JxInvertAffineMatrix(matrix, objectBindMatrix);
    return matrix;
}

// The box

const JxArray<JxBox>& RQXSkin::FindRestBoxes() const
{
    if (!restBoxes.IsEmpty())
        return restBoxes;
    // The last box is for vertices that no bone moves. As the array then has at least one box,
    // being empty can mean that the boxes have yet to be made.
    restBoxes.Resize(bones.Count() + 1);
    for (const RQXSkinVertexData& vertex : vertices) {
        bool isMoved = false;
        for (const QXSkinInfluence& influence : vertex) {
            if (influence.weight == 0.0f)
                continue;
            // Numbers that aren't bones count towards the last box, as MatrixOf leads them to the
            // last matrix.
            JxBox* const box = restBoxes.GetAt(influence.bone);
            (box != nullptr ? *box : restBoxes.Back()).GrowToPoint(vertex.Position());
            isMoved = true;
        }
        if (!isMoved)
            restBoxes.Back().GrowToPoint(vertex.Position());
    }
    return restBoxes;
}

/// A vertex lies between the places to which each of its bones alone would move it.
void RQXSkin::ComputeBonesBox(JxBox& box, const RQX3dEntity* entity) const
{
    box = JxBox();
    const JxMat4 fromWorld = entity != nullptr ? FindObjectToLocal(*entity) : JxIdentityMatrix;
    // Without an entity the box is meant for the world, where vertices that no bone moves stand as
    // the object was bound.
    const JxMat4 still = entity != nullptr ? JxIdentityMatrix : objectBindMatrix;
    const JxArray<JxBox>& atRest = FindRestBoxes();
    for (int i = 0; i < atRest.Count(); ++i) {
        const RQX3dEntity* const bone = i < bones.Count() ? bones[i].FetchBoneEntity() : nullptr;
        // The place of the bone itself counts, even if it moves no vertices.
        if (bone != nullptr) {
            JxVec3 position;
            box.GrowToPoint(JxTransformPoint(position, fromWorld, bone->GetWorldTransform().GetRow(3)));
        }
        if (!atRest[i].IsValid())
            continue;
        JxBox moved;
        moved.SetTransformed(atRest[i], bone != nullptr ? FindBoneMatrix(bones[i], fromWorld) : still);
        box.GrowToBox(moved);
    }
}

// Loops

namespace {

/// A matrix in the processor's registers.
struct MatrixRows
{
    // Starts from zero, so that Add can sum weighted matrices; x is declared first and thus set
    // before the others copy it.
    MatrixRows() : x(_mm_setzero_ps()), y(x), z(x), position(x) {}
    explicit MatrixRows(const JxMat4& matrix)
        : x(_mm_loadu_ps(matrix[0])), y(_mm_loadu_ps(matrix[1])), z(_mm_loadu_ps(matrix[2])),
          position(_mm_loadu_ps(matrix[3]))
    {}

    void Add(float weight, const JxMat4& matrix)
    {
        // Blends the matrices instead of the moved points, which gives the same position: shifts
        // of 4 and 8 with weights 0.75 and 0.25 become one shift of 5.
        const __m128 factor = _mm_set1_ps(weight);
        const MatrixRows added(matrix);
        x = _mm_add_ps(x, _mm_mul_ps(factor, added.x));
        y = _mm_add_ps(y, _mm_mul_ps(factor, added.y));
        z = _mm_add_ps(z, _mm_mul_ps(factor, added.z));
        position = _mm_add_ps(position, _mm_mul_ps(factor, added.position));
    }
    /// The fourth component of the vector doesn't count.
    __m128 Rotate(__m128 vector) const
    {
        // The shuffles spread the vector's first, second and third component over a whole register
        // each, to multiply row by row. The position isn't added, as directions need.
        return _mm_add_ps(_mm_add_ps(_mm_mul_ps(_mm_shuffle_ps(vector, vector, 0x00), x),
                                     _mm_mul_ps(_mm_shuffle_ps(vector, vector, 0x55), y)),
                          _mm_mul_ps(_mm_shuffle_ps(vector, vector, 0xAA), z));
    }
    __m128 Transform(__m128 point) const { return _mm_add_ps(Rotate(point), position); }

    __m128 x, y, z, position;
};

/// Reads 16 bytes, of which the last four don't count.
__m128 LoadVector(const JxVec3& vector)
{
    // There must be four readable bytes behind the vector; in a skin vertex that is its count.
    return _mm_loadu_ps(&vector.x);
}

/// Writes 12 bytes, since something else follows.
void StoreVector(JxVec3& out, __m128 vector)
{
    _mm_storel_pi(reinterpret_cast<__m64*>(&out.x), vector);
    _mm_store_ss(&out.z, _mm_movehl_ps(vector, vector));
}

} // namespace

bool RQXSkin::DeformPoints(int count, void* points, int pointStride)
{
    return DeformPointsAndNormals(count, points, pointStride, nullptr, 0);
}

bool RQXSkin::DeformPointsAndNormals(int count, void* points, int pointStride, void* normalOutput,
                                     int normalStride)
{
    count = std::min(count, vertices.Count());
    if (points == nullptr || count <= 0)
        return false;
    const bool withNormals = normalOutput != nullptr && HasNormals();
    const QXVertexArray<JxVec3> positionsOut(static_cast<JxVec3*>(points),
                                             static_cast<std::uint32_t>(pointStride));
    const QXVertexArray<JxVec3> normalsOut(static_cast<JxVec3*>(normalOutput),
                                           static_cast<std::uint32_t>(normalStride));
    for (int i = 0; i < count; ++i) {
        const RQXSkinVertexData& vertex = vertices[i];
        MatrixRows matrix;
        const QXSkinInfluence* influence = vertex.begin();
        // Stops at the first weight of zero, so influences with weight must stand in front.
        for (; influence != vertex.end() && influence->weight != 0.0f; ++influence)
            matrix.Add(influence->weight, MatrixOf(influence->bone));
        // Without this the matrix would be all zeros and send the vertex to the origin.
        if (influence == vertex.begin())
            matrix = MatrixRows(JxIdentityMatrix);
        StoreVector(positionsOut[i], matrix.Transform(LoadVector(vertex.Position())));
        if (withNormals)
            StoreVector(normalsOut[i], matrix.Rotate(_mm_loadu_ps(&normals[i].x)));
    }
    return true;
}

void RQXSkin::DeformSingleInfluenceSSE(int count, QXMeshVertex* out, bool withNormals) const
{
    for (int i = 0; i < count; ++i) {
        // The weight isn't looked at, so the influences must have been limited to one before; the
        // caller also keeps count within the skin's vertices.
        const MatrixRows rows(MatrixOf(vertices[i].begin()->bone));
        StoreVector(out[i].position, rows.Transform(LoadVector(vertices[i].Position())));
        if (withNormals)
            StoreVector(out[i].normal, rows.Rotate(_mm_loadu_ps(&normals[i].x)));
    }
}

void RQXSkin::DeformBlendedSSE(int count, QXMeshVertex* out, bool withNormals) const
{
    for (int i = 0; i < count; ++i) {
        MatrixRows matrix;
        // Goes on past influences without weight, unlike DeformPointsAndNormals. At least one
        // positive weight is needed, since the sum starts from zero.
        for (const QXSkinInfluence& influence : vertices[i]) {
            if (influence.weight > 0.0f)
                matrix.Add(influence.weight, MatrixOf(influence.bone));
        }
        StoreVector(out[i].position, matrix.Transform(LoadVector(vertices[i].Position())));
        if (withNormals)
            StoreVector(out[i].normal, matrix.Rotate(_mm_loadu_ps(&normals[i].x)));
    }
}

// The mesh of an entity

bool RQXSkin::DeformMesh(RQX3dEntity* entity, QXRenderContext* renderContext)
{
    if (entity == nullptr)
        return false;
    JxCycleTimer timer;
    timer.Start();
    const bool isDeformed = DeformActiveMesh(*entity, renderContext);
    if (renderContext != nullptr)
        renderContext->AddSkinTime(timer.ElapsedMilliseconds());
    return isDeformed;
}

bool RQXSkin::IsPoseOutdated(const RQX3dEntity& entity) const
{
    // The comparison is exact, so even the smallest move of a bone makes the pose outdated.
    const JxMat4 toLocal = FindObjectToLocal(entity);
    for (int i = 0; i < bones.Count(); ++i) {
        if (!(boneMatrices[i] == FindSoftwareMatrix(bones[i], toLocal)))
            return true;
    }
    return false;
}

/// The first bone that moves any vertices speaks for all.
bool RQXSkin::IsPoseMirrored(const RQX3dEntity& entity) const
{
    const JxArray<JxBox>& atRest = FindRestBoxes();
    for (int i = 0; i < bones.Count(); ++i) {
        if (atRest[i].IsValid())
            return JxMatrixMirrors(FindSoftwareMatrix(bones[i], FindObjectToLocal(entity)));
    }
    return false;
}

bool RQXSkin::DeformActiveMesh(RQX3dEntity& entity, const QXRenderContext* renderContext)
{
    // Both ways read this member when they build their matrices, so it has to come before them.
    objectToLocal = FindObjectToLocal(entity);
    auto* const mesh = static_cast<RQXMesh*>(entity.GetActiveMesh());
    if (mesh == nullptr || vertices.Count() < CountDrawnPoints(*mesh))
        return false;
    const bool inHardware = CanSkinInHardware(&entity, renderContext);
    // A limit of 0 means that the influences have yet to be limited. A limit above 4 will do for
    // the software loops but not for the rasterizer.
    if (influenceLimit == 0 || (inHardware && influenceLimit > MostBlendedBones))
        LimitInfluences(MostBlendedBones);
    if (inHardware)
        ReduceBoneCount(MostHardwareMatrices);
    // Has to happen before the pose is written, since capturing puts the positions at rest into
    // the mesh.
    if (!HasNormals() && !IsPatchMesh(*mesh))
        CaptureRestNormals(mesh);
    if (!inHardware)
        return DeformInSoftware(entity, *mesh);
    DeformInHardware(entity, *mesh);
    return true;
}

bool RQXSkin::DeformInSoftware(RQX3dEntity& entity, RQXMesh& mesh)
{
    // Records from an earlier hardware pose no longer fit, since the mesh is about to hold
    // finished positions.
    if (!mesh.GetBlendRecords().IsEmpty())
        mesh.SetBlendRecords({}, 0);
    BuildBoneMatrices(entity.GetContext());
    mesh.ChangeMeshFlags(QXMeshFlags::DynamicBuffers, 0);

    int count = CountDrawnPoints(mesh);
    if (mesh.IsGeomorphOn()) // two levels are blended, which may reach beyond the present one
        count = std::min(vertices.Count(), mesh.GetDeformVertexCount());
    if (count <= 0)
        return false;
    entity.GetNode().InvalidateBox();

    const bool withNormals = HasNormals() && !IsPatchMesh(mesh);
    const QXVertexArray<JxVec3> positions =
        IsPatchMesh(mesh) ? mesh.GetDeformPositions() : mesh.GetPositionArray();
    // Plain meshes keep QXMeshVertex records, for which the fast loops write. Others may have
    // another layout, so they go by stride.
    if (mesh.ClassId() == QXClassIds::Mesh) {
        auto* const out = static_cast<QXMeshVertex*>(positions.data); // begins with its position
        if (influenceLimit == 1)
            DeformSingleInfluenceSSE(count, out, withNormals);
        else
            DeformBlendedSSE(count, out, withNormals);
    } else {
        const QXVertexArray<JxVec3> meshNormals =
            withNormals ? mesh.GetNormalArray() : QXVertexArray<JxVec3>();
        DeformPointsAndNormals(count, positions.data, static_cast<int>(positions.stride), meshNormals.data,
                               static_cast<int>(meshNormals.stride));
    }
    mesh.PoseDone(!withNormals, withNormals);
    return true;
}

// The rasterizer's vertex blending

bool RQXSkin::CanSkinInHardware(const RQX3dEntity* entity, const QXRenderContext* renderContext) const
{
    if (entity == nullptr || entity->GetActiveMesh() == nullptr || renderContext == nullptr ||
        IsPatchMesh(*entity->GetActiveMesh()))
        return false;
    const QXRasterizerContext* const rasterizer = renderContext->RasterizerContext();
    // Either the driver blends by itself, or the entity is marked for it and the shader manager
    // takes it on.
    if (rasterizer != nullptr &&
        rasterizer->GetDriver()->HasCapability(QXRasterizerCapabilityFlags::VertexBlending))
        return true;
    if ((entity->GetEntityFlags() & QX3dEntityFlags::SkinsInHardware) == 0 || entity->GetContext() == nullptr)
        return false;
    const QXBaseManager* const manager = entity->GetContext()->GetManagerByGuid(QXShaderManager::Guid);
    return manager != nullptr && static_cast<const QXShaderManager*>(manager)->SkinsInHardware();
}

void RQXSkin::DeformInHardware(RQX3dEntity& entity, RQXMesh& mesh)
{
    // The matrices follow the pose and are made each time. Positions at rest, normals and blend
    // records depend on the rest alone and are written just when the mesh holds those of another
    // skin or state.
    BuildHardwareBoneMatrices(entity.GetContext());
    // Entities that share the mesh take turns with it, each with a pose of its own.
    if (mesh.GetBlendedRest() != FindRestHash()) {
        WriteRestPositions(mesh);
        const QXVertexArray<JxVec3> meshNormals = mesh.GetNormalArray();
        for (int i = 0; i < std::min(CountNormals(), mesh.GetVertexCount()); ++i)
            meshNormals[i] = {normals[i].x, normals[i].y, normals[i].z};
        mesh.DeformPositionsDone(!HasNormals(), HasNormals());
        BuildBlendRecords(mesh);
    }
    mesh.ChangeMeshFlags(QXMeshFlags::BlendRecordsUsed, QXMeshFlags::DynamicBuffers);
}

void RQXSkin::BuildBlendRecords(RQXMesh& mesh) const
{
    JxArray<QXVertexBlendRecord> records(mesh.GetVertexCount());
    records.Resize(mesh.GetVertexCount());
    for (int i = 0; i < std::min(records.Count(), vertices.Count()); ++i) {
        const RQXSkinVertexData& vertex = vertices[i]; // the strongest influence first
        float sum = 0.0f;
        for (const QXSkinInfluence& influence : vertex)
            sum += influence.weight;
        // Brings the sum to 1: weights 0.5 and 0.3 have the factor 1.25 and become 0.625 and
        // 0.375.
        const float factor = sum > 0.0f ? 1.0f / sum : 0.0f;
        std::uint32_t boneIndexes = 0;
        // The limit must lie between 1 and 4, as each bone takes 8 bits of one word. In that
        // example, with a limit of 2 and bones 5 and 9, the first word is 0.625 and the second is
        // 5 + 9 * 256 = 2309. Vertices with fewer influences read the cleared slots of their own
        // storage.
        for (int k = 0; k < influenceLimit; ++k) {
            // The last weight is what the others leave of 1.
            if (k < influenceLimit - 1)
                records[i].words[static_cast<std::size_t>(k)] =
                    std::bit_cast<std::uint32_t>(factor * vertex.FetchWeight(k));
            boneIndexes |= (static_cast<std::uint32_t>(vertex.FetchBone(k)) & 0xFF) << (8 * k);
        }
        records[i].words[static_cast<std::size_t>(influenceLimit - 1)] = boneIndexes;
    }
    mesh.SetBlendRecords(std::move(records), influenceLimit, restHash);
}

/// The same for copies, so that they needn't prepare a mesh in turn.
std::uint32_t RQXSkin::FindRestHash()
{
    if (restHash != 0)
        return restHash;
    std::uint32_t hash = 0;
    const auto add = [&](std::uint32_t word) {
        hash = (hash ^ word) * 0x9E3779B1u;
        hash ^= hash >> 15;
    };
    const auto addVector = [&](const auto& vector) {
        for (const float component : {vector.x, vector.y, vector.z})
            add(std::bit_cast<std::uint32_t>(component));
    };
    for (const RQXSkinVertexData& vertex : vertices) {
        addVector(vertex.Position());
        for (const QXSkinInfluence& influence : vertex) {
            add(static_cast<std::uint32_t>(influence.bone));
            add(std::bit_cast<std::uint32_t>(influence.weight));
        }
    }
    for (const JxVec4& normal : normals)
        addVector(normal);
    // 0 stands for a hash that isn't made yet, so a result of 0 becomes 1.
    return restHash = hash != 0 ? hash : 1;
}

void RQXSkin::PrepareHardwareSkinning(QXRasterizerContext* rasterizer, RQX3dEntity* entity)
{
    constexpr std::uint32_t oneMatrix = 256;

    if (rasterizer == nullptr || entity == nullptr ||
        !rasterizer->GetDriver()->HasCapability(QXRasterizerCapabilityFlags::VertexBlending) ||
        entity->GetActiveMesh() == nullptr || IsPatchMesh(*entity->GetActiveMesh()))
        return;
    // The state counts the weights stored in a record: 2 influences give 1, 4 give 3. With a
    // single influence none is stored, and the value for one matrix is used.
    rasterizer->WriteRenderState(QXRenderStateId::VertexBlend,
                                 influenceLimit < 2 ? oneMatrix
                                                    : static_cast<std::uint32_t>(influenceLimit - 1));
    rasterizer->WriteRenderState(QXRenderStateId::IndexedVertexBlend, 1);
    JxMat4 world = entity->GetWorldTransform();
    const QXRenderContext* const view = MainRenderContext(entity->GetContext());
    if (rasterizer->GetDriver()->GetKind() == QXRasterizerDriverKind::SkinInView && view != nullptr)
        world = Chain(world, WorldToView(*view));
    std::uint32_t kind = QXTransformKind::Blend;
    rasterizer->SetTransform(kind, world);
    for (const JxMat4& matrix : boneMatrices)
        rasterizer->SetTransform(++kind, matrix);
}

void RQXSkin::DropMeshWeights(RQX3dEntity* entity)
{
    if (entity == nullptr || entity->GetActiveMesh() == nullptr)
        return;
    static_cast<RQXMesh*>(entity->GetActiveMesh())->SetBlendRecords({}, 0);
}

// The pose at rest

void RQXSkin::WriteRestPositions(QXMesh& mesh) const
{
    const QXVertexArray<JxVec3> positions = mesh.GetDeformPositions();
    for (int i = 0; i < std::min(vertices.Count(), mesh.GetDeformVertexCount()); ++i)
        positions[i] = vertices[i].Position();
}

void RQXSkin::CaptureRestNormals(QXMesh* mesh)
{
    if (mesh == nullptr || vertices.IsEmpty())
        return;
    // Normals are built from the mesh's positions, so those must be at rest first, or the normals
    // would belong to the last pose. The mesh is left at rest, and a deformation has to follow.
    WriteRestPositions(*mesh);
    mesh->DeformPositionsDone(false, true);
    mesh->BuildNormals();
    // From here HasNormals holds, as there is one normal for each vertex.
    ResizeNormals(vertices.Count());
    const QXVertexArray<JxVec3> built = mesh->GetNormalArray();
    for (int i = 0; i < std::min(vertices.Count(), mesh->GetVertexCount()); ++i)
        StoreNormal(i, built[i]);
}
