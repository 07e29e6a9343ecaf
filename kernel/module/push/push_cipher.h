// The cipher of the push connection's login: TEA with 16 rounds, chained over blocks of 8 bytes.
// A random pad hides the length and makes equal texts look different.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace VUMO::ROOM {

using TeaKey = std::array<uint8_t, 16>;
using TeaBlock = std::array<uint8_t, 8>;

TeaBlock TeaEncryptBlock(const TeaBlock& plain, const TeaKey& key);
TeaBlock TeaDecryptBlock(const TeaBlock& cipher, const TeaKey& key);

// How long the cipher text of so many bytes is.
size_t TeaEncryptedLength(size_t length);
std::string TeaEncrypt(std::string_view plain, const TeaKey& key);
// Nothing when the text wasn't enciphered with this key.
std::optional<std::string> TeaDecrypt(std::string_view cipher, const TeaKey& key);

// Unpredictable bytes from the system.
std::string PushRandom(size_t count);

std::string Md5Digest(std::string_view data);
// Continues `crc`, 0 to begin. See vumocrc32_update.
uint32_t Crc32(uint32_t crc, const void* data, int length);

}  // namespace VUMO::ROOM
