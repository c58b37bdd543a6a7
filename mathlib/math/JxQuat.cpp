/*
 * Converts rotations between quaternions, axis and angle, and matrices, and multiplies and
 * interpolates them. The public functions share private helpers that return new values, which is
 * why an output may also be an input. Matrices are meant for row vectors, v · M, so the product a
 * · b turns by a first.
 */
#include "mathlib/math/JxQuat.h"

#include "mathlib/math/JxScalar.h"

#include <cmath>

namespace {

JxQuat Multiply(const JxQuat& a, const JxQuat& b)
{
    return {a.w * b.x + b.w * a.x + (a.y * b.z - a.z * b.y), a.w * b.y + b.w * a.y + (a.z * b.x - a.x * b.z),
            a.w * b.z + b.w * a.z + (a.x * b.y - a.y * b.x), a.w * b.w - (a.x * b.x + a.y * b.y + a.z * b.z)};
}

JxQuat Conjugate(const JxQuat& q)
{
    return {-q.x, -q.y, -q.z, q.w};
}

/// A unit vector at right angles to both. When they don't span a plane, one of the many that fit.
JxVec3 UnitNormal(const JxVec3& a, const JxVec3& b)
{
    const JxVec3 normal = JxNormalizeVec3(JxCrossVec3(a, b));
    if (normal != JxZeroVec3)
        return normal;
    const JxVec3 only = JxNormalizeVec3(a != JxZeroVec3 ? a : b);
    if (only == JxZeroVec3)
        return JxAxisX;
    // An axis nearly parallel to the vector would give a tiny, imprecise cross product, so Y
    // replaces Z once |z| reaches 0.9. For (1, 0, 0) the result is (0, 1, 0).
    return JxNormalizeVec3(JxCrossVec3(JxAbs(only.z) < 0.9f ? JxAxisZ : JxAxisY, only));
}

/// Takes the scale out of rows 0 and 1 and makes row 2 their cross product.
void MakeRowsOrthonormal(JxMat4& matrix)
{
    // Rows 0 and 1 are only rescaled, so they must already be perpendicular. x is completed first
    // because y may be derived from it: a zero matrix gets X, then Y, and ends as the identity
    // rotation.
    JxVec3 x = JxNormalizeVec3(matrix.GetRow(0));
    JxVec3 y = JxNormalizeVec3(matrix.GetRow(1));
    // A matrix scaled to 0 along an axis lacks its row; the frame is completed around the others.
    if (x == JxZeroVec3)
        x = UnitNormal(y, matrix.GetRow(2));
    if (y == JxZeroVec3)
        y = UnitNormal(matrix.GetRow(2), x);
    matrix.SetRow(0, x);
    matrix.SetRow(1, y);
    matrix.SetRow(2, JxCrossVec3(x, y));
}

/// The rotation of a matrix with orthonormal rows.
JxQuat RotationOf(const JxMat4& m)
{
    const float trace = m[0][0] + m[1][1] + m[2][2];
    // For unit quaternions the trace is 4w² - 1, so w is at least 0.5 here and r is 2w. The
    // identity has trace 3, hence r = 2 and w = 1.
    if (trace >= 0.0f) {
        const float r = std::sqrt(trace + 1.0f);
        const float f = 0.5f / r;
        return {(m[2][1] - m[1][2]) * f, (m[0][2] - m[2][0]) * f, (m[1][0] - m[0][1]) * f, r * 0.5f};
    }
    // Near a half-turn w is too small to divide by: start from the largest component of the axis.
    int i = m[0][0] < m[1][1] ? 1 : 0;
    if (m[2][2] > m[i][i])
        i = 2;
    // The cyclic order of i, j and k gives w its sign. A half-turn about Z, with diagonal (-1, -1,
    // 1), takes i = 2, r = 2, z = 1 and w = 0.
    const int j = (i + 1) % 3;
    const int k = (j + 1) % 3;
    const float r = std::sqrt(m[i][i] - (m[k][k] + m[j][j]) + 1.0f);
    const float f = 0.5f / r;
    JxVec3 axis;
    axis[i] = r * 0.5f;
    axis[j] = (m[j][i] + m[i][j]) * f;
    axis[k] = (m[k][i] + m[i][k]) * f;
    return {axis.x, axis.y, axis.z, (m[k][j] - m[j][k]) * f};
}

} // namespace

JxQuat JxQuat::FromAxisAngle(const JxVec3& axis, float angle)
{
    const JxVec3 v = axis * std::sin(angle * 0.5f);
    return {v.x, v.y, v.z, std::cos(angle * 0.5f)};
}

JxQuat JxQuat::FromMatrix(const JxMat4& matrix, bool rowsOrthonormal)
{
    JxMat4 copy = matrix;
    return FromMatrix(copy, rowsOrthonormal, false);
}

