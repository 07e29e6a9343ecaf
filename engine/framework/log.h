#pragma once

namespace AVE {

// The engine log: printf-style messages that carry their own level word and area, as in
// "[INFO] engine -- ...\n". Callable on any thread.
[[gnu::format(printf, 1, 2)]] void Log(const char* format, ...);       // level 3
[[gnu::format(printf, 1, 2)]] void LogError(const char* format, ...);  // level 0
// Levels: 0 error, 1 warning, 2 and 3 information.
[[gnu::format(printf, 2, 3)]] void LogWithLevel(int level, const char* format, ...);

// Where messages go: to the callback, each cut to 2047 characters, on the thread that logs, on
// several threads at once. It gets each text a few hundred times a minute at most, and how many
// more there were. Null (the start): to standard output, uncut.
using LogCallback = void (*)(int level, const char* text);
void SetLogCallback(LogCallback callback);

}  // namespace AVE
