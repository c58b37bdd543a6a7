/*
 * Checks that sprites, sprites holding text and sprites placed in 3D keep their state when saved,
 * draw correctly and answer clicks and rays. Tests draw into the fixture's shared view and then
 * look at what the rasterizer recorded: images, draw calls and render states. Several tests send a
 * sprite through a save and a load and compare the copy with the original. Order matters inside a
 * test, since a picture must exist before a draw succeeds, and a draw fills the video memory that
 * later steps expect to see released.
 */
#include "entities/sprites/RQXSprite3D.h"
#include "entities/sprites/RQXSpriteText.h"

#include "Sources/QXResult.h"
#include "Sources/files/QXFile.h"
#include "Sources/managers/QXPathManager.h"
#include "Sources/objects/QXObjectState.h"
#include "behavior/scenes/QXLevel.h"
#include "geometry/kernels/GeometryKernels.h"
#include "mathlib/math/JxQuat.h"
#include "mathlib/pictures/JxColor.h"
#include "render/rasterizer/QXRasterizerObjects.h"
#include "tests/support/ChunkSections.h"
#include "tests/support/FakeImageReader.h"
#include "tests/support/RenderEngineTest.h"
#include "tests/support/TempFolder.h"

#include <cstring>

namespace {

class SpriteTest : public RenderEngineTest
{
protected:
    RQXSprite* CreateSprite() { return Create<RQXSprite>(QXClassIds::Sprite); }

    // Saves everything (all flag bits set) and loads it into a second object of the same class in
    // the same context. The load is checked with EXPECT because ASSERT needs a function that
    // returns nothing.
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

