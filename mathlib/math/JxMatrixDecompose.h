#pragma once

#include "mathlib/math/JxMat4.h"
#include "mathlib/math/JxQuat.h"

// Splits affine matrices into position, rotation and scale. The exact way is the polar decomposition of
// Shoemake and Duff (Graphics Gems IV).

/// Exact also for matrices with shear. Each output may be null.
///
/// The matrix's axes are sign · rotation · stretch, where stretch scales along the axes of scaleOrientation.
/// To put them together again, pass JxMat4::ComposeWithScaleAxis the product rotation · scaleOrientation as
/// its scale orientation. The answer is the sign: -1 for a matrix that mirrors, else 1.
float JxDecomposeMatrix(const JxMat4& matrix, JxQuat* rotation, JxVec3* position, JxVec3* scale,
                        JxQuat* scaleOrientation);

/// Quick, for matrices whose axes are at right angles. A matrix that mirrors gets a negative scale.z.
void JxDecomposeMatrixByRows(const JxMat4& matrix, JxQuat& rotation, JxVec3& position, JxVec3& scale);

/// Splits the 3 by 3 part into an orthogonal matrix and a symmetric stretch: matrix = orthogonal · stretch.
/// The answer is negative when the orthogonal matrix mirrors.
float JxPolarDecompose(const JxMat4& matrix, JxMat4& orthogonal, JxMat4& stretch);

/// Splits a symmetric stretch into scale factors and the axes they act along; answers the scale.
JxVec3& JxSpectralDecompose(JxVec3& scale, const JxMat4& stretch, JxMat4& axes);

/// The rotation that brings a scale orientation nearest to the identity without changing the stretch. The
/// scale factors are reordered to fit.
JxQuat& JxCanonicalizeScaleAxes(JxQuat& out, const JxQuat& scaleOrientation, JxVec3& scale);
