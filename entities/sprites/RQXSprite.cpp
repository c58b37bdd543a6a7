/*
 * Draws pictures as 2D entities and keeps a copy of them in video memory. The pictures stay with
 * the bitmap data, while spriteIndex names the copy within a rasterizer context and
 * rasterizerContext remembers the context used last. The copy's description holds marks for the
 * format and the content it was made from. Draw compares them with the present ones: another
 * format makes a new copy, other content only refills it. UploadToVideoMemory makes the copy and
 * leaves the filling to RefreshVideoMemory.
 */
#include "entities/sprites/RQXSprite.h"

#include "Sources/QXEngineContext.h"
#include "Sources/QXResult.h"
#include "Sources/managers/QXPathManager.h"
#include "Sources/objects/QXRenderContext.h"
#include "Sources/pictures/QXMovieReader.h"
#include "geometry/material/RQXTexture.h"
#include "mathlib/pictures/BlockCompression.h"
#include "mathlib/pictures/JxColor.h"
#include "render/QXRenderManager.h"
#include "render/QXRenderSettings.h"
#include "render/rasterizer/QXRasterizerContext.h"
#include "render/rasterizer/QXRasterizerDriver.h"

#include <algorithm>
#include <cstring>

using Flags = QXBitmapDataFlags;

namespace {

constexpr std::uint32_t SpriteKind = QXRasterizerObjectKind::Sprite;

/// On every description of a sprite that is to be made.
constexpr std::uint32_t BareSpriteFlags =
    0x801 | QXRasterizerObjectFlags::Sprite | QXRasterizerObjectFlags::Alpha;

/// Of a video copy whose key colour works without alpha.
constexpr std::uint32_t KeyWithoutAlpha = 0x40000;

// Parts of the size estimate.
constexpr int OwnSize = 80;
constexpr int MovieSize = 20;

} // namespace

RQXSprite::RQXSprite(QXEngineContext* context, const char* name)
    : RQX2dEntity(context, name), QXBitmapData(context), spriteIndex(context, SpriteKind)
{
    // The settings only give the starting values; both can be set for the single sprite.
    const QXRenderSettings& settings = QXGetRenderSettings(context);
    SetStoredPixelFormat(settings.spriteVideoFormat);
    SetStorageMode(static_cast<QXBitmapStorageMode>(settings.bitmapSystemCaching));
    SetTextureWindow({});
}

QXClassId RQXSprite::ClassId() const
{
    return QXClassIds::Sprite;
}

int RQXSprite::MemorySize() const
{
    // An estimate from fixed amounts: a sprite with a movie adds 100 to what the entity and its
    // pictures take.
    return RQX2dEntity::MemorySize() + OwnSize + PictureMemorySize() + (HasMovie() ? MovieSize : 0);
}

QXResult RQXSprite::CopyFrom(const QXObject& source, QXDependencyContext& walk)
{
    // A result other than zero is a failure, and the image part is then left alone.
    if (const QXResult result = RQX2dEntity::CopyFrom(source, walk))
        return result;
    // The cast isn't checked, so the source has to be a sprite.
    CopyImagePart(static_cast<const RQXSprite&>(source));
    return QXResults::Ok;
}

void RQXSprite::CopyImagePart(const RQXSprite& source)
{
    CopyPictures(source);
    renderOptions = source.renderOptions;
    // The copied pictures may have another format than the ones this sprite's video copy was made
    // from.
    ReleaseOldVideoMemory();
}

// Readers

const QXDataReader* RQXSprite::GetMediaReader() const
{
    return MovieReader();
}

QXGuid RQXSprite::GetPictureReaderGuid() const
{
    // Without a save format there is no reader to name, and an empty id is returned.
    return SaveFormat() != nullptr ? SaveFormat()->reader : QXGuid();
}

// Pictures

void RQXSprite::TakeImageSize(bool withTextureWindow)
{
    // Makes the entity as large as the picture, one unit for a pixel. With the texture window
    // reset as well, the whole picture is shown.
    const auto width = static_cast<float>(ImageWidth());
    const auto height = static_cast<float>(ImageHeight());
    SetExtent({width, height});
    if (withTextureWindow)
        SetTextureWindow({0, 0, width, height});
}

bool RQXSprite::Create(int width, int height, int bitsPerPixel, int slot)
{
    const bool created = CreateSlotImage(width, height, bitsPerPixel, slot);
    if (created)
        TakeImageSize(true);
    // Runs after a failure too, since it compares the format marks and does nothing while they
    // agree.
    ReleaseOldVideoMemory();
    return created;
}

