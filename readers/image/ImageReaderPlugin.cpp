#include "readers/image/ImageReaderPlugin.h"

#include "Sources/QXPluginEntry.h"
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
