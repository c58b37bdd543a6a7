/*
 * Exports spline shapes and checks that they become engine curves with the same knots, tangents
 * and places. The expected values come from the host's knots, taken through the node's object
 * matrix and then through SwapAxes. One test compares the shape at rest, one compares it at the
 * end of a growing and moving animation, and one exports a shape without any spline.
 */
#include "animation/QXAnimation.h"
#include "entities/curves/RQXCurve.h"
#include "entities/curves/RQXCurvePoint.h"
#include "mathlib/math/JxTransform.h"
#include "maxplugin/HostAxes.h"
#include "platform/host/HostClassIds.h"
#include "platform/host/samples/SampleScene.h"
#include "tests/maxplugin/ExportedScene.h"

class CurveConversion : public ExportedSceneTest
{
protected:
    CurveConversion() { OpenScene(MakeSampleScene("whole", folder.File("maps"))); }

    static void ExpectNear(const JxVec3& vector, const JxVec3& expected)
    {
        EXPECT_LT(JxLengthVec3(vector - expected), 1e-3f) << vector.x << ' ' << vector.y << ' ' << vector.z;
    }
};

TEST_F(CurveConversion, CurvesRunLikeTheFirstSplineOfTheirShape)
{
    Node* node = scene->FindNode("Ring");
    // Stretching along x alone changes directions as well as lengths, so tangents that skipped
    // part of the matrix would be noticed.
    Place(*scene, node, {0, 30, 0}, Quat::FromAngleAxis(Degrees(30), {0, 0, 1}), {2, 1, 1});
    const Spline3D& spline = static_cast<SplineShapeObject*>(node->object)->shape.splines[0];
    const Matrix3 toWorld = node->ObjectMatrix(0);
    exporter->options.exportAsLevel = true; // which takes in all that exists
    exporter->options.exportAsObjects = false;
    Export();

    auto* curve = Find<RQXCurve>("Ring", QXClassIds::Curve);
    ASSERT_NE(curve, nullptr);
    EXPECT_FALSE(curve->IsOpen());
    ASSERT_EQ(curve->PointCount(), spline.KnotCount());
    for (int i = 0; i < spline.KnotCount(); i++) {
        SCOPED_TRACE(i);
        const Knot& knot = spline.knots[static_cast<std::size_t>(i)];
        const RQXCurvePoint& point = *curve->PointAt(i);
        ExpectNear(point.GetWorldTransform().GetRow(3), SwapAxes(knot.point * toWorld));
        EXPECT_EQ(point.IsLinear(), knot.line);
        EXPECT_EQ(point.HasAutoTangents(), knot.automatic);
        // The engine works out the tangents of such points by itself, so there is nothing to
        // compare.
        if (knot.automatic)
            continue;
        JxVec3 in, out;
        point.ReadTangents(&in, &out);
        // Expected tangents are three times the host's handles, and the incoming one is turned
        // round: an inVector of {-1, 0, 0} becomes {3, 0, 0}. The engine keeps them in the curve's
        // space, so they are rotated into the world first.
        ExpectNear(JxRotateVector(in, curve->GetWorldTransform(), in),
                   SwapAxes(toWorld.TransformVector(knot.inVector * -3.0f)));
        ExpectNear(JxRotateVector(out, curve->GetWorldTransform(), out),
                   SwapAxes(toWorld.TransformVector(knot.outVector * 3.0f)));
    }
    EXPECT_EQ(Find<RQXCurve>("Path", QXClassIds::Curve)->PointCount(), 3);
    EXPECT_EQ(file->Find(QXClassIds::Mesh, "RingLineMesh"), nullptr);
    EXPECT_NE(exporter->ReportText().find("all splines but the first of Ring"), std::string::npos);
}

// At frame 0 the ring has a scale of zero, from which no shape could be won back. By frame 60 it
// has twice its size, and the cart has carried it 27 units along x.
TEST_F(CurveConversion, CurvesThatGrowFromNothingKeepTheirShapeAndPlace)
{
    Node* cart =
        scene->AddNode("Cart", scene->Make<ParametricObject>(HelperSuperClass, DummyObjectClass, "Dummy"));
    Place(*scene, cart, {})->positionController = scene->Make<KeyedController>(
        std::vector<LinearKey<Point3>>{{Frame(0), {0, 0, 0}}, {Frame(60), {27, 0, 0}}});
    Node* node = scene->FindNode("Ring");
    scene->MoveNode(node, cart);
    Place(*scene, node, {0, 30, 0}, Quat::FromAngleAxis(Degrees(57), {0, 0, 1}))->scaleController =
        scene->Make<KeyedController>(
            std::vector<LinearKey<ScaleValue>>{{Frame(0), {{0, 0, 0}}}, {Frame(60), {{2, 2, 2}}}});
    Export();

    auto* curve = Find<RQXCurve>("Ring", QXClassIds::Curve);
    Find<QXAnimation>(exporter->options.animationName.CStr(), QXClassIds::KeyedAnimation)->MoveToFrame(60);
    const Spline3D& spline = static_cast<SplineShapeObject*>(node->object)->shape.splines[0];
    for (int i = 0; i < spline.KnotCount(); i++)
        ExpectNear(curve->PointAt(i)->GetWorldTransform().GetRow(3),
                   SwapAxes(spline.knots[static_cast<std::size_t>(i)].point * node->ObjectMatrix(Frame(60))));
}

// Without a first spline there is nothing to convert: no curve is written, and the report names
// the node.
TEST_F(CurveConversion, ShapesWithoutSplinesAreReported)
{
    scene->AddNode("Empty", scene->Make<SplineShapeObject>());
    Export();
    EXPECT_EQ(file->Find(QXClassIds::Curve, "Empty"), nullptr);
    EXPECT_NE(exporter->ReportText().find("Not converted: curve Empty"), std::string::npos);
}
