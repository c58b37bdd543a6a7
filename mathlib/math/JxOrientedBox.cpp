/*
 * Tests an axis-aligned box against an oriented one, and fits an oriented box to a set of points.
 * The test looks for an axis that separates the two boxes and leaves at the first one it finds.
 * The fit is a chain in which each step feeds the next: covariance of the points, reduction to
 * tridiagonal form, eigenvectors, then the extent of the points measured along those vectors.
 */
#include "mathlib/math/JxOrientedBox.h"

#include "mathlib/math/JxScalar.h"

#include <cmath>
#include <cstddef>
#include <cstring>

namespace {

constexpr float LargestCoordinate = 1e6f;
constexpr int MaxSweeps = 32;

/// Points that stand a number of bytes apart.
struct PointList
{
    const JxVec3* first;
    std::uint32_t stride;
    int count;

    JxVec3 operator[](int index) const
    {
        JxVec3 point;
        // Copied by bytes, so the stride need not keep the points aligned.
        std::memcpy(&point,
                    reinterpret_cast<const std::byte*>(first) + static_cast<std::size_t>(index) * stride,
                    sizeof point);
        return point;
    }
};

struct SymmetricMatrix
{
    float m00, m01, m02, m11, m12, m22;
};

SymmetricMatrix CovarianceOf(const PointList& points)
{
    // Summed in double because the results are differences of nearly equal numbers when the points
    // lie far from the origin.
    double x = 0, y = 0, z = 0, xx = 0, xy = 0, xz = 0, yy = 0, yz = 0, zz = 0;
    for (int i = 0; i < points.count; ++i) {
        const JxVec3 point = points[i];
        const double px = point.x, py = point.y, pz = point.z;
        x += px, y += py, z += pz;
        xx += px * px, xy += px * py, xz += px * pz;
        yy += py * py, yz += py * pz, zz += pz * pz;
    }
    const double n = points.count;
    x /= n, y /= n, z /= n;
    // Mean of the products less the product of the means: x values of 0 and 2 give 4 / 2 - 1 · 1 =
    // 1.
    return {static_cast<float>(xx / n - x * x), static_cast<float>(xy / n - x * y),
            static_cast<float>(xz / n - x * z), static_cast<float>(yy / n - y * y),
            static_cast<float>(yz / n - y * z), static_cast<float>(zz / n - z * z)};
}

/// A symmetric matrix turned by a transform until only its diagonal and the elements beside it are left.
struct Tridiagonal
{
    float diagonal[3];
    float beside[3];
    float transform[3][3];
};

Tridiagonal Reduce(const SymmetricMatrix& m)
{
    // Already tridiagonal. Leaving here also keeps length from being 0 in the divisions below.
    if (JxAbs(m.m02) < JxEpsilon)
        return {{m.m00, m.m11, m.m22}, {m.m01, m.m12, 0}, {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}};
    // A reflection in the YZ plane that moves all of m02 into m01. With m01 = 3 and m02 = 4,
    // length is 5, c is 0.6 and s is 0.8; the new corner element is 0.8 · 3 - 0.6 · 4 = 0.
    const float length = std::sqrt(m.m01 * m.m01 + m.m02 * m.m02);
    const float c = m.m01 / length;
    const float s = m.m02 / length;
    const float q = (m.m22 - m.m11) * s + 2.0f * c * m.m12;
    return {{m.m00, m.m11 + s * q, m.m22 - s * q},
            {length, m.m12 - c * q, 0},
            {{1, 0, 0}, {0, c, s}, {0, s, -c}}};
}

/// The QL algorithm with implicit shifts: turns the transform's columns into the eigenvectors, in no
/// particular order.
void FindEigenvectors(Tridiagonal& matrix)
{
    auto& d = matrix.diagonal;
    auto& e = matrix.beside;
    // Elements too small to change the diagonal split the matrix; this is where the block from l on ends.
    const auto blockEnd = [&](int l) {
        int m = l;
        while (m < 2 && JxAbs(e[m]) + (JxAbs(d[m]) + JxAbs(d[m + 1])) != JxAbs(d[m]) + JxAbs(d[m + 1]))
            ++m;
        return m;
    };
    for (int l = 0; l < 3; ++l) {
        int sweeps = 0;
        for (int m = blockEnd(l); m != l; m = blockEnd(l)) {
            // Giving up leaves the transform orthogonal, since it has only been turned, so the
            // axes still make a box, if perhaps not the principal one.
            if (++sweeps > MaxSweeps)
                return;
            float g = (d[l + 1] - d[l]) / (2.0f * e[l]);
            float r = std::sqrt(g * g + 1.0f);
            // The shift is an eigenvalue of the 2 by 2 block at l, and the sign of r keeps the
            // divisor from cancelling. With 2 and 2 on the diagonal and 1 beside them, g is 0, r
            // is 1 and the shift 2 - 1 = 1. If that block is the whole one, a single sweep leaves
            // 1 and 3.
            g = d[m] - d[l] + e[l] / (g < 0.0f ? g - r : g + r);
            float s = 1.0f;
            float c = 1.0f;
            float p = 0.0f;
            for (int i = m - 1; i >= l; --i) {
                const float f = s * e[i];
                const float b = c * e[i];
                // Dividing by the larger of the two keeps the ratio within -1..1, so its square
                // cannot overflow.
                if (JxAbs(f) >= JxAbs(g)) {
                    c = g / f;
                    r = std::sqrt(c * c + 1.0f);
                    e[i + 1] = f * r;
                    s = 1.0f / r;
                    c *= s;
                } else {
                    s = f / g;
                    r = std::sqrt(s * s + 1.0f);
                    e[i + 1] = g * r;
                    c = 1.0f / r;
                    s *= c;
                }
                g = d[i + 1] - p;
                r = (d[i] - g) * s + 2.0f * c * b;
                p = s * r;
                d[i + 1] = g + p;
                g = c * r - b;
                // The same rotation goes to columns i and i + 1 of the transform, which keeps each
                // column with its diagonal element.
                for (auto& row : matrix.transform) {
                    const float next = row[i + 1];
                    row[i + 1] = s * row[i] + c * next;
                    row[i] = c * row[i] - s * next;
                }
            }
            d[l] -= p;
            e[l] = g;
            e[m] = 0.0f;
        }
    }
}

} // namespace

