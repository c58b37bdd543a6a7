/*
 * Multiplies points, vectors and matrices by 4×4 matrices, four floats at a time. A matrix is
 * first copied into registers as four rows; single elements, strided arrays and matrix products
 * all go through the same sum of scaled rows. Because that copy is made before anything is
 * written, an output may overwrite the matrix.
 */
#include "mathlib/math/JxTransform.h"

#include <cstddef>
#include <cstring>

namespace {

/// Four floats that the processor adds and multiplies at once, component by component.
using Lanes [[gnu::vector_size(16)]] = float;

Lanes LoadLanes(const float* source)
{
    Lanes lanes;
    // Copies 16 bytes with no demand on alignment. The source must hold four floats; a JxVec3 is
    // too short.
    std::memcpy(&lanes, source, sizeof lanes);
    return lanes;
}

/// The matrix with its rows in registers. A row vector times the matrix is a sum of scaled rows.
struct Rows
{
    explicit Rows(const JxMat4& m)
        : x(LoadLanes(m[0])), y(LoadLanes(m[1])), z(LoadLanes(m[2])), w(LoadLanes(m[3]))
    {}

    // Leaving out w makes this right for directions, which don't move with the position.
    Lanes Rotate(const JxVec3& v) const { return v.x * x + v.y * y + v.z * z; }
    // Same as a fourth component of 1. A matrix that scales by 2 and moves by (0, 5, 0) takes (1,
    // 0, 0) to (2, 5, 0).
    Lanes Transform(const JxVec3& p) const { return Rotate(p) + w; }
    Lanes Transform(const JxVec4& v) const { return v.x * x + v.y * y + v.z * z + v.w * w; }

    Lanes x, y, z, w;
};

JxVec3 FirstThree(const Lanes& lanes)
{
    // The fourth component is dropped, not divided by.
    return {lanes[0], lanes[1], lanes[2]};
}

JxVec4 AllFour(const Lanes& lanes)
{
    return {lanes[0], lanes[1], lanes[2], lanes[3]};
}

float LoadFloat(const std::byte* source)
{
    float value;
    std::memcpy(&value, source, sizeof value);
    return value;
}

void StoreFloat(std::byte* target, float value)
{
    std::memcpy(target, &value, sizeof value);
}

/// Elements may stand anywhere in a vertex record, whatever their alignment. Only the given number of
/// components is written.
template <int Components, class Operation>
void ForEachVec3(const JxStridedData& out, const JxConstStridedData& in, int count,
                 const Operation& operation)
{
    auto* target = static_cast<std::byte*>(out.data);
    const auto* source = static_cast<const std::byte*>(in.data);
    const std::size_t targetStride = out.stride;
    const std::size_t sourceStride = in.stride;
    for (int i = 0; i < count; ++i, target += targetStride, source += sourceStride) {
        // The whole element is read before any of it is written, so it may be transformed in
        // place. With four components that takes a stride of at least 16: at 12, the fourth float
        // would land on the x of the next element before it is read.
        const Lanes result =
            operation(JxVec3{LoadFloat(source), LoadFloat(source + 4), LoadFloat(source + 8)});
        for (int component = 0; component < Components; ++component)
            StoreFloat(target + 4 * component, result[component]);
    }
}

} // namespace

JxVec3& JxTransformPoint(JxVec3& out, const JxMat4& matrix, const JxVec3& point)
{
    return out = FirstThree(Rows(matrix).Transform(point));
}

void JxTransformPointArray(JxVec3* out, const JxMat4& matrix, const JxVec3* points, int count,
                           std::uint32_t stride)
{
    JxTransformStridedPoints({out, stride}, {points, stride}, matrix, count);
}

void JxTransformStridedPoints(const JxStridedData& out, const JxConstStridedData& points,
                              const JxMat4& matrix, int count)
{
    ForEachVec3<3>(out, points, count, [rows = Rows(matrix)](const JxVec3& p) { return rows.Transform(p); });
}

JxVec4& JxTransformVec4(JxVec4& out, const JxMat4& matrix, const JxVec4& vector)
{
    return out = AllFour(Rows(matrix).Transform(vector));
}

JxVec4& JxTransformPointToVec4(JxVec4& out, const JxMat4& matrix, const JxVec3& point)
{
    return out = AllFour(Rows(matrix).Transform(point));
}

void JxTransformStridedPointsToVec4(const JxStridedData& out, const JxConstStridedData& points,
                                    const JxMat4& matrix, int count)
{
    ForEachVec3<4>(out, points, count, [rows = Rows(matrix)](const JxVec3& p) { return rows.Transform(p); });
}

JxVec3& JxRotateVector(JxVec3& out, const JxMat4& matrix, const JxVec3& vector)
{
    return out = FirstThree(Rows(matrix).Rotate(vector));
}

void JxRotateStridedVectors(const JxStridedData& out, const JxConstStridedData& vectors, const JxMat4& matrix,
                            int count)
{
    ForEachVec3<3>(out, vectors, count, [rows = Rows(matrix)](const JxVec3& v) { return rows.Rotate(v); });
}

JxMat4& JxMultiplyMatrices(JxMat4& out, const JxMat4& a, const JxMat4& b)
{
    const Rows rows(a);
    // Each row of the output needs only the same row of b, so that b may be overwritten on the way.
    for (int row = 0; row < 4; ++row) {
        // Each row of the result is the same row of b times a: with b moving by (1, 0, 0) and a
        // scaling by 2, row 3 becomes (2, 0, 0, 1).
        const Lanes product = rows.Transform(JxVec4{b[row][0], b[row][1], b[row][2], b[row][3]});
        std::memcpy(out[row], &product, sizeof product);
    }
    return out;
}

JxMat4& JxMultiplyAffineMatrices(JxMat4& out, const JxMat4& a, const JxMat4& b)
{
    const Rows rows(a);
    JxMat4 product;
    // The first three rows are directions and take no position from a; row 3 is a point and does.
    // The fourth columns of a and b don't enter these products, and out is written last, so it may
    // be either input.
    for (int row = 0; row < 3; ++row)
        product.SetRow(row, FirstThree(rows.Rotate(b.GetRow(row))));
    product.SetRow(3, FirstThree(rows.Transform(b.GetRow(3))));
    return out = product;
}
