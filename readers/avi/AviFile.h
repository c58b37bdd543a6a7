#pragma once

#include "mathlib/JxAlignedAlloc.h"
#include "mathlib/JxArray.h"
#include "mathlib/JxFile.h"

#include <cstdint>

/// The first video stream of an AVI file. Reads uncompressed frames of 8, 16, 24 and 32 bits and motion JPEG.
class AviFile
{
public:
    /// Closes what was open. False, with nothing open, when the file has no stream that can be read.
    bool Open(const char* fileName);
    void Close();

    int FrameCount() const { return frames.Count(); }
    /// When the frame of that number begins, in milliseconds.
    int FrameTime(int frame) const;

    int Width() const { return width; }
    int Height() const { return height; }
    /// Of a frame as it is read: 16, 24 or 32. Frames with a palette are read with 24.
    int BitsPerPixel() const { return bitsPerPixel; }
    /// Lines are padded to whole words of 4 bytes.
    int BytesPerLine() const { return bytesPerLine; }

    /// The pixels of a frame with its bottom line first, valid until the next one is read; null for a
    /// failure.
    std::uint8_t* ReadFrame(int frame);

private:
    struct Chunk
    {
        std::int64_t offset;
        std::int64_t size;
    };

    JxFile file;
    JxArray<Chunk> frames;
    std::uint32_t scale = 0; ///< time units of a frame
    std::uint32_t rate = 0;  ///< time units of a second
    int width = 0;
    int height = 0;
    int bitsPerPixel = 0;
    int bytesPerLine = 0;
    JxAlignedPtr<std::uint8_t> pixels;
};
