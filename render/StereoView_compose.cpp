/*
 * Merges the pictures of both eyes into one window. For an anaglyph both eyes are drawn into
 * textures, which are then added up with the weights in colorRows, by a pixel shader or, failing
 * that, by texture stages. For interleaving the right eye goes into a texture and the left one
 * into the window, and the right picture is laid over it through a chessboard of alpha. The
 * textures are kept by object id from frame to frame and made again if they have gone; sets of eye
 * textures that a frame didn't ask for are dropped by ReleaseUnusedTextures.
 */
#include "Sources/QXEngineContext.h"
#include "Sources/objects/QXObjectCast.h"
#include "geometry/material/QXMaterial.h"
#include "geometry/material/QXShaderData.h"
#include "geometry/material/QXTexture.h"
#include "render/QXShaderManager.h"
#include "render/RQXRenderContext.h"
#include "render/StereoView.h"
#include "render/rasterizer/QXRasterizerDriver.h"
#include "render/rasterizer/QXRenderStates.h"
#include "render/rasterizer/ScopedStates.h"

#include <algorithm>
#include <bit>

using State = QXRenderStateId;
using StageState = QXTextureStageState;
using Operation = QXTextureCombineOp;
using Argument = QXTextureArgument;

namespace {

// Put on the textures of MakeTexture and on the anaglyph material, but not on companions, which
// AddCompanion creates without them.
constexpr std::uint32_t OwnObjectFlags =
    QXObjectFlags::WorkingObject | QXObjectFlags::InterfaceObject | QXObjectFlags::NeverSaved;
// One bit for each channel: 1, 2 and 4 are the red, green and blue that ComposeWithStages picks
// with 1 << channel, 8 is alpha.
constexpr std::uint32_t AllColors = 15;
// Has to be even, so that the chessboard goes on without a seam where the texture repeats.
constexpr int DitherSize = 64;

/// What a texture stage does with its texture, which is shown pixel by pixel.
struct StageSetup
{
    std::uint32_t colorOperation;
    std::uint32_t argument1;
    std::uint32_t argument2;
    std::uint32_t addressMode;
};

// Stage n reads coordinate set n, so stage 0 uses the first rectangle of DrawQuad and stage 1 the
// second. The alpha is taken from the stage's own texture: after stage 1 it is that of the second
// texture, on which the alpha test of DrawInterleaved relies.
void SetUpStage(QXRasterizerContext& rasterizer, int stage, const StageSetup& setup)
{
    const std::pair<std::uint32_t, std::uint32_t> states[] = {
        {StageState::CoordinateIndex, stage},
        {StageState::TransformFlags, 0},
        {StageState::ColorOperation, setup.colorOperation},
        {StageState::ColorArgument1, setup.argument1},
        {StageState::ColorArgument2, setup.argument2},
        {StageState::AlphaOperation, Operation::SelectArgument1},
        {StageState::AlphaArgument1, Argument::Texture},
        {StageState::MinFilter, QXFilterMode::Nearest},
        {StageState::MagFilter, QXFilterMode::Nearest},
        {StageState::AddressMode, setup.addressMode},
    };
    for (const auto& [state, value] : states)
        rasterizer.WriteTextureStageState(stage, state, value);
}

/// An effect that adds up both pictures. Variant 0 is for Direct3D drivers, variant 1 for OpenGL.
JxString AnaglyphSource(int variant)
{
    JxString source(R"(texture LeftEyeTex;
texture RightEyeTex;
float3 ColorSpaceRedRow0;
float3 ColorSpaceGreenRow0;
float3 ColorSpaceBlueRow0;
float3 ColorSpaceRedRow1;
float3 ColorSpaceGreenRow1;
float3 ColorSpaceBlueRow1;

sampler LeftEyeSampler = sampler_state
{
    Texture = <LeftEyeTex>;
    MinFilter = Point; MagFilter = Point; MipFilter = Point;
    AddressU = Clamp; AddressV = Clamp;
};
sampler RightEyeSampler = sampler_state
{
    Texture = <RightEyeTex>;
    MinFilter = Point; MagFilter = Point; MipFilter = Point;
    AddressU = Clamp; AddressV = Clamp;
};

void AnaglyphVS(float4 positionIn : POSITION, float2 coordinatesIn : TEXCOORD0,
                out float4 position : POSITION, out float2 coordinates : TEXCOORD0)
{
    position = positionIn;
    coordinates = coordinatesIn;
}

float4 AnaglyphPS(float2 coordinates : TEXCOORD0) : COLOR
{
    float3 left = tex2D(LeftEyeSampler, coordinates).rgb;
    float3 right = tex2D(RightEyeSampler, coordinates).rgb;
    return float4(dot(left, ColorSpaceRedRow0) + dot(right, ColorSpaceRedRow1),
                  dot(left, ColorSpaceGreenRow0) + dot(right, ColorSpaceGreenRow1),
                  dot(left, ColorSpaceBlueRow0) + dot(right, ColorSpaceBlueRow1), 1);
}

technique Anaglyph
{
    pass p
    {
        ZWriteEnable = False; ZEnable = False; CullMode = None;
        VertexShader = compile VERTEXPROFILE AnaglyphVS();
        PixelShader = compile PIXELPROFILE AnaglyphPS();
    }
}
)");
    // The profiles for variant 0 correspond to the lowest versions that PrepareShader accepts, 1.1
    // for vertices and 2.0 for pixels.
    source.ReplaceEvery("VERTEXPROFILE", variant == 0 ? "vs_1_1" : "arbvp1");
    source.ReplaceEvery("PIXELPROFILE", variant == 0 ? "ps_2_0" : "arbfp1");
    return source;
}

bool IsOpenGL(const QXRasterizerContext& rasterizer)
{
    return rasterizer.GetDriver()->GetKind() == QXRasterizerDriverKind::OpenGL;
}

/// Texture coordinates of pixels count from their corners or from their centres.
float PixelShift(const QXRasterizerContext& rasterizer)
{
    return rasterizer.GetDriver()->GetKind() == QXRasterizerDriverKind::Direct3D ? 0.5f : 0.0f;
}

} // namespace

