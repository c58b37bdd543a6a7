/*
 * Checks the matrices a camera builds, the roll about its view and the state it saves. The
 * projection tests read single matrix elements whose values follow from angle, aspect, clip planes
 * or the size of a window entity. The state test saves one camera into a chunk, loads that into a
 * second one, and then loads a chunk in the older layout over it.
 */
#include "entities/RQXCamera.h"

#include "Sources/managers/QXAttributeManager.h"
#include "Sources/objects/QXObjectState.h"
#include "behavior/parameters/QXParameter.h"
#include "tests/support/ChunkSections.h"
#include "tests/support/RenderEngineTest.h"

#include <cmath>

namespace {
constexpr std::uint32_t WholeState = ~0u;

class Camera : public RenderEngineTest
{
protected:
    Camera() { camera = Create<RQXCamera>(QXClassIds::Camera); }

    JxMat4 Projection() const
    {
        JxMat4 matrix;
        camera->BuildProjection(matrix);
        return matrix;
    }

    RQXCamera* camera;
};

TEST_F(Camera, BuildsThePlainProjections)
{
    // Half the default view angle is 0.25. The height is scaled by the 4:3 aspect too, and depth
    // by far / (far - near) with 1 and 4000.
    EXPECT_FLOAT_EQ(Projection().m[0][0], 1.0f / std::tan(0.25f));
    EXPECT_FLOAT_EQ(Projection().m[1][1], 4.0f / 3.0f / std::tan(0.25f));
    EXPECT_FLOAT_EQ(Projection().m[2][2], 4000.0f / 3999.0f);

    camera->SetProjectionKind(RQXCamera::Orthographic);
    camera->SetOrthoZoom(0.5f);
    camera->SetAspect(2, 1);
    camera->SetAspect(2, 0); // has no proportions
    // Zoom 0.5 times aspect 2 / 1 gives 1, so the call with height 0 has left the aspect alone.
    EXPECT_EQ(Projection().m[1][1], 1.0f);
    // With 0 here and 1 below, w stays 1 and nothing shrinks with distance.
    EXPECT_EQ(Projection().m[2][3], 0.0f);
    EXPECT_EQ(Projection().m[3][3], 1.0f);
}

TEST_F(Camera, LooksThroughTheWindowOfItsAttribute)
{
    const JxMat4 plain = Projection();
    RQX3dEntity* window = CreateEntity();
    const JxBox box{{2.0f, 1.0f, 0.0f}, {-2.0f, -1.0f, 0.0f}};
    window->ForceBox(&box, true);
    QXAttributeManager* attributes = context->GetAttributeManager();
    const int type = attributes->RegisterAttributeType(
        "0KtfJb1xb0RlibMeyl3Wjyh", QXGetClassParameterGuid(QXClassIds::Entity3d), QXClassIds::Camera, 0);
    camera->SetAttribute(type);
    EXPECT_EQ(Projection(), plain) << "no window yet";
    auto* parameter = static_cast<QXParameter*>(camera->GetAttributeParameter(type));
    const QXObjectId id = window->GetId();
    // The parameter holds the window's id, not its pointer, so a destroyed window can be noticed
    // later.
    parameter->StoreValue(&id, sizeof id);
    EXPECT_EQ(Projection(), plain) << "a camera within the window has no view";

    camera->SetLocation({0.0f, 0.0f, -4.0f});
    const JxMat4 matrix = Projection();
    // The window is 4 wide and 2 high, seen from 4 away: 2 * 4 / 4 = 2 and 2 * 4 / 2 = 4, both
    // negative here. The camera stands before its middle, so the two offsets below are 0.
    EXPECT_FLOAT_EQ(matrix.m[0][0], -2.0f);
    EXPECT_FLOAT_EQ(matrix.m[1][1], -4.0f);
    EXPECT_EQ(matrix.m[2][0], 0.0f);
    EXPECT_EQ(matrix.m[2][1], 0.0f);
    context->DestroyObject(window);
    EXPECT_EQ(Projection(), plain);
}

TEST_F(Camera, RollsAboutItsView)
{
    const auto expectNear = [](const JxVec3& vector, const JxVec3& expected) {
        EXPECT_LT(JxLengthVec3(vector - expected), 1e-5f) << vector.x << ' ' << vector.y << ' ' << vector.z;
    };
    struct Case
    {
        JxVec3 direction;
        JxVec3 up;
        JxVec3 right; ///< once the roll is gone
    };
    // Right is up cross direction in each case. The last camera looks straight down, where the y
    // axis can't serve as up and z takes its place.
    const Case cases[] = {{{0.0f, 0.0f, 1.0f}, {0.0f, 1.0f, 0.0f}, {1.0f, 0.0f, 0.0f}},
                          {{1.0f, 0.0f, 0.0f}, {0.0f, 1.0f, 0.0f}, {0.0f, 0.0f, -1.0f}},
                          {{0.0f, -1.0f, 0.0f}, {0.0f, 0.0f, 1.0f}, {1.0f, 0.0f, 0.0f}}};
    for (const Case& tested : cases) {
        camera->SetAxes(tested.direction, tested.up);
        camera->RollBy(0.5f);
        JxVec3 direction, up, right;
        camera->GetAxes(&direction, &up, &right);
        expectNear(direction, tested.direction);
        EXPECT_NEAR(JxDotVec3(up, tested.up), std::cos(0.5f), 1e-5f);
        camera->RemoveRoll();
        camera->GetAxes(&direction, &up, &right);
        expectNear(direction, tested.direction);
        expectNear(up, tested.up);
        expectNear(right, tested.right);
    }
}

TEST_F(Camera, StateHoldsTheProjection)
{
    camera->SetAspect(1024, 768);
    camera->SetNearClip(-5.0f);
    // The setter raises anything too small to 0.01.
    EXPECT_EQ(camera->GetNearClip(), 0.01f);
    camera->SetViewAngle(1.25f);
    const std::unique_ptr<QXChunk> chunk = QXSaveObjectState(camera, WholeState);
    EXPECT_EQ(chunk->OwnerClass(), 34);
    // Both sides of the aspect share one value, the height in the upper 16 bits and the width in
    // the lower.
    EXPECT_EQ(SectionOf(*chunk, 0xFC00000).at(3), 768u << 16 | 1024u);

    auto* loaded = Create<RQXCamera>(QXClassIds::Camera);
    // Set beforehand, so that the check below shows the loading took it away.
    loaded->AddObjectFlags(QXObjectFlags::UpToDate);
    EXPECT_EQ(QXLoadObjectState(loaded, chunk.get()), 0);
    EXPECT_FALSE(loaded->HasObjectFlags(QXObjectFlags::UpToDate)) << "render contexts keep the old view";
    int width = 0;
    int height = 0;
    loaded->GetAspect(width, height);
    EXPECT_EQ(width, 1024);
    EXPECT_EQ(height, 768);
    EXPECT_EQ(loaded->GetViewAngle(), 1.25f);

    // The older layout has a section of its own for the angle, for the aspect as two whole
    // numbers, and for the near and far planes.
    const std::unique_ptr<QXChunk> old = MakeChunk(4, [](QXChunk& older) {
        older.BeginSection(0x400000);
        older.PutFloat(0.75f);
        older.BeginSection(0x2000000);
        older.PutInt(16);
        older.PutInt(9);
        older.BeginSection(0x4000000);
        older.PutFloat(0.0f);
        older.PutFloat(50.0f);
    });
    EXPECT_EQ(loaded->LoadState(old.get(), nullptr), 0);
    loaded->GetAspect(width, height);
    EXPECT_EQ(width, 16);
    EXPECT_EQ(height, 9);
    EXPECT_EQ(loaded->GetViewAngle(), 0.75f);
    // Loading takes the 0 as it is, without the lower bound of SetNearClip.
    EXPECT_EQ(loaded->GetNearClip(), 0.0f);
    EXPECT_EQ(loaded->GetFarClip(), 50.0f);
}
} // namespace
