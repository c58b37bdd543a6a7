/*
 * Keeps the copy of a texture in video memory in step with its pictures, and binds it for drawing.
 * EnsureIn is the centre: it keeps a copy that still fits, refreshes one with old content, or has
 * one made, by the rasterizer from the file if possible and otherwise by UploadTo from pixels in
 * memory. Two stamps decide this: a changed format needs a new copy, while changed content mostly
 * needs only RefreshVideoMemory. The rasterizer context of the last use is remembered, and methods
 * without a context parameter work on the copy in that one.
 */
#include "geometry/material/RQXTexture.h"

#include "Sources/QXEngineContext.h"
#include "Sources/managers/QXPathManager.h"
#include "Sources/objects/QXRenderContext.h"
#include "mathlib/files/JxSubFile.h"
#include "mathlib/files/QXPathSplitter.h"
#include "mathlib/pictures/JxPixelConverter.h"
#include "render/QXRenderManager.h"
#include "render/QXRenderSettings.h"
#include "render/rasterizer/QXRasterizerContext.h"
#include "render/rasterizer/QXRasterizerDriver.h"
#include "render/rasterizer/QXRenderStates.h"

#include <algorithm>
#include <cstdlib>
#include <limits>

namespace {

constexpr std::uint32_t TextureKind = QXRasterizerObjectKind::Texture;

/// On every description of a texture that is to be made.
constexpr std::uint32_t BareTextureFlags = 0x801;

/// Lock flag of video memory that is only read.
constexpr std::uint32_t ReadLock = 2;

constexpr int AllMipLevels = -1;

/// Formats whose depths differ by more than this have nothing in common.
constexpr int LargestDepthDifference = 63;

QXRasterizerContext* RasterizerContextOf(const QXRenderContext* renderContext)
{
    return renderContext != nullptr ? renderContext->RasterizerContext() : nullptr;
}

// For the formats above this limit, a zero alpha mask says nothing about alpha, so callers test
// the mask only together with this.
bool IsPlain(const JxImageDesc& image)
{
    return image.format <= JxPixelFormats::LastPlain;
}

/// Whether the rasterizer reads files of that kind by itself.
bool IsRasterizerFile(const char* fileName)
{
    const QXPathSplitter path(fileName);
    const JxStringRef extension = path.ExtensionPart();
    return extension.CompareIgnoringCase(".dds") == 0 || extension.CompareIgnoringCase(".xpr") == 0;
}

} // namespace

bool QXPickClosestAlphaFormat(const QXRasterizerDriver& driver, JxImageDesc& image)
{
    const JxImageDesc* closest = nullptr;
    // One above the limit, so that a difference of 63 is still accepted and 64 is not.
    int smallest = LargestDepthDifference + 1;
    for (const JxImageDesc& format : driver.GetDescription().textureFormats) {
        const int difference =
            std::abs(static_cast<int>(format.bitsPerPixel) - static_cast<int>(image.bitsPerPixel));
        // A strict comparison, so the first of equals wins. For a 24-bit image, formats of 16 and
        // 32 bits both differ by 8, and the one listed earlier is taken.
        if (format.alphaMask != 0 && difference < smallest) {
            closest = &format;
            smallest = difference;
        }
    }
    if (closest == nullptr)
        return false;
    // Only what describes the format is replaced; the size and the pixel address of the image
    // stay.
    image.format = closest->format;
    image.bitsPerPixel = closest->bitsPerPixel;
    image.redMask = closest->redMask;
    image.greenMask = closest->greenMask;
    image.blueMask = closest->blueMask;
    image.alphaMask = closest->alphaMask;
    return true;
}

bool RQXTexture::IsCubeMap() const
{
    // The flag alone is not enough. With another slot count or sides that differ, the texture is
    // uploaded like a flat one.
    return HasBitmapFlags(QXBitmapDataFlags::CubeMap) && SlotCount() == CubeFaceCount &&
           ImageWidth() == ImageHeight();
}

// Drawing

