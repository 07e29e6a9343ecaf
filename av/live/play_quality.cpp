/*
 * Turns two readings of the engine's counters into one PlayQuality: rates from the frame and byte
 * differences, and a level from how late the audio packets came, or from the mere arrival of data
 * when none were measured. MeasurePlayQuality keeps nothing between calls. BreakRate does keep its
 * samples, so it has to be fed in order of time and cleared when the break count starts again from
 * 0.
 */
#include "av/live/play_quality.h"

#include <algorithm>
#include <iterator>
#include <optional>

#include "av/live/live_log.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "PlayChannel";
constexpr double kMinBytesPerCycle = 100;

// Packets that came in time count for the stream, late ones against it. None: no audio packet was
// measured, because the stream is only recorded or has no sound.
std::optional<double> GradeJitter(const AVE::PlayOutStatus& before, const AVE::PlayOutStatus& after,
                                  const PlayCalcParams& params) {
    const double weights[] = {params.W0, params.W1, params.W2, params.W3};
    double total = 0, grade = 0;
    for (int i = 0; i < int(std::size(after.audioJitter)); ++i) {
        // Counters begin anew when sound is switched off and on.
        const bool isAnew = after.audioJitter[i] < before.audioJitter[i];
        // A bucket that went from 10 to 14 counts 4; one that went from 10 to 3 began anew and
        // counts 3.
        const double count = after.audioJitter[i] - (isAnew ? 0 : before.audioJitter[i]);
        // The bucket's index picks the weight, not its content: with B1 = 2, buckets 0 and 1 get
        // W0.
        const int group = i < params.B1 ? 0 : i < params.B2 ? 1 : i < params.B3 ? 2 : 3;
        total += count;
        grade += count * weights[group];
    }
    if (total <= 0) return std::nullopt;
    TV_LOG(ESYSLOG_DEBUG, "[PlayChannel::CheckPlayState], grade: %.2f", grade / total);
    return grade / total;
}

}  // namespace

PlayQuality MeasurePlayQuality(const AVE::PlayOutStatus& before, const AVE::PlayOutStatus& after,
                               uint32_t cycleMs, const PlayCalcParams& params) {
    // A source that has just closed counts nothing any more.
    const double videoFrames = std::max(after.videoFrames - before.videoFrames, 0.0);
    const double videoBytes = std::max(after.videoBytes - before.videoBytes, 0.0);
    const double audioBytes = std::max(after.audioBytes - before.audioBytes, 0.0);
    const int heartbeats = after.heartbeatsSent - before.heartbeatsSent + after.heartbeatsReceived -
                           before.heartbeatsReceived;
    const bool arrives = audioBytes + videoBytes >= kMinBytesPerCycle;
    const auto grade = GradeJitter(before, after, params);

    // Bytes * 8 / ms is kbit/s: 250000 bytes in 2000 ms make 1000. cycleMs must not be 0.
    PlayQuality quality{
        .fps = videoFrames * 1000 / cycleMs,
        .videoKbps = videoBytes * 8 / cycleMs,
        .audioKbps = audioBytes * 8 / cycleMs,
        .quality = !grade              ? (arrives ? 0 : kQualityWorst)
                   : grade > params.G1 ? 0
                   : grade > params.G2 ? 1
                   : grade > params.G3 ? 2
                                       : kQualityWorst,
    };
    // Overrides even a grade. Heartbeats without data leave the level at kQualityWorst at most,
    // which PlayWatch doesn't count as a failure of the line.
    if (!arrives && heartbeats == 0) quality.quality = kQualityDead;
    return quality;
}

double BreakRate::Add(int64_t nowSec, int breakCount, uint32_t cycleMs, uint32_t windowSec) {
    TV_LOG(ESYSLOG_NOTICE, "[PlayChannel::CalculateLiveBreakRate], audioBreakCount: %d",
           breakCount);
    m_samples.push_back({nowSec, breakCount, 0});
    const Sample& first = m_samples.front();
    const int64_t elapsed = nowSec - first.timeSec;
    const bool isFull = elapsed >= int64_t(windowSec) && windowSec != 0;
    // Full window of 60 s, breaks risen from 2 to 5: 3 a minute. Before that the whole count is
    // spread over the time so far plus one cycle: 2 breaks, 27 s and a 3000 ms cycle give 2 * 60 /
    // 30 = 4.
    double rate = isFull
                      ? (breakCount - first.breakCount) * 60.0 / windowSec
                      : breakCount * 60.0 / std::max<double>(double(elapsed) + cycleMs / 1000, 1);
    // Happens when the count has dropped below that of the oldest sample. The sample just added is
    // last, so the previous rate is one before it.
    if (rate < 0) {
        const double last = m_samples.size() > 1 ? m_samples[m_samples.size() - 2].rate : 0;
        TV_LOG(ESYSLOG_ERROR,
               "[PlayChannel::CalculateLiveBreakRate], illegal audioBreakRate: %.2f, fix to "
               "audioBreakRateOfLastTime: %.2f",
               rate, last);
        rate = last;
    }
    m_samples.back().rate = rate;
    // Only now, as `first` refers to this sample. A full window spans more than one sample, so the
    // deque doesn't become empty.
    if (isFull) m_samples.pop_front();
    return rate;
}

}  // namespace VUMO::AV
