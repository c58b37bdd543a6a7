/*
 * Draws textures and materials through a render engine that records its calls, and checks what the
 * rasterizer was given. StartRasterizer sets the driver's capabilities and makes a context and a
 * view; the tests then change a texture, apply it to the view with ApplyToStage and look at the
 * binding, the count of uploads, the uploaded pixels and the render states. The recorder is one
 * shared instance, which is reset whenever a rasterizer is started. One test makes random changes
 * and compares two lasting views with a new one at each step.
 */
#include "Sources/files/QXChunk.h"
#include "render/rasterizer/QXRenderStates.h"
#include "tests/geometry/MaterialTest.h"
#include "tests/support/FakeImageReader.h"
#include "tests/support/RenderEngineTest.h"
#include "tests/support/TempFolder.h"

#include <random>

namespace {

// The view is a member here and the context one of the base class, so the view is destroyed first,
// while its render manager still exists.
class TextureVideoTest : public MaterialTest
{
protected:
    TextureVideoTest()
    {
        // The engine is registered before StartRasterizer makes the context that is to use it.
        RegisterRecordingRenderEngine();
        FakeImageReader::Register();
        StartRasterizer(QXRasterizerCapabilityFlags::ClampBorder);
    }

    /// With a driver of those capabilities, in a new context.
    void StartRasterizer(std::uint32_t capabilities)
    {
        // The old view goes before its context is replaced. The recorder is reset next, which
        // drops the calls made while the view was closed, and only then are the flags set, so that
        // they are there when the new context and view are made.
        view.reset();
        RasterizerRecorder::Reset();
        RasterizerRecorder::Instance().driver.capabilities.flags = capabilities;
        MakeContext();
        view =
            std::make_unique<FakeRenderContext>(*static_cast<RQXRenderManager*>(context->GetRenderManager()));
    }

    RQXTexture* MakeTexture(std::uint32_t pixel = 0xFF102030)
    {
        // A 4x4 picture has 16 pixels of four bytes, all of one color. It is the smallest handy
        // size with pixels inside the border.
        RQXTexture* const texture = CreateTexture();
        texture->Create(4, 4, 32, 0);
        for (int i = 0; i < 16; ++i)
            std::memcpy(texture->SlotPixels(0) + i * 4, &pixel, 4);
        return texture;
    }

    std::uint32_t State(std::uint32_t state) const
    {
        // Reads as 0 if the call leaves the value alone.
        std::uint32_t value = 0;
        view->rasterizerContext->ReadRenderState(state, value);
        return value;
    }

    /// A pixel of the picture that the rasterizer got last.
    std::uint32_t VideoPixel(const RQXTexture& texture, int index)
    {
        std::uint32_t pixel;
        std::memcpy(&pixel, &recorder.images[texture.GetRasterizerIndex()].pixels[index * 4], 4);
        return pixel;
    }

    TempFolder folder;
    std::unique_ptr<FakeRenderContext> view;
    RasterizerRecorder& recorder = RasterizerRecorder::Instance();
};

} // namespace

TEST_F(TextureVideoTest, PicturesAreUploadedWhenTheyChange)
{
    RQXTexture* const texture = MakeTexture();
    EXPECT_FALSE(texture->IsInVideoMemory());
    // Three frames, but one texture made and one upload: later frames find the copy up to date.
    for (int frame = 0; frame < 3; ++frame)
        EXPECT_EQ(texture->ApplyToStage(view.get(), false, 0), QXTextureBinding::Bound);
    EXPECT_EQ(recorder.Count("MakeTexture"), 1);
    EXPECT_EQ(recorder.Count("LoadTexture"), 1);
    EXPECT_EQ(VideoPixel(*texture, 5), 0xFF102030u);
    EXPECT_EQ(State(QXRenderStateId::AlphaTest), 0u);

    // Announces new pixels, so the next frame uploads once more.
    texture->MarkChanged(0);
    texture->ApplyToStage(view.get(), false, 0);
    EXPECT_EQ(recorder.Count("LoadTexture"), 2);
    // Turning mipmaps on leaves the copy where it is, while turning them off drops it, so that the
    // next frame makes a new one.
    texture->SetMipmapped(true);
    EXPECT_TRUE(texture->IsInVideoMemory());
    texture->SetMipmapped(false);
    EXPECT_FALSE(texture->IsInVideoMemory());
    texture->ApplyToStage(view.get(), false, 0);
    texture->SetStoredPixelFormat(JxPixelFormats::Argb4444);
    texture->ApplyToStage(view.get(), false, 0);
    EXPECT_EQ(texture->GetVideoPixelFormat(), +JxPixelFormats::Argb4444);

    recorder.refused = {"MakeTexture"};
    // Without this the present copy would be bound and the refusal never met.
    texture->ReleaseVideoMemory();
    EXPECT_EQ(texture->ApplyToStage(view.get(), false, 0), QXTextureBinding::None);
    EXPECT_EQ(CreateTexture()->ApplyToStage(view.get(), false, 0), QXTextureBinding::None);
}

