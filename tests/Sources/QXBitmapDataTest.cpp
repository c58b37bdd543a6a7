/*
 * Checks that a list of picture slots keeps its pixels, size and file names right while it is
 * loaded, converted, painted, saved or replaced by a movie. Image files come from a fake reader
 * and mostly hold one color, so the expected pixel is known in advance. The storage mode decides
 * whether pixels stay in memory or may be dropped and fetched again from their file, and the save
 * mode decides whether a chunk holds pixels or names. State travels through SaveToChunk, Finish
 * and LoadFromChunk, in this order and with the same section tags on both sides.
 */
#include "Sources/pictures/QXBitmapData.h"

#include "Sources/files/QXChunk.h"
#include "Sources/files/QXFile.h"
#include "Sources/managers/QXPathManager.h"
#include "Sources/pictures/QXMovieReader.h"
#include "mathlib/pictures/JxPixelConverter.h"
#include "tests/support/EngineTest.h"
#include "tests/support/FakeImageReader.h"
#include "tests/support/TempFolder.h"

#include <random>

namespace {

// Saving and loading must be given the same tags, since the sections are found by them.
constexpr QXBitmapSectionTags Tags = {0x1000, 0x100000, 0x20000, 0x10000, 0x4000};

/// A movie of three frames, whose first line is red and whose second has the number of the frame.
class FakeMovieReader : public QXMovieReader
{
public:
    FakeMovieReader() : QXMovieReader(QXBitmapSettings()) {}

    static void Register()
    {
        const QXPluginEntry entry({1, 2}, QXFileExtension("movie"), "", "", "", 1, nullptr, nullptr,
                                  QXMovieReaders);
        // Makes a new reader for each request, so two bitmaps with the same movie don't share the
        // current frame.
        QXGetPluginManager()->RegisterPlugin(0, &entry, nullptr,
                                             [](int) -> QXDataReader* { return new FakeMovieReader; });
    }

    const QXPluginEntry* GetPluginEntry() const override { return nullptr; }
    int CountFrames() override { return 3; }
    int GetDuration() override { return 1000; }
    // Anything but 0 is a failure. The broken file has the extension of the good one, so a reader
    // is found for it and the failure comes from opening.
    int OpenFile(const char* name) override { return JxStringRef(name) == "broken.movie" ? 3 : 0; }
    int ReadFrame(int frame, QXBitmapSettings** loaded) override
    {
        if (frame < 0 || frame >= CountFrames())
            return 1;
        // The number of the frame ends up in the blue channel under full alpha: frame 2 gives
        // 0xFF000002.
        pixels[0] = 0xFF000000u + static_cast<std::uint32_t>(frame);
        // Just the description is taken from this temporary picture. The data points to the
        // reader's own array, which the next ReadFrame overwrites.
        settings.desc = QXPicture(1, 2, JxPixelFormats::Argb8888).desc;
        settings.data = reinterpret_cast<std::uint8_t*>(pixels);
        *loaded = &settings;
        return 0;
    }

private:
    std::uint32_t pixels[2] = {0, 0xFFFF0000};
};

class QXBitmapDataTest : public EngineTest
{
protected:
    // The reader has to be known before a test loads its first image.
    QXBitmapDataTest() : bitmap(context) { FakeImageReader::Register(); }

    // The pixel is given in the bits of the format, such as 0x7FFF for white in Rgb555, and fills
    // the whole image. Returns the path of the file.
    std::string WriteImage(const char* name, int width, int height, JxPixelFormat format, std::uint32_t pixel)
    {
        return folder.Write(name, FakeImageReader::File(width, height, format, pixel));
    }

    // Declared before the bitmap and so destroyed after it: the files are there for as long as the
    // bitmap is.
    TempFolder folder;
    QXBitmapData bitmap;
};

QXPicture Gradient(int width, int height, JxPixelFormat format)
{
    QXPicture picture(width, height, format);
    // Fills bytes, not pixels: 7, 36, 65 and so on, with the ninth wrapping from 268 to 12. As 29
    // is odd, the sequence repeats after 256 bytes and not sooner, which makes shifted rows or
    // swapped channels show.
    for (std::int64_t i = 0; i < picture.Size(); ++i)
        picture.pixels[i] = static_cast<std::uint8_t>(i * 29 + 7);
    return picture;
}

// Goes row by row from the top left. Slot -1 means the current one, and a bitmap without a size
// gives an empty list.
std::vector<std::uint32_t> PixelsOf(const QXBitmapData& bitmap, int slot)
{
    std::vector<std::uint32_t> pixels;
    for (int row = 0; row < bitmap.ImageHeight(); ++row)
        for (int column = 0; column < bitmap.ImageWidth(); ++column)
            pixels.push_back(bitmap.PixelAt(column, row, slot));
    return pixels;
}

} // namespace

