/*
 * Collects log lines in memory for tests to inspect. Install hooks a channel, or the inner log for
 * kInner, and empties the store; Hook then appends under the mutex from whichever thread logs, and
 * Lines and Count read it back. Each channel number is its own template instance with its own
 * store.
 */
#pragma once

#include <algorithm>
#include <mutex>
#include <string>
#include <vector>

#include "base/log.h"

// Keeps what the log hands out. A hook stays for the life of the process, so tests share these and
// start with Install().
template <int channel>
class CLogCapture {
public:
    struct Line {
        esyslog_type level;
        std::string tag;
        std::string text;
        std::string message;
    };

    static void Install() {
        if (channel == kInner) {
            vumolog_set_inner_hook(Hook);
        } else {
            // From the second call on the hook is already there, and the refusal is ignored.
            vumolog_set_hook(channel, Hook);
        }
        std::lock_guard lock(s_mutex);
        s_lines.clear();
    }
    // Returns a copy so callers can walk it while other threads go on logging.
    static std::vector<Line> Lines() {
        std::lock_guard lock(s_mutex);
        return s_lines;
    }
    static int Count(const std::string& message) {
        const auto lines = Lines();
        return std::count_if(lines.begin(), lines.end(),
                             [&](const Line& l) { return l.message == message; });
    }

    static constexpr int kInner = -1;

private:
    static void Hook(esyslog_type level, const char* tag, int, const char* text, int offset) {
        std::lock_guard lock(s_mutex);
        s_lines.push_back({level, tag, text, text + offset});
    }
    inline static std::mutex s_mutex;
    inline static std::vector<Line> s_lines;
};

using InnerLog = CLogCapture<-1>;
