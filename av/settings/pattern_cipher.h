// The stored form of local patterns and of the service's configuration answers: bytes to bytes.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace VUMO::AV {

struct PatternSecret {
    uint32_t id = 0;       // 0: nothing can be enciphered
    std::string material;  // key bytes, may be empty
};

std::string EncryptPattern(std::string_view content, const PatternSecret& secret);

// None: damaged, or enciphered with another secret.
std::optional<std::string> DecryptPattern(std::string_view stored, const PatternSecret& secret);

}  // namespace VUMO::AV
