#include "engine/framework/log.h"

#include <atomic>
#include <cstdarg>
#include <cstdio>

namespace AVE {
namespace {

std::atomic<LogCallback> g_callback{nullptr};

void Write(int level, const char* format, va_list arguments) {
    if (LogCallback callback = g_callback) {
        char text[2048];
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
