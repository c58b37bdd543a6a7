// The images of maps become textures. Where the engine has no other way to show a map, it gets a copy of an
// image with other pixels.

#include "maxplugin/Max2Zko.h"

#include "Sources/QXEngineContext.h"
#include "Sources/objects/QXClassRegistry.h"
#include "geometry/material/QXMaterial.h"
#include "geometry/material/QXTexture.h"
#include "mathlib/pictures/JxPixelConverter.h"
#include "platform/host/HostMaterials.h"

#include <algorithm>
#include <cstring>
#include <string_view>
#include <unordered_set>
#include <vector>

namespace {
// Alpha sits in the top byte of a pixel, so masking with the complement keeps red, green and blue
// alone.
constexpr std::uint32_t AlphaMask = 0xFF000000;

/// The alpha of each pixel of an image of that size; none when the map can't be resized.
std::vector<std::uint8_t> AlphaFromMap(const Bitmap& map, int width, int height, float amount)
{
    // The map itself is read when its size already fits. A copy is made only for another size, and
    // ends with this function.
    std::unique_ptr<Bitmap> resized;
    if (map.Width() != width || map.Height() != height) {
        resized = TheManager->Create(width, height, Bitmap::TrueColor32);
        if (!resized || !resized->CopyResized(map))
            return {};
    }
    const Bitmap& fitting = resized ? *resized : map;
    // What the map doesn't mask in full stays visible.
    const int added = static_cast<int>(255.0f * (1.0f - amount));
    std::vector<std::uint8_t> alpha;
    alpha.reserve(static_cast<std::size_t>(width) * static_cast<std::size_t>(height));
    for (int y = 0; y < height; y++) {
        // Of the 16 bits of a gray value the upper eight count. With an amount of 0.75, added is
        // 63, so a gray of 0x8000 gives 128 + 63 = 191, and everything from 0xC000 up is fully
        // opaque. An amount above 1 makes added negative, which the clamp also catches.
        for (const std::uint16_t gray : fitting.GrayRow(y))
            alpha.push_back(static_cast<std::uint8_t>(std::clamp((gray >> 8) + added, 0, 255)));
    }
    return alpha;
}

/// Alpha, red, green and blue of each pixel, from the top.
std::vector<std::uint32_t> ReadPixels(const QXTexture& texture)
{
    // Pixel x, y lands at index y * width + x. AlphaFromMap and HasPixels use the same order, so
    // their values can be matched by index alone.
    std::vector<std::uint32_t> pixels;
    pixels.reserve(static_cast<std::size_t>(texture.ImageWidth()) *
                   static_cast<std::size_t>(texture.ImageHeight()));
    for (int y = 0; y < texture.ImageHeight(); y++) {
        for (int x = 0; x < texture.ImageWidth(); x++)
            pixels.push_back(texture.PixelAt(x, y, 0));
    }
    return pixels;
}

// Hashes the raw bytes of the pixels. Different images may share a hash, so TextureWithPixels
// still compares the pixels themselves before it takes a copy for equal.
std::size_t HashOf(const std::vector<std::uint32_t>& pixels)
{
    const auto* const bytes = reinterpret_cast<const char*>(pixels.data());
    return std::hash<std::string_view>()({bytes, pixels.size() * sizeof(std::uint32_t)});
}

/// Whether there is an image to show. Some the engine leaves to the rasterizer.
bool HasImage(const QXTexture* texture)
{
    return texture && (texture->HasSlotPixels(0) || texture->StorageMode() == QXBitmapStorageMode::Discard);
}

// Compares pixel by pixel and stops at the first difference. The vector must hold at least width
// times height values.
bool HasPixels(const QXTexture& texture, const std::vector<std::uint32_t>& pixels)
{
    const int width = texture.ImageWidth();
    // With a width of 4, index 6 is x 2 and y 1. An image without width never enters the loop, so
    // nothing is divided by zero.
    for (int i = 0; i < width * texture.ImageHeight(); i++) {
        if (texture.PixelAt(i % width, i / width, 0) != pixels[static_cast<std::size_t>(i)])
            return false;
    }
    return true;
}
} // namespace

// Answers null both for an empty slot and for a map of another class. The class check is what
// makes the cast valid.
const BitmapTexture* ImageMap(const Material& material, int index)
{
    const TextureMap* map = material.Map(index);
    return map && map->Class() == BitmapTextureClass ? static_cast<const BitmapTexture*>(map) : nullptr;
}

