/*
 * Turns the main view into a small picture file with 128 pixels on the longer side and a trailer
 * at its end. QXMakeThumbnail works out the small size from the view's rectangle, CopyView fetches
 * the full picture with antialiasing off, and the result is scaled down and saved in the temporary
 * folder. AppendTrailer has to come last, since it records the size of the finished picture. A
 * failed step ends the work with false, and by then the caller's file name may already be set.
 */
#include "Sources/files/QXFileThumbnail.h"

#include "Sources/QXEngineContext.h"
#include "Sources/managers/QXPathManager.h"
#include "Sources/managers/QXVariableManager.h"
#include "Sources/objects/QXRenderContext.h"
#include "Sources/pictures/QXImageFile.h"
#include "mathlib/files/JxDirectories.h"
#include "mathlib/files/JxFile.h"
#include "mathlib/math/JxRect.h"
#include "mathlib/memory/JxAlignedAlloc.h"
#include "mathlib/pictures/JxImageDesc.h"
#include "mathlib/pictures/JxPixelConverter.h"

#include <cmath>

namespace {
constexpr int LongSide = 128; // pixels
constexpr int BytesPerPixel = 4;
constexpr std::size_t PixelAlignment = 16;
constexpr const char* AntialiasVariable = "QX2_3D/Antialias";
constexpr std::uint32_t Marker[2] = {0x53800EA4, 0x65D47D2D};

/// Renders without antialiasing while it lives: such a picture can't be copied.
class PlainRendering
{
public:
    PlainRendering(QXVariableManager& variables, QXRenderContext& view) : variables(variables), view(view)
    {
        variables.GetIntValue(AntialiasVariable, before);
        if (before != 0)
            Render(0);
    }
    ~PlainRendering()
    {
        if (before != 0)
            Render(before);
    }
    PlainRendering(const PlainRendering&) = delete;
    PlainRendering& operator=(const PlainRendering&) = delete;

private:
    void Render(std::int32_t antialias)
    {
        // The variable is set before the driver is switched, and the frame comes last, so that the
        // view's picture is made with the new setting.
        variables.SetIntValue(AntialiasVariable, antialias);
        view.SwitchDriver(-1);
        view.RenderFrame(0);
    }

    QXVariableManager& variables;
    QXRenderContext& view;
    std::int32_t before = 0;
};

int ShortSide(float shorter, float longer)
{
    // A view of 1920 by 1080 gives 1080 * 128 / 1920 = 72. A very thin one, such as 1000 by 3,
    // rounds to 0 and gets 128 instead, so the picture has no side of 0.
    const int side = static_cast<int>(std::lround(shorter * LongSide / longer));
    return side == 0 ? LongSide : side;
}

JxAlignedPtr<std::uint8_t> CopyView(QXEngineContext& context, QXRenderContext& view, JxImageDesc& image)
{
    // Has to outlive both copies below; its destructor brings antialiasing back on each way out.
    const PlainRendering scope(*context.GetVariableManager(), view);
    // Asks for the size in bytes while the picture has no memory yet; the second call fills it in.
    const int size = view.CopyToMemory(nullptr, QXRenderContext::ColorBuffer, image);
    if (size <= 0)
        return nullptr;
    JxAlignedPtr<std::uint8_t> pixels(
        static_cast<std::uint8_t*>(JxAlignedAlloc(static_cast<std::size_t>(size), PixelAlignment)));
    // The description points to the pixels without owning them, so the caller must keep the
    // returned block as long as it uses the image.
    image.image = pixels.get();
    if (view.CopyToMemory(nullptr, QXRenderContext::ColorBuffer, image) <= 0)
        return nullptr;
    return pixels;
}

/// The reader of a scene file finds the picture from the file's end.
bool AppendTrailer(const char* fileName, int width, int height)
{
    JxFile file;
    if (!file.Open(fileName, JxFileMode::AppendAndRead) || !file.Seek(0, JxSeekOrigin::End))
        return false;
    // The size is taken before the trailer is written and so counts the picture alone. A reader
    // goes back 20 bytes from the end for the five words, then by that size to the picture's
    // start.
    const std::uint32_t words[] = {static_cast<std::uint32_t>(height), static_cast<std::uint32_t>(width),
                                   static_cast<std::uint32_t>(file.Size()), Marker[0], Marker[1]};
    const bool written = file.Write(words, sizeof(words)) == sizeof(words);
    // Closes the file even after a failed write, and counts a failed close as failure too.
    return file.Close() && written;
}
} // namespace

bool QXMakeThumbnail(QXEngineContext& context, JxString& fileName)
{
    QXRenderContext* view = context.GetMainRenderContext();
    if (view == nullptr)
        return false;
    JxRect rectangle;
    view->GetViewRectangle(rectangle);
    const float viewWidth = rectangle.right - rectangle.left;
    const float viewHeight = rectangle.bottom - rectangle.top;
    // The negated comparisons turn away NaN as well as 0 and negative sizes.
    if (!(viewWidth > 0.0f) || !(viewHeight > 0.0f))
        return false;
    const bool isWide = viewHeight < viewWidth;
    const int width = isWide ? LongSide : ShortSide(viewWidth, viewHeight);
    const int height = isWide ? ShortSide(viewHeight, viewWidth) : LongSide;

    JxImageDesc full;
    const JxAlignedPtr<std::uint8_t> pixels = CopyView(context, *view, full);
    if (pixels == nullptr)
        return false;
    // Takes over the pixel format of the full picture. The sizes below count 4 bytes per pixel, so
    // 128 by 72 has lines of 512 bytes and 36864 bytes in all.
    JxImageDesc small = full;
    small.width = width;
    small.height = height;
    small.bytesPerLine = width * BytesPerPixel;
    const JxAlignedPtr<std::uint8_t> smallPixels(static_cast<std::uint8_t*>(
        JxAlignedAlloc(static_cast<std::size_t>(width) * height * BytesPerPixel, PixelAlignment)));
    small.image = smallPixels.get();
    if (!JxResizeImage(full, small))
        return false;

    JxString folder;
    context.GetPathManager()->GetTemporaryFolder(folder);
    if (folder.IsEmpty())
        return false;
    JxJoinDirectoryAndFile(fileName, folder.CStr(), "qmthumbnail.jpg");
    // The picture of an earlier save would get a second trailer.
    JxDeleteDirectoryTree(fileName.CStr());
    return QXSaveImageFile(fileName.CStr(), small) == 1 && AppendTrailer(fileName.CStr(), width, height);
}
