/*
 * Runs render contexts through whole frames and checks the draws and calls that a recording
 * rasterizer has noted, along with return codes, picking and window sizes. The fixture opens one
 * view on a window of 200 by 100 pixels; tests attach a camera and shapes to it, and DrawFrame
 * then empties the recorder, renders and returns the draws. Names put into the recorder's refused
 * set make those rasterizer calls fail. Draw callbacks and pressed keys reach the engine through
 * plain functions, so what they do is kept in the globals onDraw and pressedKeys, which a test
 * fills before it renders.
 */
#include "render/RQXRenderContext.h"

#include "Sources/QXEngine.h"
#include "behavior/parameters/QXParameter.h"
#include "behavior/scenes/QXLevel.h"
#include "entities/RQXCamera.h"
#include "entities/RQXLight.h"
#include "entities/characters/RQXCharacter.h"
#include "entities/curves/RQXCurve.h"
#include "entities/curves/RQXCurvePoint.h"
#include "entities/pointcloud/RQX3dPointCloud.h"
#include "entities/sprites/RQX2dEntity.h"
#include "entities/sprites/RQXSprite3D.h"
#include "geometry/material/RQXTexture.h"
#include "geometry/mesh/RQXMesh.h"
#include "mathlib/math/JxTransform.h"
#include "platform/system/SystemBitmap.h"
#include "platform/system/SystemKeys.h"
#include "platform/system/SystemWindow.h"
#include "render/QXMaterialEffect.h"
#include "render/rasterizer/QXRasterizerDriver.h"
#include "tests/support/FakeImageReader.h"
#include "tests/support/RenderEngineTest.h"
#include "tests/support/ScriptedShader.h"

#include <algorithm>
#include <filesystem>
#include <functional>
#include <map>
#include <random>
#include <set>
#include <sstream>

namespace {

using State = QXRenderStateId;
using Options = QXRenderOptions;

/// A view of 200 by 100 pixels.
class RenderContextTest : public RenderEngineTest
{
protected:
    RenderContextTest() : view(Open()) {}

    // Each call makes one more context on the same window. The first one becomes view; tests that
    // compare several views call it again.
    RQXRenderContext* Open()
    {
        return static_cast<RQXRenderContext*>(manager->MakeRenderContext(&window, 0));
    }

    /// Looks along z.
    RQXCamera* AttachCamera(const JxVec3& place)
    {
        auto* const camera = Create<RQXCamera>(QXClassIds::Camera);
        camera->SetLocation(place);
        // A right angle across the width, and twice as wide as high: at distance z the picture
        // reaches z to either side and z / 2 up and down. In 200 by 100 pixels a unit is 10 pixels
        // long at z 10 and 5 pixels at z 20, which the picking tests count on.
        camera->SetViewAngle(1.5707964f);
        camera->SetAspect(2, 1);
        view->AttachObject(camera);
        // Attaching the camera as an object isn't enough to look through it. A second call of this
        // helper moves the viewpoint on to the newer camera.
        view->AttachViewpointToCamera(camera);
        return camera;
    }

    QXMaterial* CreateMaterial(const JxColor& color)
    {
        auto* const material = Create<QXMaterial>(QXClassIds::Material);
        material->SetDiffuse(color);
        return material;
    }

    /// A face of two units that looks back along z.
    QXMesh* CreateTriangle(QXMaterial* material)
    {
        QXMesh* const mesh = Create<QXMesh>(QXClassIds::Mesh);
        mesh->SetVertexCount(3);
        // The long side runs from (-1, 1) to (1, -1), through the origin of the mesh. Picking
        // tests therefore aim a little to the lower left of it, not at the origin itself, which
        // lies on the edge.
        mesh->SetVertexPosition(0, {-1.0f, -1.0f, 0.0f});
        mesh->SetVertexPosition(1, {-1.0f, 1.0f, 0.0f});
        mesh->SetVertexPosition(2, {1.0f, -1.0f, 0.0f});
        mesh->SetFaceCount(1);
        mesh->SetFaceVertexIndices(0, 0, 1, 2);
        mesh->SetFaceMaterial(0, material);
        return mesh;
    }
    // The entity goes into the view but into no level. Tests that pick through the scene have to
    // add it to a level as well.
    RQX3dEntity* AddShape(QXMesh* mesh, const JxVec3& place)
    {
        RQX3dEntity* const entity = CreateEntity();
        entity->SelectMesh(mesh);
        entity->SetLocation(place);
        view->AttachObject(entity);
        return entity;
    }

    // Emptying the recorder first makes the counts hold for this frame alone. The draws are
    // returned as a copy, so that a test can keep them while it renders the next frame. Options of
    // 0 give a usual frame, which is cleared and presented.
    std::vector<RecordedDraw> DrawFrame(std::uint32_t options = 0)
    {
        RasterizerRecorder& recorder = RasterizerRecorder::Instance();
        recorder.calls.clear();
        recorder.draws.clear();
        EXPECT_EQ(view->RenderFrame(options), 0);
        return recorder.draws;
    }

    void Write(const char* name, int value) { context->GetVariableManager()->SetIntValue(name, value); }

    // Has to stay above view: members are initialised in the order of their declaration, and
    // Open() passes the address of the window to the new context.
    SystemWindow window{nullptr, 30, 40, 200, 100, nullptr};
    RQXRenderContext* view;
};

/// A draw callback of the test.
std::function<void()> onDraw;

// Callbacks are registered as plain functions, which can't capture anything. This one passes the
// call on to onDraw, which may hold a lambda with captures. It must be set before such a frame is
// rendered, because calling an empty std::function throws.
void RunOnDraw(QXRenderContext*, RQXRenderObject*, std::intptr_t)
{
    onDraw();
}

/// What can be seen of a draw, whatever else was set up on the way.
std::string Describe(const RecordedDraw& draw)
{
    const bool isTurned = draw.State(State::InverseWinding) != 0;
    const JxVec3 place = draw.world.GetRow(3);
    // The blend factors are put into the text only while blending is on, for otherwise values left
    // by an earlier draw would make equal pictures look different. Source and destination are
    // packed into one number, the source shifted up by four bits.
    const bool isBlended = draw.State(State::AlphaBlend) != 0;
    std::ostringstream text;
    text << place.x << ' ' << place.y << ' ' << place.z << " corners " << draw.indexes.size() << " color "
         << draw.material.diffuse.r << " texture " << draw.textures[0] << " cull "
         << draw.State(State::CullMode) << isTurned << " lit " << draw.State(State::Lighting) << " blend "
         << (isBlended ? draw.State(State::SourceBlend) << 4 | draw.State(State::DestBlend) : 0) << " depth "
         << draw.State(State::DepthWrite) << draw.State(State::DepthFunction) << " z "
         << draw.projection[3][2];
    return text.str();
}

} // namespace

TEST_F(RenderContextTest, DrawsWhatTheCameraSees)
{
    RQXCamera* const camera = AttachCamera({5.0f, 0.0f, 0.0f});
    auto* const light = Create<RQXLight>(QXClassIds::Light);
    light->SetLightKind(QXLightDesc::Directional);
    view->AttachObject(light);
    QXMesh* const mesh = CreateTriangle(CreateMaterial({0.5f, 0.0f, 0.0f, 1.0f}));
    mesh->SetUVLooping(QXWrapMode::UVLooping);
    AddShape(mesh, {5.0f, 0.0f, 10.0f});
    AddShape(mesh, {5.0f, 0.0f, -10.0f}); // behind it

    const std::vector<RecordedDraw> draws = DrawFrame();
    ASSERT_EQ(draws.size(), 1u);
    EXPECT_EQ(draws[0].world.GetRow(3), (JxVec3{5.0f, 0.0f, 10.0f}));
    // The view matrix is the inverse of the camera's, so a camera at x 5 moves the world by -5.
    EXPECT_EQ(draws[0].view.GetRow(3), (JxVec3{-5.0f, 0.0f, 0.0f}));
    EXPECT_EQ(draws[0].projection, JxMat4::MakeProjection(1.5707964f, 2.0f, 1.0f, 4000.0f));
    EXPECT_EQ(draws[0].material.diffuse.r, 0.5f);
    EXPECT_EQ(draws[0].State(State::Lighting), 1u);
    EXPECT_EQ(draws[0].State(State::TextureWrap0), +QXWrapMode::UVLooping);
    EXPECT_EQ(view->ReadRenderState(State::TextureWrap0), 0u) << "pictures over the scene don't go round";
    const RasterizerRecorder& recorder = RasterizerRecorder::Instance();
    EXPECT_EQ(recorder.Count("EnableLight"), 1);
    // Finds the first call of that name. The iterators point into one vector, so comparing them
    // compares the order of the calls.
    const auto place = [&](const char* call) { return std::ranges::find(recorder.calls, call); };
    EXPECT_LT(place("ClearSurface"), place("BeginScene"));
    EXPECT_LT(place("BeginScene"), place("DrawPrimitive"));
    EXPECT_LT(place("EndScene"), place("Present"));
    EXPECT_EQ(view->GetRunningStatistics().drawnMeshes, 1);

    // The camera turns round.
    camera->RotateAround({0.0f, 1.0f, 0.0f}, 3.1415927f);
    // After half a turn on the spot the two shapes change roles: the one at z -10 is drawn and the
    // one at z 10 is left out.
    const std::vector<RecordedDraw> behind = DrawFrame();
    ASSERT_EQ(behind.size(), 1u);
    EXPECT_EQ(behind[0].world.GetRow(3), (JxVec3{5.0f, 0.0f, -10.0f}));

    EXPECT_TRUE(DrawFrame(Options::Default | Options::Skip3d).empty());
    view->DetachObject(light);
    // Destroying the camera must also take it from the view. The frame after that still has to
    // succeed, as DrawFrame expects a result of 0.
    context->DestroyObject(camera);
    EXPECT_EQ(view->AttachedCamera(), nullptr);
    DrawFrame();
    EXPECT_EQ(recorder.Count("EnableLight"), 0);
}

