#include "Sources/pictures/QXBitmapData.h"

#include "Sources/QXEngineContext.h"
#include "Sources/QXStrings.h"
#include "Sources/files/QXChunk.h"
#include "Sources/files/QXFile.h"
#include "Sources/managers/QXPathManager.h"
#include "Sources/pictures/QXBitmapReader.h"
#include "Sources/plugins/QXPluginManager.h"

namespace {

/// Shorter names stand for no file.
constexpr int ShortestFileName = 2;

/// Folders differ from machine to machine, so files are found by their names alone.
void PutFileName(QXChunk& chunk, JxString name)
{
    chunk.PutText(QXStripPath(name));
}

/// Whether the file goes into the scene file under a name that no other file has.
bool IncludeFile(QXSceneFile& file, JxString name)
{
    return !name.IsEmpty() && file.AddIncludedFile(name, QXPathManager::BitmapPaths);
}

} // namespace

void QXBitmapData::SaveToChunk(QXChunk& chunk, QXSceneFile* file, const QXBitmapSectionTags& tags)
{
    QXBitmapSaveMode mode = EffectiveSaveMode();
    if (movie != nullptr) {
        chunk.BeginSection(tags.movieName);
        PutFileName(chunk, MovieFileName());
        if (mode == QXBitmapSaveMode::IncludeFiles && file != nullptr)
            IncludeFile(*file, MovieFileName());
        return;
    }

    if (file == nullptr)
        mode = QXBitmapSaveMode::RawData;
    if (mode != QXBitmapSaveMode::Encoded || !SaveEncodedImages(chunk, tags.encodedImages)) {
        std::vector<bool> isFile(slots.size());
        bool areAllFiles = mode == QXBitmapSaveMode::ReferenceFiles || mode == QXBitmapSaveMode::IncludeFiles;
        for (std::size_t i = 0; i < slots.size(); ++i) {
            if (mode == QXBitmapSaveMode::ReferenceFiles)
                isFile[i] = !slots[i].fileName.IsEmpty() || slots[i].picture.IsEmpty();
            else if (mode == QXBitmapSaveMode::IncludeFiles)
                isFile[i] = IncludeFile(*file, slots[i].fileName);
            areAllFiles = areAllFiles && isFile[i];
        }
        if (!areAllFiles)
            SaveRawImages(chunk, tags.rawImages, isFile);
    }

    chunk.BeginSection(tags.fileNames);
    chunk.PutInt(static_cast<int>(slots.size()));
    for (const QXBitmapSlot& slot : slots)
        PutFileName(chunk, slot.fileName);
}

/// Writes nothing and answers false when there is no reader for the save format or it refuses a picture.
bool QXBitmapData::SaveEncodedImages(QXChunk& chunk, std::uint32_t tag)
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

    for (int i = 0; i < static_cast<int>(slots.size()); ++i)
        LoadDroppedPixels(i);
    std::unique_ptr<QXChunk> section = QXNewChunk(chunk.OwnerClass(), chunk.SceneFile());
    section->SetObjectVersion(chunk.ObjectVersion());
    section->BeginSection(tag);
    JxImageDesc image;
    DescribeSlotImage(image);
    section->PutInt(static_cast<int>(slots.size()));
    section->PutInt(image.width);
    section->PutInt(image.height);
    section->PutDword(image.bitsPerPixel);
    for (int i = 0; i < static_cast<int>(slots.size()); ++i) {
        image.image = SlotPixels(i);
        if (!section->PutEncodedBitmap(&image, *reader, *settings))
            return false;
    }
    chunk.AbsorbChunk(std::move(section));
    return true;
}

/// For a save: loads a picture that is out of memory because its file has it. Cube maps and volumes are more
/// than one picture: only their files hold them.
bool QXBitmapData::LoadDroppedPixels(int slot)
{
    const bool isDropped = state.storageMode == QXBitmapStorageMode::Discard || KeepsOriginalFiles();
    if (!isDropped || HasSlotPixels(slot) ||
        (state.flags & (QXBitmapDataFlags::CubeMap | QXBitmapDataFlags::Volume)) != 0)
        return false;
    std::unique_ptr<QXBitmapSettings> chosenFormat = std::move(saveFormat);
    const bool isLoaded = LoadSlotFile(slot);
    saveFormat = std::move(chosenFormat);
    return isLoaded;
}

void QXBitmapData::SaveRawImages(QXChunk& chunk, std::uint32_t tag, const std::vector<bool>& savedAsFiles)
{
    chunk.BeginSection(tag);
    chunk.PutInt(static_cast<int>(slots.size()));
    for (int i = 0; i < static_cast<int>(slots.size()); ++i) {
        if (savedAsFiles[i]) {
            chunk.PutRawBitmap(nullptr);
            continue;
        }
        const bool isReloaded = LoadDroppedPixels(i);
        chunk.PutRawBitmap(HasSlotPixels(i) ? &slots[i].picture.desc : nullptr);
        if (isReloaded && KeepsOriginalFiles())
            FreeSlotPixels(i);
    }
}

void QXBitmapData::LoadFromChunk(QXChunk& chunk, const QXBitmapSectionTags& tags)
{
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
        LoadImages(chunk, count, [&] { return chunk.FetchEncodedBitmap(SlotFormat()); });
    } else if (findSection(tags.rawImages))
        LoadImages(chunk, chunk.FetchInt(), [&] { return chunk.FetchRawBitmap(); });
    else if (findSection(tags.legacyImages))
        LoadImages(chunk, chunk.FetchInt(), [&] { return chunk.FetchLegacyBitmap(); });

    if (findSection(tags.fileNames))
        LoadFileNames(chunk);
    if (findSection(tags.movieName)) {
        JxString name = chunk.FetchTextValue();
        if (name.Length() >= ShortestFileName) {
            ResolveFileName(name);
            OpenMovie(name.CStr());
        }
    }
    if (state.width == 0 || state.height == 0)
        state.flags |= QXBitmapDataFlags::Invalid;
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

/// Names the slots, and loads those from their files that have no pixels yet.
void QXBitmapData::LoadFileNames(QXChunk& chunk)
{
    const int count = chunk.FetchInt();
    for (int i = 0; i < count && chunk.WordsLeft() > 0; ++i) {
        if (!HasSlot(i))
            SetSlotCount(i + 1);
        const JxString name = chunk.FetchTextValue();
        if (name.Length() < ShortestFileName)
            continue;
        slots[i].fileName = name;
        if (!slots[i].picture.IsEmpty())
            continue;
        const bool exists = ResolveFileName(slots[i].fileName);
        if (state.storageMode == QXBitmapStorageMode::Procedural)
            LoadSlotFile(i);
        else if (exists)
            state.flags &= ~QXBitmapDataFlags::Invalid;
    }
}
