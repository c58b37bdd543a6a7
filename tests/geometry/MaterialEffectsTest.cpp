/*
 * Applies material effects to a fake render context and reads back what they left there. Texture
 * stage states come from the state cache of the context, texture matrices from a recorder that the
 * whole process shares. A test chooses an effect, fills in the parameter that comes with it,
 * applies the material and then compares the states of single stages. No picture is drawn or
 * compared.
 */
#include "behavior/parameters/QXParameter.h"
#include "behavior/parameters/QXStructParameterView.h"
#include "geometry/material/RQXMaterial.h"
#include "geometry/material/RQXTexture.h"
#include "render/QXMaterialEffect.h"
#include "tests/support/RenderEngineTest.h"

#include <bit>

namespace {

using StageState = QXTextureStageState;

class MaterialEffectsTest : public RenderEngineTest
{
protected:
    MaterialEffectsTest()
    {
        // One texture for each of the three stages that the largest effect here combines.
        for (int i = 0; i < 3; ++i) {
            auto* const texture = Create<RQXTexture>(QXClassIds::Texture);
            texture->Create(4, 4, 32, 0);
            material->SetTexture(i, texture);
        }
        viewpoint->SetLocation({0, 0, -10});
        view.viewpoint = viewpoint;
    }

    // Tests that fill in a parameter have set the same effect before. They rely on the second
    // SetEffect leaving that parameter as it is.
    void Apply(int effect)
    {
        material->SetEffect(effect);
        EXPECT_TRUE(material->ApplyToContext(&view, true, 0));
    }

    std::uint32_t StateOf(int stage, std::uint32_t state)
    {
        return view.rasterizerContext->GetStateCache()
            .StageState(static_cast<std::uint32_t>(stage), state)
            ->GetValue();
    }

