/*
 * Carries the shared steps of loading and saving for the readers derived from it. A save lays the
 * caller's settings over the defaults, lets the derived Encode fill an OutputBlock and hands that
 * block out. A load makes room with MakePicture and ends in FinishLoad, and its result stays in
 * the inherited settings record.
 */
#include "readers/BuiltInBitmapReader.h"

#include "readers/ReaderSupport.h"

// The entry is kept by reference and the texts as a span, so both must outlive the reader; the
// defaults are copied.
BuiltInBitmapReader::BuiltInBitmapReader(const QXPluginEntry& entry, const QXBitmapSettings& defaults,
                                         std::span<const char* const> optionTexts)
    : QXBitmapReader(defaults), entry(entry), defaults(defaults), optionTexts(optionTexts)
{}

const char* BuiltInBitmapReader::DescribeOption(int index) const
{
    const bool isKnown = index >= 0 && static_cast<std::size_t>(index) < optionTexts.size();
    return isKnown ? optionTexts[index] : "";
}

QXBitmapSettings BuiltInBitmapReader::SettingsForSave(const QXBitmapSettings& given) const
{
    QXBitmapSettings merged = defaults;
    merged.CopyFrom(given);
    return merged;
}

bool BuiltInBitmapReader::MakeFile(const QXBitmapSettings* given, OutputBlock& file) const
{
    return given != nullptr && Encode(SettingsForSave(*given), file);
}

int BuiltInBitmapReader::SaveToMemory(std::uint8_t** block, const QXBitmapSettings* settings)
{
    if (block == nullptr)
        return 0;
    *block = nullptr;
    // From here on a failure answers 0 with a null block, so the caller has nothing to free.
    OutputBlock file;
    return MakeFile(settings, file) ? file.Take(block) : 0;
}

bool BuiltInBitmapReader::MakePicture(std::int64_t width, std::int64_t height, const JxImageDesc& layout)
{
    // The new pixels are allocated before the old picture goes, which leaves the record untouched
    // on failure. PackedSize limits the width, the height and the total to 31 bits, so the casts
    // below lose nothing.
    const std::int64_t size = PackedSize(width, height, layout.bitsPerPixel);
    JxAlignedPtr<std::uint8_t> pixels = size > 0 ? AllocatePixels(size) : nullptr;
    if (pixels == nullptr)
        return false;
    ReleasePicture();
    settings.desc = layout;
    settings.desc.width = static_cast<std::int32_t>(width);
    settings.desc.height = static_cast<std::int32_t>(height);
    // Divides evenly, as the size is a whole number of lines: 10 x 3 pixels of 24 bits take 90
    // bytes, 30 for each line.
    settings.desc.bytesPerLine = static_cast<std::int32_t>(size / height);
    settings.data = pixels.release();
    return true;
}

bool BuiltInBitmapReader::MakePicture(std::int64_t width, std::int64_t height, JxPixelFormat format)
{
    JxImageDesc layout;
    JxImageDescForPixelFormat(format, layout);
    return MakePicture(width, height, layout);
}

int BuiltInBitmapReader::FinishLoad(int result, QXBitmapSettings** loaded)
{
    // A decoder can fail after MakePicture, so half-filled pixels are dropped here. The record
    // handed out belongs to the reader and changes with its next load.
    if (result != 0)
        ReleasePicture();
    *loaded = &settings;
    return result;
}

QXPluginEntry MakeReaderEntry(const QXGuid& guid, const char* extension, const char* description,
                              const char* summary, QXPluginCategoryIndex category)
{
    return QXPluginEntry(guid, QXFileExtension(extension), description, "Quillmar", summary, 1, nullptr,
                         nullptr, category);
}

QXBitmapSettings MakeReaderSettings(const QXPluginEntry& entry, const char* extension, int size)
{
    QXBitmapSettings settings;
    settings.size = size;
    settings.reader = entry.guid;
    settings.extension = QXFileExtension(extension);
    return settings;
}