TEST_F(RenderContextTest, DrawsCurvesWhosePointsAreInNoView)
{
    AttachCamera({});
    context->SetInterfaceMode(1, nullptr, 0);
    auto* const curve = Create<RQXCurve>(QXClassIds::Curve);
    for (const float x : {-1.0f, 1.0f}) {
        auto* const point = Create<RQXCurvePoint>(QXClassIds::CurvePoint);
        point->SetLocation({x, 0.0f, 10.0f});
        curve->AddPoint(point);
    }
    // Only the curve is attached. Its line has to be worked out from points that the view itself
    // doesn't know.
    view->AttachObject(curve);
    const std::vector<RecordedDraw> draws = DrawFrame();
    ASSERT_EQ(draws.size(), 1u);
    EXPECT_EQ(draws[0].type, QXPrimitiveType::LineList);
}

TEST_F(RenderContextTest, CharactersBesideThePictureCountAsSeen)
{
    auto* const character = Create<RQXCharacter>(QXClassIds::Character);
    RQX3dEntity* const shape = AddShape(CreateTriangle(nullptr), {});
    shape->AttachToParent(character);
    view->AttachObject(character);
    // The same distances are tried from three places, so the answer can't depend on where in the
    // world the camera stands.
    for (const JxVec3& place : {JxVec3{}, JxVec3{2000.0f, 0.0f, 0.0f}, JxVec3{0.0f, 0.0f, -2000.0f}}) {
        AttachCamera(place);
        // The picture ends 10 units aside, and the character's box reaches 1 unit from it.
        for (const auto& [aside, isSeen] : {std::pair{11.5f, true}, std::pair{14.0f, false}}) {
            character->SetLocation(place + JxVec3{aside, 0.0f, 10.0f});
            // Takes the flag away, so that it is there after the frame only if this frame has set
            // it.
            character->ChangeRenderFlags(0, QX3dRenderFlags::CharacterSeen);
            // Nothing is drawn at either distance. At 11.5 the box begins at 10.5, just outside
            // the picture, and the character still counts as seen; at 14 it begins at 13, which is
            // too far.
            EXPECT_TRUE(DrawFrame().empty());
            EXPECT_EQ((character->GetRenderFlags() & QX3dRenderFlags::CharacterSeen) != 0, isSeen)
                << place.x << ' ' << place.z << ' ' << aside;
        }
    }

    // One looks through the eyes of a hidden character, and past others.
    auto* const other = Create<RQXCharacter>(QXClassIds::Character);
    view->AttachObject(other);
    character->SetVisibility(2);
    RQX3dEntity* const head = CreateEntity();
    head->AttachToParent(character);
    // The camera hangs on the head and the head on the character, so the character counts as seen
    // although it is hidden. The other one has no part in this chain.
    AttachCamera({})->AttachToParent(head);
    for (RQXCharacter* one : {character, other})
        one->ChangeRenderFlags(0, QX3dRenderFlags::CharacterSeen);
    other->SetLocation({0.0f, 0.0f, -1000.0f});
    DrawFrame();
    EXPECT_NE(character->GetRenderFlags() & QX3dRenderFlags::CharacterSeen, 0u);
    EXPECT_EQ(other->GetRenderFlags() & QX3dRenderFlags::CharacterSeen, 0u);
}

TEST_F(RenderContextTest, BatchesShowTheSameAsSingleDraws)
{
    AttachCamera({});
    std::mt19937 random(7);
    // A plain remainder is used because std::mt19937 gives the same numbers everywhere, while the
    // distributions of the standard library may differ between implementations.
    const auto pick = [&](int count) { return static_cast<int>(random() % static_cast<unsigned>(count)); };
    // The first entry stays null, so some of the meshes have no material at all.
    std::vector<QXMaterial*> materials{nullptr};
    for (int i = 1; i < 6; ++i) {
        QXMaterial* const material = CreateMaterial({0.125f * static_cast<float>(i), 0.0f, 0.0f, 1.0f});
        // The materials differ in what may split a batch: 2 and 4 are two-sided, 3 writes no
        // depth, 4 and 5 have a texture, and 5 blends.
        material->SetTwoSided(i % 2 == 0);
        material->SetDepthWrite(i != 3);
        if (i > 3) {
            auto* const texture = Create<RQXTexture>(QXClassIds::Texture);
            texture->Create(4, 4, 32, 0);
            material->SetMainTexture(texture);
        }
        if (i == 5) {
            material->SetAlphaBlend(true);
            material->SetSourceBlend(QXBlendFactor::SourceAlpha);
            material->SetDestBlend(QXBlendFactor::InverseSourceAlpha);
        }
        materials.push_back(material);
    }
    std::vector<QXMesh*> meshes;
    for (int i = 0; i < 12; ++i) {
        QXMesh* const mesh = CreateTriangle(materials[static_cast<std::size_t>(pick(6))]);
        // Every third mesh gets a further pass that adds its colour. It uses one of the materials
        // 1 to 4, so neither null nor the blended one.
        if (i % 3 == 0) {
            const int channel = mesh->AddChannel(materials[static_cast<std::size_t>(1 + pick(4))], true);
            mesh->SetChannelSourceBlend(channel, QXBlendFactor::One);
            mesh->SetChannelDestBlend(channel, QXBlendFactor::One);
        }
        meshes.push_back(mesh);
    }
    for (int i = 0; i < 60; ++i) {
        // The height grows by 0.125 with each entity, so no two share a place and each line of
        // Describe can be told from those of other entities. At z 30 the picture reaches 30 aside
        // and 15 up, so all 60 are in view.
        RQX3dEntity* const entity =
            AddShape(meshes[static_cast<std::size_t>(pick(12))],
                     {static_cast<float>(pick(40) - 20), static_cast<float>(i) * 0.125f, 30.0f});
        entity->SetDrawOrder(pick(3));
        // A negative scale mirrors the entity and turns its winding, which a batch has to take
        // into account for each entity.
        if (pick(4) == 0)
            entity->SetScaling({-1.0f, 1.0f, 1.0f});
    }

    int materialChanges = 0;
    const auto draw = [&](bool batching) {
        Write("QX2_3D/BatchingDisable", !batching);
        std::vector<std::string> seen;
        materialChanges = 0;
        float color = -1.0f;
        for (const RecordedDraw& one : DrawFrame()) {
            seen.push_back(Describe(one));
            // std::exchange returns the colour of the draw before while storing the new one, so
            // this counts the places where neighbouring draws differ. The start value of -1 is no
            // colour used here, hence the first draw counts as a change.
            materialChanges += std::exchange(color, one.material.diffuse.r) != one.material.diffuse.r;
        }
        EXPECT_GE(seen.size(), 60u);
        // Batching may change the order of the draws, so only their contents are compared.
        std::ranges::sort(seen);
        return seen;
    };
    const std::vector<std::string> single = draw(false);
    const int singleChanges = materialChanges;
    EXPECT_EQ(draw(true), single);
    EXPECT_EQ(draw(true), single) << "nothing is left of the last frame";
    // Equal pictures alone would also come out if nothing were batched. That draws of one material
    // now stand together shows in the number of changes, which must fall below half.
    EXPECT_LT(materialChanges, singleChanges / 2);
}

// A mirror hides itself and draws what it shows into a texture.
TEST_F(RenderContextTest, CallbacksMayDrawTheSameView)
{
    AttachCamera({});
    QXMaterial* const material = CreateMaterial({0.5f, 0.0f, 0.0f, 1.0f});
    constexpr int Count = 20;
    RQX3dEntity* mirror = nullptr;
    for (int i = 0; i < Count; ++i) {
        RQX3dEntity* const entity =
            AddShape(CreateTriangle(material), {0.0f, 0.0f, 10.0f + static_cast<float>(i)});
        if (i == 7)
            mirror = entity;
    }
    auto* const texture = Create<RQXTexture>(QXClassIds::Texture);
    texture->Create(64, 64, 32, 0);
    const std::vector<RecordedDraw>& draws = RasterizerRecorder::Instance().draws;
    std::size_t reflected = 0;
    // Renders a second frame of the same view while the first is still going on, and counts what
    // it adds to the recorder.
    onDraw = [&] {
        const std::size_t before = draws.size();
        // Besides keeping the mirror out of its own picture, this ends the recursion: a hidden
        // entity isn't drawn, so its callback doesn't run again within the inner frame.
        mirror->SetVisibility(0);
        EXPECT_TRUE(view->RedirectToTexture(texture));
        // Must not be DrawFrame, which would empty the recorder and lose the draws of the outer
        // frame made so far.
        view->RenderFrame(0);
        view->RedirectToTexture(nullptr);
        mirror->SetVisibility(1);
        reflected = draws.size() - before;
    };
    for (const bool drawAlone : {false, true}) {
        // The second argument is handed to the callback and also identifies the registration, so
        // RemoveBeforeDrawCallback below has to pass the same value.
        mirror->AddBeforeDrawCallback(RunOnDraw, drawAlone, false, drawAlone);
        for (const bool blended : {false, true}) {
            material->SetAlphaBlend(blended);
            for (const bool batching : {false, true}) {
                Write("QX2_3D/BatchingDisable", !batching);
                const std::vector<RecordedDraw> all = DrawFrame();
                // The inner frame shows 19 of the 20 shapes. What remains for the outer frame must
                // be all 20, with none lost or doubled by the interruption.
                EXPECT_EQ(reflected, Count - 1u) << drawAlone << blended << batching;
                EXPECT_EQ(all.size() - reflected, std::size_t{Count}) << drawAlone << blended << batching;
                // The last draw comes after the inner frame, so it shows whether the projection of
                // the outer frame was put back.
                EXPECT_EQ(all.back().projection, JxMat4::MakeProjection(1.5707964f, 2.0f, 1.0f, 4000.0f));
            }
        }
        mirror->RemoveBeforeDrawCallback(RunOnDraw, drawAlone);
    }
}