// Textures

QXTexture* StereoView::FindTexture(QXObjectId id) const
{
    return QXCastObject<QXTexture>(owner.GetContext()->GetObject(id), QXClassIds::Texture);
}

void StereoView::DestroyObject(QXObjectId id) const
{
    QXEngineContext* const context = owner.GetContext();
    // While the context clears everything, objects aren't destroyed one by one from here.
    if (context == nullptr || context->IsClearingAll())
        return;
    if (QXObject* object = context->GetObject(id))
        context->DestroyObject(object);
}

/// Null when it can't be had.
QXTexture* StereoView::MakeTexture(const char* name, int width, int height, bool keepsPixels) const
{
    auto* const texture =
        static_cast<QXTexture*>(owner.GetContext()->CreateObject(QXClassIds::Texture, name));
    if (texture == nullptr)
        return nullptr;
    texture->AddObjectFlags(OwnObjectFlags);
    texture->SetStoredPixelFormat(JxPixelFormats::Abgr8888);
    texture->SetMipmapped(false);
    // The row and dither textures are filled through their pixels in main memory and so keep them;
    // the eye textures get their content from the rasterizer.
    texture->SetStorageMode(keepsPixels ? QXBitmapStorageMode::Procedural : QXBitmapStorageMode::Discard);
    texture->Create(width, height);
    return texture;
}

