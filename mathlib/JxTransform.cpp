/*
 * Applies 4x4 matrices to points and vectors written as rows, so row 3 of a matrix holds the
 * translation. Rotate uses only the upper 3x3 part, Transform adds row 3 for points, and its
 * JxVec4 form uses all sixteen elements. The strided functions hand one of these to ForEachVec3,
 * which runs it over an array. Single results and matrix products are complete before they are
 * assigned, so the output may also be an input.
 */
#include "mathlib/JxTransform.h"

#include <cstddef>
#include <cstring>

namespace {

constexpr JxVec3 Rotate(const JxMat4& m, const JxVec3& v)
{
    return {v.x * m[0][0] + v.y * m[1][0] + v.z * m[2][0], v.x * m[0][1] + v.y * m[1][1] + v.z * m[2][1],
            v.x * m[0][2] + v.y * m[1][2] + v.z * m[2][2]};
}

constexpr JxVec3 Transform(const JxMat4& m, const JxVec3& p)
{
    return Rotate(m, p) + m.GetRow(3);
}

constexpr JxVec4 Transform(const JxMat4& m, const JxVec4& v)
{
    JxVec4 result;
    for (int column = 0; column < 4; ++column)
        result[column] = v.x * m[0][column] + v.y * m[1][column] + v.z * m[2][column] + v.w * m[3][column];
    return result;
}

/// The elements may stand anywhere in a vertex record: they are copied in and out, whatever their alignment.
template <class Out, class Operation>
void ForEachVec3(const JxStridedData& out, const JxConstStridedData& in, int count,
                 const Operation& operation)
{
    auto* target = static_cast<std::byte*>(out.data);
    const auto* source = static_cast<const std::byte*>(in.data);
    for (int i = 0; i < count; ++i, target += out.stride, source += in.stride) {
        // The element is copied out before its result is written, so an array can be transformed
        // in place with equal strides. Strides count bytes. A count of 0 or less does nothing.
        JxVec3 element;
        std::memcpy(&element, source, sizeof element);
        const Out result = operation(element);
        std::memcpy(target, &result, sizeof result);
    }
}

} // namespace

JxVec3& JxTransformPoint(JxVec3& out, const JxMat4& matrix, const JxVec3& point)
{
    return out = Transform(matrix, point);
}

void JxTransformPointArray(JxVec3* out, const JxMat4& matrix, const JxVec3* points, int count,
                           std::uint32_t stride)
{
    JxTransformStridedPoints({out, stride}, {points, stride}, matrix, count);
}

void JxTransformStridedPoints(const JxStridedData& out, const JxConstStridedData& points,
                              const JxMat4& matrix, int count)
{
    // The lambda holds its own copy of the matrix, so writing the results can't change it midway.
    ForEachVec3<JxVec3>(out, points, count, [m = matrix](const JxVec3& p) { return Transform(m, p); });
}

JxVec4& JxTransformVec4(JxVec4& out, const JxMat4& matrix, const JxVec4& vector)
{
    return out = Transform(matrix, vector);
}

JxVec4& JxTransformPointToVec4(JxVec4& out, const JxMat4& matrix, const JxVec3& point)
{
    // With w = 1 row 3 is added once. The resulting w is kept and x, y and z are not divided by
    // it.
    return out = Transform(matrix, JxVec4{point.x, point.y, point.z, 1.0f});
}

void JxTransformStridedPointsToVec4(const JxStridedData& out, const JxConstStridedData& points,
                                    const JxMat4& matrix, int count)
{
    // A result is larger than its point. In place, the stride must be at least the size of a
    // JxVec4, or a result would overwrite the next point before it is read.
    ForEachVec3<JxVec4>(out, points, count, [m = matrix](const JxVec3& p) {
        return Transform(m, JxVec4{p.x, p.y, p.z, 1.0f});
    });
}

JxVec3& JxRotateVector(JxVec3& out, const JxMat4& matrix, const JxVec3& vector)
{
    return out = Rotate(matrix, vector);
}

void JxRotateStridedVectors(const JxStridedData& out, const JxConstStridedData& vectors, const JxMat4& matrix,
                            int count)
{
    ForEachVec3<JxVec3>(out, vectors, count, [m = matrix](const JxVec3& v) { return Rotate(m, v); });
}

JxMat4& JxMultiplyMatrices(JxMat4& out, const JxMat4& a, const JxMat4& b)
{
    JxMat4 product;
    for (int row = 0; row < 4; ++row) {
        for (int column = 0; column < 4; ++column) {
            // Row of b times column of a: the product applies b first, then a.
            product[row][column] = b[row][0] * a[0][column] + b[row][1] * a[1][column] +
                                   b[row][2] * a[2][column] + b[row][3] * a[3][column];
        }
    }
    return out = product;
}

JxMat4& JxMultiplyAffineMatrices(JxMat4& out, const JxMat4& a, const JxMat4& b)
{
    JxMat4 product;
    for (int row = 0; row < 3; ++row)
        product.SetRow(row, Rotate(a, b.GetRow(row)));
    // The first three rows of b are directions and are only rotated; this one is a position and
    // takes up the translation of a as well. If both matrices only move, by (1, 2, 3) and (10, 0,
    // 0), the row becomes (11, 2, 3). The fourth columns of a and b are not read.
    product.SetRow(3, Transform(a, b.GetRow(3)));
    return out = product;
}
