/*
 * Compares the values, length, copies and saved state of a curve with fixed numbers. Three of the
 * four tests start from MakeShapedCurve, whose middle point has tension, continuity and bias.
 * Fields of a point that are written directly need an Update before the curve is read, while the
 * results of SetPosition and SetLinear are read here without one.
 */
#include "behavior/parameters/QXCurve2D.h"

#include "Sources/files/QXChunk.h"

#include <gtest/gtest.h>

#include <memory>

namespace {
/// A shaped point between two plain ones.
QXCurve2D MakeShapedCurve()
{
    // A new curve already has two points. The one added at x = 0.4 is sorted between them and
    // takes index 1, so the end point moves on to index 2.
    QXCurve2D curve;
    curve.GetPoint(1).SetPosition(1.0f, 0.2f);
    curve.AddControlPoint(0.4f, 0.8f);
    QXCurve2DPoint& middle = curve.GetPoint(1);
    middle.tension = 0.3f;
    middle.continuity = -0.2f;
    middle.bias = 0.4f;
    curve.Update();
    return curve;
}

struct Sample
{
    float x, y;
};

// From the formulas of the segments, worked out in double precision.
constexpr Sample ShapedSamples[] = {{0.0f, 0.0f},       {0.1f, 0.216875f},  {0.2f, 0.445f},
                                    {0.3f, 0.650625f},  {0.4f, 0.8f},       {0.6f, 0.735758f},
                                    {0.7f, 0.6145455f}, {0.9f, 0.3212121f}, {1.0f, 0.2f}};
constexpr float ShapedLength = 1.7929875f;
} // namespace

TEST(QXCurve2D, FollowsCurvedAndStraightSegments)
{
    QXCurve2D curve = MakeShapedCurve();
    for (const Sample& sample : ShapedSamples)
        EXPECT_NEAR(curve.Evaluate(sample.x), sample.y, 1e-5f) << sample.x;
    EXPECT_NEAR(curve.GetLength(), ShapedLength, 1e-4f);

    // The line from (0.4, 0.8) to (1, 0.2) falls by 0.3 up to x = 0.7, which leaves 0.5.
    curve.GetPoint(1).SetLinear(true);
    EXPECT_FLOAT_EQ(curve.Evaluate(0.7f), 0.5f);
    EXPECT_NEAR(curve.GetLength(), 1.7453160f, 1e-4f);
    EXPECT_FLOAT_EQ(curve.GetPoint(2).lengthSoFar, curve.GetLength());

    // Now x = 0.2 comes before 0.4, so the two points swap indices. The curve ends at x = 0.4, and
    // past its end it gives 0.
    curve.GetPoint(2).SetPosition(0.2f, 0.1f); // to the middle
    EXPECT_EQ(curve.GetPoint(1).position, (JxVec2{0.2f, 0.1f}));
    EXPECT_EQ(curve.Evaluate(0.5f), 0.0f);
}

TEST(QXCurve2D, FullTensionStopsTheSearchHalfWay)
{
    QXCurve2D curve;
    curve.GetPoint(0).tension = 1.0f;
    curve.GetPoint(1).tension = 1.0f;
    curve.Update();
    EXPECT_FLOAT_EQ(curve.Evaluate(0.1f), 0.5f);
    EXPECT_FLOAT_EQ(curve.Evaluate(0.8f), 0.5f);
}

TEST(QXCurve2D, CopiesStandOnTheirOwn)
{
    auto source = std::make_unique<QXCurve2D>(MakeShapedCurve());
    QXCurve2D copy;
    copy = *source;
    // With the source gone, a copied point that still led to its old curve would reach freed
    // memory in SetPosition.
    source.reset();
    copy.GetPoint(2).SetPosition(1.0f, 0.0f);
    EXPECT_FLOAT_EQ(copy.Evaluate(1.0f), 0.0f);
}

TEST(QXCurve2D, StateKeepsPointsAndGivenTangents)
{
    QXCurve2D curve = MakeShapedCurve();
    // The flag must be set before Update, which would otherwise work out the tangent anew.
    curve.GetPoint(0).flags = QXCurve2DPointFlags::GivenTangents;
    curve.GetPoint(0).outTangent = {0.4f, 3.0f};
    curve.Update();
    QXCurve2D loaded;
    EXPECT_EQ(loaded.Load(curve.Save().get()), 0);
    ASSERT_EQ(loaded.GetPointCount(), 3);
    for (const Sample& sample : ShapedSamples)
        EXPECT_EQ(loaded.Evaluate(sample.x), curve.Evaluate(sample.x));
    EXPECT_EQ(loaded.GetPoint(0).outTangent, (JxVec2{0.4f, 3.0f}));
    EXPECT_EQ(loaded.GetLength(), curve.GetLength());
    EXPECT_EQ(loaded.Load(nullptr), -1);
}
