#include "engine/record/timestamp_repair.h"

#include <algorithm>
#include <cstdlib>

#include "engine/framework/log.h"

namespace AVE {
namespace {

constexpr int64_t kMs = 10000;
constexpr int64_t kSecond = 1000 * kMs;
constexpr int64_t kSlackMs = 60000;           // how far media may run ahead of the wall clock
constexpr int64_t kNormalLead = 2 * kSecond;  // by which one medium may begin before the other
constexpr int64_t kMaxLead = 100 * kMs;
constexpr int64_t kVideoStep = 20 * kMs;
constexpr int64_t kAudioStep = 10 * kMs;
constexpr uint32_t kLogEvery = 200;

using LL = long long;

}  // namespace

int64_t CTimestampRepair::Keep(int64_t in, int64_t out, int64_t nowMs) {
    if (m_hasPrevious && in > m_lastIn && in - m_lastIn < kSecond) m_pace = in - m_lastIn;
    m_hasPrevious = true;
    m_lastIn = in;
    m_lastOut = out;
    m_lastMs = nowMs;
    return out;
}

int64_t CTimestampRepair::AfterPrevious(int64_t ts, bool mayRepeat, int64_t usualStep,
                                        int64_t nowMs) {
    const int64_t elapsedMs = nowMs - m_lastMs;
    const int64_t expected = m_lastOut + elapsedMs * kMs;
    // A stream that jumped is followed on its new time line, until it returns to the old one.
    if (std::abs(ts - expected) < std::abs(ts + m_shift - expected)) m_shift = 0;
    const int64_t moved = ts + m_shift;
    const int64_t step = moved - m_lastOut;

    const bool jumps = step <= -kSecond || step / kMs > kSlackMs + elapsedMs;
    const bool goesBack = step < 0 || (step == 0 && !mayRepeat);
    if (m_leads && !jumps) {
        // The lead over the stream melts away. What comes out of order doesn't add to it.
        const int64_t advance = std::max<int64_t>(moved - m_newest, 0);
        const int64_t shortStep = std::max(advance - advance / 8, kMs);
        m_newest = std::max(m_newest, moved);
        m_leads = step < shortStep;
        return m_leads ? m_lastOut + shortStep : moved;
    }
    if (!jumps && !goesBack) return moved;

    if (m_repairs++ % kLogEvery == 0)
        Log("[Warning] Muxer -- %d %s prev ts %lld, now %lld, interval %d\n", m_instance, m_medium,
            LL{m_lastOut}, LL{ts}, int(elapsedMs));
    // The clock tells how much time has passed, unless frames come in a burst. When the time line
    // only jitters, a stalled connection must not make it lead by as much.
    const int64_t passed = jumps ? elapsedMs * kMs : std::min(elapsedMs * kMs, kMaxLead);
    const int64_t out = m_lastOut + (passed < usualStep / 2 ? usualStep : passed);
    m_leads = !jumps;
    m_newest = moved;
    if (jumps) m_shift = out - ts;
    return out;
}

int64_t CVideoTimeRepair::Repair(int64_t ts, bool sideInfoOnly, double audioFrameMs,
                                 const RecordClock& clock, int64_t nowMs) {
    const bool begun = clock.firstTs != RecordClock::kUnset;
    int64_t out = ts;
    if (clock.waitsForVideo && (begun || clock.heldAudio > 0)) {
        // Many may come before the muxer has seen the first: they follow it.
        out = AgainstBegin(ts + m_shift, audioFrameMs, clock, nowMs);
        m_shift = out - ts;
    } else if (m_hasPrevious) {
        // In a record that begins with video, frames with equal times are left to the container.
        const bool mayRepeat = sideInfoOnly || !begun || clock.firstIsVideo;
        out = AfterPrevious(ts, mayRepeat, m_pace > 0 ? m_pace : kVideoStep, nowMs);
    }
    return Keep(ts, out, nowMs);
}

int64_t CVideoTimeRepair::AgainstBegin(int64_t ts, double audioFrameMs, const RecordClock& clock,
                                       int64_t nowMs) const {
    const int held = clock.heldAudio;
    const int64_t begin = held > 0 ? clock.heldAudioTs : clock.firstTs;
    const int64_t sinceBegin = clock.firstWallMs != 0 ? nowMs - clock.firstWallMs : 0;
    if (ts < begin && begin - ts <= kNormalLead) {
        Log("[Info] Muxer -- %d first ts %lld, video ts %lld\n", m_instance, LL{begin}, LL{ts});
        return ts;
    }
    if (ts >= begin && (ts - begin) / kMs <= kSlackMs + sinceBegin) return ts;
    Log("[Warning] Muxer -- %d vid first ts %lld, video ts %lld, interval %d\n", m_instance,
        LL{begin}, LL{ts}, int(sinceBegin));
    const double heldMs = held * (audioFrameMs > 1 ? audioFrameMs : 40.0);
    return begin + (sinceBegin != 0 ? sinceBegin : int64_t(heldMs)) * kMs;
}

int64_t CAudioTimeRepair::Repair(int64_t ts, double frameMs, const RecordClock& clock,
                                 int64_t nowMs) {
    int64_t out = ts;
    if (m_hasPrevious)
        out = AfterPrevious(ts, true, frameMs > 1 ? int64_t(frameMs * kMs) : kAudioStep, nowMs);
    else if (clock.firstTs != RecordClock::kUnset)
        out = AgainstBegin(ts, clock, nowMs);
    if (!m_hasPrevious) m_shift = out - ts;
    return Keep(ts, out, nowMs);
}

int64_t CAudioTimeRepair::AgainstBegin(int64_t ts, const RecordClock& clock, int64_t nowMs) const {
    const int64_t begin = clock.firstTs;
    const int64_t sinceBegin = nowMs - clock.firstWallMs;
    if (ts < begin && begin - ts <= kNormalLead) {
        Log("[Info] Muxer -- %d first ts %lld, audio ts %lld\n", m_instance, LL{begin}, LL{ts});
        return ts;
    }
    if (ts >= begin && (ts - begin) / kMs <= kSlackMs + sinceBegin) return ts;
    Log("[Warning] Muxer -- %d aud first ts %lld,audio ts %lld, interval %d\n", m_instance,
        LL{begin}, LL{ts}, int(sinceBegin));
    return begin + sinceBegin * kMs;
}

}  // namespace AVE
