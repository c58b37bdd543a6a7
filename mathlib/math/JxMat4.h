#pragma once

#include "mathlib/math/JxVector.h"

struct JxQuat;

/// Rows 0 to 2 are the axes of the frame, row 3 its position. Points are row vectors on the left of the
/// matrix: in the row-major product A·B, A acts first. A new matrix is the identity.
struct JxMat4
{
    float m[4][4] = {{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}};

    constexpr float* operator[](int row) { return m[row]; }
    constexpr const float* operator[](int row) const { return m[row]; }

    /// The first three components of a row.
    constexpr JxVec3 GetRow(int row) const { return {m[row][0], m[row][1], m[row][2]}; }
    /// Leaves the fourth component as it is.
    constexpr void SetRow(int row, const JxVec3& value)
    {
        m[row][0] = value.x;
        m[row][1] = value.y;
        m[row][2] = value.z;
    }

    /// Scale first, then the rotation, then the position.
    static JxMat4 Compose(const JxVec3& position, const JxVec3& scale, const JxQuat& rotation);

    /// As Compose, but the scale acts along the axes of scaleOrientation.
    static JxMat4 ComposeWithScaleAxis(const JxVec3& position, const JxVec3& scale, const JxQuat& rotation,
                                       const JxQuat& scaleOrientation);

    /// Perspective. The view angle (radians) spans the width of the view; aspect is width / height.
    static JxMat4 MakeProjection(float viewAngle, float aspect, float nearClip, float farClip);

    /// Perspective through a rectangle on the near plane, which need not be centred.
    static JxMat4 MakeProjectionFromRect(float left, float right, float top, float bottom, float nearClip,
                                         float farClip);

    /// Parallel projection. The view's width spans 2 / zoom units; aspect is width / height.
    static JxMat4 MakeOrthoProjection(float zoom, float aspect, float nearClip, float farClip);

    friend constexpr bool operator==(const JxMat4&, const JxMat4&) = default;
};

inline constexpr JxMat4 JxIdentityMatrix{};

constexpr void JxSetIdentityMatrix(JxMat4& out)
{
    out = JxIdentityMatrix;
}

// In all functions below the output may be the input, and those with a matrix output answer it.

/// Inverse of any regular matrix. Not finite for a singular one.
JxMat4& JxInvertMatrix(JxMat4& out, const JxMat4& matrix);

/// Inverse of an affine matrix. False, with the output left as it was, when the matrix is singular.
bool JxInvertAffineMatrix(JxMat4& out, const JxMat4& matrix);

JxMat4& JxTransposeMatrix(JxMat4& out, const JxMat4& matrix);

float JxMatrixDeterminant3x3(const JxMat4& matrix);

/// Whether it mirrors, as a negative scale does: faces are inside out then.
inline bool JxMatrixMirrors(const JxMat4& matrix)
{
    return JxMatrixDeterminant3x3(matrix) < 0.0f;
}

/// Turns all three axes round: makes a rotation of a matrix that mirrors, and the other way round.
void JxTurnMatrixAxes(JxMat4& matrix);

/// Rotation by an angle in radians. The axis may have any length.
JxMat4& JxMatrixFromAxisAngle(JxMat4& out, const JxVec3& axis, float angle);

/// Rotation about X, then Y, then Z, in radians. It turns the other way than JxMatrixFromAxisAngle.
JxMat4& JxMatrixFromEulerAngles(JxMat4& out, float x, float y, float z);

/// The angles that JxMatrixFromEulerAngles takes. Scale in the rows is ignored. With Y at 90 degrees Z is 0.
void JxMatrixToEulerAngles(const JxMat4& matrix, float& x, float& y, float& z);

/// The point at the given depth that the projection shows at a point of the screen. The screen's width spans
/// -1..1, and y is counted in the same unit.
JxVec3& JxUnprojectAtDepth(const JxMat4& projection, const JxVec2& screen, float depth, JxVec3& out);
