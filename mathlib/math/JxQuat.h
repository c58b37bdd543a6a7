#pragma once

#include "mathlib/math/JxMat4.h"

/// Rotation: (axis · sin(angle / 2), cos(angle / 2)). A new one is the identity.
struct JxQuat
{
    float x = 0.0f;
    float y = 0.0f;
    float z = 0.0f;
    float w = 1.0f;

    /// The axis must have unit length; the angle is in radians.
    static JxQuat FromAxisAngle(const JxVec3& axis, float angle);

    /// The rotation in the matrix. Rows that carry scale need rowsOrthonormal false.
    static JxQuat FromMatrix(const JxMat4& matrix, bool rowsOrthonormal = false);

    /// The same; unless told to restore it, the matrix keeps the orthonormal rows that were made of its own.
    static JxQuat FromMatrix(JxMat4& matrix, bool rowsOrthonormal, bool restore);

    /// Adds a rotation that follows this one.
    void MultiplyBy(const JxQuat& next);

    /// Scales to unit length; the zero quaternion becomes the identity.
    void Normalize();

    /// A pure rotation whatever the quaternion's length; the identity for the zero quaternion.
    JxMat4& ToMatrix(JxMat4& out) const;

    friend constexpr bool operator==(const JxQuat&, const JxQuat&) = default;
};

// Outputs may be inputs; each function answers its output.

/// a · b: turns by a first, then by b.
JxQuat& JxQuatMultiply(JxQuat& out, const JxQuat& a, const JxQuat& b);

/// conjugate(b) · a.
JxQuat& JxQuatConjugateMultiply(JxQuat& out, const JxQuat& a, const JxQuat& b);

JxQuat& JxQuatConjugate(JxQuat& out, const JxQuat& q);

/// For a matrix whose rows are orthonormal.
JxQuat& JxQuatFromOrthonormalMatrix(JxQuat& out, const JxMat4& matrix);

/// Logarithm of a unit quaternion: half the angle times the axis, with w = 0.
JxQuat& JxQuatLn(JxQuat& out, const JxQuat& q);

/// The inverse of JxQuatLn; w is not read.
JxQuat& JxQuatExp(JxQuat& out, const JxQuat& q);

/// Logarithm of the rotation that leads from p to q.
JxQuat& JxQuatLnDif(JxQuat& out, const JxQuat& p, const JxQuat& q);

/// From a (t = 0) to b (t = 1) the short way round. Close quaternions are blended linearly: normalise the
/// result where unit length matters.
JxQuat& JxQuatSlerp(JxQuat& out, float t, const JxQuat& a, const JxQuat& b);

/// Smooth path from q1 to q2; s1 and s2 are the control quaternions next to them.
JxQuat& JxQuatSquad(JxQuat& out, float t, const JxQuat& q1, const JxQuat& s1, const JxQuat& s2,
                    const JxQuat& q2);