TEST_F(QXBitmapDataTest, TheFirstPictureDecidesTheSizeOfAllOthers)
{
    EXPECT_FALSE(bitmap.CreateSlotImage(0, 32, 32, 0));
    // Slot 2 of an empty list creates the slots before it too, but without pixels. The new image
    // is opaque black, and a column past its edge reads as 0.
    ASSERT_TRUE(bitmap.CreateSlotImage(64, 32, 32, 2));
    EXPECT_EQ(bitmap.SlotCount(), 3);
    EXPECT_EQ(bitmap.PixelAt(63, 31, 2), 0xFF000000);
    EXPECT_EQ(bitmap.PixelAt(64, 31, 2), 0u);
    EXPECT_FALSE(bitmap.HasSlotPixels(0));
    EXPECT_FALSE(bitmap.HasBitmapFlags(QXBitmapDataFlags::Invalid));

    // Another width and a negative slot are refused. So is 65536 by 65536, which at 4 bytes a
    // pixel would take 2^34 bytes, more than 32 bits can count. The size of 64 has to survive all
    // three.
    EXPECT_FALSE(bitmap.CreateSlotImage(32, 32, 32, 0));
    EXPECT_FALSE(bitmap.CreateSlotImage(64, 32, 32, -1));
    EXPECT_FALSE(bitmap.CreateSlotImage(0x10000, 0x10000, 32, 0));
    EXPECT_EQ(bitmap.ImageWidth(), 64);

    // A single picture may be replaced by one of another size.
    ASSERT_TRUE(bitmap.SetSlotCount(1));
    EXPECT_TRUE(bitmap.CreateSlotImage(8, 8, 32, 0));
    EXPECT_EQ(bitmap.ImageWidth(), 8);

    // Whoever paints has the depth that he asked for, whatever the format of the video copy.
    for (const JxPixelFormat format :
         {JxPixelFormats::Rgb565, JxPixelFormats::Abgr8888, JxPixelFormats::BumpV16U16}) {
        QXBitmapData shadow(context);
        shadow.SetStorageMode(QXBitmapStorageMode::VideoShadow);
        shadow.SetStoredPixelFormat(format);
        for (const int depth : {16, 32}) {
            ASSERT_TRUE(shadow.CreateSlotImage(4, 4, depth, 0));
            JxImageDesc image;
            shadow.DescribeSlotImage(image);
            // Just the request for 16 bits together with a 16-bit stored format gives that format.
            // The other five combinations are painted in Argb8888.
            const bool isShort = depth == 16 && format == JxPixelFormats::Rgb565;
            EXPECT_EQ(JxPixelFormatOfImage(image), isShort ? format : +JxPixelFormats::Argb8888);
        }
    }
}

TEST_F(QXBitmapDataTest, TheCurrentSlotStaysInTheList)
{
    ASSERT_TRUE(bitmap.CreateSlotImage(4, 4, 32, 3));
    // Cleared, so that the checks below see what SelectSlot itself does: choosing the slot that is
    // current already is no change.
    bitmap.RemoveBitmapFlags(QXBitmapDataFlags::Changed);
    EXPECT_TRUE(bitmap.SelectSlot(0));
    EXPECT_FALSE(bitmap.HasBitmapFlags(QXBitmapDataFlags::Changed));
    EXPECT_TRUE(bitmap.SelectSlot(3));
    EXPECT_TRUE(bitmap.HasBitmapFlags(QXBitmapDataFlags::Changed));
    EXPECT_FALSE(bitmap.SelectSlot(4));

    EXPECT_TRUE(bitmap.RemoveSlot(1));
    // Slot 1 lay before the current slot 3, so the same picture is now number 2. Cutting the list
    // to two slots then moves the current one to the last that is left, 1.
    EXPECT_EQ(bitmap.CurrentSlot(), 2);
    EXPECT_TRUE(bitmap.HasSlotPixels(2));
    EXPECT_TRUE(bitmap.SetSlotCount(2));
    EXPECT_EQ(bitmap.CurrentSlot(), 1);
    EXPECT_TRUE(bitmap.ClearSlots());
    EXPECT_EQ(bitmap.CurrentSlot(), 0);
    EXPECT_EQ(bitmap.SlotPixels(0), nullptr);
    EXPECT_TRUE(bitmap.HasBitmapFlags(QXBitmapDataFlags::Invalid));
}