/// All null unless each of them is there and in the video memory.
std::array<QXTexture*, 2> StereoView::GetEyeTextures(int count)
{
    QXRasterizerContext& rasterizer = *owner.RasterizerContext();
    int width = 0;
    int height = 0;
    rasterizer.GetTargetSize(width, height);
    if (width <= 0 || height <= 0)
        return {};
    // The size of the view before any rounding, from which the drawn part of the texture is worked
    // out.
    const auto viewWidth = static_cast<float>(width);
    const auto viewHeight = static_cast<float>(height);
    if (rasterizer.GetDriver()->GetKind() != QXRasterizerDriverKind::Direct3D ||
        rasterizer.GetDriver()->GetCapabilities().powerOfTwoTextures) {
        // A target of 800 x 600 gets textures of 1024 x 1024, of which the picture fills 0.78125
        // by 0.5859375. On OpenGL top and bottom of the rectangle are exchanged.
        width = static_cast<int>(std::bit_ceil(static_cast<unsigned>(width)));
        height = static_cast<int>(std::bit_ceil(static_cast<unsigned>(height)));
        const float right = viewWidth / static_cast<float>(width);
        const float bottom = viewHeight / static_cast<float>(height);
        pictureCoordinates =
            IsOpenGL(rasterizer) ? JxRect{0.0f, bottom, right, 0.0f} : JxRect{0.0f, 0.0f, right, bottom};
    } else {
        // The texture is exactly as large as the target, and the rectangle is moved by half a
        // texel. At a width of 800 it runs from 0.000625 to 1.000625, so that the first pixel
        // reads the centre of the first texel and no column is hit on its edge.
        pictureCoordinates = {0.5f / viewWidth, 0.5f / viewHeight, 1.0f + 0.5f / viewWidth,
                              1.0f + 0.5f / viewHeight};
    }

    EyeTextures* set = std::ranges::find_if(
        eyeTextures, [&](const EyeTextures& one) { return one.width == width && one.height == height; });
    if (set == eyeTextures.end()) {
        eyeTextures.PushBack({{}, width, height, false});
        // The pointer is taken only after PushBack, since growing may move the elements.
        set = &eyeTextures.Back();
    }
    set->isUsed = true;
    std::array<QXTexture*, 2> textures{};
    // With a count of 1 the second entry stays null. A failure returns nulls for both, so callers
    // need to check just the first; a texture that was already made stays in the set for the next
    // attempt.
    for (std::size_t i = 0; i < static_cast<std::size_t>(count); ++i) {
        textures[i] = FindTexture(set->textures[i]);
        if (textures[i] == nullptr)
            textures[i] = MakeTexture("-- builtin stereo view render texture --", width, height, false);
        if (textures[i] == nullptr)
            return {};
        set->textures[i] = textures[i]->GetId();
        if (!textures[i]->EnsureInVideoMemory(&owner, false))
            return {};
    }
    return textures;
}

void StereoView::ReleaseUnusedTextures()
{
    // Runs backwards, so that RemoveAt doesn't make the loop skip a set.
    for (int i = eyeTextures.Count() - 1; i >= 0; --i) {
        // Clears the mark and spares the set this time. A set asked for in one frame survives the
        // call after it and goes at the next call unless it has been asked for again.
        if (std::exchange(eyeTextures[i].isUsed, false))
            continue;
        // Copied because RemoveAt ends the element while its ids are still needed.
        const EyeTextures unused = eyeTextures[i];
        eyeTextures.RemoveAt(i);
        for (const QXObjectId id : unused.textures)
            DestroyObject(id);
    }
}

void StereoView::Reset()
{
    // Without the marks ReleaseUnusedTextures takes every set.
    for (EyeTextures& set : eyeTextures)
        set.isUsed = false;
    ReleaseUnusedTextures();
    for (auto& rows : rowTextures) {
        // The entry is emptied before its texture is destroyed, so no id of a vanished object
        // stays behind.
        for (RowTexture& row : rows)
            DestroyObject(std::exchange(row, {}).texture);
    }
    DestroyObject(std::exchange(ditherTexture, 0));
    DestroyObject(std::exchange(shaderMaterial, 0));
    QXShaderManager* const shaders = owner.GetShaderManager();
    if (shader != nullptr && shaders != nullptr && shaders->CountShaders() > 1)
        shaders->ReleaseShader(shader);
    // Forgotten whether or not it was released. GetFrameMode then asks the shader manager again,
    // and PrepareShader makes a new shader.
    shader = nullptr;
    isShaderCompiled = false;
}

/// One pixel that holds a row of the colour rows as a direction.
QXTexture* StereoView::NeedRowTexture(int eyeIndex, int channel)
{
    const auto index = static_cast<std::size_t>(eyeIndex);
    const JxVec3& row = colorRows[index][static_cast<std::size_t>(channel)];
    RowTexture& kept = rowTextures[index][static_cast<std::size_t>(channel)];
    QXTexture* texture = FindTexture(kept.texture);
    // A texture with another row, or one that has left the video memory, is filled again rather
    // than replaced.
    if (texture != nullptr && kept.row == row && texture->IsInVideoMemory())
        return texture;
    if (texture == nullptr)
        texture = MakeTexture(nullptr, 1, 1, true);
    if (texture == nullptr || texture->SlotPixels(0) == nullptr)
        return nullptr;
    kept = {texture->GetId(), row};
    const auto pack = [](float value) {
        // Shifts a weight into the range of a direction: 0 becomes 127, 1 becomes 255, and 0.299
        // becomes 165. A weight of -1 would give -1 and is clamped to 0, as weights above 1 are to
        // 255.
        return static_cast<std::uint8_t>(std::clamp(value * 128.0f + 127.0f, 0.0f, 255.0f));
    };
    std::uint8_t* const pixel = texture->SlotPixels(0);
    // The bytes run blue, green, red, so the weight of the picture's red, row.x, goes into the
    // third. They have to line up with the channels of the picture, because the dot product
    // multiplies them pair by pair.
    pixel[0] = pack(row.z);
    pixel[1] = pack(row.y);
    pixel[2] = pack(row.x);
    pixel[3] = 0;
    texture->MarkChanged(0);
    return texture;
}

