#pragma once

#include "mathlib/math/JxMat4.h"
#include "mathlib/math/JxStrided.h"

// Outputs may be inputs. A count of 0 or less does nothing. Only the components of an element are written:
// what stands between two elements stays.

/// The point times the matrix, position row included.
JxVec3& JxTransformPoint(JxVec3& out, const JxMat4& matrix, const JxVec3& point);
/// Both arrays have the same stride, in bytes.
void JxTransformPointArray(JxVec3* out, const JxMat4& matrix, const JxVec3* points, int count,
                           std::uint32_t stride);
void JxTransformStridedPoints(const JxStridedData& out, const JxConstStridedData& points,
                              const JxMat4& matrix, int count);

JxVec4& JxTransformVec4(JxVec4& out, const JxMat4& matrix, const JxVec4& vector);

/// The point with w = 1 times the whole matrix, as needed for clip space.
JxVec4& JxTransformPointToVec4(JxVec4& out, const JxMat4& matrix, const JxVec3& point);
/// From JxVec3 to JxVec4.
void JxTransformStridedPointsToVec4(const JxStridedData& out, const JxConstStridedData& points,
                                    const JxMat4& matrix, int count);

/// The vector times the axes of the matrix, without its position.
JxVec3& JxRotateVector(JxVec3& out, const JxMat4& matrix, const JxVec3& vector);
void JxRotateStridedVectors(const JxStridedData& out, const JxConstStridedData& vectors, const JxMat4& matrix,
                            int count);

/// b · a: a point times the output goes through b first, then through a.
JxMat4& JxMultiplyMatrices(JxMat4& out, const JxMat4& a, const JxMat4& b);
/// The same for affine matrices; the fourth column is exactly (0, 0, 0, 1).
JxMat4& JxMultiplyAffineMatrices(JxMat4& out, const JxMat4& a, const JxMat4& b);
