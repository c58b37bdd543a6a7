/*
 * Splits the 3 by 3 part of a matrix into a rotation and scale factors along axes of any
 * orientation, with a quicker way for rows at right angles. JxDecomposeMatrix runs three steps in
 * a fixed order: JxPolarDecompose separates an orthogonal matrix from a symmetric stretch,
 * JxSpectralDecompose finds the factors and axes of that stretch, and JxCanonicalizeScaleAxes
 * picks one of the equivalent sets of axes. The last step also reorders the factors, so factors
 * and axes match only after it. The iterations work in double on local copies and round to float
 * when they store their results.
 */
#include "mathlib/math/JxMatrixDecompose.h"

#include "mathlib/math/JxScalar.h"

#include <array>
#include <cmath>

// K. Shoemake, T. Duff: "Matrix animation and polar decomposition" (Graphics Interface 1992), with the choice
// of scale axes from "Polar matrix decomposition" (Graphics Gems IV).

namespace {

// Relative to the matrix, so it suits any size: a step that changes the matrix by at most a
// millionth of its norm is the last.
constexpr double ConvergenceTolerance = 1e-6;
// Ends the sweeps even when the shared elements never reach exactly 0, as with input that is not a
// number.
constexpr int MaxJacobiSweeps = 20;
constexpr float SqrtHalf = 0.70710677f;

using Vector3 = std::array<double, 3>;
using Matrix3 = std::array<Vector3, 3>;

constexpr Matrix3 Identity3{{{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}};

double Dot(const Vector3& a, const Vector3& b)
{
    return a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
}

Vector3 Cross(const Vector3& a, const Vector3& b)
{
    return {a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]};
}

Vector3 Column(const Matrix3& m, int column)
{
    return {m[0][column], m[1][column], m[2][column]};
}

Matrix3 Transposed(const Matrix3& m)
{
    return {Column(m, 0), Column(m, 1), Column(m, 2)};
}

Matrix3 Load(const JxMat4& matrix)
{
    Matrix3 result;
    for (int row = 0; row < 3; ++row)
        result[row] = {matrix[row][0], matrix[row][1], matrix[row][2]};
    return result;
}

void Store(JxMat4& out, const Matrix3& matrix)
{
    // Resets the fourth row and column too, so that no position gets into a result.
    out = JxIdentityMatrix;
    for (int row = 0; row < 3; ++row) {
        for (int column = 0; column < 3; ++column)
            out[row][column] = static_cast<float>(matrix[row][column]);
    }
}

/// Largest row sum of magnitudes.
double RowNorm(const Matrix3& m)
{
    double norm = 0.0;
    for (const Vector3& row : m)
        norm = JxMax(norm, std::abs(row[0]) + std::abs(row[1]) + std::abs(row[2]));
    return norm;
}

double ColumnNorm(const Matrix3& m)
{
    return RowNorm(Transposed(m));
}

// The cofactors are the determinant times the transposed inverse. Unlike the inverse they exist
// for a singular matrix, so MakeOrthogonal can form them before it knows whether it may divide.
Matrix3 Cofactors(const Matrix3& m)
{
    return {Cross(m[1], m[2]), Cross(m[2], m[0]), Cross(m[0], m[1])};
}

/// The column with the element of largest magnitude; -1 when all are 0.
int LargestColumn(const Matrix3& m)
{
    int result = -1;
    double largest = 0.0;
    for (const Vector3& row : m) {
        for (int column = 0; column < 3; ++column) {
            if (std::abs(row[column]) > largest) {
                largest = std::abs(row[column]);
                result = column;
            }
        }
    }
    return result;
}

/// Normal of the mirror that turns the vector into the z direction, with a length of sqrt(2).
Vector3 Reflector(const Vector3& v)
{
    Vector3 u = v;
    const double length = std::sqrt(Dot(v, v));
    // Adding with the sign of z avoids cancellation: for (0, 0, 1) the other sign would leave a
    // null normal. (3, 0, 4) gives (3, 0, 9) before scaling and is mirrored to (0, 0, -5), so the
    // image may point down z. The vector itself must not be null.
    u[2] += v[2] < 0.0 ? -length : length;
    const double scale = std::sqrt(2.0 / Dot(u, u));
    return {u[0] * scale, u[1] * scale, u[2] * scale};
}

// The usual factor 2 / length² is 1 for a reflector of length sqrt(2). A second pass with the same
// reflector restores the rows.
void ReflectRows(Matrix3& m, const Vector3& reflector)
{
    for (Vector3& row : m) {
        const double along = Dot(reflector, row);
        for (int i = 0; i < 3; ++i)
            row[i] -= reflector[i] * along;
    }
}

void ReflectColumns(Matrix3& m, const Vector3& reflector)
{
    m = Transposed(m);
    ReflectRows(m, reflector);
    m = Transposed(m);
}

/// The rotation nearest to a matrix of rank 1 or 0. It leaves one axis free, so it never needs to mirror.
Matrix3 NearestRotationOfRank1(Matrix3 m)
{
    Matrix3 rotation = Identity3;
    const int column = LargestColumn(m);
    if (column < 0)
        return rotation;
    const Vector3 columnReflector = Reflector(Column(m, column));
    // The columns of a rank 1 matrix are multiples of one another, so this leaves only row 2, and
    // the reflection of the rows leaves only its last element.
    ReflectColumns(m, columnReflector);
    const Vector3 rowReflector = Reflector(m[2]);
    ReflectRows(m, rowReflector);
    // A half turn about X reverses z without mirroring.
    if (m[2][2] < 0.0)
        rotation[1][1] = rotation[2][2] = -1.0;
    // Reflections undo themselves, so the same two carry the answer back. Being two, they cancel
    // each other's mirroring.
    ReflectColumns(rotation, columnReflector);
    ReflectRows(rotation, rowReflector);
    return rotation;
}

/// The rotation nearest to a matrix that flattens space.
Matrix3 NearestRotationOfRank2(Matrix3 m, const Matrix3& cofactors)
{
    // The cofactor columns of a singular matrix are at right angles to all of its own columns.
    // Taking the one with the largest element keeps away from a null column; if there is none, the
    // rank is below 2.
    const int column = LargestColumn(cofactors);
    if (column < 0)
        return NearestRotationOfRank1(m);
    // Two reflections move all that is left of the matrix into its upper 2 by 2.
    const Vector3 columnReflector = Reflector(Column(cofactors, column));
    ReflectColumns(m, columnReflector);
    const Vector3 rowReflector = Reflector(Cross(m[0], m[1]));
    ReflectRows(m, rowReflector);

    const double w = m[0][0], x = m[0][1], y = m[1][0], z = m[1][1];
    // The sign of the 2 by 2 determinant decides which form fits. With x = y = 0, w = 2 and z = 1
    // give c = 3, s = 0 and thus the identity; w = 2 and z = -1 give c = -3, which becomes -1 and
    // yields the diagonal (1, -1, -1).
    const bool mirrors = w * z <= x * y;
    double c = mirrors ? z - w : z + w;
    double s = mirrors ? y + x : y - x;
    const double d = std::sqrt(c * c + s * s);
    c /= d;
    s /= d;
    Matrix3 rotation = mirrors ? Matrix3{{{-c, s, 0}, {s, c, 0}, {0, 0, -1}}}
                               // the free axis takes up the mirroring
                               : Matrix3{{{c, -s, 0}, {s, c, 0}, {0, 0, 1}}};
    ReflectColumns(rotation, columnReflector);
    ReflectRows(rotation, rowReflector);
    return rotation;
}

/// Newton's iteration towards the orthogonal matrix nearest to m; answers its last determinant.
double MakeOrthogonal(Matrix3& m)
{
    for (;;) {
        const Matrix3 cofactors = Cofactors(m);
        const double determinant = Dot(m[0], cofactors[0]);
        // The step below divides by the determinant. The replacement is a proper rotation, so an
        // answer of 0 counts as not mirroring.
        if (determinant == 0.0) {
            m = NearestRotationOfRank2(m, cofactors);
            return determinant;
        }
        // The scaling by gamma brings the matrix near to length 1 first, which saves most of the steps.
        const double ratio = ColumnNorm(cofactors) * RowNorm(cofactors) / (ColumnNorm(m) * RowNorm(m));
        // For twice the identity the cofactors are 4 and the determinant is 8 on the diagonal, so
        // ratio = 16 / 4 = 4 and gamma = sqrt(2 / 8) = 0.5. The new diagonal is 0.25 · 2 + 0.125 ·
        // 4 = 1: one step reaches the goal, and the next one only confirms it.
        const double gamma = std::sqrt(std::sqrt(ratio) / std::abs(determinant));
        const double own = 0.5 * gamma;
        const double inverse = 0.5 / (gamma * determinant);
        Matrix3 change;
        for (int row = 0; row < 3; ++row) {
            for (int column = 0; column < 3; ++column) {
                const double old = m[row][column];
                m[row][column] = own * old + inverse * cofactors[row][column];
                change[row][column] = old - m[row][column];
            }
        }
        // Negated so that a norm that is not a number ends the loop instead of repeating it for
        // ever.
        if (!(ColumnNorm(change) > ColumnNorm(m) * ConvergenceTolerance))
            return determinant;
    }
}

JxQuat Product(const JxQuat& a, const JxQuat& b)
{
    JxQuat product;
    return JxQuatMultiply(product, a, b);
}

JxQuat Conjugate(const JxQuat& q)
{
    JxQuat conjugate;
    return JxQuatConjugate(conjugate, q);
}

/// (x, y, z) becomes (z, x, y).
void CycleForward(JxVec3& v)
{
    v = {v.z, v.x, v.y};
}
void CycleBackward(JxVec3& v)
{
    v = {v.y, v.z, v.x};
}

/// For two equal factors, which leave the scale axes free to turn about the third.
JxQuat AlignAroundAxis(const JxQuat& scaleOrientation, JxVec3& scale, int distinctAxis)
{
    // Work with the third on Z.
    JxQuat toZ;
    if (distinctAxis == 0)
        toZ = {0.0f, SqrtHalf, 0.0f, SqrtHalf};
    else if (distinctAxis == 1)
        toZ = {SqrtHalf, 0.0f, 0.0f, SqrtHalf};
    // The factors follow the axes: (5, 2, 2) with distinct axis 0 becomes (2, 2, 5).
    if (distinctAxis != 2)
        JxSwap(scale[distinctAxis], scale.z);
    const JxQuat q = Conjugate(Product(scaleOrientation, toZ));

    // Half the components of the distinct axis's direction, in the order Z, X, Y. For a unit
    // quaternion their squares add up to 0.25, so the largest magnitude is at least 0.288.
    const double toAxes[3] = {static_cast<double>(q.z) * q.z + static_cast<double>(q.w) * q.w - 0.5,
                              static_cast<double>(q.x) * q.z - static_cast<double>(q.y) * q.w,
                              static_cast<double>(q.y) * q.z + static_cast<double>(q.x) * q.w};
    int nearest = 0;
    for (int i = 1; i < 3; ++i) {
        if (std::abs(toAxes[i]) >= std::abs(toAxes[nearest]))
            nearest = i;
    }
    static constexpr JxQuat Choices[3][2] = {{{0.0f, 0.0f, 0.0f, 1.0f}, {1.0f, 0.0f, 0.0f, 0.0f}},
                                             {{0.5f, 0.5f, 0.5f, 0.5f}, {0.5f, 0.5f, -0.5f, -0.5f}},
                                             {{0.5f, 0.5f, 0.5f, -0.5f}, {-0.5f, 0.5f, -0.5f, -0.5f}}};
    const JxQuat choice = Choices[nearest][toAxes[nearest] < 0.0 ? 1 : 0];
    // Moves the distinct factor from Z to the axis it lies nearest to: (2, 2, 5) becomes (5, 2, 2)
    // for X and (2, 5, 2) for Y.
    if (nearest == 1)
        CycleForward(scale);
    else if (nearest == 2)
        CycleBackward(scale);

    const JxQuat turned = Product(q, choice);
    // The length of the z and w parts of turned, so dividing by it gives a unit rotation about Z.
    // That is the free twist, which the next line takes out. It is well above 0 because of the
    // bound on toAxes.
    const float t = static_cast<float>(std::sqrt(std::abs(toAxes[nearest]) + 0.5));
    const JxQuat withoutTwist = Product(choice, {0.0f, 0.0f, -turned.z / t, turned.w / t});
    return Product(toZ, Conjugate(withoutTwist));
}

/// For three different factors: the axes can only change places and directions.
JxQuat PermuteAxes(const JxQuat& scaleOrientation, JxVec3& scale)
{
    const JxVec4 q{scaleOrientation.x, scaleOrientation.y, scaleOrientation.z, scaleOrientation.w};
    int largest = 0;
    int second = 1;
    if (JxAbs(q[second]) > JxAbs(q[largest]))
        JxSwap(largest, second);
    for (int i = 2; i < 4; ++i) {
        if (JxAbs(q[i]) > JxAbs(q[largest])) {
            second = largest;
            largest = i;
        } else if (JxAbs(q[i]) > JxAbs(q[second]))
            second = i;
    }

    // How near q is to the nearest turn about a diagonal, about an axis by 90 degrees, and by 180 or 0
    // degrees.
    const float all = (JxAbs(q.x) + JxAbs(q.y) + JxAbs(q.z) + JxAbs(q.w)) * 0.5f;
    // Each of the three values is the dot product of q with the nearest unit quaternion of its
    // kind, so the largest marks the smallest remaining angle. For q = (0, 0, 0.6, 0.8) they are
    // all = 0.7, two = 0.99 and one = 0.8, which picks the quarter turn about Z and swaps scale.x
    // with scale.y.
    const float two = (JxAbs(q[largest]) + JxAbs(q[second])) * SqrtHalf;
    const float one = JxAbs(q[largest]);
    JxVec4 turn;
    if (all > two && all > one) {
        bool odd = false;
        for (int i = 0; i < 4; ++i) {
            turn[i] = std::copysign(0.5f, q[i]);
            // The parity of the minus signs tells which way the axes cycle. Negating all of q,
            // which is the same rotation, changes four signs and leaves the parity alone.
            odd ^= q[i] < 0.0f;
        }
        if (odd)
            CycleBackward(scale);
        else
            CycleForward(scale);
    } else if (two > one) {
        turn[largest] = std::copysign(SqrtHalf, q[largest]);
        turn[second] = std::copysign(SqrtHalf, q[second]);
        // With w among the two it is a quarter turn, which swaps the two other axes. Without w it
        // is a half turn about the diagonal between two axes, which swaps those two.
        if (largest == 3 || second == 3) {
            const int axis = largest == 3 ? second : largest;
            JxSwap(scale[(axis + 1) % 3], scale[(axis + 2) % 3]);
        } else
            JxSwap(scale[largest], scale[second]);
    } else
        turn[largest] = std::copysign(1.0f, q[largest]);
    // The conjugate, because the result has to undo the nearest turn when it is multiplied onto
    // the scale orientation.
    return {-turn.x, -turn.y, -turn.z, turn.w};
}

} // namespace

