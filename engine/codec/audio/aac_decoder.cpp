/*
 * Decodes AAC packets through libavcodec and keeps a copy of the last good frame to cover losses.
 * SetConfig has to open the decoder before Decode; Decode fills m_lastFrame, and Conceal plays it
 * once, fading, and then silence of the same length.
 */
#include "engine/codec/audio/aac_decoder.h"

#include <algorithm>

namespace AVE {
namespace {

void MixToMono(int16_t* pcm, AudioPcmInfo* info) {
    const int samples = info->bytes / 4;
    // Works in place: the write position never passes the pair being read.
    for (int i = 0; i < samples; ++i) pcm[i] = int16_t((pcm[2 * i] + pcm[2 * i + 1]) >> 1);
    info->bytes /= 2;
    info->channels = 1;
}

}  // namespace

int CAacDecoder::Reset() {
    // The flush itself waits for the next Decode.
    m_discontinuity = true;
    return 0;
}

int CAacDecoder::SetConfig(const uint8_t* config, int size) {
    if (!config || size <= 0) return -1;
    const std::span bytes(config, size_t(size));
    // Repeating the same configuration keeps the decoder and its state.
    if (m_decoder.IsOpen() && std::ranges::equal(bytes, m_config)) return 0;
    if (!m_decoder.Open(LibavAudioDecoder::Codec::Aac, bytes)) return -1;
    m_config.assign(bytes.begin(), bytes.end());
    // The four bits after a 5-bit type and a 4-bit rate index: a second byte of 0x08 gives 1.
    m_channelConfig = size > 1 ? config[1] >> 3 & 15 : 0;
    // Conceal must not replay sound of the former configuration.
    m_lastFrame.clear();
    return 0;
}

int CAacDecoder::Decode(const uint8_t* packet, int size, int16_t* pcm, int* bytes,
                        AudioPcmInfo* info) {
    if (m_discontinuity) m_decoder.Flush();
    m_discontinuity = false;

    AudioPcmInfo format;
    const int result = m_decoder.Decode(packet, size, pcm, *bytes, &format);
    if (result != 0) {
        *bytes = 0;
        return result;
    }
    // Parametric stereo makes two channels of a stream that announced one.
    if (format.channels == 2 && m_channelConfig == 1) MixToMono(pcm, &format);
    m_lastFrame.assign(pcm, pcm + format.bytes / 2);
    m_faded = false;
    return Produced(format, bytes, info);
}

int CAacDecoder::Conceal(int16_t* pcm, int* bytes, AudioPcmInfo* info) {
    const int count = int(m_lastFrame.size());
    if (count == 0 || count * 2 > *bytes) {
        *bytes = 0;
        return -1;
    }
    // The gain falls in a line from 1 towards 0: of 2048 samples, number 1024 has half its level.
    for (int i = 0; i < count; ++i)
        pcm[i] = m_faded ? 0 : int16_t(int64_t{m_lastFrame[i]} * (count - i) / count);
    m_faded = true;
    AudioPcmInfo format = m_format;
    format.bytes = count * 2;
    return Produced(format, bytes, info);
}

}  // namespace AVE
