#pragma once

#include "Sources/pictures/QXBitmapReader.h"

#include <memory>
#include <string>
#include <vector>

using ReaderPtr = QXReaderPtr<QXBitmapReader>;

/// The built-in reader of an extension.
ReaderPtr MakeReader(const std::string& extension);

/// A pixel as a number of as many bits as the picture has for each; an index where there is a palette.
std::uint32_t PixelAt(const QXBitmapSettings& picture, int x, int y);

/// The picture as letters, line by line: red, green, blue, cyan, magenta, yellow, white and black (K). Other
/// colours become "?", half transparent ones small letters, and transparent pixels ".".
std::string Letters(const QXBitmapSettings& picture);

/// A 32-bit ARGB picture to be saved.
struct TestPicture
{
    TestPicture(int width, int height);
    /// From letters, as above.
    explicit TestPicture(const std::string& letters);

    std::uint32_t& operator()(int x, int y) { return pixels[y * settings.desc.width + x]; }

    std::vector<std::uint32_t> pixels;
    QXBitmapSettings settings;
};

/// Saves with the settings' options into memory. Empty for a failure.
std::string Save(QXBitmapReader& reader, const QXBitmapSettings& settings);

/// Loads from memory; null for a failure. The picture stays the reader's.
QXBitmapSettings* Load(QXBitmapReader& reader, const std::string& file);
