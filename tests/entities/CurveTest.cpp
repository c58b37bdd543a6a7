/*
 * Checks a curve that runs through point entities: its length and evaluation, the tangents at its
 * points, the mesh that draws it, and what states, files and copies keep. The fixture makes an
 * empty curve, and AddPoint and AddSquare hang points on it. Tests then move or exchange points,
 * often through other objects, and ask the curve again, since it has to notice changes that
 * weren't made through it. Many expected lengths rest on the square, which measures 30 open and 40
 * closed.
 */
#include "entities/curves/RQXCurve.h"

#include "Sources/objects/QXObjectState.h"
#include "entities/curves/RQXCurvePoint.h"
#include "geometry/mesh/QXMesh.h"
#include "mathlib/pictures/JxColor.h"
#include "tests/support/ChunkSections.h"
#include "tests/support/RenderEngineTest.h"
#include "tests/support/SceneFileReader.h"
#include "tests/support/TempFolder.h"

#include <cmath>

namespace {
constexpr std::uint32_t WholeState = ~0u;

class Curve : public RenderEngineTest
{
protected:
    Curve() { curve = Create<RQXCurve>(QXClassIds::Curve, "Road"); }

    // A linear point makes the segment that begins at it straight, so the flag of the last point
    // of an open curve doesn't matter. The point is placed before it is added, while it has no
    // parent yet.
    RQXCurvePoint* AddPoint(const JxVec3& position, bool linear = false)
    {
        auto* point = Create<RQXCurvePoint>(QXClassIds::CurvePoint);
        point->SetLocation(position);
        point->SetLinear(linear);
        EXPECT_EQ(curve->AddPoint(point), 0);
        return point;
    }
    // Its sides of 10 are straight, so lengths can be added up by hand: three sides when open,
    // four when closed.
    void AddSquare()
    {
        for (const JxVec3& corner : {JxVec3{0, 0, 0}, JxVec3{10, 0, 0}, JxVec3{10, 0, 10}, JxVec3{0, 0, 10}})
            AddPoint(corner, true);
    }

    static void ExpectNear(const JxVec3& vector, const JxVec3& expected, const char* what = "")
    {
        EXPECT_LT(JxLengthVec3(vector - expected), 1e-3f)
            << what << ' ' << vector.x << ' ' << vector.y << ' ' << vector.z;
    }

