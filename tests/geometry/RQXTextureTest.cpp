/*
 * Checks that an RQXTexture survives being written to a QXChunk and read back, and how it loads
 * image files, gets copied and works without a context. SaveAndLoad sends a texture through a
 * chunk into a new one, whose getters are then compared with what was set. Other tests write the
 * chunk by hand, section by section, to pin down the layouts that LoadState has to accept.
 * Pictures come from the fake image reader or from bare DDS headers, written to temporary folders,
 * and one test saves whole scene files and counts the pictures in them.
 */
#include "Sources/files/QXChunk.h"
#include "Sources/managers/QXPathManager.h"
#include "Sources/objects/QXObjectState.h"
#include "tests/geometry/MaterialTest.h"
#include "tests/support/FakeImageReader.h"
#include "tests/support/SceneFileReader.h"
#include "tests/support/TempFolder.h"

#include <algorithm>

namespace {

class RQXTextureTest : public MaterialTest
{
protected:
    RQXTextureTest() { FakeImageReader::Register({"dds"}); }

    /// The texture's state read by a new texture.
    RQXTexture* SaveAndLoad(RQXTexture& texture)
    {
        // The chunk is owned here and gone when this method returns, so the loaded texture must
        // have taken over all it needs by then.
        const std::unique_ptr<QXChunk> chunk = texture.SaveState(nullptr, WholeState);
        RQXTexture* const loaded = CreateTexture();
        // An EXPECT, since the ASSERT macros of GoogleTest return without a value and can't be
        // used in a method that returns a pointer.
        EXPECT_EQ(loaded->LoadState(chunk.get(), nullptr), 0);
        return loaded;
    }

    TempFolder folder;
};

/// Only the header counts.
std::string DdsFile(std::uint32_t fourCharacterCode, std::uint32_t capabilities)
{
    std::string file = "DDS ";
    // Growing the string fills it with zero bytes, so each header field that isn't set below reads
    // as 0. A DDS header ends at byte 128, which leaves 72 bytes behind it.
    file.resize(200);
    // In a DDS file the four-character code is at byte 84 and the second capability word, with the
    // cube map and volume bits, at byte 112. Both are counted from the start of the file,
    // including the four letters in front.
    std::memcpy(&file[84], &fourCharacterCode, 4);
    std::memcpy(&file[112], &capabilities, 4);
    return file;
}

} // namespace

TEST_F(RQXTextureTest, ComesBackFromItsState)
{
    // One slot and three slots, each with and without a known format, make four passes. Mipmapping
    // is on with three slots only, so both of its values are covered too.
    for (const int slotCount : {1, 3})
        for (const JxPixelFormat format : {+JxPixelFormats::Unknown, +JxPixelFormats::Rgb565}) {
            SCOPED_TRACE(testing::Message() << slotCount << " slots, format " << format);
            RQXTexture* const texture = CreateTexture();
            texture->SetStoredPixelFormat(format);
            for (int i = 0; i < slotCount; ++i) {
                ASSERT_TRUE(texture->Create(8, 4, 32, i));
                // Byte 0 is the lowest byte of the first pixel. Each slot gets another value, so
                // slots that were mixed up would show: slot 2 gets 3 and has to come back as
                // 0xFF000003.
                texture->SlotPixels(i)[0] = static_cast<std::uint8_t>(i + 1);
            }
            texture->SelectSlot(slotCount - 1);
            texture->SetKeyColor(0x12345678);
            texture->EnableKeyColor(true);
            texture->SetPickThreshold(99);
            texture->SetSaveMode(QXBitmapSaveMode::IncludeFiles);
            texture->SetMipmapped(slotCount == 3);
            QXBitmapSettings settings;
            settings.size = 144;
            settings.SetOption(0, 77);
            texture->SetSaveFormat(&settings);

            const RQXTexture* const loaded = SaveAndLoad(*texture);
            ASSERT_EQ(loaded->SlotCount(), slotCount);
            for (int i = 0; i < slotCount; ++i)
                EXPECT_EQ(loaded->PixelAt(0, 0, i), 0xFF000001u + i);
            EXPECT_EQ(loaded->CurrentSlot(), slotCount - 1);
            EXPECT_EQ(loaded->KeyColor(), 0x12345678u);
            EXPECT_TRUE(loaded->IsKeyColorEnabled());
            EXPECT_EQ(loaded->PickThreshold(), 99u);
            EXPECT_EQ(loaded->SaveMode(), QXBitmapSaveMode::IncludeFiles);
            // The mode is a number while the setter takes a bool, so only zero or not zero is
            // compared.
            EXPECT_EQ(loaded->GetMipmapMode() != 0, slotCount == 3);
            // Unknown doesn't come back as such: the loaded texture has Argb8888 instead. Rgb565
            // comes back unchanged.
            EXPECT_EQ(loaded->StoredPixelFormat(),
                      format != JxPixelFormats::Unknown ? format : +JxPixelFormats::Argb8888);
            ASSERT_NE(loaded->SaveFormat(), nullptr);
            EXPECT_EQ(loaded->SaveFormat()->GetOption(0), 77);
        }
}