TEST_F(QXBitmapDataTest, PixelsFollowEveryChangeOfTheirFormat)
{
    struct Case
    {
        JxPixelFormat file;
        std::uint32_t filePixel;
        std::uint32_t pixel;
        unsigned shadowDepth; ///< bits per pixel in memory while the format may be chosen
    };
    // Five bits of ones widen to 0xF8, not 0xFF, as 31 times 8 is 248. In Argb1555 the value
    // 0x7FFF has its top bit clear, hence the alpha of 0.
    for (const Case& test : {Case{JxPixelFormats::Argb8888, 0xFFF8F8F8, 0xFFF8F8F8, 32},
                             Case{JxPixelFormats::Rgb888, 0xF8F8F8, 0xFFF8F8F8, 32},
                             Case{JxPixelFormats::Rgb555, 0x7FFF, 0xFFF8F8F8, 16},
                             Case{JxPixelFormats::Argb1555, 0x7FFF, 0x00F8F8F8, 16}}) {
        SCOPED_TRACE(test.file);
        const std::string file = WriteImage("a.fake", 5, 3, test.file, test.filePixel);
        QXBitmapData picture(context);
        ASSERT_TRUE(picture.LoadSlot(file.c_str(), 0));
        // The last pixel of the last row. With an odd width of 5 it goes wrong first if the length
        // of a row is miscalculated.
        EXPECT_EQ(picture.PixelAt(4, 2, 0), test.pixel);

        picture.SetStorageMode(QXBitmapStorageMode::VideoShadow);
        ASSERT_TRUE(picture.LoadSlot(file.c_str(), 0));
        JxImageDesc image;
        picture.DescribeSlotImage(image);
        EXPECT_EQ(image.bitsPerPixel, test.shadowDepth);
        EXPECT_EQ(picture.PixelAt(4, 2, 0), test.pixel);

        // Loaded in fewer bits than its file has, and needed whole after all.
        picture.SetStoredPixelFormat(JxPixelFormats::Argb4444);
        // Four bits per channel keep the F of 0xF8 and lose the 8. The full value expected below
        // can therefore come only from the file, not from widening what is in memory.
        ASSERT_TRUE(picture.LoadSlot(file.c_str(), 0));
        picture.SetStorageMode(QXBitmapStorageMode::Procedural);
        EXPECT_EQ(picture.PixelAt(4, 2, 0), test.pixel);
        // The image has a single color, so scaling it must give the same pixel whatever the
        // filter.
        EXPECT_TRUE(picture.Resize(10, 6));
        EXPECT_EQ(picture.PixelAt(9, 5, 0), test.pixel);
    }
}

TEST_F(QXBitmapDataTest, LoadsWhatReadersHandOut)
{
    const std::string file = WriteImage("a.fake", 3, 2, JxPixelFormats::Argb8888, 0x80102030);
    // Not a multiple of the 4 bytes of a pixel. The last pixel reads right only if the loader goes
    // by the layout that the reader reports.
    FakeImageReader::Options().padding = 5;
    ASSERT_TRUE(bitmap.LoadSlot(file.c_str(), 1));
    EXPECT_EQ(bitmap.PixelAt(2, 1, 1), 0x80102030);
    // Loading also remembers the format of the file, to save in the same one later.
    ASSERT_NE(bitmap.SaveFormat(), nullptr);
    EXPECT_STREQ(bitmap.SaveFormat()->extension.text, "fake");

    // A format that no picture can be converted to.
    QXBitmapData shadow(context);
    shadow.SetStorageMode(QXBitmapStorageMode::VideoShadow);
    shadow.SetStoredPixelFormat(JxPixelFormats::Dxt5);
    ASSERT_TRUE(shadow.LoadSlot(file.c_str(), 0));
    // The alpha of 0x80 and the exact color show that the picture was kept as loaded.
    EXPECT_EQ(shadow.PixelAt(2, 1, 0), 0x80102030);

    // Nothing stays behind of files that can't be loaded.
    const std::string other = WriteImage("b.fake", 4, 4, JxPixelFormats::Argb8888, 0);
    // One file doesn't exist, one has an extension without a reader, and one is 4 by 4 where the
    // bitmap is 3 by 2. Slot 2 would be new, so the count has to be back at 2 after each failure.
    for (const std::string& bad : {folder.File("missing.fake"), folder.File("a.unknown"), other}) {
        EXPECT_FALSE(bitmap.LoadSlot(bad.c_str(), 2));
        EXPECT_EQ(bitmap.SlotCount(), 2);
        EXPECT_EQ(bitmap.ImageWidth(), 3);
    }
    // Here the slot exists already, and it must keep its former file name.
    EXPECT_FALSE(bitmap.LoadSlot(folder.File("missing.fake").c_str(), 1));
    EXPECT_EQ(bitmap.SlotFileName(1), file);
    EXPECT_FALSE(bitmap.LoadSlot(nullptr, 0));
}

