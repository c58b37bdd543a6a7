/*
 * Reads the brightness of bitmaps, resizes them, creates them and finds the files of maps. A
 * bitmap keeps its pixels in one vector, row after row, each packed into 32 bits. The row and
 * resize methods go through Pixel and SetPixel, which don't check the coordinates.
 * BMMGetFullFilename searches the folders that were set on the manager behind TheManager.
 */
#include "platform/host/HostBitmaps.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <filesystem>

std::string BitmapInfo::NamePart() const
{
    std::size_t separator = name.find_last_of("/\\");
    return separator == std::string::npos ? name : name.substr(separator + 1);
}

// A negative size becomes 0, so it can't turn into a huge count when it is cast to size_t.
Bitmap::Bitmap(int width, int height)
    : width(std::max(width, 0)), height(std::max(height, 0)),
      pixels(static_cast<std::size_t>(this->width) * static_cast<std::size_t>(this->height))
{}

std::vector<std::uint16_t> Bitmap::GrayRow(int y) const
{
    std::vector<std::uint16_t> row;
    if (y < 0 || y >= height)
        return row;
    for (int x = 0; x < width; x++) {
        std::uint32_t pixel = Pixel(x, y);
        // The weights add up to 256, so that grey stays what it is.
        std::uint32_t brightness =
            (77 * (pixel >> 16 & 0xFF) + 150 * (pixel >> 8 & 0xFF) + 29 * (pixel & 0xFF)) >> 8;
        // Times 257 spreads 8 bits over 16: 255 becomes 65535 and 0 stays 0.
        row.push_back(static_cast<std::uint16_t>(brightness * 257));
    }
    return row;
}

bool Bitmap::CopyResized(const Bitmap& from)
{
    if (pixels.empty() || from.pixels.empty())
        return false;
    double stepX = static_cast<double>(from.width) / width;
    double stepY = static_cast<double>(from.height) / height;
    for (int y = 0; y < height; y++)
        for (int x = 0; x < width; x++) {
            std::array<double, 4> sums{};
            double top = y * stepY;
            double left = x * stepX;
            for (int fromY = static_cast<int>(top); fromY < top + stepY && fromY < from.height; fromY++)
                for (int fromX = static_cast<int>(left); fromX < left + stepX && fromX < from.width;
                     fromX++) {
                    // The area of the source pixel that falls into this target pixel. From 3
                    // columns to 2 stepX is 1.5, so the first target column takes column 0 whole
                    // and half of column 1.
                    double covered = (std::min(top + stepY, fromY + 1.0) - std::max(top, double(fromY))) *
                                     (std::min(left + stepX, fromX + 1.0) - std::max(left, double(fromX)));
                    std::uint32_t pixel = from.Pixel(fromX, fromY);
                    for (std::size_t part = 0; part < 4; part++)
                        sums[part] += covered * (pixel >> 8 * part & 0xFF);
                }
            std::uint32_t mean = 0;
            for (std::size_t part = 0; part < 4; part++)
                mean |= static_cast<std::uint32_t>(std::lround(sums[part] / (stepX * stepY))) << 8 * part;
            SetPixel(x, y, mean);
        }
    return true;
}

std::unique_ptr<Bitmap> BitmapManager::Create(int width, int height, int type) const
{
    if (width <= 0 || height <= 0 || type != Bitmap::TrueColor32)
        return nullptr;
    return std::make_unique<Bitmap>(width, height);
}

static BitmapManager bitmapManager;
BitmapManager* const TheManager = &bitmapManager;

std::string BMMGetFullFilename(const std::string& name)
{
    std::error_code ignored;
    // With the error code, a path that can't be checked counts as not found instead of throwing.
    if (name.empty() || std::filesystem::exists(name, ignored))
        return name;
    std::string part = BitmapInfo{name}.NamePart();
    for (int i = 0; i < TheManager->MapFolderCount(); i++) {
        std::filesystem::path found = std::filesystem::path(TheManager->MapFolder(i)) / part;
        if (std::filesystem::exists(found, ignored))
            return found.string();
    }
    return name;
}
