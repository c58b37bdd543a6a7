#pragma once

class QXDataReader;
struct QXPluginEntry;

/// The readers of the plug-in by their number in it.
struct ImageReaderIndex
{
    enum : int
    {
        Bmp = 0,
        Tga = 1,
        Pcx = 2,
        Count = 3,
    };
};

/// Null for a number without a reader.
QXDataReader* QXGetImageReader(int index);
const QXPluginEntry* QXDescribeImageReaders(int index);
