#include "base/log.h"

#include <sys/time.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <string>
#include <string_view>

#include "base/control_characters.h"
#include "base/log_flood_gate.h"
#include "base/thread.h"

namespace {

struct Output {
    std::atomic<vumolog_hook> hook{nullptr};
    std::atomic<int> threshold{ESYSLOG_DEBUG};
};

// Constant-initialised and never destroyed: objects log while the library loads and at exit.
constinit Output g_channels[2];
constinit Output g_inner;
constinit std::atomic<uint32_t (*)()> g_clock{nullptr};
constinit CLogFloodGate g_gate;

constexpr int kMaxLine = 10240;

Output* Channel(int channel) {
    return channel == 0 || channel == 1 ? &g_channels[channel] : nullptr;
}

const char* LevelName(int level) {
    static constexpr const char* kNames[] = {"[important   ]", "[error   ]", "[warning ]",
                                             "[notice  ]", "[debug   ]"};
    return level >= 0 && level <= ESYSLOG_DEBUG ? kNames[level] : "[unknown ]";
}

struct DateStamp {
    char text[32];
};

DateStamp FormatDate(time_t seconds) {
    DateStamp stamp{};
    tm local;
    if (localtime_r(&seconds, &local)) {
        strftime(stamp.text, sizeof stamp.text, "[%Y-%m-%d %H:%M:%S]", &local);
    }
    return stamp;
}

// localtime takes a lock that all threads share, so each thread asks once a second.
const char* DateNow(time_t now) {
    thread_local time_t t_second = -1;
    thread_local DateStamp t_stamp;
    if (now != t_second) {
        t_stamp = FormatDate(now);
        t_second = now;
    }
    return t_stamp.text;
}

// Drops a UTF-8 character that the cut may have split, and marks the cut.
int MarkCut(char* text, int length) {
    for (int i = 0; i < 2 && length > 0 && (text[length - 1] & 0x80); ++i) --length;
    return length + snprintf(text + length, 4, "...");
}

__attribute__((format(printf, 5, 0))) void Write(vumolog_hook hook, int level, const char* tag,
                                                 int line, const char* format, va_list args) {
    timeval now;
    gettimeofday(&now, nullptr);
    const uint32_t ms = static_cast<uint32_t>(now.tv_sec * 1000 + now.tv_usec / 1000);
    const auto clock = g_clock.load();
    const DateStamp second = clock ? FormatDate(clock()) : DateStamp{};
    const char* name = vumothread_get_name();

    char text[kMaxLine + 4];
    int offset = snprintf(text, kMaxLine + 1, "%s%s[%u]%s[%s:%d][%s:%d]: ", DateNow(now.tv_sec),
                          second.text, ms, LevelName(level), name ? name : "unnamed thread",
                          vumothread_gettid(), tag ? tag : "", line);
    if (offset > kMaxLine) offset = kMaxLine;
    const int wanted = vsnprintf(text + offset, kMaxLine + 1 - offset, format, args);
    int length = offset + std::clamp(wanted, 0, kMaxLine - offset);
    bool isCut = wanted != length - offset;
    // Some texts bring the end of their line along.
    while (!isCut && length > offset && text[length - 1] == '\n') text[--length] = '\0';
    if (const std::string_view message(text + offset, length - offset); HasControls(message)) {
        const std::string escaped = EscapeControls(message);
        length = offset + static_cast<int>(escaped.copy(text + offset, kMaxLine - offset));
        text[length] = '\0';
        isCut |= length < offset + static_cast<int>(escaped.size());
    }
    if (isCut) MarkCut(text, length);
    hook(static_cast<esyslog_type>(level), tag, line, text, offset);
}

__attribute__((format(printf, 5, 6))) void WriteText(vumolog_hook hook, int level, const char* tag,
                                                     int line, const char* format, ...) {
    va_list args;
    va_start(args, format);
    Write(hook, level, tag, line, format, args);
    va_end(args);
}

__attribute__((format(printf, 5, 0))) void Deliver(const Output& output, int level, const char* tag,
                                                   int line, const char* format, va_list args) {
    const vumolog_hook hook = output.hook;
    if (!hook || level > output.threshold) return;
    // Who brings a finished text, as the engine does, has a gate of his own.
    uint32_t leftOut = 0;
    if (strcmp(format, "%s") != 0 && !g_gate.Admit(format, leftOut)) return;
    if (leftOut != 0)
        WriteText(hook, ESYSLOG_WARNING, tag, line, "left out %u lines like the next one", leftOut);
    Write(hook, level, tag, line, format, args);
}

template <class Function>
int InstallOnce(std::atomic<Function>& place, Function function) {
    Function none = nullptr;
    if (place.compare_exchange_strong(none, function)) return 0;
    return errno = EEXIST;
}

}  // namespace

void vumolog_print(int channel, int level, const char* tag, int line, const char* format, ...) {
    const Output* output = Channel(channel);
    if (!output) return;
    va_list args;
    va_start(args, format);
    Deliver(*output, level, tag, line, format, args);
    va_end(args);
}

void vumolog_print_inner(int level, const char* tag, int line, const char* format, ...) {
    va_list args;
    va_start(args, format);
    Deliver(g_inner, level, tag, line, format, args);
    va_end(args);
}

int vumolog_set_hook(int channel, vumolog_hook hook) {
    Output* output = Channel(channel);
    return output ? InstallOnce(output->hook, hook) : 0;
}

int vumolog_set_inner_hook(vumolog_hook hook) {
    return InstallOnce(g_inner.hook, hook);
}

int vumolog_set_level(int channel, int level) {
    if (Output* output = Channel(channel)) output->threshold = level;
    return 0;
}

int vumolog_set_inner_level(int level) {
    g_inner.threshold = level;
    return 0;
}

int vumolog_set_clock(uint32_t (*clock)()) {
    return InstallOnce(g_clock, clock);
}