/// Every other pixel is opaque.
QXTexture* StereoView::NeedDitherTexture()
{
    // The pattern doesn't depend on anything that changes, so a texture once filled is used as it
    // is.
    if (QXTexture* texture = FindTexture(ditherTexture))
        return texture;
    QXTexture* const texture = MakeTexture("stereo dither texture", DitherSize, DitherSize, true);
    if (texture == nullptr || texture->SlotPixels(0) == nullptr)
        return nullptr;
    ditherTexture = texture->GetId();
    std::uint8_t* const pixels = texture->SlotPixels(0);
    // As the width is even, the sum is odd exactly where column plus row is odd: pixel 0 is
    // transparent, pixel 1 opaque, and pixel 64, the first of the second row, opaque again. All
    // four bytes get the same value.
    for (int i = 0; i < DitherSize * DitherSize; ++i)
        std::fill_n(pixels + 4 * i, 4, (i / DitherSize + i) % 2 != 0 ? 0xFF : 0);
    texture->MarkChanged(0);
    return texture;
}

// Compositions

void StereoView::DrawEyeIntoTexture(QXEye drawn, QXTexture& texture, std::uint32_t options)
{
    JxRect view;
    // Taken before the redirection and set again after the clearing, so that the eye's picture has
    // the same place in the texture as it would have in the window.
    owner.GetViewRectangle(view);
    if (!owner.RedirectWindowToTexture(texture))
        return;
    struct Return
    {
        // Ends the redirection on every way out, after DrawEye has put back its own changes.
        ~Return() { owner.RedirectToTexture(nullptr); }
        RQXRenderContext& owner;
    } const returning{owner};
    if (IsOpenGL(*owner.RasterizerContext()))
        owner.WriteRenderState(State::TextureTarget, 0);
    // Clears whatever the options say; callers take the clear flags out of them, so that DrawEye
    // doesn't clear a second time.
    owner.ClearBuffers(QXRenderOptions::ClearAll, 0);
    owner.SetViewRectangle(view);
    DrawEye(drawn, options);
}

/// Within it a quad covers the window, without regard to depth.
class StereoView::Composition
{
public:
    explicit Composition(const RQXRenderContext& owner)
        : rasterizer(*owner.RasterizerContext()), usualView(rasterizer)
    {
        rasterizer.ApplyViewport({0, 0, owner.GetWidth(), owner.GetHeight(), 0.0f, 1.0f});
        JxMat4 world;
        // The matrices leave the positions of DrawQuad as they are, from -1 to 1, but for the
        // mirrored y axis on OpenGL, where pictureCoordinates has its top and bottom exchanged
        // too.
        if (IsOpenGL(rasterizer))
            world[1][1] = -1.0f;
        rasterizer.SetTransform(QXTransformKind::World, world);
        rasterizer.SetTransform(QXTransformKind::View, JxIdentityMatrix);
        rasterizer.SetTransform(QXTransformKind::Projection, JxIdentityMatrix);
        // The scene may have left these on, and each of them could keep the quad from replacing
        // pixels of the window.
        for (const std::uint32_t state : {State::Fog, State::DepthWrite, State::DepthTest, State::AlphaBlend,
                                          State::AlphaTest, State::ClipPlanes})
            rasterizer.WriteRenderState(state, 0);
        // Mirroring the y axis turns the winding of the quad round, so culling would drop it on
        // some drivers.
        rasterizer.WriteRenderState(State::CullMode, QXCullMode::None);
        rasterizer.WriteRenderState(State::FillMode, QXFillMode::Solid);
    }
    // Writes fixed values, not those found by the constructor. It also undoes what the composing
    // methods set later: the colour mask of ComposeWithStages, which would leave later drawing a
    // single channel, and the alpha test of DrawInterleaved.
    ~Composition()
    {
        rasterizer.WriteRenderState(State::ColorWriteMask, AllColors);
        rasterizer.WriteRenderState(State::DepthWrite, 1);
        rasterizer.WriteRenderState(State::DepthTest, 1);
        rasterizer.WriteRenderState(State::AlphaTest, 0);
        rasterizer.WriteTextureStageState(1, StageState::ColorOperation, Operation::Disable);
        rasterizer.BindTexture(0, 1);
        rasterizer.WriteTextureStageState(0, StageState::TextureBlend, QXTextureBlendMode::Modulate);
    }
    Composition(const Composition&) = delete;
    Composition& operator=(const Composition&) = delete;

private:
    QXRasterizerContext& rasterizer;
    const ScopedView usualView;
};

