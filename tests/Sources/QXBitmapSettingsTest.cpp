#include "Sources/pictures/QXBitmapReader.h"
#include "mathlib/memory/JxAlignedAlloc.h"

#include <gtest/gtest.h>

#include <cstring>
#include <vector>

namespace {

std::uint32_t Word(const std::uint8_t* block, int offset)
{
    std::uint32_t word;
    std::memcpy(&word, block + offset, sizeof(word));
    return word;
}

void SetWord(std::uint8_t* block, int offset, std::uint32_t word)
{
    std::memcpy(block + offset, &word, sizeof(word));
}

/// Loads a picture of one pixel.
class OnePixelReader : public QXBitmapReader
{
public:
    OnePixelReader() : QXBitmapReader(Defaults()) {}

    const QXPluginEntry* GetPluginEntry() const override { return nullptr; }
    int LoadFromFile(const char*, QXBitmapSettings** loaded) override
    {
        ReleasePicture();
        settings.data = static_cast<std::uint8_t*>(JxAlignedAlloc(4, 16));
        *loaded = &settings;
        return 0;
    }
    int LoadFromMemory(const void*, int, QXBitmapSettings**) override { return 1; }
    int SaveToFile(const char*, const QXBitmapSettings*) override { return 0; }
    int SaveToMemory(std::uint8_t**, const QXBitmapSettings*) override { return 0; }

private:
    static QXBitmapSettings Defaults()
    {
        QXBitmapSettings defaults;
        defaults.size = QXBitmapSettings::BaseSize + 4;
        defaults.SetOption(0, 24);
        return defaults;
    }
};

} // namespace

TEST(QXBitmapSettings, StoredFormHasItsFieldsInPlaceAndNoAddresses)
{
    std::uint8_t pixels[4];
    QXBitmapSettings settings;
    settings.size = 148;
    settings.reader = QXGuid(0x11111111, 0x22222222);
    settings.shortExtension = QXShortExtension("jpg");
    settings.extension = QXFileExtension("jpeg");
    JxImageDescForPixelFormat(JxPixelFormats::Argb8888, settings.desc);
    settings.desc.width = 7;
    settings.desc.height = 5;
    settings.desc.bytesPerLine = 28;
    settings.desc.bytesPerPaletteEntry = 3;
    settings.desc.paletteEntryCount = 16;
    settings.desc.palette = settings.desc.image = settings.data = pixels;
    settings.SetFloatOption(0, 0.75f);
    settings.SetOption(1, 5);

    const QXStoredBitmapSettings stored = QXPackBitmapSettings(settings);
    ASSERT_EQ(stored.size, 148);
    const std::uint32_t words[] = {148,        0x11111111, 0x22222222,   0x0067706a, 52,         0,
                                   7,          5,          28,           32,         0x00ff0000, 0x0000ff00,
                                   0x000000ff, 0xff000000, 16 << 16 | 3, 0,          0,          0};
    for (int i = 0; i < 18; ++i)
        EXPECT_EQ(Word(stored.bytes, i * 4), words[i]) << "word " << i;
    EXPECT_STREQ(reinterpret_cast<const char*>(stored.bytes) + 72, "jpeg");
    EXPECT_EQ(Word(stored.bytes, 140), 0x3f400000u);
    EXPECT_EQ(Word(stored.bytes, 144), 5u);

    const auto loaded = QXConvertSavedBitmapSettings(stored.bytes, stored.size);
    ASSERT_NE(loaded, nullptr);
    EXPECT_EQ(loaded->data, nullptr);
    const QXStoredBitmapSettings again = QXPackBitmapSettings(*loaded);
    EXPECT_EQ(again.size, stored.size);
    EXPECT_EQ(std::memcmp(again.bytes, stored.bytes, stored.size), 0);
}

TEST(QXBitmapSettings, OldBlocksGetTheirFieldsAndOptions)
{
    for (const int headerSize : {52, 72}) {
        SCOPED_TRACE(headerSize);
        std::vector<std::uint8_t> block(headerSize + 4);
        SetWord(block.data(), 0, headerSize + 4);
        SetWord(block.data(), 4, 0x11111111);
        std::memcpy(&block[12], "tga", 4);
        const int widthOffset = headerSize == 52 ? 16 : 24;
        if (headerSize == 72)
            SetWord(block.data(), 16, 52);
        for (int i = 0; i < 8; ++i)
            SetWord(block.data(), widthOffset + i * 4, 100 + i);
        SetWord(block.data(), headerSize - 4, 0xdeadbeef); // where the pixels once lay
        SetWord(block.data(), headerSize, 32);

        const auto settings = QXConvertSavedBitmapSettings(block.data(), static_cast<int>(block.size()));
        ASSERT_NE(settings, nullptr);
        EXPECT_EQ(settings->size, 144);
        EXPECT_EQ(settings->reader, QXGuid(0x11111111, 0));
        EXPECT_STREQ(settings->extension.text, "tga");
        EXPECT_EQ(settings->desc.size, 52u);
        EXPECT_EQ(settings->desc.width, 100);
        EXPECT_EQ(settings->desc.alphaMask, 107u);
        EXPECT_EQ(settings->data, nullptr);
        EXPECT_EQ(settings->GetOption(0), 32);
    }
}

TEST(QXBitmapSettings, BlocksOfAnySizeAreConvertedOrRefused)
{
    for (int size = 0; size <= 300; ++size) {
        std::vector<std::uint8_t> block(size, 0xff);
        if (size >= 4)
            SetWord(block.data(), 0, size);
        const auto settings = QXConvertSavedBitmapSettings(block.data(), size);
        EXPECT_EQ(settings != nullptr, size >= 52 && size <= 255) << size;
        if (size < 140)
            continue;
        SetWord(block.data(), 0, size + 1);
        EXPECT_EQ(QXConvertSavedBitmapSettings(block.data(), size), nullptr) << size;
    }
}

TEST(QXBitmapReader, TakesOptionsOnlyFromRecordsOfItsOwnSize)
{
    OnePixelReader reader;
    QXBitmapSettings* current = nullptr;
    reader.GetDefaultSettings(&current);
    for (const int size : {0, 140, 148, 144}) {
        QXBitmapSettings given;
        given.size = size;
        given.desc.width = size;
        given.SetOption(0, 8);
        reader.SetDefaultSettings(&given);
        EXPECT_EQ(current->size, 144);
        EXPECT_EQ(current->desc.width, size);
        EXPECT_EQ(current->GetOption(0), size == 144 ? 8 : 24) << size;
    }
}

TEST(QXBitmapReader, PicturesAreFreedOnceWhoeverHasThem)
{
    OnePixelReader reader;
    QXBitmapSettings* loaded = nullptr;
    reader.LoadFromFile("", &loaded);
    reader.LoadFromFile("", &loaded);
    std::uint8_t* const taken = loaded->data;
    loaded->data = nullptr;
    reader.LoadFromFile("", &loaded);

    // Settings that name a caller's pixels don't make them the reader's.
    std::uint8_t pixels[4];
    QXBitmapSettings given;
    given.data = pixels;
    reader.SetDefaultSettings(&given);
    reader.LoadFromFile("", &loaded);
    reader.FreeMemory(taken);
}
