#pragma once

#include "Sources/QXTypes.h"
#include "Sources/pictures/QXBitmapSettings.h"
#include "Sources/pictures/QXPicture.h"
#include "Sources/plugins/QXDataReader.h"
#include "mathlib/containers/JxString.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

class QXMovieReader;

/// State of a bitmap, shared with the texture or sprite that has it.
struct QXBitmapDataFlags
{
    enum : std::uint32_t
    {
        Invalid = 0x01,       ///< there is no usable picture
        KeyColor = 0x02,      ///< pixels of the key colour are transparent
        Changed = 0x04,       ///< since the last copy into video memory
        BorderCleared = 0x08, ///< the outermost pixels are transparent
        CubeMap = 0x10,       ///< the slots are the six faces of a cube map
        FormatChanged = 0x20, ///< a copy in video memory has to be made anew
        VideoHint = 0x40,     ///< handed on to the rasterizer, as QXRasterizerObjectFlags::BitmapFlag40
        Volume = 0x80,        ///< the slots are the slices of a volume
        TexelCoordinates = 0x100,
    };
};

/// How pixels are held in memory.
enum class QXBitmapStorageMode : std::int32_t
{
    Procedural = 0,  ///< as 32-bit ARGB
    VideoShadow = 1, ///< in the stored pixel format, where no picture loses by it
    Discard = 2,     ///< only while they are needed; the original files are loaded again
};

/// The sections of a state chunk in which a class keeps its pictures.
struct QXBitmapSectionTags
{
    std::uint32_t movieName = 0;
    std::uint32_t encodedImages = 0;
    std::uint32_t rawImages = 0;
    std::uint32_t fileNames = 0;
    std::uint32_t legacyImages = 0; ///< only read
};

/// The pictures of a texture or a sprite: a list of slots, which all have one size and one pixel format, or a
/// movie. Decides how they are held in memory and how they are saved, and loads them through the reader
/// plug-ins.
///
/// No change of format, storage mode or save mode costs a picture that no file has: it stays in memory, and
/// whole.
///
/// A slot index that is out of range means the current slot where an operation says so. Operations answer
/// false when they refuse, and then change nothing.
class QXBitmapData
{
public:
    explicit QXBitmapData(QXEngineContext* context);
    ~QXBitmapData();
    QXBitmapData(const QXBitmapData&) = delete;
    QXBitmapData& operator=(const QXBitmapData&) = delete;

    void Swap(QXBitmapData& other);
    /// Takes over pictures, movie and all settings of the other.
    void CopyPictures(const QXBitmapData& source);

    // Slots. While there is a movie, it stands for the slots, and the list can't be changed.

    int SlotCount() const;
    int CurrentSlot() const;
    /// With a movie this shows another frame.
    bool SelectSlot(int index);
    /// False for cube maps and volumes, whose slots are shown together.
    bool ShowsOneSlot() const;
    bool SetSlotCount(int count);
    bool RemoveSlot(int index);
    bool ClearSlots();
    /// Forgets slots, movie and size.
    void DropPictures();

    /// Adds slots up to the index. The file isn't loaded.
    bool SetSlotFileName(int index, const char* name);
    /// Null for an index out of range.
    const char* SlotFileName(int index) const;

    /// Pixels in the format of DescribeSlotImage; null when the slot holds none. Out of range: current slot.
    std::uint8_t* SlotPixels(int index);
    /// Out of range: current slot.
    bool HasSlotPixels(int index) const;
    /// Out of range: current slot.
    bool FreeSlotPixels(int index);
    /// Frees the pixels if the slot's file can bring them back and picking doesn't need them. Out of range:
    /// current slot.
    void DropReloadablePixels(int index);
    /// Loads pixels that are out of memory from the slot's file, in the wanted format where it may be chosen.
    /// False when there are none afterwards. Out of range: current slot.
    bool BringBackPixels(int index, const JxImageDesc* wanted = nullptr);
    /// 32-bit ARGB; 0 where there is no pixel. Negative: current slot.
    std::uint32_t PixelAt(int column, int row, int slot) const;
    /// The alpha that the pixel is shown with, which the key colour may decide. What isn't in memory counts
    /// as opaque.
    std::uint32_t ShownAlphaAt(int column, int row, int slot) const;