/// Covers the window; the rectangles are those of both texture-coordinate sets.
void StereoView::DrawQuad(const JxRect& first, const JxRect& second, std::uint32_t color)
{
    constexpr std::uint32_t TwoSets = QXDrawFlags::TextureSet1 << 1;
    QXDrawVertexDataEx& data =
        owner.AcquireDrawData(QXDrawFlags::Position3 | QXDrawFlags::Diffuse | TwoSets, 4);
    // In the order of a triangle strip: both left corners, then both right ones. {0, 0} lands at
    // (-1, 1), the upper left, and takes the same corner of each rectangle. Callers put the call
    // between BeginScene and EndScene.
    constexpr JxVec2 Corners[] = {{0, 0}, {0, 1}, {1, 0}, {1, 1}};
    for (int i = 0; i < 4; ++i) {
        const JxVec2& corner = Corners[i];
        QXElementAt<JxVec3>(data.positions, i) = {2 * corner.x - 1, 1 - 2 * corner.y, 0.5f};
        QXElementAt<std::uint32_t>(data.diffuse, i) = color;
        QXElementAt<JxVec2>(data.textureSet0, i) = first.PointAtFractions(corner);
        QXElementAt<JxVec2>(data.furtherSets[0], i) = second.PointAtFractions(corner);
    }
    owner.DrawPrimitives(QXPrimitiveType::TriangleStrip, nullptr, 0, data);
}

void StereoView::DrawAnaglyph(std::uint32_t options)
{
    const std::array<QXTexture*, 2> pictures = GetEyeTextures(2);
    if (pictures[0] == nullptr)
        return;
    const std::uint32_t drawOptions = options & ~QXRenderOptions::ClearAll;
    DrawEyeIntoTexture(QXEye::Left, *pictures[0], drawOptions);
    DrawEyeIntoTexture(QXEye::Right, *pictures[1], drawOptions);
    // Made only when both eyes are drawn, since their scenes need the usual states and viewport.
    // It lasts over both attempts, so the stages find the same setup if the shader fails.
    const Composition composition(owner);
    if (!ComposeWithShader(pictures))
        ComposeWithStages(pictures);
}

/// Null when pictures can't be composed by a shader.
QXMaterial* StereoView::PrepareShader()
{
    QXShaderManager* const shaders = owner.GetShaderManager();
    float vertexVersion = 0.0f;
    float pixelVersion = 0.0f;
    if (shaders != nullptr)
        shaders->GetShaderVersions(vertexVersion, pixelVersion);
    // Without a shader manager both versions are still 0 and end the method here, so the pointer
    // can be used freely below.
    if (vertexVersion < 1.1f || pixelVersion < 2.0f)
        return nullptr;
    if (shader == nullptr) {
        shader = shaders->MakeShader("- builtin anaglyph -");
        if (shader == nullptr)
            return nullptr;
        for (const int variant : {0, 1})
            shader->SetSource(AnaglyphSource(variant).CStr(), variant);
        shader->MarkAsBuiltIn();
        // The complement differs from the counter in every bit, so the comparison below is bound
        // to ask for a compilation.
        shaderStamp = ~shaders->GetChangeCounter();
    }
    auto* material =
        QXCastObject<QXMaterial>(owner.GetContext()->GetObject(shaderMaterial), QXClassIds::Material);
    const bool isNew = material == nullptr;
    if (isNew) {
        material = static_cast<QXMaterial*>(
            owner.GetContext()->CreateObject(QXClassIds::Material, "--builtin anaglyph material--"));
        if (material == nullptr)
            return nullptr;
        material->AddObjectFlags(OwnObjectFlags);
        shaderMaterial = material->GetId();
    }
    // A new material needs this even if the counter stands still, because the shader is attached
    // to it only here.
    if (isNew || shaderStamp != shaders->GetChangeCounter()) {
        JxArray<JxString> errors;
        isShaderCompiled = shaders->CompileShader(shader, errors);
        // Read after the compilation, so that a change made by the compilation itself doesn't
        // cause another one. A failure is remembered as well: until the counter moves or the
        // material is lost, the stages do the work without a new attempt each frame.
        shaderStamp = shaders->GetChangeCounter();
        if (isShaderCompiled)
            material->SetShader(shader);
    }
    return isShaderCompiled ? material : nullptr;
}

