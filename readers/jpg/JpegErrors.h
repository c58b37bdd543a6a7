#pragma once

#include <csetjmp>
#include <cstddef>
#include <cstdio>

#include <jpeglib.h>

/// Makes the JPEG library jump back to the caller at an error, and keeps its messages off the console.
struct JpegErrors
{
    JpegErrors()
    {
        jpeg_std_error(&manager);
        manager.error_exit = [](j_common_ptr codec) {
            std::longjmp(reinterpret_cast<JpegErrors*>(codec->err)->jump, 1);
        };
        manager.output_message = [](j_common_ptr) {};
    }

    jpeg_error_mgr manager; ///< first, since this is what the library knows of
    std::jmp_buf jump;
};
