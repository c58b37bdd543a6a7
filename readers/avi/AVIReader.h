#pragma once

#include "Sources/pictures/QXMovieReader.h"
#include "readers/avi/AviFile.h"

/// Reads the pictures of AVI movies.
class AVIReader : public QXMovieReader
{
public:
    AVIReader();

    const QXPluginEntry* GetPluginEntry() const override;
    int GetCapabilities() const override;

    int CountFrames() override;
    int GetDuration() override;
    int OpenFile(const char* fileName) override;
    /// 1 for a frame that there isn't or that can't be read.
    int ReadFrame(int frame, QXBitmapSettings** loaded) override;

private:
    AviFile movie;
};

/// The plug-in has one reader, whatever the number.
QXDataReader* QXGetAviReader(int index);
const QXPluginEntry* QXDescribeAviReader();
