/*
 * Tests the small picture that saving a scene adds to the file. PlainView stands in for a render
 * context whose picture can be copied only after a frame drawn without antialiasing. Saving
 * therefore has to set the variable to 0, draw, copy, restore the variable and draw again. The
 * test reads the file back and checks the name, size and trailer of the picture, and that none is
 * added when the option is off.
 */
#include "Sources/managers/QXVariableManager.h"
#include "mathlib/math/JxRect.h"
#include "tests/support/FakeImageReader.h"
#include "tests/support/RenderEngineTest.h"
#include "tests/support/SceneFileReader.h"
#include "tests/support/TempFolder.h"

namespace {
constexpr const char* Antialias = "QX2_3D/Antialias";

/// Shows a plain picture, which can't be copied while it is antialiased.
class PlainView : public FakeRenderContext
{
public:
    PlainView(RQXRenderManager& manager, QXEngineContext* context, int width, int height)
        : FakeRenderContext(manager, context), picture(width, height, JxPixelFormats::Argb8888)
    {
        viewRectangle = JxRect(0, 0, static_cast<float>(width), static_cast<float>(height));
        context->GetVariableManager()->SetIntValue(Antialias, 4);
    }

    std::int32_t GetAntialias() const
    {
        // Starts at -1 so that a read that stores nothing can't pass for a real setting.
        std::int32_t value = -1;
        GetContext()->GetVariableManager()->GetIntValue(Antialias, value);
        return value;
    }

    QXResult RenderFrame(std::uint32_t) override
    {
        drawnWith = GetAntialias();
        return 0;
    }

    int CopyToMemory(const JxRect*, int, JxImageDesc& image) override
    {
        // The description is replaced as a whole, so the caller's pixel pointer is kept and put
        // back. Without one, the call only tells the size needed.
        std::uint8_t* const pixels = image.image;
        image = picture.desc;
        image.image = pixels;
        if (drawnWith != 0)
            return 0;
        if (pixels != nullptr)
            std::memcpy(pixels, picture.pixels.get(), picture.Size());
        return static_cast<int>(picture.Size());
    }

    QXPicture picture;
    // Starts at 4, so a copy without a new frame fails.
    std::int32_t drawnWith = 4;
};

using QXFileThumbnailTest = RenderEngineTest;

TEST_F(QXFileThumbnailTest, EndsEachSavedFile)
{
    FakeImageReader::Register({"jpg"});
    const TempFolder folder;
    const struct
    {
        int viewWidth, viewHeight;
        // The longer side becomes 128 and the other is rounded: 100 x 300 gives 42.7, so 43. For 1
        // x 999 the width would round to 0, and a square is expected instead.
        std::uint32_t width, height;
    } cases[] = {{400, 201, 128, 64}, {100, 300, 43, 128}, {300, 300, 128, 128}, {1, 999, 128, 128}};
    for (const auto& [viewWidth, viewHeight, width, height] : cases) {
        SCOPED_TRACE(viewHeight);
        PlainView view(*manager, context, viewWidth, viewHeight);
        ASSERT_EQ(SaveObjects(folder.File("scene.zko"), {CreateEntity()}), 0);
        EXPECT_EQ(view.GetAntialias(), 4);
        // The last frame was drawn with the restored setting.
        EXPECT_EQ(view.drawnWith, 4);

        const SceneFileReader read(folder.File("scene.zko"));
        ASSERT_EQ(read.includedFiles.size(), 1u);
        EXPECT_EQ(read.includedFiles[0].name, "qmthumbnail.jpg");
        const std::vector<std::uint8_t>& content = read.includedFiles[0].content;
        const std::uint32_t pictureSize = 16 + 4 * width * height;
        ASSERT_EQ(content.size(), pictureSize + 20);
        // Height comes before width here.
        const std::uint32_t trailer[] = {height, width, pictureSize, 0x53800EA4, 0x65D47D2D};
        EXPECT_EQ(std::memcmp(content.data() + pictureSize, trailer, sizeof(trailer)), 0);
    }

    PlainView view(*manager, context, 100, 100);
    context->GetVariableManager()->SetIntValue("File Options/Save Thumbnail", 0);
    ASSERT_EQ(SaveObjects(folder.File("scene.zko"), {CreateEntity()}), 0);
    EXPECT_TRUE(SceneFileReader(folder.File("scene.zko")).includedFiles.empty());
}
} // namespace
