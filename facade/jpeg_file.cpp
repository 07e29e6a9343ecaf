/*
 * Writes an I420 picture to a JPEG file. WriteJpegFile() opens the file and owns the row buffer,
 * Compress() drives libjpeg line by line, and FillRow() turns each line into interleaved
 * full-range YCbCr. A library error goes through OnError(), which jumps back into Compress(), so
 * that the caller can still clean up and remove the file.
 */
#include "facade/jpeg_file.h"

// clang-format off
#include <cstdio>
#include <jpeglib.h>  // needs what stands above it
// clang-format on

#include <algorithm>
#include <cmath>
#include <csetjmp>
#include <cstddef>
#include <vector>

#include "base/file.h"
#include "facade/log.h"

namespace VUMO::TIVORA {
namespace {

constexpr char kTag[] = "TVImpl";

// The library's own handling of errors ends the process.
struct ErrorManager {
    jpeg_error_mgr base;  // first: the library knows only this part
    std::jmp_buf back;
};

[[noreturn]] void OnError(j_common_ptr jpeg) {
    char text[JMSG_LENGTH_MAX];
    jpeg->err->format_message(jpeg, text);
    TV_LOG(ESYSLOG_ERROR, "KEY_RECORD [VumoTivoraImpl::doTakeStreamSnapshot], %s", text);
    std::longjmp(reinterpret_cast<ErrorManager*>(jpeg->err)->back, 1);
}

// JPEG has the full range.
struct FullRange {
    FullRange() {
        for (int i = 0; i < 256; ++i) {
            // Limited range is stretched, then clamped: luma 16 becomes 0 and 235 becomes 255.
            // Chroma 240 gives 112 * 255 / 224 = 127.5, rounded to 128; plus 128 that is 256,
            // hence the clamp to 255.
            luma[i] = uint8_t(std::clamp(std::lround((i - 16) * 255 / 219.0), 0L, 255L));
            chroma[i] = uint8_t(std::clamp(std::lround((i - 128) * 255 / 224.0) + 128, 0L, 255L));
        }
    }
    uint8_t luma[256];
    uint8_t chroma[256];
};

void FillRow(const I420View& picture, int y, std::vector<uint8_t>& row) {
    const uint8_t* luma = picture.planes[0] + std::ptrdiff_t(y) * picture.strides[0];
    // Each chroma sample covers two rows and two columns: rows 6 and 7 both read chroma row 3.
    const uint8_t* u = picture.planes[1] + std::ptrdiff_t(y / 2) * picture.strides[1];
    const uint8_t* v = picture.planes[2] + std::ptrdiff_t(y / 2) * picture.strides[2];
    static const FullRange full;
    for (int x = 0; x < picture.width; ++x) {
        row[size_t(x) * 3] = full.luma[luma[x]];
        row[size_t(x) * 3 + 1] = full.chroma[u[x / 2]];
        row[size_t(x) * 3 + 2] = full.chroma[v[x / 2]];
    }
}

// Everything with a destructor is the caller's: an error jumps over this function's end.
bool Compress(jpeg_compress_struct& jpeg, ErrorManager& errors, std::FILE* file,
              const I420View& picture, std::vector<uint8_t>& row) {
    jpeg.err = jpeg_std_error(&errors.base);
    errors.base.error_exit = OnError;
    // Has to come before the first library call that can fail, or OnError() would jump to an unset
    // buffer.
    if (setjmp(errors.back) != 0) return false;
    jpeg_create_compress(&jpeg);
    jpeg_stdio_dest(&jpeg, file);
    jpeg.image_width = JDIMENSION(picture.width);
    jpeg.image_height = JDIMENSION(picture.height);
    jpeg.input_components = 3;
    jpeg.in_color_space = JCS_YCbCr;
    // Reads in_color_space, so that is set before; the quality comes after, since the defaults
    // would overwrite it.
    jpeg_set_defaults(&jpeg);  // with 4:2:0
    jpeg_set_quality(&jpeg, 100, TRUE);
    jpeg_start_compress(&jpeg, TRUE);
    while (jpeg.next_scanline < jpeg.image_height) {
        FillRow(picture, int(jpeg.next_scanline), row);
        JSAMPROW rows[] = {row.data()};
        jpeg_write_scanlines(&jpeg, rows, 1);
    }
    jpeg_finish_compress(&jpeg);
    return true;
}

}  // namespace

bool WriteJpegFile(const char* path, const I420View& picture) {
    // The width sizes the row buffer, where a negative one would turn into a huge size_t.
    if (!picture.planes[0] || !picture.planes[1] || !picture.planes[2] || picture.width < 1)
        return false;
    vumo::io::CFile opened;  // refuses a pipe, which would hold up the media thread
    opened.Open(path, "wb");
    std::FILE* const file = opened.Detach();
    if (!file) {
        TV_LOG(ESYSLOG_ERROR,
               "KEY_RECORD [VumoTivoraImpl::doTakeStreamSnapshot], create snapshot file failed. "
               "path:%s",
               path);
        return false;
    }
    // Zeroed, so that jpeg_destroy_compress() has nothing to free if creation failed.
    jpeg_compress_struct jpeg{};
    ErrorManager errors;
    std::vector<uint8_t> row(size_t(picture.width) * 3);
    const bool isCompressed = Compress(jpeg, errors, file, picture, row);
    jpeg_destroy_compress(&jpeg);
    // fclose() stands first so that it runs after a failed compression too. It also flushes, so a
    // full disk may show only here.
    const bool isWritten = std::fclose(file) == 0 && isCompressed;
    if (!isWritten) std::remove(path);
    return isWritten;
}

}  // namespace VUMO::TIVORA
