// Opacity maps become the alpha of the images that they mask.

#include "maxplugin/Max2Zko.h"

#include "Sources/QXEngineContext.h"
#include "Sources/objects/QXClassRegistry.h"
#include "geometry/material/QXMaterial.h"
#include "geometry/material/QXTexture.h"
#include "mathlib/pictures/JxPixelConverter.h"
#include "platform/host/HostMaterials.h"

#include <algorithm>
#include <unordered_set>
#include <vector>

namespace {
/// The alpha of each pixel of an image of that size; none when the map can't be resized.
std::vector<std::uint8_t> AlphaFromMap(const Bitmap& map, int width, int height, float amount)
{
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
        // Rows go in from y = 0, each 16-bit gray cut to its high byte. With an amount of 0.75,
        // added is 63: a gray of 0x8000 gives 128 + 63 = 191, and 0xFFFF gives 318, which the
        // clamp brings down to 255.
        for (const std::uint16_t gray : fitting.GrayRow(y))
            alpha.push_back(static_cast<std::uint8_t>(std::clamp((gray >> 8) + added, 0, 255)));
    }
    return alpha;
}

// The iterator isn't checked against its end, so alpha has to hold a value for each pixel of the
// texture, row by row.
bool HasAlpha(const QXTexture& texture, const std::vector<std::uint8_t>& alpha)
{
    auto expected = alpha.begin();
    for (int y = 0; y < texture.ImageHeight(); y++) {
        for (int x = 0; x < texture.ImageWidth(); x++) {
            if (texture.PixelAt(x, y, 0) >> 24 != *expected++)
                return false;
        }
    }
    return true;
}

// Slot 0 is converted to Argb8888 first, so that each pixel has an alpha byte to write, whatever
// format the texture had.
void SetAlpha(QXTexture& texture, const std::vector<std::uint8_t>& alpha)
{
    JxImageDesc image;
    texture.DescribeSlotImage(image);
    image.image = texture.SlotPixels(0);
    QXPicture picture = QXConvertPicture(image, JxPixelFormats::Argb8888);
    JxCopyAlphaIntoImage(picture.desc, alpha.data());
    texture.SetSlotImage(0, std::move(picture));
}
} // namespace

// Answers the given texture when there is no usable map or its alpha already fits, otherwise a
// copy with the map's alpha. Materials that need the same image with the same alpha share one
// copy.
QXTexture* Max2Zko::MaskTexture(const StandardMaterial& material, QXTexture& texture)
{
    const BitmapTexture* map = ImageMap(material, StandardMap::Opacity);
    if (!map)
        return &texture;
    const char* name = map->file.name.c_str();
    if (!map->bitmap || !texture.HasSlotPixels(0)) {
        Report(ReportLevel::Steps, "\r\nOpacity map : %s not found...\r\n", name);
        return &texture;
    }
    Report(ReportLevel::Verbose, "\r\nGenerating alpha from opacity map : %s\r\n", name);
    const std::vector<std::uint8_t> alpha = AlphaFromMap(
        *map->bitmap, texture.ImageWidth(), texture.ImageHeight(), material.MapAmount(StandardMap::Opacity));
    if (alpha.empty()) {
        Report(ReportLevel::Steps,
               "\r\nOpacity map : %s cannot resize alpha map in order to put it in the alpha component of "
               "texture...\r\n",
               name);
        return &texture;
    }

    // The image itself stays as it is for materials that show it without this map.
    if (HasAlpha(texture, alpha))
        return &texture;
    // The key is kept besides the copies because DropUnmaskedTextures finds the originals by it.
    if (!maskedTextures.Contains(&texture))
        maskedTextures.Insert(&texture, {});
    JxArray<QXTexture*>& copies = *maskedTextures.FindValue(&texture);
    for (QXTexture* copy : copies) {
        if (HasAlpha(*copy, alpha))
            return copy;
    }
    QXTexture* masked = exportContext->CopyTexture(texture);
    SetAlpha(*masked, alpha);
    // No file has this alpha.
    if (options.storeOnlyTextureFileName)
        masked->SetSaveMode(QXBitmapSaveMode::RawData);
    copies.PushBack(masked);
    return masked;
}

// Has to run after the materials have got their textures: a masked original that is assigned later
// counts as unused here and is deleted.
void Max2Zko::DropUnmaskedTextures()
{
    // Empty slots may put null in here, which does no harm: the keys looked up below are addresses
    // of existing textures.
    std::unordered_set<const QXTexture*> used;
    for (QXObject* object : engineContext->ListObjectsOfClass(QXClassIds::Material, true)) {
        for (int i = 0; i < QXMaterial::TextureCount; i++)
            used.insert(static_cast<QXMaterial*>(object)->GetTexture(i));
    }
    for (const auto& [texture, copies, next] : maskedTextures) {
        if (!used.contains(texture))
            exportContext->DeleteObject(texture);
    }
    // Keys may now point to deleted textures, so MaskTexture must not find them again.
    maskedTextures.Clear();
}
