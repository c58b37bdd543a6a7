#include "entities/sprites/SpriteText.h"

#include "Sources/QXFile.h"
#include "Sources/QXResult.h"
#include "mathlib/JxColor.h"
#include "render/rasterizer/QXRasterizerObjects.h"
#include "tests/support/ChunkSections.h"
#include "tests/support/RenderEngineTest.h"

#include <cstring>

namespace {

class SpriteTest : public RenderEngineTest
{
protected:
    RQXSprite* CreateSprite() { return Create<RQXSprite>(QXClassIds::Sprite); }

    template <class T>
    T* SaveAndLoad(T& sprite)
    {
        QXSceneFile file(context);
        const std::unique_ptr<QXChunk> chunk = sprite.SaveState(&file, ~0u);
        auto* const loaded = Create<T>(sprite.ClassId());
        EXPECT_EQ(loaded->LoadState(chunk.get(), &file), QXResults::Ok);
        return loaded;
    }

    std::uint32_t State(std::uint32_t state)
    {
        std::uint32_t value = 0;
        view.rasterizerContext->ReadRenderState(state, value);
        return value;
    }

    FakeRenderContext view{*static_cast<RQXRenderManager*>(manager), context};
};

TEST_F(SpriteTest, OptionsAreSavedAsTwoWordsUnlessTheyAreTheUsualOnes)
{
    constexpr std::uint32_t section = 0x80800000;
    RQXSprite& sprite = *CreateSprite();
    QXSceneFile file(context);
    EXPECT_TRUE(SectionOf(*sprite.SaveState(&file, ~0u), section).empty());
    sprite.SetFiltering(true);
    EXPECT_EQ(SectionOf(*sprite.SaveState(&file, ~0u), section), WordsOf(0xFFFFFFFFu, 0x00060558u));
    sprite.SetAlphaTest(true, 300, 18);
    sprite.SetBlending(true, QXBlendFactor::One, QXBlendFactor::DestColor);
    sprite.SetModulateColor(true, JxColor(1, 0, 0, 1));
    EXPECT_EQ(SectionOf(*sprite.SaveState(&file, ~0u), section), WordsOf(0xFFFF0000u, 0x2C09022Fu));

    const QXSpriteRenderOptions& loaded = SaveAndLoad(sprite)->GetRenderOptions();
    EXPECT_EQ(std::memcmp(&loaded, &sprite.GetRenderOptions(), sizeof(loaded)), 0);
}

TEST_F(SpriteTest, PicturesGiveTheSize)
{
    RQXSprite& sprite = *CreateSprite();
    EXPECT_EQ(sprite.Draw(&view), QXResults::InvalidParameter) << "no picture yet";
    ASSERT_TRUE(sprite.Create(8, 4));
    JxVec2 extent;
    sprite.GetExtent(extent);
    EXPECT_EQ(extent, JxVec2(8, 4));
    EXPECT_TRUE(sprite.SetPixel(3, 2, 0xFF112233));
    EXPECT_FALSE(sprite.SetPixel(8, 2, 0));
    EXPECT_FALSE(sprite.SetPixel(0, 0, 0, 1));

    RQXSprite& loaded = *SaveAndLoad(sprite);
    EXPECT_EQ(loaded.PixelAt(3, 2, 0), 0xFF112233u);
    JxRect window;
    loaded.GetTextureWindow(window);
    EXPECT_EQ(window.right, 8);

    EXPECT_FALSE(sprite.LoadImage("missing.bmp", 2));
    EXPECT_STREQ(sprite.SlotFileName(2), "missing.bmp");
}

TEST_F(SpriteTest, DrawnFromVideoMemory)
{
    RQXSprite& sprite = *CreateSprite();
    ASSERT_TRUE(sprite.Create(8, 4));
    sprite.SetAlphaTest(true, 7, QXCompareFunction::Less);
    EXPECT_EQ(sprite.Draw(nullptr), QXResults::InvalidRenderContext);
    EXPECT_EQ(sprite.Draw(&view), QXResults::Ok);
    EXPECT_TRUE(sprite.IsInVideoMemory());
    EXPECT_GT(sprite.GetTileCount(), 0);
    EXPECT_EQ(State(QXRenderStateId::AlphaReference), 7u);
    sprite.SetKeyColor(0);
    sprite.EnableKeyColor(true);
    sprite.Draw(&view);
    EXPECT_EQ(State(QXRenderStateId::AlphaReference), 0u);
    EXPECT_EQ(State(QXRenderStateId::AlphaFunction), QXCompareFunction::NotEqual);

    ASSERT_TRUE(sprite.Create(16, 16));
    EXPECT_FALSE(sprite.IsInVideoMemory()) << "another size";
}

TEST_F(SpriteTest, TextsAreDrawnIntoThePicture)
{
    auto& sprite = *Create<RQXSpriteText>(QXClassIds::SpriteText);
    sprite.SetText("ok");
    EXPECT_FALSE(sprite.IsTextUpToDate()) << "nothing to draw on";
    sprite.SetKeyColor(0xFF00FF00);
    ASSERT_TRUE(sprite.Create(64, 16));
    sprite.SetFont("Arial", 9, 700, true, false);
    sprite.SetTextColor(0xFFFF0000);
    EXPECT_TRUE(sprite.IsTextUpToDate());
    int textPixels = 0;
    for (int i = 0; i < 64 * 16; ++i)
        textPixels += (sprite.PixelAt(i % 64, i / 64, 0) & 0xFFFFFF) == 0xFF0000;
    EXPECT_GT(textPixels, 5);
    EXPECT_EQ(sprite.PixelAt(0, 15, 0) & 0xFFFFFF, 0x00FF00u);

    RQXSpriteText& loaded = *SaveAndLoad(sprite);
    EXPECT_STREQ(loaded.GetText(), "ok");
    EXPECT_EQ(loaded.GetTextColor(), 0xFFFF0000u);
    QXSceneFile file(context);
    constexpr std::uint32_t font = 0x2000000;
    EXPECT_EQ(SectionOf(*loaded.SaveState(&file, ~0u), font), SectionOf(*sprite.SaveState(&file, ~0u), font));
}

} // namespace
