#include "Sources/pictures/QXBitmapData.h"

#include "Sources/QXEngineContext.h"
#include "Sources/QXStrings.h"
#include "Sources/files/QXChunk.h"
#include "Sources/files/QXFile.h"
#include "Sources/managers/QXPathManager.h"
#include "Sources/pictures/QXBitmapReader.h"
#include "Sources/plugins/QXPluginManager.h"
#include "mathlib/pictures/BlockCompression.h"
#include "platform/system/SystemFiles.h"

#include <algorithm>

namespace {

/// Shorter names stand for no file.
constexpr int ShortestFileName = 2;

/// Folders differ from machine to machine, so files are found by their names alone.
void PutFileName(QXChunk& chunk, JxString name)
{
    chunk.PutText(QXStripPath(name));
}

} // namespace

// Saving

void QXBitmapData::SaveToChunk(QXChunk& chunk, QXSceneFile* file, const QXBitmapSectionTags& tags)
{
    const QXBitmapSaveMode mode = file != nullptr ? EffectiveSaveMode() : QXBitmapSaveMode::RawData;
    if (movie != nullptr) {
        chunk.BeginSection(tags.movieName);
        PutFileName(chunk, MovieFileName());
        if (file != nullptr)
            file->AddMediaFile(movie->fileName, QXPathManager::BitmapPaths,
                               mode == QXBitmapSaveMode::IncludeFiles);
        return;
    }

    if (mode != QXBitmapSaveMode::Encoded || !SaveEncodedImages(chunk, file, tags.encodedImages)) {
        std::vector<bool> isFile(slots.size());
        bool areAllFiles = mode == QXBitmapSaveMode::ReferenceFiles || mode == QXBitmapSaveMode::IncludeFiles;
        for (std::size_t i = 0; i < slots.size(); ++i) {
            isFile[i] = file != nullptr && IsSavedAsFile(slots[i], mode, *file);
            areAllFiles = areAllFiles && isFile[i];
        }
        if (!areAllFiles)
            SaveRawImages(chunk, file, tags.rawImages, isFile);
    }

    chunk.BeginSection(tags.fileNames);
    chunk.PutInt(static_cast<int>(slots.size()));
    for (const QXBitmapSlot& slot : slots)
        PutFileName(chunk, slot.file.name);
}

/// Whether the file's name stands for the picture: it must lead to this very picture, also for those who only
/// have the scene file.
bool QXBitmapData::IsSavedAsFile(QXBitmapSlot& slot, QXBitmapSaveMode mode, QXSceneFile& file) const
{
    const bool isInFile = slot.picture.IsEmpty() ? HasFile(slot.file.name) : FindInFile(slot);
    if (mode == QXBitmapSaveMode::IncludeFiles) {
        JxString name = slot.file.name;
        return isInFile && file.AddIncludedFile(name, QXPathManager::BitmapPaths);
    }
    if (mode != QXBitmapSaveMode::ReferenceFiles)
        return false;
    return isInFile ? file.CanReferToPicture(slot.file.name) && IsFoundByName(slot.file.name)
                    : slot.picture.IsEmpty();
}

/// Whether no other picture comes first where the file is looked for without its folder. Files outside the
/// search paths are for those who load the scene to place.
bool QXBitmapData::IsFoundByName(const JxString& fileName) const
{
    JxString found = QXFileNameIn(fileName.CStr());
    if (!ResolveFileName(found) || SystemPath(found.CStr()) == SystemPath(fileName.CStr()))
        return true;
    const QXPicture picture = LoadPicture(fileName, JxPixelFormats::Argb8888);
    return picture.IsEmpty() || QXIsSamePicture(LoadPicture(found, JxPixelFormats::Argb8888), picture);
}

/// The slot's picture for a save; `loaded` keeps it if it has to come from its file, which may have more of
/// it than there is in memory. Where there is none, the file alone has it and comes along.
const QXPicture& QXBitmapData::FindPictureToSave(const QXBitmapSlot& slot, QXPicture& loaded,
                                                 QXSceneFile* file) const
{
    loaded = LoadWholePicture(slot, JxPixelFormats::Argb8888);
    if (!loaded.IsEmpty()) {
        const bool isInMemory =
            !slot.picture.IsEmpty() &&
            QXIsSamePicture(QXConvertPicture(slot.picture.desc, JxPixelFormats::Argb8888), loaded);
        return isInMemory ? slot.picture : loaded;
    }
    if (slot.picture.IsEmpty() && !slot.file.name.IsEmpty() && file != nullptr)
        file->AddMediaFile(slot.file.name, QXPathManager::BitmapPaths,
                           EffectiveSaveMode() == QXBitmapSaveMode::IncludeFiles);
    return slot.picture;
}

