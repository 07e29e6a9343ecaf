/*
 * Sends formatted messages to the application's callback or to standard output. The public
 * functions only collect their arguments and choose a level; Write does the rest. Messages for the
 * callback pass a flood gate first.
 */
#include "engine/framework/log.h"

#include <atomic>
#include <cstdarg>
#include <cstdint>
#include <cstdio>

#include "base/log_flood_gate.h"

namespace AVE {
namespace {

std::atomic<LogCallback> g_callback{nullptr};

// Initialised at compile time, so static constructors elsewhere may already log.
constinit CLogFloodGate g_gate;

void Write(int level, const char* format, va_list arguments) {
    // Read once, so that a change by SetLogCallback can't swap the pointer between test and call.
    if (LogCallback callback = g_callback) {
        char text[2048];
        uint32_t leftOut = 0;
        // Asked before formatting, which a refused message is thus spared.
        if (!g_gate.Admit(format, leftOut)) return;
        if (leftOut != 0) {
            snprintf(text, sizeof text, "[WARNING] log -- left out %u lines like the next one\n",
                     leftOut);
            // Must be delivered before "text" is reused for the message itself.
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
