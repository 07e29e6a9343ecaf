#pragma once

#include <cstdint>

// The program-wide log. A line that passes its channel's threshold is formatted on the calling
// thread and handed to the channel's hook there. The library logs on channel 1; the base runtime's
// own lines go through vumolog_print_inner(). Any thread may log at any time, also at exit.
//
// A line is one line whatever its arguments hold: control characters come out as \xNN.

enum esyslog_type : int32_t {
    ESYSLOG_IMPORTANT = 0,
    ESYSLOG_ERROR = 1,
    ESYSLOG_WARNING = 2,
    ESYSLOG_NOTICE = 3,
    ESYSLOG_DEBUG = 4,
};

// text is the finished line, valid during the call; the message starts at text + messageOffset.
// Must be safe to call from any thread.
using vumolog_hook = void (*)(esyslog_type level, const char* tag, int line, const char* text,
                              int messageOffset);

// line is the source line (__LINE__). Only channels 0 and 1 exist; others drop everything.
void vumolog_print(int channel, int level, const char* tag, int line, const char* format, ...)
    __attribute__((format(printf, 5, 6)));

// How the library's sources log. Each has a kTag: the word that its lines begin with.
#define TV_LOG(level, ...) vumolog_print(1, level, kTag, __LINE__, __VA_ARGS__)

void vumolog_print_inner(int level, const char* tag, int line, const char* format, ...)
    __attribute__((format(printf, 4, 5)));

// A hook is installed once and stays: a second call returns 17 (EEXIST).
int vumolog_set_hook(int channel, vumolog_hook hook);
int vumolog_set_inner_hook(vumolog_hook hook);

// The highest level that passes; 4 at start.
int vumolog_set_level(int channel, int level);
int vumolog_set_inner_level(int level);

// A clock (seconds since 1970) printed beside the system's own. Installed once.
int vumolog_set_clock(uint32_t (*clock)());
