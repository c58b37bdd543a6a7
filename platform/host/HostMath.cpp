/*
 * Vector, quaternion and matrix arithmetic, and the splitting of a matrix into translation,
 * rotation, stretch and sign. Points are rows that stand left of the matrix, so a product applies
 * its left factor first, and row 3 is the translation. The splitting works in doubles: it finds
 * the axes of the stretch, reads the rotation off along them, then picks the tidiest of the
 * equivalent axes and turns both into quaternions.
 */
#include "platform/host/HostMath.h"

#include <algorithm>
#include <cmath>
#include <utility>

// Intervals that don't meet give a start behind the end: 0 to 10 with 20 to 30 becomes 20 to 10.
Interval Interval::Intersect(const Interval& other) const
{
    return {std::max(start, other.start), std::min(end, other.end)};
}

float Point3::Length() const
{
    return std::sqrt(DotProduct(*this, *this));
}

// A vector of length 0 comes back as it is, which avoids the division by zero.
Point3 Point3::Normalized() const
{
    float length = Length();
    return length > 0 ? *this * (1 / length) : *this;
}

Point3& Point3::operator+=(const Point3& other)
{
    return *this = *this + other;
}

float DotProduct(const Point3& a, const Point3& b)
{
    return a.x * b.x + a.y * b.y + a.z * b.z;
}

Point3 CrossProduct(const Point3& a, const Point3& b)
{
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}

// The angle is in radians and the axis may have any length but 0. A quarter turn about z gives
// about (0, 0, 0.707, 0.707).
Quat Quat::FromAngleAxis(float angle, const Point3& axis)
{
    Point3 part = axis.Normalized() * std::sin(angle / 2);
    return {part.x, part.y, part.z, std::cos(angle / 2)};
}

// Dividing by the squared length makes this a true inverse for quaternions that aren't of length 1
// as well.
Quat Quat::Inverse() const
{
    float square = x * x + y * y + z * z + w * w;
    return square > 0 ? Quat{-x / square, -y / square, -z / square, w / square} : Quat{};
}

Quat Quat::Normalized() const
{
    float length = std::sqrt(x * x + y * y + z * z + w * w);
    return length > 0 ? Quat{x / length, y / length, z / length, w / length} : Quat{};
}

// For a unit quaternion the tolerance is an angle in radians: 0.01 allows a vector part of up to
// 0.005. The sign of w doesn't matter, as q and -q are the same rotation.
bool Quat::IsIdentity(float tolerance) const
{
    // The vector part is the sine of half the angle.
    return Point3{x, y, z}.Length() <= tolerance / 2;
}

// Fits the matrix product: Rotation(a * b) equals Rotation(a) * Rotation(b), so a turns first.
Quat operator*(const Quat& a, const Quat& b)
{
    Point3 av{a.x, a.y, a.z};
    Point3 bv{b.x, b.y, b.z};
    Point3 v = bv * a.w + av * b.w + CrossProduct(av, bv);
    return {v.x, v.y, v.z, a.w * b.w - DotProduct(av, bv)};
}

// Expects unit quaternions. With a negative cosine b is negated, which is the same rotation
// reached by the shorter way: a cosine of -0.5 becomes 0.5, the angle 60 degrees, and halfway the
// weights are 0.577 and -0.577.
Quat Slerp(const Quat& a, const Quat& b, float u)
{
    float cosine = a.x * b.x + a.y * b.y + a.z * b.z + a.w * b.w;
    float side = cosine < 0 ? -1.0f : 1.0f;
    cosine *= side;
    float fromA = 1 - u;
    float fromB = u;
    // Close together, the sine would become a tiny divisor, so the plain linear weights stay. This
    // also keeps a cosine that rounding pushed above 1 away from acos. The blend comes out
    // slightly shorter than 1, which Rotation evens out.
    if (1 - cosine > 0.01f) {
        float angle = std::acos(cosine);
        fromA = std::sin((1 - u) * angle) / std::sin(angle);
        fromB = std::sin(u * angle) / std::sin(angle);
    }
    fromB *= side;
    return {fromA * a.x + fromB * b.x, fromA * a.y + fromB * b.y, fromA * a.z + fromB * b.z,
            fromA * a.w + fromB * b.w};
}

// Dividing by the squared length lets quaternions of other lengths work, and a zero one gives no
// turn. A quarter turn about z, with z and w both 0.707, has s = 2 and row 0 = (0, -1, 0): it
// takes x to -y.
Matrix3 Matrix3::Rotation(const Quat& rotation)
{
    const auto [x, y, z, w] = rotation;
    float square = x * x + y * y + z * z + w * w;
    float s = square > 0 ? 2 / square : 0;
    Matrix3 matrix;
    matrix.rows[0] = {1 - s * (y * y + z * z), s * (x * y - w * z), s * (x * z + w * y)};
    matrix.rows[1] = {s * (x * y + w * z), 1 - s * (x * x + z * z), s * (y * z - w * x)};
    matrix.rows[2] = {s * (x * z - w * y), s * (y * z + w * x), 1 - s * (x * x + y * y)};
    return matrix;
}

