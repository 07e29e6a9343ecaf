// Whether a record is whole, as a player sees it.
#pragma once

#include <fstream>
#include <iterator>
#include <string>

#include "support/child_process.h"
#include "support/temp_folder.h"

namespace test {

// What ffmpeg says about the file when it decodes it from end to end.
inline std::string DecodeErrors(const std::string& file) {
    const TempFolder folder;
    const std::string log = folder.Path() + "/decode.log";
    // In the file's own time base: ffmpeg would round the times to its guess of a frame rate, which
    // is too low after an outage, and complain of its own doubles.
    ChildProcess({"ffmpeg", "-v", "error", "-i", file, "-enc_time_base", "-1", "-f", "null", "-"},
                 log)
        .Wait();
    std::ifstream in(log);
    return {std::istreambuf_iterator<char>(in), {}};
}

}  // namespace test
