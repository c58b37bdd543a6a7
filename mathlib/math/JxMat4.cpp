/*
 * Builds, inverts and takes apart 4 by 4 matrices that act on row vectors, with the position in
 * the last row. The projections map nearClip to depth 0 and farClip to depth 1; the perspective
 * ones put the view's z into w for the later division. The general inverse handles projections as
 * well, while the affine one assumes a last column of 0, 0, 0, 1 and reports a failure. The
 * inversions work in double and round to float at the end.
 */
#include "mathlib/math/JxMat4.h"

#include "mathlib/math/JxQuat.h"
#include "mathlib/math/JxTransform.h"

#include <cmath>
#include <initializer_list>

JxMat4 JxMat4::Compose(const JxVec3& position, const JxVec3& scale, const JxQuat& rotation)
{
    JxMat4 result;
    rotation.ToMatrix(result);
    // Scaling the rows of the rotation applies the scale along the object's own axes, before it is
    // turned.
    for (int row = 0; row < 3; ++row)
        result.SetRow(row, result.GetRow(row) * scale[row]);
    result.SetRow(3, position);
    return result;
}

JxMat4 JxMat4::ComposeWithScaleAxis(const JxVec3& position, const JxVec3& scale, const JxQuat& rotation,
                                    const JxQuat& scaleOrientation)
{
    JxMat4 axes;
    scaleOrientation.ToMatrix(axes);
    JxMat4 stretch;
    for (int i = 0; i < 3; ++i) {
        for (int j = 0; j < 3; ++j) {
            // Axes times scale times transposed axes: a stretch along the columns of axes, without
            // a turn. With three equal scales and a pure rotation, the axes cancel out and a
            // uniform scale is left.
            stretch[i][j] = axes[i][0] * scale.x * axes[j][0] + axes[i][1] * scale.y * axes[j][1] +
                            axes[i][2] * scale.z * axes[j][2];
        }
    }
    JxMat4 result;
    rotation.ToMatrix(result);
    JxMultiplyAffineMatrices(result, result, stretch);
    // Set last, so that neither the scale nor the rotation affects the position.
    result.SetRow(3, position);
    return result;
}

JxMat4 JxMat4::MakeProjection(float viewAngle, float aspect, float nearClip, float farClip)
{
    // The cotangent of half the horizontal angle, in radians: 90 degrees give 1. The vertical
    // scale is this times aspect, so aspect is width over height.
    const float zoom = std::cos(viewAngle * 0.5f) / std::sin(viewAngle * 0.5f);
    // With clips 1 and 3 this is 1.5: z = 1 gives 1.5 - 1.5 = 0, and z = 3 gives (4.5 - 1.5) / 3 =
    // 1. The two clips must differ.
    const float depth = farClip / (farClip - nearClip);
    return {{{zoom, 0, 0, 0}, {0, zoom * aspect, 0, 0}, {0, 0, depth, 1}, {0, 0, -nearClip * depth, 0}}};
}

JxMat4 JxMat4::MakeProjectionFromRect(float left, float right, float top, float bottom, float nearClip,
                                      float farClip)
{
    const float width = right - left;
    const float height = top - bottom;
    const float depth = farClip / (farClip - nearClip);
    // The rectangle lies on the near plane; the third row shifts an off-centre one to the middle.
    // From left -1 to right 3 at near 1, x = 3 gives 6/4 - 2/4 = 1 and x = -1 gives -1.
    return {{{2.0f * nearClip / width, 0, 0, 0},
             {0, 2.0f * nearClip / height, 0, 0},
             {-(right + left) / width, -(top + bottom) / height, depth, 1},
             {0, 0, -nearClip * depth, 0}}};
}

JxMat4 JxMat4::MakeOrthoProjection(float zoom, float aspect, float nearClip, float farClip)
{
    const float depth = 1.0f / (farClip - nearClip);
    // w stays 1, so size does not depend on depth, and x = 1 / zoom lands on the edge of the view.
    return {{{zoom, 0, 0, 0}, {0, zoom * aspect, 0, 0}, {0, 0, depth, 0}, {0, 0, -nearClip * depth, 1}}};
}