TEST_F(QXBitmapDataTest, NoChangeOfFormatOrModeCostsAPicture)
{
    // The braces make an initializer list, whose strings live as long as the variable.
    const auto files = {WriteImage("a.fake", 4, 4, JxPixelFormats::Argb8888, 0x80102030),
                        WriteImage("b.fake", 4, 4, JxPixelFormats::Rgb565, 0x1234)};
    // Each seed builds a bitmap of two pictures, puts it through twelve random changes and
    // compares the pixels with those at the start. The traces name the seed and the step, which is
    // enough to replay a failure.
    for (unsigned seed = 0; seed < 300; ++seed) {
        SCOPED_TRACE(seed);
        std::mt19937 random(seed);
        const auto pick = [&](unsigned count) { return random() % count; };
        FakeImageReader::Options().choosesFormat = pick(2) == 0;
        auto picture = std::make_unique<QXBitmapData>(context);
        for (const std::string& file : files) {
            const int slot = picture->SlotCount();
            if (pick(2) == 0)
                ASSERT_TRUE(picture->LoadSlot(file.c_str(), slot));
            else
                ASSERT_TRUE(picture->SetSlotImage(
                    slot, Gradient(4, 4, pick(2) ? JxPixelFormats::Argb8888 : JxPixelFormats::Dxt5)));
            // The picture no longer matches the file that its slot names, so dropping its pixels
            // in trust of that name would lose it.
            if (pick(3) == 0) // a name that leads to another picture
                picture->SetSlotFileName(slot, files.begin()->c_str());
        }
        // Read before the first change, while the pixels are as they were loaded or set.
        const std::vector<std::uint32_t> expected[] = {PixelsOf(*picture, 0), PixelsOf(*picture, 1)};
        for (int step = 0; step < 12; ++step) {
            const unsigned change = pick(7);
            SCOPED_TRACE(testing::Message() << "step " << step << ": " << change);
            if (change == 0) {
                picture->SetStorageMode(static_cast<QXBitmapStorageMode>(pick(3)));
            } else if (change == 1) {
                // The 1 makes the last format a possible choice too.
                picture->SetStoredPixelFormat(pick(JxPixelFormats::BumpL8V8U8 + 1));
            } else if (change == 2) {
                picture->SetSaveMode(static_cast<QXBitmapSaveMode>(pick(5)));
            } else if (change == 3) {
                picture->SelectSlot(static_cast<int>(pick(2)));
            } else if (change == 4) { // as drawing does
                JxImageDesc video;
                JxImageDescForPixelFormat(pick(JxPixelFormats::Abgr4444 + 1), video);
                // Slot -1 is the current one. Pixels dropped in an earlier step must come back
                // here for whatever format the video copy has.
                EXPECT_TRUE(picture->BringBackPixels(-1, &video));
                if (picture->StorageMode() == QXBitmapStorageMode::Discard)
                    picture->DropReloadablePixels(-1);
            } else {
                // Change 5 saves with a scene file, where the save mode counts, and change 6 saves
                // a state without one. Both load the result into the bitmap it came from.
                const std::unique_ptr<QXSceneFile> scene = change == 5 ? context->CreateSceneFile() : nullptr;
                const std::unique_ptr<QXChunk> chunk = QXNewChunk(QXClassIds::Texture, scene.get());
                picture->SaveToChunk(*chunk, scene.get(), Tags);
                chunk->Finish();
                picture->LoadFromChunk(*chunk, Tags);
            }
        }
        // Both slots are brought back in the mode that needs whole pixels in memory, so a loss in
        // one of the steps can't hide behind a reduced format.
        picture->SetStorageMode(QXBitmapStorageMode::Procedural);
        for (const int slot : {0, 1}) {
            EXPECT_TRUE(picture->BringBackPixels(slot));
            EXPECT_EQ(PixelsOf(*picture, slot), expected[slot]);
        }
    }
}

TEST_F(QXBitmapDataTest, OpaquePicturesStayOpaqueInEveryFormat)
{
    for (JxPixelFormat from = JxPixelFormats::Argb8888; from <= JxPixelFormats::LastPlain; ++from) {
        QXPicture white(1, 1, from);
        // Sets all bits, which is full white and, where there is alpha, full alpha.
        std::memset(white.pixels.get(), 0xFF, white.Size());
        for (JxPixelFormat to = JxPixelFormats::Argb8888; to <= JxPixelFormats::LastPlain; ++to) {
            const QXPicture converted = QXConvertPicture(white.desc, to);
            // Starts at 0, because formats of fewer than four bytes fill just the low ones.
            std::uint32_t pixel = 0;
            std::memcpy(&pixel, converted.pixels.get(), converted.Size());
            // Without alpha the mask is 0 and the check passes by itself. Otherwise all alpha bits
            // must be set, also when the source had fewer of them or none.
            EXPECT_EQ(pixel & converted.desc.alphaMask, converted.desc.alphaMask) << from << " to " << to;
        }
    }
}

