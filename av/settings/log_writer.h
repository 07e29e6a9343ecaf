// Writes the program's log into three rotating files in the log folder, scrambled, on "log".
// Any thread may log at any time; lines wait in memory while the disk is slow, at most 16 MiB of
// them, and what comes then is dropped and counted in the log. Lives until the process ends.
#pragma once

#include <cstdint>
#include <string>

#include "base/log.h"

namespace VUMO::AV {

// Starts writing, or goes on in the first of these files, with this limit.
void init_log(const char* path, const char* nextPath, const char* lastPath, uint64_t maxSize);
void close_log();
// Deletes the three files and starts the first again.
void remove_log_after_upload();

void vumo_log_hook(esyslog_type level, const char* tag, int line, const char* text,
                   int messageOffset);

// Scrambles and unscrambles one text in place: the same step both ways. Zero bytes and line feeds
// stay, and none are made.
void ScrambleText(std::string& text, const std::string& key);

}  // namespace VUMO::AV

// Lines above this level are not written. 4, everything, at start.
void SetLogFileLevel(int level);

// The engine's texts enter the program's log here.
void engine_log_hook(unsigned level, const char* text);

// One time-stamped line on standard output, beside the log. At most 10239 bytes.
void PrintConsoleLog(const char* format, ...) __attribute__((format(printf, 1, 2)));