float JxDecomposeMatrix(const JxMat4& matrix, JxQuat* rotation, JxVec3* position, JxVec3* scale,
                        JxQuat* scaleOrientation)
{
    if (position)
        *position = matrix.GetRow(3);
    if (!rotation && !scale && !scaleOrientation)
        return 1.0f;

    JxMat4 orthogonal;
    JxMat4 stretch;
    const float sign = JxPolarDecompose(matrix, orthogonal, stretch) < 0.0f ? -1.0f : 1.0f;
    // Negating all three rows changes the sign of the determinant, so a mirroring matrix becomes
    // the rotation that a quaternion can hold. The stretch is left as it is.
    for (int row = 0; row < 3; ++row)
        orthogonal.SetRow(row, orthogonal.GetRow(row) * sign);
    if (rotation)
        JxQuatFromOrthonormalMatrix(*rotation, orthogonal);
    if (!scale && !scaleOrientation)
        return sign;

    JxVec3 factors;
    JxMat4 axes;
    JxSpectralDecompose(factors, stretch, axes);
    JxQuat orientation;
    JxQuatFromOrthonormalMatrix(orientation, axes);
    JxQuat choice;
    // Changes the factors along with the choice, so it has to run before either output is written,
    // even if only one is wanted.
    JxCanonicalizeScaleAxes(choice, orientation, factors);
    if (scale)
        *scale = factors;
    if (scaleOrientation)
        *scaleOrientation = Product(orientation, choice);
    return sign;
}

