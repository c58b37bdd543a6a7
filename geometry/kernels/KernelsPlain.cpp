/*
 * The mesh loops for one vertex or face at a time, reached through PlainGeometryKernels. The SSE
 * loops also call them, for what is left over after the groups of four and for groups with a
 * vector that single precision can't measure.
 */
#include "geometry/kernels/GeometryKernels.h"

#include <cmath>

/// In single precision wherever that can measure the vector, and step by step as the other tables do it:
/// files must not depend on the machine that wrote them.
static JxVec3 Normalize(const JxVec3& vector)
{
    const float squared = JxDotVec3(vector, vector);
    // Lengths between about 1e-15 and 1e15 pass. A length of 1e-16 has the square 1e-32 and goes
    // to JxNormalizeVec3, as does a zero vector.
    if (squared > 1e-30f && squared < 1e30f)
        return vector * (1.0f / std::sqrt(squared));
    return JxNormalizeVec3(vector);
}

static void BuildFaceNormals(QXMeshFace* faces, const std::uint32_t* indices, int faceCount,
                             const QXMeshVertex* vertices)
{
    for (int face = 0; face < faceCount; ++face, indices += 3) {
        const JxVec3& a = vertices[indices[0]].position;
        const JxVec3& b = vertices[indices[1]].position;
        const JxVec3& c = vertices[indices[2]].position;
        faces[face].normal = Normalize(JxCrossVec3(b - a, c - a));
    }
}

static void NormalizeVertexNormals(QXMeshVertex* vertices, int count)
{
    for (int i = 0; i < count; ++i)
        vertices[i].normal = Normalize(vertices[i].normal);
}

static std::uint32_t ClassifyVertices(const QXMeshVertex* vertices, int count, const JxVec4& plane1,
                                      const JxVec4& plane2, std::uint8_t* sides)
{
    const auto isBelow = [](const JxVec4& plane, const JxVec3& point) {
        // A point exactly on the plane isn't below it and gets bit 2 or 8.
        return plane.w > plane.x * point.x + plane.y * point.y + plane.z * point.z;
    };
    // Starts with all four bits, and each vertex clears those it lacks.
    std::uint32_t shared = 0xF;
    for (int i = 0; i < count; ++i) {
        const JxVec3& point = vertices[i].position;
        sides[i] =
            static_cast<std::uint8_t>((isBelow(plane1, point) ? 1 : 2) | (isBelow(plane2, point) ? 4 : 8));
        shared &= sides[i];
    }
    return shared;
}

const GeometryKernelTable PlainGeometryKernels = {BuildFaceNormals, NormalizeVertexNormals, ClassifyVertices};
