#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <vector>

#include "engine/audio/pcm_block.h"
#include "engine/audio/time_scaler.h"
#include "engine/framework/member_delegate.h"

namespace AVE {

// Queues decoded sound and gives it out in blocks of 20 ms, faster or slower when the buffer has
// to shrink or grow. Holds at most 5 s; more than that drops all of it.
//
// SetMode and TakeBlock run on the clock thread, everything else on any.
class CTimeScaleBuffer {
public:
    // How fast the sound plays. The video's clock knows the numbers.
    enum class Mode : int { Normal = 0, Fastest = 1, Faster = 2, Slower = 3 };

    // Asked for more when less than a block is left, on the clock thread with no lock held: it
    // pushes what it can. False: there is nothing more.
    MemberDelegate<bool()> underrun;

    // Empties the buffer; with `purge` its memory goes as well.
    void Reset(bool purge, bool ultraLowLatency);
    void PushDecoded(const PcmBlock& block);
    // Begins anew with this much silence, which becomes the delay of what follows.
    void FillSilence(int ms);
    int GetBufferedMs() const;
    Mode GetMode() const { return m_mode; }
    // Changes speed less than usual.
    void SetGentle(bool gentle) { m_gentle = gentle; }
    void SetHighMinimum(bool high) { m_highMinimum = high; }

    void SetMode(Mode mode) { m_mode = mode; }
    // One block of 20 ms, filled up with silence when the sound ends in it. Its time is that of its
    // END in the stream. Valid until the next call. False: there is no sound.
    bool TakeBlock(PcmBlock* block);

private:
    // Moves 20 ms from the queue to the scaler's output. False: there is less, even after asking.
    bool ScaleNext();
    void Clear();  // under the lock
    size_t Queued() const { return m_queue.size() - m_queueBegin; }
    int ScalePercent(Mode mode) const;

    mutable std::mutex m_mutex;  // guards the queue
    std::vector<int16_t> m_queue;
    size_t m_queueBegin = 0;
    int m_queueRate = 16000;
    int m_queueChannels = 1;
    int64_t m_queueEnd = 0;  // time behind the last queued sample, units of 100 ns

    std::atomic<bool> m_restart{true};
    std::atomic<bool> m_gentle{false};
    std::atomic<bool> m_highMinimum{false};
    std::atomic<bool> m_ultraLowLatency{false};
    std::atomic<Mode> m_mode{Mode::Normal};
    std::atomic<int> m_scaledMs{0};

    // Of the clock thread:
    CTimeScaler m_scaler;
    int m_rate = 0;
    int m_channels = 0;
    std::vector<int16_t> m_input;
    std::vector<int16_t> m_scaled;
    size_t m_given = 0;       // at its begin, handed out by the last call
    int64_t m_scaledEnd = 0;  // time behind its last sample
};

}  // namespace AVE
