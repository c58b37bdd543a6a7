/*
 * Feeds picture files to the readers whole, damaged at random and spoiled at one chosen place.
 * Whole files must give the right letters from memory and from disk. Randomly damaged ones may
 * load or fail, but must not make a reader leave their bytes. Spoiled ones must answer with an
 * exact number, where 0 means that a picture was loaded.
 */
#include "tests/readers/SampleFiles.h"
#include "tests/readers/Pictures.h"
#include "tests/support/TempFolder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

TEST(Readers, FilesOfOtherProgramsHaveTheRightPixels)
{
    const TempFolder folder;
    for (const SampleFile& sample : SampleFiles) {
        SCOPED_TRACE(sample.name);
        const ReaderPtr reader = MakeReader(sample.Extension());
        const QXBitmapSettings* loaded = Load(*reader, sample.Bytes());
        ASSERT_NE(loaded, nullptr);
        EXPECT_EQ(Letters(*loaded), sample.picture);

        std::string name = folder.Write(sample.name, sample.Bytes());
        // The reader gets the path with backslashes and has to find the file on platforms with
        // other separators too.
        std::replace(name.begin(), name.end(), '/', '\\');
        QXBitmapSettings* loadedFromFile = nullptr;
        ASSERT_EQ(reader->LoadFromFile(name.c_str(), &loadedFromFile), 0);
        EXPECT_EQ(Letters(*loadedFromFile), sample.picture);
    }
}

static void LoadAnyBytes(const std::string& extension, const std::string& bytes)
{
    const ReaderPtr reader = MakeReader(extension);
    // The copy ends where the file does, so that the address checker sees whoever reads on.
    const std::vector<char> file(bytes.begin(), bytes.end());
    QXBitmapSettings* loaded = nullptr;
    // Reading the last pixel shows whether the data reaches as far as width and height claim.
    if (reader->LoadFromMemory(file.data(), static_cast<int>(file.size()), &loaded) == 0)
        PixelAt(*loaded, loaded->desc.width - 1, loaded->desc.height - 1);
}

TEST(Readers, DamagedFilesFailOrGiveAPicture)
{
    std::vector<std::pair<std::string, std::string>> files;
    for (const SampleFile& sample : SampleFiles)
        files.emplace_back(sample.Extension(), sample.Bytes());
    TestPicture picture("RGBWK\nYYYYC\nMMKWR\n");
    for (const char* extension : {"jpg", "png", "tif", "dds"})
        files.emplace_back(extension, Save(*MakeReader(extension), picture.settings));

    // The standard fixes this generator's sequence, so a variant that fails comes again in the
    // next run.
    std::mt19937 random(2);
    constexpr int VariantCount = 100;
    for (const auto& [extension, bytes] : files) {
        // Tries every shorter length, from no bytes at all to one less than the whole file.
        for (std::size_t size = 0; size < bytes.size(); ++size)
            LoadAnyBytes(extension, bytes.substr(0, size));
        for (int i = 0; i < VariantCount; ++i) {
            std::string damaged = bytes;
            // At most three bytes change, since a place can be hit twice or get its old value. The
            // remainder needs a file that isn't empty.
            for (int k = 0; k < 3; ++k)
                damaged[random() % damaged.size()] = static_cast<char>(random());
            LoadAnyBytes(extension, damaged);
        }
    }
}

TEST(Readers, RefusedFilesSayWhatIsWrong)
{
    struct Case
    {
        const char* sample;
        int offset;
        std::string bytes; ///< that stand there instead; none to cut the file off
        int result;
    };
    const std::string zeros(4, '\0');
    // A literal would end at its first zero byte, so zeros come from a string with a length. The
    // huge TGA measures 0x5001 = 20481 pixels each way, or 20481 * 20481 * 3 = 1,258,414,083
    // bytes. Zeros at offset 8 of the PCX put its last column at 0, which still leaves one column,
    // so this case alone loads.
    const Case cases[] = {
        {"windows_24bit.bmp", 0, "MB", 3},
        {"windows_24bit.bmp", 17, "", 3},
        {"windows_24bit.bmp", 18, zeros, 3}, // width
        {"windows_24bit.bmp", 18, "\xff\xff\xff\xff", 3},
        {"windows_24bit.bmp", 22, zeros, 3}, // height
        {"windows_24bit.bmp", 100, "", 4},
        {"long_header_16bit.bmp", 30, "\3", 3}, // colours as masks
        {"8bit_few_colors.bmp", 30, "\2", 3},   // run-length encoding for 4 bits
        {"run_length_8bit.bmp", 18, "\xff\xff\xff\x7f", 3},
        {"from_bottom_left_24bit.tga", 17, "", 3},
        {"from_bottom_left_24bit.tga", 12, zeros, 3},
        {"from_bottom_left_24bit.tga", 62, "", 4},
        {"run_length_24bit.tga", 12, "\x01\x50\x01\x50", 4}, // a picture of more than a gigabyte
        {"color_map_24bit.tga", 0, "\xff", 4},
        {"color_map_24bit.tga", 1, zeros.substr(0, 1), 3}, // no colour map
        {"24bit.pcx", 127, "", 3},
        {"24bit.pcx", 8, zeros.substr(0, 2), 0},
        {"24bit.pcx", 4, "\5", 3},  // begins behind its end
        {"24bit.pcx", 65, "\2", 3}, // planes
        {"24bit.pcx", 66, "\4", 4}, // bytes of a line
        {"four_planes.pcx", 150, "", 4},
        {"565.dds", 4, "\x7b", 2},
        {"565.dds", 20, "\x09", 2}, // pitch
        {"565.dds", 140, "", 2},
        {"dxt1.dds", 143, "", 2},
        {"dxt1.dds", 87, "9", 2},
    };
    for (const Case& test : cases) {
        const auto sample = std::find_if(SampleFiles.begin(), SampleFiles.end(), [&](const SampleFile& file) {
            return std::string(file.name) == test.sample;
        });
        ASSERT_NE(sample, SampleFiles.end()) << test.sample;
        std::string bytes = sample->Bytes();
        // Overwriting as many bytes as are put in keeps later offsets valid. The offset has to lie
        // inside the sample: past its end replace throws, and resize adds zeros instead of
        // cutting.
        if (test.bytes.empty())
            bytes.resize(test.offset);
        else
            bytes.replace(test.offset, test.bytes.size(), test.bytes);
        const ReaderPtr reader = MakeReader(sample->Extension());
        QXBitmapSettings* loaded = nullptr;
        EXPECT_EQ(reader->LoadFromMemory(bytes.data(), static_cast<int>(bytes.size()), &loaded), test.result)
            << test.sample << ", offset " << test.offset;
    }
}
