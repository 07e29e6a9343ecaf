/*
 * Tracks which packet numbers are missing and decides when to ask for them. Update or UpdateOld
 * takes each arrival: the first one begins the tracking, later ones go through Follow, which
 * appends entries for skipped numbers or lets TakeLate fill a gap. DueRequests then walks the
 * gaps, and Ask settles the timing of each. The last entry always stands for m_last, so a number
 * is found by its distance from it, and m_missing must equal the count of entries not received.
 */
#include "engine/modules/net-src/avertp-src/retransmit_observer.h"

#include <algorithm>

#include "engine/framework/log.h"
#include "engine/framework/tick_ms.h"

namespace AVE {
namespace {

constexpr int kGiveUpMs = 3999;
constexpr int kMaxFarBehind = 20;
constexpr int kFarBehindMs = 4000;
constexpr int kMaxLate = 5;

}  // namespace

void CRetransmitObserver::Reset() {
    Clear();
    m_reorder.Reset();
    m_started = false;
    // Must come after Clear, which may set it to m_last.
    m_complete = 0;
    Log("[Info] CRetransmitObserver reset.\n");
}

void CRetransmitObserver::Clear() {
    // The open gaps are dropped, so the mark moves on to the newest number instead of staying
    // before the first gap.
    if (!m_entries.empty()) m_complete = m_last;
    m_entries.clear();
    m_missing = 0;
    m_waiting = true;
    m_farBehind = 0;
    m_late = 0;
    if (m_log.Allows()) Log("[Info] CRetransmitObserver Clear.\n");
}

void CRetransmitObserver::SetFirstNumber(uint16_t number, bool askFromHere) {
    m_firstNumber = askFromHere ? std::optional(number) : std::nullopt;
    // For number 0 this wraps to 65535.
    m_complete = number - 1;
}

CRetransmitObserver::Result CRetransmitObserver::Update(const Arrival& arrival,
                                                        uint16_t frameStart) {
    constexpr int kMaxBefore = 9;
    m_old = false;
    m_started = true;
    if (!m_waiting && Jumped(arrival)) Clear();
    if (!m_waiting) return Follow(arrival);
    const int before = m_firstNumber ? NumberStep(*m_firstNumber, arrival.number) : 0;
    // With a first number of 100 and 103 arriving first, 100 to 102 are entered as missing.
    // Further away, or without a first number, only the start of the frame counts.
    if (before >= 1 && before <= kMaxBefore)
        Begin(arrival, m_firstNumber);
    else
        Begin(arrival, StartOf(arrival, frameStart));
    // Serves one start only; a later restart goes by the frame.
    m_firstNumber.reset();
    return Result::kNothing;
}

CRetransmitObserver::Result CRetransmitObserver::UpdateOld(const Arrival& arrival,
                                                           uint16_t frameStart, bool mayStart) {
    m_old = true;
    // Tracking may already have begun at a packet without "mayStart". The first one that has it
    // discards that and begins anew.
    if (!m_started && mayStart) {
        Clear();
        m_started = true;
    }
    if (!m_waiting && Jumped(arrival)) {
        Clear();
        m_started = mayStart;
    }
    if (!m_waiting) return Follow(arrival);
    // A packet sent again is no measure of where the stream stands now, so the start waits for
    // another.
    if (arrival.resent) return Result::kNothing;
    Begin(arrival, StartOf(arrival, frameStart));
    return Result::kNothing;
}

// Nothing when the packet is the frame's first one.
std::optional<uint16_t> CRetransmitObserver::StartOf(const Arrival& arrival, uint16_t frameStart) {
    return NumberStep(frameStart, arrival.number) > 0 ? std::optional(frameStart) : std::nullopt;
}

// More than a loss: the sender was away or has begun another stream.
bool CRetransmitObserver::Jumped(const Arrival& arrival) const {
    constexpr int kMaxStepMs = 1000;
    constexpr int kMaxStep = 20;
    const int stepMs = ElapsedMs(m_lastMediaMs, arrival.mediaMs);
    const int step = NumberStep(m_last, arrival.number);
    // Both limits must be exceeded: many numbers in a short time are a burst of losses, and a long
    // time with few numbers is a pause.
    if (stepMs <= kMaxStepMs || step <= kMaxStep) return false;
    if (m_log.Allows())
        Log("[Warning] CRetransmitObserver -- sanity check reset [%d|%d|%d]\n", stepMs, step,
            ElapsedMs(m_lastUpdate, arrival.now));
    return true;
}

// The first packet. Those from "expected" on are missing.
void CRetransmitObserver::Begin(const Arrival& arrival, std::optional<uint16_t> expected) {
    if (expected) {
        // One place is kept for the packet that has arrived. When the limit cuts the gap, the
        // numbers nearest to the arrival remain.
        const int missing = std::min(NumberStep(*expected, arrival.number), m_capacity - 1);
        for (int i = 0; i < missing; ++i) Append(false, arrival.now);
        Append(true, arrival.now);
    }
    TakeNewest(arrival);
    m_waiting = false;
}

void CRetransmitObserver::TakeNewest(const Arrival& arrival) {
    m_last = arrival.number;
    m_lastMediaMs = arrival.mediaMs;
    m_lastUpdate = arrival.now;
}

CRetransmitObserver::Result CRetransmitObserver::Follow(const Arrival& arrival) {
    // A packet that is sent again may keep its old time, and is late for another reason.
    if (!arrival.rebuilt && !arrival.resent) m_reorder.Update(arrival.sentMs, arrival.now);
    const int step = NumberStep(m_last, arrival.number);
    if (step <= 0) {
        const Result result = TakeLate(arrival);
        if (result != Result::kAsk) return result;
    } else if (step - 1 > m_capacity) {
        Clear();
        TakeNewest(arrival);
        m_waiting = false;
        return Result::kNothing;
    } else {
        m_late = 0;
        // While nothing is missing the queue stays empty. Once there is a gap, received packets
        // need entries too, or the positions would no longer match the numbers.
        if (step > 1 || !m_entries.empty()) {
            for (int i = 1; i < step; ++i) Append(false, arrival.now);
            Append(true, arrival.now);
        } else if (!m_old) {
            m_complete = arrival.number;
        }
        TakeNewest(arrival);
    }
    m_farBehind = 0;
    m_lastUpdate = arrival.now;
    return Result::kAsk;
}

// A packet that was overtaken, sent again, or doubled.
CRetransmitObserver::Result CRetransmitObserver::TakeLate(const Arrival& arrival) {
    const int behind = -NumberStep(m_last, arrival.number);
    const int newerMs = ElapsedMs(m_lastMediaMs, arrival.mediaMs);
    // An older number with a later media time suggests that the sender counts anew. Five in a row
    // restart the tracking; a packet that moves m_last forward ends the row.
    m_late = newerMs > 0 ? m_late + 1 : 0;
    const bool farBehind = behind >= m_capacity && newerMs < -kFarBehindMs;
    if (farBehind) ++m_farBehind;
    if (m_late >= kMaxLate || m_farBehind > kMaxFarBehind) {
        Clear();
        TakeNewest(arrival);
        m_waiting = false;
        return Result::kRestarted;
    }
    // Returns before Follow clears m_farBehind, so that such packets can add up to a restart.
    if (farBehind) return Result::kNothing;

    if (behind < static_cast<int>(m_entries.size())) {
        // With m_last at 110 and five entries, 107 is 3 behind and has index 1.
        Entry& entry = m_entries[m_entries.size() - 1 - behind];
        // A doubled packet, or one already given up, must not be subtracted again.
        if (!entry.received) --m_missing;
        entry.received = true;
        while (!m_entries.empty() && m_entries.front().received) {
            // This is the number of the front entry, so it has to be computed before the entry is
            // dropped.
            if (!m_old) m_complete = static_cast<uint16_t>(m_last - (m_entries.size() - 1));
            DropFirst();
        }
    }
    return Result::kAsk;
}

void CRetransmitObserver::Append(bool received, uint32_t now) {
    if (static_cast<int>(m_entries.size()) >= m_capacity) DropFirst();
    m_entries.push_back({.received = received, .missingSince = now});
    m_missing += !received;
}

void CRetransmitObserver::DropFirst() {
    m_missing -= !m_entries.front().received;
    m_entries.pop_front();
}

// How soon a packet is asked for again.
struct CRetransmitObserver::Pace {
    explicit Pace(const Link& link) : loss(link.loss), overused(link.overused) {
        // The delay is the base only if it is clearly longer, three deviations apart. A round trip
        // of 60 with deviation 5 and a delay of 200 with 20 compare as 75 < 140: the base is 200,
        // the interval 240 and the extra wait 50.
        const bool rttIsShorter =
            link.rttMs + 3 * link.rttDeviation < link.delayMs - 3 * link.delayDeviation;
        baseMs = rttIsShorter ? link.delayMs : link.rttMs;
        const float deviation = rttIsShorter ? link.delayDeviation : link.rttDeviation;
        intervalMs =
            std::max(50, static_cast<int>(baseMs + std::min(static_cast<int>(2 * deviation), 50)));
        extraWaitMs = std::min(static_cast<int>(baseMs) / 2, 50);
    }

