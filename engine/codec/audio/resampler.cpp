/*
 * Resamples PCM with a table of windowed sinc filters. Setup must come first: it builds the table
 * for a pair of rates and fills the history with silence. Process puts each block behind the last
 * samples of the one before, so the filter runs across block boundaries without a seam. The output
 * lags the input by about half the filter length.
 */
#include "engine/codec/audio/resampler.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace AVE {
namespace {

constexpr int kPhases = 128;   // positions between two samples; weights in between are interpolated
constexpr int kHalfTaps = 16;  // zero crossings of the sinc on each side

double Sinc(double x) {
    // The limit at 0, where the formula below would divide 0 by 0.
    if (std::abs(x) < 1e-9) return 1;
    return std::sin(std::numbers::pi * x) / (std::numbers::pi * x);
}

// Blackman's window over -1..1.
double Window(double x) {
    if (std::abs(x) >= 1) return 0;
    return 0.42 + 0.5 * std::cos(std::numbers::pi * x) + 0.08 * std::cos(2 * std::numbers::pi * x);
}

}  // namespace

int CResampler::Setup(int inRate, int outRate) {
    if (inRate <= 0 || inRate > kMaxRate || outRate <= 0 || outRate > kMaxRate) return -1;
    // The same rates keep the history, so calling this before each block does no harm to the
    // sound.
    if (inRate == m_inRate && outRate == m_outRate) return 0;
    m_inRate = inRate;
    m_outRate = outRate;
    DesignFilter();
    return 0;
}

// A windowed sinc that cuts just below half of the lower rate.
void CResampler::DesignFilter() {
    // Below 1 only when the rate goes down; then the cutoff falls and the filter grows by the same
    // factor. 48000 to 24000 gives 0.5, hence half = 32 and 64 taps.
    const double scale = std::min(1.0, double(m_outRate) / m_inRate);
    const double cutoff = 0.94 * scale;
    const int half = int(std::ceil(kHalfTaps / scale));
    m_taps = 2 * half;
    // One row more than there are phases, as Process also reads the row after the one it picked,
    // up to row 127 + 1.
    m_filter.resize(size_t(kPhases + 1) * m_taps);
    for (int phase = 0; phase <= kPhases; ++phase) {
        float* row = &m_filter[size_t(phase) * m_taps];
        double sum = 0;
        for (int tap = 0; tap < m_taps; ++tap) {
            // Distance from the wanted position, which lies between taps half - 1 and half: at
            // phase 0 it is 0 for tap half - 1.
            const double x = tap - half + 1 - double(phase) / kPhases;
            row[tap] = float(Sinc(cutoff * x) * Window(x / half));
            sum += row[tap];
        }
        // Each row sums to 1, so a constant level passes unchanged at every phase.
        for (int tap = 0; tap < m_taps; ++tap) row[tap] = float(row[tap] / sum);
    }
    m_input.assign(m_taps, 0);
}

int CResampler::Process(int16_t* out, const int16_t* in, int inSamples) {
    if (!m_inRate || inSamples < 0) return -1;
    if (m_inRate == m_outRate) {
        std::copy(in, in + inSamples, out);
        return 0;
    }
    m_input.insert(m_input.end(), in, in + inSamples);
    const int outSamples = OutputSamples(inSamples);
    // Spreads the outputs over the block: 441 samples from 44100 to 48000 make 480, a step of
    // 0.91875. Output 1 then has index 0 and phase 117.6, so rows 117 and 118 are mixed with 0.6
    // of the way to the second.
    const double step = outSamples ? double(inSamples) / outSamples : 0;
    for (int i = 0; i < outSamples; ++i) {
        const double position = i * step;
        const int index = int(position);
        const double phase = (position - index) * kPhases;
        const int row = int(phase);
        const float toNext = float(phase - row);
        const float* here = &m_filter[size_t(row) * m_taps];
        const float* next = here + m_taps;
        // position stays below inSamples, so the m_taps samples read from here end within history
        // plus block.
        const float* samples = &m_input[index];
        float low = 0;
        float high = 0;
        for (int tap = 0; tap < m_taps; ++tap) {
            low += here[tap] * samples[tap];
            high += next[tap] * samples[tap];
        }
        // Filter overshoot can pass the 16-bit range, and the cast would wrap it around into a
        // loud click.
        out[i] = int16_t(std::lrint(std::clamp(low + (high - low) * toNext, -32768.f, 32767.f)));
    }
    // Keeps exactly m_taps samples as history, also when the block was shorter than that.
    m_input.erase(m_input.begin(), m_input.end() - m_taps);
    return 0;
}

}  // namespace AVE
