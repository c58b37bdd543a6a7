/*
 * Checks what an RQXLight hands to the rasterizer and what it keeps in its chunks.
 * SetupRasterizerLight combines the light's place, colour, power and switches into a QXLightDesc
 * in a numbered slot, and tells whether the light shines at all. A later change to the light gets
 * there with the next such call. The state tests save and load whole lights and also build chunks
 * by hand, to pin down the order of the values in older data.
 */
#include "entities/RQXLight.h"

#include "Sources/objects/QXObjectState.h"
#include "tests/support/ChunkSections.h"
#include "tests/support/RenderEngineTest.h"

#include <bit>

namespace {
constexpr std::uint32_t WholeState = ~0u;

class Light : public RenderEngineTest
{
protected:
    RQXLight* CreateLight(int kind)
    {
        auto* light = Create<RQXLight>(QXClassIds::Light);
        light->SetLightKind(kind);
        return light;
    }
};

TEST_F(Light, ReachesTheRasterizerWhenItShines)
{
    struct Case
    {
        const char* what;
        int kind;
        // A plain function pointer is enough, since none of the lambdas captures anything.
        void (*change)(RQXLight&);
        bool shines;
    };
    // With a constant of 0 a spot doesn't shine, while a directional light ignores its
    // attenuation.
    constexpr auto noStrength = [](RQXLight& light) { light.SetAttenuationConstant(0.0f); };
    const Case cases[] = {
        {"new", QXLightDesc::Point, [](RQXLight&) {}, true},
        {"off", QXLightDesc::Point, [](RQXLight& light) { light.SetActive(false); }, false},
        {"hidden", QXLightDesc::Directional, [](RQXLight& light) { light.SetVisibility(0); }, false},
        {"spot without strength", QXLightDesc::Spot, noStrength, false},
        {"sun without attenuation", QXLightDesc::Directional, noStrength, true},
    };
    const FakeRenderContext renderContext(*manager);
    for (const Case& tested : cases) {
        RQXLight* light = CreateLight(tested.kind);
        tested.change(*light);
        // The lights take turns in slot 2, and the result of each call is what counts.
        EXPECT_EQ(light->SetupRasterizerLight(*renderContext.RasterizerContext(), 2), tested.shines)
            << tested.what;
    }
}

TEST_F(Light, ShinesFromItsPlaceWithItsPower)
{
    RQXLight* light = CreateLight(QXLightDesc::Spot);
    light->SetLocation({1.0f, 2.0f, 3.0f});
    // Only x differs from the light's place, so the direction is +x once its length of 8 is
    // divided out.
    light->AimAt({9.0f, 2.0f, 3.0f});
    light->SetLightColour({0.25f, 0.5f, 0.75f, 1.0f});
    light->SetPower(2.0f);
    const FakeRenderContext renderContext(*manager);
    QXRasterizerContext& rasterizer = *renderContext.RasterizerContext();
    ASSERT_TRUE(light->SetupRasterizerLight(rasterizer, 5));

    const QXLightDesc& description = *rasterizer.GetLight(5);
    EXPECT_EQ(description.kind, QXLightDesc::Spot);
    // Power multiplies all four parts, alpha included, and nothing is cut off at 1: 0.75 × 2 =
    // 1.5. The light's own colour stays as it was set.
    EXPECT_EQ(description.diffuse, (JxColor{0.5f, 1.0f, 1.5f, 2.0f}));
    // Without specular light the colour is black, but alpha is still 1.
    EXPECT_EQ(description.specular, (JxColor{0.0f, 0.0f, 0.0f, 1.0f}));
    EXPECT_EQ(description.position, (JxVec3{1.0f, 2.0f, 3.0f}));
    EXPECT_NEAR(description.direction.x, 1.0f, 1e-6f);
    EXPECT_EQ(light->GetLightColour(), (JxColor{0.25f, 0.5f, 0.75f, 1.0f}));

    light->SetSpecularEnabled(true);
    light->SetupRasterizerLight(rasterizer, 5);
    EXPECT_EQ(rasterizer.GetLight(5)->specular, (JxColor{0.5f, 1.0f, 1.5f, 2.0f}));
}

TEST_F(Light, StateHoldsTheConesOfSpotsAndUnusualPower)
{
    RQXLight* light = CreateLight(QXLightDesc::Point);
    light->SetLightColour({1.0f, 0.0f, 0.0f, 0.0f});
    light->SetReach(8.0f);
    std::unique_ptr<QXChunk> chunk = QXSaveObjectState(light, WholeState);
    EXPECT_EQ(chunk->OwnerClass(), 38);
    // After the first value come the colour, the attenuation of 1, 0 and 0, and the reach. The
    // colour is stored with full alpha although it was set to 0, and a point light adds no values
    // for cones.
    EXPECT_EQ(SectionOf(*chunk, 0x400000),
              (std::vector<std::uint32_t>{0x101, 0xFFFF0000, std::bit_cast<std::uint32_t>(1.0f), 0, 0,
                                          std::bit_cast<std::uint32_t>(8.0f)}));
    // The usual power of 1 is left out, so this section is missing.
    EXPECT_EQ(chunk->FindSectionWithSize(0x800000), -1);

    light->SetLightKind(QXLightDesc::Spot);
    light->SetInnerCone(0.5f);
    light->SetPower(3.0f);
    light->SetSpecularEnabled(true);
    light->SetActive(false);
    const std::unique_ptr<QXChunk> spot = QXSaveObjectState(light, WholeState);
    // Starts as another kind with its own defaults, so the values compared below have to come from
    // the chunk.
    RQXLight* loaded = CreateLight(QXLightDesc::Directional);
    EXPECT_EQ(QXLoadObjectState(loaded, spot.get()), 0);
    EXPECT_EQ(loaded->GetLightKind(), QXLightDesc::Spot);
    EXPECT_EQ(loaded->GetInnerCone(), 0.5f);
    EXPECT_EQ(loaded->GetOuterCone(), light->GetOuterCone());
    EXPECT_EQ(loaded->GetPower(), 3.0f);
    EXPECT_TRUE(loaded->IsSpecularEnabled());
    EXPECT_FALSE(loaded->IsActive());
    EXPECT_EQ(QXLoadObjectState(loaded, chunk.get()), 0);
    // The first chunk says nothing about power. Loading it has to bring back 1 and not leave the 3
    // of the spot.
    EXPECT_EQ(loaded->GetPower(), 1.0f);
}

TEST_F(Light, ReadsOlderChunksAndUnknownKinds)
{
    const std::unique_ptr<QXChunk> old = MakeChunk(4, [](QXChunk& chunk) {
        chunk.BeginSection(0x400000);
        chunk.PutInt(QXLightDesc::Spot);
        // In this version the colour is four floats instead of one packed value. The fourth is
        // ignored: 9 goes in and alpha is 1.
        for (const float value : {0.1f, 0.2f, 0.3f, 9.0f})
            chunk.PutFloat(value);
        // Two separate switches: the first turns the light off, the second turns specular light
        // on.
        chunk.PutInt(0);
        chunk.PutInt(1);
        // First the three attenuation factors, then the reach of 4. Of the three cone values at
        // the end, the second is the inner cone and the third the falloff.
        for (const float value : {1.0f, 2.0f, 3.0f, 4.0f, 0.75f, 0.5f, 6.0f})
            chunk.PutFloat(value);
    });
    RQXLight* light = CreateLight(QXLightDesc::Point);
    EXPECT_EQ(light->LoadState(old.get(), nullptr), 0);
    EXPECT_EQ(light->GetLightColour(), (JxColor{0.1f, 0.2f, 0.3f, 1.0f}));
    EXPECT_FALSE(light->IsActive());
    EXPECT_TRUE(light->IsSpecularEnabled());
    EXPECT_EQ(light->GetAttenuationQuadratic(), 3.0f);
    EXPECT_EQ(light->GetReach(), 4.0f);
    EXPECT_EQ(light->GetInnerCone(), 0.5f);
    EXPECT_EQ(light->GetConeFalloff(), 6.0f);

    // One kind below and one above those in use. Loading succeeds for both and makes the light a
    // point light, although the chunk before asked for a spot.
    for (const std::uint32_t kind : {0u, 7u}) {
        const std::unique_ptr<QXChunk> unknown = MakeChunk(10, [&](QXChunk& chunk) {
            chunk.BeginSection(0x400000);
            chunk.PutDword(kind);
            for (int i = 0; i < 5; ++i)
                chunk.PutDword(0);
        });
        EXPECT_EQ(light->LoadState(unknown.get(), nullptr), 0);
        EXPECT_EQ(light->GetLightKind(), QXLightDesc::Point);
    }
}
} // namespace
