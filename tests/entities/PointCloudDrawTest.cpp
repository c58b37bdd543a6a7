/*
 * Draws point clouds into fake render contexts and checks the vertices and states that reach the
 * rasterizer. BuildSquare makes the points, and Draw clears the shared recorder, draws the cloud
 * and joins the vertices of the recorded draws into one list. The tests compare this list with the
 * points expected for a display level, a projection, an attribute or a selection. Since the
 * recorder is one for all contexts, a draw in one view wipes what another has left there. Buffers
 * are kept per view between frames, so several tests change the cloud after drawing and look
 * again. The last test feeds damaged states to the loader and uses whatever comes out.
 */
#include "entities/pointcloud/RQX3dPointCloud.h"

#include "Sources/files/QXChunk.h"
#include "geometry/material/QXMaterial.h"
#include "geometry/mesh/QXMesh.h"
#include "render/QXRenderSettings.h"
#include "render/rasterizer/QXRenderStates.h"
#include "tests/support/RenderEngineTest.h"

#include <cmath>
#include <cstring>
#include <random>
#include <set>

namespace {
using State = QXRenderStateId;

class PointCloudDrawing : public RenderEngineTest
{
protected:
    PointCloudDrawing()
    {
        cloud = Create<RQX3dPointCloud>(QXClassIds::PointCloud, "Scan");
        // All in the first frame, however busy the machine is
        manager->GetSettings().pointsMaxFillTime = 1e6f;
        // A scale of 0.001 shows x and y from -1000 to 1000, so the largest square used here, 200
        // wide, is in view as a whole.
        view.rasterizerContext->SetTransform(QXTransformKind::Projection,
                                             JxMat4::MakeOrthoProjection(0.001f, 1.0f, -1000.0f, 1000.0f));
    }

    /// A square of points, from 0 to the side.
    void BuildSquare(int side)
    {
        std::vector<JxVec3> positions;
        // Point i lies at (i % side, i / side): with a side of 2, point 2 is at (0, 1) and point 3
        // at (1, 1). Later tests count on this order when they colour single points.
        for (int i = 0; i < side * side; ++i)
            positions.push_back({static_cast<float>(i % side), static_cast<float>(i / side), 0.0f});
        JxVec3 precision;
        cloud->BuildFromArrays(side * side, positions.data(), nullptr, nullptr, nullptr, precision);
    }

    std::vector<RecordedVertex> Draw() { return DrawIn(view); }
    // Drawing must report success even if it records nothing, as for an empty cloud. Points are
    // the one primitive allowed here, so a selection shown as meshes has to be drawn without this
    // helper.
    std::vector<RecordedVertex> DrawIn(FakeRenderContext& drawn)
    {
        RasterizerRecorder::Instance().draws.clear();
        EXPECT_TRUE(cloud->Draw(&drawn, 0));
        std::vector<RecordedVertex> vertices;
        for (const RecordedDraw& draw : RasterizerRecorder::Instance().draws) {
            EXPECT_EQ(draw.type, QXPrimitiveType::PointList);
            vertices.insert(vertices.end(), draw.vertices.begin(), draw.vertices.end());
        }
        return vertices;
    }
    // Needs at least one recorded draw. The reference is good until the recorder is cleared by the
    // next Draw.
    static const RecordedDraw& LastDraw() { return RasterizerRecorder::Instance().draws.back(); }
    // Counts different positions, so a point that is drawn twice counts once.
    static int CountPlaces(const std::vector<RecordedVertex>& vertices)
    {
        std::set<std::pair<float, float>> places;
        for (const RecordedVertex& vertex : vertices)
            places.emplace(vertex.position.x, vertex.position.y);
        return static_cast<int>(places.size());
    }

