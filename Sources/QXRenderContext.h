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

    /// Bit 0x10000 says that the render context belongs to a level.
    virtual std::uint32_t GetRenderOptions() const = 0;
    virtual void SetRenderOptions(std::uint32_t options) = 0;
};