bool StereoView::ComposeWithShader(const std::array<QXTexture*, 2>& pictures)
{
    QXMaterial* const material = PrepareShader();
    if (material == nullptr)
        return false;
    // These names must match the parameters declared in AnaglyphSource.
    constexpr const char* PictureNames[] = {"LeftEyeTex", "RightEyeTex"};
    constexpr const char* RowNames[][3] = {
        {"ColorSpaceRedRow0", "ColorSpaceGreenRow0", "ColorSpaceBlueRow0"},
        {"ColorSpaceRedRow1", "ColorSpaceGreenRow1", "ColorSpaceBlueRow1"}};
    // Handed over at every composition, so new rows from SetAnaglyphMode take effect without
    // compiling again.
    for (std::size_t i = 0; i < 2; ++i) {
        material->SetShaderParamFrom(PictureNames[i], pictures[i]);
        for (std::size_t channel = 0; channel < 3; ++channel)
            material->SetShaderParamByName(RowNames[i][channel], &colorRows[i][channel]);
    }
    QXRasterizerContext& rasterizer = *owner.RasterizerContext();
    rasterizer.BeginScene();
    // The quad's colour is 0 because the pixel shader doesn't read it. False sends DrawAnaglyph on
    // to the stages.
    const bool isDrawn = QXDrawWithShader(&owner, {material, material, material->GetShaderData(), 0}, nullptr,
                                          [&] { DrawQuad(pictureCoordinates, pictureCoordinates, 0); });
    rasterizer.EndScene();
    return isDrawn;
}

/// Adds the pictures up, colour by colour. The second stage multiplies a colour with a row; it takes both as
/// directions, in which 0.5 stands for 0.
void StereoView::ComposeWithStages(const std::array<QXTexture*, 2>& pictures)
{
    // The alpha of about one half makes stage 0 mix picture and white evenly: a colour of 0
    // becomes 0.5, 0.6 becomes 0.8 and 1 stays 1. That is the form of a direction which the dot
    // product of stage 1 expects.
    constexpr std::uint32_t HalfOpaqueWhite = 0x80FFFFFF;

    QXRasterizerContext& rasterizer = *owner.RasterizerContext();
    const auto isEmpty = [&](std::size_t eyeIndex, int channel) {
        return colorRows[eyeIndex][static_cast<std::size_t>(channel)] == JxVec3{};
    };
    bool isWritten[3] = {};
    for (int channel = 0; channel < 3; ++channel) {
        // No quad writes a channel whose rows are empty for both eyes, so it would keep what the
        // window held before. One clearing covers all channels, hence the break.
        if (isEmpty(0, channel) && isEmpty(1, channel)) {
            rasterizer.ClearSurface(QXRenderOptions::ClearColor, 0xFF000000, 1.0f, 0, 0, nullptr);
            break;
        }
    }

    rasterizer.WriteRenderState(State::SourceBlend, QXBlendFactor::One);
    rasterizer.WriteRenderState(State::DestBlend, QXBlendFactor::One);
    const float shift = PixelShift(rasterizer);
    const JxVec2 texel{shift / static_cast<float>(pictures[0]->ImageWidth()),
                       shift / static_cast<float>(pictures[0]->ImageHeight())};
    // The row texture has a single pixel and is repeated, so every place of the quad reads the
    // same row.
    const JxRect rowCoordinates{texel.x, texel.y, 1 + texel.x, 1 + texel.y};
    rasterizer.BeginScene();
    for (std::size_t eyeIndex = 0; eyeIndex < 2; ++eyeIndex) {
        for (int channel = 0; channel < 3; ++channel) {
            QXTexture* const row =
                isEmpty(eyeIndex, channel) ? nullptr : NeedRowTexture(static_cast<int>(eyeIndex), channel);
            // Empty rows need no quad. With the Optimized mode and the first filter colours three
            // remain: red from the left eye, green and blue from the right.
            if (row == nullptr)
                continue;
            pictures[eyeIndex]->ApplyToStage(&owner, false, 0);
            row->ApplyToStage(&owner, false, 1);
            SetUpStage(
                rasterizer, 0,
                {Operation::BlendDiffuseAlpha, Argument::Texture, Argument::Diffuse, QXAddressMode::Clamp});
            // Gives the sum of the products in all channels alike. A left pixel of (1, 0.5, 0)
            // with the Brightness row yields 0.299 + 0.2935, about 0.59; the colour mask below
            // lets it into one channel.
            SetUpStage(rasterizer, 1,
                       {Operation::DotProduct3, Argument::Texture, Argument::Current, QXAddressMode::Wrap});
            rasterizer.WriteTextureStageState(2, StageState::ColorOperation, Operation::Disable);
            // The first quad of a channel replaces what is there, the second is added to it
            // through the blend factors of One.
            rasterizer.WriteRenderState(State::AlphaBlend, isWritten[channel]);
            rasterizer.WriteRenderState(State::ColorWriteMask, 1u << channel);
            DrawQuad(pictureCoordinates, rowCoordinates, HalfOpaqueWhite);
            isWritten[channel] = true;
        }
    }
    rasterizer.EndScene();
}

