#include "render/rasterizer/QXRenderStates.h"
#include "tests/geometry/MaterialTest.h"
#include "tests/support/FakeImageReader.h"
#include "tests/support/RenderEngineTest.h"
#include "tests/support/TempFolder.h"

namespace {

class TextureVideoTest : public MaterialTest
{
protected:
    TextureVideoTest()
    {
        RegisterRecordingRenderEngine();
        FakeImageReader::Register();
        StartRasterizer(QXRasterizerCapabilityFlags::ClampBorder);
    }

    /// With a driver of those capabilities, in a new context.
    void StartRasterizer(std::uint32_t capabilities)
    {
        view.reset();
        RasterizerRecorder::Reset();
        RasterizerRecorder::Instance().driver.capabilities.flags = capabilities;
        MakeContext();
        view =
            std::make_unique<FakeRenderContext>(*static_cast<RQXRenderManager*>(context->GetRenderManager()));
    }

    RQXTexture* MakeTexture(std::uint32_t pixel = 0xFF102030)
    {
        RQXTexture* const texture = CreateTexture();
        texture->Create(4, 4, 32, 0);
        for (int i = 0; i < 16; ++i)
            std::memcpy(texture->SlotPixels(0) + i * 4, &pixel, 4);
        return texture;
    }

    std::uint32_t State(std::uint32_t state) const
    {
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
    for (int frame = 0; frame < 3; ++frame)
        EXPECT_EQ(texture->ApplyToStage(view.get(), false, 0), QXTextureBinding::Bound);
    EXPECT_EQ(recorder.Count("MakeTexture"), 1);
    EXPECT_EQ(recorder.Count("LoadTexture"), 1);
    EXPECT_EQ(VideoPixel(*texture, 5), 0xFF102030u);
    EXPECT_EQ(State(QXRenderStateId::AlphaTest), 0u);

    texture->MarkChanged(0);
    texture->ApplyToStage(view.get(), false, 0);
    EXPECT_EQ(recorder.Count("LoadTexture"), 2);
    texture->SetMipmapped(true);
    EXPECT_TRUE(texture->IsInVideoMemory());
    texture->SetMipmapped(false);
    EXPECT_FALSE(texture->IsInVideoMemory());
    texture->ApplyToStage(view.get(), false, 0);
    texture->SetStoredPixelFormat(JxPixelFormats::Argb4444);
    texture->ApplyToStage(view.get(), false, 0);
    EXPECT_EQ(texture->GetVideoPixelFormat(), +JxPixelFormats::Argb4444);

    recorder.refused = {"MakeTexture"};
    texture->ReleaseVideoMemory();
    EXPECT_EQ(texture->ApplyToStage(view.get(), false, 0), QXTextureBinding::None);
    EXPECT_EQ(CreateTexture()->ApplyToStage(view.get(), false, 0), QXTextureBinding::None);
}

TEST_F(TextureVideoTest, TransparentPixelsAreTestedAway)
{
    RQXTexture* const clamped = MakeTexture();
    for (int frame = 0; frame < 2; ++frame)
        EXPECT_EQ(clamped->ApplyToStage(view.get(), true, 0), QXTextureBinding::BoundWithAlphaTest);
    EXPECT_EQ(recorder.Count("LoadTexture"), 1);
    EXPECT_EQ(VideoPixel(*clamped, 0), 0x00102030u);
    EXPECT_EQ(VideoPixel(*clamped, 5), 0xFF102030u);
    EXPECT_EQ(State(QXRenderStateId::AlphaTest), 1u);
    EXPECT_EQ(State(QXRenderStateId::AlphaFunction), +QXCompareFunction::NotEqual);

    // The format without alpha gives way to the nearest one that has it.
    RQXTexture* const keyed = MakeTexture();
    keyed->SetStoredPixelFormat(JxPixelFormats::Rgb565);
    keyed->ApplyToStage(view.get(), false, 0);
    EXPECT_EQ(keyed->GetVideoPixelFormat(), +JxPixelFormats::Rgb565);
    keyed->SetKeyColor(0x102030);
    keyed->EnableKeyColor(true);
    EXPECT_EQ(keyed->ApplyToStage(view.get(), false, 0), QXTextureBinding::BoundWithAlphaTest);
    EXPECT_EQ(keyed->GetVideoPixelFormat(), +JxPixelFormats::Argb8888);
    EXPECT_EQ(VideoPixel(*keyed, 5), 0x00102030u);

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
    EXPECT_EQ(texture->ImageWidth(), -1);
    EXPECT_EQ(texture->ApplyToStage(view.get(), false, 0), QXTextureBinding::Bound);
    EXPECT_EQ(texture->ImageWidth(), 2);
    EXPECT_FALSE(texture->HasSlotPixels(0));
    EXPECT_EQ(VideoPixel(*texture, 3), 0xFF405060u);
    texture->MarkChanged(0);
    EXPECT_EQ(texture->ApplyToStage(view.get(), false, 0), QXTextureBinding::Bound);
    EXPECT_EQ(FakeImageReader::Options().loadCount, 2);
}

TEST_F(TextureVideoTest, MaterialsHandTheirStatesToTheRasterizer)
{
    RQXMaterial* const material = CreateMaterial();
    material->SetMainTexture(MakeTexture());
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
    EXPECT_EQ(states.StageState(0, QXTextureStageState::AddressMode)->GetValue(), +QXAddressMode::Mirror);
    EXPECT_EQ(states.StageState(0, QXTextureStageState::TextureBlend)->GetValue(),
              +QXTextureBlendMode::ModulateAlpha);

    // A clamped texture brings its own alpha test.
    material->SetTextureAddressMode(QXAddressMode::Clamp);
    material->ApplyToContext(view.get(), true, 0);
    EXPECT_EQ(TextureVideoTest::State(State::AlphaFunction), +QXCompareFunction::NotEqual);

    view->texturing = false;
    material->ApplyToContext(view.get(), true, 0);
    EXPECT_EQ(states.StageState(0, QXTextureStageState::TextureBlend)->GetValue(),
              +QXTextureBlendMode::Modulate);
    EXPECT_EQ(TextureVideoTest::State(State::AlphaFunction), 8u);
}
