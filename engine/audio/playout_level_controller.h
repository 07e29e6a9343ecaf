#pragma once

namespace AVE {

// What the amount of buffered sound asks of the play-out.
enum class PlayoutDecision : int { TooEmpty = -1, InRange = 0, TooFull = 1, FarTooFull = 2 };

// Compares, once a tick, the sound that is buffered with the delay wanted.
class CPlayoutLevelController {
public:
    void Restart(bool ultraLowLatency);
    void SetTarget(int ms);
    PlayoutDecision Decide(int levelMs);

private:
    PlayoutDecision DecideNearTarget(int level, int levelMs);

    // Levels are in 1/256 ms.
    int m_target = 5120;
    int m_upper = 15360;
    int m_lower = 5120;
    int m_smoothed = 5120;
    PlayoutDecision m_last = PlayoutDecision::InRange;
    bool m_hold = false;  // a burst is being worked off
    bool m_ultraLowLatency = false;
};

}  // namespace AVE
