#pragma once

#include <cstdint>
#include <deque>
#include <optional>
#include <vector>

#include "engine/framework/log_limit.h"
#include "engine/modules/net-src/avertp-src/packet.h"
#include "engine/modules/net-src/avertp-src/reorder_estimator.h"

namespace AVE {

// Follows the numbers of one medium's packets and says which missing ones the server shall send
// again, and when. Used by the thread that receives; times are readings of GetTickMs.
class CRetransmitObserver {
public:
    struct Arrival {
        uint16_t number = 0;
        uint32_t mediaMs = 0;  // time of the picture or sound
        uint32_t sentMs = 0;   // the sender's clock
        uint32_t now = 0;
        bool resent = false;
        bool rebuilt = false;  // by error correction
    };
    enum class Result {
        kNothing,
        kAsk,        // call DueRequests
        kRestarted,  // the sender counts anew: whatever else is kept by number is worth nothing
    };
    struct Request {
        uint16_t number;
        uint8_t count;   // how often it was asked for, with this time
        uint16_t extra;  // how often it will be, without waiting for a whole round trip
    };
    // What is known of the way to the server.
    struct Link {
        float rttMs = -1;  // smoothed, and its deviation
        float rttDeviation = 0;
        float delayMs = -1;  // the same, from the arrival of media packets
        float delayDeviation = 0;
        uint8_t loss = 0;  // in 1/256
        bool overused = false;
    };

    // At most "capacity" numbers are followed; a larger gap is not asked for.
    explicit CRetransmitObserver(int capacity) : m_capacity(capacity) {}

    void Reset();
    // Keeps what was learned of late packets.
    void Clear();
    // The stream's first number. With "askFromHere", packets before the first one that arrives are
    // asked for too, when they are few.
    void SetFirstNumber(uint16_t number, bool askFromHere);

    // "frameStart" is the number of the frame's first packet. When the stream begins in the middle
    // of a frame, the rest of it is asked for: nothing could be decoded up to the next key frame.
    Result Update(const Arrival& arrival, uint16_t frameStart);
    // Protocol 2.1. "mayStart" says that the frame can be the first one that is followed.
    Result UpdateOld(const Arrival& arrival, uint16_t frameStart, bool mayStart);

    // Oldest number first. What is missing for 4 s is given up.
    std::vector<Request> DueRequests(uint32_t now, const Link& link);

    // Some are missing and not given up.
    bool LacksPackets() const { return m_missing > 0; }
    // Protocol 2.1: a packet that may start the tracking has come.
    bool Started() const { return m_started; }
    // All packets up to this number have arrived.
    uint16_t Complete() const { return m_complete; }

private:
    struct Entry {
        bool received = false;  // or given up
        uint8_t count = 0;
        uint16_t extra = 0;
        int extraWaitMs = 0;
        int weight = 0;
        uint32_t missingSince = 0;
        uint32_t lastRequest = 0;
    };
    struct Pace;

    static std::optional<uint16_t> StartOf(const Arrival& arrival, uint16_t frameStart);
    bool Jumped(const Arrival& arrival) const;
    void Begin(const Arrival& arrival, std::optional<uint16_t> expected);
    Result Follow(const Arrival& arrival);
    Result TakeLate(const Arrival& arrival);
    void TakeNewest(const Arrival& arrival);
    void Append(bool received, uint32_t now);
    void DropFirst();
    std::optional<Request> Ask(Entry& entry, uint16_t number, uint32_t now, Pace& pace) const;

    const int m_capacity;
    std::deque<Entry> m_entries;  // for consecutive numbers, the last one for m_last
    int m_missing = 0;            // among them
    bool m_waiting = true;        // for the first packet
    bool m_started = false;
    bool m_old = false;  // protocol 2.1
    uint16_t m_last = 0;
    uint32_t m_lastMediaMs = 0;
    uint32_t m_lastUpdate = 0;
    uint16_t m_complete = 0;
    std::optional<uint16_t> m_firstNumber;
    int m_farBehind = 0;
    int m_late = 0;  // in a row, by number but not by time
    CReorderEstimator m_reorder;
    mutable CLogLimit m_log;
};

}  // namespace AVE
