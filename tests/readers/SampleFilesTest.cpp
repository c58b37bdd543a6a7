#include "tests/readers/SampleFiles.h"
#include "tests/readers/Pictures.h"
#include "tests/support/TempFolder.h"

#include <gtest/gtest.h>

#include <algorithm>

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
        std::replace(name.begin(), name.end(), '/', '\\');
        QXBitmapSettings* loadedFromFile = nullptr;
        ASSERT_EQ(reader->LoadFromFile(name.c_str(), &loadedFromFile), 0);
        EXPECT_EQ(Letters(*loadedFromFile), sample.picture);
    }
}