QXTextureBinding RQXTexture::ApplyToStage(QXRenderContext* renderContext, bool clamp, int stage)
{
    QXRasterizerContext* const target = RasterizerContextOf(renderContext);
    if (target == nullptr)
        return QXTextureBinding::None;
    // The description is looked up after EnsureIn, which may have deleted the former object and
    // made another.
    const QXTextureDesc* const desc =
        EnsureIn(*target, clamp) ? target->TextureDescAt(rasterizerIndex) : nullptr;
    if (desc == nullptr) {
        // Index 0 clears the stage, so that it doesn't go on showing the texture bound before.
        target->BindTexture(0, stage);
        return QXTextureBinding::None;
    }
    QXTextureBinding binding = QXTextureBinding::Bound;
    // For a render target the alpha states are left as the caller set them.
    if ((desc->flags & QXRasterizerObjectFlags::RenderTarget) == 0) {
        const bool hasBorder =
            clamp && target->GetDriver()->HasCapability(QXRasterizerCapabilityFlags::ClampBorder);
        if (IsKeyColorEnabled() || hasBorder) {
            // Reference 0 with NotEqual lets through every pixel whose alpha isn't zero, so keyed
            // pixels and a cleared border vanish.
            target->WriteRenderState(QXRenderStateId::AlphaReference, 0);
            target->WriteRenderState(QXRenderStateId::AlphaFunction, QXCompareFunction::NotEqual);
            binding = QXTextureBinding::BoundWithAlphaTest;
        }
        // Written in both cases, since a texture drawn earlier may have left the test switched on.
        target->WriteRenderState(QXRenderStateId::AlphaTest, binding == QXTextureBinding::BoundWithAlphaTest);
    }
    target->BindTexture(rasterizerIndex, stage);
    return binding;
}

bool RQXTexture::EnsureInVideoMemory(QXRenderContext* renderContext, bool clamp)
{
    QXRasterizerContext* const target = RasterizerContextOf(renderContext);
    return target != nullptr && EnsureIn(*target, clamp);
}

bool RQXTexture::EnsureIn(QXRasterizerContext& target, bool clamp)
{
    if (HasBitmapFlags(QXBitmapDataFlags::Invalid))
        return false;
    // Clamping matters here only if the driver needs a transparent border and a single slot is
    // shown. Otherwise it is dropped, so that it can't force a new copy or a refresh.
    clamp = clamp && ShowsOneSlot() &&
            target.GetDriver()->HasCapability(QXRasterizerCapabilityFlags::ClampBorder);
    // The file goes first, as it needs no pixels in memory. When the rasterizer can't take it, the
    // pictures are uploaded instead.
    if (NeedsNewVideoCopy(target, clamp))
        return LoadIntoVideoMemory(target) || UploadTo(target, clamp);

    // Set before any refresh, because RefreshVideoMemory finds the copy through this member. A
    // description surely exists at this point, as its absence would have led to a new copy.
    rasterizerContext = &target;
    QXTextureDesc& desc = *target.TextureDescAt(rasterizerIndex);
    // What was drawn into the texture is its content; a refresh would overwrite it with the
    // pictures.
    if ((desc.flags & QXRasterizerObjectFlags::RenderTarget) != 0)
        return true;
    if (desc.pictures.content != GetPictureChanges().content)
        return RefreshVideoMemory(clamp);
    // The content is current, but it was uploaded without a border, so it is sent once more.
    if (clamp && !desc.hasTransparentBorder) {
        RefreshVideoMemory(clamp);
        // Set whatever the refresh gave, or the upload would be repeated at each clamped draw.
        desc.hasTransparentBorder = true; // as far as it can have one
    }
    return true;
}

