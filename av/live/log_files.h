// Where the log goes: three files in one folder that take turns.
#pragma once

#include <array>
#include <cstdint>
#include <string>

namespace VUMO::AV {

// In the order of use. The current one is the first that is missing or has room; when all are full
// they are deleted.
std::array<std::string, 3> ChooseLogFiles(const std::string& folder, uint64_t maxSize);

// "vumolog" in the user's home; empty without one.
std::string GetDefaultLogFolder();

// Starts the log there, 5 to 100 MiB a file.
void StartLogFiles(std::string folder, uint64_t maxSize);

}  // namespace VUMO::AV
