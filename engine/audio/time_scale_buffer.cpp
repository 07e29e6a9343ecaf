/*
 * Takes decoded sound from any thread into a locked queue and lets the clock thread draw it out
 * through the scaler. TakeBlock calls ScaleNext until m_scaled holds 20 ms, and ScaleNext asks
 * `underrun` for more when the queue runs short. The lock does not cover m_scaled, so Clear sets
 * m_restart and the clock thread drops its own leftovers at the next TakeBlock.
 */
#include "engine/audio/time_scale_buffer.h"

#include <algorithm>

#include "engine/framework/log.h"
#include "engine/framework/media_frame.h"

namespace AVE {
namespace {

constexpr int kCapacityMs = 5000;

// Rounds down to whole samples per channel before multiplying, so channels never get out of step:
// 20 ms of 44100 Hz stereo are 882 * 2 = 1764.
size_t SamplesOf(int ms, int sampleRate, int channels) {
    return size_t(int64_t{ms} * sampleRate / 1000) * channels;
}

int64_t DurationOf(size_t samples, int sampleRate, int channels) {
    return int64_t(samples) / channels * 10000000 / sampleRate;
}

}  // namespace

void CTimeScaleBuffer::Reset(bool purge, bool ultraLowLatency) {
    m_ultraLowLatency = ultraLowLatency;
    std::lock_guard lock(m_mutex);
    Clear();
    if (purge) m_queue.shrink_to_fit();
}

void CTimeScaleBuffer::Clear() {
    m_queue.clear();
    m_queueBegin = 0;
    m_restart = true;
}

void CTimeScaleBuffer::PushDecoded(const PcmBlock& block) {
    // At 50 Hz a block of 20 ms is one sample per channel. Below that it would be none, and
    // TakeBlock would loop without end.
    if (block.samples.empty() || block.sampleRate < 50 || block.channels < 1) return;
    std::lock_guard lock(m_mutex);
    if (block.sampleRate != m_queueRate || block.channels != m_queueChannels) Clear();
    m_queueRate = block.sampleRate;
    m_queueChannels = block.channels;
    if (Queued() + block.samples.size() > SamplesOf(kCapacityMs, m_queueRate, m_queueChannels)) {
        Log("jitter -- decoded buffer full, resync\n");
        m_queue.clear();
        m_queueBegin = 0;
        return;
    }
    // Moves the rest to the front only once more than half has been consumed, so that not every
    // push pays for a move.
    if (m_queueBegin > m_queue.size() / 2) {
        m_queue.erase(m_queue.begin(), m_queue.begin() + m_queueBegin);
        m_queueBegin = 0;
    }
    m_queue.insert(m_queue.end(), block.samples.begin(), block.samples.end());
    m_queueEnd = block.pts + DurationOf(block.samples.size(), m_queueRate, m_queueChannels);
}

void CTimeScaleBuffer::FillSilence(int ms) {
    std::lock_guard lock(m_mutex);
    Clear();
    // m_queueEnd is set by the next push, and times are counted back from it, so the silence gets
    // the times just before that sound.
    if (m_ultraLowLatency) return;
    m_queue.assign(SamplesOf(std::min(ms, kCapacityMs), m_queueRate, m_queueChannels), 0);
}

int CTimeScaleBuffer::GetBufferedMs() const {
    std::lock_guard lock(m_mutex);
    return int(DurationOf(Queued(), m_queueRate, m_queueChannels) / kMs) + m_scaledMs;
}

// Ultra low latency overrides gentle when shortening, but not when stretching. The high minimum
// matters only together with gentle: 103 instead of 110.
int CTimeScaleBuffer::ScalePercent(Mode mode) const {
    switch (mode) {
        case Mode::Fastest:
            return m_gentle && !m_ultraLowLatency ? 99 : 80;
        case Mode::Faster:
            return m_ultraLowLatency ? 80 : m_gentle ? 99 : 95;
        case Mode::Slower:
            return !m_gentle ? 120 : m_highMinimum ? 103 : 110;
        default:
            return 100;
    }
}

bool CTimeScaleBuffer::TakeBlock(PcmBlock* block) {
    // The caller's view of the last block ends here; until now its samples had to stay in place.
    m_scaled.erase(m_scaled.begin(), m_scaled.begin() + m_given);
    m_given = 0;
    if (m_restart.exchange(false)) m_scaled.clear();
    // The test for empty is needed at the start: m_rate is still 0, so the wanted size is 0 too
    // and nothing would be fetched.
    while (m_scaled.empty() || m_scaled.size() < SamplesOf(20, m_rate, m_channels))
        if (!ScaleNext()) break;
    if (m_scaled.empty()) {
        m_scaledMs = 0;
        return false;
    }
    m_given = SamplesOf(20, m_rate, m_channels);
    if (m_scaled.size() < m_given) m_scaled.resize(m_given);
    // Counts back from the end of m_scaled: with 30 ms there, 10 ms are left and the block's time
    // is m_scaledEnd less 10 ms.
    const int64_t left = DurationOf(m_scaled.size() - m_given, m_rate, m_channels);
    m_scaledMs = int(left / kMs);
    *block = {.samples = {m_scaled.data(), m_given},
              .sampleRate = m_rate,
              .channels = m_channels,
              .pts = m_scaledEnd - left};
    return true;
}

bool CTimeScaleBuffer::ScaleNext() {
    std::unique_lock lock(m_mutex);
    size_t wanted;
    // The size is computed anew each time because `underrun` may push another format. The lock is
    // released for the call, since PushDecoded takes the same mutex.
    while (Queued() < (wanted = SamplesOf(20, m_queueRate, m_queueChannels))) {
        lock.unlock();
        if (!underrun || !underrun()) return false;
        lock.lock();
    }
    const auto begin = m_queue.begin() + m_queueBegin;
    m_input.assign(begin, begin + wanted);
    m_queueBegin += wanted;
    // The block is already taken off the queue, so what remains lies behind it and this is the
    // block's end.
    m_scaledEnd = m_queueEnd - DurationOf(Queued(), m_queueRate, m_queueChannels);
    const bool isLast = Queued() < wanted;
    const bool newFormat = m_queueRate != m_rate || m_queueChannels != m_channels;
    m_rate = m_queueRate;
    m_channels = m_queueChannels;
    lock.unlock();

    if (newFormat) {
        m_scaled.clear();
        m_scaler.SetFormat(m_rate, m_channels);
    }
    // The last block is not shortened: that would use up the sound before more can come.
    const int percent = ScalePercent(m_mode);
    m_scaler.SetScale(isLast ? std::max(percent, 100) : percent);
    m_scaler.Process(m_input, m_scaled);
    return true;
}

}  // namespace AVE