JxMat4& JxInvertMatrix(JxMat4& out, const JxMat4& matrix)
{
    // Cramer's rule. The 2 by 2 determinants of the upper and of the lower two rows serve all cofactors.
    double a[4][4];
    // Working from a copy allows out to be the same matrix.
    for (int row = 0; row < 4; ++row) {
        for (int column = 0; column < 4; ++column)
            a[row][column] = matrix[row][column];
    }
    const auto pair = [&a](int row, int i, int j) {
        return a[row][i] * a[row + 1][j] - a[row][j] * a[row + 1][i];
    };
    const double u01 = pair(0, 0, 1), u02 = pair(0, 0, 2), u03 = pair(0, 0, 3);
    const double u12 = pair(0, 1, 2), u13 = pair(0, 1, 3), u23 = pair(0, 2, 3);
    const double l01 = pair(2, 0, 1), l02 = pair(2, 0, 2), l03 = pair(2, 0, 3);
    const double l12 = pair(2, 1, 2), l13 = pair(2, 1, 3), l23 = pair(2, 2, 3);

    const double adjugate[4][4] = {
        {a[1][1] * l23 - a[1][2] * l13 + a[1][3] * l12, -a[0][1] * l23 + a[0][2] * l13 - a[0][3] * l12,
         a[3][1] * u23 - a[3][2] * u13 + a[3][3] * u12, -a[2][1] * u23 + a[2][2] * u13 - a[2][3] * u12},
        {-a[1][0] * l23 + a[1][2] * l03 - a[1][3] * l02, a[0][0] * l23 - a[0][2] * l03 + a[0][3] * l02,
         -a[3][0] * u23 + a[3][2] * u03 - a[3][3] * u02, a[2][0] * u23 - a[2][2] * u03 + a[2][3] * u02},
        {a[1][0] * l13 - a[1][1] * l03 + a[1][3] * l01, -a[0][0] * l13 + a[0][1] * l03 - a[0][3] * l01,
         a[3][0] * u13 - a[3][1] * u03 + a[3][3] * u01, -a[2][0] * u13 + a[2][1] * u03 - a[2][3] * u01},
        {-a[1][0] * l12 + a[1][1] * l02 - a[1][2] * l01, a[0][0] * l12 - a[0][1] * l02 + a[0][2] * l01,
         -a[3][0] * u12 + a[3][1] * u02 - a[3][2] * u01, a[2][0] * u12 - a[2][1] * u02 + a[2][2] * u01},
    };
    // The first row times the first column of the adjugate. The matrix must be invertible, as
    // every entry is divided by this.
    const double determinant = a[0][0] * adjugate[0][0] + a[0][1] * adjugate[1][0] +
                               a[0][2] * adjugate[2][0] + a[0][3] * adjugate[3][0];
    for (int row = 0; row < 4; ++row) {
        for (int column = 0; column < 4; ++column)
            out[row][column] = static_cast<float>(adjugate[row][column] / determinant);
    }
    return out;
}

bool JxInvertAffineMatrix(JxMat4& out, const JxMat4& matrix)
{
    const double m00 = matrix[0][0], m01 = matrix[0][1], m02 = matrix[0][2];
    const double m10 = matrix[1][0], m11 = matrix[1][1], m12 = matrix[1][2];
    const double m20 = matrix[2][0], m21 = matrix[2][1], m22 = matrix[2][2];

    // The six products are summed with and without their signs. Comparing the two sums judges
    // cancellation independently of scale: a uniform scale of 1e-4 has a determinant of just
    // 1e-12, yet the ratio is 1 and it is inverted. On failure, out is left untouched.
    double determinant = 0.0;
    double magnitude = 0.0;
    for (const double product : {m00 * m11 * m22, m01 * m12 * m20, m02 * m10 * m21, -m20 * m11 * m02,
                                 -m21 * m12 * m00, -m22 * m10 * m01}) {
        determinant += product;
        magnitude += std::abs(product);
    }
    // What is left of products that cancel out is rounding noise.
    if (determinant == 0.0 || !(std::abs(determinant) >= 1e-15 * magnitude))
        return false;

    const double inverse[3][3] = {
        {(m11 * m22 - m12 * m21) / determinant, (m02 * m21 - m01 * m22) / determinant,
         (m01 * m12 - m02 * m11) / determinant},
        {(m12 * m20 - m10 * m22) / determinant, (m00 * m22 - m02 * m20) / determinant,
         (m02 * m10 - m00 * m12) / determinant},
        {(m10 * m21 - m11 * m20) / determinant, (m01 * m20 - m00 * m21) / determinant,
         (m00 * m11 - m01 * m10) / determinant},
    };
    // Read before out is overwritten, since both may be the same matrix.
    const double x = matrix[3][0], y = matrix[3][1], z = matrix[3][2];
    out = JxIdentityMatrix;
    for (int column = 0; column < 3; ++column) {
        for (int row = 0; row < 3; ++row)
            out[row][column] = static_cast<float>(inverse[row][column]);
        // The inverse position is the negated old one, taken through the inverted 3 by 3 part:
        // scale 2 at x = 4 becomes scale 0.5 at x = -2.
        out[3][column] =
            static_cast<float>(-(x * inverse[0][column] + y * inverse[1][column] + z * inverse[2][column]));
    }
    return true;
}

