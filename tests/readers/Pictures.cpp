/*
 * Lets the reader tests write pictures as letters and compare them as letters. TestPicture turns
 * text into 32-bit pixels, Save and Load pass them through a reader in memory, and Letters goes
 * back to text with PixelAt for the raw value and LetterOf for the colour. Both directions use the
 * list KBGCRMYW, in which the position of a letter has red as bit 4, green as 2 and blue as 1, so
 * the lists must stay the same.
 */
#include "tests/readers/Pictures.h"

#include "readers/dds/DDSReader.h"
#include "readers/image/ImageReaderPlugin.h"
#include "readers/jpg/JpgReader.h"
#include "readers/png/PngReader.h"
#include "readers/tiff/TiffReader.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <stdexcept>

ReaderPtr MakeReader(const std::string& extension)
{
    const auto make = [&]() -> QXDataReader* {
        if (extension == "bmp")
            return QXGetImageReader(ImageReaderIndex::Bmp);
        if (extension == "tga")
            return QXGetImageReader(ImageReaderIndex::Tga);
        if (extension == "pcx")
            return QXGetImageReader(ImageReaderIndex::Pcx);
        if (extension == "dds")
            return QXGetDdsReader(0);
        if (extension == "tif")
            return QXGetTiffReader(0);
        if (extension == "jpg")
            return QXGetJpgReader(0);
        if (extension == "png")
            return QXGetPngReader(0);
        throw std::logic_error("no reader for " + extension);
    };
    // The cast is valid only because each branch above gives a bitmap reader; a movie reader must
    // not be added there.
    return ReaderPtr(static_cast<QXBitmapReader*>(make()));
}

std::uint32_t PixelAt(const QXBitmapSettings& picture, int x, int y)
{
    const JxImageDesc& desc = picture.desc;
    // Multiplied in 64 bits, so that a large picture does not overflow an int.
    const std::uint8_t* const line = picture.data + std::int64_t{y} * desc.bytesPerLine;
    const int bits = static_cast<int>(desc.bitsPerPixel);
    // Small pixels are packed from the high bits down: with 4 bits and x = 1 the shift is 8 - 4 -
    // 4 = 0, which takes the lower half of the first byte.
    if (bits < 8)
        return line[x * bits / 8] >> (8 - bits - x * bits % 8) & ((1 << bits) - 1);
    std::uint32_t pixel = 0;
    const int bytes = (bits + 7) / 8;
    // Copies just the bytes of this pixel, so the last one of a 24-bit picture is not read beyond
    // its end; the rest of the number stays 0.
    std::memcpy(&pixel, line + x * bytes, bytes);
    return pixel;
}

static char LetterOf(const JxImageDesc& desc, std::uint32_t pixel)
{
    if (desc.alphaMask != 0 && (pixel & desc.alphaMask) == 0)
        return '.';
    int bits = 0;
    for (const std::uint32_t mask : {desc.redMask, desc.greenMask, desc.blueMask}) {
        // The share of the channel's greatest value, which makes masks of different widths
        // comparable.
        const double part = static_cast<double>(pixel & mask) / mask;
        if (part > 0.0 && part < 0.96) // 5 bits in 8 reach 248 of 255
            return '?';
        // Red goes in first and ends as the highest bit: yellow is 1, 1, 0, or 6, the place of Y.
        bits = bits << 1 | (part > 0.0);
    }
    // Without an alpha mask both sides are 0, so the pixel counts as opaque.
    const bool isOpaque = (pixel & desc.alphaMask) == desc.alphaMask;
    return (isOpaque ? "KBGCRMYW" : "kbgcrmyw")[bits];
}

std::string Letters(const QXBitmapSettings& picture)
{
    const JxImageDesc& desc = picture.desc;
    std::string letters;
    for (int y = 0; y < desc.height; ++y, letters += '\n')
        for (int x = 0; x < desc.width; ++x) {
            std::uint32_t pixel = PixelAt(picture, x, y);
            if (desc.palette != nullptr) {
                const std::uint8_t* const color = desc.palette + pixel * desc.bytesPerPaletteEntry;
                // Puts the entry's bytes where a 32-bit pixel would have them, so that the masks
                // fit; its alpha is left out.
                pixel = color[0] | color[1] << 8 | color[2] << 16;
            }
            letters += LetterOf(desc, pixel);
        }
    return letters;
}

TestPicture::TestPicture(int width, int height) : pixels(width * height)
{
    JxImageDescForPixelFormat(JxPixelFormats::Argb8888, settings.desc);
    settings.desc.width = width;
    settings.desc.height = height;
    settings.desc.bytesPerLine = width * 4;
    // The settings point into the vector, which therefore must not be resized afterwards.
    settings.data = reinterpret_cast<std::uint8_t*>(pixels.data());
}

// The first line break gives the width and their number the height, so lines must be equally long
// and the last one needs its break too: "RG\nBW\n" is 2 x 2.
TestPicture::TestPicture(const std::string& letters)
    : TestPicture(static_cast<int>(letters.find('\n')),
                  static_cast<int>(std::count(letters.begin(), letters.end(), '\n')))
{
    auto pixel = pixels.begin();
    for (const char letter : letters) {
        if (letter == '\n')
            continue;
        // A letter that is not in the list sets all bits and becomes white.
        const std::uint32_t bits = std::string("KBGCRMYW").find(letter);
        *pixel++ = 0xff000000 | (bits & 4 ? 0xff0000 : 0) | (bits & 2 ? 0xff00 : 0) | (bits & 1 ? 0xff : 0);
    }
}

std::string Save(QXBitmapReader& reader, const QXBitmapSettings& settings)
{
    std::uint8_t* block = nullptr;
    const int size = reader.SaveToMemory(&block, &settings);
    EXPECT_EQ(size != 0, block != nullptr);
    // The bytes are copied before the block goes back to the reader that allocated it.
    std::string file(reinterpret_cast<char*>(block), size);
    reader.FreeMemory(block);
    return file;
}

QXBitmapSettings* Load(QXBitmapReader& reader, const std::string& file)
{
    QXBitmapSettings* loaded = nullptr;
    const int result = reader.LoadFromMemory(file.data(), static_cast<int>(file.size()), &loaded);
    if (result == 0)
        return loaded;
    // After a failure settings may remain, but without pixels; each test that loads a bad file
    // checks this on the way.
    EXPECT_TRUE(loaded == nullptr || loaded->data == nullptr) << "a failed load left a picture";
    return nullptr;
}