TEST_F(RenderContextTest, TheSurfaceWaitsForTheEndOfTheFrame)
{
    AttachCamera({});
    AddShape(CreateTriangle(nullptr), {0.0f, 0.0f, 10.0f})->AddBeforeDrawCallback(RunOnDraw, 0);
    QXRasterizerContext* const former = view->RasterizerContext();
    // Runs in the middle of a frame. Full screen is refused there, and the new number of samples
    // may be noted but not acted on, because the remaining draws still need the present rasterizer
    // context.
    onDraw = [&] {
        EXPECT_EQ(view->EnterFullScreen(640, 480, 32, 0, 60), -18);
        Write("QX2_3D/Antialias", 4);
        EXPECT_EQ(view->RasterizerContext(), former);
    };
    RasterizerRecorder::Instance().calls.clear();
    EXPECT_EQ(view->RenderFrame(0), 0);
    // The change is made up for once the frame is over: one new surface, which has the four
    // samples asked for.
    EXPECT_EQ(RasterizerRecorder::Instance().Count("OpenSurface"), 1);
    EXPECT_EQ(view->RasterizerContext()->GetMultisampleCount(), 4);
}

TEST_F(RenderContextTest, SpritesOfOneMaterialAreOneDraw)
{
    AttachCamera({});
    QXMaterial* const material = CreateMaterial({1.0f, 0.0f, 0.0f, 1.0f});
    for (int i = 0; i < 5; ++i) {
        auto* const sprite = Create<RQXSprite3D>(QXClassIds::Sprite3d);
        sprite->SetSpriteMaterial(material);
        sprite->SetLocation({static_cast<float>(i), 0.0f, 20.0f});
        view->AttachObject(sprite);
    }
    const std::vector<RecordedDraw> draws = DrawFrame();
    ASSERT_EQ(draws.size(), 1u);
    // Each sprite has 4 corners and 6 indexes, so five of them make 20 and 30.
    EXPECT_EQ(draws[0].vertices.size(), 20u);
    EXPECT_EQ(draws[0].indexes.size(), 30u);
    Write("QX2_3D/BatchingDisable", 1);
    const std::vector<RecordedDraw> single = DrawFrame();
    ASSERT_EQ(single.size(), 5u);
    const auto leftmost = [](const RecordedDraw& draw) {
        // Starts above any corner here, as the sprites stand at x 0 to 4.
        float x = 100.0f;
        for (const RecordedVertex& vertex : draw.vertices)
            x = std::min(x, vertex.position.x);
        return x;
    };
    EXPECT_EQ(leftmost(draws[0]), -1.0f);
    // Single draws may come in any order, so the sprite at x 0 is found by its leftmost corner.
    // Its colour must be the one it has in the batch.
    EXPECT_EQ(std::ranges::min(single, {}, leftmost).vertices[0].diffuse, draws[0].vertices[0].diffuse);
}

TEST_F(RenderContextTest, FogAddsNothingToWhatGlows)
{
    using Factor = QXBlendFactor;
    AttachCamera({});
    constexpr std::uint32_t Usual = 0x123456;
    view->SetFog({.mode = QXFogMode::Linear, .color = Usual});
    QXMaterial* const material = CreateMaterial({1.0f, 0.0f, 0.0f, 1.0f});
    QXMaterial* const solid = CreateMaterial({0.0f, 1.0f, 0.0f, 1.0f});
    AddShape(CreateTriangle(material), {0.0f, 0.0f, 20.0f});
    // Has a material of its own and serves as a control: its fog must stay as set, whatever the
    // blended draws around it need.
    AddShape(CreateTriangle(solid), {0.0f, 0.0f, 30.0f});
    auto* const sprite = Create<RQXSprite3D>(QXClassIds::Sprite3d);
    sprite->SetSpriteMaterial(material);
    sprite->SetLocation({0.0f, 0.0f, 10.0f});
    view->AttachObject(sprite);

    // Fog moves a colour towards the fog colour before it is blended. Where the result is added,
    // as with One and One, black adds nothing; where it multiplies what is behind, as with Zero
    // and SourceColor, white changes nothing. For DestColor and Zero the fog is switched off
    // instead. In the last row blending is off, so the factors have no say.
    const struct
    {
        bool blends;
        std::uint32_t source;
        std::uint32_t dest;
        bool hasFog;
        std::uint32_t color;
    } cases[] = {
        {true, Factor::One, Factor::One, true, 0},
        {true, Factor::Zero, Factor::SourceColor, true, 0xFFFFFFFF},
        {true, Factor::DestColor, Factor::Zero, false, Usual},
        {true, Factor::SourceAlpha, Factor::One, true, 0},
        {true, Factor::BothSourceAlpha, Factor::One, true, Usual},
        {true, Factor::SourceAlpha, Factor::InverseSourceAlpha, true, Usual},
        {true, Factor::SourceAlpha, Factor::Zero, true, Usual},
        {false, Factor::One, Factor::One, true, Usual},
    };
    for (const auto& expected : cases)
        for (const bool batching : {false, true})
            for (const bool testsAlpha : {false, true}) {
                // A failure prints the row of the table, then batching and testsAlpha as 0 or 1.
                SCOPED_TRACE(testing::Message() << &expected - cases << batching << testsAlpha);
                Write("QX2_3D/BatchingDisable", !batching);
                material->SetAlphaBlend(expected.blends);
                material->SetAlphaTest(testsAlpha); // then it isn't sorted as what is transparent
                material->SetSourceBlend(expected.source);
                material->SetDestBlend(expected.dest);
                const std::vector<RecordedDraw> draws = DrawFrame();
                ASSERT_EQ(draws.size(), 3u);
                for (const RecordedDraw& draw : draws) {
                    // The solid shape is the only thing at z 30, so its place tells it from the
                    // other shape and the sprite.
                    const bool isSolid = draw.world.GetRow(3).z == 30.0f;
                    EXPECT_EQ(draw.State(State::Fog) != 0, isSolid || expected.hasFog);
                    EXPECT_EQ(draw.State(State::FogColor), isSolid ? Usual : expected.color);
                }
            }
}

TEST_F(RenderContextTest, EffectsDontDependOnWhatIsDrawnBefore)
{
    using StageState = QXTextureStageState;
    AttachCamera({});
    QXMaterial* materials[2];
    for (QXMaterial*& material : materials) {
        material = CreateMaterial({1.0f, 0.0f, 0.0f, 1.0f});
        for (int i = 0; i < 2; ++i) {
            auto* const texture = Create<RQXTexture>(QXClassIds::Texture);
            texture->Create(4, 4, 32, 0);
            material->SetTexture(i, texture);
        }
    }
    QXMaterial* const shown = materials[1];
    RQX3dEntity* const neighbour = AddShape(CreateTriangle(materials[0]), {0.0f, 0.0f, 20.0f});
    AddShape(CreateTriangle(shown), {0.0f, 0.0f, 30.0f});
    // Renders a frame and returns the draw of the shape at z 30. Both shapes have to be in the
    // picture, since the result of the search is dereferenced directly.
    const auto drawShown = [&] {
        const std::vector<RecordedDraw> draws = DrawFrame();
        return *std::ranges::find(draws, 30.0f, [](const RecordedDraw& draw) { return draw.world[3][2]; });
    };

    shown->SetEffect(QXMaterialEffect::TexGen);
    ASSERT_EQ(shown->GetEffectParameter()->ParseValueText("CubeMap Positions"), 0);
    // Only the neighbour turns. If the effect took over a matrix from the draw before, the texture
    // matrix of the shown shape would differ from the identity at 1 radian.
    for (const float turn : {0.0f, 1.0f}) {
        JxMat4 matrix;
        JxMatrixFromAxisAngle(matrix, JxAxisY, turn);
        // The rotation alone would leave the neighbour at the camera, so its distance is written
        // in again.
        matrix[3][2] = 20.0f;
        neighbour->SetWorldTransform(matrix);
        EXPECT_EQ(drawShown().textureMatrices.at(0), JxIdentityMatrix) << turn;
    }

    shown->SetEffect(QXMaterialEffect::FloorDotProduct3Lighting);
    shown->SetAlphaTest(true);
    for (const bool batching : {false, true}) {
        Write("QX2_3D/BatchingDisable", !batching);
        // The effect must leave the alpha test of the material on, and the second stage must end
        // up the same whether or not draws are batched.
        RecordedDraw draw = drawShown();
        EXPECT_EQ(draw.State(State::AlphaTest), 1u) << batching;
        EXPECT_EQ(draw.states.StageState(1, StageState::AlphaOperation)->GetValue(),
                  QXTextureCombineOp::Modulate);
    }
}

