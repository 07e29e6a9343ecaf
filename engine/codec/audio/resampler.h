#pragma once

#include <cstdint>
#include <vector>

namespace AVE {

// Changes the sample rate of one channel of 16-bit PCM, block by block. The samples of a block
// always make inSamples * outRate / inRate (truncated) new ones: block boundaries stay where they
// are, and a remainder spreads over the block instead of adding up from block to block.
class CResampler {
public:
    static constexpr int kMaxRate = 192000;

    // Starts anew when the rates change. -1 for a rate outside 1 to kMaxRate.
    int Setup(int inRate, int outRate);
    int OutputSamples(int inSamples) const {
        return m_inRate ? int(int64_t{inSamples} * m_outRate / m_inRate) : 0;
    }
    // `out` has room for OutputSamples(inSamples). -1 before Setup.
    int Process(int16_t* out, const int16_t* in, int inSamples);

private:
    void DesignFilter();

    int m_inRate = 0;
    int m_outRate = 0;
    int m_taps = 0;
    std::vector<float> m_filter;  // one row of taps for each position between two samples
    std::vector<float> m_input;   // the last m_taps samples, then the block
};

}  // namespace AVE