    RQXMaterial* material = Create<RQXMaterial>(QXClassIds::Material, "material");
    RQX3dEntity* viewpoint = CreateEntity("viewpoint");
    FakeRenderContext view{static_cast<RQXRenderManager&>(*manager), context};
    // Refers to the recorder's own map. Reading a stage for which nothing was recorded adds a
    // zeroed matrix, which is what the case without a mode expects.
    std::map<int, JxMat4>& matrices = RasterizerRecorder::Instance().textureMatrices;
};

TEST_F(MaterialEffectsTest, CoordinatesAreGenerated)
{
    struct Case
    {
        const char* mode;
        std::uint32_t flags;
        std::uint32_t source;
        JxMat4 matrix;
    };
    // The last row moves the result by a half and the second row turns v around. With a factor of
    // 0.5, values from -1 to 1 fill the picture from 0 to 1; with 0.4 they stay between 0.1 and
    // 0.9.
    const Case cases[] = {
        {"None", 0, 0, {}},
        {"Reflect", 2, 0x30000, {{{1, 0, 0, 0}, {0, -1, 0, 0}, {0, 0, 1, 0}, {0.5f, 0.5f, 0, 1}}}},
        {"Chrome", 2, 0x10000, {{{0.4f, 0, 0, 0}, {0, -0.4f, 0, 0}, {0, 0, 0.4f, 0}, {0.5f, 0.5f, 0, 1}}}},
        {"Planar", 3, 0x20000, {{{0.5f, 0, 0, 0}, {0, -0.5f, 0, 0}, {0, 0, 0.5f, 0}, {0.5f, 0.5f, 0, 1}}}},
    };
    material->SetEffect(QXMaterialEffect::TexGen);
    for (const Case& expected : cases) {
        SCOPED_TRACE(expected.mode);
        ASSERT_EQ(material->GetEffectParameter()->ParseValueText(expected.mode), 0);
        Apply(QXMaterialEffect::TexGen);
        EXPECT_EQ(StateOf(0, StageState::TransformFlags), expected.flags);
        EXPECT_EQ(StateOf(0, StageState::CoordinateIndex), expected.source);
        EXPECT_EQ(matrices[0], expected.matrix);
    }
}

TEST_F(MaterialEffectsTest, ProjectionsComeFromTheirReferential)
{
    RQX3dEntity* const lamp = CreateEntity("lamp");
    lamp->SetLocation({0, 0, -10});
    material->SetEffect(QXMaterialEffect::TexGenWithReferential);
    QXStructParameterView settings(material->GetEffectParameter());
    ASSERT_EQ(settings.GetMember(0)->ParseValueText("Project"), 0);
    const QXObjectId id = lamp->GetId();
    // The member holds the id of the entity and not a pointer to it, and StoreValue takes the
    // address of the value.
    settings.GetMember(1)->StoreValue(&id);
    Apply(QXMaterialEffect::TexGenWithReferential);
    EXPECT_EQ(StateOf(0, StageState::TransformFlags), 0x103u);
    // The lamp stands where the viewpoint does, and lights an angle of 0.2.
    EXPECT_NEAR(matrices[0][0][0], 0.5f / std::tan(0.1f), 1e-4f);
    // A point at depth z gets z / 2 added to u and v, and z as its third coordinate. Dividing by
    // that puts the axis of the lamp at 0.5, the middle of the picture.
    EXPECT_EQ(matrices[0].GetRow(2), JxVec3(0.5f, 0.5f, 1));
}

TEST_F(MaterialEffectsTest, FloorsAreLitByTheirNormals)
{
    // Leaves the direction of the light unturned, so that the factor below is a fixed number.
    view.rasterizerContext->SetTransform(QXTransformKind::World, JxIdentityMatrix);
    Apply(QXMaterialEffect::FloorDotProduct3Lighting);
    std::uint32_t factor = 0;
    view.rasterizerContext->ReadRenderState(QXRenderStateId::TextureFactor, factor);
    // A direction packed into bytes as 127 * v + 128: 0 becomes 0x80 and -1 becomes 0x01, so this
    // is (0, -1, 0).
    EXPECT_EQ(factor, 0xFF800180u);
    EXPECT_EQ(StateOf(0, StageState::ColorOperation), 24u);
    EXPECT_EQ(StateOf(1, StageState::ColorOperation), 4u);
    EXPECT_EQ(StateOf(1, StageState::AlphaOperation), 4u) << "clear parts of the picture are clear";
}

TEST_F(MaterialEffectsTest, TexturesAreCombined)
{
    Apply(QXMaterialEffect::EnvironmentBumpMap);
    // Stage states are 32-bit words, so a float is kept as its bit pattern and not converted.
    EXPECT_EQ(StateOf(1, StageState::BumpMatrix00), std::bit_cast<std::uint32_t>(2.0f));
    EXPECT_EQ(StateOf(2, StageState::ColorArgument2), QXTextureArgument::Current);

    // Two textures: the third stage ends the row. With three it combines, too.
    material->SetEffect(QXMaterialEffect::Combine2Textures);
    ASSERT_EQ(QXStructParameterView(material->GetEffectParameter()).GetMember(0)->ParseValueText("Add"), 0);
    Apply(QXMaterialEffect::Combine2Textures);
    // Kept to compare the third stage with later. It must not be Disable, or that comparison could
    // hold without anything being combined.
    const std::uint32_t add = StateOf(1, StageState::ColorOperation);
    EXPECT_NE(add, QXTextureCombineOp::Disable);
    EXPECT_EQ(StateOf(1, StageState::AlphaOperation), add);
    EXPECT_EQ(StateOf(2, StageState::ColorOperation), QXTextureCombineOp::Disable);
    material->SetEffect(QXMaterialEffect::Combine3Textures);
    ASSERT_EQ(QXStructParameterView(material->GetEffectParameter()).GetMember(3)->ParseValueText("Add"), 0);
    Apply(QXMaterialEffect::Combine3Textures);
    EXPECT_EQ(StateOf(2, StageState::ColorOperation), add);
}

} // namespace