void JxDecomposeMatrixByRows(const JxMat4& matrix, JxQuat& rotation, JxVec3& position, JxVec3& scale)
{
    JxMat4 frame = matrix;
    rotation = JxQuat::FromMatrix(frame, false, false);
    position = matrix.GetRow(3);
    // Against a frame row of unit length the product is a signed length: negative when the matrix
    // row points the other way.
    for (int row = 0; row < 3; ++row)
        scale[row] = JxDotVec3(matrix.GetRow(row), frame.GetRow(row));
}

float JxPolarDecompose(const JxMat4& matrix, JxMat4& orthogonal, JxMat4& stretch)
{
    const Matrix3 m = Load(matrix);
    // Running the iteration on the transpose yields the transposed orthogonal matrix, which is
    // also its inverse. Multiplied by m below, it leaves the stretch.
    Matrix3 inverse = Transposed(m);
    const double determinant = MakeOrthogonal(inverse);
    Store(orthogonal, Transposed(inverse));

    Matrix3 s;
    for (int row = 0; row < 3; ++row) {
        for (int column = 0; column < 3; ++column)
            s[row][column] = Dot(inverse[row], Column(m, column));
    }
    // Rounding leaves the two halves slightly different. JxSpectralDecompose reads only one
    // element of each pair, so they are averaged here.
    for (int row = 0; row < 3; ++row) {
        for (int column = 0; column < row; ++column)
            s[row][column] = s[column][row] = (s[row][column] + s[column][row]) * 0.5;
    }
    Store(stretch, s);
    return static_cast<float>(determinant);
}