    /// Gives the slot an opaque black picture with at least so many bits for each pixel. The first picture
    /// decides the size of all others.
    bool CreateSlotImage(int newWidth, int newHeight, int bitsPerPixel, int slot);
    /// Puts a picture into the slot, which takes over the pixels when their format is its own and converts
    /// them otherwise.
    bool SetSlotImage(int slot, QXPicture&& picture);
    /// Size and pixel format of all slots. The pointers stay null.
    void DescribeSlotImage(JxImageDesc& image) const;

    // Files and movies

    /// The wanted description names the pixel format to hold the picture in, where it may be chosen.
    bool LoadSlotFile(int slot, const JxImageDesc* wanted = nullptr);
    /// Sets the name and loads the file.
    bool LoadSlot(const char* fileName, int slot);
    /// Takes the file in place of all pictures, and leaves it to the drawing to load it.
    void TakeFile(const char* fileName, int slotCount);
    /// Answers what the reader answers, 0 without reader or pixels. The save format brings its own extension,
    /// unless the name has one of that format.
    int SaveSlotToFile(const char* fileName, int slot, bool useSaveFormat);
    /// A movie that can't be opened leaves pictures alone. Where there are none, it is kept by its name.
    bool OpenMovie(const char* fileName);
    bool HasMovie() const { return movie != nullptr; }
    /// Null without a movie.
    const char* MovieFileName() const;
    /// Null without a movie and for a movie that can't be read.
    QXMovieReader* MovieReader() const;

    // Settings

    /// For saves in a format of its own; null when there is none.
    const QXBitmapSettings* SaveFormat() const { return saveFormat.get(); }
    /// The settings are copied.
    void SetSaveFormat(const QXBitmapSettings* settings);
    QXBitmapSaveMode SaveMode() const { return state.saveMode; }
    void SetSaveMode(QXBitmapSaveMode mode) { state.saveMode = mode; }
    /// The save mode with the context's setting in place of UseGlobal.
    QXBitmapSaveMode EffectiveSaveMode() const;
    /// Whether pictures are saved as their original files.
    bool KeepsOriginalFiles() const;

    QXBitmapStorageMode StorageMode() const { return state.storageMode; }
    bool SetStorageMode(QXBitmapStorageMode mode);
    /// The pixel format that the owner would like its video copy to have; 0 for none.
    JxPixelFormat StoredPixelFormat() const { return state.storedPixelFormat; }
    void SetStoredPixelFormat(JxPixelFormat format);

    /// Sizes of all slots in pixels; -1 until there is a picture.
    int ImageWidth() const { return state.width; }
    int ImageHeight() const { return state.height; }
    /// For pictures that only the rasterizer has read.
    void SetImageSize(int newWidth, int newHeight);

    std::uint32_t BitmapFlags() const { return state.flags; }
    bool HasBitmapFlags(std::uint32_t bits) const { return (state.flags & bits) == bits; }
    void AddBitmapFlags(std::uint32_t bits);
    void RemoveBitmapFlags(std::uint32_t bits) { state.flags &= ~bits; }
    /// The argument isn't used: a change of one slot counts for all.
    bool MarkChanged(int slot);
    /// For each copy in video memory to compare with those that it was made from.
    const QXPictureChanges& GetPictureChanges() const { return state.changes; }

    std::uint32_t KeyColor() const { return state.keyColor; }
    void SetKeyColor(std::uint32_t color);
    bool IsKeyColorEnabled() const { return HasBitmapFlags(QXBitmapDataFlags::KeyColor); }
    void EnableKeyColor(bool on);
    /// Alpha doesn't count, nor does the lowest bit of each colour.
    bool IsKeyColor(std::uint32_t pixel) const;
    /// Makes pixels of the key colour transparent and all others opaque. The lowest bit of each colour is
    /// cleared and doesn't count. For 32-bit pictures, as the next one.
    void ApplyKeyColor(const JxImageDesc& image) const;
    /// Makes the outermost pixels transparent.
    void ClearBorderAlpha(const JxImageDesc& image);

    /// Alpha below which picking passes through; 0 when alpha doesn't matter to it.
    std::uint32_t PickThreshold() const { return state.pickThreshold; }
    void SetPickThreshold(std::uint32_t threshold);