    RQXCurve* curve;
};

TEST_F(Curve, IsMeasuredEvenlyFromEndToEnd)
{
    JxVec3 position, direction;
    // Without points there is nothing to evaluate.
    EXPECT_EQ(curve->EvaluateAt(0.5f, &position), -1);
    AddSquare();
    curve->SetLocation({100.0f, 0.0f, 0.0f}); // with its points
    struct Case
    {
        bool open;
        float parameter;
        JxVec3 position;
        JxVec3 direction;
    };
    // The parameter is a part of the length: 0.5 of 30 is 15, which is 5 into the second side.
    // Beyond its end an open curve stays at the last point, while a closed one goes round again:
    // -1000000.125 becomes 0.875, or 35 of 40, halfway down the last side.
    const Case cases[] = {
        {true, 0.5f, {110.0f, 0.0f, 5.0f}, {0.0f, 0.0f, 1.0f}},
        {true, 1.25f, {100.0f, 0.0f, 10.0f}, {-1.0f, 0.0f, 0.0f}},
        {false, 0.25f, {110.0f, 0.0f, 0.0f}, {0.0f, 0.0f, 1.0f}}, // the segment that begins here
        {false, 1.25f, {110.0f, 0.0f, 0.0f}, {0.0f, 0.0f, 1.0f}},
        {false, -1000000.125f, {100.0f, 0.0f, 5.0f}, {0.0f, 0.0f, -1.0f}},
    };
    for (const Case& tested : cases) {
        if (tested.open)
            curve->OpenCurve();
        else
            curve->CloseCurve();
        EXPECT_FLOAT_EQ(curve->GetCurveLength(), tested.open ? 30.0f : 40.0f);
        ASSERT_EQ(curve->EvaluateAt(tested.parameter, &position, &direction), 0);
        ExpectNear(position, tested.position);
        ExpectNear(direction, tested.direction);
    }
}

TEST_F(Curve, IsMeasuredAsExactlyFarAway)
{
    constexpr int last = 40;
    // A step of (0.75, 0, 1) is 1.25 long, so the direction is (0.6, 0, 0.8) throughout. At 20000
    // neighbouring floats are about 0.002 apart, which would show in directions taken from places
    // very close together.
    for (int i = 0; i <= last; ++i)
        AddPoint(JxVec3{20000.0f, 0.0f, 10000.0f} + JxVec3{0.75f, 0.0f, 1.0f} * static_cast<float>(i));
    EXPECT_NEAR(curve->GetCurveLength(), 1.25f * last, 0.01f);
    for (int i = 1; i < last; ++i) {
        JxVec3 position, direction;
        curve->EvaluateAt(static_cast<float>(i) / last, &position, &direction);
        ExpectNear(direction, {0.6f, 0.0f, 0.8f});
    }
}

TEST_F(Curve, FollowsItsPoints)
{
    AddPoint({0.0f, 0.0f, 0.0f}, true);
    RQXCurvePoint* end = AddPoint({10.0f, 0.0f, 0.0f});
    EXPECT_EQ(curve->GetCurveLength(), 10.0f);
    EXPECT_EQ(end->GetParentEntity(), curve);
    end->MoveBy({10.0f, 0.0f, 0.0f});
    EXPECT_EQ(end->GetDistanceOnCurve(), 20.0f);
    JxVec3 position;
    // Evaluated before the move as well, so that results the curve may have kept are put to the
    // test.
    curve->EvaluateAtLocal(1.0f, &position);
    curve->SetLocation({5.0f, 0.0f, 0.0f}, nullptr, true); // the points stay
    curve->EvaluateAtLocal(1.0f, &position);
    // The end stays at 20 in the world, which is 20 - 5 = 15 in the frame of the moved curve.
    ExpectNear(position, {15.0f, 0.0f, 0.0f});

    EXPECT_EQ(curve->AddPoint(end), -17);
    auto* middle = Create<RQXCurvePoint>(QXClassIds::CurvePoint);
    // The new point goes in front of the one named first.
    EXPECT_EQ(curve->InsertPoint(end, middle), 0);
    EXPECT_EQ(curve->PointAt(1), middle);
    context->DestroyObject(end);
    EXPECT_EQ(curve->PointCount(), 2);
    // The middle point was never moved and shares the origin with the start, so nothing is left to
    // measure without the end.
    EXPECT_EQ(curve->GetCurveLength(), 0.0f);
    EXPECT_EQ(curve->RemovePoint(middle), 0);
    EXPECT_EQ(middle->GetOwnerCurve(), nullptr);
    EXPECT_EQ(curve->RemovePoint(middle), -1);

    RQXCurvePoint* start = curve->PointAt(0);
    curve->RemoveAllPoints();
    start->AttachToParent(nullptr);
    context->DestroyObject(curve);
    EXPECT_EQ(start->GetOwnerCurve(), nullptr);
    // Moving a point tells its curve, so a point that still knew the destroyed one would reach for
    // it here.
    start->MoveBy({1.0f, 0.0f, 0.0f});
}

TEST_F(Curve, FollowsPointsThatHangOnSomethingElse)
{
    AddPoint({0.0f, 0.0f, 0.0f}, true);
    RQXCurvePoint* const end = AddPoint({10.0f, 0.0f, 0.0f});
    RQX3dEntity* const hook = CreateEntity();
    // Changing the parent keeps the point's place in the world and its membership in the curve.
    end->AttachToParent(hook);
    JxVec3 position;
    curve->EvaluateAt(1.0f, &position);
    ExpectNear(position, {10.0f, 0.0f, 0.0f});
    hook->MoveBy({0.0f, 5.0f, 0.0f});
    curve->EvaluateAt(1.0f, &position);
    ExpectNear(position, {10.0f, 5.0f, 0.0f}, "hook");
    // Only the start moves along now, as the end has another parent.
    curve->MoveBy({-10.0f, 0.0f, 0.0f});
    curve->EvaluateAt(1.0f, &position);
    ExpectNear(position, {10.0f, 5.0f, 0.0f}, "rope");
    EXPECT_EQ(curve->GetBox(false).max.y, 5.0f);

    RQX3dEntity* const group = CreateEntity();
    curve->AttachToParent(group);
    EXPECT_EQ(group->GetSubtreeBox(false).max.y, 5.0f);
    // Nothing in the group has moved itself, yet its box has to grow because the curve reaches for
    // a point outside.
    hook->MoveBy({0.0f, 5.0f, 0.0f});
    EXPECT_EQ(group->GetSubtreeBox(false).max.y, 10.0f);
}

TEST_F(Curve, PointsBelongToOneCurve)
{
    AddSquare();
    const std::unique_ptr<QXChunk> state = QXSaveObjectState(curve, WholeState);
    auto* const other = Create<RQXCurve>(QXClassIds::Curve);
    RQXCurvePoint* const taken = curve->PointAt(1);
    // Adding a point to a second curve takes it from the first. The corner at (10, 0, 0) goes, so
    // the first side left is the diagonal, sqrt(200).
    EXPECT_EQ(other->AddPoint(taken), 0);
    EXPECT_EQ(taken->GetOwnerCurve(), other);
    EXPECT_EQ(curve->PointCount(), 3);
    EXPECT_FLOAT_EQ(curve->GetCurveLength(), std::sqrt(200.0f) + 10.0f);

    // Loading brings the point back from the other curve; the same state loaded into the other
    // curve then takes the four points away from this one.
    EXPECT_EQ(QXLoadObjectState(curve, state.get()), 0);
    EXPECT_EQ(taken->GetOwnerCurve(), curve);
    EXPECT_EQ(other->PointCount(), 0);
    EXPECT_FLOAT_EQ(curve->GetCurveLength(), 30.0f);

    EXPECT_EQ(QXLoadObjectState(other, state.get()), 0);
    EXPECT_EQ(curve->PointCount(), 0);
    ASSERT_EQ(other->PointCount(), 4);
    EXPECT_FLOAT_EQ(other->GetCurveLength(), 30.0f);
    // Shortens the last side from 10 to 5, which the new owner must notice.
    other->PointAt(3)->MoveBy({5.0f, 0.0f, 0.0f});
    EXPECT_FLOAT_EQ(other->GetCurveLength(), 25.0f);
}

TEST_F(Curve, BendsWithTheTangentsOfItsPoints)
{
    AddPoint({0.0f, 0.0f, 0.0f});
    RQXCurvePoint* middle = AddPoint({10.0f, 0.0f, 0.0f});
    AddPoint({10.0f, 0.0f, 20.0f});
    JxVec3 in, out;
    // With tension, continuity and bias at 0, both tangents are half the way from the point before
    // to the one behind: (10, 0, 20) / 2.
    ASSERT_EQ(curve->GetPointTangents(middle, &in, &out), 0);
    ExpectNear(in, {5.0f, 0.0f, 10.0f});
    ExpectNear(out, {5.0f, 0.0f, 10.0f});
    // The incoming tangent takes (1 - 0.5) * (1 - 0.5) / 2 = 0.125 of the way before and 0.5 * 1.5
    // / 2 = 0.375 of the way behind, so 1.25 and 7.5. The outgoing one has the two parts
    // exchanged.
    middle->SetTcbContinuity(0.5f);
    middle->SetTcbTension(0.5f);
    curve->GetTangentsAt(1, &in, &out);
    ExpectNear(in, {1.25f, 0.0f, 7.5f});
    ExpectNear(out, {3.75f, 0.0f, 2.5f});
    curve->GetTangentsAt(0, &in, &out);
    ExpectNear(out, {5.0f, 0.0f, 0.0f}, "at the end");

    // Half of the way before and 1.5 times the way behind, which a bias of -0.5 gives
    middle->SetTcbContinuity(0.0f);
    middle->SetTcbTension(0.0f);
    EXPECT_EQ(curve->SetTangentsAt(1, {2.5f, 0.0f, 15.0f}, {2.5f, 0.0f, 15.0f}), 0);
    EXPECT_FLOAT_EQ(middle->GetTcbBias(), -0.5f);
    middle->SetTcbTension(1.0f);
    // The factor 1 - tension is 0 here, so no bias can be worked out from the tangents and it
    // becomes 0.
    curve->SetTangentsAt(1, {1.0f, 0.0f, 0.0f}, {1.0f, 0.0f, 0.0f});
    EXPECT_EQ(middle->GetTcbBias(), 0.0f) << "no bias bends a point of full tension";

    const JxVec3 own = {1.0f, 2.0f, 3.0f};
    // Comes before writing, since a point with automatic tangents has its own replaced at the next
    // update, as the lines below show.
    middle->SetAutoTangents(false);
    middle->WriteTangents(&own, &own);
    EXPECT_GT(curve->GetCurveLength(), 30.0f);
    middle->ReadTangents(&in, nullptr);
    EXPECT_EQ(in, own);
    middle->SetAutoTangents(true);
    middle->NotifyCurve();
    // Called for its effect: the update it causes writes the automatic tangents into the point.
    // They are zero, as the tension is still 1.
    curve->GetCurveLength();
    middle->ReadTangents(&in, nullptr);
    EXPECT_EQ(in, JxZeroVec3);
    EXPECT_EQ(curve->GetTangentsAt(3, &in, &out), -1);
    EXPECT_EQ(curve->GetPointTangents(nullptr, &in, &out), -1);
}

TEST_F(Curve, IsSmoothedByItsFit)
{
    AddSquare();
    curve->CloseCurve();
    // The neighbours of (0, 0, 0) are (10, 0, 0) and (0, 0, 10), with their middle at (5, 0, 5).
    // The other corners arrive at the same place, so the curve shrinks to a point.
    curve->SetFitCoefficient(1.0f); // each corner moves into the middle
    EXPECT_NEAR(curve->GetCurveLength(), 0.0f, 1e-4f);
}

TEST_F(Curve, IsDrawnAsLines)
{
    context->SetInterfaceMode(1, nullptr, 0);
    curve->SetSegmentCount(10);
    curve->SetVisibility(1);
    QXMesh* mesh = curve->GetActiveMesh();
    ASSERT_NE(mesh, nullptr);
    EXPECT_STREQ(mesh->GetName(), "RoadLineMesh");
    EXPECT_EQ(mesh->GetVertexCount(), 11) << "all in one place";

    AddPoint({0.0f, 0.0f, 0.0f});
    AddPoint({30.0f, 0.0f, 0.0f}, true);
    AddPoint({40.0f, 0.0f, 0.0f});
    curve->SetLineColour({1.0f, 0.0f, 0.0f, 1.0f});
    EXPECT_EQ(curve->GetActiveMesh(), mesh);
    // The first segment covers 30 of 40, so it gets 7.5 of the ten lines, cut to 7, and the
    // straight one needs a single line.
    EXPECT_EQ(mesh->GetLineCount(), 8); // three quarters of ten, and a straight one
    EXPECT_EQ(mesh->GetVertexCount(), 9);
    EXPECT_EQ(mesh->GetVertexColor(4), 0xFFFF0000);
    EXPECT_EQ(curve->GetBox(true).max.x, 40.0f);
    EXPECT_TRUE(mesh->IsShown());

    // It comes into view with its points, even when these aren't drawn.
    FakeRenderContext view(*manager);
    view.rasterizerContext->SetTransform(QXTransformKind::Projection,
                                         JxMat4::MakeOrthoProjection(0.01f, 1.0f, -10.0f, 10.0f));
    // Moves the points but not the curve, whose own place would say nothing about whether it is in
    // view.
    const auto movePoints = [&](float distance) {
        for (int i = 0; i < curve->PointCount(); ++i)
            curve->PointAt(i)->MoveBy({distance, 0.0f, 0.0f});
    };
    movePoints(1000.0f);
    EXPECT_FALSE(curve->TestFrustum(&view, 0));
    movePoints(-1000.0f);
    EXPECT_TRUE(curve->TestFrustum(&view, 0));

    // A hidden curve catches up when it is needed again.
    RQX3dEntity* above = CreateEntity();
    curve->AttachToParent(above);
    // Hides the curve through its parent. Its length must be right meanwhile, and its box once it
    // is shown again.
    above->SetVisibility(2);
    curve->PointAt(2)->MoveBy({10.0f, 0.0f, 0.0f});
    EXPECT_EQ(curve->GetCurveLength(), 50.0f);
    above->SetVisibility(1);
    EXPECT_EQ(curve->GetBox(true).max.x, 50.0f);

    context->SetInterfaceMode(0, nullptr, 0);
    // The number of lines asked for is cut down, so that the mesh stays below 65536 vertices.
    curve->SetSegmentCount(2000000000);
    curve->RefreshLineMesh();
    EXPECT_LT(mesh->GetVertexCount(), 65536);
    EXPECT_FALSE(mesh->IsShown());
}

TEST_F(Curve, ComesBackFromFilesWithItsPoints)
{
    AddSquare();
    curve->CloseCurve();
    curve->SetSegmentCount(20);
    RQXCurvePoint* point = curve->PointAt(2);
    const JxVec3 out = {1.0f, 2.0f, 3.0f};
    point->SetAutoTangents(false);
    point->WriteTangents(nullptr, &out);
    // Brings the curve up to date before saving; the tangent written by hand has to survive this.
    curve->GetCurveLength();
    const TempFolder folder;
    ASSERT_EQ(SaveObjects(folder.File("scene.zko"), {curve}), 0);
    const SceneFileReader file(folder.File("scene.zko"));
    // The line mesh is left out of the file, as it can be made again from the points.
    EXPECT_EQ(file.Count(QXClassIds::Mesh), 0);
    RQXCurve* loaded = nullptr;
    for (QXObject* object : file.LoadInto(*context)) {
        if (object->ClassId() == QXClassIds::Curve)
            loaded = static_cast<RQXCurve*>(object);
    }
    ASSERT_NE(loaded, nullptr);
    ASSERT_EQ(loaded->PointCount(), 4);
    // The originals still live in the same context, so the loaded curve must have points of its
    // own and not find the old ones.
    EXPECT_NE(loaded->PointAt(2), point);
    EXPECT_EQ(loaded->PointAt(2)->GetOwnerCurve(), loaded);
    JxVec3 loadedOut;
    loaded->PointAt(2)->ReadTangents(nullptr, &loadedOut);
    EXPECT_EQ(loadedOut, out);
    EXPECT_FALSE(loaded->IsOpen());
    EXPECT_EQ(loaded->GetSegmentCount(), 20);
    EXPECT_FLOAT_EQ(loaded->GetCurveLength(), 40.0f);
}

TEST_F(Curve, ReturnsToAnEarlierState)
{
    AddSquare();
    const std::unique_ptr<QXChunk> state = QXSaveObjectState(curve, WholeState);
    // Keeps the id and not the pointer, because loading the state destroys the added point.
    const QXObjectId added = AddPoint({50.0f, 0.0f, 0.0f})->GetId();
    curve->PointAt(1)->SetLocation({20.0f, 0.0f, 0.0f});
    EXPECT_EQ(QXLoadObjectState(curve, state.get()), 0);
    EXPECT_EQ(curve->PointCount(), 4);
    EXPECT_EQ(context->GetObject(added), nullptr);
    EXPECT_EQ(curve->GetCurveLength(), 30.0f);

    // Announces 1000 ids without writing them. Loading must fail before it touches the points the
    // curve has.
    const std::unique_ptr<QXChunk> damaged = MakeChunk(10, [](QXChunk& chunk) {
        chunk.BeginSection(0xFFC00000);
        chunk.BeginIdRun(1000);
    });
    EXPECT_EQ(curve->LoadState(damaged.get(), nullptr), -22);
    EXPECT_EQ(curve->PointCount(), 4);

    // A new export brings new points.
    while (curve->PointCount() > 0)
        context->DestroyObject(curve->PointAt(0));
    AddSquare();
    // The state names points that are gone, and the four new ones have to stay.
    EXPECT_EQ(QXLoadObjectState(curve, state.get()), 0);
    EXPECT_EQ(curve->PointCount(), 4);
}

TEST_F(Curve, CopiesHavePointsAndLinesOfTheirOwn)
{
    AddSquare();
    curve->SetVisibility(1);
    auto* copy = static_cast<RQXCurve*>(context->CopyObject(curve));
    ASSERT_NE(copy, nullptr);
    ASSERT_EQ(copy->PointCount(), 4);
    for (int i = 0; i < 4; ++i) {
        EXPECT_NE(copy->PointAt(i), curve->PointAt(i));
        EXPECT_EQ(copy->PointAt(i)->GetOwnerCurve(), copy);
        EXPECT_EQ(copy->PointAt(i)->GetParentEntity(), copy);
    }
    EXPECT_EQ(copy->GetCurveLength(), 30.0f);
    EXPECT_NE(copy->GetActiveMesh(), curve->GetActiveMesh());
    EXPECT_EQ(copy->MeshCount(), 1);
    // One mesh for each curve: the original's wasn't copied in addition to the one the copy draws
    // with.
    EXPECT_EQ(context->CountObjectsOfClass(QXClassIds::Mesh), 2);
}
} // namespace