TEST_F(TextureVideoTest, TransparentPixelsAreTestedAway)
{
    RQXTexture* const clamped = MakeTexture();
    // The second frame uploads nothing but still has to report the alpha test, so the need for it
    // is remembered with the copy.
    for (int frame = 0; frame < 2; ++frame)
        EXPECT_EQ(clamped->ApplyToStage(view.get(), true, 0), QXTextureBinding::BoundWithAlphaTest);
    EXPECT_EQ(recorder.Count("LoadTexture"), 1);
    // Clamping gives the border pixels of the video copy an alpha of 0, so that nothing is drawn
    // beyond the edge. Pixel 5 lies inside and stays opaque.
    EXPECT_EQ(VideoPixel(*clamped, 0), 0x00102030u);
    EXPECT_EQ(VideoPixel(*clamped, 5), 0xFF102030u);
    EXPECT_EQ(clamped->PixelAt(0, 0, 0), 0xFF102030u) << "the picture itself stays whole";
    EXPECT_EQ(State(QXRenderStateId::AlphaTest), 1u);
    EXPECT_EQ(State(QXRenderStateId::AlphaFunction), +QXCompareFunction::NotEqual);

    // The format without alpha gives way to the nearest one that has it.
    RQXTexture* const keyed = MakeTexture();
    keyed->SetStoredPixelFormat(JxPixelFormats::Rgb565);
    keyed->ApplyToStage(view.get(), false, 0);
    EXPECT_EQ(keyed->GetVideoPixelFormat(), +JxPixelFormats::Rgb565);
    // The key is given without alpha and still matches the pixel 0xFF102030, so only the color
    // counts.
    keyed->SetKeyColor(0x102030);
    keyed->EnableKeyColor(true);
    EXPECT_EQ(keyed->ApplyToStage(view.get(), false, 0), QXTextureBinding::BoundWithAlphaTest);
    // Rgb565 can't mark a pixel as transparent, so the copy is made as Argb8888 while the key is
    // on.
    EXPECT_EQ(keyed->GetVideoPixelFormat(), +JxPixelFormats::Argb8888);
    EXPECT_EQ(VideoPixel(*keyed, 5), 0x00102030u);
    EXPECT_EQ(keyed->PixelAt(0, 0, 0), 0xFF102030u);
    keyed->EnableKeyColor(false);
    keyed->ApplyToStage(view.get(), false, 0);
    EXPECT_EQ(VideoPixel(*keyed, 5), 0xFF102030u);

    // This driver has no ClampBorder, so clamping neither changes the border nor asks for an alpha
    // test. The textures made above belong to the former context and aren't used from here on.
    StartRasterizer(0);
    RQXTexture* const texture = MakeTexture();
    EXPECT_EQ(texture->ApplyToStage(view.get(), true, 0), QXTextureBinding::Bound);
    EXPECT_EQ(VideoPixel(*texture, 0), 0xFF102030u);
}

TEST_F(TextureVideoTest, DiscardedPicturesAreLoadedForTheVideoCopy)
{
    const std::string file =
        folder.Write("a.fake", FakeImageReader::File(2, 2, JxPixelFormats::Argb8888, 0xFF405060));
    RQXTexture* const texture = CreateTexture();
    texture->SetStorageMode(QXBitmapStorageMode::Discard);
    texture->SetSaveMode(QXBitmapSaveMode::ReferenceFiles);
    texture->LoadImage(file.c_str(), 0);
    texture->SetSlotCount(2); // a slot without a picture hides no other
    // In Discard mode LoadImage only notes the file. The size is unknown until the first draw
    // reads the picture, and is kept when the pixels are dropped again.
    EXPECT_EQ(texture->ImageWidth(), -1);
    EXPECT_EQ(texture->ApplyToStage(view.get(), false, 0), QXTextureBinding::Bound);
    EXPECT_EQ(texture->ImageWidth(), 2);
    EXPECT_FALSE(texture->HasSlotPixels(0));
    EXPECT_EQ(VideoPixel(*texture, 3), 0xFF405060u);
    texture->MarkChanged(0);
    EXPECT_EQ(texture->ApplyToStage(view.get(), false, 0), QXTextureBinding::Bound);
    // One load for the first draw and one after MarkChanged, as there were no pixels left to
    // upload from.
    EXPECT_EQ(FakeImageReader::Options().loadCount, 2);

    // How it is saved has nothing to do with drawing it, also in a view that has no copy yet.
    texture->SetSaveMode(QXBitmapSaveMode::RawData);
    // Drops the copy, so the next draw has to read the file again under the new save mode.
    texture->ReleaseVideoMemory();
    EXPECT_EQ(texture->ApplyToStage(view.get(), false, 0), QXTextureBinding::Bound);
    EXPECT_FALSE(texture->HasSlotPixels(0));

    // What only this texture has stays, and so does what picks read.
    texture->SetPickThreshold(1);
    // With a pick threshold the pixels are read by picks too, so this time they stay after the
    // upload.
    texture->ReleaseVideoMemory();
    texture->ApplyToStage(view.get(), false, 0);
    EXPECT_TRUE(texture->HasSlotPixels(0));
    // These pixels come from no file. If they were dropped after the upload, they couldn't be had
    // again.
    RQXTexture* const painted = MakeTexture();
    painted->SetSaveMode(QXBitmapSaveMode::ReferenceFiles);
    painted->SetStorageMode(QXBitmapStorageMode::Discard);
    painted->ApplyToStage(view.get(), false, 0);
    EXPECT_TRUE(painted->HasSlotPixels(0));
}