Matrix3 Matrix3::Translation(const Point3& offset)
{
    Matrix3 matrix;
    matrix.rows[3] = offset;
    return matrix;
}

Matrix3 Matrix3::Scaling(const ScaleValue& scale)
{
    Matrix3 factors;
    factors.rows[0].x = scale.factors.x;
    factors.rows[1].y = scale.factors.y;
    factors.rows[2].z = scale.factors.z;
    if (scale.orientation.IsIdentity(0))
        return factors;
    // Turns into the axes of the scale, stretches there and turns back. With factors (2, 1, 1) and
    // a quarter turn about z, it is y that doubles.
    return Rotation(scale.orientation) * factors * Rotation(scale.orientation.Inverse());
}

// Like the two methods below, this puts the new step before the existing ones, so the offset is
// measured in the matrix's own, still untransformed space.
void Matrix3::PreTranslate(const Point3& offset)
{
    *this = Translation(offset) * *this;
}

void Matrix3::PreRotateMatrix(const Quat& rotation)
{
    *this = Rotation(rotation) * *this;
}

void Matrix3::ApplyScaling(const ScaleValue& scale)
{
    *this = Scaling(scale) * *this;
}

// Covers the three axis rows and not the translation; a negative value means that the matrix
// mirrors.
float Matrix3::Determinant() const
{
    return DotProduct(CrossProduct(rows[0], rows[1]), rows[2]);
}

// A matrix that can't be inverted gives the default matrix, which callers can't tell from a real
// result.
Matrix3 Matrix3::Inverse() const
{
    float determinant = Determinant();
    float factor = 1 / determinant;
    // The reciprocal can overflow although the determinant isn't 0: an even scale of 1e-13 has
    // about 1e-39, too small for a finite float reciprocal.
    if (determinant == 0 || !std::isfinite(factor))
        return {};

    // The columns of the inverse are the cross products of the rows.
    Point3 a = CrossProduct(rows[1], rows[2]) * factor;
    Point3 b = CrossProduct(rows[2], rows[0]) * factor;
    Point3 c = CrossProduct(rows[0], rows[1]) * factor;
    Matrix3 inverse;
    inverse.rows[0] = {a.x, b.x, c.x};
    inverse.rows[1] = {a.y, b.y, c.y};
    inverse.rows[2] = {a.z, b.z, c.z};
    // Comes last because it sends the old translation through the finished inverse rows.
    inverse.rows[3] = -inverse.TransformVector(rows[3]);
    return inverse;
}

Point3 Matrix3::TransformVector(const Point3& vector) const
{
    return rows[0] * vector.x + rows[1] * vector.y + rows[2] * vector.z;
}

Matrix3 operator*(const Matrix3& a, const Matrix3& b)
{
    Matrix3 product;
    for (int i = 0; i < 3; i++)
        product.rows[i] = b.TransformVector(a.rows[i]);
    // The translation goes through b as a point, so it picks up b's translation, which the axis
    // rows must not.
    product.rows[3] = a.rows[3] * b;
    return product;
}

Point3 operator*(const Point3& point, const Matrix3& matrix)
{
    return matrix.TransformVector(point) + matrix.rows[3];
}

