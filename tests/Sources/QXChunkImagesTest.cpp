/*
 * Checks how chunks store pictures: as raw planes, as the file of an image reader, and in the
 * older form that names its kind of file. Pictures are built from 32-bit pixels, put into a chunk,
 * compared as stored words, and then fetched back and compared as pixels. The value 77 put behind
 * them shows that reading ends exactly where writing did. The last test feeds whole bitmap
 * sections, intact and damaged, to a bitmap object. The fake reader has to be registered first,
 * which the fixture's constructor does.
 */
#include "Sources/files/QXChunk.h"
#include "Sources/pictures/QXBitmapData.h"
#include "tests/support/EngineTest.h"
#include "tests/support/FakeImageReader.h"

namespace {

class QXChunkImagesTest : public EngineTest
{
protected:
    QXChunkImagesTest() { FakeImageReader::Register({"tga", "jpg"}); }

    const std::unique_ptr<QXChunk> chunk = QXNewChunk(QXClassIds::Texture);
};

QXPicture MakePicture(int width, int height, const std::vector<std::uint32_t>& pixels)
{
    QXPicture picture(width, height, JxPixelFormats::Argb8888);
    // Copies as many bytes as the picture holds, so pixels must have at least width * height
    // values.
    std::memcpy(picture.pixels.get(), pixels.data(), picture.Size());
    return picture;
}

std::vector<std::uint32_t> PixelsOf(const QXPicture& picture)
{
    std::vector<std::uint32_t> pixels(picture.desc.width * picture.desc.height);
    // An empty picture has nothing to copy from.
    if (!picture.IsEmpty())
        std::memcpy(pixels.data(), picture.pixels.get(), pixels.size() * 4);
    return pixels;
}

std::vector<std::uint32_t> DataOf(QXChunk& chunk)
{
    // The chunk must be finished before its size and words are read. The first word is the data
    // size and is left out, so index 0 of the result is the first data word.
    chunk.Finish();
    return {chunk.Words() + 1, chunk.Words() + 1 + chunk.PayloadSize() / 4};
}

} // namespace

TEST_F(QXChunkImagesTest, RawPicturesAreStoredPlaneByPlaneFromTheLastLineUp)
{
    const std::vector<std::uint32_t> pixels = {0x11121314, 0x21222324, 0x31323334,
                                               0x41424344, 0x51525354, 0x61626364};
    const QXPicture picture = MakePicture(3, 2, pixels);
    chunk->PutRawBitmap(&picture.desc);
    chunk->PutRawBitmap(nullptr);
    chunk->PutInt(77);
    // Eight header words come first: 32 bits, width 3, height 2, four colour masks and a 0. Then
    // each plane follows with its byte count, 6, in the order blue, green, red, alpha. In the blue
    // plane, 0x14645444 and 0x3424 are the bytes 44 54 64 of the lower line and 14 24 34 of the
    // upper one, padded to two words. The 0 before 77 is the null picture.
    EXPECT_EQ(DataOf(*chunk),
              (std::vector<std::uint32_t>{32,         3,      2, 0xFF000000, 0x00FF0000, 0x0000FF00,
                                          0xFF,       0,      6, 0x14645444, 0x3424,     6,
                                          0x13635343, 0x3323, 6, 0x12625242, 0x3222,     6,
                                          0x11615141, 0x3121, 0, 77}));

    EXPECT_EQ(PixelsOf(chunk->FetchRawBitmap()), pixels);
    EXPECT_TRUE(chunk->FetchRawBitmap().IsEmpty());
    EXPECT_EQ(chunk->FetchInt(), 77);
}

TEST_F(QXChunkImagesTest, ReadsCodedColorPlanesAndMissingAlpha)
{
    // A grey block of 8 x 8 pixels: quality, size, and four runs of zeros.
    const std::uint8_t grey[] = {100, 8, 0, 0, 0, 8, 0, 0, 0, 0x3C, 0xCF, 0xF3};
    const std::uint8_t alpha[64] = {9};
    for (const int alphaSize : {64, 0}) {
        // The header ends in 1 where a raw picture has 0, which makes the three colour planes
        // coded. The alpha plane behind them is plain bytes.
        for (const int word : {32, 8, 8, -1, 0, 0, 0, 1})
            chunk->PutInt(word);
        for (int plane = 0; plane < 3; ++plane)
            chunk->PutBlock(sizeof(grey), grey);
        chunk->PutBlock(alphaSize, alpha);
    }
    chunk->Finish();
    const std::vector<std::uint32_t> withAlpha = PixelsOf(chunk->FetchRawBitmap());
    ASSERT_EQ(withAlpha.size(), 64u);
    EXPECT_EQ(withAlpha[7 * 8], 0x09808080u);
    EXPECT_EQ(withAlpha[0], 0x00808080u);
    // The second picture has an alpha block of size 0 and is read as fully opaque.
    EXPECT_EQ(PixelsOf(chunk->FetchRawBitmap()), std::vector<std::uint32_t>(64, 0xFF808080));
    EXPECT_EQ(chunk->LoadResult(), 0);
}

