/*
 * Builds a tangent and a binormal for each vertex, in arrays as long as the vertices.
 * BuildTangentFrames clears both and then takes one of two ways: the frame of a single corner,
 * later averaged over vertices that share place and normal, or a sum over the faces that is set at
 * right angles to the normal. Both ways read positions, normals and texture coordinates as they
 * are at the time of the call.
 */
#include "Sources/QXEngineContext.h"
#include "geometry/mesh/RQXMesh.h"
#include "mathlib/containers/JxHashMap.h"
#include "render/QXShaderManager.h"

#include <algorithm>
#include <bit>

namespace {

struct PositionKey
{
    using Lookup = const JxVec3&;
    static std::uint32_t Hash(const JxVec3& position)
    {
        // Adding 0 makes the two zeros one.
        const auto bits = [](float value) { return std::bit_cast<std::uint32_t>(value + 0.0f); };
        const std::uint32_t hash = (bits(position.x) * 31 + bits(position.y)) * 31 + bits(position.z);
        // Round values such as 1.0f (0x3F800000) have zeros in their low bits; the shift brings
        // higher bits down to them.
        return hash ^ hash >> 15;
    }
    static bool Equal(const JxVec3& a, const JxVec3& b) { return a == b; }
};

/// Shaders decide how they want their tangents. Without any, they come from the corners.
bool UsesCornerTangents(const QXEngineContext* context)
{
    QXBaseManager* const manager =
        context != nullptr ? context->GetManagerByGuid(QXShaderManager::Guid) : nullptr;
    return manager == nullptr || static_cast<QXShaderManager*>(manager)->UsesCornerTangents();
}

} // namespace

void RQXMesh::BuildTangentFrames()
{
    Touch();
    if (faces.IsEmpty() || vertices.IsEmpty())
        return;
    // The builders use the indices to reach into vertices and tangents without a check of their
    // own.
    CheckIndices();
    RefillBuffers();
    tangents.Resize(vertices.Count());
    binormals.Resize(vertices.Count());
    // Zero means "no frame yet" to BuildCornerTangents and is where the sums of
    // BuildSummedTangents start, so old values must go.
    std::fill(tangents.begin(), tangents.end(), JxZeroVec3);
    std::fill(binormals.begin(), binormals.end(), JxZeroVec3);
    if (UsesCornerTangents(GetContext())) {
        BuildCornerTangents();
        WeldTangents();
    } else {
        BuildSummedTangents();
    }
}

/// Each vertex gets the frame of the first face corner that has one for it.
void RQXMesh::BuildCornerTangents()
{
    for (int i = 0; i < faceIndices.Count(); ++i) {
        // The first index of the face. For i = 5 it is 3: the next corner is at 3 + 3 % 3 = 3 and
        // the previous one at 3 + 4 % 3 = 4.
        const int face = i / 3 * 3;
        const int vertex = static_cast<int>(faceIndices[i]);
        JxVec3& tangent = tangents[vertex];
        JxVec3& binormal = binormals[vertex];
        if (tangent != JxZeroVec3 || binormal != JxZeroVec3)
            continue;
        const QXMeshVertex& corner = vertices[vertex];
        const QXMeshVertex& next = vertices[static_cast<int>(faceIndices[face + (i - face + 1) % 3])];
        const QXMeshVertex& previous = vertices[static_cast<int>(faceIndices[face + (i - face + 2) % 3])];
        const JxVec3 edge1 = corner.position - next.position;
        const JxVec3 edge2 = previous.position - next.position;
        const JxVec2 uv1 = corner.uv - next.uv;
        const JxVec2 uv2 = previous.uv - next.uv;
        tangent = JxNormalizeVec3(edge1 * uv2.y - edge2 * uv1.y);
        binormal = JxNormalizeVec3(edge1 * uv2.x - edge2 * uv1.x);
        // With edge1 (1, 0, 0), edge2 (0, 1, 0), uv1 (1, 0) and uv2 (0, 1) the tangent is (1, 0,
        // 0) and the binormal (0, -1, 0). Their cross product is (0, 0, -1), so a normal of (0, 0,
        // 1) turns the binormal to (0, 1, 0).
        if (JxDotVec3(corner.normal, JxCrossVec3(tangent, binormal)) < 0.0f)
            binormal = -binormal;
    }
}

/// Vertices of one position and normal, which differ in other things, share the mean of their frames.
void RQXMesh::WeldTangents()
{
    constexpr int isShared = -1;
    JxHashMap<JxVec3, int, PositionKey> firstAt(vertices.Count() + 1);
    JxArray<int> sharedWith; // the first vertex of the place
    sharedWith.Resize(vertices.Count());
    for (int i = 0; i < vertices.Count(); ++i) {
        sharedWith[i] = i;
        const int* const first = firstAt.FindValue(vertices[i].position);
        if (first == nullptr) {
            firstAt.Insert(vertices[i].position, i);
        } else if (vertices[*first].normal == vertices[i].normal) {
            sharedWith[i] = *first;
            // The first vertex collects the sums for the others. One whose normal differs from the
            // first one's keeps its own frame.
            sharedWith[*first] = isShared;
            tangents[*first] += tangents[i];
            binormals[*first] += binormals[i];
        }
    }
    // A first vertex comes before those that share with it, so going upward it is normalized
    // before it is copied.
    for (int i = 0; i < vertices.Count(); ++i) {
        if (sharedWith[i] == isShared) {
            tangents[i].Normalize();
            binormals[i].Normalize();
        } else {
            tangents[i] = tangents[sharedWith[i]];
            binormals[i] = binormals[sharedWith[i]];
        }
    }
}

/// Each vertex gets a frame across its normal that follows all of its faces.
void RQXMesh::BuildSummedTangents()
{
    for (const std::uint32_t* index = faceIndices.begin(); index != faceIndices.end(); index += 3) {
        const QXMeshVertex& a = vertices[static_cast<int>(index[0])];
        const QXMeshVertex& b = vertices[static_cast<int>(index[1])];
        const QXMeshVertex& c = vertices[static_cast<int>(index[2])];
        const JxVec3 edge1 = b.position - a.position;
        const JxVec3 edge2 = c.position - a.position;
        const JxVec2 uv1 = b.uv - a.uv;
        const JxVec2 uv2 = c.uv - a.uv;
        const float area = uv2.y * uv1.x - uv1.y * uv2.x;
        // Without an area in texture space the divisions below have no usable result, so the face
        // adds nothing.
        if (area == 0.0f)
            continue;
        const JxVec3 tangent = (edge1 * uv2.y - edge2 * uv1.y) / area;
        const JxVec3 binormal = (edge2 * uv1.x - edge1 * uv2.x) / area;
        for (int corner = 0; corner < 3; ++corner) {
            tangents[static_cast<int>(index[corner])] += tangent;
            binormals[static_cast<int>(index[corner])] += binormal;
        }
    }
    for (int i = 0; i < vertices.Count(); ++i) {
        const JxVec3& normal = vertices[i].normal;
        // Takes away the part along the normal and turns the rest round: normal (0, 0, 1) with
        // sums (1, 0, 0) and (0, 1, 0) gives the tangent (-1, 0, 0) and, below, the binormal (0,
        // -1, 0).
        tangents[i] = JxNormalizeVec3(normal * JxDotVec3(normal, tangents[i]) - tangents[i]);
        const JxVec3 across = JxCrossVec3(normal, tangents[i]);
        binormals[i] = JxDotVec3(binormals[i], across) < 0.0f ? across : -across;
    }
}
