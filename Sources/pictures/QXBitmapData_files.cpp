/*
 * Moves pictures between bitmap slots and files, and shows movie frames in slot 0. A load goes
 * from LoadSlot through LoadSlotFile to LoadFile, which finds a reader by the name's extension;
 * ChooseFormat then settles the pixel format and PutPicture takes the converted picture. OpenMovie
 * and ShowFrame do the same for a movie. Pixels can be dropped and fetched again by
 * BringBackPixels, so a slot's file name, its noted picture and the shared state have to agree.
 * The saving side picks a picture, a reader and settings, and writes them under a name that fits
 * the format.
 */
#include "Sources/pictures/QXBitmapData.h"

#include "Sources/QXEngine.h"
#include "Sources/QXEngineContext.h"
#include "Sources/managers/QXPathManager.h"
#include "Sources/pictures/QXBitmapReader.h"
#include "Sources/pictures/QXMovieReader.h"
#include "Sources/plugins/QXPluginManager.h"
#include "mathlib/files/JxFile.h"
#include "mathlib/files/JxSubFile.h"
#include "mathlib/files/QXPathSplitter.h"
#include "mathlib/logs/JxLogger.h"

#include <algorithm>
#include <cstring>
#include <limits>

namespace {

/// An image file in the reader that has loaded it.
struct LoadedFile
{
    // Has to live as long as settings is in use, because settings points into the reader.
    QXReaderPtr<QXBitmapReader> reader;
    QXBitmapSettings* settings = nullptr; ///< the reader's; null when nothing was loaded
};

/// Loads a packaged file in the way that the reader knows; 0 for success, as all loads.
int LoadPackagedFile(QXBitmapReader& reader, const QXPathManager& paths, const char* name,
                     QXBitmapSettings** loaded)
{
    // LoadFile takes any value but 0 as a failure.
    constexpr int NotLoaded = -1;
    JxSubFile file;
    if (!paths.OpenPackagedFile(name, &file))
        return NotLoaded;
    // Streams come first, since they spare a copy of the whole file in memory.
    if (reader.GetCapabilities() & QXReaderCapabilities::LoadsStreams)
        return reader.LoadFromStream(&file, loaded);
    const std::int64_t size = file.Size();
    // LoadFromMemory takes its size as an int, so a file of 3,221,225,472 bytes, above the limit
    // of 2,147,483,647, is refused here rather than cut short by the cast below. Empty files are
    // refused, too.
    if (!(reader.GetCapabilities() & QXReaderCapabilities::LoadsMemory) || size <= 0 ||
        size > std::numeric_limits<std::int32_t>::max())
        return NotLoaded;
    // The buffer starts uninitialised; the check for a short read keeps unfilled bytes from
    // reaching the reader.
    const auto bytes = std::make_unique_for_overwrite<std::uint8_t[]>(size);
    if (file.Read(bytes.get(), size) != size)
        return NotLoaded;
    return reader.LoadFromMemory(bytes.get(), static_cast<int>(size), loaded);
}

/// The format is for readers that can choose.
LoadedFile LoadFile(const QXEngineContext* context, const char* name, JxPixelFormat format)
{
    const QXFileExtension extension(QXPathSplitter(name).ExtensionPart());
    // Without an extension there is nothing to choose a reader by, and the result has null
    // settings, which callers take as a failure.
    if (extension.text[0] == 0)
        return {};
    LoadedFile file;
    file.reader.reset(QXGetPluginManager()->FindBitmapReader(extension.text));
    if (file.reader == nullptr) {
        JxLogger::Instance()
            .SetContext(QXLogSource, JxLogLevel::Error, __LINE__, "QXBitmapData")
            .Report("Cannot find reader for extension : %s while loading %s", extension.text, name);
        return {};
    }
    // The wish has to be known before the load, as the reader decodes during it.
    QXAskForPixelFormat(*file.reader, format);
    const QXPathManager* const paths = context != nullptr ? context->GetPathManager() : nullptr;
    const int failure = paths != nullptr && paths->IsPackagedName(name)
                            ? LoadPackagedFile(*file.reader, *paths, name, &file.settings)
                            : file.reader->LoadFromFile(name, &file.settings);
    // A reader may have set the pointer before it failed; callers look at nothing but settings.
    if (failure != 0)
        file.settings = nullptr;
    return file;
}

} // namespace

