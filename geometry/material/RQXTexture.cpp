/*
 * Gives a texture its content, which is blank memory, an image file or a movie, and keeps its
 * mipmap choice and its own set of mip levels. LoadImage first probes the file and then goes one
 * of two ways: into a slot in memory, or through LoadDirectly, which keeps the name and has the
 * rasterizer read the file. Changed pictures don't go to video memory here. ReleaseOldVideoMemory
 * only drops a copy whose format stamp no longer matches, and the next draw makes a new one.
 */
#include "geometry/material/RQXTexture.h"

#include "Sources/QXEngineContext.h"
#include "Sources/QXResult.h"
#include "Sources/managers/QXPathManager.h"
#include "Sources/pictures/QXMovieReader.h"
#include "geometry/material/DdsProbe.h"
#include "mathlib/files/JxFile.h"
#include "mathlib/files/JxSubFile.h"
#include "render/QXRenderManager.h"
#include "render/QXRenderSettings.h"
#include "render/rasterizer/QXRasterizerObjects.h"

#include <bit>
#include <cstring>

namespace {

// Parts of the size estimate.
constexpr int BareSize = 16;
constexpr int MovieSize = 36;

// A file that can't be opened gives a default QXDdsKind and no error, so the caller goes on and
// the loading itself has to report the failure.
QXDdsKind ProbeFile(const QXPathManager* paths, const char* fileName)
{
    if (paths != nullptr && paths->IsPackagedName(fileName)) {
        JxSubFile file;
        return paths->OpenPackagedFile(fileName, &file) ? QXProbeDdsFile(file) : QXDdsKind();
    }
    JxFile file;
    return file.Open(fileName, JxFileMode::Read) ? QXProbeDdsFile(file) : QXDdsKind();
}

} // namespace

bool QXIsPowerOfTwo(int value)
{
    // The sign is tested before the cast, since the lowest int, -2147483648, would turn into
    // 0x80000000, which has a single bit set.
    return value > 0 && std::has_single_bit(static_cast<unsigned>(value));
}

RQXTexture::RQXTexture(QXEngineContext* context, const char* name)
    : QXTexture(context, name), rasterizerIndex(context, QXRasterizerObjectKind::Texture)
{
    // The settings are read once, here. A later change to these two leaves existing textures as
    // they are.
    const QXRenderSettings& settings = QXGetRenderSettings(context);
    SetStoredPixelFormat(settings.textureVideoFormat);
    SetStorageMode(static_cast<QXBitmapStorageMode>(settings.bitmapSystemCaching));
}

void RQXTexture::BeforeDestroy()
{
    QXTexture::BeforeDestroy();
    if (QXRenderManager* const manager = QXGetRenderManager(GetContext()))
        manager->DetachCompanionTexture(this);
}

QXClassId RQXTexture::ClassId() const
{
    return QXClassIds::Texture;
}

int RQXTexture::MemorySize() const
{
    return QXTexture::MemorySize() + PictureMemorySize() + (HasMovie() ? MovieSize : BareSize);
}

QXResult RQXTexture::CopyFrom(const QXObject& from, QXDependencyContext& walk)
{
    const QXResult result = QXTexture::CopyFrom(from, walk);
    if (result != QXResults::Ok)
        return result;
    // The cast is unchecked, so the source has to be an RQXTexture.
    const auto& source = static_cast<const RQXTexture&>(from);
    CopyPictures(source);
    // A movie without a reader is only reported on the console; the copy still counts as a
    // success.
    if (HasMovie() && MovieReader() == nullptr)
        WarnOfMovie();
    // Assigned directly, because SetMipmapped would reduce a level count to -1 and might delete
    // the video copy.
    mipmapMode = source.mipmapMode;
    return QXResults::Ok;
}

// Readers

const QXDataReader* RQXTexture::GetMediaReader() const
{
    return MovieReader();
}

QXGuid RQXTexture::GetPictureReaderGuid() const
{
    return SaveFormat() != nullptr ? SaveFormat()->reader : QXGuid();
}

// Pictures

bool RQXTexture::Create(int width, int height, int bitsPerPixel, int slot)
{
    const bool created = CreateSlotImage(width, height, bitsPerPixel, slot);
    // Also done after a failure. It deletes nothing while the format stamp of the video copy still
    // matches.
    ReleaseOldVideoMemory();
    return created;
}

bool RQXTexture::LoadImage(const char* fileName, int slot)
{
    // Levels made for the former picture go first, even when the call then fails for want of a
    // name.
    SetUserMipLevels(false);
    if (fileName == nullptr)
        return false;
    QXPathManager* const paths = GetContext() != nullptr ? GetContext()->GetPathManager() : nullptr;
    JxString name = fileName;
    if (paths != nullptr)
        paths->ResolveFileName(name, QXPathManager::BitmapPaths);

    const QXDdsKind kind = ProbeFile(paths, name.CStr());
    // Such a file can't be held as slot pixels, so the storage mode becomes Discard whatever the
    // settings chose. The mode stays that way for later loads too.
    if (kind.NeedsRasterizer()) {
        SetSaveMode(QXBitmapSaveMode::IncludeFiles);
        SetStorageMode(QXBitmapStorageMode::Discard);
    }
    // Also reached by ordinary images when the texture already discards its pixels. The slot
    // number plays no part on this path.
    if (StorageMode() == QXBitmapStorageMode::Discard)
        return LoadDirectly(name.CStr(), kind.isCubeMap, kind.isVolume);

    const bool loaded = LoadSlot(name.CStr(), slot);
    ReleaseOldVideoMemory();
    return loaded;
}

