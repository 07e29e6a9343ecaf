#pragma once

#include <deque>
#include <mutex>

#include "engine/framework/data_buffer_pool.h"

namespace AVE {

// Audio that arrives before the first picture waits here, so that both begin together: at most
// 150 frames, some three seconds. The audio's producer puts them in, the muxer's thread takes
// them out, once a record.
class CHeldAudio {
public:
    static constexpr size_t kMax = 150;

    // False: the frame has to be written now.
    bool Hold(const Ref<CRefDataBuffer>& frame) {
        std::lock_guard lock(m_mutex);
        if (m_taken || m_frames.size() >= kMax) return false;
        m_frames.push_back(frame);
        return true;
    }
    std::deque<Ref<CRefDataBuffer>> Take() {
        std::lock_guard lock(m_mutex);
        m_taken = true;
        return std::move(m_frames);
    }
    // Drops what is held, and holds again.
    std::deque<Ref<CRefDataBuffer>> Restart() {
        std::lock_guard lock(m_mutex);
        m_taken = false;
        return std::move(m_frames);
    }
    // 0 frames: `oldestTs` stays.
    int Count(int64_t* oldestTs) const {
        std::lock_guard lock(m_mutex);
        if (!m_frames.empty()) *oldestTs = m_frames.front()->dts;
        return int(m_frames.size());
    }

private:
    mutable std::mutex m_mutex;
    std::deque<Ref<CRefDataBuffer>> m_frames;
    bool m_taken = false;
};

}  // namespace AVE
