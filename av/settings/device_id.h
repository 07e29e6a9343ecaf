// The identifier of this installation towards the service: a time-based UUID, generated once and
// kept beside the log files.
#pragma once

#include <array>
#include <cstdint>
#include <string>

namespace VUMO::AV {

// Reads the stored identifier, or makes and stores a new one.
std::string GetDeviceID();

std::string GenerateDeviceID();
std::array<uint8_t, 16> MakeDeviceIDBytes();
std::string FormatDeviceID(const std::array<uint8_t, 16>& bytes);

}  // namespace VUMO::AV
