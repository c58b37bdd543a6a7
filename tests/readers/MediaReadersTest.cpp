/*
 * Registers the media readers and uses them through the engine: the plug-in manager must find each
 * by its extension, with the expected identity, abilities and default options, and QXBitmapData
 * must save and load files with them. The first test runs through a table in the order of
 * registration and then looks at the movie reader and the parameter type made from the options.
 * The second saves pictures under less common spellings of their extensions.
 */
#include "readers/MediaReaders.h"

#include "Sources/managers/QXParameterManager.h"
#include "Sources/pictures/QXBitmapData.h"
#include "Sources/pictures/QXMovieReader.h"
#include "Sources/pictures/QXPicture.h"
#include "Sources/plugins/QXPluginManager.h"
#include "readers/avi/AVIReader.h"
#include "readers/dds/DDSReader.h"
#include "readers/image/ImageReaderPlugin.h"
#include "tests/readers/Pictures.h"
#include "tests/support/EngineTest.h"
#include "tests/support/TempFolder.h"

#include <cstring>

namespace {

class MediaReaders : public EngineTest
{
protected:
    MediaReaders()
    {
        // Has to come before MakeContext, because the context makes its parameter types from the
        // readers that are registered by then.
        RegisterMediaReaders();
        MakeContext();
    }
};

} // namespace

TEST_F(MediaReaders, AreFoundByExtensionWithTheirOptions)
{
    struct Expected
    {
        const char* extension;
        QXGuid guid;
        int capabilities;
        int size;
        // Default values as raw words by index; 0x3f400000 is the float 0.75.
        std::vector<std::uint32_t> options;
        // Can be smaller than the number of words: png has five words but describes four options.
        int optionCount;
        // Only the beginning of the description is compared.
        const char* lastOption;
    };
    // The rows follow the order of registration, since index walks through the manager's records
    // beside them. Capital letters show that the search ignores case.
    const Expected expected[] = {
        {"BMP", {0x614a243f, 0x437b3343}, 15, 144, {24}, 1, "Enum:Bit Depth:8 bit=8,"},
        {"tga", {0xbca97223, 0x48578bca}, 15, 148, {32, 0}, 2, "Boolean:Run Length Encoding"},
        {"pcx", {0x585c7216, 0x33302657}, 5, 148, {24, 0}, 2, "Boolean:Run Length Encoding"},
        {"png", {0x02d45c7b, 0x4aac16ec}, 15, 160, {3, 8, 24, 2, 0}, 4, "Flags:Options:Grayscale=1,"},
        {"jpeg", {0x4ae51ac4, 0x04587d76}, 15, 152, {0x3f400000, 0, 5}, 3, "Flags:Options:Optimize=1,"},
        {"dds", {0x338a39dd, 0x5d0d31b5}, 15, 144, {21}, 1, "Enum:Pixel Format:D3DFMT_R8G8B8=20,"},
        {"TIFF", {0x1c9165c2, 0x177a7391}, 15, 144, {32773}, 1, "Enum:Compression Method:None=1,"},
    };
    QXPluginManager& plugins = *QXGetPluginManager();
    int index = 0;
    for (const Expected& wanted : expected) {
        SCOPED_TRACE(wanted.extension);
        EXPECT_EQ(plugins.GetPluginRecord(QXBitmapReaders, index++)->entry.guid, wanted.guid);
        const ReaderPtr reader(plugins.FindBitmapReader(wanted.extension));
        ASSERT_NE(reader, nullptr);
        EXPECT_EQ(reader->GetPluginEntry()->guid, wanted.guid);
        EXPECT_EQ(reader->GetCapabilities(), wanted.capabilities);
        EXPECT_EQ(reader->CountOptions(), wanted.optionCount);
        const std::string lastOption = reader->DescribeOption(wanted.optionCount - 1);
        EXPECT_EQ(lastOption.substr(0, std::strlen(wanted.lastOption)), wanted.lastOption);
        // No reader here has more than four options, so 5 is out of range and must give an empty
        // text, not null.
        EXPECT_STREQ(reader->DescribeOption(5), "");
        EXPECT_EQ(reader->LoadFromStream(nullptr, nullptr), 7);

        QXBitmapSettings* settings = nullptr;
        reader->GetDefaultSettings(&settings);
        EXPECT_EQ(settings->reader, wanted.guid);
        EXPECT_EQ(settings->size, wanted.size);
        for (std::size_t i = 0; i < wanted.options.size(); ++i)
            EXPECT_EQ(static_cast<std::uint32_t>(settings->GetOption(static_cast<int>(i))),
                      wanted.options[i]);
    }
    // index has counted the rows, so an additional bitmap reader without a row fails here.
    EXPECT_EQ(plugins.GetPluginCount(QXBitmapReaders), index);
    // Just past the last reader of each getter the result is null.
    EXPECT_EQ(QXGetImageReader(3), nullptr);
    EXPECT_EQ(QXGetDdsReader(1), nullptr);

    // A plain pointer, unlike the ReaderPtr above, so it has to be disposed of by hand at the end.
    QXMovieReader* const movies = plugins.FindMovieReader("avi");
    ASSERT_NE(movies, nullptr);
    EXPECT_EQ(movies->GetCapabilities(), 1);
    // Without options the movie reader gives null, where the bitmap readers give an empty text.
    EXPECT_EQ(movies->DescribeOption(0), nullptr);
    movies->Dispose();

    // The context made an editable type of the options.
    const char* const typeName = "Portable Network Graphics Options Parameter";
    // An unknown name would give the empty QXGuid.
    EXPECT_NE(context->GetParameterManager()->GetTypeGuidByName(typeName), QXGuid{});
}

TEST_F(MediaReaders, SavePicturesInTheirOwnFormatUnderTheNameThatIsGiven)
{
    const TempFolder folder;
    // Spellings other than the usual jpg and tif in small letters, which a writer might replace
    // with its own.
    for (const char* extension : {"jpeg", "tif", "TIFF"}) {
        SCOPED_TRACE(extension);
        const std::string file = folder.File(std::string("wall.") + extension);
        QXBitmapData bitmap(context);
        bitmap.SetSlotImage(0, QXPicture(2, 2, JxPixelFormats::Argb8888));
        bitmap.SaveSlotToFile(file.c_str(), 0, false);
        // Loading under the same name shows that the file was written there. It also fills the
        // slot from a file, so the copy below is saved from a loaded picture and not from a new
        // one.
        ASSERT_TRUE(bitmap.LoadSlot(file.c_str(), 0));
        const std::string copy = folder.File(std::string("copy.") + extension);
        bitmap.SaveSlotToFile(copy.c_str(), 0, true);
        EXPECT_TRUE(bitmap.LoadSlot(copy.c_str(), 0));
    }
}