TEST_F(TextureVideoTest, CubeMapsThatTheRasterizerReadsStayInSight)
{
    std::string file = "DDS ";
    // Just the header of a DDS file, four letters and 124 bytes, with the cube map bit in the
    // capability word at byte 112.
    file.resize(128);
    constexpr std::uint32_t isCubeMap = 0x200;
    std::memcpy(&file[112], &isCubeMap, sizeof(isCubeMap));
    RQXTexture* const texture = CreateTexture();
    texture->LoadImage(folder.Write("sky.dds", file).c_str(), 0);
    for (int frame = 0; frame < 4; ++frame) {
        // The first frame loads the file and the next two use what is there. The change before the
        // last frame makes it load again, hence two calls in four frames.
        if (frame == 3)
            texture->MarkChanged(0);
        EXPECT_NE(texture->ApplyToStage(view.get(), true, 0), QXTextureBinding::None);
    }
    EXPECT_EQ(recorder.Count("LoadCubeTextureFile"), 2);
}

TEST_F(TextureVideoTest, EveryViewShowsThePresentPicture)
{
    auto& manager = *static_cast<RQXRenderManager*>(context->GetRenderManager());
    FakeRenderContext second(manager);
    RQXTexture* const texture = MakeTexture();
    texture->Create(4, 4, 32, 1);
    // Both slots in their first condition, to which change 5 goes back.
    const std::unique_ptr<QXChunk> state = texture->SaveState(nullptr, WholeState);
    // What a view has got of the texture, which is left as it is when the view loads nothing.
    const auto draw = [&](FakeRenderContext& drawn, RecordedImage& shown) {
        // Emptied first, so that an image found after the call was uploaded by this very draw. If
        // there is none, the picture from an earlier step stays in shown, and it still has to be
        // the right one.
        recorder.images.clear();
        EXPECT_NE(texture->ApplyToStage(&drawn, false, 0), QXTextureBinding::None);
        if (!recorder.images.empty())
            shown = std::move(recorder.images.begin()->second);
        return texture->GetVideoPixelFormat();
    };
    RecordedImage shown[2];
    // The fixed seed gives the same changes in each run, so a failing step can be repeated.
    std::mt19937 random(1);
    for (int step = 0; step < 200; ++step) {
        const unsigned change = random() % 9;
        SCOPED_TRACE(testing::Message() << "step " << step << ": " << change);
        // The remainder is taken before the shift, so the sides are 1, 2, 4 or 8. It is drawn in
        // each step, whether or not the change uses it.
        const int side = 1 << random() % 4;
        if (change == 0)
            texture->Resize(side, side);
        else if (change == 1)
            texture->SelectSlot(static_cast<int>(random() % 2));
        else if (change == 2)
            texture->SetKeyColor(random() % 2 * 0x102030);
        else if (change == 3)
            texture->EnableKeyColor(random() % 2 != 0);
        else if (change == 4)
            texture->SetStoredPixelFormat(1 + random() % JxPixelFormats::LastPlain);
        else if (change == 5)
            EXPECT_EQ(texture->LoadState(state.get(), nullptr), 0);
        else if (change == 6)
            texture->SetMipmapped(random() % 2 != 0);
        else if (change == 7)
            texture->SetStorageMode(static_cast<QXBitmapStorageMode>(random() % 3));
        else if (std::uint8_t* const pixels = texture->SlotPixels(-1)) {
            // Reached for change 8, if there are pixels at all: in Discard mode they may be gone,
            // and then the step changes nothing. Writing through the pointer goes unnoticed, so
            // MarkChanged has to follow.
            pixels[0] = static_cast<std::uint8_t>(random());
            texture->MarkChanged(-1);
        }
        EXPECT_EQ(draw(*view, shown[0]), draw(second, shown[1]));
        // A new view has no copy of its own and must upload the picture as it is now, which makes
        // it the measure for the other two. It draws last, so they had to notice the change
        // without its help.
        FakeRenderContext anew(manager);
        RecordedImage expected;
        draw(anew, expected);
        // Both sides are brought to Argb8888, so that the pixels are compared in one format.
        for (const RecordedImage& picture : shown)
            EXPECT_TRUE(QXIsSamePicture(QXConvertPicture(picture.desc, JxPixelFormats::Argb8888),
                                        QXConvertPicture(expected.desc, JxPixelFormats::Argb8888)));
        // With mipmaps a width of 8 gives bit_width 4, for the levels 8, 4, 2 and 1. The pictures
        // here are square, so the width is enough. Without mipmaps the count is 0.
        EXPECT_EQ(texture->GetRasterizerDesc()->mipLevelCount,
                  texture->GetMipmapMode() != 0 ? std::bit_width(unsigned(texture->ImageWidth())) : 0);
    }
}