    int loss;
    bool overused;
    float baseMs;
    int intervalMs;
    int extraWaitMs;
    bool someAreHopeless = false;  // asked for so often that the link must lose more than it tells
};

std::vector<CRetransmitObserver::Request> CRetransmitObserver::DueRequests(uint32_t now,
                                                                           const Link& link) {
    std::vector<Request> requests;
    Pace pace(link);
    // A copy, because giving up lowers m_missing during the walk, while this counts the gaps still
    // to be met.
    int left = m_missing;
    // From the newest, which are mostly the only ones.
    for (size_t i = m_entries.size(); left > 0 && i-- > 0;) {
        Entry& entry = m_entries[i];
        if (entry.received) continue;
        --left;
        const int missingMs = ElapsedMs(entry.missingSince, now);
        // The packet may only have been overtaken, so it gets the learned time to come by itself.
        if (missingMs < m_reorder.WaitMs()) continue;
        if (missingMs > kGiveUpMs) {
            // Marking it received keeps later walks from asking again; TakeLate removes it once it
            // reaches the front.
            entry.received = true;
            --m_missing;
            continue;
        }
        const auto number = static_cast<uint16_t>(m_last - (m_entries.size() - 1 - i));
        if (const auto request = Ask(entry, number, now, pace)) requests.push_back(*request);
    }
    std::ranges::reverse(requests);
    return requests;
}

std::optional<CRetransmitObserver::Request> CRetransmitObserver::Ask(Entry& entry, uint16_t number,
                                                                     uint32_t now,
                                                                     Pace& pace) const {
    // There are three cases: the first request, an extra one within the interval, and a regular
    // one after it. An extra request leaves lastRequest alone, so the interval still runs from the
    // last regular one.
    if (entry.count == 0) {
        entry.count = 1;
        entry.weight = pace.loss;
        entry.extra = pace.baseMs > 200 && pace.loss >= 5 && pace.loss <= 37 ? 1 : 0;
    } else if (ElapsedMs(entry.lastRequest, now) < pace.intervalMs) {
        if (entry.extra == 0 || ElapsedMs(entry.lastRequest, now) < entry.extraWaitMs) return {};
        const Request request{number, entry.count, entry.extra};
        // Used up before the check for overuse: on an overused link the extra request is dropped,
        // not put off.
        --entry.extra;
        entry.extraWaitMs = pace.extraWaitMs;
        if (pace.overused) return {};
        entry.weight = entry.weight * pace.loss >> 8;
        return request;
    } else {
        ++entry.count;
        // The weight shrinks by the loss with each repeat. At a loss of 64 it goes 64, 16, 4, and
        // the third request falls below 64 / 5 = 12. The flag then holds for the rest of this
        // walk, that is, for older gaps.
        entry.weight = entry.weight * pace.loss >> 8;
        if (entry.weight < pace.loss / 5) pace.someAreHopeless = true;
        entry.extra = 0;
        if (ElapsedMs(entry.missingSince, now) > 200 && !pace.overused)
            entry.extra = pace.loss > 25 && pace.someAreHopeless && pace.baseMs > 100 ? 2 : 1;
    }
    entry.lastRequest = now;
    entry.extraWaitMs = pace.extraWaitMs;
    return Request{number, entry.count, entry.extra};
}

}  // namespace AVE
