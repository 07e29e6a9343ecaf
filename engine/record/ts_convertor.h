#pragma once

#include <cstdint>

namespace AVE {

// Maps the time stamps of a stream that restarts and jumps onto one record time line that does
// neither. Audio and video share a convertor, so that both move together. Time stamps are in units
// of 100 ns, the wall clock in ms.
class CTsConvertor {
public:
    // What one medium has put on the line so far.
    struct Medium {
        bool started = false;
        int64_t last = 0;
        int64_t lastWallMs = 0;
        uint32_t epoch = 0;
        int64_t offset = 0;  // that put its newest frame on the line
    };

    // The next time stamp begins the line at 0.
    void Init();
    // The stream begins anew: the next time stamp continues behind the highest one, as much later
    // as the wall clock ran on without media.
    void Reset();

    // A time stamp that leaves the medium's line, by more than a second back or by more than ten
    // ahead of the clock, is a jump of the stream: the line goes on without it. So is every gap
    // once the line leads the clock by a minute, or a few bytes could make hours of record. The
    // other medium follows when its own time jumps: what it still sends from before stays where it
    // belongs.
    int64_t Convert(int64_t timeStamp, int64_t wallMs, Medium& medium);
    // For every frame that is passed on, with its converted time stamp.
    void Passed(int64_t converted, int64_t wallMs, Medium& medium);

private:
    void BeginLine(int64_t timeStamp, int64_t wallMs);
    bool IsFromBeforeJump(int64_t timeStamp, int64_t wallMs, const Medium& medium) const;
    void FollowJump(int64_t timeStamp, int64_t wallMs, const Medium& medium);
    bool InLine(int64_t converted, int64_t wallMs, const Medium& last, int64_t maxStepBack) const;
    bool RunsAhead(int64_t wallMs) const;

    bool m_first = true;
    bool m_rebase = false;
    uint32_t m_epoch = 0;
    int64_t m_begin = 0;
    int64_t m_offset = 0;
    int64_t m_offsetBeforeJump = 0;
    int64_t m_highest = 0;
    int64_t m_firstHighest = 0;
    int64_t m_firstWallMs = 0;
    int64_t m_lead = 0;   // of the line over the time that has really passed
    Medium m_lastPassed;  // of either medium
};

}  // namespace AVE