TEST_F(RQXTextureTest, MainSectionLeavesOutWhatIsNotNeeded)
{
    RQXTexture* const texture = CreateTexture();
    texture->SetStoredPixelFormat(JxPixelFormats::Unknown);
    texture->SetKeyColor(5);
    const std::unique_ptr<QXChunk> chunk = texture->SaveState(nullptr, WholeState);
    // Eight bytes are one packed word and the key color. The two fetches below depend on this call
    // having put the reading position at the start of the section, and on their own order.
    ASSERT_EQ(chunk->FindSectionWithSize(0xFFF000), 8);
    EXPECT_EQ(chunk->FetchDword(), 0x000300FFu);
    EXPECT_EQ(chunk->FetchInt(), 5);
    // Optional parts have sections of their own, which are missing when there is nothing to tell.
    // The save format, for one, is read from 0x80000 in LoadsWhatOldVersionsSaved, and none was
    // set here.
    EXPECT_FALSE(chunk->FindSection(0x800000));
    EXPECT_FALSE(chunk->FindSection(0x80000));
    // Which doesn't mean that a reset leaves it as it is.
    texture->SetStorageMode(QXBitmapStorageMode::Discard);
    // The state was taken before the switch to Discard, so loading it into the same texture has to
    // undo that switch.
    texture->LoadState(chunk.get(), nullptr);
    EXPECT_EQ(texture->StorageMode(), QXBitmapStorageMode::Procedural);
    // A state without content of its own is that of the object.
    EXPECT_FALSE(texture->SaveState(nullptr, 0)->FindSection(0xFFF000));
}

TEST_F(RQXTextureTest, LoadsMainSectionsOfAllLengths)
{
    // The words of one main section, and what a texture must make of them.
    struct Case
    {
        int slotCount;
        std::vector<std::uint32_t> words;
        std::uint32_t keyColor;
        int currentSlot;
        JxPixelFormat format; // 1 is that of a new texture
    };
    constexpr std::uint32_t HasFormat = 0x200;
    // The first word holds flags and the rest is told apart by slot count and length. With one
    // slot {0, 7} is key color 7, but with three slots {0, 2} is current slot 2 and the key color
    // stays 0. With HasFormat the last word is the format: {HasFormat, 7, 2, 44} gives key color
    // 7, slot 2 and format 6, as 44 is translated while 4 stays 4. An empty section leaves the
    // values of a new texture.
    for (const Case& test : {Case{1, {0, 7}, 7, 0, 1}, Case{3, {0, 2}, 0, 2, 1}, Case{3, {0, 7, 2}, 7, 2, 1},
                             Case{1, {HasFormat, 4}, 0, 0, 4}, Case{1, {HasFormat, 7, 4}, 7, 0, 4},
                             Case{3, {HasFormat, 2, 4}, 0, 2, 4}, Case{3, {HasFormat, 7, 2, 44}, 7, 2, 6},
                             Case{3, {}, 0, 0, 1}}) {
        const std::unique_ptr<QXChunk> chunk = QXNewChunk(QXClassIds::Texture);
        chunk->BeginWriting();
        chunk->SetObjectVersion(10);
        // The slot count decides how a short main section is read, so this section is written with
        // as many slots as the case needs, one text for each.
        chunk->BeginSection(0x10000);
        chunk->PutInt(test.slotCount);
        for (int i = 0; i < test.slotCount; ++i)
            chunk->PutText("");
        chunk->BeginSection(0x2FF000);
        for (const std::uint32_t word : test.words)
            chunk->PutDword(word);
        // Finish ends the writing; the chunk is handed to LoadState only after it.
        chunk->Finish();
        RQXTexture* const texture = CreateTexture();
        EXPECT_EQ(texture->LoadState(chunk.get(), nullptr), 0);
        EXPECT_EQ(texture->KeyColor(), test.keyColor);
        EXPECT_EQ(texture->CurrentSlot(), test.currentSlot);
        EXPECT_EQ(texture->StoredPixelFormat(), test.format);
    }
}

