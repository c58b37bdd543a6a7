/*
 * Checks the bookkeeping of a rasterizer context on a rasterizer that draws nothing. The state
 * tests look at what the writes answer: false when a value has to be applied, true when nothing is
 * left to do. The geometry tests send points and boxes through the transforms that the context
 * keeps between calls and compare clip positions, screen positions and clip flags with results
 * worked out by hand. The rest covers blend matrices and the material lock.
 */
#include "render/rasterizer/QXRasterizerContext.h"

#include "mathlib/math/JxTransform.h"
#include "render/rasterizer/QXNullRasterizer.h"
#include "render/rasterizer/QXRasterizer.h"
#include "render/rasterizer/QXRasterizerDriver.h"
#include "render/rasterizer/QXRenderStates.h"

#include <gtest/gtest.h>

#include <array>
#include <map>
#include <memory>
#include <random>

namespace {

class QXRasterizerContextTest : public testing::Test
{
protected:
    ~QXRasterizerContextTest() override { QXCloseNullRasterizer(rasterizer); }

    QXRasterizer* rasterizer = QXStartNullRasterizer(nullptr, nullptr);
    // Initialised from the member above, so the two must stay in this order.
    QXRasterizerContext& context = *rasterizer->DriverAt(0)->MakeContext();
};

JxMat4 Translation(float x, float y, float z)
{
    JxMat4 matrix;
    // The offset stands in the last row because points are multiplied as rows from the left. The
    // rest of the matrix stays the identity.
    matrix.SetRow(3, {x, y, z});
    return matrix;
}

} // namespace

TEST_F(QXRasterizerContextTest, StatesReachTheRasterizerWheneverTheyChange)
{
    // What a drawing rasterizer would have applied, against the last value written while a state was not
    // locked.
    std::map<std::uint32_t, std::uint32_t> applied;
    std::map<std::uint32_t, std::uint32_t> expected;
    QXStateCache& cache = context.GetStateCache();
    std::mt19937 random(2);
    for (int step = 0; step < 5000; ++step) {
        // Four states and three values are few enough that the same value is often written twice,
        // which the skipped count at the end needs.
        const std::uint32_t state = random() % 4 + QXRenderStateId::FillMode;
        const std::uint32_t value = random() % 3;
        QXStateCache::Entry& entry = *cache.RenderState(state);
        switch (random() % 16) {
        case 0:
            entry.Lock();
            break;
        case 1:
            entry.LockForGood();
            break;
        case 2:
            entry.Unlock();
            break;
        case 3:
            // Someone else has drawn: nothing is known of what the rasterizer uses.
            context.InvalidateStateCache();
            applied.clear();
            expected.clear();
            break;
        default:
            // The lock is asked from the entry itself, so the test needs no model of how the kinds
            // of locks combine.
            if (!entry.IsLocked())
                expected[state] = value;
            // Writing 2 twice answers false, then true: applied is set once and stays right
            // because the rasterizer still uses 2. A cache that skipped too much would leave an
            // old value in applied, and one that let a locked write through would put in a value
            // that expected lacks.
            if (!context.WriteRenderState(state, value))
                applied[state] = value;
        }
        ASSERT_EQ(applied, expected) << "step " << step;
    }
    EXPECT_GT(cache.GetSkippedCount(), 0u);
}

TEST_F(QXRasterizerContextTest, StatesThatSayTheSameOfAStageTakeEachOtherBack)
{
    using Stage = QXTextureStageState;
    // The second write of StageBlend is skipped as known. The two operations then make that
    // knowledge void, so the same 0 has to go out again, and this in turn voids AlphaOperation,
    // whose 4 is no longer skipped either.
    EXPECT_FALSE(context.WriteTextureStageState(1, Stage::StageBlend, 0));
    EXPECT_TRUE(context.WriteTextureStageState(1, Stage::StageBlend, 0));
    EXPECT_FALSE(context.WriteTextureStageState(1, Stage::ColorOperation, 4));
    EXPECT_FALSE(context.WriteTextureStageState(1, Stage::AlphaOperation, 4));
    EXPECT_FALSE(context.WriteTextureStageState(1, Stage::StageBlend, 0));
    EXPECT_FALSE(context.WriteTextureStageState(1, Stage::AlphaOperation, 4));
}

TEST_F(QXRasterizerContextTest, UnknownStatesAnswerTheirDefault)
{
    std::uint32_t value = 0;
    EXPECT_FALSE(context.ReadRenderState(QXRenderStateId::FillMode, value));
    EXPECT_EQ(value, +QXFillMode::Solid);
    context.WriteRenderState(QXRenderStateId::FillMode, QXFillMode::Wireframe);
    EXPECT_TRUE(context.ReadRenderState(QXRenderStateId::FillMode, value));
    EXPECT_EQ(value, +QXFillMode::Wireframe);

    // Numbers outside the tables.
    EXPECT_TRUE(context.WriteRenderState(256, 1));
    // The variable still holds Wireframe from the read above, so the 0 shows that a failed read
    // writes its answer too.
    EXPECT_FALSE(context.ReadRenderState(0xFFFFFFFF, value));
    EXPECT_EQ(value, 0u);
    EXPECT_TRUE(context.WriteTextureStageState(8, 1, 1));
    EXPECT_TRUE(context.WriteTextureStageState(0, 41, 1));
}

