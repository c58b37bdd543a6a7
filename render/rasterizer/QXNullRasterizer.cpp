/*
 * Makes a plain QXRasterizer with its lock set before it opens; the caller owns it until handing
 * it back.
 */
#include "render/rasterizer/QXNullRasterizer.h"

#include "render/rasterizer/QXRasterizer.h"

QXRasterizer* QXStartNullRasterizer(void* window, JxLock* lock)
{
    auto rasterizer = std::make_unique<QXRasterizer>();
    rasterizer->SetLock(lock);
    rasterizer->Open(window);
    return rasterizer.release();
}

void QXCloseNullRasterizer(QXRasterizer* rasterizer)
{
    delete rasterizer;
}
