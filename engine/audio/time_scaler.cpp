#include "engine/audio/time_scaler.h"

#include <algorithm>
#include <cmath>

namespace AVE {
namespace {

// With a block of 20 ms the longest jump and the blend fit in it.
constexpr int kShortestJumpUs = 2500;
constexpr int kLongestJumpUs = 15000;
constexpr int kBlendUs = 5000;
// Jumps wait until this much is due, so that short corrections don't overshoot, and for a similar
// place until that much is.
constexpr int kDueUs = 7500;
constexpr int kOverdueUs = 30000;
constexpr float kSimilar = 0.6f;
constexpr float kPreferFar = 0.03f;
constexpr float kSilence = 40 * 16 * 16;  // energy of the samples compared

}  // namespace

void CTimeScaler::SetFormat(int sampleRate, int channels) {
    m_sampleRate = sampleRate;
    m_channels = channels;
    m_sound.clear();
    m_blockBegin = 0;
    m_due = 0;
}

void CTimeScaler::SetScale(int percent) {
    if ((percent < 100) != (m_percent < 100) || (percent > 100) != (m_percent > 100)) m_due = 0;
    m_percent = percent;
}

void CTimeScaler::Process(std::span<const int16_t> block, std::vector<int16_t>& out) {
    m_sound.erase(m_sound.begin(), m_sound.begin() + m_blockBegin);
    m_blockBegin = m_sound.size();
    m_sound.insert(m_sound.end(), block.begin(), block.end());

    const int frames = int(block.size()) / m_channels;
    m_due += frames * (m_percent - 100) / 100.0;
    int jump = 0;
    // The first block has nothing before it to play again.
    if (std::abs(m_due) >= Frames(kDueUs) && m_blockBegin >= block.size()) jump = FindJump();
    m_due += jump;
    Append(jump, out);
}

int CTimeScaler::FindJump() {
    const int begin = int(m_blockBegin) / m_channels;
    const int blend = Frames(kBlendUs);
    m_mono.assign(m_sound.size() / m_channels, 0);
    for (size_t i = 0; i < m_sound.size(); ++i) m_mono[i / m_channels] += m_sound[i];

    const int direction = m_due < 0 ? 1 : -1;
    const int stride = std::max(m_sampleRate / 8000, 1);  // enough to find the pitch
    int best = 0;
    float bestScore = -2;
    const int longest = Frames(kLongestJumpUs);
    for (int lag = Frames(kShortestJumpUs); lag <= longest; ++lag) {
        const float* here = &m_mono[begin];
        const float* there = here + direction * lag;
        float product = 0;
        float energyHere = 1;
        float energyThere = 1;
        for (int i = 0; i < blend; i += stride) {
            product += here[i] * there[i];
            energyHere += here[i] * here[i];
            energyThere += there[i] * there[i];
        }
        const bool silent = energyHere < kSilence && energyThere < kSilence;
        const float likeness = silent ? 1 : product / std::sqrt(energyHere * energyThere);
        // Of places that are as good as each other the farthest: fewer joints.
        const float score = likeness + kPreferFar * float(lag) / float(longest);
        if (score <= bestScore) continue;
        bestScore = score;
        best = direction * lag;
    }
    const bool overdue = std::abs(m_due) >= Frames(kOverdueUs);
    return bestScore >= kSimilar || overdue ? best : 0;
}

void CTimeScaler::Append(int jump, std::vector<int16_t>& out) const {
    const int16_t* from = m_sound.data() + m_blockBegin;
    const int16_t* to = from + jump * m_channels;
    if (jump != 0) {
        const int blend = Frames(kBlendUs);
        for (int i = 0; i < blend * m_channels; ++i) {
            const int weight = i / m_channels;
            out.push_back(int16_t((from[i] * (blend - weight) + to[i] * weight) / blend));
        }
        to += blend * m_channels;
    }
    out.insert(out.end(), to, m_sound.data() + m_sound.size());
}

}  // namespace AVE