TEST_F(RenderContextTest, MirroredSpritesShowTheirFront)
{
    RQXCamera* const camera = AttachCamera({});
    auto* const sprite = Create<RQXSprite3D>(QXClassIds::Sprite3d);
    sprite->SetSpriteMaterial(CreateMaterial({1.0f, 0.0f, 0.0f, 1.0f}));
    view->AttachObject(sprite);
    const auto place = [](RQX3dEntity& entity, float z, bool isMirrored) {
        JxMat4 matrix;
        matrix[0][0] = isMirrored ? -1.0f : 1.0f;
        matrix[3][2] = z;
        entity.SetWorldTransform(matrix);
    };
    // The bits of i go through all 16 combinations. For i = 13, batching is off, the camera isn't
    // mirrored, the sprite is Orientable and it is mirrored.
    for (int i = 0; i < 16; ++i) {
        Write("QX2_3D/BatchingDisable", i % 2);
        place(*camera, 0.0f, i / 2 % 2 != 0);
        sprite->SetFacingMode(i / 4 % 2 == 0 ? QXSprite3DMode::Billboard : QXSprite3DMode::Orientable);
        place(*sprite, 20.0f, i / 8 != 0);
        const std::vector<RecordedDraw> draws = DrawFrame();
        ASSERT_EQ(draws.size(), 1u);
        JxVec3 corners[3];
        for (std::size_t corner = 0; corner < 3; ++corner) {
            // The corners are taken through the view matrix alone, without a world matrix, as the
            // recorded positions of sprites are already in world space.
            const JxVec4& position = draws[0].vertices[corner].position;
            JxTransformPoint(corners[corner], draws[0].view, {position.x, position.y, position.z});
        }
        // In view space z points away from the viewer, and a negative z of the cross product means
        // that the corners run clockwise as seen. CreateTriangle gives such a face: (0, 2, 0) x
        // (2, 0, 0) has z -4.
        const bool facesViewer = JxCrossVec3(corners[1] - corners[0], corners[2] - corners[0]).z < 0.0f;
        // Exactly one of the two must hold: corners that run the other way need the inverse
        // winding, and the rest must not have it.
        EXPECT_NE(facesViewer, draws[0].State(State::InverseWinding) != 0) << i;
    }
}

TEST_F(RenderContextTest, FollowsItsWindow)
{
    JxRect rect;
    view->GetWindowRectangle(rect, true);
    EXPECT_EQ(rect, (JxRect{30.0f, 40.0f, 230.0f, 140.0f}));
    EXPECT_EQ(view->ResizeWindow(10, 20, 300, 200), 0);
    view->GetWindowRectangle(rect, false);
    EXPECT_EQ(rect, (JxRect{10.0f, 20.0f, 310.0f, 220.0f}));
    // A width of 0 asks for the size of the window itself, and the height of 7 is then ignored
    // too.
    EXPECT_EQ(view->ResizeWindow(0, 0, 0, 7), 0);
    EXPECT_EQ(view->GetWidth(), 200) << "the window's own";
    EXPECT_EQ(view->GetHeight(), 100);
    RasterizerRecorder::Instance().refused = {"ResizeSurface"};
    EXPECT_EQ(view->ResizeWindow(0, 0, 9, 9), -6);

    // A camera of other proportions gets bars above and below.
    AttachCamera({})->SetAspect(4, 1);
    // At 4 to 1 a width of 800 leaves a height of 200. The other 400 rows are shared by two bars,
    // so the picture goes from 200 to 400.
    view->ResizeWindow(0, 0, 800, 600);
    DrawFrame();
    view->GetViewRectangle(rect);
    EXPECT_EQ(rect, (JxRect{0.0f, 200.0f, 800.0f, 400.0f}));
    // Here the camera has just the proportions of the window, and no bar may appear. Many of these
    // ratios, such as 113 / 77, have no exact float, so a size that is cut off instead of rounded
    // could lose a pixel.
    for (int width = 100; width < 130; ++width) {
        view->ResizeWindow(0, 0, width, 77);
        view->AttachedCamera()->SetAspect(width, 77);
        DrawFrame();
        EXPECT_EQ(view->GetViewport().width, width);
        EXPECT_EQ(view->GetViewport().height, 77);
    }
}

TEST_F(RenderContextTest, MinimisedWindowsKeepTheir2dLayout)
{
    view->SetFollow2dPlacement(true);
    DrawFrame();
    auto* const entity = Create<RQX2dEntity>(QXClassIds::Entity2d);
    entity->ChangeFlags2D(QX2dEntityFlags::AnchorRight, 0);
    view->AttachObject(entity);
    const JxRect place{20.0f, 10.0f, 150.0f, 90.0f};
    entity->SetScreenRect(place);
    // The window shrinks to 0 by 0 and returns to 200 by 100; ResizeWindow with zeros reads these
    // sizes from it. An entity moved along to a size of 0 could not find its way back.
    for (const int height : {0, 100}) {
        window.width = 2 * height;
        window.height = height;
        view->ResizeWindow(0, 0, 0, 0);
        DrawFrame();
    }
    JxRect rect;
    entity->GetScreenRect(rect);
    EXPECT_EQ(rect, place);
}

TEST_F(RenderContextTest, FillsTheScreenAndReturns)
{
    SystemWindow desktop{nullptr, 100, 100, 1000, 1000, nullptr};
    window.parent = &desktop;
    EXPECT_EQ(view->EnterFullScreen(640, 480, 32, 0, 60), 0);
    EXPECT_TRUE(view->InFullScreen());
    EXPECT_EQ(view->GetWidth(), 640);
    // In full screen the window has no parent. The former parent, place and size must be
    // remembered for the return.
    EXPECT_EQ(window.parent, nullptr);
    EXPECT_EQ(view->EnterFullScreen(640, 480, 32, 0, 60), -58);
    EXPECT_EQ(view->ResizeWindow(0, 0, 9, 9), -58);

    // What must hold after each way out of full screen, including the failed ones. The frame at
    // the end shows that the view can still render.
    const auto expectWindow = [&] {
        EXPECT_FALSE(view->InFullScreen());
        EXPECT_EQ(window.parent, &desktop);
        EXPECT_EQ(window.x, 30);
        EXPECT_EQ(window.width, 200);
        EXPECT_EQ(view->GetWidth(), 200);
        DrawFrame();
    };
    EXPECT_EQ(view->LeaveFullScreen(), 0);
    expectWindow();
    // This fails only after the view was in a window, so the window must be left, or put back, as
    // it was.
    EXPECT_EQ(view->EnterFullScreen(640, 480, 32, 7, 60), -14) << "there is no such driver";
    expectWindow();

    RasterizerRecorder& recorder = RasterizerRecorder::Instance();
    EXPECT_EQ(view->EnterFullScreen(640, 480, 32, 0, 60), 0);
    recorder.refused = {"OpenSurface"};
    EXPECT_FALSE(view->SwitchDriver(-1));
    recorder.refused.clear();
    // The refused attempt above has left the view without a surface. The next one succeeds, and
    // the view is then in its window again.
    view->SwitchDriver(-1);
    expectWindow();

    recorder.refused = {"OpenSurface"};
    const JxIntRect screen{0, 0, 640, 480};
    // Here it is a new context that fails to fill the screen. It returns null and must still give
    // the window back its parent, place and size.
    EXPECT_EQ(manager->MakeRenderContext(&window, 0, &screen, true), nullptr);
    recorder.refused.clear();
    expectWindow();
}

// An application may leave a view redirected to a texture for many frames.
TEST_F(RenderContextTest, TheWindowChangesWhileFramesGoIntoATexture)
{
    AttachCamera({});
    AddShape(CreateTriangle(nullptr), {0.0f, 0.0f, 10.0f});
    auto* const texture = Create<RQXTexture>(QXClassIds::Texture);
    texture->Create(32, 32, 32, 0);
    struct Change
    {
        std::function<void()> make;
        int width; ///< of the window afterwards
    };
    // The rows build on one another: the third leaves the full screen that the second has entered.
    const Change changes[] = {
        {[&] { view->SwitchDriver(-1); }, 200},
        {[&] { view->EnterFullScreen(640, 480, 32, 0, 60); }, 640},
        {[&] { view->LeaveFullScreen(); }, 200},
        {[&] { view->ResizeWindow(0, 0, 400, 200); }, 400},
    };
    for (const Change& change : changes) {
        ASSERT_TRUE(view->RedirectToTexture(texture));
        change.make();
        // While redirected, the view reports the size of the texture, even if the window has just
        // changed under it.
        EXPECT_EQ(view->GetWidth(), 32);
        const std::vector<RecordedDraw> draws = DrawFrame();
        ASSERT_EQ(draws.size(), 1u);
        EXPECT_EQ(draws[0].State(State::TextureTarget), 1u);
        EXPECT_EQ(RasterizerRecorder::Instance().Count("Present"), 0);
        view->RedirectToTexture(nullptr);
        // The new size of the window shows only now. It must neither have been lost nor be
        // overwritten by the size from before the redirection.
        EXPECT_EQ(view->GetWidth(), change.width);
        EXPECT_EQ(view->GetViewport().width, change.width);
    }
}

TEST_F(RenderContextTest, NewSurfacesWorkAsTheFormerOnes)
{
    const RasterizerRecorder& recorder = RasterizerRecorder::Instance();
    view->SetClipPlane(0, {{1.0f, 0.0f, 0.0f}, 5.0f});
    const int before = recorder.Count("SetClipPlane");
    // -1 opens a new surface on the driver in use. That surface knows nothing of the clip plane,
    // so the view has to set it again.
    EXPECT_TRUE(view->SwitchDriver(-1));
    EXPECT_GT(recorder.Count("SetClipPlane"), before);
}