/// Keeps only the file's name, and has the rasterizer load the file. Without one the texture can still be
/// saved by its name.
bool RQXTexture::LoadDirectly(const char* fileName, bool isCubeMap, bool isVolume)
{
    // A cube map needs its six slots at once, since IsCubeMap accepts no other count.
    TakeFile(fileName, isCubeMap ? CubeFaceCount : 1);
    if (isCubeMap)
        AddBitmapFlags(QXBitmapDataFlags::CubeMap);
    else if (isVolume)
        AddBitmapFlags(QXBitmapDataFlags::Volume);
    ReleaseOldVideoMemory();
    return GetContext() != nullptr && EnsureInVideoMemory(GetContext()->GetMainRenderContext(), false);
}

bool RQXTexture::LoadMovie(const char* fileName)
{
    SetUserMipLevels(false);
    if (fileName == nullptr)
        return false;
    // Unlike LoadImage, this deletes the video copy without comparing stamps, and before it is
    // known whether the movie opens.
    ReleaseVideoMemory();
    JxString name = fileName;
    if (GetContext() != nullptr)
        GetContext()->GetPathManager()->ResolveFileName(name, QXPathManager::BitmapPaths);
    if (OpenMovie(name.CStr()))
        return true;
    WarnOfMovie();
    return false;
}

void RQXTexture::WarnOfMovie() const
{
    if (GetContext() != nullptr)
        GetContext()->OutputToConsole(
            "Movie can not be loaded, make sure movie CODEC is installed and movie format is RGB", true);
}

bool RQXTexture::SetMipmapped(bool mipmapped)
{
    // Compared as yes or no, because the mode may hold a real level count. With 5 levels present,
    // asking for mipmaps again keeps the video copy and only sets the mode back to -1.
    if (mipmapped != (mipmapMode != 0))
        ReleaseVideoMemory();
    mipmapMode = mipmapped ? Mipmapped : 0;
    return true;
}

bool RQXTexture::SetUserMipLevels(bool on)
{
    if (!on) {
        userMipLevels.reset();
        return true;
    }
    // Stays on even when no levels can be made below, so a false result can still leave the
    // texture mipmapped.
    SetMipmapped(true);
    if (FindUserMipLevels() != nullptr)
        return true;
    if (HasMovie() || SlotCount() != 1 || !QXIsPowerOfTwo(ImageWidth()) || !QXIsPowerOfTwo(ImageHeight()))
        return false;
    std::vector<QXPicture> levels;
    // Each level halves both sides and the series ends when either reaches zero. A picture of 8 by
    // 4 gets 4 by 2 and 2 by 1; the next would be 1 by 0.
    for (int width = ImageWidth() / 2, height = ImageHeight() / 2; width > 0 && height > 0;
         width /= 2, height /= 2) {
        levels.emplace_back(width, height, JxPixelFormats::Argb8888);
        if (levels.back().IsEmpty())
            return false;
        std::memset(levels.back().pixels.get(), 0, levels.back().Size());
    }
    // Stored only once complete, so a failed allocation leaves the former member untouched.
    userMipLevels = std::move(levels);
    return true;
}

/// Null without levels, and when there is no longer the one picture of the size that they were made for.
const std::vector<QXPicture>* RQXTexture::FindUserMipLevels() const
{
    if (!userMipLevels.has_value() || SlotCount() != 1)
        return nullptr;
    const int width = ImageWidth() / 2;
    const int height = ImageHeight() / 2;
    // A picture one pixel wide or high has no smaller level, so an empty list fits it. Otherwise
    // the first level decides: levels made for 64 by 32 start at 32 by 16 and no longer fit once
    // the picture is 128 by 32.
    const bool isFitting = userMipLevels->empty() ? width == 0 || height == 0
                                                  : userMipLevels->front().desc.width == width &&
                                                        userMipLevels->front().desc.height == height;
    return isFitting ? &*userMipLevels : nullptr;
}

bool RQXTexture::GetUserMipLevel(int level, JxImageDesc& image) const
{
    // Level 0 is the first one of half size, not the picture itself.
    const std::vector<QXPicture>* const levels = FindUserMipLevels();
    if (levels == nullptr || level < 0 || level >= static_cast<int>(levels->size()))
        return false;
    image = (*levels)[level].desc;
    return true;
}

void RQXTexture::SwapContent(QXTexture& other)
{
    auto& texture = static_cast<RQXTexture&>(other);
    QXBitmapData::Swap(texture);
    // The context and the index together lead to the video copy, so both must move along with the
    // pictures, or each texture would draw the other's content.
    std::swap(rasterizerContext, texture.rasterizerContext);
    std::swap(mipmapMode, texture.mipmapMode);
    std::swap(rasterizerIndex, texture.rasterizerIndex);
    std::swap(userMipLevels, texture.userMipLevels);
}
