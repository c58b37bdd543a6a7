/*
 * Keeps what a skin consists of: bones, vertices with their influences and positions at rest, and
 * normals, together with the matrices for deforming. Resizing bones or vertices also resets what
 * was derived from them: the influence limit goes back to 0 and RestChanged drops the hash and the
 * boxes at rest, so that they are prepared anew when next needed.
 */
#include "animation/RQXSkin.h"

#include "entities/RQX3dEntity.h"
#include "geometry/mesh/ResizeFilled.h"

#include <algorithm>

// Vertices

RQXSkinVertexData& RQXSkinVertexData::operator=(const RQXSkinVertexData& other)
{
    if (this == &other)
        return *this;
    // Empties this vertex first, so that the next call has nothing old to carry over.
    ResizeInfluences(0);
    ResizeInfluences(other.count);
    std::copy(other.begin(), other.end(), begin());
    position = other.position;
    return *this;
}

void RQXSkinVertexData::ResizeInfluences(int newCount)
{
    newCount = std::max(newCount, 0);
    const int inside = static_cast<int>(few.size());
    const int kept = std::min(count, newCount);
    if (newCount > inside) {
        auto larger = std::make_unique<QXSkinInfluence[]>(static_cast<std::size_t>(newCount));
        // Copied before the move, while begin() still leads to the old influences.
        std::copy_n(begin(), kept, larger.get());
        many = std::move(larger);
    } else {
        if (many != nullptr)
            std::copy_n(many.get(), kept, few.begin());
        many.reset();
        // Slots behind the count are cleared, since BuildBlendRecords reads up to the influence
        // limit: going from 6 to 3 keeps three and zeroes the fourth.
        std::fill(few.begin() + kept, few.end(), QXSkinInfluence());
    }
    count = newCount;
}

// Skin

std::unique_ptr<QXSkin> QXSkin::Make()
{
    return std::make_unique<RQXSkin>();
}

RQXSkin::RQXSkin()
{
    ResetBoneMatrices();
}

RQXSkin::RQXSkin(const RQXSkin& other)
    : QXSkin(other), objectBindMatrix(other.objectBindMatrix), objectToLocal(other.objectToLocal),
      bones(other.bones), vertices(other.vertices), normals(other.normals)
{
    ResetBoneMatrices();
}

std::unique_ptr<QXSkin> RQXSkin::MakeCopy() const
{
    return std::make_unique<RQXSkin>(*this);
}

void RQXSkin::StoreObjectBindMatrix(const JxMat4& matrix)
{
    objectBindMatrix = matrix;
    JxInvertAffineMatrix(objectToLocal, matrix);
}

void RQXSkin::ResizeBones(int count)
{
    count = std::max(count, 0);
    if (count == bones.Count())
        return;
    ResizeFilled(bones, count, RQXSkinBoneData());
    ResetBoneMatrices();
    influenceLimit = 0;
    RestChanged();
}

void RQXSkin::ResetBoneMatrices()
{
    // The extra matrix is what MatrixOf gives for numbers that aren't bones.
    boneMatrices.Resize(bones.Count() + 1);
    std::fill(boneMatrices.begin(), boneMatrices.end(), JxIdentityMatrix);
}

void RQXSkin::ResizeVertices(int count)
{
    count = std::max(count, 0);
    if (count == vertices.Count())
        return;
    // A fresh array, so that no old vertex survives the change of size.
    vertices = JxArray<RQXSkinVertexData>(count);
    vertices.Resize(count);
    influenceLimit = 0;
    RestChanged();
}

JxVec4* RQXSkin::ResizeNormals(int count)
{
    normals = JxArray<JxVec4>(count);
    normals.Resize(std::max(count, 0));
    RestChanged();
    return normals.begin();
}

void RQXSkin::StoreNormal(int index, const JxVec3& normal)
{
    normals[index] = {normal.x, normal.y, normal.z, 0.0f};
    // The boxes can stay, since they depend on positions and influences but not on normals.
    restHash = 0;
}

int RQXSkin::MemorySize() const
{
    constexpr int boneSize = 88;
    constexpr int vertexSize = 32;
    int size = 4;
    for (const RQXSkinBoneData& bone : bones)
        size += boneSize + bone.vertices.Capacity() * static_cast<int>(sizeof(QXBoneVertex));
    for (const RQXSkinVertexData& vertex : vertices)
        size += vertexSize + vertex.CountInfluences() * static_cast<int>(sizeof(QXSkinInfluence));
    return size;
}