TEST_F(RQXTextureTest, LoadsWhatOldVersionsSaved)
{
    const std::unique_ptr<QXChunk> chunk = QXNewChunk(QXClassIds::Texture);
    chunk->BeginWriting();
    // Version 4 spreads over several small sections what the tests above have in the main one.
    chunk->SetObjectVersion(4);
    chunk->BeginSection(0x4000);
    chunk->PutInt(2);
    // The fake file follows a prefix of five characters inside the block. Its reader is registered
    // for "bmp" before the chunk is loaded, as the fixture asked for "dds" only.
    const std::string picture = "QXBMP" + FakeImageReader::File(2, 2, JxPixelFormats::Rgb888, 0x102030);
    FakeImageReader::Register({"bmp"});
    for (int i = 0; i < 2; ++i) {
        chunk->PutInt(0);
        chunk->PutBlock(static_cast<int>(picture.size()), picture.data());
    }
    chunk->BeginSection(0x8000);
    chunk->PutInt(7);
    chunk->PutInt(1);
    chunk->BeginSection(0x2000);
    chunk->PutInt(1);
    chunk->BeginSection(0x40000);
    // The 52 is the size in bytes of the 13 words that begin with it. The masks 0xF800, 0x7E0 and
    // 0x1F at 16 bits are those of Rgb565, and 128 is the length of a line of 64 such pixels. The
    // format expected below follows from them, as its number isn't in the chunk.
    for (const std::uint32_t word :
         {0u, 52u, 0u, 64u, 64u, 128u, 16u, 0xF800u, 0x7E0u, 0x1Fu, 0u, 0u, 0u, 0u})
        chunk->PutDword(word);
    chunk->BeginSection(0x80000);
    chunk->PutInt(1);
    // 13 words are the 52 bytes that the first one states. The text is stored low byte first, and
    // the zero in its top byte ends it.
    const std::uint32_t settings[13] = {52, 1, 2, 0x676E70}; // "png"
    chunk->PutBlock(sizeof(settings), settings);
    chunk->Finish();

    RQXTexture* const texture = CreateTexture();
    EXPECT_EQ(texture->LoadState(chunk.get(), nullptr), 0);
    // The last pixel of the last slot shows that both blocks were read to their end. Rgb888 has no
    // alpha, so the pixel comes back opaque.
    EXPECT_EQ(texture->PixelAt(1, 1, 1), 0xFF102030);
    EXPECT_EQ(texture->KeyColor(), 7u);
    EXPECT_TRUE(texture->IsKeyColorEnabled());
    EXPECT_EQ(texture->CurrentSlot(), 1);
    EXPECT_EQ(texture->GetMipmapMode(), 0);
    EXPECT_EQ(texture->StoredPixelFormat(), +JxPixelFormats::Rgb565);
    EXPECT_EQ(texture->SaveMode(), QXBitmapSaveMode::ReferenceFiles);
    ASSERT_NE(texture->SaveFormat(), nullptr);
    EXPECT_STREQ(texture->SaveFormat()->extension.text, "png");
}

TEST_F(RQXTextureTest, UserMipLevelsHalveDownToOnePixel)
{
    RQXTexture* const texture = CreateTexture();
    ASSERT_TRUE(texture->Create(100, 64, 32, 0));
    // A width of 100 is no power of two and can't be halved down to 1, so the levels are refused.
    EXPECT_FALSE(texture->SetUserMipLevels(true));
    ASSERT_TRUE(texture->Create(256, 64, 32, 0));
    ASSERT_TRUE(texture->SetUserMipLevels(true));
    JxImageDesc level;
    // Level 0 is already half the picture: 128x32, 64x16, 32x8, 16x4, 8x2 and then 4x1 as level 5.
    // The chain ends when the shorter side is 1, so there is no level 6 although the width could
    // still be halved.
    EXPECT_FALSE(texture->GetUserMipLevel(6, level));
    ASSERT_TRUE(texture->GetUserMipLevel(5, level));
    EXPECT_EQ(level.width, 4);
    EXPECT_EQ(level.height, 1);
    // The description points into the texture's own level, so this write is part of what is saved
    // next.
    level.image[2] = 0x99;

    RQXTexture* const loaded = SaveAndLoad(*texture);
    ASSERT_TRUE(loaded->GetUserMipLevel(5, level));
    EXPECT_EQ(level.image[2], 0x99);
    ASSERT_TRUE(loaded->Resize(64, 64));
    EXPECT_FALSE(loaded->GetUserMipLevel(0, level)) << "they were those of the former picture";

    ASSERT_TRUE(texture->SetUserMipLevels(false));
    // A state without user levels, loaded below into a texture that has them again. It has to
    // remove them, and to take the threshold of 9 back to 0.
    const std::unique_ptr<QXChunk> usual = texture->SaveState(nullptr, WholeState);
    texture->SetUserMipLevels(true);
    texture->SetPickThreshold(9);
    EXPECT_EQ(texture->LoadState(usual.get(), nullptr), 0);
    EXPECT_FALSE(texture->GetUserMipLevel(0, level));
    EXPECT_EQ(texture->PickThreshold(), 0u);
    // Creating slot 1 adds a second slot, and user levels are for textures with a single one.
    ASSERT_TRUE(texture->Create(256, 64, 32, 1));
    EXPECT_FALSE(texture->SetUserMipLevels(true)) << "there are two slots";
}