namespace {

using Row = std::array<double, 3>;
using Square = std::array<Row, 3>;

constexpr Square IdentitySquare{Row{1, 0, 0}, Row{0, 1, 0}, Row{0, 0, 1}};

double Dot(const Row& a, const Row& b)
{
    return a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
}

Row Cross(const Row& a, const Row& b)
{
    return {a[1] * b[2] - a[2] * b[1], a[2] * b[0] - a[0] * b[2], a[0] * b[1] - a[1] * b[0]};
}

Square Transposed(const Square& a)
{
    Square result;
    for (int i = 0; i < 3; i++)
        for (int j = 0; j < 3; j++)
            result[i][j] = a[j][i];
    return result;
}

Square Product(const Square& a, const Square& b)
{
    Square columns = Transposed(b);
    Square result;
    for (int i = 0; i < 3; i++)
        for (int j = 0; j < 3; j++)
            result[i][j] = Dot(a[i], columns[j]);
    return result;
}

/// Turns the columns p and q of a matrix into each other.
void TurnColumns(Square& matrix, int p, int q, double cosine, double sine)
{
    for (Row& row : matrix) {
        double a = row[p];
        double b = row[q];
        row[p] = cosine * a + sine * b;
        row[q] = cosine * b - sine * a;
    }
}

/// The axes of a symmetric matrix, as columns, by Jacobi's rotations.
Square AxesOf(Square symmetric)
{
    constexpr std::array<std::pair<int, int>, 3> pairs{{{0, 1}, {0, 2}, {1, 2}}};
    // The trace serves as the measure of size, so the thresholds below work alike for tiny and
    // huge matrices.
    double trace = symmetric[0][0] + symmetric[1][1] + symmetric[2][2];
    // What a matrix of floats can't tell from 0 is 0; otherwise an even scale would get any axes.
    for (auto [p, q] : pairs)
        if (std::abs(symmetric[p][q]) <= 1e-6 * trace)
            symmetric[p][q] = symmetric[q][p] = 0;

    Square axes = IdentitySquare;
    for (int sweep = 0; sweep < 20; sweep++) {
        bool turned = false;
        for (auto [p, q] : pairs) {
            double between = symmetric[p][q];
            // Also holds for a matrix of zeros, which therefore keeps the unit axes. A sweep in
            // which all three pairs pass here ends the loop.
            if (std::abs(between) <= 1e-14 * trace)
                continue;
            turned = true;
            // This angle makes the element at p, q vanish. With 1 and 3 on the diagonal and 1
            // between them, it is 67.5 degrees, which the next step reduces to -22.5.
            double angle = 0.5 * std::atan2(2 * between, symmetric[p][p] - symmetric[q][q]);
            // The smaller of the two turns that clear the element.
            if (std::abs(angle) > M_PI / 4)
                angle -= std::copysign(M_PI / 2, angle);
            double cosine = std::cos(angle);
            double sine = std::sin(angle);
            TurnColumns(axes, p, q, cosine, sine);
            // The matrix has to be turned from both sides. Transposing between two column turns
            // does that, and since the result is symmetric it needs no transposing back. The axes
            // take the turn from one side only.
            TurnColumns(symmetric, p, q, cosine, sine);
            symmetric = Transposed(symmetric);
            TurnColumns(symmetric, p, q, cosine, sine);
        }
        if (!turned)
            break;
    }
    return axes;
}

/// Orders and flips the axes so that they turn as little as possible.
void ChooseNearestAxes(Square& axes, Row& factors)
{
    constexpr std::array<std::array<int, 3>, 6> orders{
        {{0, 1, 2}, {1, 2, 0}, {2, 0, 1}, {0, 2, 1}, {2, 1, 0}, {1, 0, 2}}};
    // Below any trace that can occur, so the first candidate is taken.
    double best = -4;
    Square bestAxes = axes;
    Row bestFactors = factors;
    for (std::size_t order = 0; order < orders.size(); order++) {
        const auto& from = orders[order];
        for (int signs = 0; signs < 8; signs++) {
            Row sign{signs & 1 ? -1.0 : 1.0, signs & 2 ? -1.0 : 1.0, signs & 4 ? -1.0 : 1.0};
            // The last three orders mirror.
            if (sign[0] * sign[1] * sign[2] != (order < 3 ? 1 : -1))
                continue;
            // A rotation's trace is 1 plus twice the cosine of its angle, so the largest trace is
            // the smallest turn. The margin in the test below keeps the earlier candidate on a
            // tie, instead of letting rounding decide.
            double trace = 0;
            for (int i = 0; i < 3; i++)
                trace += sign[i] * axes[i][from[i]];
            if (trace <= best + 1e-9)
                continue;
            best = trace;
            for (int i = 0; i < 3; i++) {
                // Factors move with their axes; signs don't touch them, because a stretch is the
                // same along an axis and its opposite.
                bestFactors[i] = factors[from[i]];
                for (int row = 0; row < 3; row++)
                    bestAxes[row][i] = sign[i] * axes[row][from[i]];
            }
        }
    }
    axes = bestAxes;
    factors = bestFactors;

    // Two equal factors leave the turn about the third axis open: take it out.
    for (auto [p, q] : {std::pair{0, 1}, {0, 2}, {1, 2}})
        if (std::abs(factors[p] - factors[q]) <= 1e-5 * (factors[0] + factors[1] + factors[2])) {
            // Of all turns in the plane of p and q, this one makes the sum of their two diagonal
            // elements largest.
            double angle = std::atan2(axes[p][q] - axes[q][p], axes[p][p] + axes[q][q]);
            TurnColumns(axes, p, q, std::cos(angle), std::sin(angle));
        }
}

// The reverse of Matrix3::Rotation for a matrix that doesn't mirror. Both branches divide by twice
// a component that is at least one half, so r never gets near 0.
Quat QuatOfRotation(const Square& m)
{
    double trace = m[0][0] + m[1][1] + m[2][2];
    std::array<double, 4> q;
    if (trace >= 0) {
        double r = std::sqrt(trace + 1);
        q = {(m[2][1] - m[1][2]) / (2 * r), (m[0][2] - m[2][0]) / (2 * r), (m[1][0] - m[0][1]) / (2 * r),
             r / 2};
    } else {
        // Starts from the largest diagonal element. A half turn about z has the diagonal -1, -1,
        // 1, so i is 2, r is 2, and the result is (0, 0, 1, 0).
        int i = m[0][0] < m[1][1] ? 1 : 0;
        if (m[2][2] > m[i][i])
            i = 2;
        int j = (i + 1) % 3;
        int k = (i + 2) % 3;
        double r = std::sqrt(m[i][i] - m[j][j] - m[k][k] + 1);
        q[i] = r / 2;
        q[j] = (m[j][i] + m[i][j]) / (2 * r);
        q[k] = (m[k][i] + m[i][k]) / (2 * r);
        q[3] = (m[k][j] - m[j][k]) / (2 * r);
    }
    return {static_cast<float>(q[0]), static_cast<float>(q[1]), static_cast<float>(q[2]),
            static_cast<float>(q[3])};
}

/// Makes rows of length 1 that stand upright on each other out of rows that do, some of which may be zero.
void CompleteRows(Square& rows, const Row& lengths)
{
    // Rows that are tiny beside the longest hold mostly rounding errors, so their direction is
    // made up anew instead of being scaled up.
    double longest = std::max({lengths[0], lengths[1], lengths[2]});
    std::array<bool, 3> known{};
    for (int i = 0; i < 3; i++)
        if (lengths[i] > 1e-7 * longest && lengths[i] > 0) {
            for (double& element : rows[i])
                element /= lengths[i];
            known[i] = true;
        }
    for (int i = 0; i < 3; i++) {
        if (known[i])
            continue;
        int j = (i + 1) % 3;
        int k = (i + 2) % 3;
        if (known[j] && known[k])
            rows[i] = Cross(rows[j], rows[k]);
        else {
            // Any direction that isn't along the one known row, less its part along it.
            const Row* other = known[j] ? &rows[j] : known[k] ? &rows[k] : nullptr;
            rows[i] = IdentitySquare[i];
            // Too close to the known row, little would be left after the subtraction. With this
            // switch the remainder keeps a length of at least about 0.43.
            if (other && std::abs((*other)[i]) > 0.9)
                rows[i] = IdentitySquare[j];
            if (other) {
                double along = Dot(rows[i], *other);
                for (int c = 0; c < 3; c++)
                    rows[i][c] -= along * (*other)[c];
                double length = std::sqrt(Dot(rows[i], rows[i]));
                for (double& element : rows[i])
                    element /= length;
            }
        }
        known[i] = true;
    }
}

} // namespace