/// Deletes a video copy that can't be kept.
bool RQXTexture::NeedsNewVideoCopy(QXRasterizerContext& target, bool clamp)
{
    const QXTextureDesc* const desc = target.TextureDescAt(rasterizerIndex);
    if (desc == nullptr)
        return true;
    // Tested before all else, so that a render target is never deleted for its format or mipmaps.
    if ((desc->flags & QXRasterizerObjectFlags::RenderTarget) != 0)
        return false;
    const bool lacksAlpha =
        (IsKeyColorEnabled() || clamp) && desc->format.alphaMask == 0 && IsPlain(desc->format);
    // Compared as present or absent: a copy with 7 levels suits a mode of -1.
    const bool hasOtherMipmaps = (desc->mipLevelCount != 0) != (mipmapMode != 0);
    const QXPictureChanges& present = GetPictureChanges();
    // New content can normally be written into the old copy. A picture left to the rasterizer has
    // no pixels for that, so its file must be read into a new one.
    const bool isRefreshed = desc->pictures.content == present.content || !IsLeftToRasterizer();
    if (!lacksAlpha && !hasOtherMipmaps && desc->pictures.format == present.format && isRefreshed)
        return false;
    target.DeleteObject(rasterizerIndex, TextureKind);
    return true;
}

/// Whether the picture isn't in memory and in a file that the rasterizer reads by itself.
bool RQXTexture::IsLeftToRasterizer() const
{
    // The name is that of the current slot, so selecting another slot can change the answer.
    const char* const fileName = SlotFileName(CurrentSlot());
    return StorageMode() == QXBitmapStorageMode::Discard && !HasSlotPixels(-1) && fileName != nullptr &&
           IsRasterizerFile(fileName);
}

/// Has the rasterizer read the file of a texture that is left to it. False when it can't.
bool RQXTexture::LoadIntoVideoMemory(QXRasterizerContext& target)
{
    // A key colour is applied to pixels in memory, if they can be had.
    if (!IsLeftToRasterizer() || (IsKeyColorEnabled() && ShowsOneSlot() && BringBackPixels(-1)))
        return false;
    const char* const fileName = SlotFileName(CurrentSlot());
    const bool isCubeMap = HasBitmapFlags(QXBitmapDataFlags::CubeMap);
    const bool isVolume = HasBitmapFlags(QXBitmapDataFlags::Volume);
    const QXTextureLoadOptions options = {mipmapMode, HasBitmapFlags(QXBitmapDataFlags::VideoHint)};

    bool isLoaded = false;
    const QXPathManager* const paths = GetContext() != nullptr ? GetContext()->GetPathManager() : nullptr;
    // A packaged file has no path of its own that the rasterizer could open, so its bytes are read
    // into memory and handed over from there.
    if (paths != nullptr && paths->IsPackagedName(fileName)) {
        JxSubFile file;
        // The loaders take the size as an int, so empty files and those above 2147483647 bytes are
        // turned down before the conversion.
        if (!paths->OpenPackagedFile(fileName, &file) || file.Size() <= 0 ||
            file.Size() > std::numeric_limits<std::int32_t>::max())
            return false;
        const int size = static_cast<int>(file.Size());
        const auto bytes = std::make_unique_for_overwrite<std::uint8_t[]>(size);
        // A short read would leave the rest of the uninitialised buffer undefined, so nothing is
        // loaded from it.
        if (file.Read(bytes.get(), size) != size)
            return false;
        // The three loaders share one signature, so only the choice differs. A cube map goes
        // before a volume if both flags are set.
        const auto load = isCubeMap  ? &QXRasterizerContext::LoadCubeTextureMemory
                          : isVolume ? &QXRasterizerContext::LoadVolumeTextureMemory
                                     : &QXRasterizerContext::LoadTextureMemory;
        isLoaded = (target.*load)(rasterizerIndex, bytes.get(), size, options);
    } else {
        const auto load = isCubeMap  ? &QXRasterizerContext::LoadCubeTextureFile
                          : isVolume ? &QXRasterizerContext::LoadVolumeTextureFile
                                     : &QXRasterizerContext::LoadTextureFile;
        isLoaded = (target.*load)(rasterizerIndex, fileName, options);
    }
    QXTextureDesc* const desc = isLoaded ? target.TextureDescAt(rasterizerIndex) : nullptr;
    if (desc == nullptr)
        return false;
    rasterizerContext = &target;
    // Both stamps are taken over, so the next EnsureIn finds this copy up to date.
    desc->pictures = GetPictureChanges();
    // The file decides about the levels. If it gave none while -1 was kept here, NeedsNewVideoCopy
    // would see a difference and delete the copy at each draw.
    mipmapMode = desc->mipLevelCount;
    // The picture was never in memory, so the copy is what tells its size.
    SetImageSize(desc->format.width, desc->format.height);
    RemoveBitmapFlags(QXBitmapDataFlags::Changed | QXBitmapDataFlags::FormatChanged);
    return true;
}