bool RQXSprite::LoadImage(const char* fileName, int slot)
{
    if (fileName == nullptr)
        return false;
    JxString name = fileName;
    // Without a context there are no paths to search, and the name is used as given.
    if (GetContext() != nullptr)
        GetContext()->GetPathManager()->ResolveFileName(name, QXPathManager::BitmapPaths);
    // Only the first slot resets the texture window; other slots just change the size. After a
    // failure the slot remembers the name as the caller gave it, not the resolved one.
    const bool loaded = LoadSlot(name.CStr(), slot);
    if (loaded)
        TakeImageSize(slot == 0);
    else
        SetSlotFileName(slot, fileName);
    ReleaseOldVideoMemory();
    return loaded;
}

bool RQXSprite::LoadMovie(const char* fileName)
{
    if (fileName == nullptr)
        return false;
    JxString name = fileName;
    if (GetContext() != nullptr)
        GetContext()->GetPathManager()->ResolveFileName(name, QXPathManager::BitmapPaths);
    if (!OpenMovie(name.CStr()))
        return false;
    // Only an opened movie has a size to take, so this has to follow OpenMovie.
    TakeImageSize(true);
    ReleaseOldVideoMemory();
    return true;
}

bool RQXSprite::SetPixel(int x, int y, std::uint32_t argb, int slot)
{
    JxImageDesc image;
    DescribeSlotImage(image);
    std::uint8_t* const pixels = slot < SlotCount() ? SlotPixels(slot) : nullptr;
    // Four bytes are written for the pixel, so other depths are refused, as are places outside the
    // picture.
    if (pixels == nullptr || image.bitsPerPixel != 32 || x < 0 || x >= image.width || y < 0 ||
        y >= image.height)
        return false;
    // Lines may be longer than their pixels, so the offset goes by bytesPerLine: with 256 bytes a
    // line, the pixel 3, 2 lies at 2 * 256 + 3 * 4 = 524.
    std::memcpy(pixels + std::ptrdiff_t{y} * image.bytesPerLine + std::ptrdiff_t{x} * 4, &argb, sizeof(argb));
    // Only the picture in system memory has been written. The change has to be marked for the
    // video copy to be refilled later.
    return MarkChanged(slot);
}

void RQXSprite::FitRectToImage()
{
    JxRect rect;
    GetScreenRect(rect);
    rect.right = rect.left + static_cast<float>(ImageWidth());
    rect.bottom = rect.top + static_cast<float>(ImageHeight());
    // The top left corner stays where it is, and the children keep their places.
    ApplyScreenRect(rect, true, false);
}

JxRect RQXSprite::GetSourceRect()
{
    if (UsesTextureWindow())
        return RQX2dEntity::GetSourceRect();
    // Has to come before the size is read, which is -1 as long as the picture hasn't been loaded.
    LoadMissingPicture();
    return {0, 0, static_cast<float>(ImageWidth()), static_cast<float>(ImageHeight())};
}

// The material is asked first, then the picture's own alpha, and the point counts only if neither
// rules it out.
bool RQXSprite::IsOpaqueAt(const QXRenderContext& renderContext, const JxVec2& point) const
{
    if (!RQX2dEntity::IsOpaqueAt(renderContext, point))
        return false;
    // With a threshold of zero, transparent pixels can be picked too, and the lookup is spared.
    if (PickThreshold() == 0)
        return true;
    JxRect source;
    JxRect screen;
    // FindUnderPoint has just computed these rectangles for its render context, so the point is
    // measured against what shows there.
    GetDrawRects(source, screen);
    // Both rectangles have been cut in the same proportion, so a fraction of one fits the other.
    // With a screen from 100 to 200 and a source from 0 to 50, a point at 150 falls on column 25.
    const JxRect fractions = JxRect{point.x, point.y, point.x, point.y}.ToFractionsOf(screen);
    const JxVec2 pixel = source.PointAtFractions({fractions.left, fractions.top});
    // Points on the far borders are inside, too.
    const int column = std::clamp(static_cast<int>(pixel.x), 0, std::max(ImageWidth() - 1, 0));
    // In a picture of 50 rows, a point on the lower border gives 50 and is taken back to 49. The
    // inner maximum keeps the upper limit from falling below zero when there is no size, which
    // std::clamp doesn't allow.
    const int row = std::clamp(static_cast<int>(pixel.y), 0, std::max(ImageHeight() - 1, 0));
    return ShownAlphaAt(column, row, CurrentSlot()) >= PickThreshold();
}

