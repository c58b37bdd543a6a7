#pragma once

#include "platform/host/HostApi.h"

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

/// The file that a map or a parameter names.
struct HOST_API BitmapInfo
{
    std::string name;

    /// The name without its folders.
    std::string NamePart() const;
};

/// An image in memory, top row first.
class HOST_API Bitmap
{
public:
    /// 32 bits a pixel: 8 each for alpha, red, green and blue, from the top.
    static constexpr int TrueColor32 = 4;

    Bitmap(int width, int height);

    int Width() const { return width; }
    int Height() const { return height; }

    std::uint32_t Pixel(int x, int y) const { return pixels[Index(x, y)]; }
    void SetPixel(int x, int y, std::uint32_t argb) { pixels[Index(x, y)] = argb; }

    /// The row's brightness in 16 bits; no values for a row that isn't there.
    std::vector<std::uint16_t> GrayRow(int y) const;
    /// Takes the other image resized to this one's size, each pixel the mean of what it covers. False when
    /// one of the two has no pixels.
    bool CopyResized(const Bitmap& from);

private:
    std::size_t Index(int x, int y) const
    {
        return static_cast<std::size_t>(y) * static_cast<std::size_t>(width) + static_cast<std::size_t>(x);
    }

    int width;
    int height;
    std::vector<std::uint32_t> pixels;
};

/// The host's folders for maps, and new bitmaps.
class HOST_API BitmapManager
{
public:
    int MapFolderCount() const { return static_cast<int>(folders.size()); }
    const std::string& MapFolder(int i) const { return folders[static_cast<std::size_t>(i)]; }
    void SetMapFolders(std::vector<std::string> newFolders) { folders = std::move(newFolders); }

    /// Null when the size isn't positive or the type isn't Bitmap::TrueColor32.
    std::unique_ptr<Bitmap> Create(int width, int height, int type) const;

private:
    std::vector<std::string> folders;
};

HOST_API extern BitmapManager* const TheManager;

/// The path of a map's file: the name as given when there is such a file, else the first of that name in the
/// map folders, else the name as given.
HOST_API std::string BMMGetFullFilename(const std::string& name);