    /// Resamples all slots.
    bool Resize(int newWidth, int newHeight);

    /// The names of all files that pictures or the movie come from.
    std::vector<JxString> ListFileNames() const;

    /// Share of the pictures in QXObject::MemorySize.
    int PictureMemorySize() const;

    // State

    /// Without a scene file the pictures are saved as raw data.
    void SaveToChunk(QXChunk& chunk, QXSceneFile* file, const QXBitmapSectionTags& tags);
    /// Slots whose pixels aren't in the chunk are loaded from their files.
    void LoadFromChunk(QXChunk& chunk, const QXBitmapSectionTags& tags);

private:
    /// Where a picture comes from.
    struct PictureFile
    {
        JxString name;
        std::optional<std::size_t> contentHash; ///< of the picture as the file gave it
        bool isResized = false;                 ///< since then
    };
    struct QXBitmapSlot
    {
        /// Whether the picture is still that of the file, maybe in another size.
        bool IsAsLoaded() const;
        /// To be called when the picture is that of the file.
        void NotePicture();
        /// Puts the same picture in another size or format in the place of the old one.
        void ChangeForm(QXPicture&& changed);

        QXPicture picture; ///< in the current pixel format
        PictureFile file;
    };
    struct QXMovieInfo
    {
        JxString fileName;
        QXReaderPtr<QXMovieReader> reader; ///< null for a movie that can't be read
        int frame = -1;
    };
    struct State
    {
        int width = -1;
        int height = -1;
        int currentSlot = 0;
        std::uint32_t flags = QXBitmapDataFlags::Invalid;
        QXPictureChanges changes;
        std::uint32_t keyColor = 0;
        std::uint32_t pickThreshold = 0;
        QXBitmapSaveMode saveMode = QXBitmapSaveMode::UseGlobal;
        QXBitmapStorageMode storageMode = QXBitmapStorageMode::Procedural;
        JxPixelFormat storedPixelFormat = JxPixelFormats::Unknown;
        JxPixelFormat currentPixelFormat = JxPixelFormats::Argb8888; ///< of all pictures
    };

    bool HasSlot(int index) const;
    const QXBitmapSlot* FindSlot(int index) const;
    QXBitmapSlot* FindSlot(int index);
    void KeepCurrentSlotInside();
    bool TakesSizeOf(int slot) const;
    bool PutPicture(int slot, QXPicture&& picture, JxPixelFormat format);

    JxPixelFormat FindSafeFormat(JxPixelFormat wanted, int replacedSlot = -1) const;
    bool HoldIn(JxPixelFormat wanted);
    JxPixelFormat ChooseFormat(const JxImageDesc& loaded, const JxImageDesc* wanted);

    bool ResolveFileName(JxString& name) const;
    bool HasFile(const JxString& name) const;
    QXPicture LoadPicture(const JxString& name, JxPixelFormat format) const;
    QXPicture LoadWholePicture(const QXBitmapSlot& slot, JxPixelFormat format) const;
    bool FindInFile(QXBitmapSlot& slot) const;
    bool ShowFrame(int frame);

    bool IsSavedAsFile(QXBitmapSlot& slot, QXBitmapSaveMode mode, QXSceneFile& file) const;
    bool IsFoundByName(const JxString& fileName) const;
    const QXPicture& FindPictureToSave(const QXBitmapSlot& slot, QXPicture& loaded, QXSceneFile* file) const;
    bool SaveEncodedImages(QXChunk& chunk, QXSceneFile* file, std::uint32_t tag) const;
    void SaveRawImages(QXChunk& chunk, QXSceneFile* file, std::uint32_t tag,
                       const std::vector<bool>& savedAsFiles) const;
    template <class Fetch>
    void LoadImages(QXChunk& chunk, int count, Fetch fetch);
    static PictureFile FindFile(const JxString& storedName, const std::vector<PictureFile>& filesBefore,
                                std::size_t slot);
    void LoadFileNames(QXChunk& chunk, const std::vector<PictureFile>& filesBefore);

    QXEngineContext* context;
    std::unique_ptr<QXMovieInfo> movie;
    std::vector<QXBitmapSlot> slots;
    std::unique_ptr<QXBitmapSettings> saveFormat;
    State state;
};