// Loads the file that the slot already names and puts its picture there. The format is settled
// twice: first as a wish to the reader, then by ChooseFormat once the file's own format is known.
// A wanted description, where given, takes the place of the stored format in the wish.
bool QXBitmapData::LoadSlotFile(int slot, const JxImageDesc* wanted)
{
    if (!HasSlot(slot))
        return false;
    JxPixelFormat asked = wanted != nullptr ? JxPixelFormatOfImage(*wanted) : state.storedPixelFormat;
    if (state.storageMode == QXBitmapStorageMode::Procedural)
        asked = JxPixelFormats::Unknown;
    else if (asked != JxPixelFormats::Unknown)
        asked = FindSafeFormat(asked, slot);
    const LoadedFile file = LoadFile(context, slots[slot].file.name.CStr(), asked);
    if (file.settings == nullptr)
        return false;

    // ChooseFormat can change the stored format before the picture is in its slot, so the old one
    // is kept for the case that PutPicture refuses.
    const JxPixelFormat storedBefore = state.storedPixelFormat;
    const JxPixelFormat format = FindSafeFormat(ChooseFormat(file.settings->desc, wanted), slot);
    QXPicture picture = QXTakePicture(*file.settings, format);
    // Where the conversion to the chosen format yields nothing, a true colour picture goes to
    // PutPicture instead, still together with the chosen format.
    if (picture.IsEmpty())
        picture = QXTakePicture(*file.settings, JxPixelFormats::Argb8888);
    if (!PutPicture(slot, std::move(picture), format)) {
        state.storedPixelFormat = storedBefore;
        return false;
    }
    slots[slot].NotePicture();
    // The settings belong to the reader in file, so they have to be taken before this method
    // returns. Having no context counts as a yes.
    if (context == nullptr || context->UpdatesBitmapPropertiesOnLoad())
        SetSaveFormat(file.settings);
    return true;
}

/// The format in which a picture from a file is to be held, where the storage mode leaves a choice. One with
/// less than true colour keeps its own, which the video copy then gets, too.
JxPixelFormat QXBitmapData::ChooseFormat(const JxImageDesc& loaded, const JxImageDesc* wanted)
{
    constexpr std::uint32_t TrueColorDepth = 24;
    const JxPixelFormat format = JxPixelFormatOfImage(loaded);
    const bool isStoredFormat =
        state.storageMode == QXBitmapStorageMode::VideoShadow && format == state.storedPixelFormat;
    // A 16-bit file, 16 being below 24, sets the stored format to its own, and wanted is passed
    // over. A 24-bit file goes on to wanted, or to the stored format if there is none. So does a
    // 16-bit one in VideoShadow mode whose format is the stored one already.
    if (state.storageMode != QXBitmapStorageMode::Procedural && !isStoredFormat &&
        loaded.bitsPerPixel < TrueColorDepth)
        state.storedPixelFormat = format;
    else if (wanted != nullptr)
        return JxPixelFormatOfImage(*wanted);
    return state.storedPixelFormat;
}

