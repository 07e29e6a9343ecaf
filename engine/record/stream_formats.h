#pragma once

#include <mutex>

#include "engine/framework/media_format.h"

namespace AVE {

// The formats that a stream announced last. Written by its producers, read on any thread.
class CStreamFormats {
public:
    void SetVideo(const MediaFormat& format) {
        std::lock_guard lock(m_mutex);
        m_video = format;
    }
    void SetAudio(const MediaFormat& format) {
        std::lock_guard lock(m_mutex);
        m_audio = format;
    }
    MediaFormat Video() const {
        std::lock_guard lock(m_mutex);
        return m_video;
    }
    MediaFormat Audio() const {
        std::lock_guard lock(m_mutex);
        return m_audio;
    }

private:
    mutable std::mutex m_mutex;
    MediaFormat m_video;
    MediaFormat m_audio;
};

}  // namespace AVE
