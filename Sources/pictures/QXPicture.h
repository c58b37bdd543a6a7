#pragma once

#include "mathlib/memory/JxAlignedAlloc.h"
#include "mathlib/pictures/JxImageDesc.h"

#include <cstdint>

class QXBitmapReader;
struct QXBitmapSettings;

/// The last changes of pictures of which others keep copies. No two changes have the same number.
struct QXPictureChanges
{
    std::uint64_t content = 0; ///< of anything that is seen: a copy is out of date
    std::uint64_t format = 0;  ///< of size or pixel format: a copy has to be made anew
};

/// A picture that owns its pixels, which lie line by line without gaps.
struct QXPicture
{
    QXPicture() = default;
    /// Room for a picture; the pixels aren't set. Empty when there can't be one of that size or format.
    QXPicture(int width, int height, JxPixelFormat format);
    /// Takes over pixels from JxAlignedAlloc.
    QXPicture(const JxImageDesc& desc, std::uint8_t* pixels);

    bool IsEmpty() const { return pixels == nullptr; }
    JxPixelFormat Format() const { return JxPixelFormatOfImage(desc); }
    /// In bytes.
    std::int64_t Size() const;

    JxImageDesc desc; ///< its image pointer is that of the pixels
    JxAlignedPtr<std::uint8_t> pixels;
};

/// Bytes of a picture without gaps between its lines; 0 for formats that a picture can't have on its own,
/// such as those with a palette, and for sizes above 2 GB.
std::int64_t QXPictureSize(int width, int height, JxPixelFormat format);

/// Empty for an empty picture.
QXPicture QXCopyPicture(const QXPicture& source);

/// Whether both have the same size, format and pixels. An empty picture is like no other.
bool QXIsSamePicture(const QXPicture& a, const QXPicture& b);

/// The picture in another format; empty when there is no way from one to the other. Where the source has no
/// alpha it is opaque.
QXPicture QXConvertPicture(const JxImageDesc& source, JxPixelFormat format);

/// Whether a picture of the source's format loses nothing in the other one.
bool QXHoldsAllOf(JxPixelFormat format, JxPixelFormat source);

/// The picture that a reader has loaded, in the given format. Takes the pixels out of the reader's record
/// when they can stay as they are.
QXPicture QXTakePicture(QXBitmapSettings& loaded, JxPixelFormat format);

/// Has a reader that can choose load pictures in that format. An unknown format changes nothing.
void QXAskForPixelFormat(QXBitmapReader& reader, JxPixelFormat format);
