#pragma once

#include <cstdint>

namespace VUMO::TIVORA {

// A picture in I420, BT.601 in limited range.
struct I420View {
    const uint8_t* planes[3];
    int strides[3];
    int width;
    int height;
};

// False: the file can't be written, or no JPEG can be that large. Nothing is left of it then.
bool WriteJpegFile(const char* path, const I420View& picture);

}  // namespace VUMO::TIVORA
