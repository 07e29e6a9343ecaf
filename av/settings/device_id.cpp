#include "av/settings/device_id.h"

#include <chrono>
#include <random>

#include "av/settings/local_pattern.h"
#include "base/encoding.h"

namespace VUMO::AV {
namespace {

constexpr char kKey[] = "vumo_did_config.db";

// Big-endian.
void Put(uint8_t* out, uint64_t value, int bytes) {
    for (int i = 0; i < bytes; ++i) out[i] = static_cast<uint8_t>(value >> (8 * (bytes - 1 - i)));
}

}  // namespace

std::string GetDeviceID() {
    CVumoLocalPattern& store = GetProcessPatternStore();
    std::string id;
    if (store.GetContentFromLocalPattern(kKey, id, PatternKey::Store) && !id.empty()) return id;
    id = GenerateDeviceID();
    store.SaveLocalPattern(id, kKey, PatternKey::Store);
    return id;
}

std::string GenerateDeviceID() {
    return FormatDeviceID(MakeDeviceIDBytes());
}

std::array<uint8_t, 16> MakeDeviceIDBytes() {
    using Ticks = std::chrono::duration<uint64_t, std::ratio<1, 10000000>>;
    const uint64_t time =
        std::chrono::duration_cast<Ticks>(std::chrono::system_clock::now().time_since_epoch())
            .count();
    // Machines set up together share the clock, so the rest must not follow from it.
    std::random_device random;
    std::array<uint8_t, 16> bytes;
    Put(&bytes[0], time, 4);
    Put(&bytes[4], time >> 32, 2);
    Put(&bytes[6], (time >> 48 & 0x0fff) | 0x1000, 2);
    Put(&bytes[8], (time & 0x3fff) | 0x8000, 2);
    Put(&bytes[10], uint64_t{random()} << 24 ^ random(), 6);
    return bytes;
}

std::string FormatDeviceID(const std::array<uint8_t, 16>& bytes) {
    const std::string hex = HexEncodeToString(bytes.data(), bytes.size()).str();
    std::string text;
    for (size_t i = 0; i < hex.size(); ++i) {
        if (i == 8 || i == 12 || i == 16 || i == 20) text += '-';
        text += hex[i];
    }
    return text;
}

}  // namespace VUMO::AV