TEST_F(QXChunkImagesTest, EncodedPicturesKeepTheirAlpha)
{
    struct Case
    {
        bool savesAlpha;
        std::vector<std::uint32_t> pixels;
        std::uint32_t kind;
    };
    const std::vector<std::uint32_t> varied = {0x10203040, 0x20203040, 0x30203040};
    const std::vector<std::uint32_t> constant = {0x80203040, 0x80303040, 0x80403040};
    // The first word tells how alpha was kept: 1 if the reader's file carries it, 2 if the reader
    // can't save it and the chunk has to keep it. Both varied and constant alpha must survive the
    // second way.
    for (const Case& test : {Case{true, varied, 1}, Case{false, varied, 2}, Case{false, constant, 2}}) {
        FakeImageReader::Options().savesAlpha = test.savesAlpha;
        const QXReaderPtr<QXBitmapReader> reader(QXGetPluginManager()->FindBitmapReader("fake"));
        const std::unique_ptr<QXChunk> coded = QXNewChunk(QXClassIds::Texture);
        const QXPicture picture = MakePicture(3, 1, test.pixels);
        EXPECT_TRUE(coded->PutEncodedBitmap(&picture.desc, *reader, {}));
        coded->PutInt(77);
        // The extension has no length, and its end takes a word of its own here.
        const std::vector<std::uint32_t> data = DataOf(*coded);
        // 0x656B6166 is "fake" with its first letter in the lowest byte. The four letters fill
        // that word, so the closing zero needs the next one.
        EXPECT_EQ(std::vector(data.begin(), data.begin() + 5),
                  (std::vector<std::uint32_t>{test.kind, 0x656B6166, 0, FakeImageReader::Guid.first,
                                              FakeImageReader::Guid.second}));
        EXPECT_EQ(PixelsOf(coded->FetchEncodedBitmap(JxPixelFormats::Argb8888)), test.pixels);
        EXPECT_EQ(coded->FetchInt(), 77);
    }

    FakeImageReader::Options().savesNothing = true;
    const QXReaderPtr<QXBitmapReader> reader(QXGetPluginManager()->FindBitmapReader("fake"));
    const QXPicture picture = MakePicture(3, 1, varied);
    EXPECT_FALSE(chunk->PutEncodedBitmap(&picture.desc, *reader, {}));
    // A failed save must leave no half-written picture behind, or whatever is put next would be
    // read at the wrong place.
    EXPECT_EQ(chunk->PayloadSize(), 0);
}

TEST_F(QXChunkImagesTest, OlderPicturesNameTheirKindOfFile)
{
    const std::string file = FakeImageReader::File(2, 1, JxPixelFormats::Rgb888, 0x102030);
    // The same file is stored bare, behind a prefix for jpg and behind one for gif. The prefix
    // counts in either case, and must be taken off before the reader sees the file. Only tga and
    // jpg are registered, so the gif one comes back empty.
    for (const std::string& content : {file, "qxJPG" + file, "QXGIF" + file}) {
        chunk->PutInt(0);
        chunk->PutBlock(static_cast<int>(content.size()), content.data());
    }
    chunk->Finish();
    const std::vector<std::uint32_t> pixels(2, 0xFF102030);
    EXPECT_EQ(PixelsOf(chunk->FetchLegacyBitmap()), pixels);
    EXPECT_EQ(PixelsOf(chunk->FetchLegacyBitmap()), pixels);
    EXPECT_TRUE(chunk->FetchLegacyBitmap().IsEmpty()) << "there is no reader for it";
}

TEST_F(QXChunkImagesTest, DamagedPicturesLeaveTheirSlotsEmpty)
{
    constexpr QXBitmapSectionTags Tags = {0x1000, 0x100000, 0x20000, 0x10000, 0x4000};
    const QXPicture picture = MakePicture(3, 1, {0x10203040, 0x20203040, 0x30203040});
    FakeImageReader::Options().savesAlpha = false;
    const QXReaderPtr<QXBitmapReader> reader(QXGetPluginManager()->FindBitmapReader("fake"));

    chunk->BeginSection(Tags.encodedImages);
    // Two slots of 3 x 1 pixels with 32 bits each, followed by one encoded picture per slot.
    for (const int word : {2, 3, 1, 32})
        chunk->PutInt(word);
    for (int i = 0; i < 2; ++i)
        EXPECT_TRUE(chunk->PutEncodedBitmap(&picture.desc, *reader, {}));
    const std::vector<std::uint32_t> encoded = DataOf(*chunk);
    // Starts the chunk over, so that the raw section doesn't end up behind the encoded one.
    chunk->BeginWriting();
    chunk->BeginSection(Tags.rawImages);
    chunk->PutInt(2);
    for (int i = 0; i < 2; ++i)
        chunk->PutRawBitmap(&picture.desc);
    const std::vector<std::uint32_t> raw = DataOf(*chunk);

    // Cut off at every word, and with every word replaced by what makes sizes and counts wrong.
    const auto load = [&](const std::vector<std::uint32_t>& words) {
        chunk->BeginWriting();
        // The words include the section's own tag and link, so these are damaged in turn as well.
        chunk->PutRawBytes(static_cast<int>(words.size() * 4), words.data());
        chunk->Finish();
        QXBitmapData bitmap(context);
        bitmap.LoadFromChunk(*chunk, Tags);
        return bitmap.SlotCount() == 2 && bitmap.HasSlotPixels(0) && bitmap.HasSlotPixels(1);
    };
    for (const std::vector<std::uint32_t>& data : {encoded, raw}) {
        EXPECT_TRUE(load(data));
        for (std::size_t i = 0; i < data.size(); ++i) {
            // With i words kept, the end of the second picture is always missing, so at least one
            // slot must stay without pixels.
            EXPECT_FALSE(load({data.begin(), data.begin() + i}));
            for (const std::uint32_t wrong : {0u, 1u, 0x7FFFFFFFu, 0x80000000u, 0xFFFFFFFFu}) {
                std::vector<std::uint32_t> damaged = data;
                damaged[i] = wrong;
                // The result isn't compared, because some replaced words, such as plain pixel
                // values, still leave a picture that loads. What counts is that loading comes to
                // an end with every value.
                load(damaged);
            }
        }
    }
}
