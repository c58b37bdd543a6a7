#pragma once

#include "Sources/plugins/QXPluginEntry.h"
#include "mathlib/containers/QXGuid.h"
#include "mathlib/pictures/JxImageDesc.h"

#include <cstdint>
#include <memory>

/// How pictures are saved.
enum class QXBitmapSaveMode : std::int32_t
{
    RawData = 0,
    ReferenceFiles = 1, ///< only the names of the original files are saved
    Encoded = 2,        ///< as image files of the save format
    UseGlobal = 3,      ///< as the context's "File Options/Textures,Sprites" says
    IncludeFiles = 4,   ///< the original files go into the scene file
};

/// What travels with a picture into and out of a bitmap reader: the picture's description and pixels, the
/// reader and its options. All readers use this one record; its size word tells whose options it holds.
struct QXBitmapSettings
{
    static constexpr int BaseSize = 140; ///< size word of a record without options
    static constexpr int MaxSize = 255;
    static constexpr int MaxOptions = (MaxSize - BaseSize) / 4;

    /// Options are 32-bit words, numbered as the reader describes them.
    std::int32_t GetOption(int index) const;
    void SetOption(int index, std::int32_t value);
    float GetFloatOption(int index) const;
    void SetFloatOption(int index, float value);

    /// Copies the other record over this one; its options only when both have the same size. The size stays.
    void CopyFrom(const QXBitmapSettings& other);

    /// Forgets where picture and palette lie.
    void ClearPointers();

    std::int32_t size = BaseSize; ///< of the stored form, in bytes
    QXGuid reader{};              ///< that made the picture or is to save it
    QXShortExtension shortExtension;
    JxImageDesc desc;             ///< its image pointer is not used: the pixels are in data
    std::uint8_t* data = nullptr; ///< pixels from JxAlignedAlloc; who takes them sets this to null
    QXFileExtension extension;
    std::uint8_t options[MaxSize - BaseSize] = {};
};

/// A settings record in the form in which files hold it.
struct QXStoredBitmapSettings
{
    std::int32_t size = 0;
    std::uint8_t bytes[QXBitmapSettings::MaxSize] = {};
};

/// The stored form has no pointers.
QXStoredBitmapSettings QXPackBitmapSettings(const QXBitmapSettings& settings);

/// The record of a stored block of any age, also of those from before there were long extensions; null for a
/// block that can't be one.
std::unique_ptr<QXBitmapSettings> QXConvertSavedBitmapSettings(const void* block, int size);

/// A copy without pointers to picture and palette; null for null and for a size word outside 1 to 255.
std::unique_ptr<QXBitmapSettings> QXCopyBitmapSettings(const QXBitmapSettings* settings);
