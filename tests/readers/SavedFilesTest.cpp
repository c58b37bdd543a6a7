/*
 * Saves pictures through each format's options and checks what returns. Plain colours must come
 * back as the same letters, and run-length encoded files must decode to the same bytes as plain
 * ones. Source pictures in 16 bits, with a palette or in compressed blocks are either converted or
 * refused with an empty file. The last test pins the numbers that each format answers when a path
 * can't be opened.
 */
#include "tests/readers/Pictures.h"
#include "tests/support/TempFolder.h"

#include <gtest/gtest.h>

#include <cstring>
#include <random>

namespace {

constexpr char Colors[] = "RGBWK\nYYYYC\nMMKWR\n";

// Each option takes four bytes after the 140 of the bare record, so 148 announces two options and
// 160 five. A size of 140 announces none.
struct SaveCase
{
    const char* extension;
    int size; ///< of the settings record
    std::vector<int> options;
};

/// Few colours in random order: runs and stretches of all lengths.
TestPicture RandomPicture(std::mt19937& random)
{
    TestPicture picture(1 + static_cast<int>(random() % 300), 1 + static_cast<int>(random() % 4));
    // On average one pixel in this many draws a new colour, so 1 gives short runs and 4 longer
    // ones. Red and blue are switched separately, which makes four colours, and a draw can repeat
    // the last one.
    const int change = 1 + static_cast<int>(random() % 4);
    std::uint32_t color = 0xff000000;
    for (std::uint32_t& pixel : picture.pixels) {
        if (random() % change == 0)
            color = 0xff000000 | (random() % 2 ? 0xff0000 : 0) | (random() % 2 ? 0xff : 0);
        pixel = color;
    }
    return picture;
}

} // namespace

TEST(Readers, SavedPicturesComeBack)
{
    const SaveCase cases[] = {
        {"bmp", 140, {}},
        {"bmp", 144, {8}},
        {"bmp", 144, {9}},
        {"bmp", 144, {16}},
        {"bmp", 144, {24}},
        {"bmp", 144, {32}},
        {"tga", 140, {}},
        {"tga", 148, {16, 0}},
        {"tga", 148, {24, 0}},
        {"tga", 148, {24, 1}},
        {"tga", 148, {32, 1}},
        {"dds", 140, {}},
        {"dds", 144, {20}},
        {"dds", 144, {22}},
        {"dds", 144, {23}},
        {"dds", 144, {25}},
        {"dds", 144, {26}},
        {"dds", 144, {27}},
        {"tif", 140, {}},
        {"tif", 144, {1}},
        {"png", 140, {}},
        {"png", 160, {9, 15, 24, 0, 1}},
        {"png", 160, {0, 0, 8, 0, 0}},
        {"png", 160, {3, 8, 1, 2, 1}},
    };
    const TempFolder folder;
    TestPicture picture(Colors);
    for (const SaveCase& test : cases) {
        // A fresh copy for each case, so that options set for one don't reach the next.
        QXBitmapSettings settings = picture.settings;
        settings.size = test.size;
        std::string name = test.extension;
        for (std::size_t i = 0; i < test.options.size(); ++i) {
            settings.SetOption(static_cast<int>(i), test.options[i]);
            // Options go in front one by one: 24 and 1 for tga end as "1.24.tga".
            name = std::to_string(test.options[i]) + "." + name;
        }
        SCOPED_TRACE(name);
        const ReaderPtr reader = MakeReader(test.extension);
        const std::string file = Save(*reader, settings);
        const QXBitmapSettings* loaded = Load(*reader, file);
        ASSERT_NE(loaded, nullptr);
        EXPECT_EQ(Letters(*loaded), Colors);

        reader->SaveToFile(folder.File(name).c_str(), &settings);
        // With options given, SaveToFile for tga doesn't follow the depth asked for, while Save
        // does. The two files must therefore be equal at 32 and differ at 16 and 24. The list may
        // be empty, and the test of takesOwnDepth keeps options[0] from being read then.
        const bool takesOwnDepth = std::string(test.extension) == "tga" && test.size != 140;
        EXPECT_EQ(TempFolder::Read(folder.File(name)) == file, !takesOwnDepth || test.options[0] == 32);
    }
}

