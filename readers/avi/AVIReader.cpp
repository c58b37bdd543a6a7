/*
 * Hands out the frames of an AVI movie as bitmaps, with AviFile doing the parsing and decoding.
 * Opening describes one frame in the shared settings; each later read only points settings.data at
 * the pixels, which belong to the movie and change with the next read.
 */
#include "readers/avi/AVIReader.h"

#include "readers/BuiltInBitmapReader.h"

AVIReader::AVIReader()
    : QXMovieReader(MakeReaderSettings(*QXDescribeAviReader(), "avi", QXBitmapSettings::BaseSize))
{}

const QXPluginEntry* AVIReader::GetPluginEntry() const
{
    return QXDescribeAviReader();
}

int AVIReader::GetCapabilities() const
{
    return QXReaderCapabilities::LoadsFiles;
}

int AVIReader::CountFrames()
{
    return movie.FrameCount();
}

int AVIReader::GetDuration()
{
    // The time at which the frame behind the last one would begin, so the last frame counts in
    // full.
    return movie.FrameTime(movie.FrameCount());
}

int AVIReader::OpenFile(const char* fileName)
{
    constexpr int CannotOpen = 3;
    // Frame 0 is decoded at once, so a movie whose first frame can't be read doesn't open.
    settings.data = fileName != nullptr && movie.Open(fileName) ? movie.ReadFrame(0) : nullptr;
    if (settings.data == nullptr) {
        movie.Close();
        return CannotOpen;
    }
    settings.desc = JxImageDesc{};
    settings.desc.width = movie.Width();
    settings.desc.height = movie.Height();
    settings.desc.bytesPerLine = movie.BytesPerLine();
    settings.desc.bitsPerPixel = movie.BitsPerPixel();
    JxDefaultMasksForDepth(settings.desc);
    settings.desc.alphaMask = 0;
    return 0;
}

int AVIReader::ReadFrame(int frame, QXBitmapSettings** loaded)
{
    constexpr int Failed = 1;
    std::uint8_t* const pixels = movie.ReadFrame(frame);
    if (loaded == nullptr || pixels == nullptr)
        return Failed;
    settings.data = pixels;
    *loaded = &settings;
    return 0;
}

QXDataReader* QXGetAviReader(int)
{
    return new AVIReader;
}

const QXPluginEntry* QXDescribeAviReader()
{
    static const QXPluginEntry entry = MakeReaderEntry(
        QXGuid(0x67541bfe, 0x75e510c0), "Avi", "Win32 AVI Movie Reader", "AVI Reader", QXMovieReaders);
    return &entry;
}
