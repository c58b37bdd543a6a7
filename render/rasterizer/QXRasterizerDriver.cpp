/*
 * Owns the contexts of one way of drawing, together with the description that contexts ask for
 * limits and capabilities. New contexts enter through AddContext and are destroyed when they leave
 * the list, singly in DropContext or together in DropAllContexts. Both take a context off the list
 * before it ends.
 */
#include "render/rasterizer/QXRasterizerDriver.h"

#include "render/rasterizer/QXRasterizerContext.h"

#include <algorithm>

QXRasterizerDriver::QXRasterizerDriver(QXRasterizer* rasterizer) : rasterizer(rasterizer)
{}

QXRasterizerDriver::~QXRasterizerDriver()
{
    DropAllContexts();
}

QXRasterizerContext* QXRasterizerDriver::MakeContext()
{
    return AddContext(std::make_unique<QXRasterizerContext>(this));
}

bool QXRasterizerDriver::DropContext(QXRasterizerContext* context)
{
    auto* const position = std::find_if(contexts.begin(), contexts.end(),
                                        [&](const auto& owned) { return owned.get() == context; });
    // A context that isn't on this driver's list is left alone.
    if (position == contexts.end())
        return false;
    // Off the list first: ending a context frees indexes, of which the listed contexts are told.
    const std::unique_ptr<QXRasterizerContext> dropped = std::move(*position);
    contexts.RemoveAt(position);
    return true;
}

bool QXRasterizerDriver::HasTextureFormat(JxPixelFormat code) const
{
    return std::any_of(description.textureFormats.begin(), description.textureFormats.end(),
                       [&](const JxImageDesc& format) { return format.format == code; });
}

void QXRasterizerDriver::DescribeNullDriver()
{
    QXRenderDriverInfo null;
    null.description = "NULL Rasterizer";
    // The refresh rate is 0 because it is unknown.
    null.displayModes.PushBack({640, 480, 32, 0});
    JxImageDesc format;
    JxImageDescForPixelFormat(JxPixelFormats::Argb8888, format);
    null.textureFormats.PushBack(format);
    null.surfaceFlags = QXRasterizerSurfaceFlags::All;
    SetDescription(null);
}

void QXRasterizerDriver::DropAllContexts()
{
    // Goes from the back, one at a time, so the list never holds a context that is being
    // destroyed.
    while (!contexts.IsEmpty()) {
        const std::unique_ptr<QXRasterizerContext> dropped = std::move(contexts.Back());
        contexts.GrowBy(-1);
    }
}

void QXRasterizerDriver::SetDescription(const QXRenderDriverInfo& newDescription)
{
    description = newDescription;
    // Set only here, so IsDescribed stays false until a description has been stored.
    described = true;
}

QXRasterizerContext* QXRasterizerDriver::AddContext(std::unique_ptr<QXRasterizerContext> context)
{
    contexts.PushBack(std::move(context));
    // The pointer stays good when the list grows, because only the owning pointers move.
    return contexts.Back().get();
}