// Names the slot after the file and loads it, or puts back the slot's file, the slot count and the
// state when the load fails.
bool QXBitmapData::LoadSlot(const char* fileName, int slot)
{
    if (fileName == nullptr)
        return false;
    if (movie != nullptr) {
        // The movie goes only when there is a picture to take its place.
        QXBitmapData picture(context);
        // The new bitmap has no movie, so the call below takes the ordinary path with this
        // bitmap's state and save format. Until Swap nothing here has changed, and afterwards the
        // movie goes away with the local object.
        picture.state = state;
        picture.SetSaveFormat(saveFormat.get());
        picture.DropPictures();
        if (!picture.LoadSlot(fileName, slot))
            return false;
        Swap(picture);
        return true;
    }
    const std::size_t countBefore = slots.size();
    const State stateBefore = state;
    const PictureFile fileBefore = HasSlot(slot) ? slots[slot].file : PictureFile();
    if (!SetSlotFileName(slot, fileName))
        return false;
    if (LoadSlotFile(slot))
        return true;
    // This has to come before the resize: if naming slot 1 made one slot into two, index 1 is gone
    // once the count is back at 1.
    slots[slot].file = fileBefore;
    slots.resize(countBefore);
    state = stateBefore;
    return false;
}

// Makes the bitmap stand for a file without loading it here; BringBackPixels can fetch the pixels
// later from the name in slot 0.
void QXBitmapData::TakeFile(const char* fileName, int slotCount)
{
    const JxString name = fileName; // it may be that of a slot
    DropPictures();
    SetSlotCount(slotCount);
    SetSlotFileName(0, name.CStr());
    RemoveBitmapFlags(QXBitmapDataFlags::Invalid | QXBitmapDataFlags::CubeMap | QXBitmapDataFlags::Volume);
    if (context == nullptr || context->UpdatesBitmapPropertiesOnLoad())
        SetSaveFormat(nullptr); // the file brings its own
}

// Makes sure that there are pixels, reading them again from the slot's file or the movie's current
// frame. An index without a slot falls back to the current slot. Answers false when the file can't
// be loaded or the movie has no reader.
bool QXBitmapData::BringBackPixels(int index, const JxImageDesc* wanted)
{
    if (HasSlotPixels(index))
        return true;
    const State before = state;
    // Loading may replace the save format by that of the file. A chosen one is set aside meanwhile
    // and put back whether or not the load succeeds; if there was none, the file's stays.
    std::unique_ptr<QXBitmapSettings> chosenFormat = std::move(saveFormat);
    const bool isLoaded = movie == nullptr ? LoadSlotFile(HasSlot(index) ? index : state.currentSlot, wanted)
                                           : movie->reader != nullptr && ShowFrame(movie->frame);
    if (chosenFormat != nullptr)
        saveFormat = std::move(chosenFormat);
    // With another size the file has changed since, so the new change count and flags stand and
    // copies can tell.
    if (isLoaded && state.width == before.width && state.height == before.height) {
        // It is the picture of before, and copies of it go on being good.
        state.changes = before.changes;
        state.flags = before.flags;
    }
    return isLoaded;
}

// Frees the slot's pixels where its file can give them back unchanged. A movie, several slots, a
// pick threshold, a resized picture or one altered since its load all keep them. The file is
// looked for last, as that means opening it.
void QXBitmapData::DropReloadablePixels(int index)
{
    QXBitmapSlot* const slot = FindSlot(index);
    if (slot != nullptr && movie == nullptr && ShowsOneSlot() && state.pickThreshold == 0 &&
        !slot->file.isResized && slot->IsAsLoaded() && HasFile(slot->file.name))
        slot->picture = {};
}

// Where pictures are found

/// False, with the name unchanged, when there is no such file.
bool QXBitmapData::ResolveFileName(JxString& name) const
{
    JxString resolved = name;
    // The path manager answers 0 when it has found the file.
    if (context == nullptr ||
        context->GetPathManager()->ResolveFileName(resolved, QXPathManager::BitmapPaths) != 0)
        return false;
    name = resolved;
    return true;
}

/// Whether there is such a file, on the disk or in a package.
bool QXBitmapData::HasFile(const JxString& name) const
{
    const QXPathManager* const paths = context != nullptr ? context->GetPathManager() : nullptr;
    // With no file object to fill, this asks just whether the package can open the name.
    if (paths != nullptr && paths->IsPackagedName(name.CStr()))
        return paths->OpenPackagedFile(name.CStr(), nullptr);
    JxFile file;
    return !name.IsEmpty() && file.Open(name.CStr(), JxFileMode::Read);
}

