#pragma once

#include <cstdint>

#include "engine/record/record_clock.h"

namespace AVE {

// Time stamps of streams run backwards, restart at 0 or jump by hours. These give each medium of
// a record a time line that rises no faster than the clock on the wall, with a minute of slack.
// Stream times are in units of 100 ns, `nowMs` is monotonic. One object a record and medium,
// on the thread that delivers it.
class CTimestampRepair {
protected:
    CTimestampRepair(int instance, const char* medium) : m_instance(instance), m_medium(medium) {}

    int64_t AfterPrevious(int64_t ts, bool mayRepeat, int64_t usualStep, int64_t nowMs);
    int64_t Keep(int64_t in, int64_t out, int64_t nowMs);

    const int m_instance;
    bool m_hasPrevious = false;
    int64_t m_pace = 0;   // from one frame to the next; 0 when not known
    int64_t m_shift = 0;  // of a stream that jumped

private:
    const char* const m_medium;
    int64_t m_lastIn = 0;
    int64_t m_lastOut = 0;
    int64_t m_lastMs = 0;
    uint32_t m_repairs = 0;
    bool m_leads = false;  // after a small step back the repaired time is ahead of the stream's
    int64_t m_newest = 0;  // time of the stream since then
};

class CVideoTimeRepair : CTimestampRepair {
public:
    explicit CVideoTimeRepair(int instance) : CTimestampRepair(instance, "vid") {}
    // `audioFrameMs` is the duration of one audio frame; 0 when not known.
    int64_t Repair(int64_t ts, bool sideInfoOnly, double audioFrameMs, const RecordClock& clock,
                   int64_t nowMs);

private:
    int64_t AgainstBegin(int64_t ts, double audioFrameMs, const RecordClock& clock,
                         int64_t nowMs) const;
};

class CAudioTimeRepair : CTimestampRepair {
public:
    explicit CAudioTimeRepair(int instance) : CTimestampRepair(instance, "audio") {}
    // `frameMs` is the duration of one frame; 0 when not known.
    int64_t Repair(int64_t ts, double frameMs, const RecordClock& clock, int64_t nowMs);

private:
    int64_t AgainstBegin(int64_t ts, const RecordClock& clock, int64_t nowMs) const;
};

}  // namespace AVE
