// What stands inside the sections that the entity saves its skin in.

#include "Sources/QXEngineContext.h"
#include "Sources/files/QXChunk.h"
#include "Sources/objects/QXObjectCast.h"
#include "animation/RQXSkin.h"
#include "entities/RQX3dEntity.h"

#include <algorithm>

namespace {

/// Older chunks have a size word in front of matrices, vectors and raw bytes.
constexpr int VersionWithoutSizes = 6;

// Words of a bone behind the bones' references, and at least of a vertex.
constexpr int BoneWords = 17;
constexpr int VertexWords = 4;
constexpr int InfluenceWords = 2;
constexpr int NormalWords = 3;

} // namespace

void RQXSkin::Save(QXChunk& chunk)
{
    if (influenceLimit == 0)
        LimitInfluences(MostBlendedBones);
    chunk.PutMatrix(objectBindMatrix);
    chunk.BeginIdRun(bones.Count());
    for (const RQXSkinBoneData& bone : bones)
        chunk.PutRunObject(bone.FetchBoneEntity());
    for (const RQXSkinBoneData& bone : bones) {
        chunk.PutDword(bone.FetchReservedWord());
        chunk.PutMatrix(*bone.FetchBindMatrix());
    }
    chunk.PutInt(vertices.Count());
    for (const RQXSkinVertexData& vertex : vertices) {
        chunk.PutInt(vertex.CountInfluences());
        chunk.PutVec3(vertex.Position());
        for (const QXSkinInfluence& influence : vertex)
            chunk.PutFloat(influence.weight);
        for (const QXSkinInfluence& influence : vertex)
            chunk.PutInt(influence.bone);
    }
}

void RQXSkin::Load(QXChunk& chunk, const QXEngineContext* context)
{
    // Older chunks have a size in front of everything that is more than one word.
    const int sizeWords = chunk.ObjectVersion() < VersionWithoutSizes ? 1 : 0;
    const auto fetchMatrix = [&] {
        JxMat4 matrix;
        chunk.SkipWords(sizeWords);
        chunk.FetchMatrix(matrix);
        return matrix;
    };

    StoreObjectBindMatrix(fetchMatrix());
    const JxArray<QXObjectId> boneIds = chunk.FetchIdArray();
    if (chunk.WordsLeft() / BoneWords < boneIds.Count())
        return chunk.MarkDamaged();
    ResizeBones(boneIds.Count());
    for (int i = 0; i < bones.Count(); ++i) {
        QXObject* const entity = context != nullptr ? context->GetObject(boneIds[i]) : nullptr;
        bones[i].AttachBoneEntity(QXCastObject<RQX3dEntity>(entity, QXClassIds::Entity3d));
        bones[i].StoreReservedWord(chunk.FetchDword());
        bones[i].StoreBindMatrix(fetchMatrix());
    }

    ResizeVertices(chunk.FetchCount(VertexWords));
    for (RQXSkinVertexData& vertex : vertices) {
        if (chunk.IsDamaged())
            return;
        vertex.ResizeInfluences(chunk.FetchCount(InfluenceWords));
        JxVec3 position;
        chunk.SkipWords(sizeWords);
        chunk.FetchVec3(position);
        vertex.StoreInitialPosition(position);
        chunk.SkipWords(sizeWords);
        for (QXSkinInfluence& influence : vertex)
            influence.weight = chunk.FetchFloat();
        chunk.SkipWords(sizeWords);
        // The number of bones stands for no bone.
        for (QXSkinInfluence& influence : vertex)
            influence.bone = static_cast<int>(std::min<std::uint32_t>(chunk.FetchDword(), bones.Count()));
    }
}

void RQXSkin::SaveNormals(QXChunk& chunk) const
{
    for (const JxVec4& normal : normals)
        chunk.PutVec3({normal.x, normal.y, normal.z});
}

void RQXSkin::LoadNormals(QXChunk& chunk)
{
    if (chunk.WordsLeft() / NormalWords < vertices.Count())
        return chunk.MarkDamaged();
    ResizeNormals(vertices.Count());
    for (int i = 0; i < vertices.Count(); ++i) {
        JxVec3 normal;
        chunk.FetchVec3(normal);
        StoreNormal(i, normal);
    }
}