TEST_F(QXBitmapDataTest, OriginalFilesStandInForPixels)
{
    const std::string file = WriteImage("a.fake", 4, 4, JxPixelFormats::Argb8888, 0xFF102030);
    bitmap.SetSaveMode(QXBitmapSaveMode::ReferenceFiles);
    ASSERT_TRUE(bitmap.LoadSlot(file.c_str(), 0));
    // Slot 1 has no file, in contrast to slot 0. That is why the mode change below drops the
    // pixels of slot 0, and why slot 1 has to keep its own later.
    ASSERT_TRUE(bitmap.CreateSlotImage(4, 4, 32, 1));
    EXPECT_TRUE(bitmap.SetStorageMode(QXBitmapStorageMode::VideoShadow));
    EXPECT_FALSE(bitmap.HasSlotPixels(0));
    EXPECT_TRUE(bitmap.BringBackPixels(0));
    // Writes one pixel through the bare pointer, without telling the bitmap. The change has to be
    // noticed all the same, or the drop below would throw it away.
    std::memset(bitmap.SlotPixels(0), 1, 4);
    bitmap.DropReloadablePixels(0);
    EXPECT_TRUE(bitmap.HasSlotPixels(0)) << "it was painted";
    // Loads the file over the painted pixel, so the slot matches its file again.
    ASSERT_TRUE(bitmap.LoadSlotFile(0));
    const std::unique_ptr<QXChunk> state = QXNewChunk(QXClassIds::Texture);
    bitmap.SaveToChunk(*state, nullptr, Tags);
    state->Finish();
    bitmap.LoadFromChunk(*state, Tags);
    bitmap.DropReloadablePixels(0);
    EXPECT_FALSE(bitmap.HasSlotPixels(0)) << "a reset leaves them reloadable";
    EXPECT_NE(bitmap.SaveSlotToFile(folder.File("b.fake").c_str(), 0, false), 0);
    // The pixels were dropped, so the saved file has to come from the original, byte for byte.
    EXPECT_EQ(TempFolder::Read(folder.File("b.fake")), TempFolder::Read(file));
    // A threshold above 0 has to bring the dropped pixels back. It returns to 0 before the next
    // drop for the same reason.
    bitmap.SetPickThreshold(1);
    EXPECT_TRUE(bitmap.HasSlotPixels(0)) << "picks read them";
    bitmap.SetPickThreshold(0);
    bitmap.DropReloadablePixels(0);
    bitmap.SelectSlot(1);
    bitmap.SetStoredPixelFormat(JxPixelFormats::Rgb565);
    EXPECT_TRUE(bitmap.HasSlotPixels(1)) << "it has no file to be loaded from again";

    EXPECT_TRUE(bitmap.Resize(2, 2));
    EXPECT_EQ(bitmap.PixelAt(1, 1, 0), 0xFF102030);

    bitmap.SetStorageMode(QXBitmapStorageMode::Discard);
    // Refused with a message, and the size from the last successful change stays.
    EXPECT_FALSE(bitmap.Resize(4, 4));
    EXPECT_EQ(console, "Image can not be resized in discard mode. Resize the source image file.\n");
    EXPECT_EQ(bitmap.ImageWidth(), 2);

    // A file of the same name doesn't stand in for one that is gone.
    const TempFolder elsewhere;
    // Same name but black, and reachable through the search path. If the bitmap looked for its
    // file by name alone, the last check would read 0xFF000000.
    elsewhere.Write("a.fake", FakeImageReader::File(4, 4, JxPixelFormats::Argb8888, 0xFF000000));
    context->GetPathManager()->AddPath(QXPathManager::BitmapPaths, elsewhere.path.c_str());
    QXBitmapData last(context);
    last.SetSaveMode(QXBitmapSaveMode::ReferenceFiles);
    ASSERT_TRUE(last.LoadSlot(file.c_str(), 0));
    // Deleted before the change to discard mode, which has to see that the file is gone and keep
    // the pixels.
    std::filesystem::remove(file);
    last.SetStorageMode(QXBitmapStorageMode::Discard);
    EXPECT_EQ(last.PixelAt(0, 0, 0), 0xFF102030);
}

TEST_F(QXBitmapDataTest, SavesToFilesOfAnyKnownKind)
{
    bitmap.SetSlotImage(0, Gradient(3, 2, JxPixelFormats::Argb8888));
    const std::string target = folder.File("out.fake");
    // Returns 0 on failure, unlike the loading functions that return an error code.
    EXPECT_NE(bitmap.SaveSlotToFile(target.c_str(), 0, false), 0);
    QXBitmapData loaded(context);
    ASSERT_TRUE(loaded.LoadSlot(target.c_str(), 0));
    EXPECT_EQ(PixelsOf(loaded, 0), PixelsOf(bitmap, 0));

    // The save format decides about the kind, and the name gets its extension.
    EXPECT_EQ(bitmap.SaveSlotToFile(folder.File("two.unknown").c_str(), 0, true), 0);
    bitmap.SetSaveFormat(loaded.SaveFormat());
    EXPECT_NE(bitmap.SaveSlotToFile(folder.File("two.unknown").c_str(), 0, true), 0);
    // The name asked for was two.unknown; the extension was replaced by that of the format.
    EXPECT_TRUE(loaded.LoadSlot(folder.File("two.fake").c_str(), 0));
    EXPECT_EQ(bitmap.SaveSlotToFile(nullptr, 0, false), 0);
}

