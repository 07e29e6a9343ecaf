// Zip archives of log files, as the service takes them. Any thread; reads and writes in pieces.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace VUMO::AV {

inline constexpr uint64_t kMaxArchivedLog = 10 << 20;

// Each file as far as it is written by now; of a longer one the last 10 MiB, from a whole line on.
// Missing and empty files are left out. False: the archive can't be written, and there is none.
bool CreateZipFile(const std::string& archive, const std::vector<std::string>& files);

}  // namespace VUMO::AV
