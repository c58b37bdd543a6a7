/*
 * Creates the plug-in's readers and describes them, both by the numbers of ImageReaderIndex.
 */
#include "readers/image/ImageReaderPlugin.h"

#include "Sources/plugins/QXPluginEntry.h"
#include "readers/image/BmpReader.h"
#include "readers/image/PcxReader.h"
#include "readers/image/TgaReader.h"

QXDataReader* QXGetImageReader(int index)
{
    switch (index) {
    case ImageReaderIndex::Bmp:
        return new BmpReader;
    case ImageReaderIndex::Tga:
        return new TgaReader;
    case ImageReaderIndex::Pcx:
        return new PcxReader;
    default:
        return nullptr;
    }
}

const QXPluginEntry* QXDescribeImageReaders(int index)
{
    // The order must follow ImageReaderIndex, as the number is used as the position. The table is
    // static, so the pointers given out stay valid; the readers' constructors dereference them
    // without a test.
    static const QXPluginEntry entries[ImageReaderIndex::Count] = {
        MakeReaderEntry(QXGuid(0x614a243f, 0x437b3343), "Bmp", "Windows Bitmap", "Windows Bitmap"),
        MakeReaderEntry(QXGuid(0xbca97223, 0x48578bca), "Tga", "Truevision Targa", "Targa"),
        MakeReaderEntry(QXGuid(0x585c7216, 0x33302657), "Pcx", "ZSoft PCX", "PCX"),
    };
    return index >= 0 && index < ImageReaderIndex::Count ? &entries[index] : nullptr;
}