JxMat4& JxTransposeMatrix(JxMat4& out, const JxMat4& matrix)
{
    // Without the copy, transposing in place would read entries that are already overwritten.
    const JxMat4 source = matrix;
    for (int row = 0; row < 4; ++row) {
        for (int column = 0; column < 4; ++column)
            out[row][column] = source[column][row];
    }
    return out;
}

float JxMatrixDeterminant3x3(const JxMat4& matrix)
{
    // The signed volume spanned by the first three rows: scales of 2, 3 and 4 give 24, and a
    // mirrored matrix gives a negative value. The position plays no part.
    return JxDotVec3(matrix.GetRow(0), JxCrossVec3(matrix.GetRow(1), matrix.GetRow(2)));
}

void JxTurnMatrixAxes(JxMat4& matrix)
{
    // Turning three axes around flips the sign of the 3 by 3 determinant, so handedness changes.
    // The position stays.
    for (int row = 0; row < 3; ++row)
        matrix.SetRow(row, -matrix.GetRow(row));
}

JxMat4& JxMatrixFromAxisAngle(JxMat4& out, const JxVec3& axis, float angle)
{
    const auto [x, y, z] = JxNormalizeVec3(axis);
    if (x == 0.0f && y == 0.0f && z == 0.0f)
        return out = JxIdentityMatrix;
    const float c = std::cos(angle);
    const float s = std::sin(angle);
    const float t = 1.0f - c;
    // For row vectors, 90 degrees about z take x to -y; the same z angle in
    // JxMatrixFromEulerAngles takes x to +y.
    return out = {{{x * x + c * (1.0f - x * x), t * x * y - s * z, t * x * z + s * y, 0.0f},
                   {t * x * y + s * z, y * y + c * (1.0f - y * y), t * y * z - s * x, 0.0f},
                   {t * x * z - s * y, t * y * z + s * x, z * z + c * (1.0f - z * z), 0.0f},
                   {0.0f, 0.0f, 0.0f, 1.0f}}};
}

JxMat4& JxMatrixFromEulerAngles(JxMat4& out, float x, float y, float z)
{
    struct Turn
    {
        explicit Turn(float angle)
        {
            // Tiny angles keep the exact cosine 1 and sine 0, so that no angle at all gives a
            // clean identity.
            if (std::abs(angle) > 1e-8f) {
                cosine = std::cos(angle);
                sine = std::sin(angle);
            }
        }
        float cosine = 1.0f;
        float sine = 0.0f;
    };
    const auto [cx, sx] = Turn(x);
    const auto [cy, sy] = Turn(y);
    const auto [cz, sz] = Turn(z);
    // A row vector is turned about X first, then Y, then Z. JxMatrixToEulerAngles reads its angles
    // from these entries.
    return out = {{{cy * cz, cy * sz, -sy, 0.0f},
                   {sx * sy * cz - cx * sz, sx * sy * sz + cx * cz, sx * cy, 0.0f},
                   {cx * sy * cz + sx * sz, cx * sy * sz - sx * cz, cx * cy, 0.0f},
                   {0.0f, 0.0f, 0.0f, 1.0f}}};
}

void JxMatrixToEulerAngles(const JxMat4& matrix, float& x, float& y, float& z)
{
    // Normalizing the rows takes out a positive scale, which would otherwise distort the angles.
    const JxVec3 a = JxNormalizeVec3(matrix.GetRow(0));
    const JxVec3 b = JxNormalizeVec3(matrix.GetRow(1));
    const JxVec3 c = JxNormalizeVec3(matrix.GetRow(2));
    // This is |cos y|, never negative, so y comes out between -90 and 90 degrees.
    const float h = std::sqrt(a.x * a.x + a.y * a.y);
    y = std::atan2(-a.z, h);
    if (h > 0x1p-19f) {
        x = std::atan2(b.z, c.z);
        z = std::atan2(a.y, a.x);
    } else {
        // X and Z turn about the same axis: X takes it all.
        x = std::atan2(-c.y, b.y);
        z = 0.0f;
    }
}

JxVec3& JxUnprojectAtDepth(const JxMat4& projection, const JxVec2& screen, float depth, JxVec3& out)
{
    const JxMat4& p = projection;
    const float x =
        (depth * (p[2][1] * p[1][0] - p[2][0] * p[1][1]) + depth * (screen.y * p[1][0] - screen.x * p[1][1]) +
         (p[3][1] * p[1][0] - p[3][0] * p[1][1])) /
        (p[0][1] * p[1][0] - p[0][0] * p[1][1]);
    // y is in units of half the width, hence the division by the horizontal scale.
    const float y = (depth * (screen.y - p[2][1]) - p[0][1] * x - p[3][1]) / p[0][0];
    // The depth is the view's z and is passed through. For a centred projection with a horizontal
    // scale of 2, screen.x = 0.5 at depth 4 gives x = 0.5 · 4 / 2 = 1.
    return out = {x, y, depth};
}
