#pragma once

#include <cstdint>
#include <string>

// Wall clock, since 1970. Never measure a duration with it: it may be set back.
uint64_t GetCurrentTimeMs();
uint32_t GetCurrentTimeSec();

// The "Date:" line of an HTTP header in seconds since 1970; 0, and a log line, without a good one.
uint64_t GetTimeFromHttpHeader(const std::string& header);
