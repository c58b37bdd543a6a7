#include "readers/BuiltInBitmapReader.h"

#include "Sources/QXPluginEntry.h"
#include "readers/ReaderSupport.h"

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

bool BuiltInBitmapReader::MakePicture(std::int64_t width, std::int64_t height, JxPixelFormat format)
{
    JxImageDesc desc;
    JxImageDescForPixelFormat(format, desc);
    const std::int64_t size = PackedSize(width, height, desc.bitsPerPixel);
    JxAlignedPtr<std::uint8_t> pixels = size > 0 ? AllocatePixels(size) : nullptr;
    if (pixels == nullptr)
        return false;
    desc.width = static_cast<std::int32_t>(width);
    desc.height = static_cast<std::int32_t>(height);
    desc.bytesPerLine = static_cast<std::int32_t>(size / height);
    ReleasePicture();
    settings.desc = desc;
    settings.data = pixels.release();
    return true;
}

int BuiltInBitmapReader::FinishLoad(int result, QXBitmapSettings** loaded)
{
    if (result != 0)
        ReleasePicture();
    *loaded = &settings;
    return result;
}

QXBitmapSettings MakeReaderSettings(const QXPluginEntry& entry, const char* extension, int size)
{
    QXBitmapSettings settings;
    settings.size = size;
    settings.reader = entry.guid;
    settings.extension = QXFileExtension(extension);
    return settings;
}