TEST_F(TextureVideoTest, MaterialsHandTheirStatesToTheRasterizer)
{
    RQXMaterial* const material = CreateMaterial();
    material->SetMainTexture(MakeTexture());
    // A power above 0 is what turns on the specular state expected below.
    material->SetPower(2.0f);
    material->SetTwoSided(true);
    material->SetAlphaBlend(true);
    material->SetAlphaTest(true);
    material->SetAlphaRef(9);
    material->SetTextureAddressMode(QXAddressMode::Mirror);
    EXPECT_TRUE(material->ApplyToContext(view.get(), true, 0));
    EXPECT_EQ(view->rasterizerContext->GetMaterial().specular, material->GetSpecular());
    struct Expected
    {
        std::uint32_t state;
        std::uint32_t value;
    };
    using State = QXRenderStateId;
    // The list also has states that weren't set above, as the material hands over its defaults
    // too. The alias State hides the fixture's method of that name, so the calls name the class.
    for (const auto& [state, value] : {Expected{State::Specular, 1},
                                       {State::CullMode, QXCullMode::None},
                                       {State::TwoSidedLighting, 0},
                                       {State::ShadeMode, 2},
                                       {State::FillMode, 3},
                                       {State::DepthWrite, 1},
                                       {State::DepthFunction, 4},
                                       {State::AlphaTest, 1},
                                       {State::AlphaFunction, 8},
                                       {State::AlphaReference, 9},
                                       {State::AlphaBlend, 1},
                                       {State::SourceBlend, QXBlendFactor::One},
                                       {State::DestBlend, QXBlendFactor::Zero}})
        EXPECT_EQ(TextureVideoTest::State(state), value) << state;
    QXStateCache& states = view->rasterizerContext->GetStateCache();
    // Address mode and blending belong to texture stage 0 and not to the render states, so they
    // are read from the cache.
    EXPECT_EQ(states.StageState(0, QXTextureStageState::AddressMode)->GetValue(), +QXAddressMode::Mirror);
    EXPECT_EQ(states.StageState(0, QXTextureStageState::TextureBlend)->GetValue(),
              +QXTextureBlendMode::ModulateAlpha);

    // A clamped texture brings its own alpha test.
    material->SetTextureAddressMode(QXAddressMode::Clamp);
    // The texture's test needs the function NotEqual, which takes the place of the material's own
    // function 8.
    material->ApplyToContext(view.get(), true, 0);
    EXPECT_EQ(TextureVideoTest::State(State::AlphaFunction), +QXCompareFunction::NotEqual);

    // With texturing off the clamped texture no longer counts: blending falls back to Modulate,
    // and the material's own alpha function has to return.
    view->texturing = false;
    material->ApplyToContext(view.get(), true, 0);
    EXPECT_EQ(states.StageState(0, QXTextureStageState::TextureBlend)->GetValue(),
              +QXTextureBlendMode::Modulate);
    EXPECT_EQ(TextureVideoTest::State(State::AlphaFunction), 8u);

    // Without lighting the highlights come from the vertices.
    material->SetPower(0.0f);
    // With a power of 0 a lit material has no highlights, so the state is off. The unlit pass
    // follows on the same view and has to turn it on again.
    for (const bool isLit : {true, false}) {
        material->ApplyToContext(view.get(), isLit, 0);
        EXPECT_EQ(TextureVideoTest::State(State::Specular), isLit ? 0u : 1u);
    }
}
