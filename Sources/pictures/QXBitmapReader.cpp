/*
 * Keeps the one settings record that a reader loads into, along with the pixels it owns. The
 * destructor frees through ReleasePicture whatever settings.data still holds, so that pointer has
 * to be either null or the reader's own at all times.
 */
#include "Sources/pictures/QXBitmapReader.h"

#include "mathlib/memory/JxAlignedAlloc.h"

QXBitmapReader::QXBitmapReader(const QXBitmapSettings& defaults) : settings(defaults)
{
    // The defaults may point at a picture of someone else, which the destructor would otherwise
    // free.
    settings.ClearPointers();
}

QXBitmapReader::~QXBitmapReader()
{
    ReleasePicture();
}

int QXBitmapReader::GetCapabilities() const
{
    return QXReaderCapabilities::LoadsFiles | QXReaderCapabilities::SavesFiles |
           QXReaderCapabilities::LoadsMemory | QXReaderCapabilities::SavesMemory;
}

bool QXBitmapReader::SavesAlpha(const QXBitmapSettings*) const
{
    return false;
}

void QXBitmapReader::GetDefaultSettings(QXBitmapSettings** out)
{
    *out = &settings;
}

void QXBitmapReader::SetDefaultSettings(const QXBitmapSettings* given)
{
    if (given == nullptr)
        return;
    // The caller's picture stays the caller's, and this reader's goes on being its own.
    std::uint8_t* const data = settings.data;
    std::uint8_t* const image = settings.desc.image;
    std::uint8_t* const palette = settings.desc.palette;
    settings.CopyFrom(*given);
    settings.data = data;
    settings.desc.image = image;
    settings.desc.palette = palette;
}

void QXBitmapReader::FreeMemory(void* block)
{
    JxAlignedFree(block);
}

int QXBitmapReader::LoadFromStream(JxStream*, QXBitmapSettings**)
{
    return 7;
}

void QXBitmapReader::ReleasePicture()
{
    JxAlignedFree(settings.data);
    // Null marks that no picture is held, so the same block isn't freed twice.
    settings.data = nullptr;
}
