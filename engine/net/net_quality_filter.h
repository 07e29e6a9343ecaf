#pragma once

#include <cstdint>

#include "engine/net/net_quality.h"

namespace AVE {

// Smooths the round-trip time and the loss of one connection. Follows a real change at once and
// damps what lies within the usual spread. One thread; "now" is a reading of GetTickMs.
class CNetQualityFilter {
public:
    void Init() { *this = {}; }
    void Update(uint32_t now, int delayMs, uint8_t loss);  // loss in 1/256
    NetQuality UpdateAndGrade(uint32_t now, int delayMs, uint8_t loss);

private:
    struct Smoothed {
        float value = 0;
        float average = 0;  // of the last two samples and what came before
        float variance = 0;
        void Start(float sample);
        void Add(float sample, float oldWeight);
    };

    bool m_started = false;
    uint32_t m_reference = 0;
    Smoothed m_delay;
    Smoothed m_loss;
};

}  // namespace AVE