bool JxBoxIntersectsOrientedBox(const JxBox& box, const JxOrientedBox& oriented)
{
    const JxVec3 offset = oriented.center - box.Center();
    const JxVec3 halfSize = box.HalfSize();
    const JxVec3(&axes)[3] = oriented.axes;
    const float(&extents)[3] = oriented.halfExtents;

    // The boxes are apart when their shadows are, on an axis of one of them or at right angles to one of
    // each.
    for (int k = 0; k < 3; ++k) {
        const float reach =
            extents[0] * JxAbs(axes[0][k]) + extents[1] * JxAbs(axes[1][k]) + extents[2] * JxAbs(axes[2][k]);
        // Strictly greater, here and below, so that boxes that just touch count as intersecting.
        if (JxAbs(offset[k]) > halfSize[k] + reach)
            return false;
    }
    for (int i = 0; i < 3; ++i) {
        const float reach =
            halfSize.x * JxAbs(axes[i].x) + halfSize.y * JxAbs(axes[i].y) + halfSize.z * JxAbs(axes[i].z);
        if (JxAbs(JxDotVec3(axes[i], offset)) > extents[i] + reach)
            return false;
    }
    // Nine axes, each the cross product of world axis k with axes[i]. They are not of unit length,
    // which scales both sides alike. For parallel axes the product is null and the test becomes 0
    // > 0, which separates nothing.
    for (int k = 0; k < 3; ++k) {
        const int p = (k + 1) % 3;
        const int q = (k + 2) % 3;
        for (int i = 0; i < 3; ++i) {
            const int j = (i + 1) % 3;
            const int m = (i + 2) % 3;
            const float reach = halfSize[p] * JxAbs(axes[i][q]) + halfSize[q] * JxAbs(axes[i][p]) +
                                extents[j] * JxAbs(axes[m][k]) + extents[m] * JxAbs(axes[j][k]);
            if (JxAbs(offset[p] * axes[i][q] - offset[q] * axes[i][p]) > reach)
                return false;
        }
    }
    return true;
}

bool JxFitOrientedBox(const JxVec3* points, std::uint32_t stride, int count, JxMat4& result, float margin)
{
    if (!points || count <= 0)
        return false;
    const PointList list{points, stride, count};
    Tridiagonal matrix = Reduce(CovarianceOf(list));
    FindEigenvectors(matrix);

    JxVec3 axes[3];
    for (int i = 0; i < 2; ++i)
        axes[i] = JxNormalizeVec3({matrix.transform[0][i], matrix.transform[1][i], matrix.transform[2][i]});
    // Taken from the cross product rather than the third column, because the reflection in Reduce
    // can make the transform mirror. The result is right-handed this way.
    axes[2] = JxCrossVec3(axes[0], axes[1]);

    const auto alongAxes = [&](const JxVec3& point) {
        return JxVec3{JxDotVec3(axes[0], point), JxDotVec3(axes[1], point), JxDotVec3(axes[2], point)};
    };
    // Starts from the first point, not from an empty box, which is why at least one point is
    // required.
    JxBox extent{alongAxes(list[0]), alongAxes(list[0])};
    for (int i = 1; i < count; ++i)
        extent.GrowToPoint(alongAxes(list[i]));

    const JxVec3 center = extent.Center();
    const JxVec3 halfSize = extent.HalfSize();
    result = JxIdentityMatrix;
    // The centre was measured along the axes; this sum brings it back to the space of the points.
    result.SetRow(3, axes[0] * center.x + axes[1] * center.y + axes[2] * center.z);
    // The margin gives flat sets some thickness. The single point (1, 2, 3) with a margin of 0.5
    // gives rows of length 0.5 along X, Y and Z.
    for (int i = 0; i < 3; ++i)
        result.SetRow(i, axes[i] * (halfSize[i] + margin));

    for (int row = 0; row < 4; ++row) {
        for (int column = 0; column < 3; ++column) {
            // Written as a negated <= so that a value that is not a number fails too. The result
            // is already filled in by then, so callers have to go by the answer.
            if (!(JxAbs(result[row][column]) <= LargestCoordinate))
                return false;
        }
    }
    return true;
}
