#pragma once

#include "Sources/QXObject.h"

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
};
