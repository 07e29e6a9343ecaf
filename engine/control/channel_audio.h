#pragma once

#include <cstdint>
#include <mutex>
#include <vector>

#include "engine/audio/pcm_utils.h"
#include "engine/control/engine.h"

namespace AVE {

// Hands each channel's sound to the application, in the format that it wants.
class CChannelAudio {
public:
    // Any thread. A null function switches it off and keeps the format.
    void Set(CEngine::ChannelAudioFunction function, void* user, int sampleRate, int channels);
    // On the clock's thread, every 20 ms.
    void OnSound(int channel, const int16_t* pcm, int bytes, int sampleRate, int channels);

private:
    struct Target {
        CEngine::ChannelAudioFunction function = nullptr;
        void* user = nullptr;
        int sampleRate = 44100;
        int channels = 1;
    };
    std::mutex m_mutex;
    Target m_target;

    // Of the clock's thread:
    std::vector<ResamplerPair> m_converters;  // by channel
    std::vector<int16_t> m_converted;
};

}  // namespace AVE
