/*
 * Passes each channel's sound to one function of the application, converting it first when the
 * wanted format differs. Set() and OnSound() may run on different threads and share only m_target,
 * which the mutex guards. The converters and their buffer are used by OnSound() alone and need no
 * lock.
 */
#include "engine/control/channel_audio.h"

namespace AVE {

void CChannelAudio::Set(CEngine::ChannelAudioFunction function, void* user, int sampleRate,
                        int channels) {
    std::lock_guard lock(m_mutex);
    m_target.function = function;
    if (!function) return;
    m_target.user = user;
    const bool knownRate = sampleRate == 0 || sampleRate == 16000 || sampleRate == 32000 ||
                           sampleRate == 44100 || sampleRate == 48000;
    // 0 stays 0 and means the input's own rate; an unlisted rate such as 22050 becomes 44100.
    // Likewise, a channel count outside 0 to 2 becomes 1.
    m_target.sampleRate = knownRate ? sampleRate : 44100;
    m_target.channels = channels >= 0 && channels <= 2 ? channels : 1;
}

void CChannelAudio::OnSound(int channel, const int16_t* pcm, int bytes, int sampleRate,
                            int channels) {
    Target target;
    {
        // Copied so that the function runs without the lock and may itself call Set(). Set()
        // therefore doesn't wait for a call under way.
        std::lock_guard lock(m_mutex);
        target = m_target;
    }
    if (!target.function || channel < 0) return;
    const int rate = target.sampleRate ? target.sampleRate : sampleRate;
    const int count = target.channels ? target.channels : channels;
    if (rate != sampleRate || count != channels) {
        if (size_t(channel) >= m_converters.size()) m_converters.resize(size_t(channel) + 1);
        int outBytes = PcmConvertedBytes(bytes, sampleRate, channels, rate, count);
        m_converted.resize(size_t(outBytes) / sizeof(int16_t));
        if (PcmConvert(m_converters[size_t(channel)], pcm, bytes, sampleRate, channels,
                       m_converted.data(), &outBytes, rate, count) != 0)
            return;
        pcm = m_converted.data();
        bytes = outBytes;
    }
    // The data is the caller's buffer or m_converted, which the next conversion overwrites. Stereo
    // has 4 bytes per sample frame.
    const ChannelAudioFrame frame{.bytesPerSampleFrame = count * int(sizeof(int16_t)),
                                  .channels = count,
                                  .sampleRate = rate,
                                  .length = bytes,
                                  .data = pcm};
    target.function(target.user, channel, frame);
}

}  // namespace AVE