TEST_F(RenderContextTest, DrawsNothingWithoutASurface)
{
    EXPECT_TRUE(view->SwitchDriver(-1));
    EXPECT_FALSE(view->SwitchDriver(0)) << "it is that already";
    EXPECT_EQ(view->ResizeWindow(0, 0, 60, 50), 0);
    // From here on the view has no surface. Every call that needs one must return -18 instead of
    // using the null rasterizer context.
    RasterizerRecorder::Instance().refused = {"OpenSurface"};
    EXPECT_FALSE(view->SwitchDriver(-1));
    EXPECT_EQ(view->RasterizerContext(), nullptr);
    EXPECT_EQ(view->RenderFrame(0), -18);
    EXPECT_EQ(view->ClearBuffers(0, 0), -18);
    EXPECT_EQ(view->PaintScene(0), -18);
    EXPECT_EQ(view->BackToFront(0), -18);
    EXPECT_EQ(view->ResizeWindow(0, 0, 9, 9), -18);
    RasterizerRecorder::Instance().refused.clear();
    EXPECT_TRUE(view->SwitchDriver(0));
    // The view comes back with the size it had when the surface was lost; the refused 9 by 9 has
    // left no trace.
    EXPECT_EQ(view->GetWidth(), 60);
    EXPECT_EQ(view->ResizeWindow(0, 0, 9, 9), 0);
    EXPECT_EQ(view->GetWidth(), 9);
    view->SetRenderingEnabled(false);
    EXPECT_EQ(view->RenderFrame(0), -19);
}

TEST_F(RenderContextTest, ShowsObjectsOnceAndForgetsThem)
{
    auto* const sprite = Create<RQX2dEntity>(QXClassIds::Entity2d);
    sprite->SetBackLayer(true);
    view->AttachObject(sprite);
    // Attaching the same object twice must not list it twice.
    view->AttachObject(sprite);
    EXPECT_EQ(view->List2dObjects().Count(), 1);
    EXPECT_EQ(manager->Get2dRoot(true)->ChildAt2D(0), sprite);
    RQX3dEntity* const parent = CreateEntity();
    RQX3dEntity* const child = CreateEntity();
    child->AttachToParent(parent);
    view->AttachObjectTree(parent);
    EXPECT_TRUE(view->ContainsObject(child));
    EXPECT_TRUE(view->ReferencesObject(child, QXClassIds::Entity3d));

    // Another render context goes on showing what this one lets go.
    RQXRenderContext* const other = Open();
    other->AttachObject(sprite);
    view->Reset();
    EXPECT_FALSE(view->ContainsObject(child));
    // The sprite stays in this list after Reset because the other context still shows it, and goes
    // when that one detaches it too.
    EXPECT_EQ(view->List2dObjects().Count(), 1);
    other->DetachObject(sprite);
    EXPECT_EQ(view->List2dObjects().Count(), 0);

    view->AttachObject(child);
    context->DestroyObject(child);
    // The pointer is compared only as an address here; the object behind it is gone.
    EXPECT_FALSE(view->ReferencesObject(child, QXClassIds::Entity3d));
    view->AttachObject(parent);
    view->SetMaterialOverride(QXMaterialOverrideMode::Material, CreateMaterial({}), nullptr);
    // Destroys all objects, among them the shapes in the view and the material of the override.
    // The view has to drop them all, or the next frame would use dead pointers.
    context->ClearAll();
    EXPECT_EQ(view->GetMaterialOverrideMode(), QXMaterialOverrideMode::None);
    DrawFrame();
    EXPECT_EQ(manager->DestroyRenderContext(other), 0);
}

TEST_F(RenderContextTest, ClearsWithTheBackgroundOfTheScene)
{
    QXMaterial* const background = view->BackgroundMaterial();
    background->SetDiffuse({1.0f, 0.0f, 0.0f, 1.0f});
    RasterizerRecorder& recorder = RasterizerRecorder::Instance();
    EXPECT_EQ(view->ClearBuffers(Options::ClearAll, 5), 0);
    EXPECT_EQ(recorder.Count("ClearSurface"), 1);
    // 5 is binary 101, so bits 0 and 2 are taken and bit 1 is the first one free. With all eight
    // bits reserved there is none, which gives -1.
    EXPECT_EQ(view->UsedStencilBits(), 5u);
    EXPECT_EQ(view->FindFreeStencilBit(), 1);
    view->ReserveStencilBits(0xFF);
    EXPECT_EQ(view->FindFreeStencilBit(), -1);

    auto* const texture = Create<RQXTexture>(QXClassIds::Texture);
    texture->Create(4, 4, 32, 0);
    background->SetMainTexture(texture);
    recorder.calls.clear();
    EXPECT_EQ(view->ClearBuffers(Options::ClearColor, 0), 0);
    EXPECT_EQ(recorder.Count("ClearSurface"), 0) << "the picture covers everything";
    ASSERT_EQ(recorder.draws.size(), 1u);
    // Corner 2 is the lower right one, at the full size of the view. Its coordinate of 1.125 is 1
    // plus half a pixel of a texture 4 pixels wide, 0.5 / 4.
    EXPECT_EQ(recorder.draws[0].vertices[2].position, (JxVec4{200.0f, 100.0f, 0.0f, 1.0f}));
    EXPECT_EQ(recorder.draws[0].vertices[2].coordinates[0], (JxVec2{1.125f, 1.125f}));
}

TEST_F(RenderContextTest, PicksTheNearestUnderThePoint)
{
    RQXCamera* const camera = AttachCamera({});
    auto* const level = Create<QXLevel>(QXClassIds::Level);
    level->CreateLevelScene();
    context->SetCurrentLevel(level);
    QXMesh* const mesh = CreateTriangle(nullptr);
    RQX3dEntity* const far = AddShape(mesh, {0.0f, 0.0f, 20.0f});
    RQX3dEntity* const near = AddShape(mesh, {0.0f, 0.0f, 10.0f});
    RQX3dEntity* const aside = AddShape(mesh, {10.0f, 5.0f, 20.0f});
    for (RQX3dEntity* entity : {far, near, aside})
        level->AddObject(entity);
    DrawFrame();

    constexpr JxVec2 Middle{98.0f, 51.0f}; // just inside the corner that the faces have there
    QXPickResult picked;
    // Two pixels left of the middle and one below it are x -0.2 and y -0.1 at z 10, and twice that
    // at z 20. Both points lie within the triangles, so both shapes are hit and the distance
    // decides.
    EXPECT_EQ(view->PickAt(Middle, &picked), near);
    EXPECT_NEAR(picked.hit.distance, 10.0f, 0.01f);
    near->SetPickEnabled(false);
    EXPECT_EQ(view->PickAt(Middle), far);
    // The third argument makes the pick disregard that picking was switched off for the shape.
    EXPECT_EQ(view->PickAt(Middle, nullptr, true), near);
    // At z 20 a unit is 5 pixels, so this is x 9.6 and y 4.8, which is 0.4 left of the middle of
    // the shape and 0.2 below it.
    EXPECT_EQ(view->PickAt({148.0f, 26.0f}), aside);
    EXPECT_EQ(view->PickAt({5.0f, 5.0f}, &picked), nullptr);
    // The result still held the shape of the first pick. A miss has to empty it.
    EXPECT_EQ(picked.hit.entity, nullptr);

    // A row of poles has a box without width, but its points are found from a distance.
    auto* const poles = Create<RQX3dPointCloud>(QXClassIds::PointCloud);
    constexpr JxVec3 places[] = {{-5.0f, -4.0f, 10.0f}, {5.0f, -4.0f, 10.0f}};
    JxVec3 precision;
    poles->BuildFromArrays(2, places, nullptr, nullptr, nullptr, precision);
    poles->SetPickTolerance(0.5f);
    level->AddObject(poles);
    // This is the point (-4.9, -4.2) at z 10, about 0.22 from the left pole and so within the
    // tolerance of 0.5.
    EXPECT_EQ(view->PickAt({51.0f, 92.0f}), poles);

    // The window moves in its parent, and the picture with it.
    view->ResizeWindow(100, 0, 200, 100);
    // The window now begins at 100, so the same spot of the picture is 100 further right. No frame
    // is drawn in between; picking must use the new place at once.
    EXPECT_EQ(view->PickAt({198.0f, 51.0f}), far);
    EXPECT_EQ(view->PickRectangle({240.0f, 10.0f, 260.0f, 40.0f}, true).Count(), 1);

    view->ResizeWindow(0, 0, 200, 100);
    DrawFrame();
    // The shape covers pixels 145 to 155 by 20 to 30, so it is wholly inside. Top and bottom are
    // given the wrong way round, which must not matter.
    EXPECT_EQ(view->PickRectangle({140.0f, 40.0f, 160.0f, 10.0f}, true).Count(), 1);
    // This rectangle covers only the right half of the shape. With true a shape must be wholly
    // inside; with false it is enough to be touched.
    EXPECT_EQ(view->PickRectangle({150.0f, 10.0f, 160.0f, 40.0f}, true).Count(), 0);
    EXPECT_EQ(view->PickRectangle({150.0f, 10.0f, 160.0f, 40.0f}, false).Count(), 1);

    // The picture fills the middle of the window.
    camera->SetAspect(1, 1);
    aside->SetLocationXYZ(30.0f, 0.0f, 20.0f);
    DrawFrame();
    // At 1 to 1 the picture takes pixels 50 to 150, and a unit at z 20 is 2.5 pixels. The shape at
    // x 30 would be drawn around pixel 175, outside the picture, so it must not be found.
    EXPECT_EQ(view->PickAt({173.0f, 51.0f}), nullptr) << "it would stand there";
}