/// Writes nothing and answers false when there is no reader for the save format or it refuses a picture.
bool QXBitmapData::SaveEncodedImages(QXChunk& chunk, QXSceneFile* file, std::uint32_t tag) const
{
    const QXBitmapSettings* settings = saveFormat.get();
    if (state.saveMode == QXBitmapSaveMode::UseGlobal && context != nullptr)
        settings = context->GetDefaultBitmapSettings();
    if (settings == nullptr)
        return false;
    const QXReaderPtr<QXBitmapReader> reader(
        QXGetPluginManager()->FindBitmapReader(settings->extension.text, &settings->reader));
    if (reader == nullptr || !(reader->GetCapabilities() & QXReaderCapabilities::SavesMemory))
        return false;

    std::vector<QXPicture> loaded(slots.size());
    std::vector<JxImageDesc> images;
    JxImageDesc common;
    DescribeSlotImage(common);
    for (std::size_t i = 0; i < slots.size(); ++i) {
        images.push_back(FindPictureToSave(slots[i], loaded[i], file).desc);
        if (images.back().image != nullptr)
            common = images.back();
    }
    std::unique_ptr<QXChunk> section = QXNewChunk(chunk.OwnerClass(), chunk.SceneFile());
    section->SetObjectVersion(chunk.ObjectVersion());
    section->BeginSection(tag);
    section->PutInt(static_cast<int>(slots.size()));
    section->PutInt(common.width);
    section->PutInt(common.height);
    section->PutDword(common.bitsPerPixel);
    for (const JxImageDesc& image : images)
        if (!section->PutEncodedBitmap(&image, *reader, *settings))
            return false;
    chunk.AbsorbChunk(std::move(section));
    return true;
}

void QXBitmapData::SaveRawImages(QXChunk& chunk, QXSceneFile* file, std::uint32_t tag,
                                 const std::vector<bool>& savedAsFiles) const
{
    chunk.BeginSection(tag);
    chunk.PutInt(static_cast<int>(slots.size()));
    for (std::size_t i = 0; i < slots.size(); ++i) {
        QXPicture loaded;
        chunk.PutRawBitmap(savedAsFiles[i] ? nullptr : &FindPictureToSave(slots[i], loaded, file).desc);
    }
}

// Loading

void QXBitmapData::LoadFromChunk(QXChunk& chunk, const QXBitmapSectionTags& tags)
{
    std::vector<PictureFile> filesBefore;
    for (const QXBitmapSlot& slot : slots)
        filesBefore.push_back(slot.file);
    if (movie != nullptr)
        filesBefore = {{movie->fileName, {}, false}};
    bool isEmptied = false;
    const auto findSection = [&](std::uint32_t tag) {
        if (tag == 0 || !chunk.FindSection(tag))
            return false;
        if (!isEmptied) {
            isEmptied = true;
            DropPictures();
        }
        return true;
    };

    if (findSection(tags.encodedImages)) {
        const int count = chunk.FetchInt();
        chunk.SkipWords(3); // size and depth: the pictures know theirs
        // Compressed pictures can stay as they are; all others come whole.
        const JxPixelFormat format = IsBlockCompressed(state.currentPixelFormat) ? state.currentPixelFormat
                                                                                 : +JxPixelFormats::Argb8888;
        LoadImages(chunk, count, [&] { return chunk.FetchEncodedBitmap(format); });
    } else if (findSection(tags.rawImages))
        LoadImages(chunk, chunk.FetchInt(), [&] { return chunk.FetchRawBitmap(); });
    else if (findSection(tags.legacyImages))
        LoadImages(chunk, chunk.FetchInt(), [&] { return chunk.FetchLegacyBitmap(); });

    if (findSection(tags.fileNames))
        LoadFileNames(chunk, filesBefore);
    if (findSection(tags.movieName)) {
        JxString name = chunk.FetchTextValue();
        if (name.Length() >= ShortestFileName) {
            name = FindFile(name, filesBefore, 0).name;
            ResolveFileName(name);
            OpenMovie(name.CStr());
        }
    }
    if (state.width == 0 || state.height == 0)
        AddBitmapFlags(QXBitmapDataFlags::Invalid);
}

/// Reads so many pictures, each into its slot. A slot whose picture can't be had stays without pixels.
template <class Fetch>
void QXBitmapData::LoadImages(QXChunk& chunk, int count, Fetch fetch)
{
    for (int i = 0; i < count && chunk.WordsLeft() > 0; ++i) {
        SetSlotCount(i + 1);
        SetSlotImage(i, fetch());
    }
}

/// The file of a name that was stored without its folder, among those from before the load: that of the same
/// slot first.
QXBitmapData::PictureFile QXBitmapData::FindFile(const JxString& storedName,
                                                 const std::vector<PictureFile>& filesBefore,
                                                 std::size_t slot)
{
    const auto fits = [&](const PictureFile& file) {
        return JxStringRef(QXFileNameIn(file.name.CStr())) == storedName.CStr();
    };
    if (slot < filesBefore.size() && fits(filesBefore[slot]))
        return filesBefore[slot];
    const auto found = std::ranges::find_if(filesBefore, fits);
    return found != filesBefore.end() ? *found : PictureFile{storedName, {}, false};
}

/// Names the slots, and loads those from their files that have no pixels yet.
void QXBitmapData::LoadFileNames(QXChunk& chunk, const std::vector<PictureFile>& filesBefore)
{
    const int count = chunk.FetchInt();
    for (int i = 0; i < count && chunk.WordsLeft() > 0; ++i) {
        if (!HasSlot(i))
            SetSlotCount(i + 1);
        const JxString name = chunk.FetchTextValue();
        if (name.Length() < ShortestFileName)
            continue;
        slots[i].file = FindFile(name, filesBefore, i);
        if (!slots[i].picture.IsEmpty())
            continue;
        const bool exists = ResolveFileName(slots[i].file.name);
        if (state.storageMode == QXBitmapStorageMode::Procedural)
            LoadSlotFile(i);
        else if (exists)
            RemoveBitmapFlags(QXBitmapDataFlags::Invalid);
    }
}