// How it is drawn

void RQXSprite::SetAlphaTest(bool on, std::uint32_t reference, std::uint32_t function)
{
    // Switching the test off leaves the stored reference and function untouched.
    renderOptions.alphaTest = on;
    if (!on)
        return;
    // Only the low bits are kept, so 0x1FF is stored as 0xFF.
    renderOptions.alphaReference = reference & 0xFF;
    renderOptions.alphaFunction = function & 0xF;
}

void RQXSprite::SetBlending(bool on, std::uint32_t source, std::uint32_t destination)
{
    // As with the alpha test, the factors are replaced only when blending is switched on.
    renderOptions.blending = on;
    if (!on)
        return;
    renderOptions.sourceBlend = source & 0xF;
    renderOptions.destinationBlend = destination & 0xFF;
}

void RQXSprite::SetModulateColor(bool on, const JxColor& color)
{
    // The colour survives switching off, so GetModulateColor still returns the last one that was
    // set.
    renderOptions.modulates = on;
    if (on)
        renderOptions.modulateColor = JxColorToArgb(color);
}

JxColor RQXSprite::GetModulateColor() const
{
    return JxColor::FromARGB(renderOptions.modulateColor);
}

// Replaces the material drawing of RQX2dEntity. The rectangles have to be computed beforehand, as
// Render2D does.
QXResult RQXSprite::Draw(QXRenderContext* renderContext)
{
    if (HasBitmapFlags(Flags::Invalid))
        return QXResults::InvalidParameter;
    QXRasterizerContext* const target =
        renderContext != nullptr ? renderContext->RasterizerContext() : nullptr;
    if (target == nullptr)
        return QXResults::InvalidRenderContext;
    // Has to come before WriteStates, which puts the modulation colour into the description of the
    // copy and finds none before the copy exists.
    PrepareVideoMemory(*renderContext, *target);
    WriteStates(*target);
    JxRect source;
    JxRect screen;
    GetDrawRects(source, screen);
    return target->DrawSprite(spriteIndex, source, screen) ? QXResults::Ok : QXResults::InvalidOperation;
}

void RQXSprite::PrepareVideoMemory(QXRenderContext& renderContext, QXRasterizerContext& target)
{
    const QXSpriteDesc* const desc = target.SpriteDescAt(spriteIndex);
    // The key colour is shown through alpha, so a copy in a plain format without alpha bits can't
    // serve once the key colour is switched on, unless it is flagged to do without.
    const bool lacksAlpha = desc != nullptr && desc->format.alphaMask == 0 &&
                            desc->format.format <= JxPixelFormats::LastPlain && IsKeyColorEnabled() &&
                            (desc->flags & KeyWithoutAlpha) == 0;
    if (lacksAlpha)
        target.DeleteObject(spriteIndex, SpriteKind);
    // After a deletion desc must not be read any more. The order of the conditions sees to that,
    // as lacksAlpha ends the test before the format mark is looked at.
    if (desc == nullptr || lacksAlpha || desc->pictures.format != GetPictureChanges().format) {
        UploadToVideoMemory(&renderContext);
        return;
    }
    // RefreshVideoMemory finds the copy through this member, so it has to name the current context
    // first. The upload above sets it by itself.
    rasterizerContext = &target;
    if (desc->pictures.content != GetPictureChanges().content)
        RefreshVideoMemory();
}

