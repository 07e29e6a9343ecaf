#include "engine/record/ts_convertor.h"

#include <algorithm>
#include <utility>

#include "engine/framework/log.h"

namespace AVE {
namespace {
constexpr int64_t kMs = 10000;
constexpr int64_t kMaxStepBack = 1000 * kMs;
constexpr int64_t kMaxStepAhead = 10000 * kMs;
constexpr int64_t kMinStepMs = 20;
constexpr int64_t kMaxLead = 60000 * kMs;
constexpr int64_t kUsualStep = 100 * kMs;  // from one frame to the next

// How far a time is from what the clock lets expect behind the medium's last one.
int64_t Deviation(int64_t converted, int64_t wallMs, const CTsConvertor::Medium& medium) {
    const int64_t latest = medium.last + (wallMs - medium.lastWallMs) * kMs;
    return std::max({medium.last - converted, converted - latest, int64_t{0}});
}

// A hundredth more has passed, for clocks that differ a little for months.
int64_t Elapsed(int64_t fromMs, int64_t toMs) {
    return (toMs - fromMs) * (kMs + kMs / 100);
}

}  // namespace

void CTsConvertor::Init() {
    *this = {};
}

void CTsConvertor::Reset() {
    m_rebase = true;
    m_begin = m_highest;
    Log("[Info] CRtpParser::CTsConvertor -- m_nTsBegin: %d\n", int(m_begin / kMs));
}

int64_t CTsConvertor::Convert(int64_t timeStamp, int64_t wallMs, Medium& medium) {
    if (m_first || m_rebase) {
        BeginLine(timeStamp, wallMs);
    } else if (!IsFromBeforeJump(timeStamp, wallMs, medium)) {
        FollowJump(timeStamp, wallMs, medium);
    } else {
        return std::max(timeStamp + medium.offset, m_begin);
    }
    medium.offset = m_offset;
    return std::max(timeStamp + m_offset, m_begin);
}

void CTsConvertor::BeginLine(int64_t timeStamp, int64_t wallMs) {
    int64_t gapMs = 0;
    if (m_first) {
        m_firstWallMs = wallMs;
        m_highest = m_firstHighest = m_begin;
    } else {
        // Servers send the last seconds at once when a play begins, so that media runs ahead of
        // the clock: no gap then.
        gapMs = (wallMs - m_firstWallMs) - (m_highest / kMs - m_firstHighest / kMs);
        m_lead = std::max<int64_t>(-gapMs * kMs, 0);
        gapMs = std::max<int64_t>(gapMs, 0);
        m_highest += gapMs * kMs;
        Log("[Info] CRtpParser::CTsConvertor -- %d\n", int(gapMs));
    }
    m_lastPassed.lastWallMs = wallMs;
    m_first = m_rebase = false;
    ++m_epoch;
    m_offset = m_offsetBeforeJump = m_begin + gapMs * kMs - timeStamp;
}

bool CTsConvertor::IsFromBeforeJump(int64_t timeStamp, int64_t wallMs, const Medium& medium) const {
    return medium.started && medium.epoch == m_epoch && medium.offset != m_offset &&
           InLine(timeStamp + medium.offset, wallMs, medium, kMaxStepBack) &&
           Deviation(timeStamp + medium.offset, wallMs, medium) <=
               Deviation(timeStamp + m_offset, wallMs, medium);
}

void CTsConvertor::FollowJump(int64_t timeStamp, int64_t wallMs, const Medium& medium) {
    // A medium that joins is held against the other one, whose frames may be well ahead.
    const bool joins = !medium.started || medium.epoch != m_epoch;
    const Medium& last = joins ? m_lastPassed : medium;
    const int64_t maxStepBack = joins ? kMaxStepAhead : kMaxStepBack;
    if (!last.started || last.epoch != m_epoch ||
        InLine(timeStamp + m_offset, wallMs, last, maxStepBack))
        return;
    // The other medium may already have brought the jump, or a single stray frame is over.
    if (InLine(timeStamp + m_offsetBeforeJump, wallMs, last, maxStepBack)) {
        std::swap(m_offset, m_offsetBeforeJump);
        return;
    }
    Log("[Warning] CRtpParser::CTsConvertor -- stream time jumped to %lld ms\n",
        static_cast<long long>(timeStamp / kMs));
    const int64_t stepMs = std::max(wallMs - last.lastWallMs, RunsAhead(wallMs) ? 0 : kMinStepMs);
    m_offsetBeforeJump = m_offset;
    m_offset = last.last + stepMs * kMs - timeStamp;
}

bool CTsConvertor::InLine(int64_t converted, int64_t wallMs, const Medium& last,
                          int64_t maxStepBack) const {
    const int64_t step = converted - last.last;
    const int64_t maxStepAhead = RunsAhead(wallMs) ? kUsualStep : kMaxStepAhead;
    return step >= -maxStepBack && step <= maxStepAhead + (wallMs - last.lastWallMs) * kMs;
}

bool CTsConvertor::RunsAhead(int64_t wallMs) const {
    return m_lead - Elapsed(m_lastPassed.lastWallMs, wallMs) > kMaxLead;
}

void CTsConvertor::Passed(int64_t converted, int64_t wallMs, Medium& medium) {
    const int64_t advance = std::max<int64_t>(converted - m_highest, 0);
    m_lead = std::max<int64_t>(m_lead - Elapsed(m_lastPassed.lastWallMs, wallMs), 0) + advance;
    m_highest += advance;
    medium.started = true;
    medium.last = converted;
    medium.lastWallMs = wallMs;
    medium.epoch = m_epoch;
    m_lastPassed = medium;
}

}  // namespace AVE