/// The file's picture in that format; empty when it can't be had.
QXPicture QXBitmapData::LoadPicture(const JxString& name, JxPixelFormat format) const
{
    const LoadedFile file = LoadFile(context, name.CStr(), format);
    return file.settings != nullptr ? QXTakePicture(*file.settings, format) : QXPicture();
}

/// The picture that the slot's file has, where that in memory is missing or has fewer bits. Empty otherwise,
/// and for cube maps and volumes, which are more than one picture.
QXPicture QXBitmapData::LoadWholePicture(const QXBitmapSlot& slot, JxPixelFormat format) const
{
    const QXPicture& held = slot.picture;
    if (!ShowsOneSlot() || slot.file.name.IsEmpty())
        return {};
    if (held.IsEmpty())
        return LoadPicture(slot.file.name, format);
    // A picture that has all its bits needs no reload, and after a resize or a change the file no
    // longer shows what the slot holds.
    if (QXHoldsAllOf(held.Format(), JxPixelFormats::Argb8888) || slot.file.isResized || !slot.IsAsLoaded())
        return {};
    QXPicture whole = LoadPicture(slot.file.name, format);
    // The file may have been replaced since: one of 128 by 128 can't stand in for a held picture
    // of 64 by 64.
    const bool hasSize = whole.desc.width == held.desc.width && whole.desc.height == held.desc.height;
    return hasSize ? std::move(whole) : QXPicture();
}

/// Whether the slot's picture is in its file. Where that isn't known the file is looked for and compared, and
/// the slot keeps its whole name.
bool QXBitmapData::FindInFile(QXBitmapSlot& slot) const
{
    if (slot.IsAsLoaded() && HasFile(slot.file.name))
        return true;
    JxString name = slot.file.name;
    if (!ResolveFileName(name) || !HasFile(name))
        return false;
    // The file is loaded in the slot's own format, so a 16-bit copy isn't taken for another
    // picture because of bits it has lost.
    if (!QXIsSamePicture(LoadPicture(name, slot.picture.Format()), slot.picture))
        return false;
    // Name and note change together, which lets the next call take the short way above.
    slot.file = {name, {}, false};
    slot.NotePicture();
    return true;
}

// Gives one name for a movie, otherwise one for each slot. Empty names stay in the list, so that
// positions match slot numbers.
std::vector<JxString> QXBitmapData::ListFileNames() const
{
    if (movie != nullptr)
        return {movie->fileName};
    std::vector<JxString> names;
    for (const QXBitmapSlot& slot : slots)
        names.push_back(slot.file.name);
    return names;
}

// Saving to files

int QXBitmapData::SaveSlotToFile(const char* fileName, int slot, bool useSaveFormat)
{
    // Returns 0 for each failure found here, otherwise what the reader's SaveToFile answers.
    const QXBitmapSlot* const saved = FindSlot(slot);
    if (fileName == nullptr || saved == nullptr)
        return 0;
    // Owns the picture when it comes from the file; the reference below may point to it, so it has
    // to outlive the save.
    QXPicture loaded;
    const QXPicture& picture = FindPictureToSave(*saved, loaded, nullptr);
    if (picture.IsEmpty())
        return 0;
    const QXPathSplitter path(fileName);
    QXFileExtension extension(path.ExtensionPart()[0] != 0 ? path.ExtensionPart() : ".bmp");
    QXReaderPtr<QXBitmapReader> reader;
    QXBitmapSettings settings;
    if (useSaveFormat && saveFormat != nullptr) {
        const QXPluginManager& plugins = *QXGetPluginManager();
        const char* const wanted = saveFormat->extension.text;
        reader.reset(plugins.FindBitmapReader(wanted, &saveFormat->reader));
        if (reader != nullptr) {
            settings = *saveFormat;
            // The save format wins over the name given. If "a.png" is asked for and the save
            // format's extension has another reader record, the file gets that extension instead;
            // if both lead to the same record, the name stays as it is.
            if (plugins.FindReaderRecord(extension.text, QXBitmapReaders) !=
                plugins.FindReaderRecord(wanted, QXBitmapReaders))
                extension = saveFormat->extension;
        }
    }
    // Reached without a usable save format: the name's extension chooses the reader, whose
    // defaults are copied because they are its own.
    if (reader == nullptr) {
        reader.reset(QXGetPluginManager()->FindBitmapReader(extension.text));
        if (reader == nullptr)
            return 0;
        QXBitmapSettings* defaults = nullptr;
        reader->GetDefaultSettings(&defaults);
        if (defaults != nullptr)
            settings = *defaults;
    }
    // These come after the settings are copied, which would overwrite them. The pixels are lent,
    // not handed over.
    settings.desc = picture.desc;
    settings.data = picture.pixels.get();
    JxString dotted(".");
    dotted.AppendText(extension.text);
    return reader->SaveToFile(
        PathMaker(path.DrivePart(), path.DirectoryPart(), path.NamePart(), dotted.CStr()), &settings);
}