TEST_F(QXBitmapDataTest, KeyColorAndBorderBecomeTransparent)
{
    QXPicture picture(3, 3, JxPixelFormats::Argb8888);
    std::uint32_t pixels[9];
    std::fill_n(pixels, 9, 0x00112233);
    pixels[4] = 0xFF102233;
    pixels[5] = 0x00122233;
    // The description now points to the local array, while the picture's own buffer stays
    // untouched.
    picture.desc.image = reinterpret_cast<std::uint8_t*>(pixels);
    // Colors are compared without the lowest bit of each channel. The key 102332 becomes 102232,
    // and so do 112233 and 102233: both match and get alpha 0. The pixel 122233 becomes 122232,
    // doesn't match and gets alpha 0xFF.
    bitmap.SetKeyColor(0x00102332);
    bitmap.ApplyKeyColor(picture.desc);
    EXPECT_EQ(pixels[0], 0x00102232u);
    EXPECT_EQ(pixels[4], 0x00102232u);
    EXPECT_EQ(pixels[5], 0xFF122232u);

    std::fill_n(pixels, 9, 0xFF010203);
    bitmap.ClearBorderAlpha(picture.desc);
    // In a picture of 3 by 3, index 4 is the one pixel that isn't on the border.
    for (int i = 0; i < 9; ++i)
        EXPECT_EQ(pixels[i], i == 4 ? 0xFF010203u : 0x00010203u);
}

TEST_F(QXBitmapDataTest, AMovieStandsForTheSlots)
{
    FakeMovieReader::Register();
    ASSERT_TRUE(bitmap.CreateSlotImage(8, 8, 32, 1));
    // While no movie is open, a failed attempt leaves the slots as they were.
    EXPECT_FALSE(bitmap.OpenMovie("broken.movie"));
    EXPECT_TRUE(bitmap.HasSlotPixels(1));
    ASSERT_TRUE(bitmap.OpenMovie("a.movie"));
    // The three frames count as slots, and the size is now that of the movie, not 8 by 8.
    EXPECT_EQ(bitmap.SlotCount(), 3);
    EXPECT_EQ(bitmap.ImageHeight(), 2);
    EXPECT_TRUE(bitmap.SelectSlot(2));
    EXPECT_EQ(PixelsOf(bitmap, -1), (std::vector<std::uint32_t>{0xFFFF0000, 0xFF000002}));
    // A frame past the end is refused and leaves frame 2 current. The slots of a movie can't be
    // cut or removed either.
    EXPECT_FALSE(bitmap.SelectSlot(3));
    EXPECT_EQ(bitmap.CurrentSlot(), 2);
    EXPECT_FALSE(bitmap.SetSlotCount(1));
    EXPECT_FALSE(bitmap.RemoveSlot(0));

    QXBitmapData copy(context);
    copy.CopyPictures(bitmap);
    // The copy takes over the current frame as well as the movie.
    EXPECT_EQ(copy.CurrentSlot(), 2);
    EXPECT_EQ(PixelsOf(copy, -1), PixelsOf(bitmap, -1));

    // With a movie open, a failure costs it: the new name is kept, but no slots and no reader are
    // left. The copy above still has the movie for the checks that follow.
    EXPECT_FALSE(bitmap.OpenMovie("broken.movie"));
    EXPECT_STREQ(bitmap.MovieFileName(), "broken.movie");
    EXPECT_EQ(bitmap.SlotCount(), 0);
    EXPECT_EQ(bitmap.MovieReader(), nullptr);

    // A picture takes its place, if it can be loaded.
    EXPECT_FALSE(copy.LoadSlot("missing.fake", 0));
    // The failed load before this must not end the movie; the successful one below does.
    EXPECT_EQ(copy.CurrentSlot(), 2);
    EXPECT_TRUE(copy.LoadSlot(WriteImage("a.fake", 4, 4, JxPixelFormats::Argb8888, 0xFF102030).c_str(), 0));
    EXPECT_FALSE(copy.HasMovie());
    EXPECT_EQ(copy.PixelAt(3, 3, 0), 0xFF102030);
}

// State

TEST_F(QXBitmapDataTest, RawPicturesComeBackFromAChunk)
{
    for (const JxPixelFormat format : {JxPixelFormats::Argb8888, JxPixelFormats::Rgb888In32,
                                       JxPixelFormats::Rgb565, JxPixelFormats::Dxt5}) {
        SCOPED_TRACE(format);
        // Removes the pictures of the previous round, whose size would otherwise bind the next
        // ones.
        ASSERT_TRUE(bitmap.ClearSlots());
        QXBitmapData saved(context);
        // Mode and format go first, so that the pictures are stored in the format that the round
        // is about.
        saved.SetStorageMode(QXBitmapStorageMode::VideoShadow);
        saved.SetStoredPixelFormat(format);
        saved.SetSlotImage(0, Gradient(5, 3, format));
        // Leaves slot 1 without pixels. The picture for slot 2 then makes the list three long,
        // with a gap that has to survive the chunk.
        saved.SetSlotCount(2);
        saved.SetSlotImage(2, Gradient(5, 3, format));

        const std::unique_ptr<QXChunk> chunk = QXNewChunk(QXClassIds::Texture);
        saved.SaveToChunk(*chunk, nullptr, Tags);
        chunk->Finish();
        // Six slots of 7 by 7, so that neither the number nor the size can be right by chance
        // after the load.
        ASSERT_TRUE(bitmap.CreateSlotImage(7, 7, 32, 5));
        bitmap.LoadFromChunk(*chunk, Tags);
        EXPECT_EQ(chunk->LoadResult(), 0);
        ASSERT_EQ(bitmap.SlotCount(), 3);
        EXPECT_FALSE(bitmap.HasSlotPixels(1));
        for (const int slot : {0, 2})
            EXPECT_EQ(PixelsOf(bitmap, slot), PixelsOf(saved, slot));
    }

    // A state without pictures leaves them alone.
    const std::unique_ptr<QXChunk> chunk = QXNewChunk(QXClassIds::Texture);
    // A section that is none of the tags, so the load finds no pictures and the 5 by 3 ones
    // remain.
    chunk->BeginSection(1);
    chunk->Finish();
    bitmap.LoadFromChunk(*chunk, Tags);
    EXPECT_EQ(bitmap.ImageWidth(), 5);
}

