#pragma once

#include "engine/modules/vmix/drawing.h"

namespace AVE {

enum class PictureError { kNone, kNoFile, kNotReadable };

// Reads a picture that the application names: PNG, JPEG, BMP, GIF and the like.
// Files above 64 MiB and pictures above 8192 pixels a side or 32 megapixels are not readable, and
// neither is anything but a regular file.
std::shared_ptr<const Overlay> LoadPictureFile(const char* path, PictureError* error);

}  // namespace AVE