// Making and filling the video copy

bool RQXTexture::UploadToVideoMemory(QXRenderContext* renderContext, bool clamp)
{
    QXRasterizerContext* const target = RasterizerContextOf(renderContext);
    return target != nullptr && UploadTo(*target, clamp);
}

bool RQXTexture::UploadTo(QXRasterizerContext& target, bool clamp)
{
    const QXRasterizerDriver& driver = *target.GetDriver();
    // Checked here as well as in EnsureIn, because UploadToVideoMemory comes straight to this
    // method.
    if (HasBitmapFlags(QXBitmapDataFlags::Invalid) || !driver.IsDescribed())
        return false;

    QXTextureDesc wanted;
    const auto flagIf = [&](bool condition, std::uint32_t flag) { wanted.flags |= condition ? flag : 0; };
    wanted.flags = BareTextureFlags;
    flagIf(QXGetRenderSettings(GetContext()).textureCacheManagement != 0, QXRasterizerObjectFlags::Managed);
    flagIf(HasBitmapFlags(QXBitmapDataFlags::VideoHint), QXRasterizerObjectFlags::BitmapFlag40);
    flagIf(HasBitmapFlags(QXBitmapDataFlags::TexelCoordinates), QXRasterizerObjectFlags::TexelCoordinates);
    flagIf(IsCubeMap(), QXRasterizerObjectFlags::CubeMap);
    flagIf(HasBitmapFlags(QXBitmapDataFlags::Volume), QXRasterizerObjectFlags::Volume);
    flagIf(FindUserMipLevels() != nullptr, QXRasterizerObjectFlags::UserMipLevels);
    flagIf(IsKeyColorEnabled(), QXRasterizerObjectFlags::ColorKey);
    // Each slot of a volume is one slice, so the slot count is its depth.
    if (HasBitmapFlags(QXBitmapDataFlags::Volume))
        wanted.depth = SlotCount();
    wanted.mipLevelCount = mipmapMode != 0 ? Mipmapped : 0; // the former count was that of another size

    const JxPixelFormat format = StoredPixelFormat();
    const bool isChosen = format != JxPixelFormats::Unknown;
    // A texture without a stored format is made as Argb1555.
    JxImageDescForPixelFormat(isChosen ? format : +JxPixelFormats::Argb1555, wanted.format);
    // This range test relies on the bump formats having consecutive values.
    flagIf(format >= JxPixelFormats::BumpV8U8 && format <= JxPixelFormats::BumpL8V8U8,
           QXRasterizerObjectFlags::BumpMap);
    // The driver is asked again, since UploadToVideoMemory passes the caller's clamp on
    // unfiltered.
    const bool needsAlpha =
        IsKeyColorEnabled() || (clamp && driver.HasCapability(QXRasterizerCapabilityFlags::ClampBorder));
    // Key colour and border both work by clearing alpha, so a plain format without any is
    // exchanged. If the driver offers none with alpha, the chosen format stays.
    if (wanted.format.alphaMask == 0 && IsPlain(wanted.format) && needsAlpha)
        QXPickClosestAlphaFormat(driver, wanted.format);
    // Has to follow the exchange above, which may have given the format its alpha.
    flagIf(wanted.format.alphaMask != 0 || !IsPlain(wanted.format), QXRasterizerObjectFlags::Alpha);

    // The pictures come first, because loading them settles the size with which the object is
    // made.
    if (!LoadMissingPictures(wanted) || !target.MakeObject(rasterizerIndex, TextureKind, &wanted))
        return false;
    RemoveBitmapFlags(QXBitmapDataFlags::FormatChanged);
    rasterizerContext = &target;
    // Only the format stamp is set here; the content stamp follows in RefreshVideoMemory, once the
    // pixels have been handed over.
    if (QXTextureDesc* const made = GetVideoDesc())
        made->pictures.format = GetPictureChanges().format;
    mipmapMode = wanted.mipLevelCount;
    return RefreshVideoMemory(clamp);
}

