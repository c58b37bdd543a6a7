/*
 * Decodes a JPEG file held in memory into packed lines of red, green and blue. The header comes
 * first, so the number of components and the size are checked before pixel memory is allocated. An
 * error in the library jumps out of the lambda, and the decoder's records live outside it so that
 * they're freed either way.
 */
#include "readers/jpg/JpegDecoder.h"

#include "readers/ReaderSupport.h"
#include "readers/jpg/JpegErrors.h"

bool DecodeJpeg(const FileBytes& file, DecodedJpeg& picture)
{
    constexpr int MostPixelsPerByte = 512; // a bit for each block of 8 x 8

    struct Decoder
    {
        Decoder() { info.err = &errors.manager; }
        ~Decoder() { jpeg_destroy_decompress(&info); }

        JpegErrors errors;
        jpeg_decompress_struct info = {};
    } decoder;
    jpeg_decompress_struct& info = decoder.info;
    // Stays false after a jump and after the early returns alike.
    bool isRead = false;
    RunUntilJump(decoder.errors.jump, [&] {
        jpeg_create_decompress(&info);
        jpeg_mem_src(&info, file.Data(), static_cast<unsigned long>(file.Size()));
        jpeg_read_header(&info, TRUE);
        // Files with four components end here, since the library can't turn them into RGB.
        if (info.num_components != 1 && info.num_components != 3)
            return;
        const std::int64_t width = info.image_width;
        const std::int64_t height = info.image_height;
        if ((picture.width != 0 && (width != picture.width || height != picture.height)) ||
            !CanHoldPicture(file, width, height, MostPixelsPerByte))
            return;
        const std::int64_t size = PackedSize(width, height, 24);
        picture.pixels = size > 0 ? AllocatePixels(size) : nullptr;
        if (picture.pixels == nullptr)
            return;
        // An error from here on gives false with size and pixels already set.
        picture.width = static_cast<int>(width);
        picture.height = static_cast<int>(height);
        picture.isGrey = info.num_components == 1;

        info.out_color_space = JCS_RGB;
        jpeg_start_decompress(&info);
        while (info.output_scanline < info.image_height) {
            JSAMPROW line = picture.pixels.get() + 3 * width * info.output_scanline;
            jpeg_read_scanlines(&info, &line, 1);
        }
        jpeg_finish_decompress(&info);
        isRead = true;
    });
    return isRead;
}
