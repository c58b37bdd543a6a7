#pragma once

#include <cstdint>

/// Number of a pixel layout; it is stored in files and settings as it stands (names in JxPixelFormats).
using JxPixelFormat = std::uint32_t;

/// The pixel layouts that the system knows. Channels are named from the highest bits of a pixel downward.
struct JxPixelFormats
{
    enum : JxPixelFormat
    {
        Unknown = 0,

        // Plain layouts: their masks say it all.
        Argb8888 = 1,
        Rgb888In32 = 2,
        Rgb888 = 3,
        Rgb565 = 4,
        Rgb555 = 5,
        Argb1555 = 6,
        Argb4444 = 7,
        Rgb332 = 8,
        Argb2222 = 9,
        Abgr8888 = 10,
        Rgba8888 = 11,
        Bgra8888 = 12,
        Bgr888In32 = 13,
        Bgr888 = 14,
        Bgr565 = 15,
        Bgr555 = 16,
        Abgr1555 = 17,
        Abgr4444 = 18,
        LastPlain = Abgr4444,

        // Layouts that are named by the format word of a description.
        Dxt1 = 19,
        Dxt2 = 20,
        Dxt3 = 21,
        Dxt4 = 22,
        Dxt5 = 23,
        BumpV8U8 = 24,
        BumpV16U16 = 25,
        BumpL6V5U5 = 26,
        BumpL8V8U8 = 27,
        FloatR16 = 28,
        FloatRg16 = 29,
        FloatRgba16 = 30,
        FloatR32 = 31,
        FloatRg32 = 32,
        FloatRgba32 = 33,
        Palette8Abgr = 34,
        Palette8Argb = 35,
        Palette4Abgr = 36,
        Palette4Argb = 37,
        ShadowD24S8 = 38,
        ShadowD16 = 39,

        Count = 40,
        LastFormatWord = 43, ///< 40 to 43 are legal format words of which nothing more is known
    };
};

/// What is known of one pixel layout.
struct JxPixelFormatRecord
{
    std::uint16_t bitsPerPixel;
    std::uint32_t redMask;
    std::uint32_t greenMask;
    std::uint32_t blueMask;
    std::uint32_t alphaMask;
    const char* text;
};

/// A picture in memory, as readers, textures, the render engine and the pixel converter hand it on.
/// Owns neither its pixels nor its palette.
struct JxImageDesc
{
    /// Whether size, depth, masks or palette form differ; the format word and the pointers don't count.
    bool operator!=(const JxImageDesc& other) const;

    std::uint32_t size = 52;  ///< of the description as files and other programs know it
    JxPixelFormat format = 0; ///< from 19 on, for layouts that masks can't describe; else 0
    std::int32_t width = 0;
    std::int32_t height = 0;
    std::int32_t bytesPerLine = 0; ///< distance between the starts of two lines
    std::uint32_t bitsPerPixel = 0;
    std::uint32_t redMask = 0; ///< of a pixel, or of a palette entry where there is a palette
    std::uint32_t greenMask = 0;
    std::uint32_t blueMask = 0;
    std::uint32_t alphaMask = 0;            ///< 0 without alpha
    std::uint16_t bytesPerPaletteEntry = 0; ///< 3 or 4; 0 without a palette
    std::uint16_t paletteEntryCount = 0;
    std::uint8_t* palette = nullptr;
    std::uint8_t* image = nullptr; ///< first line first
};

/// The record of a format; that of Unknown for a number without one.
const JxPixelFormatRecord& JxGetPixelFormatRecord(JxPixelFormat format);

/// The format that a description's depth, masks and format word stand for; Unknown when there is none.
JxPixelFormat JxPixelFormatOfImage(const JxImageDesc& image);

/// Sets depth, masks and format word. An unknown format changes nothing.
void JxImageDescForPixelFormat(JxPixelFormat format, JxImageDesc& image);

/// Sets the usual masks of 15, 16, 24 and 32 bits per pixel; other depths keep theirs.
void JxDefaultMasksForDepth(JxImageDesc& image);