TEST_F(QXBitmapDataTest, SlotsWithoutPixelsAreLoadedFromTheirFiles)
{
    WriteImage("a.fake", 4, 4, JxPixelFormats::Argb8888, 0xFF102030);
    context->GetPathManager()->AddPath(QXPathManager::BitmapPaths, folder.path.c_str());
    for (const auto mode : {QXBitmapStorageMode::Procedural, QXBitmapStorageMode::Discard}) {
        const std::unique_ptr<QXChunk> chunk = QXNewChunk(QXClassIds::Texture);
        // Written by hand: the number of slots, then a name for each. The second file is found
        // through the search path, the third nowhere.
        chunk->BeginSection(Tags.fileNames);
        chunk->PutInt(3);
        for (const char* name : {"", "a.fake", "missing.fake"})
            chunk->PutText(name);
        chunk->Finish();

        QXBitmapData loaded(context);
        loaded.SetStorageMode(mode);
        loaded.LoadFromChunk(*chunk, Tags);
        EXPECT_EQ(loaded.SlotCount(), 3);
        EXPECT_STRNE(loaded.SlotFileName(1), "a.fake") << "it is where the file was found";
        // A name that leads nowhere is kept as it was saved, and the missing picture doesn't make
        // the bitmap invalid.
        EXPECT_STREQ(loaded.SlotFileName(2), "missing.fake");
        EXPECT_FALSE(loaded.HasBitmapFlags(QXBitmapDataFlags::Invalid));
        // In discard mode the name alone is enough, and the pixels wait in their file.
        EXPECT_EQ(loaded.HasSlotPixels(1), mode == QXBitmapStorageMode::Procedural);
    }
}

TEST_F(QXBitmapDataTest, SaveModesDecideWhatAFileHolds)
{
    const std::string file = WriteImage("wood.fake", 4, 4, JxPixelFormats::Argb8888, 0xFF102030);
    QXBitmapSettings format;
    format.reader = FakeImageReader::Guid;
    format.extension = QXFileExtension("fake");
    enum Content
    {
        Names = 0,
        Raw = 1,
        Encoded = 2,
    };
    struct Case
    {
        QXBitmapSaveMode mode;
        bool hasFile;
        Content first;
        Content second; ///< of another bitmap with the same file
        bool refuses = false;
    };
    using Mode = QXBitmapSaveMode;
    // Without a file there is nothing to refer to or include, so raw pixels are saved. The same
    // happens when the encoder refuses. When files are included, the first bitmap is saved by
    // name, and a second one with the same file holds its pixels.
    for (const Case& test :
         {Case{Mode::RawData, true, Raw, Raw}, Case{Mode::ReferenceFiles, true, Names, Names},
          Case{Mode::ReferenceFiles, false, Raw, Raw}, Case{Mode::Encoded, true, Encoded, Encoded},
          Case{Mode::Encoded, true, Raw, Raw, true}, Case{Mode::UseGlobal, true, Raw, Raw},
          Case{Mode::IncludeFiles, true, Names, Raw}, Case{Mode::IncludeFiles, false, Raw, Raw}}) {
        SCOPED_TRACE(testing::Message()
                     << "mode " << static_cast<int>(test.mode) << ", file " << test.hasFile);
        FakeImageReader::Options().savesNothing = test.refuses;
        // Shared by both bitmaps of a case, because the second one's content depends on what the
        // first has put into this file.
        const std::unique_ptr<QXSceneFile> scene = context->CreateSceneFile();
        for (const Content expected : {test.first, test.second}) {
            QXBitmapData saved(context);
            ASSERT_TRUE(test.hasFile ? saved.LoadSlot(file.c_str(), 0)
                                     : saved.SetSlotImage(0, Gradient(4, 4, JxPixelFormats::Argb8888)));
            saved.SetSaveFormat(&format);
            saved.SetSaveMode(test.mode);
            const std::unique_ptr<QXChunk> chunk = QXNewChunk(QXClassIds::Texture, scene.get());
            saved.SaveToChunk(*chunk, scene.get(), Tags);
            chunk->Finish();
            EXPECT_EQ(chunk->FindSection(Tags.rawImages), expected == Raw);
            EXPECT_EQ(chunk->FindSection(Tags.encodedImages), expected == Encoded);

            QXBitmapData loaded(context);
            // The folder isn't on the search path, so a bitmap saved by name alone comes back
            // without size or pixels. The name is saved without its folder.
            loaded.LoadFromChunk(*chunk, Tags);
            EXPECT_STREQ(loaded.SlotFileName(0), test.hasFile ? "wood.fake" : "");
            EXPECT_EQ(PixelsOf(loaded, 0),
                      expected != Names ? PixelsOf(saved, 0) : std::vector<std::uint32_t>());
        }
        // The comparison gives 1 or 0: one included file, although two bitmaps use it, and none in
        // the other modes.
        EXPECT_EQ(scene->GetIncludedFiles().Count(), test.mode == Mode::IncludeFiles && test.hasFile);
    }
}