/// Loads what is drawn of pictures that were never in memory, and gives the wanted texture their size.
bool RQXTexture::LoadMissingPictures(QXTextureDesc& wanted)
{
    // A size of -1 by -1 marks pictures that were never loaded. When one slot is shown, only the
    // current one is fetched; cube maps and volumes need them all, and one failure ends the
    // upload.
    if (StorageMode() != QXBitmapStorageMode::Procedural && ImageWidth() == -1 && ImageHeight() == -1)
        for (int i = 0; i < SlotCount(); ++i)
            if ((!ShowsOneSlot() || i == CurrentSlot()) && !BringBackPixels(i, &wanted.format))
                return false;
    wanted.format.width = ImageWidth();
    wanted.format.height = ImageHeight();
    return true;
}

bool RQXTexture::RefreshVideoMemory(bool clamp)
{
    QXTextureDesc* const desc = GetVideoDesc();
    if (desc == nullptr || HasBitmapFlags(QXBitmapDataFlags::Invalid))
        return false;
    bool isLoaded;
    // Texture and copy must both be cube maps, since the flags may have changed after the copy was
    // made. If they disagree, only the current slot is uploaded.
    if (IsCubeMap() && (desc->flags & QXRasterizerObjectFlags::CubeMap) != 0)
        isLoaded = UploadAllSlots([&](const JxImageDesc& image, int face) {
            return rasterizerContext->LoadCubeFace(rasterizerIndex, image, face, AllMipLevels);
        });
    else if (HasBitmapFlags(QXBitmapDataFlags::Volume) &&
             (desc->flags & QXRasterizerObjectFlags::Volume) != 0)
        isLoaded = UploadAllSlots([&](const JxImageDesc& image, int slice) {
            // Slices go to level 0 alone, while cube faces are loaded with all their mip levels.
            return rasterizerContext->LoadVolumeSlice(rasterizerIndex, image, slice, 0);
        });
    else if (BringBackPixels(-1, &desc->format))
        isLoaded = UploadCurrentSlot(*desc, clamp);
    else
        return false;
    // Stamped even when the rasterizer refused the pixels, so a failed upload isn't tried again at
    // each draw until the pictures change. Pixels that can't be brought back return earlier and
    // are tried again.
    desc->pictures.content = GetPictureChanges().content;
    RemoveBitmapFlags(QXBitmapDataFlags::Changed | QXBitmapDataFlags::BorderCleared);
    return isLoaded;
}

/// Hands each slot that has pixels to the function; true when one of them was taken.
template <class Load>
bool RQXTexture::UploadAllSlots(Load load)
{
    bool isLoaded = false;
    for (int i = 0; i < SlotCount(); ++i) {
        // Empty slots are passed over, so a cube map with missing faces still gets the ones it
        // has.
        if (!HasSlotPixels(i))
            continue;
        JxImageDesc image;
        DescribeSlotImage(image);
        image.image = SlotPixels(i);
        // The call stands on the left of the operator, so one success doesn't keep later slots
        // from being loaded.
        isLoaded = load(image, i) || isLoaded;
    }
    return isLoaded;
}

