/*
 * Loads from disk and from memory take the same path: drop the old picture, gather the bytes in
 * FileBytes, let the derived Decode fill the record and pass its answer through FinishLoad. A save
 * encodes in memory first and touches the disk only when that worked.
 */
#include "readers/ImageFileReader.h"

#include "readers/ReaderSupport.h"

int ImageFileReader::LoadFromFile(const char* fileName, QXBitmapSettings** loaded)
{
    if (fileName == nullptr || loaded == nullptr)
        return ImageFileResults::NoArgument;
    ReleasePicture();
    FileBytes file(fileName);
    return FinishLoad(file.IsEmpty() ? +ImageFileResults::UnreadableFile : Decode(file), loaded);
}

int ImageFileReader::LoadFromMemory(const void* bytes, int size, QXBitmapSettings** loaded)
{
    if (bytes == nullptr || loaded == nullptr)
        return ImageFileResults::NoArgument;
    ReleasePicture();
    FileBytes file(bytes, size);
    return FinishLoad(file.IsEmpty() ? +ImageFileResults::UnreadableFile : Decode(file), loaded);
}

int ImageFileReader::SaveToFile(const char* fileName, const QXBitmapSettings* settings)
{
    OutputBlock file;
    if (fileName == nullptr || !MakeFile(settings, file))
        return 0;
    return file.SaveAs(fileName) ? static_cast<int>(file.Size()) : +ImageFileResults::UnwritableFile;
}

void ExpandIndexes(const std::uint8_t* indexes, std::int64_t count, const std::uint32_t (&colors)[256],
                   std::uint8_t* pixels)
{
    // The table has an entry for every value of a byte, so no index can fall outside it. memcpy
    // spares the pixels any need for alignment.
    for (std::int64_t i = 0; i < count; ++i)
        std::memcpy(pixels + i * 4, &colors[indexes[i]], 4);
}
