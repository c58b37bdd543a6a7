/*
 * Registers the readers' entries and factories with the plug-in manager. In both functions the
 * entries come first, followed by a plug-in file with the number of entries that belong to it. The
 * image reader has several entries behind one factory, while the others go through
 * RegisterSingleReader with one each.
 */
#include "readers/MediaReaders.h"

#include "Sources/plugins/QXPluginManager.h"
#include "readers/avi/AVIReader.h"
#include "readers/dds/DDSReader.h"
#include "readers/image/ImageReaderPlugin.h"
#include "readers/jpg/JpgReader.h"
#include "readers/png/PngReader.h"
#include "readers/tiff/TiffReader.h"

static void RegisterSingleReader(const char* fileName, const QXPluginEntry* entry, QXReaderFactory factory)
{
    QXPluginManager& plugins = *QXGetPluginManager();
    plugins.RegisterPlugin(0, entry, nullptr, factory);
    plugins.AddPluginFile(fileName, 1);
}

void RegisterMediaReaders()
{
    QXPluginManager& plugins = *QXGetPluginManager();
    // The index that describes an entry is also the one it is registered under, and the loop's
    // limit is the count given to AddPluginFile; keep these in step.
    for (int i = 0; i < ImageReaderIndex::Count; ++i)
        plugins.RegisterPlugin(i, QXDescribeImageReaders(i), nullptr, QXGetImageReader);
    plugins.AddPluginFile("Image Reader", ImageReaderIndex::Count);

    RegisterSingleReader("AVI Reader", QXDescribeAviReader(), QXGetAviReader);
    RegisterSingleReader("PNG Reader", QXDescribePngReader(), QXGetPngReader);
    RegisterSingleReader("JPG Reader", QXDescribeJpgReader(), QXGetJpgReader);
    RegisterSingleReader("DDS Reader", QXDescribeDdsReader(), QXGetDdsReader);
    RegisterSingleReader("Tiff Reader", QXDescribeTiffReader(), QXGetTiffReader);
}
