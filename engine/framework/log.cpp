#include "engine/framework/log.h"

#include <array>
#include <atomic>
#include <cstdarg>
#include <cstdint>
#include <cstdio>
#include <functional>

#include "engine/framework/tick_ms.h"

namespace AVE {
namespace {

std::atomic<LogCallback> g_callback{nullptr};

// Bounds how often each text is logged: a peer can cause some with every packet, which would soon
// turn the whole log over. What comes too often is left out and counted.
class FloodGate {
public:
    static constexpr uint32_t kMaxPerMinute = 1000;

    // leftOut: how many were missing when a new minute began.
    bool Admit(const char* format, uint32_t& leftOut) {
        // Texts that share a place share its limit as well.
        Count& count =
            m_counts[std::hash<const char*>()(format) / alignof(void*) % m_counts.size()];
        const uint32_t minute = GetTickMs() / 60000;
        if (count.minute.exchange(minute) != minute) {
            const uint32_t lines = count.lines.exchange(0);
            leftOut = lines > kMaxPerMinute ? lines - kMaxPerMinute : 0;
        }
        return count.lines++ < kMaxPerMinute;
    }

private:
    struct Count {
        std::atomic<uint32_t> minute{0};
        std::atomic<uint32_t> lines{0};
    };
    std::array<Count, 4096> m_counts;
};

constinit FloodGate g_gate;

void Write(int level, const char* format, va_list arguments) {
    if (LogCallback callback = g_callback) {
        char text[2048];
        uint32_t leftOut = 0;
        if (!g_gate.Admit(format, leftOut)) return;
        if (leftOut != 0) {
            snprintf(text, sizeof text, "[WARNING] log -- left out %u lines like the next one\n",
                     leftOut);
            callback(1, text);
        }
        vsnprintf(text, sizeof text, format, arguments);
        callback(level, text);
        return;
    }
    vprintf(format, arguments);
    fflush(stdout);
}

}  // namespace

void SetLogCallback(LogCallback callback) {
    g_callback = callback;
}

void Log(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    Write(3, format, arguments);
    va_end(arguments);
}

void LogError(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    Write(0, format, arguments);
    va_end(arguments);
}

void LogWithLevel(int level, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    Write(level, format, arguments);
    va_end(arguments);
}

}  // namespace AVE