TEST_F(RenderContextTest, PicksAsExactlyFarAway)
{
    // At this distance neighbouring floats are 0.125 apart, so rays worked out in world space with
    // floats would be coarse.
    constexpr float Away = 2e6f; // centimetres
    AttachCamera({Away, 0.0f, 0.0f});
    auto* const level = Create<QXLevel>(QXClassIds::Level);
    level->CreateLevelScene();
    context->SetCurrentLevel(level);
    QXMesh* const mesh = CreateTriangle(nullptr);
    // The corners are written into the mesh in world space and the entity stays at the origin. The
    // wall covers the whole picture, which at z 5000 reaches 5000 aside and 2500 up.
    for (const auto& [vertex, place] : {std::pair{0, JxVec3{Away - 10000.0f, -10000.0f, 5000.0f}},
                                        {1, {Away - 10000.0f, 30000.0f, 5000.0f}},
                                        {2, {Away + 30000.0f, -10000.0f, 5000.0f}}})
        mesh->SetVertexPosition(vertex, place);
    RQX3dEntity* const wall = AddShape(mesh, {});
    level->AddObject(wall);
    JxArray<JxVec3> places;
    // At z 5000 a pixel is 50 units wide, so each point lies exactly behind one of the pixels 5,
    // 15, 25 and so on that are picked below.
    for (int x = 5; x < 200; x += 10)
        places.PushBack({Away + static_cast<float>(x - 100) * 50.0f, 0.0f, 5000.0f});
    auto* const scan = Create<RQX3dPointCloud>(QXClassIds::PointCloud);
    JxVec3 precision;
    scan->BuildFromArrays(places.Count(), &places[0], nullptr, nullptr, nullptr, precision);
    scan->SetPickTolerance(10.0f);
    DrawFrame();

    CloudSelection selection(*scan, "", 1);
    for (int i = 0; i < places.Count(); ++i) {
        const JxVec2 pixel{static_cast<float>(5 + 10 * i), 50.0f};
        QXPickResult picked;
        ASSERT_EQ(view->PickAt(pixel, &picked), wall);
        EXPECT_NEAR(picked.hit.point.x, places[i].x, 5.0f) << "a tenth of a pixel";
        // The points are 500 units apart and the tolerance is 10, so one hit means that the ray
        // met just the point meant.
        EXPECT_EQ(scan->SelectAtScreenPoint(view, pixel, &selection, true), 1) << pixel.x;
    }
}

TEST_F(RenderContextTest, PicksWhatItShowsItself)
{
    RQXCamera* const camera = AttachCamera({});
    auto* const level = Create<QXLevel>(QXClassIds::Level);
    level->CreateLevelScene();
    context->SetCurrentLevel(level);
    auto* const button = Create<RQX2dEntity>(QXClassIds::Entity2d);
    button->SetScreenRect({150.0f, 70.0f, 170.0f, 90.0f});
    auto* const backdrop = Create<RQX2dEntity>(QXClassIds::Entity2d);
    backdrop->SetScreenRect({10.0f, 70.0f, 30.0f, 90.0f});
    backdrop->SetBackLayer(true);
    for (RQX2dEntity* entity : {button, backdrop}) {
        view->AttachObject(entity);
        level->AddObject(entity);
    }
    RQXRenderContext* const map = Open();
    map->AttachObject(camera);
    map->AttachViewpointToCamera(camera);
    map->ResizeWindow(0, 0, 100, 50);
    RQX3dEntity* const sign = AddShape(CreateTriangle(nullptr), {0.0f, 0.0f, 10.0f});
    level->AddObject(sign);
    view->DetachObject(sign);
    constexpr JxVec2 Middle{98.0f, 51.0f};
    // The sign is in the level but in no view, and it is found all the same. As soon as the map
    // shows it, only the map may find it.
    EXPECT_EQ(view->PickAt(Middle), sign) << "no view shows it";
    map->AttachObject(sign);
    manager->RenderAllContexts();
    EXPECT_EQ(view->PickAt(Middle), nullptr);
    // The map has half the size, so the middle is at half the coordinates.
    EXPECT_EQ(map->PickAt({49.0f, 25.5f}), sign);
    EXPECT_EQ(view->Pick2dAt({160.0f, 80.0f}), button);
    EXPECT_EQ(map->Pick2dAt({160.0f, 80.0f}), nullptr);

    // The map may also be a part of the same picture, without the 2D layers.
    camera->SetEntityFlags(camera->GetEntityFlags() | QX3dEntityFlags::KeepsViewRectangle);
    view->SetViewRectangle({0.0f, 0.0f, 50.0f, 50.0f});
    view->RenderFrame(Options::ClearDepth | Options::Present);
    // The inset drew no 2D layer, so the button is still found where the frame before has put it.
    EXPECT_EQ(view->Pick2dAt({160.0f, 80.0f}), button);
    view->RenderFrame(Options::ClearDepth | Options::Present | Options::ForegroundLayer);
    // Now the foreground was drawn again, for the rectangle of 50 by 50, and the button is no
    // longer found at its old place. The back layer wasn't drawn anew, so the backdrop is.
    EXPECT_EQ(view->Pick2dAt({160.0f, 80.0f}), nullptr);
    EXPECT_EQ(view->Pick2dAt({20.0f, 80.0f}), backdrop);
    auto* const texture = Create<RQXTexture>(QXClassIds::Texture);
    texture->Create(200, 100, 32, 0);
    view->RedirectToTexture(texture);
    // No inset was drawn in the texture, which has the size of the window, so the button is found
    // at its usual place again.
    EXPECT_EQ(view->Pick2dAt({160.0f, 80.0f}), button);
}

TEST_F(RenderContextTest, PicksLinesThatPassNearby)
{
    AttachCamera({});
    auto* const level = Create<QXLevel>(QXClassIds::Level);
    level->CreateLevelScene();
    context->SetCurrentLevel(level);
    auto* const mesh = Create<QXMesh>(QXClassIds::Mesh);
    mesh->SetVertexCount(2);
    mesh->SetVertexPosition(0, {-5.0f, 0.0f, 0.0f});
    mesh->SetVertexPosition(1, {5.0f, 0.0f, 10.0f});
    mesh->SetLineCount(1);
    mesh->SetLine(0, 0, 1);
    RQX3dEntity* const line = AddShape(mesh, {0.0f, 0.0f, 10.0f});
    level->AddObject(line);
    DrawFrame();
    QXPickResult picked;
    // The line passes through the middle of the picture, 8 pixels above this point, which is near
    // enough. The 12 pixels of the pick further down are too many.
    ASSERT_EQ(view->PickAt({100.0f, 58.0f}, &picked), line);
    EXPECT_NEAR(picked.hit.point.x, 0.0f, 0.01f);
    // The hit is in the space of the entity: z 5 there is z 15 in the world. The ends of the line
    // appear at pixels 50 and 125, so pixel 100 is the middle of the line only if perspective is
    // taken into account.
    EXPECT_NEAR(picked.hit.point.z, 5.0f, 0.01f);
    EXPECT_EQ(view->PickAt({100.0f, 62.0f}), nullptr);
    mesh->SetVisibility(0);
    EXPECT_EQ(view->PickAt({100.0f, 58.0f}), nullptr) << "it can't be seen";
}

TEST_F(RenderContextTest, ViewsWithinThePictureArePickedFirst)
{
    RQXCamera* const camera = AttachCamera({});
    RQX3dEntity* const shape = AddShape(CreateTriangle(nullptr), {0.0f, 0.0f, 10.0f});
    // The shape is in no level, so a pick can find it only by what this view within the picture
    // has drawn.
    DrawFrame(Options::Default | Options::SubView);
    EXPECT_EQ(view->PickAt({98.0f, 51.0f}), shape) << "though no scene has it";

    // Between two frames, too.
    camera->SetEntityFlags(camera->GetEntityFlags() | QX3dEntityFlags::KeepsViewRectangle);
    view->SetViewRectangle({0.0f, 0.0f, 100.0f, 100.0f});
    DrawFrame(Options::Default | Options::SubView);
    view->SetViewRectangle({100.0f, 0.0f, 200.0f, 100.0f});
    DrawFrame(Options::Default | Options::SubView);
    // Ends the picture, so the picks below happen between two frames and rely on what was kept of
    // the last one.
    view->EndFrame();
    EXPECT_EQ(view->PickAt({48.0f, 51.0f}), shape);
    EXPECT_EQ(view->PickAt({148.0f, 51.0f}), nullptr) << "the view drawn last asks the scene";

    // One looks past what an inset shows, unless it has a background of its own.
    RQXCamera* const away = AttachCamera({0.0f, 0.0f, 500.0f});
    away->SetEntityFlags(camera->GetEntityFlags());
    for (const bool hasBackground : {true, false}) {
        view->AttachViewpointToCamera(camera);
        view->SetViewRectangle({0.0f, 0.0f, 100.0f, 100.0f});
        DrawFrame(Options::Default | Options::SubView);
        view->AttachViewpointToCamera(away);
        view->SetViewRectangle({0.0f, 0.0f, 60.0f, 60.0f});
        DrawFrame((hasBackground ? Options::Default : Options::Default & ~Options::ClearColor) |
                  Options::SubView);
        // Picks once while the frame is open and once after EndFrame, since the answer must be the
        // same.
        for (const char* when : {"in the frame", "after it"}) {
            EXPECT_EQ(view->PickAt({48.0f, 51.0f}), hasBackground ? nullptr : shape) << when;
            view->EndFrame();
        }
    }
    auto* const texture = Create<RQXTexture>(QXClassIds::Texture);
    texture->Create(64, 64, 32, 0);
    view->RedirectToTexture(texture);
    EXPECT_EQ(view->PickAt({48.0f, 51.0f}), nullptr) << "another picture";
    view->RedirectToTexture(nullptr);
    // The views kept from the last frame still referred to this shape. They must forget it and not
    // return a dead object.
    context->DestroyObject(shape);
    EXPECT_EQ(view->PickAt({48.0f, 51.0f}), nullptr);
}