TEST_F(RQXTextureTest, FilesForTheRasterizerKeepTheirName)
{
    struct Case
    {
        const char* name;
        std::uint32_t fourCharacterCode;
        std::uint32_t capabilities;
        int slotCount;
        std::uint32_t flag;
    };
    // 0xFE00 is the cube map bit 0x200 together with the bits of all six faces, hence six slots.
    // The float file has no flag of its own and asks for 0, which is granted to any texture.
    for (const Case& test :
         {Case{"cube.dds", 0, 0xFE00, 6, QXBitmapDataFlags::CubeMap},
          Case{"volume.dds", 0, 0x200000, 1, QXBitmapDataFlags::Volume}, Case{"float.dds", 116, 0, 1, 0}}) {
        SCOPED_TRACE(test.name);
        const std::string file = folder.Write(test.name, DdsFile(test.fourCharacterCode, test.capabilities));
        RQXTexture* const texture = CreateTexture();
        // Loading fails, yet name, slot count and flags are kept and the texture doesn't count as
        // invalid, so that a render context can load the file later.
        EXPECT_FALSE(texture->LoadImage(file.c_str(), 0)) << "there is no render context to load it";
        EXPECT_EQ(texture->SlotCount(), test.slotCount);
        EXPECT_EQ(texture->SlotFileName(0), file);
        EXPECT_TRUE(texture->HasBitmapFlags(test.flag));
        EXPECT_EQ(texture->StorageMode(), QXBitmapStorageMode::Discard);
        EXPECT_EQ(texture->SaveMode(), QXBitmapSaveMode::IncludeFiles);
        EXPECT_FALSE(texture->HasBitmapFlags(QXBitmapDataFlags::Invalid));

        const std::unique_ptr<QXChunk> state = texture->SaveState(nullptr, WholeState);
        // Loaded into the same texture, the state leaves the full path in place. A new texture, as
        // below, gets the bare file name without the folder.
        EXPECT_EQ(texture->LoadState(state.get(), nullptr), 0);
        EXPECT_EQ(texture->SlotFileName(0), file) << "a reset brings back what was there";

        const RQXTexture* const loaded = SaveAndLoad(*texture);
        EXPECT_EQ(loaded->SlotCount(), test.slotCount);
        EXPECT_STREQ(loaded->SlotFileName(0), test.name);
        EXPECT_TRUE(loaded->HasBitmapFlags(test.flag));
        EXPECT_EQ(loaded->StorageMode(), QXBitmapStorageMode::Discard);
    }

    RQXTexture* const plain = CreateTexture();
    EXPECT_TRUE(plain->LoadImage(
        folder.Write("a.dds", FakeImageReader::File(2, 2, JxPixelFormats::Rgb888, 1)).c_str(), 0));
    EXPECT_FALSE(plain->LoadImage(nullptr, 0));
    EXPECT_FALSE(plain->LoadMovie("a.movie"));
    // The whole text is compared, so the console may hold nothing but the message about the movie.
    EXPECT_EQ(console,
              "Movie can not be loaded, make sure movie CODEC is installed and movie format is RGB\n");
}

