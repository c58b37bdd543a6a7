/*
 * Runs the mesh loops on four vertices or faces at a time. Load turns four vectors into one
 * register for each component, the arithmetic works on these, and Store turns them back. The last
 * one to three elements go to PlainGeometryKernels, and so does each group of four in which
 * Normalize meets a vector it can't measure.
 */
#include "geometry/kernels/GeometryKernels.h"

#include <xmmintrin.h>

namespace {

/// Four vectors, component by component.
struct FourVec3
{
    __m128 x, y, z;
};

/// Reads 16 bytes at each address, of which the last four don't count.
FourVec3 Load(const JxVec3& a, const JxVec3& b, const JxVec3& c, const JxVec3& d)
{
    // The vectors needn't lie on 16-byte boundaries, hence the unaligned loads, but the four bytes
    // behind each must be readable. Transposing gathers all x in the first register, all y in the
    // second and all z in the third.
    __m128 x = _mm_loadu_ps(&a.x);
    __m128 y = _mm_loadu_ps(&b.x);
    __m128 z = _mm_loadu_ps(&c.x);
    __m128 rest = _mm_loadu_ps(&d.x);
    _MM_TRANSPOSE4_PS(x, y, z, rest);
    return {x, y, z};
}

/// Writes 12 bytes, since something else follows a normal.
void StoreOne(JxVec3& out, __m128 vector)
{
    // The low half holds x and y; movehl then brings z down to the lowest place, from where it can
    // be stored alone.
    _mm_storel_pi(reinterpret_cast<__m64*>(&out.x), vector);
    _mm_store_ss(&out.z, _mm_movehl_ps(vector, vector));
}

void Store(const FourVec3& vectors, JxVec3& a, JxVec3& b, JxVec3& c, JxVec3& d)
{
    // The zeros only fill the fourth place of each vector, which StoreOne doesn't write.
    __m128 first = vectors.x, second = vectors.y, third = vectors.z, fourth = _mm_setzero_ps();
    _MM_TRANSPOSE4_PS(first, second, third, fourth);
    StoreOne(a, first);
    StoreOne(b, second);
    StoreOne(c, third);
    StoreOne(d, fourth);
}

FourVec3 operator-(const FourVec3& a, const FourVec3& b)
{
    return {_mm_sub_ps(a.x, b.x), _mm_sub_ps(a.y, b.y), _mm_sub_ps(a.z, b.z)};
}

__m128 Dot(const FourVec3& a, const FourVec3& b)
{
    return _mm_add_ps(_mm_add_ps(_mm_mul_ps(a.x, b.x), _mm_mul_ps(a.y, b.y)), _mm_mul_ps(a.z, b.z));
}

FourVec3 Cross(const FourVec3& a, const FourVec3& b)
{
    return {_mm_sub_ps(_mm_mul_ps(a.y, b.z), _mm_mul_ps(a.z, b.y)),
            _mm_sub_ps(_mm_mul_ps(a.z, b.x), _mm_mul_ps(a.x, b.z)),
            _mm_sub_ps(_mm_mul_ps(a.x, b.y), _mm_mul_ps(a.y, b.x))};
}

/// Normalises four vectors. False when one is too short or too long to be measured in single precision.
bool Normalize(FourVec3& vectors)
{
    // The vectors are overwritten even when the answer is false. The caller must then drop them
    // and start again from memory, which stays unchanged until Store.
    const __m128 squared = Dot(vectors, vectors);
    // These are the bounds of the plain Normalize, so both tables send the same squares to the
    // slower path. A NaN fails both comparisons and goes there too.
    const __m128 fits =
        _mm_and_ps(_mm_cmpgt_ps(squared, _mm_set1_ps(1e-30f)), _mm_cmplt_ps(squared, _mm_set1_ps(1e30f)));
    // Not the processor's estimate of the inverse root, which differs between makers.
    const __m128 inverse = _mm_div_ps(_mm_set1_ps(1.0f), _mm_sqrt_ps(squared));
    vectors = {_mm_mul_ps(vectors.x, inverse), _mm_mul_ps(vectors.y, inverse),
               _mm_mul_ps(vectors.z, inverse)};
    return _mm_movemask_ps(fits) == 0xF;
}

void BuildFaceNormals(QXMeshFace* faces, const std::uint32_t* indices, int faceCount,
                      const QXMeshVertex* vertices)
{
    int face = 0;
    for (; face + 4 <= faceCount; face += 4) {
        const std::uint32_t* const index = indices + 3 * face;
        // The same corner of the next face is three indices further on: corner 1 of the four faces
        // is at 1, 4, 7 and 10.
        const auto corners = [&](int corner) {
            return Load(vertices[index[corner]].position, vertices[index[corner + 3]].position,
                        vertices[index[corner + 6]].position, vertices[index[corner + 9]].position);
        };
        const FourVec3 a = corners(0);
        FourVec3 normals = Cross(corners(1) - a, corners(2) - a);
        // A single face without area sends all four to the plain loop, which then decides for each
        // of them separately.
        if (Normalize(normals))
            Store(normals, faces[face].normal, faces[face + 1].normal, faces[face + 2].normal,
                  faces[face + 3].normal);
        else
            PlainGeometryKernels.buildFaceNormals(faces + face, index, 4, vertices);
    }
    // With 10 faces the groups begin at 0 and 4, and this call does faces 8 and 9. With 8 it gets
    // a count of 0 and does nothing.
    PlainGeometryKernels.buildFaceNormals(faces + face, indices + 3 * face, faceCount - face, vertices);
}

void NormalizeVertexNormals(QXMeshVertex* vertices, int count)
{
    int i = 0;
    for (; i + 4 <= count; i += 4) {
        QXMeshVertex* const four = vertices + i;
        FourVec3 normals = Load(four[0].normal, four[1].normal, four[2].normal, four[3].normal);
        if (Normalize(normals))
            Store(normals, four[0].normal, four[1].normal, four[2].normal, four[3].normal);
        else
            PlainGeometryKernels.normalizeVertexNormals(four, 4);
    }
    PlainGeometryKernels.normalizeVertexNormals(vertices + i, count - i);
}

std::uint32_t ClassifyVertices(const QXMeshVertex* vertices, int count, const JxVec4& plane1,
                               const JxVec4& plane2, std::uint8_t* sides)
{
    const auto spread = [](const JxVec4& plane) {
        return FourVec3{_mm_set1_ps(plane.x), _mm_set1_ps(plane.y), _mm_set1_ps(plane.z)};
    };
    const FourVec3 normal1 = spread(plane1);
    const FourVec3 normal2 = spread(plane2);
    const __m128 distance1 = _mm_set1_ps(plane1.w);
    const __m128 distance2 = _mm_set1_ps(plane2.w);
    std::uint32_t shared = 0xF;
    int i = 0;
    for (; i + 4 <= count; i += 4) {
        const QXMeshVertex* const four = vertices + i;
        const FourVec3 points = Load(four[0].position, four[1].position, four[2].position, four[3].position);
        // The mask has one bit for each vertex, the first in the lowest. If below1 is 5, vertices
        // 0 and 2 of the group get bit 1, and vertices 1 and 3 get bit 2.
        const int below1 = _mm_movemask_ps(_mm_cmpgt_ps(distance1, Dot(normal1, points)));
        const int below2 = _mm_movemask_ps(_mm_cmpgt_ps(distance2, Dot(normal2, points)));
        for (int k = 0; k < 4; ++k) {
            sides[i + k] =
                static_cast<std::uint8_t>(((below1 >> k & 1) ? 1 : 2) | ((below2 >> k & 1) ? 4 : 8));
            shared &= sides[i + k];
        }
    }
    // When no vertices are left, the plain loop answers 15, which leaves the shared bits as they
    // are.
    return shared & PlainGeometryKernels.classifyVertices(vertices + i, count - i, plane1, plane2, sides + i);
}

} // namespace

// The entries go by position, so their order must stay that of the members of GeometryKernelTable.
const GeometryKernelTable SseGeometryKernels = {BuildFaceNormals, NormalizeVertexNormals, ClassifyVertices};