JxQuat JxQuat::FromMatrix(JxMat4& matrix, bool rowsOrthonormal, bool restore)
{
    // The matrix isn't touched on this path, so restore has no effect.
    if (rowsOrthonormal)
        return RotationOf(matrix);
    const JxMat4 original = matrix;
    MakeRowsOrthonormal(matrix);
    const JxQuat rotation = RotationOf(matrix);
    if (restore)
        matrix = original;
    return rotation;
}

void JxQuat::MultiplyBy(const JxQuat& next)
{
    *this = Multiply(*this, next);
}

void JxQuat::Normalize()
{
    const float length = std::sqrt(x * x + y * y + z * z + w * w);
    if (length == 0.0f) {
        *this = {};
        return;
    }
    const float inverse = 1.0f / length;
    *this = {x * inverse, y * inverse, z * inverse, w * inverse};
}

JxMat4& JxQuat::ToMatrix(JxMat4& out) const
{
    const float squaredLength = x * x + y * y + z * z + w * w;
    // Dividing by the squared length cancels the quaternion's scale. For (0, 0, 1, 1) s is 1 and
    // row 0 becomes (0, -1, 0).
    const float s = squaredLength != 0.0f ? 2.0f / squaredLength : 0.0f;
    return out = {{{1.0f - s * (y * y + z * z), s * (x * y - w * z), s * (x * z + w * y), 0.0f},
                   {s * (x * y + w * z), 1.0f - s * (x * x + z * z), s * (y * z - w * x), 0.0f},
                   {s * (x * z - w * y), s * (y * z + w * x), 1.0f - s * (x * x + y * y), 0.0f},
                   {0.0f, 0.0f, 0.0f, 1.0f}}};
}

JxQuat& JxQuatMultiply(JxQuat& out, const JxQuat& a, const JxQuat& b)
{
    return out = Multiply(a, b);
}

JxQuat& JxQuatConjugateMultiply(JxQuat& out, const JxQuat& a, const JxQuat& b)
{
    return out = Multiply(Conjugate(b), a);
}

JxQuat& JxQuatConjugate(JxQuat& out, const JxQuat& q)
{
    return out = Conjugate(q);
}

JxQuat& JxQuatFromOrthonormalMatrix(JxQuat& out, const JxMat4& matrix)
{
    return out = RotationOf(matrix);
}

JxQuat& JxQuatLn(JxQuat& out, const JxQuat& q)
{
    const float length = JxLengthVec3({q.x, q.y, q.z});
    // atan2 gives half the angle, in 0 to pi, and stays precise near the identity, where acos of w
    // would not. A zero vector part has no axis and gives zero.
    const float factor = length > 0.0f ? std::atan2(length, q.w) / length : 0.0f;
    return out = {factor * q.x, factor * q.y, factor * q.z, 0.0f};
}

JxQuat& JxQuatExp(JxQuat& out, const JxQuat& q)
{
    const float angle = JxLengthVec3({q.x, q.y, q.z});
    const float factor = angle > JxEpsilon ? std::sin(angle) / angle : 1.0f;
    return out = {factor * q.x, factor * q.y, factor * q.z, std::cos(angle)};
}

JxQuat& JxQuatLnDif(JxQuat& out, const JxQuat& p, const JxQuat& q)
{
    return JxQuatLn(out, Multiply(Conjugate(p), q));
}

JxQuat& JxQuatSlerp(JxQuat& out, float t, const JxQuat& a, const JxQuat& b)
{
    const float dot = a.x * b.x + a.y * b.y + a.z * b.z + a.w * b.w;
    const float cosine = JxAbs(dot);
    float weightA = 1.0f - t;
    float weightB = t;
    // Below about 0.14 radians the sine is too small to divide by well, so the linear weights
    // stay. This also keeps a cosine rounded above 1 away from acos. With dot = -0.5 and t = 0.5
    // both weights are 0.5 / 0.866 = 0.577, and b's is then negated.
    if (1.0f - cosine > 0.01f) {
        const float angle = std::acos(cosine);
        const float sine = std::sin(angle);
        weightA = std::sin((1.0f - t) * angle) / sine;
        weightB = std::sin(t * angle) / sine;
    }
    // q and -q are the same rotation: the one nearer to a gives the shorter way.
    if (dot < 0.0f)
        weightB = -weightB;
    return out = {weightA * a.x + weightB * b.x, weightA * a.y + weightB * b.y, weightA * a.z + weightB * b.z,
                  weightA * a.w + weightB * b.w};
}

JxQuat& JxQuatSquad(JxQuat& out, float t, const JxQuat& q1, const JxQuat& s1, const JxQuat& s2,
                    const JxQuat& q2)
{
    JxQuat keys;
    JxQuat controls;
    JxQuatSlerp(keys, t, q1, q2);
    JxQuatSlerp(controls, t, s1, s2);
    // The blend towards the controls is 0 at both ends and 0.5 at t = 0.5, so the path starts at
    // q1 and ends at the rotation of q2.
    return JxQuatSlerp(out, 2.0f * t * (1.0f - t), keys, controls);
}
