#include "tests/readers/Pictures.h"

#include <gtest/gtest.h>

TEST(PcxReader, TakesThePaletteAtTheEndOfNewFilesOnly)
{
    // Three pixels in a line of four bytes; the colours 1 and 2 of the header are red and green, those at the
    // end blue and white.
    std::string file(128, '\0');
    const auto put = [&file](int offset, const std::string& bytes) {
        file.replace(offset, bytes.size(), bytes);
    };
    put(0, {10, 5, 1, 8});
    put(8, {2});
    put(19, {'\xff', 0, 0, 0, '\xff', 0});
    put(65, {1, 4});
    file += std::string("\1\2\xc0\7\xc2\0", 6); // a run of no bytes before the last one
    std::string palette(768, '\0');
    palette.replace(5, 4, "\xff\xff\xff\xff");
    file += '\x0c' + palette;

    const ReaderPtr reader = MakeReader("pcx");
    const QXBitmapSettings* loaded = Load(*reader, file);
    ASSERT_NE(loaded, nullptr);
    EXPECT_EQ(loaded->desc.paletteEntryCount, 256);
    EXPECT_EQ(Letters(*loaded), "BWK\n");
    file[1] = 3;
    loaded = Load(*reader, file);
    ASSERT_NE(loaded, nullptr);
    EXPECT_EQ(Letters(*loaded), "RGK\n");

    std::uint8_t* block = nullptr;
    EXPECT_EQ(reader->SaveToMemory(&block, loaded), 0);
}
