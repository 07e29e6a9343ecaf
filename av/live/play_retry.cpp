#include "av/live/play_retry.h"

#include <algorithm>

#include "base/log.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "PlayChannel";
constexpr uint32_t kMaxDelayMs = 3000;
constexpr uint32_t kRoundDelayMs = 500;  // more each time that every line has failed
constexpr int64_t kMaxSilenceSec = 5;

// As far as they are known: a host that wasn't needed yet counts for one.
uint32_t CountLines(const StreamInfo& stream) {
    size_t count = 0;
    for (const UrlInfo& url : stream.lstUrlInfo) count += std::max<size_t>(url.lines.size(), 1);
    return uint32_t(count);
}

}  // namespace

uint32_t DelayAfterFailedStart(const StreamInfo& stream, uint32_t failedStarts) {
    const uint32_t rounds = failedStarts / std::max(CountLines(stream), 1u);
    return std::min(std::max(stream.engineFailCount * 1000, rounds * kRoundDelayMs), kMaxDelayMs);
}

uint32_t DelayAfterDenial(uint32_t denials, uint32_t most) {
    constexpr uint32_t kMostAtOnce = 8;
    const uint32_t rounds = denials - std::min({denials, most, kMostAtOnce});
    return std::min(rounds, kMaxDelayMs / kRoundDelayMs) * kRoundDelayMs;
}

LineRetry GetLineRetryStrategy(const LineInfo& line, int64_t nowSec) {
    if (nowSec - line.aliveTimeSec <= kMaxSilenceSec) return LineRetry::None;
    TV_LOG(ESYSLOG_ERROR, "[GetLineRetryStrategy], maybe tcp broken");
    return line.hasBeenViable ? LineRetry::SameLine : LineRetry::NextLine;
}

}  // namespace VUMO::AV