bool RQXTexture::UploadCurrentSlot(QXTextureDesc& desc, bool clamp)
{
    const QXRasterizerDriver& driver = *rasterizerContext->GetDriver();
    JxImageDesc image;
    DescribeSlotImage(image);
    image.image = SlotPixels(-1);

    const bool is32Bit = image.bitsPerPixel == 32;
    // A driver with colour keys of its own compares the colour itself, so the pixels needn't be
    // changed for it.
    const bool hasKeyInRasterizer = driver.GetKind() == QXRasterizerDriverKind::ColorKey &&
                                    (desc.flags & QXRasterizerObjectFlags::ColorKey) != 0;
    // Key and border are written into the alpha of 32-bit pixels only; pictures of another depth
    // go up without them.
    const bool appliesKey = is32Bit && IsKeyColorEnabled() && !hasKeyInRasterizer;
    // Where no border is needed it counts as done.
    const bool needsBorder = driver.HasCapability(QXRasterizerCapabilityFlags::ClampBorder);
    const bool clearsBorder = is32Bit && clamp && needsBorder;
    // Stays true for a picture that isn't 32-bit as well, as it can't get a border and would
    // otherwise be sent again at each draw.
    desc.hasTransparentBorder = clamp || !needsBorder;

    // Resizing, mip levels and OpenGL need 32-bit pixels.
    const std::vector<QXPicture>* const userLevels = mipmapMode != 0 ? FindUserMipLevels() : nullptr;
    const bool isSameSize = desc.format.width == image.width && desc.format.height == image.height;
    // A picture of 640 by 480 for a texture of 512 by 512 has to be resized, so a 16-bit one is
    // converted first. With levels of the texture's own nothing is generated, and the picture goes
    // up in its own depth.
    const bool needs32Bit = userLevels == nullptr && (!isSameSize || mipmapMode != 0 ||
                                                      driver.GetKind() == QXRasterizerDriverKind::OpenGL);
    // The picture itself is kept and saved as it is.
    QXPicture copy;
    // A 32-bit picture is copied only if its alpha is about to be changed; otherwise the slot's
    // own pixels are uploaded directly.
    if (appliesKey || clearsBorder || (!is32Bit && needs32Bit)) {
        copy = QXConvertPicture(image, JxPixelFormats::Argb8888);
        // From here on the description refers to the copy, which must therefore outlive the
        // uploads below.
        image = copy.desc;
    }
    // Catches both a slot without pixels and a conversion that gave none, before the key and the
    // border write to them.
    if (image.image == nullptr)
        return false;
    if (appliesKey)
        ApplyKeyColor(image);
    if (clearsBorder)
        ClearBorderAlpha(image);

    // With levels of its own only level 0 is filled here; otherwise the rasterizer fills them all
    // from this picture.
    bool isLoaded =
        rasterizerContext->LoadTexture(rasterizerIndex, image, userLevels != nullptr ? 0 : AllMipLevels);
    // Entry 0 of the list is the half-sized level, so it goes to level 1. Every level is sent even
    // after a failure, but one failure makes the result false.
    if (userLevels != nullptr)
        for (int i = 0; i < static_cast<int>(userLevels->size()); ++i)
            isLoaded =
                rasterizerContext->LoadTexture(rasterizerIndex, (*userLevels)[i].desc, i + 1) && isLoaded;
    // Comes last, because the description may still point to the slot's pixels during the uploads.
    if (StorageMode() == QXBitmapStorageMode::Discard)
        DropReloadablePixels(-1);
    return isLoaded;
}

// The video copy as it is

QXTextureDesc* RQXTexture::GetVideoDesc() const
{
    // Null when the texture has not been used in a context yet, when that context has ended, or
    // when it holds no object under this index.
    return rasterizerContext != nullptr ? rasterizerContext->TextureDescAt(rasterizerIndex) : nullptr;
}

const QXTextureDesc* RQXTexture::GetRasterizerDesc() const
{
    return GetVideoDesc();
}

bool RQXTexture::IsInVideoMemory() const
{
    return GetRasterizerDesc() != nullptr;
}

bool RQXTexture::ReleaseVideoMemory()
{
    rasterizerIndex.DeleteObjects();
    // Tells only whether a context was known, not whether anything was deleted.
    return rasterizerContext != nullptr;
}