void StereoView::DrawInterleaved(std::uint32_t options)
{
    QXTexture* const picture = GetEyeTextures(1)[0];
    QXTexture* const dither = NeedDitherTexture();
    if (picture == nullptr || dither == nullptr)
        return;
    // The right eye has to come first: the left one is drawn into the window itself and must stay
    // there for the quad to be laid over it.
    DrawEyeIntoTexture(QXEye::Right, *picture, options & ~QXRenderOptions::ClearAll);
    DrawEye(QXEye::Left, options | QXRenderOptions::ClearAll); // as in the right eye's texture

    const Composition composition(owner);
    QXRasterizerContext& rasterizer = *owner.RasterizerContext();
    picture->ApplyToStage(&owner, false, 0);
    dither->ApplyToStage(&owner, false, 1);
    SetUpStage(rasterizer, 0,
               {Operation::SelectArgument1, Argument::Texture, Argument::Current, QXAddressMode::Clamp});
    // Passes the picture's colour on unchanged; the stage is there for its alpha, which comes from
    // the chessboard.
    SetUpStage(rasterizer, 1,
               {Operation::SelectArgument1, Argument::Current, Argument::Current, QXAddressMode::Wrap});
    rasterizer.WriteTextureStageState(2, StageState::ColorOperation, Operation::Disable);

    rasterizer.WriteRenderState(State::AlphaTest, 1);
    rasterizer.WriteRenderState(State::AlphaFunction, QXCompareFunction::Greater);
    // The chessboard holds alpha 255 or 0, so its opaque pixels pass and show the right eye, while
    // the others leave the left eye's picture standing.
    rasterizer.WriteRenderState(State::AlphaReference, 128);

    // The chessboard belongs to the screen, wherever the view stands.
    JxRect place;
    owner.GetWindowRectangle(place, !owner.InFullScreen());
    const float shift = PixelShift(rasterizer);
    // Only odd or even counts, as the pattern repeats every two pixels. With the window at (101,
    // 50) on Direct3D the start is (1.5, 0.5): the first pixel reads column 1 of row 0, which is
    // opaque. So the right eye keeps the screen pixels with an odd sum of coordinates when the
    // window moves.
    const JxVec2 start{static_cast<float>(static_cast<int>(place.left) & 1) + shift,
                       static_cast<float>(static_cast<int>(place.top) & 1) + shift};
    // One texel to a pixel: from a start of 1.5 a window 800 wide ends at 801.5 / 64, about 12.52
    // repetitions.
    const JxRect board{start.x / DitherSize, start.y / DitherSize,
                       (start.x + static_cast<float>(owner.GetWidth())) / DitherSize,
                       (start.y + static_cast<float>(owner.GetHeight())) / DitherSize};
    rasterizer.HoldFrame(true); // the left eye's scene has begun this frame
    rasterizer.BeginScene();
    // The hold is needed just for the BeginScene above and is lifted at once.
    rasterizer.HoldFrame(false);
    // Neither stage reads the quad's colour, so it can be 0.
    DrawQuad(pictureCoordinates, board, 0);
    rasterizer.EndScene();
}
