#pragma once

#include "render/QXRenderManager.h"

#include <cstdint>
#include <utility>

/// The number under which all rasterizer contexts know one object, lent by the render manager. 0 while there
/// is no render engine.
class RasterizerIndex
{
public:
    RasterizerIndex() = default;
    /// Takes a number for an object of a QXRasterizerObjectKind.
    RasterizerIndex(const QXEngineContext* context, std::uint32_t kind) : context(context), kind(kind)
    {
        if (QXRenderManager* const manager = QXGetRenderManager(context))
            index = manager->AllocateObjectIndex(kind);
    }
    RasterizerIndex(RasterizerIndex&& other) noexcept { Swap(other); }
    RasterizerIndex& operator=(RasterizerIndex&& other) noexcept
    {
        RasterizerIndex taken(std::move(other));
        Swap(taken);
        return *this;
    }
    ~RasterizerIndex()
    {
        if (index == 0)
            return;
        if (QXRenderManager* const manager = QXGetRenderManager(context))
            manager->FreeObjectIndex(index, kind);
    }

    operator int() const { return index; }

    /// In all rasterizer contexts.
    void DeleteObjects() const
    {
        if (QXRenderManager* const manager = index != 0 ? QXGetRenderManager(context) : nullptr)
            manager->DeleteObjects(index, kind);
    }

private:
    void Swap(RasterizerIndex& other) noexcept
    {
        std::swap(context, other.context);
        std::swap(kind, other.kind);
        std::swap(index, other.index);
    }

    const QXEngineContext* context = nullptr;
    std::uint32_t kind = 0;
    int index = 0;
};