void RQXSprite::WriteStates(QXRasterizerContext& target) const
{
    using State = QXRenderStateId;
    using Stage = QXTextureStageState;
    // The key colour takes the alpha test for itself: pixels with an alpha of zero are left out,
    // and the sprite's own test settings don't count meanwhile.
    if (IsKeyColorEnabled()) {
        target.WriteRenderState(State::AlphaReference, 0);
        target.WriteRenderState(State::AlphaFunction, QXCompareFunction::NotEqual);
        target.WriteRenderState(State::AlphaTest, 1);
    } else {
        target.WriteRenderState(State::AlphaTest, renderOptions.alphaTest);
        // Reference and function have no effect while the test is off, so they aren't written
        // then.
        if (renderOptions.alphaTest) {
            target.WriteRenderState(State::AlphaReference, renderOptions.alphaReference);
            target.WriteRenderState(State::AlphaFunction, renderOptions.alphaFunction);
        }
    }
    target.WriteRenderState(State::AlphaBlend, renderOptions.blending);
    if (renderOptions.blending) {
        target.WriteRenderState(State::SourceBlend, renderOptions.sourceBlend);
        target.WriteRenderState(State::DestBlend, renderOptions.destinationBlend);
    }

    const std::uint32_t filter = renderOptions.filtering ? QXFilterMode::Linear : QXFilterMode::Nearest;
    target.WriteTextureStageState(0, Stage::MinFilter, filter);
    target.WriteTextureStageState(0, Stage::MagFilter, filter);
    // The colour travels with the copy's description, not with a render state. The stage's blend
    // mode below decides whether it is used.
    QXSpriteDesc* const desc = target.SpriteDescAt(spriteIndex);
    if (renderOptions.modulates && desc != nullptr)
        desc->modulateColor = renderOptions.modulateColor;
    target.WriteTextureStageState(0, Stage::TextureBlend,
                                  renderOptions.modulates ? QXTextureBlendMode::ModulateAlpha
                                                          : QXTextureBlendMode::Decal);
    // Without clamping, linear filtering at a border would mix in pixels from the opposite side.
    target.WriteTextureStageState(0, Stage::AddressU, QXAddressMode::Clamp);
    target.WriteTextureStageState(0, Stage::AddressV, QXAddressMode::Clamp);
}

// The copy in video memory

QXSpriteDesc* RQXSprite::GetVideoDesc() const
{
    // Null stands both for a sprite that hasn't met a context yet and for one without a copy in
    // it. The methods below rely on this one test.
    return rasterizerContext != nullptr ? rasterizerContext->SpriteDescAt(spriteIndex) : nullptr;
}

bool RQXSprite::UploadToVideoMemory(QXRenderContext* renderContext)
{
    QXRasterizerContext* const target =
        renderContext != nullptr ? renderContext->RasterizerContext() : nullptr;
    if (HasBitmapFlags(Flags::Invalid) || target == nullptr)
        return false;
    // Set before the copy is made, because GetVideoDesc and RefreshVideoMemory go by it.
    rasterizerContext = target;
    // The size goes into the description below, so it has to be known by now.
    LoadMissingPicture();

    QXTextureDesc wanted;
    const auto flagIf = [&](bool condition, std::uint32_t flag) { wanted.flags |= condition ? flag : 0; };
    wanted.flags = BareSpriteFlags;
    flagIf(QXGetRenderSettings(GetContext()).textureCacheManagement != 0, QXRasterizerObjectFlags::Managed);
    flagIf(HasBitmapFlags(Flags::VideoHint), QXRasterizerObjectFlags::BitmapFlag40);
    flagIf(IsKeyColorEnabled(), QXRasterizerObjectFlags::ColorKey);
    // Without a chosen format the copy gets Argb1555, whose single alpha bit is enough for a key
    // colour.
    const bool isChosen = StoredPixelFormat() != JxPixelFormats::Unknown;
    JxImageDescForPixelFormat(isChosen ? StoredPixelFormat() : +JxPixelFormats::Argb1555, wanted.format);
    // A chosen format may have no alpha, which the key colour needs, so a close one that has it is
    // picked for the driver.
    if (isChosen && IsKeyColorEnabled())
        QXPickClosestAlphaFormat(*target->GetDriver(), wanted.format);
    wanted.format.width = ImageWidth();
    wanted.format.height = ImageHeight();
    if (!target->MakeObject(spriteIndex, SpriteKind, &wanted))
        return false;
    RemoveBitmapFlags(Flags::FormatChanged);
    // Only the format mark is set here. The content mark follows in RefreshVideoMemory, which does
    // the filling.
    if (QXSpriteDesc* const made = GetVideoDesc())
        made->pictures.format = GetPictureChanges().format;
    return RefreshVideoMemory();
}

/// Sprites whose pictures aren't kept get their size from the file.
void RQXSprite::LoadMissingPicture()
{
    // A size of -1 both ways means that it isn't known yet. Procedural pictures are left out,
    // having no file to come back from.
    if (StorageMode() != QXBitmapStorageMode::Procedural && ImageWidth() == -1 && ImageHeight() == -1)
        BringBackPixels(-1);
}