    // Built from the manager and context of the base class, which exist before this member is
    // initialized.
    FakeRenderContext view{*static_cast<RQXRenderManager*>(manager), context};
};

TEST_F(SpriteTest, OptionsAreSavedAsTwoWordsUnlessTheyAreTheUsualOnes)
{
    constexpr std::uint32_t section = 0x80800000;
    RQXSprite& sprite = *CreateSprite();
    QXSceneFile file(context);
    // A sprite with untouched options writes no section at all, so an empty result here is the
    // saved form of the defaults.
    EXPECT_TRUE(SectionOf(*sprite.SaveState(&file, ~0u), section).empty());
    sprite.SetFiltering(true);
    EXPECT_EQ(SectionOf(*sprite.SaveState(&file, ~0u), section), WordsOf(0xFFFFFFFFu, 0x00060558u));
    sprite.SetAlphaTest(true, 300, 18);
    sprite.SetBlending(true, QXBlendFactor::One, QXBlendFactor::DestColor);
    sprite.SetModulateColor(true, JxColor(1, 0, 0, 1));
    // The first word is the modulate colour, opaque red. In the second, the values that are too
    // large are cut: 300 is 0x12C and leaves 0x2C in the top byte, 18 is 0x12 and leaves the 2 of
    // 0x2F.
    EXPECT_EQ(SectionOf(*sprite.SaveState(&file, ~0u), section), WordsOf(0xFFFF0000u, 0x2C09022Fu));

    const QXSpriteRenderOptions& loaded = SaveAndLoad(sprite)->GetRenderOptions();
    // Equal bytes also mean that 300 and 18 were already cut when they were set. If the sprite
    // still held the full numbers, the loaded copy would differ from it.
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
    // Columns run from 0 to 7, so 8 is the first one outside. The next line fails for another
    // reason: Create made only slot 0.
    EXPECT_FALSE(sprite.SetPixel(8, 2, 0));
    EXPECT_FALSE(sprite.SetPixel(0, 0, 0, 1));

    RQXSprite& loaded = *SaveAndLoad(sprite);
    EXPECT_EQ(loaded.PixelAt(3, 2, 0), 0xFF112233u);
    JxRect window;
    loaded.GetTextureWindow(window);
    EXPECT_EQ(window.right, 8);

    // A failed load still leaves the name in the slot, so the picture can be looked for again
    // later.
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
    // This refers to the recorder's own image, while the next line copies its pixels. The
    // comparison after the second draw therefore shows that the same image was updated in place.
    const RecordedImage& tile = RasterizerRecorder::Instance().images.begin()->second;
    const auto black = tile.pixels;
    sprite.SetPixel(0, 0, 0xFFFFFFFF);
    sprite.Draw(&view);
    EXPECT_NE(tile.pixels, black);
    sprite.SetKeyColor(0);
    sprite.EnableKeyColor(true);
    sprite.Draw(&view);
    // The key colour takes over the alpha test: the sprite's own 7 and Less give way to "alpha not
    // equal to 0", which drops the pixels that the key made transparent.
    EXPECT_EQ(State(QXRenderStateId::AlphaReference), 0u);
    EXPECT_EQ(State(QXRenderStateId::AlphaFunction), QXCompareFunction::NotEqual);

    ASSERT_TRUE(sprite.Create(16, 16));
    EXPECT_FALSE(sprite.IsInVideoMemory()) << "another size";

    // When the scene changes, unless users want it to stay.
    sprite.Draw(&view);
    manager->GetSettings().disableTexturesFlushing = 1;
    manager->ReleaseVideoMemory();
    EXPECT_TRUE(sprite.IsInVideoMemory());
    manager->GetSettings().disableTexturesFlushing = 0;
    manager->ReleaseVideoMemory();
    EXPECT_FALSE(sprite.IsInVideoMemory());

    // Uploads the picture again, or the check after LoadState would pass without anything having
    // been released.
    sprite.Draw(&view);
    RQXSprite& other = *CreateSprite();
    ASSERT_TRUE(other.Create(4, 4));
    QXSceneFile file(context);
    ASSERT_EQ(sprite.LoadState(other.SaveState(&file, ~0u).get(), &file), QXResults::Ok);
    EXPECT_FALSE(sprite.IsInVideoMemory()) << "other pictures";
}

TEST_F(SpriteTest, ClicksPassThroughWhatDoesNotShow)
{
    auto* const level = Create<QXLevel>(QXClassIds::Level);
    level->CreateLevelScene();
    context->SetCurrentLevel(level);
    view.viewRectangle = view.windowRectangle = {0.0f, 0.0f, 100.0f, 100.0f};
    RQXSprite& sprite = *CreateSprite();
    ASSERT_TRUE(sprite.Create(4, 4));
    // The point (5, 45) falls on pixel (2, 3): (5 + 20) / 10 = 2.5 and (45 - 10) / 10 = 3.5. The
    // whole rectangle has to be used for this; its visible part alone, 0 to 20, would give column
    // 1.
    sprite.SetScreenRect({-20.0f, 10.0f, 20.0f, 50.0f}); // each pixel is ten times as large, half are cut off
    level->AddObject(&sprite);
    sprite.SetPixel(2, 3, 0x7F000000);
    constexpr JxVec2 Hole{5.0f, 45.0f};
    EXPECT_EQ(sprite.FindUnderPoint(view, Hole, false), &sprite);
    // The pixel's alpha is 0x7F, or 127, just below this threshold, so the same click now goes
    // through.
    sprite.SetPickThreshold(128);
    EXPECT_EQ(sprite.FindUnderPoint(view, Hole, false), nullptr);
    // The first two places lie on the neighbours (2, 2) and (3, 3) of the hole. The last is the
    // corner itself, which works out as pixel (4, 4), one past the end, and must still count as a
    // hit.
    for (const JxVec2 place : {JxVec2{0.0f, 35.0f}, JxVec2{15.0f, 45.0f}, JxVec2{20.0f, 50.0f}})
        EXPECT_EQ(sprite.FindUnderPoint(view, place, false), &sprite) << place.x;
    sprite.SetKeyColor(0xFF000000);
    sprite.EnableKeyColor(true);
    EXPECT_EQ(sprite.FindUnderPoint(view, {15.0f, 45.0f}, false), nullptr);
}

TEST_F(SpriteTest, PicturesThatAreOnlyNamedAreLoadedToBeDrawn)
{
    const TempFolder folder;
    FakeImageReader::Register();
    const std::string file =
        folder.Write("a.fake", FakeImageReader::File(8, 4, JxPixelFormats::Argb8888, 0xFF102030));
    // Saves the pictures by file name instead of by their pixels, so the loaded sprite has to
    // fetch its own from disk.
    context->SetBitmapSaveOptions(QXBitmapSaveMode::ReferenceFiles);
    context->GetPathManager()->AddPath(QXPathManager::BitmapPaths, folder.path.c_str());
    for (const auto mode :
         {QXBitmapStorageMode::Procedural, QXBitmapStorageMode::VideoShadow, QXBitmapStorageMode::Discard}) {
        RQXSprite& sprite = *CreateSprite();
        sprite.SetStorageMode(mode);
        ASSERT_TRUE(sprite.LoadImage(file.c_str(), 1));
        // Slot 1 rather than 0, so that the slot's position has to survive the saving as well.
        sprite.SelectSlot(1);
        RQXSprite& loaded = *SaveAndLoad(sprite);
        loaded.SetVisibility(0);
        const int width = loaded.ImageWidth();
        // Picking on a hidden sprite must not load the file, which an unchanged width shows. The
        // direct Draw below does load it, although visibility is still 0.
        loaded.FindUnderPoint(view, {}, false);
        EXPECT_EQ(loaded.ImageWidth(), width) << "nobody sees it";
        EXPECT_EQ(loaded.Draw(&view), QXResults::Ok);
        EXPECT_EQ(loaded.ImageWidth(), 8);
        // With Discard the pixels are gone from the slot once they are drawn, yet the width stays
        // known.
        EXPECT_EQ(loaded.HasSlotPixels(1), mode != QXBitmapStorageMode::Discard);
    }
}

TEST_F(SpriteTest, CompressedPicturesAreDrawn)
{
    RQXSprite& sprite = *CreateSprite();
    QXPicture red(8, 8, JxPixelFormats::Dxt1);
    // A DXT1 block covers 4 by 4 pixels in 8 bytes, so a picture of 8 by 8 takes four of them.
    for (int block = 0; block < 4; ++block) {
        constexpr std::uint8_t bytes[8] = {0x00, 0xF8}; // two colours, of which all pixels take the first
        std::copy_n(bytes, 8, red.pixels.get() + std::ptrdiff_t{8} * block);
    }
    sprite.SetStorageMode(QXBitmapStorageMode::VideoShadow);
    sprite.SetStoredPixelFormat(JxPixelFormats::Dxt1);
    ASSERT_TRUE(sprite.SetSlotImage(0, std::move(red)));
    ASSERT_TRUE(sprite.UploadToVideoMemory(&view));
    const RecordedImage& tile = RasterizerRecorder::Instance().images.begin()->second;
    std::uint32_t last;
    // The last pixel, in row 7 at byte 7 * 4 = 28, belongs to the fourth block. Reading it as four
    // bytes works only because the tile holds unpacked 32-bit pixels.
    std::memcpy(&last, &tile.pixels[std::size_t{7} * tile.desc.bytesPerLine + 28], sizeof(last));
    EXPECT_EQ(last, 0xFFFF0000u);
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
    // Create alone does not draw the text, as the end of this test shows; the setters called after
    // it do.
    EXPECT_TRUE(sprite.IsTextUpToDate());
    const auto countTextPixels = [](const RQXSpriteText& drawn) {
        int count = 0;
        for (int i = 0; i < 64 * 16; ++i)
            count += (drawn.PixelAt(i % 64, i / 64, 0) & 0xFFFFFF) == 0xFF0000;
        return count;
    };
    // The exact number depends on the font the system provides, so only a low bound is asked for.
    EXPECT_GT(countTextPixels(sprite), 5);
    EXPECT_EQ(sprite.PixelAt(0, 15, 0) & 0xFFFFFF, 0x00FF00u);

    RQXSpriteText& loaded = *SaveAndLoad(sprite);
    EXPECT_STREQ(loaded.GetText(), "ok");
    EXPECT_EQ(loaded.GetTextColor(), 0xFFFF0000u);
    // Loading restores the text and its settings; the picture is compared only after this call,
    // which draws it.
    loaded.AfterLoad();
    EXPECT_EQ(countTextPixels(loaded), countTextPixels(sprite)) << "the picture is made again";
    QXSceneFile file(context);
    constexpr std::uint32_t font = 0x2000000;
    EXPECT_EQ(SectionOf(*loaded.SaveState(&file, ~0u), font), SectionOf(*sprite.SaveState(&file, ~0u), font));
    loaded.SetTextColor(0xFF000000);
    int shownPixels = 0;
    for (int i = 0; i < 64 * 16; ++i)
        shownPixels += loaded.ShownAlphaAt(i % 64, i / 64, 0) != 0;
    EXPECT_GT(shownPixels, 5) << "black is the key colour, too";
    ASSERT_TRUE(loaded.Create(128, 16));
    EXPECT_FALSE(loaded.IsTextUpToDate()) << "the new picture is empty";

    sprite.ReleaseFont();
    RQXSpriteText& withoutFont = *SaveAndLoad(sprite);
    ASSERT_TRUE(withoutFont.Create(16, 16));
    withoutFont.SetBackgroundColor(0xFF0000FF);
    // Without a font nothing is drawn, not even the blue background, so the picture stays black.
    for (int i = 0; i < 16 * 16; ++i)
        ASSERT_EQ(withoutFont.PixelAt(i % 16, i / 16, 0) & 0xFFFFFF, 0u) << "no characters, as before";
}

class Sprite3DTest : public SpriteTest
{
protected:
    // The member below is initialized before this body runs, so the sprite can already be used
    // here.
    Sprite3DTest() { sprite.SetSpriteMaterial(Create<QXMaterial>(QXClassIds::Material)); }