TEST(Readers, RunLengthEncodingLosesNothing)
{
    struct Pair
    {
        const char* extension;
        int size;
        int plain[2];
        int encoded[2];
    };
    const Pair pairs[] = {
        {"bmp", 144, {8, 0}, {9, 0}},   {"tga", 148, {16, 0}, {16, 1}}, {"tga", 148, {24, 0}, {24, 1}},
        {"tga", 148, {32, 0}, {32, 1}}, {"tga", 148, {64, 0}, {64, 1}},
    };
    std::mt19937 random(1);
    for (const Pair& pair : pairs) {
        for (int i = 0; i < 40; ++i) {
            TestPicture picture = RandomPicture(random);
            picture.settings.size = pair.size;
            // Two readers, so that the comparison doesn't depend on the first picture outliving a
            // second load.
            const ReaderPtr readers[] = {MakeReader(pair.extension), MakeReader(pair.extension)};
            const QXBitmapSettings* loaded[2];
            for (int k = 0; k < 2; ++k) {
                const int* const options = k == 0 ? pair.plain : pair.encoded;
                picture.settings.SetOption(0, options[0]);
                // For bmp this is 0 and lies past the 144 bytes announced; there the first option
                // alone chooses the encoding, 8 or 9.
                picture.settings.SetOption(1, options[1]);
                loaded[k] = Load(*readers[k], Save(*readers[k], picture.settings));
                ASSERT_NE(loaded[k], nullptr);
            }
            const JxImageDesc& desc = loaded[0]->desc;
            // The descriptions must agree first, because one size serves both buffers below. The
            // source picture isn't compared, as a lower depth may change its colours in both files
            // alike.
            ASSERT_FALSE(desc != loaded[1]->desc);
            ASSERT_EQ(std::memcmp(loaded[0]->data, loaded[1]->data, desc.bytesPerLine * desc.height), 0)
                << pair.extension << " " << pair.plain[0] << ", picture " << i;
        }
    }
}

TEST(Readers, PicturesInOtherLayoutsAreConvertedOrRefused)
{
    // Two pixels each, red and white.
    std::uint8_t words1555[] = {0x00, 0xfc, 0xff, 0xff};
    // Index 1 picks the entry FF 00 00, red, and index 0 the white one.
    std::uint8_t indexes[] = {1, 0};
    std::uint8_t palette[] = {0xff, 0xff, 0xff, 0xff, 0x00, 0x00}; // masks below put red first
    // A DXT5 block has 16 bytes for 4 * 4 pixels, so one block covers the 2 * 1 picture.
    std::uint8_t blocks[16] = {};
    QXBitmapSettings pictures[3];
    // In little-endian order the words are 0xFC00, alpha and full red, and 0xFFFF, white.
    JxImageDescForPixelFormat(JxPixelFormats::Argb1555, pictures[0].desc);
    pictures[0].desc.bytesPerLine = 4;
    pictures[0].data = words1555;
    JxImageDescForPixelFormat(JxPixelFormats::Bgr888, pictures[1].desc);
    pictures[1].desc.bitsPerPixel = 8;
    pictures[1].desc.bytesPerLine = 2;
    pictures[1].desc.bytesPerPaletteEntry = 3;
    pictures[1].desc.paletteEntryCount = 2;
    pictures[1].desc.palette = palette;
    pictures[1].data = indexes;
    JxImageDescForPixelFormat(JxPixelFormats::Dxt5, pictures[2].desc);
    pictures[2].data = blocks;
    for (QXBitmapSettings& picture : pictures) {
        picture.desc.width = 2;
        picture.desc.height = 1;
        for (const char* extension : {"bmp", "tga", "tif", "png", "jpg", "dds"}) {
            SCOPED_TRACE(extension);
            const ReaderPtr reader = MakeReader(extension);
            const std::string file = Save(*reader, picture);
            // Compressed blocks can be stored as they are in dds; the other formats have to refuse
            // them.
            const bool isRefused = &picture == &pictures[2] && std::string(extension) != "dds";
            ASSERT_EQ(file.empty(), isRefused);
            // JPEG is lossy, so exact letters can't be expected of it.
            if (isRefused || std::string(extension) == "jpg" || &picture == &pictures[2])
                continue;
            const QXBitmapSettings* loaded = Load(*reader, file);
            ASSERT_NE(loaded, nullptr);
            EXPECT_EQ(Letters(*loaded), "RW\n");
        }
    }
}

TEST(Readers, AnswerWhenAFileCannotBeOpened)
{
    struct Case
    {
        const char* extension;
        int load;
        int save;
    };
    // For pcx, dds, jpg and png a save answers 0 here too, so their 0 doesn't prove that a file
    // was written.
    const Case cases[] = {{"bmp", 2, 5},  {"tga", 2, 5},  {"pcx", 2, 0}, {"dds", 2, 0},
                          {"tif", -1, 1}, {"jpg", -1, 0}, {"png", -1, 0}};
    const TempFolder folder;
    const TestPicture picture(Colors);
    for (const Case& test : cases) {
        const ReaderPtr reader = MakeReader(test.extension);
        // The folder in between doesn't exist, so the path can be neither read nor created.
        const std::string name = folder.File("missing/picture");
        QXBitmapSettings* loaded = nullptr;
        EXPECT_EQ(reader->LoadFromFile(name.c_str(), &loaded), test.load) << test.extension;
        EXPECT_EQ(reader->SaveToFile(name.c_str(), &picture.settings), test.save) << test.extension;
    }
}
