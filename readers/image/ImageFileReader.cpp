/*
 * Carries out loading and saving for the formats whose classes supply Decode() and Encode(). A
 * load drops the old picture, reads the bytes, lets Decode() fill the record and hands its result
 * to FinishLoad(). A save encodes into a block that is then written to a file or given to the
 * caller.
 */
#include "readers/image/ImageFileReader.h"

#include "readers/ReaderSupport.h"

int ImageFileReader::LoadFromFile(const char* fileName, QXBitmapSettings** loaded)
{
    if (fileName == nullptr || loaded == nullptr)
        return ImageFileResults::NoArgument;
    // Comes after the argument check, so a call without arguments leaves the earlier picture in
    // place.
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
    if (fileName == nullptr || settings == nullptr || !Encode(SettingsForSave(*settings), file))
        return 0;
    return file.SaveAs(fileName) ? static_cast<int>(file.Size()) : +ImageFileResults::UnwritableFile;
}

int ImageFileReader::SaveToMemory(std::uint8_t** block, const QXBitmapSettings* settings)
{
    if (block == nullptr)
        return 0;
    *block = nullptr;
    OutputBlock file;
    if (settings == nullptr || !Encode(SettingsForSave(*settings), file))
        return 0;
    return file.Take(block);
}
