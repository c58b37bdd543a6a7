#pragma once

#include "Sources/pictures/QXBitmapSettings.h"
#include "Sources/plugins/QXDataReader.h"

/// Opens a movie file and hands out its frames, one at a time.
class QXMovieReader : public QXDataReader
{
public:
    int GetCapabilities() const override;

    /// Of the open movie.
    virtual int CountFrames() = 0;
    /// In milliseconds.
    virtual int GetDuration() = 0;

    /// Closes the movie that is open. 0 for success, 3 when the file can't be opened.
    virtual int OpenFile(const char* fileName) = 0;

    /// Makes a frame, counted from 0, the reader's picture, with its last line first; 0 for success. The
    /// pixels stay the reader's and are valid until the next frame is read.
    virtual int ReadFrame(int frame, QXBitmapSettings** loaded) = 0;

protected:
    explicit QXMovieReader(const QXBitmapSettings& defaults) : settings(defaults) {}

    QXBitmapSettings settings;
};