    RQXSprite3D& sprite = *Create<RQXSprite3D>(QXClassIds::Sprite3d);
};

TEST_F(Sprite3DTest, TheRectangleIsItsBox)
{
    EXPECT_EQ(sprite.GetBox(true).min, JxVec3(-1, -1, 0));
    sprite.SetSpriteOffset({1, 1});
    sprite.SetSpriteSize({4, 2});
    // The offset counts in half sizes: 1 moves the centre by 2 across and by 1 up, so a size of 4
    // by 2 reaches from (0, 0) to (4, 2).
    EXPECT_EQ(sprite.GetBox(true).min, JxVec3(0, 0, 0));
    EXPECT_EQ(sprite.GetBox(true).max, JxVec3(4, 2, 0));
    sprite.ForceBox(nullptr, true);
    sprite.SetLocationXYZ(10, 0, 0);
    EXPECT_EQ(sprite.GetBox(false).max, JxVec3(14, 2, 0));

    sprite.SetFacingMode(QXSprite3DMode::Orientable);
    RQXSprite3D& loaded = *Create<RQXSprite3D>(QXClassIds::Sprite3d);
    ASSERT_EQ(loaded.LoadState(sprite.SaveState(nullptr, ~0u).get(), nullptr), QXResults::Ok);
    JxVec2 size;
    loaded.GetSpriteSize(size);
    EXPECT_EQ(size, JxVec2(4, 2));
    EXPECT_EQ(loaded.GetSpriteMaterial(), sprite.GetSpriteMaterial());
    EXPECT_EQ(loaded.GetFacingMode(), QXSprite3DMode::Orientable);
}

TEST_F(Sprite3DTest, RaysHitTheRectangle)
{
    QXRayHit hit;
    // The second argument is a point the ray passes through, not a direction. This ray meets the
    // very corner, which counts as a hit, and v = 1 there shows that v runs downwards.
    ASSERT_EQ(sprite.IntersectRay({-1, -1, -2}, {-1, -1, -1}, &hit, nullptr, 0), 1);
    EXPECT_EQ(JxVec2(hit.u, hit.v), JxVec2(0, 1));
    EXPECT_EQ(hit.distance, 2);
    // As a segment, the ray ends at z = -1 and never reaches the rectangle at z = 0.
    EXPECT_EQ(sprite.IntersectRay({0, 0, -2}, {0, 0, -1}, nullptr, nullptr, QXRayFlags::Segment), 0);
    EXPECT_EQ(sprite.IntersectRay({0, 0, -2}, {0, 0, -3}, nullptr, nullptr, 0), 0) << "it lies behind";
    // Runs parallel to the rectangle; the next ray passes beside it, at 1.5 where the edge is at
    // 1.
    EXPECT_EQ(sprite.IntersectRay({0, 0, -2}, {1, 0, -2}, nullptr, nullptr, 0), 0);
    EXPECT_EQ(sprite.IntersectRay({1.5f, 0, -2}, {1.5f, 0, -1}, nullptr, nullptr, 0), 0);
}

TEST_F(SpriteTest, TextsReturnToAnEarlierState)
{
    auto& sprite = *Create<RQXSpriteText>(QXClassIds::SpriteText);
    sprite.SetTextW(u"0");
    sprite.SetAlign(JxTextOptions::CenterHorizontally);
    const std::unique_ptr<QXChunk> state = QXSaveObjectState(&sprite, ~0u);
    // Longer than the saved text, so a character left over after loading would show in the
    // comparison.
    sprite.SetTextW(u"10");
    sprite.SetAlign(0);
    QXLoadObjectState(&sprite, state.get());
    EXPECT_EQ(std::u16string(sprite.GetTextW()), u"0");
    EXPECT_EQ(sprite.GetAlign(), JxTextOptions::CenterHorizontally);
}

TEST_F(Sprite3DTest, DrawnTowardsTheViewpoint)
{
    RQX3dEntity* const viewpoint = CreateEntity();
    viewpoint->SetLocationXYZ(0, 0, -5);
    // The turn makes the viewpoint's x axis differ from the world's, so a sprite that did not face
    // the viewpoint would put its corners elsewhere.
    viewpoint->SetRotation(JxQuat::FromAxisAngle(JxAxisY, 0.5f));
    view.viewpoint = viewpoint;
    ASSERT_TRUE(sprite.Draw(&view, 0));
    ASSERT_EQ(RasterizerRecorder::Instance().draws.size(), 1u);
    const RecordedDraw& draw = RasterizerRecorder::Instance().draws[0];
    ASSERT_EQ(draw.vertices.size(), 4u);
    EXPECT_EQ(draw.vertices[1].coordinates[0], JxVec2(0, 0));
    const JxVec3 across = viewpoint->GetWorldTransform().GetRow(0);
    const JxVec4 corner = draw.vertices[2].position;
    // The upper right corner lies one half size along the viewpoint's x axis and one up. The
    // tolerance allows for rounding in the rotation.
    EXPECT_LT(JxLengthVec3(JxVec3(corner.x, corner.y, corner.z) - (across + JxAxisY)), 1e-5f);
}

} // namespace
