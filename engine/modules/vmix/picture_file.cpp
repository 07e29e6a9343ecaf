/*
 * Turns a picture file into an overlay, in steps that can each end the attempt. The whole file is
 * read into memory within a size limit, its header is asked for the dimensions, and only then are
 * the pixels decoded to RGBA and given to MakeOverlay. The error is set ahead of each stage to
 * what a failure there means, and becomes kNone only with a finished overlay.
 */
#include "engine/modules/vmix/picture_file.h"

#include <stb/stb_image.h>

#include <cstdint>
#include <filesystem>
#include <fstream>
#include <vector>

namespace AVE {
namespace {

constexpr uintmax_t kMaxFileBytes = 64 << 20;
constexpr int kMaxSide = 8192;
// A tighter limit than two full sides: 8192 by 4096 just passes, 8192 by 4097 doesn't.
constexpr int64_t kMaxPixels = 32 << 20;

bool ReadFile(const char* path, std::vector<uint8_t>* out) {
    std::error_code error;
    // Anything else may block, or never end.
    if (!std::filesystem::is_regular_file(path, error)) return false;
    const uintmax_t size = std::filesystem::file_size(path, error);
    if (error || size < 1 || size > kMaxFileBytes) return false;
    out->resize(size);
    std::ifstream file(path, std::ios::binary);
    file.read(reinterpret_cast<char*>(out->data()), static_cast<std::streamsize>(size));
    // A file that shrank after its size was taken gives fewer bytes and counts as unreadable.
    return file.gcount() == static_cast<std::streamsize>(size);
}

}  // namespace

std::shared_ptr<const Overlay> LoadPictureFile(const char* path, PictureError* error) {
    std::error_code ignored;
    *error = PictureError::kNoFile;
    if (!std::filesystem::exists(path, ignored)) return nullptr;

    *error = PictureError::kNotReadable;
    std::vector<uint8_t> file;
    if (!ReadFile(path, &file)) return nullptr;
    const int length = static_cast<int>(file.size());
    int width;
    int height;
    int channels;
    // The size first: the decoder takes whatever memory it announces.
    if (!stbi_info_from_memory(file.data(), length, &width, &height, &channels) || width < 1 ||
        height < 1 || width > kMaxSide || height > kMaxSide || int64_t{width} * height > kMaxPixels)
        return nullptr;
    // PNG files in Apple's own variant hold BGR with premultiplied alpha. The two switches
    // together make stb return them as plain RGBA.
    stbi_set_unpremultiply_on_load(1);
    stbi_convert_iphone_png_to_rgb(1);
    const std::unique_ptr<stbi_uc, void (*)(void*)> pixels(
        stbi_load_from_memory(file.data(), length, &width, &height, &channels, STBI_rgb_alpha),
        stbi_image_free);
    if (!pixels) return nullptr;
    auto picture = MakeOverlay(pixels.get(), width, height);
    if (picture) *error = PictureError::kNone;
    return picture;
}

}  // namespace AVE
