#pragma once

class JxLock;
class QXRasterizer;

/// The rasterizer that does everything but draw; used when no other is there. The lock may be null.
QXRasterizer* QXStartNullRasterizer(void* window, JxLock* lock);

/// Ends a rasterizer of QXStartNullRasterizer; null is ignored.
void QXCloseNullRasterizer(QXRasterizer* rasterizer);