// A missing image is reported but the texture is still handed back, so the material keeps its
// reference to the file.
QXTexture* Max2Zko::FileTexture(const std::string& file, GeSourceKey key)
{
    QXTexture* texture = exportContext->GetOrCreateTexture(BMMGetFullFilename(file).c_str(), nullptr, key);
    // Where names are stored alone, the application may have the image.
    if (!file.empty() && !options.storeOnlyTextureFileName && !HasImage(texture))
        ReportPartNotConverted("image", file);
    return texture;
}

// The amount is set before the first return, so the caller has it even when the answer is null.
// Null comes back when the slot holds no image map.
QXTexture* Max2Zko::MapTexture(StandardMaterial& material, int index, float& amount)
{
    amount = material.MapAmount(index);
    const BitmapTexture* map = ImageMap(material, index);
    if (!map)
        return nullptr;
    const char* file = map->file.name.c_str();
    QXTexture* texture = FileTexture(map->file.name, GeKeyOf(map));
    // Without the host's bitmap there is no size to check, but the texture from FileTexture may
    // still be of use.
    if (!map->bitmap) {
        Report(ReportLevel::Steps, "\r\n%s : file not found...\r\n", file);
        return texture;
    }
    const int width = map->bitmap->Width();
    const int height = map->bitmap->Height();
    // This only warns: an image of 300 x 256 is reported and converted all the same.
    if (!QXIsPowerOfTwo(width) || !QXIsPowerOfTwo(height))
        Report(
            ReportLevel::Steps,
            "\r\nWarning %s :w:%d - h:%d\r\nThe width and height of the bitmap must be a power of 2 (2,4,8 "
            "... 256,512)\r\n",
            file, width, height);
    // The host reads more kinds of files than the engine.
    if (!HasImage(texture))
        ReportPartNotConverted("image", map->file.name);
    return texture;
}

// Puts the grays of the opacity map into the alpha of a copy of the texture. Without an image in
// the opacity slot the texture comes back as it is.
QXTexture* Max2Zko::MaskTexture(const StandardMaterial& material, QXTexture& texture)
{
    const BitmapTexture* map = ImageMap(material, StandardMap::Opacity);
    if (!map)
        return &texture;
    const bool isPlain = ShownSlot(material) == StandardMap::Opacity;
    // When the opacity slot is the one shown, there are no colours to fall back on and a failure
    // answers null. Otherwise a failure leaves the texture unmasked.
    QXTexture* const unmasked = isPlain ? nullptr : &texture;
    const char* name = map->file.name.c_str();
    if (!map->bitmap || !texture.HasSlotPixels(0)) {
        Report(ReportLevel::Steps, "\r\nOpacity map : %s not found...\r\n", name);
        // Masks aren't stored by their names.
        if (!map->bitmap && !map->file.name.empty())
            ReportPartNotConverted("image", map->file.name);
        return unmasked;
    }
    Report(ReportLevel::Verbose, "\r\nGenerating alpha from opacity map : %s\r\n", name);
    const float amount = material.MapAmount(StandardMap::Opacity);
    // The reference points into the table, so the result assigned at the end is what later
    // materials with the same mask and amount find. White or black in the key keeps plain masks
    // apart from masked colours.
    QXTexture*& masked =
        running.textureChanges[{&texture, map->file.name, amount, isPlain ? WhitePixel : BlackPixel, false}];
    if (masked != nullptr)
        return masked;
    const std::vector<std::uint8_t> alpha =
        AlphaFromMap(*map->bitmap, texture.ImageWidth(), texture.ImageHeight(), amount);
    // The entry in the table stays null here, so the next material with this mask tries again.
    if (alpha.empty()) {
        Report(ReportLevel::Steps,
               "\r\nOpacity map : %s cannot resize alpha map in order to put it in the alpha component of "
               "texture...\r\n",
               name);
        return unmasked;
    }

    std::vector<std::uint32_t> pixels = ReadPixels(texture);
    // Alpha was made for the texture's size, so both lists run in step. A pixel of 0xFF336699 with
    // an alpha of 0x80 becomes 0x80336699; a plain mask starts from WhitePixel instead.
    for (std::size_t i = 0; i < pixels.size(); i++)
        pixels[i] = (isPlain ? WhitePixel : pixels[i] & ~AlphaMask) | static_cast<std::uint32_t>(alpha[i])
                                                                          << 24;
    return masked = TextureWithPixels(texture, pixels);
}