bool RQXSprite::RefreshVideoMemory()
{
    QXSpriteDesc* const desc = GetVideoDesc();
    if (desc == nullptr || HasBitmapFlags(Flags::Invalid))
        return false;
    const bool hasPixels = BringBackPixels(-1, &desc->format);
    // Marked as up to date even when no pixels were found, so that drawing doesn't try to bring
    // them back in every frame.
    desc->pictures.content = GetPictureChanges().content;
    RemoveBitmapFlags(Flags::Changed);
    if (!hasPixels)
        return false;
    JxImageDesc image;
    DescribeSlotImage(image);
    image.image = SlotPixels(-1);
    // The tiles are cut out of single pixels, and the picture itself is kept and saved as it is.
    QXPicture copy;
    if (IsBlockCompressed(JxPixelFormatOfImage(image)) || (IsKeyColorEnabled() && image.bitsPerPixel == 32)) {
        // The description points into the copy's pixels, so the copy is declared outside this
        // block and lives until LoadSprite has read them.
        copy = QXConvertPicture(image, JxPixelFormats::Argb8888);
        image = copy.desc;
    }
    if (IsKeyColorEnabled())
        ApplyKeyColor(image);
    const bool isLoaded = rasterizerContext->LoadSprite(spriteIndex, image);
    // The pixels may go only now, after LoadSprite has taken them over.
    if (StorageMode() == QXBitmapStorageMode::Discard)
        DropReloadablePixels(-1);
    return isLoaded;
}

// The result tells whether the sprite has met a context, not whether there was a copy to delete.
bool RQXSprite::ReleaseVideoMemory()
{
    spriteIndex.DeleteObjects();
    return rasterizerContext != nullptr;
}

/// Lets go of a copy that can't be brought up to date.
void RQXSprite::ReleaseOldVideoMemory()
{
    // Only another format calls for this. Changed content is refilled into the same copy when the
    // sprite is next drawn.
    const QXSpriteDesc* const desc = GetVideoDesc();
    if (desc != nullptr && desc->pictures.format != GetPictureChanges().format)
        ReleaseVideoMemory();
}

bool RQXSprite::IsInVideoMemory() const
{
    return GetVideoDesc() != nullptr;
}

// Goes by the given context, not the remembered one, and leaves the sprite's own pictures in
// system memory as they are.
bool RQXSprite::CopyFromRenderTarget(QXRenderContext* renderContext, const JxRect* source,
                                     const JxRect* destination)
{
    QXRasterizerContext* const target =
        renderContext != nullptr ? renderContext->RasterizerContext() : nullptr;
    return target != nullptr && target->CopyRenderTargetTo(spriteIndex, source, destination, 0);
}

bool RQXSprite::GetVideoFormat(JxImageDesc& image) const
{
    // The description is that of the copy, which may have another format than the pictures.
    // Without a copy the output isn't written.
    const QXSpriteDesc* const desc = GetVideoDesc();
    if (desc == nullptr)
        return false;
    image = desc->format;
    return true;
}

JxPixelFormat RQXSprite::GetVideoPixelFormat() const
{
    const QXSpriteDesc* const desc = GetVideoDesc();
    return desc != nullptr ? JxPixelFormatOfImage(desc->format) : +JxPixelFormats::Unknown;
}

int RQXSprite::GetTileCount() const
{
    const QXSpriteDesc* const desc = GetVideoDesc();
    return desc != nullptr ? desc->tiles.Count() : 0;
}

bool RQXSprite::LockTileVideoMemory(int tile, JxImageDesc& image, JxIntRect& rect, std::uint32_t lockFlags)
{
    // A tile exists only within the copy, so without a copy, or for a number that finds no tile,
    // nothing is locked.
    const QXSpriteDesc* const desc = GetVideoDesc();
    const QXSpriteTile* const found = desc != nullptr ? desc->tiles.GetAt(tile) : nullptr;
    if (found == nullptr)
        return false;
    // The tile's place within the sprite: one at 256 with a texture 64 wide covers 256 to 320.
    rect = {found->x, found->y, found->x + found->textureWidth, found->y + found->textureHeight};
    return rasterizerContext->LockTextureVideoMemory(found->textureIndex, image, 0, lockFlags);
}

bool RQXSprite::UnlockTileVideoMemory(int tile)
{
    // The tile is looked up again, so the copy must not be remade between locking and unlocking.
    const QXSpriteDesc* const desc = GetVideoDesc();
    const QXSpriteTile* const found = desc != nullptr ? desc->tiles.GetAt(tile) : nullptr;
    return found != nullptr && rasterizerContext->UnlockTextureVideoMemory(found->textureIndex, 0);
}

void RQXSprite::ForgetRasterizerContext(const QXRasterizerContext* ending)
{
    // Called for a context that is going away. A sprite that has moved on to another context keeps
    // that one; otherwise GetVideoDesc finds nothing until the next draw or upload.
    if (rasterizerContext == ending)
        rasterizerContext = nullptr;
}
