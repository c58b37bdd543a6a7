/*
 * Copies pixels between the rasterizer's buffers and memory, and from there into image files.
 * CopyToMemory and CopyFromMemory hand the work to the rasterizer and return 0 when there is none.
 * SaveBufferToFile builds on CopyToMemory, and DumpBuffersOnRequest calls it to write numbered
 * screen dumps while a key combination is held.
 */
#include "Sources/QXEngine.h"
#include "Sources/QXResult.h"
#include "Sources/pictures/QXImageFile.h"
#include "mathlib/memory/JxAlignedAlloc.h"
#include "platform/system/SystemFiles.h"
#include "platform/system/SystemKeys.h"
#include "render/QXRenderSettings.h"
#include "render/RQXRenderContext.h"
#include "render/RQXRenderManager.h"

namespace {

/// In whole pixels; null stays null.
class PixelPart
{
public:
    explicit PixelPart(const JxRect* part)
    {
        if (part != nullptr)
            pixels = JxIntRect{static_cast<int>(part->left), static_cast<int>(part->top),
                               static_cast<int>(part->right), static_cast<int>(part->bottom)};
    }
    // The pointer leads into this object. A PixelPart made in the argument of a call lives until
    // that call has returned, which is long enough for the rasterizer.
    operator const JxIntRect*() const { return pixels.has_value() ? &*pixels : nullptr; }

private:
    std::optional<JxIntRect> pixels;
};

JxString DumpName(int number, const char* buffer)
{
    JxString name;
    name.PrintFormatted("%sQXScreenShot%03d_%s.bmp", QXGetStartPath(), number, buffer);
    return name;
}

} // namespace

int RQXRenderContext::CopyToMemory(const JxRect* part, int bufferKind, JxImageDesc& image)
{
    return rasterizer != nullptr ? rasterizer->CopyToMemory(PixelPart(part), bufferKind, image) : 0;
}

int RQXRenderContext::CopyFromMemory(const JxRect* part, int bufferKind, const JxImageDesc& image)
{
    return rasterizer != nullptr ? rasterizer->CopyFromMemory(PixelPart(part), bufferKind, image) : 0;
}

QXResult RQXRenderContext::SaveBufferToFile(const char* fileName, const JxRect* part, int bufferKind)
{
    JxImageDesc image;
    // The first copy runs before a buffer is set, and its result is the number of bytes to
    // allocate; the second one fills the buffer.
    const int size = fileName != nullptr ? CopyToMemory(part, bufferKind, image) : 0;
    if (size <= 0)
        return QXResults::InvalidParameter;
    const JxAlignedPtr<std::uint8_t> pixels(
        static_cast<std::uint8_t*>(JxAlignedAlloc(static_cast<std::size_t>(size), 16)));
    image.image = pixels.get();
    if (pixels == nullptr || CopyToMemory(part, bufferKind, image) <= 0)
        return QXResults::InvalidParameter;
    return QXSaveImageFile(fileName, image) != 0 ? QXResults::Ok : QXResults::NoSavePlugins;
}

/// A developer's keys save the three buffers, under the first number that is free.
void RQXRenderContext::DumpBuffersOnRequest()
{
    if (manager->GetSettings().enableScreenDump == 0 ||
        !SystemAreKeysDown({SystemKey::Control, SystemKey::Alt, SystemKey::F10}))
        return;
    int number = 0;
    // The Color file decides for its set: if 000 and 001 exist, the three files get 002.
    while (SystemFileMode(DumpName(number, "Color").CStr()) != 0)
        ++number;
    SaveBufferToFile(DumpName(number, "Color").CStr(), nullptr, QXSurfaceBuffer::Color);
    SaveBufferToFile(DumpName(number, "Depth").CStr(), nullptr, QXSurfaceBuffer::Depth);
    SaveBufferToFile(DumpName(number, "Stencil").CStr(), nullptr, QXSurfaceBuffer::Stencil);
    // Keys still held at the next frame would otherwise start another dump.
    SystemWaitForRelease({SystemKey::F10, SystemKey::Control, SystemKey::Alt});
}
