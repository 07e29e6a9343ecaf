// What a media file shows and sounds like, as a player decodes it.
#pragma once

#include <array>
#include <cstdint>
#include <cstdio>
#include <string>
#include <vector>

namespace test {

// The standard output of a shell command.
inline std::vector<uint8_t> OutputOf(const std::string& command) {
    std::vector<uint8_t> bytes;
    if (FILE* pipe = popen(command.c_str(), "r")) {
        uint8_t block[4096];
        while (const size_t size = fread(block, 1, sizeof block, pipe))
            bytes.insert(bytes.end(), block, block + size);
        pclose(pipe);
    }
    return bytes;
}

// The pixel at that time, by name: "red", "green", "blue", "white" or "black", else its bytes.
inline std::string ColorAt(const std::string& file, double seconds, int x, int y) {
    const auto rgb = OutputOf("ffmpeg -v quiet -i '" + file + "' -ss " + std::to_string(seconds) +
                              " -vf crop=2:2:" + std::to_string(x) + ":" + std::to_string(y) +
                              " -frames:v 1 -pix_fmt rgb24 -f rawvideo -");
    if (rgb.size() < 3) return "no picture";
    std::string bits;
    for (int i = 0; i < 3; ++i) bits += rgb[i] > 190 ? '1' : rgb[i] < 70 ? '0' : '?';
    constexpr std::array<std::pair<const char*, const char*>, 5> kNames{
        {{"100", "red"}, {"010", "green"}, {"001", "blue"}, {"111", "white"}, {"000", "black"}}};
    for (const auto& [known, name] : kNames)
        if (bits == known) return name;
    return std::to_string(rgb[0]) + " " + std::to_string(rgb[1]) + " " + std::to_string(rgb[2]);
}

// The sound, 8000 samples a second.
inline std::vector<int16_t> SoundOf(const std::string& file, double fromSeconds = 0,
                                    double seconds = 3600) {
    const auto bytes =
        OutputOf("ffmpeg -v quiet -i '" + file + "' -ss " + std::to_string(fromSeconds) + " -t " +
                 std::to_string(seconds) + " -vn -ac 1 -ar 8000 -f s16le -");
    std::vector<int16_t> samples(bytes.size() / 2);
    for (size_t i = 0; i < samples.size(); ++i)
        samples[i] = int16_t(bytes[2 * i] | bytes[2 * i + 1] << 8);
    return samples;
}

// Mean brightness of the picture, every 10 ms.
inline std::vector<uint8_t> BrightnessOf(const std::string& file) {
    return OutputOf("ffmpeg -v quiet -i '" + file +
                    "' -an -vf scale=2:2:flags=area,fps=100,scale=1:1:flags=area -pix_fmt gray "
                    "-f rawvideo -");
}

}  // namespace test
