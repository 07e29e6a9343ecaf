#include "base/encoding.h"

#include <openssl/sha.h>

#include <array>
#include <cstring>
#include <string_view>

namespace {

constexpr char kHexDigits[] = "0123456789abcdef";
constexpr char kBase64Digits[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";

uint8_t HexValue(char c) {
    if (c >= '0' && c <= '9') return static_cast<uint8_t>(c - '0');
    if (c >= 'a' && c <= 'f') return static_cast<uint8_t>(c - 'a' + 10);
    if (c >= 'A' && c <= 'F') return static_cast<uint8_t>(c - 'A' + 10);
    return 0;
}

// Characters outside the alphabet count as 0.
constexpr std::array<uint8_t, 256> kBase64Values = [] {
    std::array<uint8_t, 256> values{};
    for (uint8_t i = 0; i < 64; ++i) values[static_cast<uint8_t>(kBase64Digits[i])] = i;
    return values;
}();

}  // namespace

void HexEncode(const void* data, uint32_t length, vumo::strutf8& out) {
    if (data) out = HexEncodeToString(data, length);
}

vumo::strutf8 HexEncodeToString(const void* data, uint32_t length) {
    vumo::strutf8 text;
    if (!data) return text;
    auto* bytes = static_cast<const uint8_t*>(data);
    text.resize(length * 2);
    for (uint32_t i = 0; i < length; ++i) {
        text[2 * i] = kHexDigits[bytes[i] >> 4];
        text[2 * i + 1] = kHexDigits[bytes[i] & 15];
    }
    return text;
}

vumo::stream HexDecode(const vumo::strutf8& text) {
    vumo::stream bytes;
    bytes.resize(text.length() / 2);
    for (uint32_t i = 0; i < bytes.length(); ++i)
        bytes[i] = static_cast<uint8_t>(HexValue(text[2 * i]) << 4 | HexValue(text[2 * i + 1]));
    return bytes;
}

vumo::strutf8 Base64Encode(const void* data, uint32_t count) {
    vumo::strutf8 text;
    if (!data) return text;
    auto* bytes = static_cast<const uint8_t*>(data);
    text.resize((count + 2) / 3 * 4);
    uint32_t out = 0;
    for (uint32_t i = 0; i < count; i += 3) {
        const uint32_t left = count - i;
        const uint32_t group = uint32_t{bytes[i]} << 16 |
                               (left > 1 ? uint32_t{bytes[i + 1]} << 8 : 0) |
                               (left > 2 ? bytes[i + 2] : 0);
        text[out++] = kBase64Digits[group >> 18];
        text[out++] = kBase64Digits[group >> 12 & 63];
        text[out++] = left > 1 ? kBase64Digits[group >> 6 & 63] : '=';
        text[out++] = left > 2 ? kBase64Digits[group & 63] : '=';
    }
    return text;
}

vumo::stream Base64Decode(const vumo::strutf8& text) {
    const std::string_view all = text;
    const std::string_view digits = all.substr(0, all.find('='));
    vumo::stream bytes;
    // A single last digit is less than a byte and gives nothing.
    bytes.resize(static_cast<uint32_t>(digits.size() * 3 / 4));
    uint32_t group = 0;
    uint32_t bits = 0;
    uint32_t out = 0;
    for (const char digit : digits) {
        group = group << 6 | kBase64Values[static_cast<uint8_t>(digit)];
        bits += 6;
        if (bits < 8) continue;
        bits -= 8;
        bytes[out++] = static_cast<uint8_t>(group >> bits);
    }
    return bytes;
}

vumo::strutf8 Sha256Hex(const vumo::strutf8& data) {
    uint8_t digest[SHA256_DIGEST_LENGTH];
    SHA256(reinterpret_cast<const uint8_t*>(data.c_str()), data.length(), digest);
    return HexEncodeToString(digest, sizeof digest);
}

uint64_t MurmurHash64A(const void* data, uint32_t length, uint32_t seed) {
    constexpr uint64_t kMultiplier = 0xc6a4a7935bd1e995;
    constexpr int kShift = 47;

    auto* bytes = static_cast<const uint8_t*>(data);
    uint64_t hash = seed ^ length * kMultiplier;
    for (; length >= 8; bytes += 8, length -= 8) {
        uint64_t word;
        std::memcpy(&word, bytes, 8);
        word *= kMultiplier;
        word ^= word >> kShift;
        hash = (hash ^ word * kMultiplier) * kMultiplier;
    }
    if (length) {
        uint64_t tail = 0;
        std::memcpy(&tail, bytes, length);
        hash = (hash ^ tail) * kMultiplier;
    }
    hash ^= hash >> kShift;
    hash *= kMultiplier;
    return hash ^ hash >> kShift;
}
