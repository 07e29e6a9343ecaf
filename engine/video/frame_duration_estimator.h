#pragma once

#include <cstdint>

namespace AVE {

// Follows how long each frame of a stream lasts, and logs it, and where its times don't go on.
// Times are in units of 100 ns. One thread at a time.
class CFrameDurationEstimator {
public:
    // The next frame begins anew.
    void Restart() { m_isFirst = true; }
    void Update(int64_t time);
    // 0 until two frames followed each other.
    int64_t Duration() const { return int64_t(m_duration); }

private:
    bool GoesOn(int64_t time);

    bool m_isFirst = true;
    int64_t m_lastTime = 0;
    double m_duration = 0;
    int m_updates = 0;
    bool m_hasWarned = false;  // since the duration was logged
};

}  // namespace AVE