// Movies

bool QXBitmapData::OpenMovie(const char* fileName)
{
    if (fileName == nullptr)
        return false;
    // Built apart from the bitmap, so the name is copied before DropPictures and a failed opening
    // can leave existing pictures alone.
    auto opened = std::make_unique<QXMovieInfo>();
    opened->fileName = fileName;
    const QXFileExtension extension(QXPathSplitter(fileName).ExtensionPart());
    opened->reader.reset(QXGetPluginManager()->FindMovieReader(extension.text));
    const bool isOpen = opened->reader != nullptr && opened->reader->OpenFile(fileName) == 0;
    // Pictures survive a movie that can't be opened. An empty bitmap, or one with a movie already,
    // goes on and takes the new name all the same.
    if (!isOpen && !slots.empty() && movie == nullptr)
        return false;
    DropPictures();
    movie = std::move(opened);
    if (isOpen && ShowFrame(0))
        return true;
    // The movie stays without its reader, so its name is still known to MovieFileName, while
    // BringBackPixels sees the null reader and gives up.
    movie->reader.reset();
    return false;
}

/// Makes a frame of the movie the picture of the only slot.
bool QXBitmapData::ShowFrame(int frame)
{
    QXBitmapSettings* loaded = nullptr;
    if (movie->reader->ReadFrame(frame, &loaded) != 0 || loaded == nullptr)
        return false;
    // Works on a copy of the description, so the reader's own stays as it is.
    JxImageDesc image = loaded->desc;
    image.image = loaded->data;
    QXPicture picture = QXConvertPicture(image, JxPixelFormats::Argb8888);
    if (picture.IsEmpty())
        return false;
    // Readers hand out the last line first.
    for (int row = 0; row < picture.desc.height / 2; ++row) {
        // With 5 lines, rows 0 and 1 change places with 4 and 3, and row 2 stays. The offsets are
        // 64-bit so that large pictures don't overflow an int.
        std::uint8_t* const line = picture.pixels.get() + std::int64_t{row} * picture.desc.bytesPerLine;
        std::uint8_t* const opposite =
            picture.pixels.get() + std::int64_t{picture.desc.height - 1 - row} * picture.desc.bytesPerLine;
        std::swap_ranges(line, line + picture.desc.bytesPerLine, opposite);
    }
    if (!SetSlotImage(0, std::move(picture)))
        return false;
    // Noted after the frame is in its slot, so BringBackPixels reads again the one last shown.
    movie->frame = frame;
    return true;
}

// The text belongs to the movie and goes with it; null without a movie.
const char* QXBitmapData::MovieFileName() const
{
    return movie != nullptr ? movie->fileName.CStr() : nullptr;
}

// Null without a movie and also for one that failed to open. The movie keeps ownership.
QXMovieReader* QXBitmapData::MovieReader() const
{
    return movie != nullptr ? movie->reader.get() : nullptr;
}