    RQX3dPointCloud* cloud;
    FakeRenderContext view{*manager};
};

TEST_F(PointCloudDrawing, EachLevelShowsItsPart)
{
    EXPECT_TRUE(Draw().empty());
    BuildSquare(200);
    manager->GetSettings().pointsPerVertexBuffer = 1; // as small as buffers may be
    // A half, a quarter and an eighth of the 40000 points, less one: 20000 - 1, 10000 - 1 and 5000
    // - 1.
    const int counts[] = {40000, 19999, 9999, 4999};
    for (int level = 0; level < 4; ++level) {
        cloud->SetDisplayLevel(level);
        const std::vector<RecordedVertex> vertices = Draw();
        EXPECT_EQ(static_cast<int>(vertices.size()), counts[level]);
        // As many places as vertices means that no point is drawn twice, although the levels are
        // spread over several buffers.
        EXPECT_EQ(CountPlaces(vertices), counts[level]);
        EXPECT_EQ(manager->GetSettings().pointsDrawn, counts[level]);
        for (const RecordedDraw& draw : RasterizerRecorder::Instance().draws)
            EXPECT_LE(draw.vertices.size(), 8192u);
    }
    EXPECT_GT(cloud->GetDrawGroupCount(), 4);
    // More than the 40000 points, so that they fit into a single buffer.
    manager->GetSettings().pointsPerVertexBuffer = 100000;
    cloud->SetDisplayLevel(0);
    EXPECT_EQ(Draw().size(), 40000u);
    EXPECT_EQ(manager->GetSettings().pointsBuffersDrawn, 1);
}

TEST_F(PointCloudDrawing, BuffersAreFilledOverSeveralFrames)
{
    BuildSquare(200);
    manager->GetSettings().pointsPerVertexBuffer = 1;
    manager->GetSettings().pointsMaxFillTime = -1.0f; // one buffer in each frame
    const std::size_t drawn = Draw().size();
    EXPECT_GT(drawn, 4999u); // the coarsest level stands in for the others
    EXPECT_LT(drawn, 20000u);
    // The missing buffers get their turn one by one, until the whole cloud is there.
    for (int frame = 0; frame < 30; ++frame)
        Draw();
    EXPECT_EQ(Draw().size(), 40000u);

    // Also while they change in each frame, and two views fill theirs in turn
    FakeRenderContext other{*manager};
    other.rasterizerContext->SetTransform(QXTransformKind::Projection,
                                          view.rasterizerContext->GetProjectionMatrix());
    auto* const material = Create<QXMaterial>(QXClassIds::Material);
    cloud->SetMaterial(material);
    cloud->SetUseMaterialColor(true);
    constexpr int frames = 20;
    for (int frame = 0; frame <= frames; ++frame) {
        // Red rises from 0 in the first frame by 1 / 20 in each frame. The changed colour makes
        // the filled buffers out of date before the slow filling has got round to them all.
        material->SetDiffuse({static_cast<float>(frame) / frames, 0.0f, 0.0f, 1.0f});
        Draw();
        DrawIn(other);
    }
    // Red 0 was the colour of the first frame alone, so a vertex without red would come from a
    // buffer that was not filled again in 20 frames. Slightly older colours are accepted.
    for (FakeRenderContext* drawn : {&view, &other}) {
        for (const RecordedVertex& vertex : DrawIn(*drawn))
            ASSERT_GT(JxColor::FromARGB(vertex.diffuse).r, 0.0f);
    }
}

TEST_F(PointCloudDrawing, OnlyWhatIsInViewIsDrawn)
{
    BuildSquare(200);
    manager->GetSettings().pointsPerVertexBuffer = 1;
    cloud->SetLocation({-150.0f, 0.0f, 0.0f});
    // From -10 to 10
    view.rasterizerContext->SetTransform(QXTransformKind::Projection,
                                         JxMat4::MakeOrthoProjection(0.1f, 1.0f, -1000.0f, 1000.0f));
    const std::vector<RecordedVertex> vertices = Draw();
    // Groups of points are left out as a whole. Those at the border bring some points from
    // outside, so the number drawn is only bounded, and the visible ones are counted below.
    EXPECT_LT(vertices.size(), 20000u);
    int inView = 0;
    // Recorded positions are those within the cloud. With the cloud at -150, the view from -10 to
    // 10 covers x from 140 to 160, which is 21 columns, and y from 0 to 10, which is 11 rows.
    for (const RecordedVertex& vertex : vertices)
        inView += vertex.position.x > 139.5f && vertex.position.x < 160.5f && vertex.position.y < 10.5f;
    EXPECT_EQ(inView, 21 * 11);
    // The points now run from x = 100 to 299, all beyond the right border at 10.
    cloud->SetLocation({100.0f, 0.0f, 0.0f});
    EXPECT_TRUE(Draw().empty());
}

TEST_F(PointCloudDrawing, VerticesHoldTheAttributes)
{
    BuildSquare(2);
    EXPECT_EQ(Draw().size(), 4u);
    // Attributes are enabled before they are set, since values given to a disabled one are lost.
    cloud->EnableColors(true);
    cloud->SetPointColor(3, 0xFFFF0000);
    cloud->EnableNormals(true);
    cloud->SetPointNormal(3, JxAxisZ);
    cloud->EnableLighting(true);
    const int heat = cloud->AddAttribute({CloudAttributeKind::Float, "Heat", 0, 4});
    cloud->EnableAttribute(heat, true);
    cloud->SetAttributeFloat(3, heat, 36.5f);
    // Draws again for each question, so it sees the latest change, and LastDraw then refers to
    // this draw. The vertex is returned by value because the list ends with the call.
    const auto pointAt = [&](float x, float y) {
        for (const RecordedVertex& vertex : Draw()) {
            if (std::abs(vertex.position.x - x) < 0.1f && std::abs(vertex.position.y - y) < 0.1f)
                return vertex;
        }
        ADD_FAILURE() << "no point";
        return RecordedVertex();
    };
    // Colours are kept in 16 bits, with five for red: 0xFF loses its low three bits and comes back
    // as 0xF8.
    EXPECT_EQ(pointAt(1.0f, 1.0f).diffuse, 0xFFF80000u);
    EXPECT_GT(pointAt(1.0f, 1.0f).normal.z, 0.99f);
    EXPECT_EQ(pointAt(1.0f, 1.0f).coordinates[0].x, 36.5f);
    // A point without a colour of its own is black once colours are enabled.
    EXPECT_EQ(pointAt(0.0f, 1.0f).diffuse, 0xFF000000u);
    EXPECT_EQ(LastDraw().State(State::Lighting), 1u);

    // The buffers are filled by now, so the change has to reach them too.
    cloud->SetPointColor(2, 0xFF0000FF);
    EXPECT_EQ(pointAt(0.0f, 1.0f).diffuse, 0xFF0000F8u);
    cloud->SetPivot({1.0f, 1.0f, 0.0f});
    // With the pivot at (1, 1), the red point 3 has moved to the origin of the cloud.
    EXPECT_EQ(pointAt(0.0f, 0.0f).diffuse, 0xFFF80000u);
    auto* const material = Create<QXMaterial>(QXClassIds::Material);
    material->SetDiffuse({0.0f, 1.0f, 0.0f, 1.0f});
    cloud->SetMaterial(material);
    cloud->SetUseMaterialColor(true);
    // The material's colour takes the place of the point's own and is not cut to 16 bits, so green
    // is a full 0xFF.
    EXPECT_EQ(pointAt(0.0f, 0.0f).diffuse, 0xFF00FF00u);
    cloud->EnableColors(false);
    EXPECT_EQ(pointAt(0.0f, 0.0f).diffuse, 0xFF00FF00u);
}

TEST_F(PointCloudDrawing, EveryViewShowsThePresentPoints)
{
    BuildSquare(5);
    auto* const material = Create<QXMaterial>(QXClassIds::Material);
    cloud->SetMaterial(material);
    CloudSelection* const selection = cloud->AddSelection("Corner", 100);
    selection->SetMaterial(material);
    selection->SetUseMaterialColor(true);
    // The box takes its upper corner first. A side of 2.5 holds the points from 0 to 2 in x and y,
    // nine of them, and 1.5 holds four.
    const auto select = [&](float side) {
        cloud->SelectInBox({{side, side, 0.0f}, {-side, -side, 0.0f}}, selection, true);
    };
    FakeRenderContext other{*manager};
    other.rasterizerContext->SetTransform(QXTransformKind::Projection,
                                          view.rasterizerContext->GetProjectionMatrix());
    // The steps build on each other and must run in this order: the single colour, for instance,
    // needs colours to be enabled by the step before.
    const std::function<void()> changes[] = {
        [&] { select(2.5f); },
        [&] { cloud->EnableColors(true); },
        [&] { cloud->SetPointColor(3, 0xFFFF0000); },
        [&] {
            cloud->SetPivot({1.0f, 2.0f, 0.0f});
        },
        [&] { select(1.5f); },
        [&] {
            material->SetDiffuse({0.0f, 0.0f, 1.0f, 1.0f});
        },
        [&] { cloud->SetUseMaterialColor(true); },
        [&] {
            material->SetDiffuse({0.0f, 1.0f, 0.0f, 1.0f});
        },
    };
    for (const auto& change : changes) {
        SCOPED_TRACE(&change - changes);
        change();
        // A new context has no buffers from earlier steps, so what it shows is the measure for the
        // two old ones. Vertices are compared in order, not just as a set.
        FakeRenderContext fresh{*manager};
        fresh.rasterizerContext->SetTransform(QXTransformKind::Projection,
                                              view.rasterizerContext->GetProjectionMatrix());
        const auto look = [&](FakeRenderContext& drawn) {
            std::vector<std::tuple<float, float, std::uint32_t>> points;
            for (const RecordedVertex& vertex : DrawIn(drawn))
                points.emplace_back(vertex.position.x, vertex.position.y, vertex.diffuse);
            return points;
        };
        const auto expected = look(fresh);
        EXPECT_EQ(look(view), expected);
        EXPECT_EQ(look(other), expected);
    }
    EXPECT_EQ(Draw()[0].diffuse, 0xFF00FF00u);
}

TEST_F(PointCloudDrawing, PlanesClipThePointsAlone)
{
    BuildSquare(2);
    // More planes than the four supported are cut down, not refused.
    cloud->SetClipPlaneCount(9);
    EXPECT_EQ(cloud->GetClipPlaneCount(), 4);
    cloud->SetClipPlaneCount(2);
    Draw();
    // One bit for each plane: two planes give binary 11, which is 3.
    EXPECT_EQ(LastDraw().State(State::ClipPlanes), 3u);
    // Selections are drawn after the points, so the last draw is now the selection's, and the
    // planes must be off again for it.
    cloud->SelectInBox(cloud->GetBox(true), cloud->AddSelection("All", 10), true);
    Draw();
    EXPECT_EQ(LastDraw().State(State::ClipPlanes), 0u);
}

TEST_F(PointCloudDrawing, SelectionsAreDrawnOverThePoints)
{
    BuildSquare(10);
    CloudSelection* const selection = cloud->AddSelection("Corner", 100);
    cloud->SelectInBox({{2.0f, 2.0f, 0.0f}, {0.0f, 0.0f, 0.0f}}, selection, true);
    // The box holds 3 * 3 points, which are drawn a second time on top of the 100.
    EXPECT_EQ(Draw().size(), 109u);
    cloud->ShowPoints(false);
    EXPECT_EQ(Draw().size(), 9u);
    EXPECT_EQ(CountPlaces(Draw()), 9);
    cloud->SelectInBox({{3.0f, 3.0f, 0.0f}, {0.0f, 0.0f, 0.0f}}, selection, true);
    EXPECT_EQ(CountPlaces(Draw()), 16);

    auto* const material = Create<QXMaterial>(QXClassIds::Material);
    material->SetDiffuse({1.0f, 0.0f, 0.0f, 1.0f});
    selection->SetMaterial(material);
    selection->SetUseMaterialColor(true);
    // The points are hidden, so the first vertex belongs to the selection.
    EXPECT_EQ(Draw()[0].diffuse, 0xFFFF0000u) << "on points without colours";
    selection->SetUseMaterialColor(false);
    EXPECT_NE(Draw()[0].diffuse, 0xFFFF0000u);

    auto* const mesh = Create<QXMesh>(QXClassIds::Mesh);
    selection->SetMesh(mesh);
    selection->SetDisplayMode(CloudSelectionMode::Meshes);
    mesh->SetVertexCount(3);
    mesh->SetVertexPosition(1, JxAxisX);
    mesh->SetVertexPosition(2, JxAxisY);
    mesh->SetFaceCount(1);
    mesh->SetFaceVertexIndices(0, 0, 1, 2);
    cloud->SetLocation({5.0f, 0.0f, 0.0f});
    // Called directly, because Draw accepts nothing but point lists. One mesh is drawn for each of
    // the 4 * 4 selected points, and its world matrix must include the cloud's location.
    RasterizerRecorder::Instance().draws.clear();
    cloud->Draw(&view, 0);
    ASSERT_EQ(RasterizerRecorder::Instance().draws.size(), 16u);
    EXPECT_GE(LastDraw().world.GetRow(3).x, 5.0f);
    // The selection has to forget the mesh, or the next draw would use a destroyed object.
    context->DestroyObject(mesh);
    EXPECT_EQ(selection->GetMesh(), nullptr);
    selection->Show(false);
    EXPECT_TRUE(Draw().empty());
}

TEST_F(PointCloudDrawing, DamagedStatesLeaveACloudThatWorks)
{
    BuildSquare(30);
    cloud->EnableColors(true);
    cloud->EnableAttribute(cloud->AddAttribute({CloudAttributeKind::Integer, "Code", 7, 4}), true);
    cloud->AddSelection("Some", 50);
    const std::unique_ptr<QXChunk> state = cloud->SaveState(nullptr, ~0u);
    // The first call, without a buffer, just tells the size; the second one writes the bytes.
    std::vector<std::uint8_t> source(state->SaveSerialized(nullptr));
    state->SaveSerialized(source.data());

    // A fixed seed gives the same damage in each run, so the traced round number is enough to find
    // a failure again.
    std::mt19937 random(1);
    int refused = 0;
    for (int round = 0; round < 300; ++round) {
        SCOPED_TRACE(round);
        std::vector<std::uint8_t> bytes = source;
        // The limit is drawn anew on each pass. It is at least 1 and at most 4, so one to four
        // words are changed, and fewer are likelier than more.
        for (unsigned i = 0; i < 1 + random() % 4; ++i) {
            constexpr std::uint32_t values[] = {0, 1, 0x240, 0xFF08, 0x7FFFFFFF, 0x80000000, 0xFFFFFFFF};
            // Most words are nodes of the tree: half of the damage goes to what stands before and behind.
            const std::size_t words = bytes.size() / 4;
            // The second choice takes one of the last 300 words or, past the end, one of the first
            // 100: with 2000 words, 1700 + 350 wraps round to word 50.
            const std::size_t word =
                random() % 2 == 0 ? random() % words : (words - 300 + random() % 400) % words;
            std::memcpy(bytes.data() + 4 * word, &values[random() % std::size(values)], 4);
        }
        const std::unique_ptr<QXChunk> chunk = QXNewChunk(QXClassIds::PointCloud);
        if (!chunk->LoadSerialized(bytes.data(), bytes.size()))
            continue;
        auto* const loaded = Create<RQX3dPointCloud>(QXClassIds::PointCloud);
        refused += loaded->LoadState(chunk.get(), nullptr) != 0 ? 1 : 0;
        // Also after a refused load: the cloud must still draw, answer questions and save itself,
        // whatever part of the state it has taken in.
        loaded->Draw(&view, 0);
        loaded->IntersectRay({1.0f, 1.0f, 9.0f}, {1.0f, 1.0f, 0.0f}, nullptr);
        loaded->SelectInSphere({{3.0f, 3.0f, 0.0f}, 5.0f}, loaded->AddSelection("Found", 1000), true);
        loaded->GetPointColor(7);
        if (CloudIterator* const iterator = loaded->MakeIterator()) {
            // Index 4 is the added attribute, behind the four that a cloud has from the start.
            while (iterator->NextPoint())
                loaded->GetAttributeInt(iterator->GetPointIndex(), 4);
        }
        EXPECT_NE(loaded->SaveState(nullptr, ~0u), nullptr);
        context->DestroyObject(loaded);
    }
    // If hardly a state were refused, the damage would not be reaching the checks of the loader,
    // and the rounds above would show little.
    EXPECT_GT(refused, 30);
}
} // namespace