TEST_F(RenderContextTest, DrawsIntoTextures)
{
    AttachCamera({});
    AddShape(CreateTriangle(nullptr), {0.0f, 0.0f, 10.0f});
    DrawFrame();
    auto* const texture = Create<RQXTexture>(QXClassIds::Texture);
    texture->Create(64, 64, 32, 0);
    RasterizerRecorder& recorder = RasterizerRecorder::Instance();
    // Kept to check that the view has its own projection back after the square texture.
    const JxMat4 usual = view->GetProjectionMatrix();
    ASSERT_TRUE(view->RedirectToTexture(texture));
    EXPECT_FALSE(view->RedirectToTexture(texture)) << "one at a time";
    EXPECT_EQ(view->GetWidth(), 64);
    const std::vector<RecordedDraw> draws = DrawFrame();
    ASSERT_EQ(draws.size(), 1u);
    EXPECT_EQ(draws[0].State(State::TextureTarget), 1u);
    EXPECT_EQ(recorder.Count("Present"), 0);
    EXPECT_TRUE(view->RedirectToTexture(nullptr));
    EXPECT_EQ(view->GetWidth(), 200);
    EXPECT_EQ(view->GetProjectionMatrix(), usual);
    EXPECT_EQ(texture->ApplyToStage(view, false, 0), QXTextureBinding::Bound);
    // The picture exists only in the rasterizer's texture. Making that texture anew from the image
    // in memory would throw away what was drawn.
    EXPECT_EQ(recorder.Count("MakeTexture"), 0) << "that would lose the picture";

    recorder.refused = {"SetTargetTexture"};
    EXPECT_FALSE(view->RedirectToTexture(texture));
    DrawFrame();
    // After the refusal the view still draws to its window, which a presentation shows.
    EXPECT_EQ(recorder.Count("Present"), 1);

    recorder.refused.clear();
    ASSERT_TRUE(view->RedirectToTexture(texture));
    // Destroying the target ends the redirection by itself, so the size and the presentation are
    // those of the window again.
    context->DestroyObject(texture);
    EXPECT_EQ(view->GetWidth(), 200);
    DrawFrame();
    EXPECT_EQ(recorder.Count("Present"), 1);
}

TEST_F(RenderContextTest, EachViewFollowsTheCamera)
{
    RQXCamera* const camera = AttachCamera({});
    AddShape(CreateTriangle(nullptr), {0.0f, 0.0f, 10.0f});
    RQXRenderContext* const first = view;
    RQXRenderContext* const second = Open();
    second->AttachObjectTree(camera);
    second->AttachViewpointToCamera(camera);
    auto* const texture = Create<RQXTexture>(QXClassIds::Texture);
    texture->Create(64, 64, 32, 0);
    // The first view meets the new angle while it draws into the texture. Afterwards neither its
    // window nor the second view may go on with the old projection, as could happen if the change
    // were noted once for all of them.
    for (const float angle : {1.0f, 0.5f}) {
        camera->SetViewAngle(angle);
        ASSERT_TRUE(first->RedirectToTexture(texture));
        first->RenderFrame(0);
        first->RedirectToTexture(nullptr);
        for (RQXRenderContext* one : {first, second}) {
            one->RenderFrame(0);
            EXPECT_EQ(one->GetProjectionMatrix(), JxMat4::MakeProjection(angle, 2.0f, 1.0f, 4000.0f));
        }
    }

    // The view needn't show a camera to look through it.
    auto* const aiming = Create<RQXCamera>(QXClassIds::TargetCamera);
    RQX3dEntity* const target = CreateEntity();
    aiming->SetAimTarget(target);
    // The camera is never attached as an object, so the view itself has to see that it is aimed
    // anew in each frame.
    view->AttachViewpointToCamera(aiming);
    for (const float x : {2.0f, 10.0f}) {
        target->SetLocation({x, 0.0f, 10.0f});
        DrawFrame();
        // Row 2 of the matrix is the direction ahead. For a target at (2, 0, 10) its x must be 0.2
        // of its z.
        const JxVec3 ahead = view->Viewpoint()->GetWorldTransform().GetRow(2);
        EXPECT_NEAR(ahead.x / ahead.z, x / 10.0f, 1e-5f);
    }
}

TEST_F(RenderContextTest, ViewsInTurnKeepTheirBuffers)
{
    AttachCamera({});
    RQX3dEntity* const shape = AddShape(CreateTriangle(nullptr), {0.0f, 0.0f, 10.0f});
    RQXRenderContext* const second = Open();
    second->AttachObject(shape);
    RasterizerRecorder& recorder = RasterizerRecorder::Instance();
    const auto countNewBuffers = [&] {
        recorder.calls.clear();
        for (RQXRenderContext* one : {view, second})
            one->RenderFrame(0);
        return recorder.Count("MakeObject");
    };
    EXPECT_NE(countNewBuffers(), 0);
    // Both views draw the same mesh. If they shared one buffer and each made it anew for itself,
    // the second round would create objects again.
    EXPECT_EQ(countNewBuffers(), 0);
}

TEST_F(RenderContextTest, BackgroundPicturesAreSolidInWireframes)
{
    auto* const texture = Create<RQXTexture>(QXClassIds::Texture);
    texture->Create(64, 64, 32, 0);
    view->BackgroundMaterial()->SetMainTexture(texture);
    view->SetDrawSettings({QXDrawSettings::Wireframe});
    // The background is the first draw of a frame. The second frame matters because the first one
    // may leave the fill mode as wireframe.
    for (int frame = 0; frame < 2; ++frame)
        EXPECT_EQ(DrawFrame()[0].State(State::FillMode), QXFillMode::Solid);
}

TEST_F(RenderContextTest, GivesEachEyeItsPicture)
{
    AttachCamera({});
    RQX3dEntity* const shape = AddShape(CreateTriangle(nullptr), {0.0f, 0.0f, 10.0f});
    StereoView& stereo = view->GetStereo();
    stereo.separation = 2.0f;
    stereo.focalDistance = 10.0f;
    struct Case
    {
        QXStereoMode mode;
        float side;
    };
    for (const Case& test : {Case{QXStereoMode::LeftEye, -1.0f}, Case{QXStereoMode::RightEye, 1.0f}}) {
        stereo.mode = test.mode;
        const std::vector<RecordedDraw> draws = DrawFrame();
        ASSERT_EQ(draws.size(), 1u);
        // The eyes are 2 apart, so each is 1 from the middle, and the view matrix moves the world
        // the opposite way.
        EXPECT_EQ(draws[0].view.GetRow(3).x, -test.side);
        // What lies at the focal distance is in the middle for both.
        JxVec4 clip;
        // In the space of an eye the point straight ahead of the viewer is at x -side. At the
        // focal distance of 10 the projection has to shift it back to the middle.
        JxTransformPointToVec4(clip, draws[0].projection, {-test.side, 0.0f, 10.0f});
        EXPECT_NEAR(clip.x, 0.0f, 0.001f);
    }

    // The right eye's picture goes into a texture, then every other pixel of it over that of the left eye.
    stereo.mode = QXStereoMode::Interleaved;
    const std::vector<RecordedDraw> draws = DrawFrame();
    ASSERT_EQ(draws.size(), 3u);
    EXPECT_EQ(draws[0].view.GetRow(3).x, -1.0f);
    EXPECT_EQ(draws[1].view.GetRow(3).x, 1.0f);
    EXPECT_EQ(draws[2].vertices.size(), 4u);
    EXPECT_EQ(draws[2].State(State::AlphaTest), 1u);
    // Both eyes have moved the viewpoint; after the frame it has to be in the middle again.
    EXPECT_EQ(view->Viewpoint()->GetWorldTransform().GetRow(3), JxVec3{});
    view->ResizeWindow(1, 0, 200, 100);
    constexpr float BoardSize = 64.0f;
    // The pattern is 64 pixels wide, so moving the window by one pixel shifts its coordinates by 1
    // / 64.
    EXPECT_EQ(DrawFrame()[2].vertices[0].coordinates[1].x - draws[2].vertices[0].coordinates[1].x,
              1.0f / BoardSize)
        << "the chessboard stays where it is when the view moves by a pixel";
    onDraw = [&] {
        // Hides the shape while the inner view is drawn, so that its callback doesn't start yet
        // another one.
        shape->SetVisibility(0);
        view->RenderFrame(Options::SubView);
        shape->SetVisibility(1);
    };
    shape->AddBeforeDrawCallback(RunOnDraw, 0, false, true);
    DrawFrame();
    // One call selects the texture and one returns to the window. The inner view must add none.
    EXPECT_EQ(RasterizerRecorder::Instance().Count("SetTargetTexture"), 2)
        << "a view within the picture leaves the right eye's texture alone";
    shape->RemoveBeforeDrawCallback(RunOnDraw, 0);

    stereo.mode = QXStereoMode::Anaglyph;
    EXPECT_EQ(DrawFrame().size(), 1u) << "not without a shader manager";
    new ScriptedShaderManager(context);
    // Without a shader, each colour of each eye is added by itself. The left eye gives red alone.
    EXPECT_EQ(DrawFrame().size(), 2u + 1u + 2u);
    stereo.colorRows[0][0] = {-1.0f, 2.0f, 0.0f};
    const int row = DrawFrame()[2].textures[1];
    // The bytes match (v + 1) * 127.5, cut to the range of a byte, with blue first: 0 gives 127, 2
    // is cut to 255 and -1 gives 0.
    EXPECT_EQ(RasterizerRecorder::Instance().images[row].pixels, (std::vector<std::uint8_t>{127, 255, 0, 0}));
    // The shape was drawn for both eyes but must be listed only once.
    EXPECT_EQ(view->PickRectangle({0.0f, 0.0f, 200.0f, 100.0f}, false).Count(), 1);
    shape->SetVisibility(0);
    DrawFrame();
    EXPECT_EQ(view->PickRectangle({0.0f, 0.0f, 200.0f, 100.0f}, false).Count(), 0);
    stereo.mode = QXStereoMode::None;
    // The texture of the right eye goes with the first frame that no longer needs it.
    DrawFrame();
    EXPECT_EQ(context->FindObjectByName("-- builtin stereo view render texture --", QXClassIds::Texture),
              nullptr);
}

