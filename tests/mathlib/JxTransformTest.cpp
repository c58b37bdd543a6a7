/*
 * Compares the transform functions with Multiply, a direct product of row vector and matrix. A
 * weight of 1 lets the last row move a point, and 0 leaves a vector unmoved. Single elements,
 * strided arrays and matrix products are checked in turn, often with the output in the place of an
 * input. For strided output, Take removes each expected element from the target, which must then
 * be blank again.
 */
#include "tests/mathlib/RandomMath.h"

#include "mathlib/math/JxTransform.h"

#include <cstring>
#include <vector>

namespace {

/// The plain definition of all transforms: a row vector times the matrix.
JxVec4 Multiply(const JxVec3& v, float w, const JxMat4& matrix)
{
    JxVec4 result;
    for (int column = 0; column < 4; ++column)
        result[column] = v.x * matrix[0][column] + v.y * matrix[1][column] + v.z * matrix[2][column] +
                         w * matrix[3][column];
    return result;
}

JxVec3 FirstThree(const JxVec4& v)
{
    return {v.x, v.y, v.z};
}

constexpr int Count = 7;
constexpr unsigned char Untouched = 0xEE;

/// Reads an element and blanks it, so that in the end only what should never have been written is left.
template <class Element>
Element Take(std::vector<unsigned char>& bytes, std::size_t place)
{
    Element element;
    // The bytes are copied because a stride of 17 puts elements at unaligned addresses.
    std::memcpy(&element, &bytes[place], sizeof element);
    std::memset(&bytes[place], Untouched, sizeof element);
    return element;
}

} // namespace

TEST(JxTransform, SingleElementsMayOverwriteTheirInput)
{
    RandomMath random;
    for (int i = 0; i < 50; ++i) {
        const JxMat4 matrix = random.Matrix(3.0f);
        const JxVec3 v = random.Vec3(5.0f);
        JxVec3 point = v;
        JxVec3 vector = v;
        JxVec4 full{v.x, v.y, v.z, 0.5f};
        // The random matrix has a full fourth column, yet the expected point is just the first
        // three sums: there is no division by w.
        ExpectNear(JxTransformPoint(point, matrix, point), FirstThree(Multiply(v, 1, matrix)), 1e-4f);
        ExpectNear(JxRotateVector(vector, matrix, vector), FirstThree(Multiply(v, 0, matrix)), 1e-4f);
        const JxVec4 expected = Multiply(v, 0.5f, matrix);
        JxTransformVec4(full, matrix, full);
        ExpectNear(FirstThree(full), FirstThree(expected), 1e-4f);
        EXPECT_NEAR(full.w, expected.w, 1e-4f);
    }
}

TEST(JxTransform, ArraysWriteTheirElementsOnly)
{
    RandomMath random;
    const JxMat4 matrix = random.Matrix(3.0f);
    // At 16 the four floats of a JxVec4 leave no gap, 17 breaks the alignment, and 32 leaves wide
    // gaps. The source stride is 3 more, so that mixing up the two shows.
    for (const std::uint32_t stride : {16u, 17u, 32u}) {
        std::vector<unsigned char> source(Count * (stride + 3));
        std::vector<JxVec3> points(Count);
        for (int i = 0; i < Count; ++i) {
            points[i] = random.Vec3(5.0f);
            std::memcpy(&source[i * (stride + 3)], &points[i], sizeof(JxVec3));
        }
        std::vector<unsigned char> target(Count * stride, Untouched);
        const std::vector<unsigned char> blank = target;
        const JxConstStridedData in(source.data(), stride + 3);
        const JxStridedData out{target.data(), stride};

        JxTransformStridedPoints(out, in, matrix, Count);
        for (int i = 0; i < Count; ++i)
            ExpectNear(Take<JxVec3>(target, i * stride), FirstThree(Multiply(points[i], 1, matrix)), 1e-4f);
        // With a stride of 16, this catches a write of four floats where a point has three: the
        // last 4 bytes of a record would no longer be blank.
        EXPECT_EQ(target, blank);

        JxRotateStridedVectors(out, in, matrix, Count);
        for (int i = 0; i < Count; ++i)
            ExpectNear(Take<JxVec3>(target, i * stride), FirstThree(Multiply(points[i], 0, matrix)), 1e-4f);
        EXPECT_EQ(target, blank);

        JxTransformStridedPointsToVec4(out, in, matrix, Count);
        for (int i = 0; i < Count; ++i) {
            const JxVec4 actual = Take<JxVec4>(target, i * stride);
            const JxVec4 expected = Multiply(points[i], 1, matrix);
            ExpectNear(FirstThree(actual), FirstThree(expected), 1e-4f);
            EXPECT_NEAR(actual.w, expected.w, 1e-4f);
        }
        EXPECT_EQ(target, blank);

        JxTransformStridedPoints(out, in, matrix, 0);
        EXPECT_EQ(target, blank);
    }

    std::vector<JxVec3> points(Count, JxVec3{1, 2, 3});
    // Source and target are the same array, so an element must be read in full before it is
    // written.
    JxTransformPointArray(points.data(), matrix, points.data(), Count, sizeof(JxVec3));
    for (const JxVec3& point : points)
        ExpectNear(point, FirstThree(Multiply({1, 2, 3}, 1, matrix)), 1e-4f);
}

TEST(JxTransform, ProductsActFromTheSecondToTheFirst)
{
    RandomMath random;
    const JxMat4 a = JxMat4::Compose(random.Vec3(5), {1, 2, 3}, random.Rotation());
    const JxMat4 b = JxMat4::Compose(random.Vec3(5), {3, 1, 2}, random.Rotation());
    const JxVec3 point{1, 2, 3};
    JxVec3 expected, actual;
    // The inner call runs first and leaves the point moved by b in expected, from where the outer
    // call takes it through a. The product of a and b must therefore act with b first.
    JxTransformPoint(expected, a, JxTransformPoint(expected, b, point));

    JxMat4 product;
    JxMultiplyMatrices(product, a, b);
    ExpectNear(JxTransformPoint(actual, product, point), expected, 1e-4f);
    JxMat4 inPlace = a;
    // Working in place must give exactly the same floats, so the inputs may not be overwritten too
    // early.
    EXPECT_EQ(JxMultiplyMatrices(inPlace, inPlace, b), product);
    inPlace = b;
    // Here the second factor is overwritten. The affine product may differ slightly in rounding,
    // but its last column must be exactly 0, 0, 0, 1.
    ExpectNear(JxMultiplyAffineMatrices(inPlace, a, inPlace), product, 1e-5f);
    for (int row = 0; row < 4; ++row)
        EXPECT_EQ(inPlace[row][3], JxIdentityMatrix[row][3]);
}