// Blends the texture's colours towards the background: a strength of 1 keeps them, 0 leaves the
// background alone. Without keepsAlpha the alpha of the result is 0.
QXTexture* Max2Zko::DimTexture(QXTexture& texture, float strength, std::uint32_t background, bool keepsAlpha)
{
    // At full strength the colours stay the same, so work remains only where the alpha has to be
    // cleared.
    if ((strength >= 1.0f && keepsAlpha) || !texture.HasSlotPixels(0))
        return &texture;
    // Clamping comes before the lookup, so strengths of 1 and 1.5 share one entry, and no blended
    // channel can exceed 255.
    strength = std::clamp(strength, 0.0f, 1.0f);
    QXTexture*& changed = running.textureChanges[{&texture, {}, strength, background, keepsAlpha}];
    if (changed != nullptr)
        return changed;
    std::vector<std::uint32_t> pixels = ReadPixels(texture);
    for (std::uint32_t& pixel : pixels) {
        std::uint32_t dimmed = keepsAlpha ? pixel & AlphaMask : 0;
        // The half rounds to the nearest value: a shade of 203 over 100 at a strength of 0.25 is
        // 125.75 and becomes 126. Even 255.5 is cut to 255, so no channel spills into the next.
        for (const int shift : {0, 8, 16}) {
            const auto shade = static_cast<float>(pixel >> shift & 0xFF);
            const auto behind = static_cast<float>(background >> shift & 0xFF);
            dimmed |= static_cast<std::uint32_t>(shade * strength + behind * (1.0f - strength) + 0.5f)
                      << shift;
        }
        pixel = dimmed;
    }
    return changed = TextureWithPixels(texture, pixels);
}

// Finds or makes the copy of the texture that has these pixels. Different changes that lead to the
// same pixels share one copy, and a change without effect gives back the texture itself. The
// vector must have one value for each pixel of the texture.
QXTexture* Max2Zko::TextureWithPixels(QXTexture& texture, const std::vector<std::uint32_t>& pixels)
{
    // The image itself stays as it is for materials that show it without change.
    if (HasPixels(texture, pixels))
        return &texture;
    // Only textures that needed a copy are entered here, and these are the ones that
    // DropReplacedTextures considers for deletion.
    if (!running.changedTextures.Contains(&texture))
        running.changedTextures.Insert(&texture, {});
    auto& copies = *running.changedTextures.FindValue(&texture);
    const std::size_t hash = HashOf(pixels);
    // Several copies can stand under one hash, so each of them is compared in full.
    const auto [first, last] = copies.equal_range(hash);
    for (auto copy = first; copy != last; ++copy) {
        if (HasPixels(*copy->second, pixels))
            return copy->second;
    }
    QXPicture picture(texture.ImageWidth(), texture.ImageHeight(), JxPixelFormats::Argb8888);
    std::memcpy(picture.pixels.get(), pixels.data(), pixels.size() * sizeof(std::uint32_t));
    QXTexture* changed = exportContext->CopyTexture(texture);
    changed->SetSlotImage(0, std::move(picture));
    // No file has these pixels.
    if (options.storeOnlyTextureFileName)
        changed->SetSaveMode(QXBitmapSaveMode::RawData);
    copies.emplace(hash, changed);
    return changed;
}

// Deletes the originals that no material shows any more, now that copies stand in for them. Call
// it after the materials have their textures: one still waiting to be assigned would count as
// unused.
void Max2Zko::DropReplacedTextures()
{
    std::unordered_set<const QXTexture*> used;
    for (QXObject* object : engineContext->ListObjectsOfClass(QXClassIds::Material, true)) {
        // Empty slots put null into the set, which does no harm because the table has no null
        // keys.
        for (int i = 0; i < QXMaterial::TextureCount; i++)
            used.insert(static_cast<QXMaterial*>(object)->GetTexture(i));
    }
    JxArray<QXObject*> replaced;
    for (const auto& [texture, copies, next] : running.changedTextures) {
        if (!used.contains(texture))
            replaced.PushBack(texture);
    }
    exportContext->DeleteObjects(replaced);
    // Both tables point to textures that may just have been deleted, so they have to be emptied
    // together.
    running.changedTextures.Clear();
    running.textureChanges.clear();
}