TEST_F(QXRasterizerContextTest, VerticesGoThroughWorldViewAndProjection)
{
    JxMat4 scale;
    scale[0][0] = 2.0f;
    JxMat4 perspective; // w becomes z
    perspective[2][3] = 1.0f;
    perspective[3][3] = 0.0f;
    context.ApplyViewport({10, 20, 640, 480, 0.0f, 1.0f});

    const JxVec3 point{1.0f, 2.0f, 3.0f};
    JxVec4 clip;
    JxVec4 screen;
    std::uint32_t flags = 0;
    QXTransformVerticesData request;
    EXPECT_FALSE(context.TransformVertices(1, request)) << "without points";
    request.positions = {&point, sizeof point};
    request.clipPositions = {&clip, sizeof clip};

    // Each transform alone has to make the products new.
    context.SetTransform(QXTransformKind::World, scale);
    context.TransformVertices(1, request);
    EXPECT_EQ(clip, JxVec4(2.0f, 2.0f, 3.0f, 1.0f));
    context.SetTransform(QXTransformKind::View, Translation(1.0f, 0.0f, 1.0f));
    context.TransformVertices(1, request);
    EXPECT_EQ(clip, JxVec4(3.0f, 2.0f, 4.0f, 1.0f));
    // Now w becomes z, which is 4 after the view has added 1 to 3.
    context.SetTransform(QXTransformKind::Projection, perspective);
    request.screenPositions = {&screen, sizeof screen};
    request.clipFlags = &flags;
    EXPECT_TRUE(context.TransformVertices(1, request));
    EXPECT_EQ(clip, JxVec4(3.0f, 2.0f, 4.0f, 4.0f));
    // Divided by w = 4 the point is (0.75, 0.5, 1). The viewport makes x = 10 + 1.75 * 320 = 570
    // and, as y points up, y = 20 + 0.5 * 240 = 140. The last number is 1 / w. Depth equal to w is
    // not yet clipped.
    EXPECT_EQ(screen, JxVec4(570.0f, 140.0f, 1.0f, 0.25f));
    EXPECT_EQ(flags, 0u);
}

TEST_F(QXRasterizerContextTest, ClipFlagsTellWhatAllVerticesShare)
{
    const std::array<JxVec3, 3> points{{{2.0f, 0.0f, -1.0f}, {3.0f, 5.0f, 0.5f}, {1.5f, -5.0f, 2.0f}}};
    std::array<std::uint32_t, 3> flags{};
    QXTransformVerticesData request;
    request.positions = {points.data(), sizeof(JxVec3)};
    request.clipFlags = flags.data();
    EXPECT_TRUE(context.TransformVertices(3, request)) << "into a buffer of its own";
    // No transform is set, so w is 1. The points are right and near (0x20 + 0x100), right and top
    // (0x20 + 0x40), right, bottom and far (0x20 + 0x80 + 0x200). Only 0x20 is in all three.
    EXPECT_EQ(flags, (std::array<std::uint32_t, 3>{0x120, 0x60, 0x2A0}));
    EXPECT_EQ(request.sharedClipFlags, +JxClipFlags::Right);
}

TEST_F(QXRasterizerContextTest, BoxesAreSeenInTheWorldOrInTheObjectsFrame)
{
    context.ApplyViewport({0, 0, 100, 100, 0.0f, 1.0f});
    context.SetTransform(QXTransformKind::World, Translation(5.0f, 0.0f, 0.0f));
    const JxBox inside{{0.5f, 0.5f, 0.6f}, {-0.5f, -0.5f, 0.4f}};
    const JxBox across{{1.5f, 0.5f, 0.6f}, {-0.5f, -0.5f, 0.4f}};
    JxRect screen;
    EXPECT_EQ(context.ComputeBoxVisibility(inside, true, &screen), QXBoxVisibility::Inside);
    // True takes the corners as world coordinates and leaves the offset of 5 out: (-0.5 + 1) * 50
    // = 25 and (0.5 + 1) * 50 = 75.
    EXPECT_EQ(screen, (JxRect{25.0f, 25.0f, 75.0f, 75.0f}));
    EXPECT_EQ(context.ComputeBoxVisibility(across, true, nullptr), QXBoxVisibility::Partial);
    // In the object's frame the offset counts, so x runs from 4.5 to 5.5.
    EXPECT_EQ(context.ComputeBoxVisibility(inside, false, nullptr), QXBoxVisibility::Outside);
}

TEST_F(QXRasterizerContextTest, BlendMatricesEndWithTheLastOneSet)
{
    // The count is the number of the matrix set last plus one: 3 gives 4, then 0 gives 1. Several
    // matrices therefore have to be set in ascending order.
    context.SetTransform(QXTransformKind::Blend + 3, Translation(3.0f, 0.0f, 0.0f));
    EXPECT_EQ(context.GetBlendMatrices().Count(), 4);
    context.SetTransform(QXTransformKind::Blend, JxMat4());
    EXPECT_EQ(context.GetBlendMatrices().Count(), 1);
}

TEST_F(QXRasterizerContextTest, LockedMaterialStays)
{
    QXLightingMaterial material;
    material.power = 5.0f;
    // The lock is an ordinary render state, and while it is 1 the material keeps its old values.
    context.WriteRenderState(QXRenderStateId::MaterialLock, 1);
    EXPECT_FALSE(context.ApplyMaterial(&material));
    EXPECT_EQ(context.GetMaterial().power, 0.0f);
    context.WriteRenderState(QXRenderStateId::MaterialLock, 0);
    EXPECT_TRUE(context.ApplyMaterial(&material));
    EXPECT_EQ(context.GetMaterial().power, 5.0f);
}
