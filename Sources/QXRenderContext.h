#pragma once

#include "Sources/QXObject.h"

struct JxImageDesc;
struct JxRect;

/// A view onto the scene. The engine core only knows which one is the main one; the render engine gives it
/// its operations.
class QXRenderContext : public QXObject
{
public:
    /// Becomes the context's main render context when there is none yet.
    explicit QXRenderContext(QXEngineContext* context, const char* name = nullptr);
    ~QXRenderContext() override;

    /// Null before there is a surface to draw on.
    virtual QXRasterizerContext* GetRasterizerContext() const { return nullptr; }

    /// Whether materials are drawn with their textures and effects.
    virtual bool IsTexturingOn() const { return true; }

    /// The bit that stands for this render context in the masks of what it shows; 0 when it got none.
    virtual std::uint32_t GetContextBit() const { return 0; }

    /// Whether masks that change are only stored, to be summed up later all at once.
    virtual bool DefersRenderMasks() const { return false; }

    /// Bit 0x10000 says that the render context belongs to a level.
    virtual std::uint32_t GetRenderOptions() const = 0;
    virtual void SetRenderOptions(std::uint32_t options) = 0;

    /// Left, top, right and bottom of the view in pixels.
    virtual void GetViewRectangle(JxRect& out) const = 0;
    /// Rebuilds what the rasterizer holds for this view; -1 keeps the driver.
    virtual QXResult SwitchDriver(int driver) = 0;
    virtual QXResult RenderFrame(std::uint32_t options) = 0;

    enum BufferKind
    {
        ColorBuffer = 1,
    };
    /// Copies a buffer as a 32-bit picture and fills its description. Without pixel memory it only answers
    /// how many bytes it needs; 0 when it can't copy.
    virtual int CopyToMemory(const JxRect* part, int bufferKind, JxImageDesc& image) = 0;
};