TEST_F(RQXTextureTest, PicturesOfOneFileNameStayApart)
{
    // Two folders allow two different files that are both called skin.fake.
    const TempFolder folders[2];
    std::vector<QXObject*> textures;
    for (const std::uint32_t pixel : {0xFF000001u, 0xFF000002u}) {
        RQXTexture* const texture = CreateTexture(pixel == 0xFF000001 ? "wood" : "stone");
        const std::string picture = FakeImageReader::File(2, 2, JxPixelFormats::Argb8888, pixel);
        // The size is 0 in the first pass and 1 in the second, so each texture gets the folder
        // with its own index.
        ASSERT_TRUE(texture->LoadImage(folders[textures.size()].Write("skin.fake", picture).c_str(), 0));
        textures.push_back(texture);
    }
    // Counts the textures whose chunk holds the picture itself, in section 0x20000. It reads the
    // scene file anew, so it tells about the latest SaveObjects, and each texture asked for must
    // be in that file.
    const auto countStored = [&](const std::vector<QXObject*>& saved) -> std::size_t {
        const SceneFileReader read(folder.File("skins.zko"));
        return std::ranges::count_if(saved, [&](const QXObject* texture) {
            return SceneFileReader::ReadChunk(read.Find(QXClassIds::Texture, texture->GetName())->state)
                ->FindSection(0x20000);
        });
    };
    for (const auto mode : {QXBitmapSaveMode::ReferenceFiles, QXBitmapSaveMode::IncludeFiles}) {
        context->SetBitmapSaveOptions(mode);
        ASSERT_EQ(SaveObjects(folder.File("skins.zko"), textures), 0);
        const SceneFileReader read(folder.File("skins.zko"));
        // A scene can include just one file of that name. The other picture goes into its
        // texture's chunk, so there is 1 included and 1 stored; with references none is included
        // and 2 are stored.
        ASSERT_EQ(read.includedFiles.size(), mode == QXBitmapSaveMode::IncludeFiles);
        EXPECT_EQ(countStored(textures) + read.includedFiles.size(), 2u);
    }

    // The search paths lead to one of them only.
    context->SetBitmapSaveOptions(QXBitmapSaveMode::ReferenceFiles);
    context->GetPathManager()->AddPath(QXPathManager::BitmapPaths, folders[1].path.c_str());
    for (const std::size_t texture : {0, 1}) {
        // Set back in each pass, so the check after the loop is about the second texture alone.
        FakeImageReader::Options().loadCount = 0;
        ASSERT_EQ(SaveObjects(folder.File("skins.zko"), {textures[texture]}), 0);
        // The path leads to folders[1]. Texture 0 would get the wrong picture from there and is
        // stored, 1 - 0 = 1, while texture 1 can do with its name, 1 - 1 = 0.
        EXPECT_EQ(countStored({textures[texture]}), 1 - texture);
    }
    EXPECT_EQ(FakeImageReader::Options().loadCount, 0) << "the paths lead to the very file";
    RQXTexture* const again = CreateTexture("again");
    ASSERT_TRUE(again->LoadImage("skin.fake", 0));
    ASSERT_EQ(SaveObjects(folder.File("skins.zko"), {textures[1], again}), 0);
    EXPECT_EQ(countStored({textures[1], again}), 0u) << "both have the same file";
}

TEST_F(RQXTextureTest, CopiesHavePicturesOfTheirOwn)
{
    RQXTexture* const texture = CreateTexture("wood");
    // Only slot 1 has a picture, so the copy also has to cope with an empty slot 0.
    ASSERT_TRUE(texture->Create(4, 4, 32, 1));
    texture->SetSlotFileName(1, "wood.jpg");
    texture->SelectSlot(1);
    auto* const copy = static_cast<RQXTexture*>(context->CopyObject(texture));
    ASSERT_NE(copy, nullptr);
    // Changed after copying: if the two shared their pixels, the copy would show 0xFF000009.
    texture->SlotPixels(1)[0] = 9;
    EXPECT_EQ(copy->PixelAt(0, 0, 1), 0xFF000000u);
    EXPECT_EQ(copy->CurrentSlot(), 1);
    EXPECT_STREQ(copy->SlotFileName(1), "wood.jpg");
}

TEST_F(RQXTextureTest, LivesWithoutAContext)
{
    // The null context has to be borne by creating, loading, saving and measuring alike. There is
    // no video copy either, so releasing it reports false.
    RQXTexture texture(nullptr);
    EXPECT_TRUE(texture.Create(2, 2, 32, 0));
    EXPECT_TRUE(texture.LoadImage(
        folder.Write("a.fake", FakeImageReader::File(2, 2, JxPixelFormats::Rgb888, 1)).c_str(), 0));
    EXPECT_FALSE(texture.ReleaseVideoMemory());
    const std::unique_ptr<QXChunk> chunk = texture.SaveState(nullptr, WholeState);
    RQXTexture loaded(nullptr);
    EXPECT_EQ(loaded.LoadState(chunk.get(), nullptr), 0);
    EXPECT_EQ(loaded.PixelAt(1, 1, 0), 0xFF000001);
    EXPECT_GT(loaded.MemorySize(), 0);
    EXPECT_FALSE(texture.LoadMovie("a.movie"));
}