TEST_F(QXBitmapDataTest, CompressedPicturesAreSavedAsTheyAre)
{
    const std::string picture = FakeImageReader::File(Gradient(8, 8, JxPixelFormats::Dxt5).desc);
    bitmap.SetStorageMode(QXBitmapStorageMode::VideoShadow);
    // The same format as in the file, so the blocks can stay as they are. Unpacking and
    // compressing them again would hardly give the identical bytes that are expected below.
    bitmap.SetStoredPixelFormat(JxPixelFormats::Dxt5);
    ASSERT_TRUE(bitmap.LoadSlot(folder.Write("a.fake", picture).c_str(), 0));
    EXPECT_NE(bitmap.SaveSlotToFile(folder.File("b.fake").c_str(), 0, false), 0);
    EXPECT_EQ(TempFolder::Read(folder.File("b.fake")), picture);
}

TEST_F(QXBitmapDataTest, ANameStandsForAPictureThatItLeadsTo)
{
    JxString temporary;
    context->GetPathManager()->GetTemporaryFolder(temporary);
    const std::string arrived = std::string(temporary.CStr()) + "/arrived.fake";
    // The stream is a temporary that closes at the end of the statement, so the file is complete
    // before it is loaded.
    std::ofstream(arrived, std::ios::binary)
        << FakeImageReader::File(4, 4, JxPixelFormats::Argb8888, 0xFF102030);
    const std::string file = WriteImage("wood.fake", 4, 4, JxPixelFormats::Argb8888, 0xFF102030);
    const auto isSavedByName = [&](QXBitmapData& saved, QXBitmapSaveMode mode) {
        // A new scene file for each call, since a file included earlier would change the answer.
        // No raw images means that the name stands for the picture.
        const std::unique_ptr<QXSceneFile> scene = context->CreateSceneFile();
        const std::unique_ptr<QXChunk> chunk = QXNewChunk(QXClassIds::Texture, scene.get());
        saved.SetSaveMode(mode);
        saved.SaveToChunk(*chunk, scene.get(), Tags);
        chunk->Finish();
        return !chunk->FindSection(Tags.rawImages);
    };
    struct Case
    {
        const char* what;
        std::string file;
        void (*change)(QXBitmapData& loaded);
        bool isReferred;
        bool isIncluded;
    };
    const auto leave = [](QXBitmapData&) {};
    // A file in the temporary folder may be included but not referred to. Painted pixels or the
    // name of another file break the link between name and picture, so the pixels are saved.
    // Resizing keeps it, and so does a name that is taken away and given back.
    for (const Case& test :
         {Case{"as loaded", file, leave, true, true}, Case{"from a scene file", arrived, leave, false, true},
          Case{"painted", file, [](QXBitmapData& loaded) { loaded.SlotPixels(0)[5] = 7; }, false, false},
          Case{"resized", file, [](QXBitmapData& loaded) { loaded.Resize(2, 2); }, true, true},
          Case{"the same picture under its name", file,
               [](QXBitmapData& loaded) {
                   // Copied before the name is cleared, as it is needed again afterwards.
                   const JxString name = loaded.SlotFileName(0);
                   loaded.SetSlotFileName(0, "");
                   loaded.SetSlotFileName(0, name.CStr());
               },
               true, true},
          Case{"another file's name", file,
               [](QXBitmapData& loaded) { loaded.SetSlotFileName(0, "missing.fake"); }, false, false}}) {
        SCOPED_TRACE(test.what);
        QXBitmapData loaded(context);
        ASSERT_TRUE(loaded.LoadSlot(test.file.c_str(), 0));
        test.change(loaded);
        // Both questions go to the same bitmap, so the first save must leave it as it was.
        EXPECT_EQ(isSavedByName(loaded, QXBitmapSaveMode::ReferenceFiles), test.isReferred);
        EXPECT_EQ(isSavedByName(loaded, QXBitmapSaveMode::IncludeFiles), test.isIncluded);
    }
}