JxVec3& JxSpectralDecompose(JxVec3& scale, const JxMat4& stretch, JxMat4& axes)
{
    // Jacobi's method: rotations in the plane of two axes remove the element that both share.
    Matrix3 u = Identity3;
    Vector3 diagonal{stretch[0][0], stretch[1][1], stretch[2][2]};
    Vector3 shared{stretch[1][2], stretch[2][0], stretch[0][1]}; // by the third axis
    for (int sweep = 0; sweep < MaxJacobiSweeps && shared != Vector3{}; ++sweep) {
        // Clearing one element partly refills the two others, so several sweeps are needed; they
        // shrink quickly.
        for (int i = 2; i >= 0; --i) {
            if (shared[i] == 0.0)
                continue;
            const int p = (i + 1) % 3;
            const int q = (i + 2) % 3;
            const double difference = diagonal[q] - diagonal[p];
            double t; // tangent of the angle
            // True when the shared element is too small to register beside the difference. The
            // short form then avoids squaring a huge theta.
            if (std::abs(difference) + 100.0 * std::abs(shared[i]) == std::abs(difference))
                t = shared[i] / difference;
            else {
                const double theta = 0.5 * difference / shared[i];
                // A theta of 0 may carry either sign, which must not decide about the order of the axes.
                t = (theta < 0.0 ? -1.0 : 1.0) / (std::abs(theta) + std::sqrt(theta * theta + 1.0));
            }
            const double c = 1.0 / std::sqrt(t * t + 1.0);
            const double s = t * c;
            const double tau = s / (c + 1.0);
            // Equals a = c · a - s · b and b = s · a + c · b, written as small corrections to lose
            // less to rounding.
            const auto rotate = [s, tau](double& a, double& b) {
                const double old = a;
                a -= s * (b + tau * a);
                b += s * (old - tau * b);
            };
            // With 2 and 2 on the diagonal and 1 shared, theta is 0 and t is 1, so the factors
            // become 1 and 3.
            diagonal[p] -= t * shared[i];
            diagonal[q] += t * shared[i];
            shared[i] = 0.0;
            rotate(shared[q], shared[p]);
            // Turns columns p and q of u, so the axes end up in its columns, in the order of the
            // factors. Made of rotations only, u never mirrors.
            for (Vector3& row : u)
                rotate(row[p], row[q]);
        }
    }
    Store(axes, u);
    return scale = {static_cast<float>(diagonal[0]), static_cast<float>(diagonal[1]),
                    static_cast<float>(diagonal[2])};
}

JxQuat& JxCanonicalizeScaleAxes(JxQuat& out, const JxQuat& scaleOrientation, JxVec3& scale)
{
    const bool xy = scale.x == scale.y;
    const bool xz = scale.x == scale.z;
    const bool yz = scale.y == scale.z;
    // The comparisons are exact: factors that differ by rounding alone count as different and go
    // to PermuteAxes.
    if (xy && xz)
        return JxQuatConjugate(out, scaleOrientation); // a scale without axes needs no orientation
    if (xy || xz || yz)
        return out = AlignAroundAxis(scaleOrientation, scale, xy ? 2 : xz ? 1 : 0);
    return out = PermuteAxes(scaleOrientation, scale);
}