TEST_F(RenderContextTest, CompanionsGoWithTheirTextures)
{
    auto* const texture = Create<RQXTexture>(QXClassIds::Texture);
    texture->Create(8, 4, 32, 0);
    ASSERT_TRUE(view->GetStereo().AddCompanion(*texture));
    QXTexture* const companion = view->GetStereo().GetCompanion(*texture);
    ASSERT_NE(companion, nullptr);
    EXPECT_EQ(companion->ImageWidth(), 8);
    // Taken beforehand, because the companion can be looked up by its number but its pointer can't
    // be used once it is destroyed.
    const QXObjectId id = companion->GetId();
    context->DestroyObject(texture);
    EXPECT_EQ(context->GetObject(id), nullptr);
}

TEST_F(RenderContextTest, VertexBuffersKeepWhatFits)
{
    QXVertexBuffer* const buffer = manager->MakeVertexBuffer();
    constexpr std::uint32_t Flags = QXDrawFlags::Position3 | QXDrawFlags::Diffuse;
    EXPECT_TRUE(buffer->Create(*view, 3, Flags, false));
    QXDrawVertexDataEx* const data = buffer->Lock(*view, 0, 3, 0);
    ASSERT_NE(data, nullptr);
    for (int i = 0; i < 3; ++i)
        QXElementAt<JxVec3>(data->positions, i) = {static_cast<float>(i), 0.0f, 0.0f};
    buffer->Unlock(*view);
    // Create returns true only when it makes a new buffer. Two vertices fit into the three there
    // are, so the buffer and its contents stay.
    EXPECT_FALSE(buffer->Create(*view, 2, Flags, false));
    EXPECT_TRUE(buffer->Draw(*view, QXPrimitiveType::PointList, nullptr, 0, 1, 2));
    const std::vector<RecordedDraw>& draws = RasterizerRecorder::Instance().draws;
    ASSERT_EQ(draws.size(), 1u);
    // The draw begins at vertex 1, whose x was written as 1 before the second Create.
    EXPECT_EQ(draws[0].vertices[0].position.x, 1.0f);
    // Vertices 2 and 3 are asked for, but the last one is 2.
    EXPECT_EQ(buffer->Lock(*view, 2, 2, 0), nullptr);
    EXPECT_TRUE(buffer->Create(*view, 4, Flags, false));
    EXPECT_TRUE(buffer->Create(*Open(), 100, Flags, false));
    EXPECT_TRUE(buffer->Create(*view, 100, Flags, false)) << "each view has its own";
    EXPECT_NE(buffer->Lock(*view, 0, 100, 0), nullptr);
    buffer->Unlock(*view);
    manager->DestroyVertexBuffer(buffer);
    EXPECT_TRUE(manager->MakeVertexBuffer()->Create(*view, 4, Flags, true)) << "ends with the manager";
}

TEST_F(RenderContextTest, DebugShapesStayForTheirTime)
{
    DebugQueue& queue = manager->GetDebugQueue();
    queue.QueueBox({{1, 1, 1}, {-1, -1, -1}}, 0xFFFF0000, 0.0f);
    queue.Queue2DFilledRect({10, 10, 20, 20}, 0xFF00FF00, 1e6f);
    const std::vector<RecordedDraw> draws = DrawFrame();
    ASSERT_EQ(draws.size(), 2u);
    // A box has 12 edges with two ends each. Its time of 0 still lasts for one frame, while the
    // rectangle stays until the reset.
    EXPECT_EQ(draws[0].indexes.size(), 24u);
    EXPECT_EQ(draws[0].vertices[0].diffuse, 0xFFFF0000u);
    EXPECT_EQ(draws[1].vertices[2].position, (JxVec4{20, 20, 0, 1}));
    EXPECT_EQ(DrawFrame().size(), 1u);
    context->GetManagerByGuid(QXRenderManagerGuid)->OnReset();
    EXPECT_EQ(DrawFrame().size(), 0u);

    // Only the first view has statistics for the profiling bar.
    Write("Profiling/ProfileEnabled", 1);
    Write("Profiling/ProfilingBar", 1);
    context->AddProfileTime(1, 5.0f);
    context->EndProfileFrame();
    RQXRenderContext* const second = Open();
    EXPECT_EQ(DrawFrame().size(), 10u);
    second->RenderFrame(0);
    // The second view is rendered without emptying the recorder, so an unchanged count means that
    // it has drawn nothing.
    EXPECT_EQ(RasterizerRecorder::Instance().draws.size(), 10u);
    Write("Profiling/ProfileEnabled", 0);

    AttachCamera({});
    AddShape(CreateTriangle(nullptr), {0.0f, 0.0f, 10.0f});
    Write("QX2_3D/EnableDebugMode", 1);
    Write("QX2_3D/DisplayObjectInformation", 1 | 2 | 8 | 64);
    EXPECT_EQ(DrawFrame().size(), 1u + 2u + 3u + 1u);
}

namespace {

/// Keys that a developer holds after so many presentations of the frame. Each is seen once.
std::map<int, std::set<SystemKey>> pressedKeys;
// The number of presentations in the current frame selects the set of keys. Erasing a key as it is
// seen keeps it from being reported twice, and a number without an entry gets an empty set.
bool SeePressedKey(SystemKey key)
{
    return pressedKeys[RasterizerRecorder::Instance().Count("Present")].erase(key) != 0;
}

class DeveloperKeysTest : public RenderContextTest
{
protected:
    DeveloperKeysTest() { SystemSetKeyboard(SeePressedKey); }
    ~DeveloperKeysTest() override
    {
        // The keyboard function and the keys are global, so they must be reset here or they would
        // act on later tests.
        SystemSetKeyboard(nullptr);
        pressedKeys.clear();
    }
};

} // namespace

TEST_F(DeveloperKeysTest, StepThroughTheDrawsOfAFrame)
{
    SystemBitmap picture(200, 100);
    window.picture = &picture;
    AttachCamera({});
    AddShape(CreateTriangle(nullptr), {0.0f, 0.0f, 10.0f});
    AddShape(CreateTriangle(nullptr), {0.0f, 0.0f, 20.0f});
    Write("QX2_3D/EnableDebugMode", 1);
    const std::set<SystemKey> shortcut{SystemKey::Control, SystemKey::Alt, SystemKey::F11};
    const RasterizerRecorder& recorder = RasterizerRecorder::Instance();
    pressedKeys = {{1, shortcut}};
    // The shortcut is seen only after this frame was presented, so the frame itself is an ordinary
    // one with a single presentation. Stepping begins with the next.
    DrawFrame();
    EXPECT_EQ(recorder.Count("Present"), 1);

    // The first draw, once more with the states, the second draw, and the whole frame.
    pressedKeys = {{1, {SystemKey::R}}, {2, {SystemKey::Insert}}, {3, {SystemKey::End}}, {4, shortcut}};
    // The recorder starts anew, so the numbers of the keys count from the first presentation of
    // this frame. Each key leads to the next presentation, and the shortcut after the fourth ends
    // the mode.
    DrawFrame();
    EXPECT_EQ(recorder.Count("Present"), 4);
    EXPECT_NE(std::ranges::count(picture.pixels, 0xFF), 0) << "texts are drawn over the picture";
    DrawFrame();
    EXPECT_EQ(recorder.Count("Present"), 1) << "the mode has ended";
}

TEST_F(DeveloperKeysTest, SaveTheBuffers)
{
    FakeImageReader::Register({"bmp"});
    Write("QX2_3D/EnableScreenDump", 1);
    const std::string name = std::string(QXGetStartPath()) + "QXScreenShot";
    const auto exists = [&](const char* file) { return std::filesystem::exists(name + file); };
    // The keys are held before the first presentation, so the buffers of this very frame are
    // saved. The second round must take the next number and not overwrite the first.
    for (int i = 0; i < 2; ++i) {
        pressedKeys = {{0, {SystemKey::Control, SystemKey::Alt, SystemKey::F10}}};
        DrawFrame();
    }
    EXPECT_TRUE(exists("000_Color.bmp") && exists("000_Depth.bmp") && exists("001_Stencil.bmp"));
    // No writer is registered for this extension. The call has to fail without leaving an empty
    // file behind.
    EXPECT_EQ(view->SaveBufferToFile((name + ".unknown").c_str(), nullptr, QXSurfaceBuffer::Color), -21);
    EXPECT_FALSE(exists(".unknown"));
    // Left in place, these would satisfy the checks of the next run even if it saved nothing.
    for (const char* number : {"000", "001"}) {
        for (const char* buffer : {"_Color.bmp", "_Depth.bmp", "_Stencil.bmp"})
            std::filesystem::remove(name + number + buffer);
    }
}