/// Lets go of a copy that can't be brought up to date.
void RQXTexture::ReleaseOldVideoMemory()
{
    const QXTextureDesc* const desc = GetVideoDesc();
    // An older content stamp is no reason to delete, since EnsureIn can refresh such a copy.
    if (desc != nullptr && desc->pictures.format != GetPictureChanges().format)
        ReleaseVideoMemory();
}

void RQXTexture::ForgetRasterizerContext(const QXRasterizerContext* ending)
{
    // The pointer is borrowed and would dangle once the context is gone. A texture last used in
    // another context keeps its own.
    if (rasterizerContext == ending)
        rasterizerContext = nullptr;
}

void RQXTexture::AcceptMipmapsOfTarget()
{
    // Taking over the real count makes the mipmap comparison in NeedsNewVideoCopy come out equal.
    // Without a copy the wish stays as it was.
    if (const QXTextureDesc* desc = GetVideoDesc())
        mipmapMode = desc->mipLevelCount;
}

bool RQXTexture::GetVideoFormat(JxImageDesc& image) const
{
    const QXTextureDesc* const desc = GetRasterizerDesc();
    if (desc == nullptr)
        return false;
    image = desc->format;
    return true;
}

JxPixelFormat RQXTexture::GetVideoPixelFormat() const
{
    const QXTextureDesc* const desc = GetRasterizerDesc();
    // Worked out from the copy's format, which may differ from the stored one if alpha was needed.
    return desc != nullptr ? JxPixelFormatOfImage(desc->format) : +JxPixelFormats::Unknown;
}

bool RQXTexture::CopyFromRenderTarget(QXRenderContext* renderContext, const JxRect* source,
                                      const JxRect* destination, int face)
{
    QXRasterizerContext* const target = RasterizerContextOf(renderContext);
    // Works in the context that is passed in, and doesn't make it the remembered one.
    return target != nullptr && target->CopyRenderTargetTo(rasterizerIndex, source, destination, face);
}

bool RQXTexture::LockVideoMemory(JxImageDesc& image, int level, std::uint32_t lockFlags)
{
    // Locks the copy in the remembered context, so each successful lock must be undone by
    // UnlockVideoMemory for the same level before that context changes.
    return rasterizerContext != nullptr &&
           rasterizerContext->LockTextureVideoMemory(rasterizerIndex, image, level, lockFlags);
}

bool RQXTexture::UnlockVideoMemory(int level)
{
    return rasterizerContext != nullptr &&
           rasterizerContext->UnlockTextureVideoMemory(rasterizerIndex, level);
}

bool RQXTexture::ReadBackVideoMemory()
{
    // The copy may have been drawn into; this brings its pixels back into the current slot.
    return ReadVideoMemory(*this, CurrentSlot());
}

bool RQXTexture::ReadVideoMemoryOf(QXTexture& other, int slot)
{
    const auto& source = static_cast<const RQXTexture&>(other);
    // Both textures must have been used last in the same context, and their pictures must agree in
    // size. The slot is checked before it is used as an index.
    return rasterizerContext == source.rasterizerContext && slot >= 0 && slot < SlotCount() &&
           ImageWidth() == other.ImageWidth() && ImageHeight() == other.ImageHeight() &&
           ReadVideoMemory(other, slot);
}

/// Converts a video copy into a slot's picture.
bool RQXTexture::ReadVideoMemory(QXTexture& source, int slot)
{
    JxImageDesc image;
    DescribeSlotImage(image);
    // The slot needs pixels already, as the conversion writes into them and allocates nothing
    // here.
    image.image = SlotPixels(slot);
    JxImageDesc video;
    // The target is tested before the lock is taken, so no failing path leaves the video copy
    // locked.
    if (image.image == nullptr || !source.LockVideoMemory(video, 0, ReadLock))
        return false;
    const bool isRead = JxConvertImage(video, image);
    // Unlocked whether or not the conversion succeeded; its result is kept until after that.
    source.UnlockVideoMemory(0);
    return isRead;
}
