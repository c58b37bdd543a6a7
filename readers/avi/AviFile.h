#pragma once

#include "mathlib/containers/JxArray.h"
#include "mathlib/files/JxFile.h"
#include "mathlib/memory/JxAlignedAlloc.h"

#include <cstdint>

class FileBytes;

/// The first video stream of an AVI file. Reads uncompressed frames of 8, 16, 24 and 32 bits and motion JPEG.
class AviFile
{
public:
    /// Closes what was open. False, with nothing open, when the file has no video that can be read.
    bool Open(const char* fileName);
    void Close();

    int FrameCount() const { return frames.Count(); }
    /// When the frame of that number begins, in milliseconds.
    int FrameTime(int frame) const;

    int Width() const { return format.width; }
    int Height() const { return format.height; }
    /// Of a frame as it is handed out: 16, 24 or 32. Colours of a palette become 24 bits.
    int BitsPerPixel() const { return format.storedBits == 8 ? 24 : format.storedBits; }
    /// Lines are padded to whole words of 4 bytes.
    int BytesPerLine() const;

    /// The pixels of a frame with its bottom line first, valid until the next one is read; null for a
    /// failure.
    std::uint8_t* ReadFrame(int frame);

private:
    struct Chunk
    {
        std::int64_t offset;
        std::int64_t size;
    };

    struct Format
    {
        std::uint32_t scale = 0; ///< time units of a frame
        std::uint32_t rate = 0;  ///< time units of a second
        int width = 0;
        int height = 0;
        int storedBits = 0; ///< for each pixel; 0 for a codec that is not known
        bool isJpeg = false;
        bool startsAtTop = false;
        std::uint32_t palette[256] = {};
    };

    void FindFrames();
    bool ReadStreamHeader(const Chunk& chunk);
    void ReadFormat(const Chunk& chunk);
    bool DecodePicture(const FileBytes& frame);
    bool DecodeMotionJpeg(const FileBytes& frame);

    JxFile file;
    Format format;
    JxArray<Chunk> frames;
    JxAlignedPtr<std::uint8_t> pixels;
};