// The parts satisfy matrix = sign * stretch * rotation, followed by the translation; scale and
// stretchRotation describe the stretch the way Matrix3::Scaling takes it. For the diagonal 2, -3,
// 1 the factors are 2, 3, 1, the sign is -1 and the rotation is a half turn about y.
void decomp_affine(const Matrix3& matrix, AffineParts& parts)
{
    Square m;
    for (int i = 0; i < 3; i++)
        m[i] = {matrix.rows[i].x, matrix.rows[i].y, matrix.rows[i].z};

    // With matrix = stretch * rotation, the stretch's axes are those of matrix * transposed matrix, and seen
    // along them the matrix is the rotation with each row as long as its factor.
    Square axes = AxesOf(Product(m, Transposed(m)));
    Square rows = Product(Transposed(axes), m);
    Row factors;
    for (int i = 0; i < 3; i++)
        factors[i] = std::sqrt(Dot(rows[i], rows[i]));
    // The lengths must be measured before this, since it makes every row 1 long.
    CompleteRows(rows, factors);
    Square rotation = Product(axes, rows);

    // Negating all three rows turns a mirroring matrix into a plain rotation, the only kind that a
    // quaternion can hold.
    parts.sign = Dot(Cross(rotation[0], rotation[1]), rotation[2]) < 0 ? -1.0f : 1.0f;
    for (Row& row : rotation)
        for (double& element : row)
            element *= parts.sign;
    // Must wait until the rotation is built, because the rows above belong to the axes in their
    // old order. The stretch itself stays the same, so the rotation remains right.
    ChooseNearestAxes(axes, factors);

    parts.translation = matrix.rows[3];
    parts.rotation = QuatOfRotation(rotation);
    parts.stretchRotation = QuatOfRotation(axes);
    parts.scale = {static_cast<float>(factors[0]), static_cast<float>(factors[1]),
                   static_cast<float>(factors[2])};
}
