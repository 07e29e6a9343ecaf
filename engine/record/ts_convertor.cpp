#include "engine/record/ts_convertor.h"

#include <algorithm>
#include <cstdlib>
#include <limits>
#include <optional>
#include <utility>

#include "engine/framework/log.h"
#include "engine/framework/media_frame.h"

namespace AVE {
namespace {

constexpr int64_t kMaxStepBack = 1000 * kMs;
constexpr int64_t kMaxStepAhead = 10000 * kMs;
constexpr int64_t kMaxMisfit = 500 * kMs;     // of a line that a medium changes to
constexpr int64_t kMaxFollowed = 3000 * kMs;  // of the one that the other medium has begun
constexpr int64_t kMaxPauseMs = 9000;
constexpr int64_t kMaxEarlier = 2000 * kMs;  // by which one medium may begin before the other
constexpr int64_t kMaxLead = 60000 * kMs;
constexpr int64_t kLongestFile = 6 * 3600000 * kMs;  // that may come at once
constexpr int64_t kUsualStep = 100 * kMs;            // from one frame to the next, at most
constexpr int64_t kShortStep = 20 * kMs;
constexpr uint32_t kLogEvery = 200;  // a publisher may damage every frame's time

using LL = long long;

// What an encoder held back came before the other medium's newest frames.
int64_t Since(int64_t fromMs, int64_t toMs) {
    return std::max<int64_t>(toMs - fromMs, 0) * kMs;
}

// A hundredth more has passed, for clocks that differ a little for months.
int64_t Elapsed(int64_t fromMs, int64_t toMs) {
    return Since(fromMs, toMs) / 100 * 101;
}

int64_t UsualStep(int64_t pace) {
    return pace > 0 ? pace : kShortStep;
}

}  // namespace

struct CTsConvertor::Texts {
    const char *beginsEarlier, *beginsTooEarly, *beginsTooLate, *stepsBack, *jumps;
};

CTsConvertor::CTsConvertor(int instance) : m_instance(instance) {
    static constexpr Texts kAudio{
        "[Info] Muxer -- %d first ts %lld, audio ts %lld\n",
        "[Warning] Muxer -- %d first ts %lld,audio ts %lld\n",
        "[Warning] Muxer -- %d aud first ts %lld,audio ts %lld, interval %d\n",
        "[Warning] Muxer -- %d audio prev ts %lld, now %lld\n",
        "[Warning] Muxer -- %d audio prev ts %lld, now %lld, interval %d\n"};
    static constexpr Texts kVideo{
        "[Info] Muxer -- %d first ts %lld, video ts %lld\n",
        "[Warning] Muxer -- %d first ts %lld, video ts %lld\n",
        "[Warning] Muxer -- %d vid first ts %lld, video ts %lld, interval %d\n",
        "[Warning] Muxer -- %d vid prev ts %lld, now %lld\n",
        "[Warning] Muxer -- %d vid prev ts %lld, now %lld, interval %d\n"};
    m_audio.texts = &kAudio;
    m_video.texts = &kVideo;
}

void CTsConvertor::Reset() {
    std::lock_guard lock(m_mutex);
    m_rebase = true;
    m_begin = m_highest;
    Log("[Info] CRtpParser::CTsConvertor -- m_nTsBegin: %d\n", int((m_begin - kBegin) / kMs));
}

int64_t CTsConvertor::Convert(Medium medium, int64_t timeStamp, int64_t wallMs, int64_t duration) {
    std::lock_guard lock(m_mutex);
    Track& track = medium == Medium::Audio ? m_audio : m_video;
    track.longestStep = duration > 0 ? std::min(2 * duration, kUsualStep) : kUsualStep;
    const int64_t converted = OnLine(timeStamp, wallMs, track);
    track.out = KeepRising(converted, track);
    Passed(converted, wallMs, track);
    return track.out;
}

int64_t CTsConvertor::OnLine(int64_t timeStamp, int64_t wallMs, Track& track) {
    if (m_first || (m_rebase && !GoesOn(timeStamp, wallMs, track)))
        track.offset = BeginLine(timeStamp, wallMs);
    else if (!track.started || track.epoch != m_epoch)
        track.offset = Join(timeStamp, wallMs, track);
    else
        track.offset = Follow(timeStamp, wallMs, track);
    m_rebase = false;
    return timeStamp + track.offset;
}

// Only the connection to the server was new. After a long pause silence may have taken the time of
// what was held back.
bool CTsConvertor::GoesOn(int64_t timeStamp, int64_t wallMs, const Track& track) const {
    for (const Track* medium : {&m_audio, &m_video})
        if (medium->started && wallMs - medium->lastWallMs > kMaxPauseMs) return false;
    const int64_t converted = timeStamp + track.offset;
    // An encoder that began anew repeats a little.
    return track.started && track.epoch == m_epoch && converted >= track.out - kUsualStep &&
           converted <= track.out + Since(track.lastWallMs, wallMs) + kUsualStep;
}

int64_t CTsConvertor::BeginLine(int64_t timeStamp, int64_t wallMs) {
    if (m_first) {
        m_firstWallMs = wallMs;
    } else {
        // Servers send the last seconds at once when a play begins, so that media runs ahead of
        // the clock: no gap then.
        const int64_t gapMs = wallMs - m_firstWallMs - (m_highest - kBegin) / kMs;
        Log("[Info] CRtpParser::CTsConvertor -- %d\n", int(gapMs));
        m_lead = std::max<int64_t>(-gapMs * kMs, 0);
        m_highest += std::max<int64_t>(gapMs * kMs, 0);
    }
    m_lastPassed.lastWallMs = wallMs;
    m_first = false;
    ++m_epoch;
    m_begin = m_highest;
    return m_offset = m_offsetBeforeJump = m_begin - timeStamp;
}

// A medium that joins is held against the other one, whose frames may be well ahead.
int64_t CTsConvertor::Join(int64_t timeStamp, int64_t wallMs, const Track& track) {
    const Texts& texts = *track.texts;
    const LL begin{m_begin}, time{timeStamp + m_offset};
    for (const int64_t offset : {m_offset, m_offsetBeforeJump}) {
        if (!InLine(timeStamp + offset, wallMs, m_lastPassed, kMaxStepAhead)) continue;
        if (timeStamp + offset < m_begin) Log(texts.beginsEarlier, m_instance, begin, time);
        return offset;
    }
    if (time < begin)
        Log(texts.beginsTooEarly, m_instance, begin, time);
    else
        Log(texts.beginsTooLate, m_instance, begin, time, int(wallMs - m_firstWallMs));
    return Jump(timeStamp, wallMs, m_lastPassed);
}

// Sound and pictures are at 100.00 s when the stream starts again at 0. The picture stamped 0.00
// fits nowhere: Jump() puts it at 100.04, with an offset of 100.04. Sound stamped 100.02 still
// comes and keeps its own offset, 0: the new one would make 200.06 of it. The next sound, stamped
// 0.00, would step back by 100 s with its own, and takes the new one: 100.04, beside its picture.
int64_t CTsConvertor::Follow(int64_t timeStamp, int64_t wallMs, const Track& track) {
    // Behind a pause that began in a stall the other medium knows better where the stream is.
    const auto fits = [&](int64_t converted) {
        return InLine(converted, wallMs, track, kMaxStepBack) ||
               (converted >= track.out && InLine(converted, wallMs, m_lastPassed, kMaxStepBack));
    };
    // The other medium may already have brought a jump: then this one follows. Or a single stray
    // frame is over. Lines that were left have to fit closely, and clearly better than the newest.
    std::optional<int64_t> best;
    int64_t least = 0;
    for (const int64_t offset : {m_offset, track.offset, m_offsetBeforeJump}) {
        if (!fits(timeStamp + offset)) continue;
        const bool wasLeft = offset != m_offset && offset != track.offset;
        const int64_t misfit = Misfit(timeStamp + offset, wallMs, !wasLeft);
        const bool follows = offset == m_offset && track.offset == m_offsetBeforeJump;
        if (offset != track.offset && misfit >= (follows ? kMaxFollowed : kMaxMisfit)) continue;
        if (best && misfit + kUsualStep >= least) continue;
        best = offset;
        least = misfit;
    }
    if (!best) {
        if (m_jumps++ % kLogEvery == 0)
            Log(track.texts->jumps, m_instance, LL{track.out}, LL{timeStamp + track.offset},
                int(wallMs - track.lastWallMs));
        return Jump(timeStamp, wallMs, track);
    }
    if (*best != track.offset && *best == m_offsetBeforeJump)
        std::swap(m_offset, m_offsetBeforeJump);
    return *best;
}

// How far a time is from what the clock lets expect beside the last frame of either medium. A line
// that goes on may also do so where the newest frame is: behind a stall, but not before that came,
// nor far behind it.
int64_t CTsConvertor::Misfit(int64_t converted, int64_t wallMs, bool goesOn) const {
    int64_t least = std::numeric_limits<int64_t>::max();
    for (const Track* medium : {&m_audio, &m_video, &m_lastPassed}) {
        if (!medium->started) continue;
        const int64_t step = converted - medium->last;
        const int64_t elapsed = (wallMs - medium->lastWallMs) * kMs;
        least = std::min(least, std::abs(step - elapsed));
        if (goesOn && elapsed >= 0 && step > -kMaxMisfit && medium == &m_lastPassed)
            least = std::min(least, std::abs(step));
    }
    return least;
}

int64_t CTsConvertor::Jump(int64_t timeStamp, int64_t wallMs, const Track& last) {
    const int64_t shortest = Lead(wallMs) > kMaxLead ? 0 : kShortStep;
    m_offsetBeforeJump = m_offset;
    // A lead over the stream is for melting: the other medium may have none.
    const int64_t from = std::max(last.last, last.out - kMaxStepBack / 2);
    m_offset = from + std::max(Since(last.lastWallMs, wallMs), shortest) - timeStamp;
    return m_offset;
}

bool CTsConvertor::InLine(int64_t converted, int64_t wallMs, const Track& last,
                          int64_t maxStepBack) const {
    const int64_t step = converted - last.out;
    const int64_t lead = Lead(wallMs);
    const int64_t maxStepAhead = lead > kLongestFile ? 0
                                 : lead > kMaxLead   ? last.longestStep
                                                     : kMaxStepAhead;
    return step >= -maxStepBack && step <= maxStepAhead + Since(last.lastWallMs, wallMs) &&
           converted >= m_begin - kMaxEarlier;
}

int64_t CTsConvertor::Lead(int64_t wallMs) const {
    return m_lead - Elapsed(m_lastPassed.lastWallMs, wallMs);
}

// What steps back a little is written all the same, since later pictures need it. The lead over the
// stream that this takes melts away again, and what comes out of order doesn't add to it. It is as
// small as can be: most steps back are jitter, and one medium's would part it from the other.
//
// Pictures 40 ms apart, in ms:
//     stamped  1000  1040   900   940   980  1020 ...
//     written  1000  1040  1041  1076  1111  1146 ...
// The lead of 141 ms shrinks by 5 with each picture, an eighth of the pace, and is gone after 29.
int64_t CTsConvertor::KeepRising(int64_t converted, Track& track) const {
    if (!track.started || (!track.leads && converted >= track.out)) return converted;
    if (!track.leads) {
        track.leads = true;
        track.newest = converted;
        LogStepBack(track);
        return track.out + kMs;
    }
    const int64_t advance = std::clamp<int64_t>(converted - track.newest, 0, UsualStep(track.pace));
    // What is older than the stream's newest run has no time of its own there: had it, the medium
    // would stay behind the one that began the run.
    const int64_t step = converted < m_begin ? kMs : std::max(advance - advance / 8, kMs);
    const int64_t next = track.out + step;
    track.newest = std::max(track.newest, converted);
    track.leads = next > converted;
    return track.leads ? next : converted;
}

void CTsConvertor::LogStepBack(Track& track) const {
    if (track.repairs++ % kLogEvery != 0) return;
    Log(track.texts->stepsBack, m_instance, LL{track.out}, LL{track.newest});
    if (&track == &m_video)
        Log("[Info] CRecorder -- modify video ts: %lld->%lld\n", LL{track.newest},
            LL{track.out + kMs});
}

void CTsConvertor::Passed(int64_t converted, int64_t wallMs, Track& track) {
    const int64_t advance = std::max<int64_t>(track.out - m_highest, 0);
    m_lead = std::max<int64_t>(m_lead + advance - Elapsed(m_lastPassed.lastWallMs, wallMs), 0);
    m_highest += advance;

    const int64_t step = converted - track.last;
    if (track.started && step > 0 && step <= kUsualStep) track.pace = step;
    if (track.started && &track == &m_audio && (step < 0 || step > kUsualStep) &&
        m_soundGaps++ % kLogEvery == 0)
        Log("[Info] CRtpParser -- %d\n", int(step / kMs));
    track.started = true;
    track.last = converted;
    track.lastWallMs = wallMs;
    track.epoch = m_epoch;
    if (wallMs >= m_lastPassed.lastWallMs) m_lastPassed = track;
}

}  // namespace AVE
