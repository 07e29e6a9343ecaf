/*
 * Encodes mono PCM in frames of 20 ms through SilkKitEncoder. Open makes the kit and sets the
 * format, and EncodeFrame passes the current bitrate along with each frame.
 */
#include "engine/codec/audio/silk_encoder.h"

#include <algorithm>

#include "engine/framework/log.h"

namespace AVE {
namespace {

int ClampBitrate(int bitrate) {
    const int clamped = std::clamp(bitrate, 8000, 16000);
    if (clamped != bitrate)
        LogWithLevel(1, "[Warning] enc -- CSilkEncoder support bitrate[8k---16k]\n");
    return clamped;
}

}  // namespace

void CSilkEncoder::SetBitrate(int bitrate) {
    bitrate = ClampBitrate(bitrate);
    Log("[Info] enc -- CSilkEncoder set bitrate:%d---%d\n", m_bitrate, bitrate);
    // Nothing more to do: the next EncodeFrame hands the new value to the kit.
    m_bitrate = bitrate;
}

bool CSilkEncoder::Open(int sampleRate, int /*channels*/, int bitrate) {
    m_bitrate = ClampBitrate(bitrate);
    // A rate other than 16000 becomes 8000, also 48000, and the channel count asked for is
    // ignored. Frames are then 320 or 160 samples.
    m_sampleRate = sampleRate == 16000 ? 16000 : 8000;
    m_channels = 1;
    m_frameSamples = m_sampleRate / 50;
    // Replaces an earlier kit, so the new stream starts without its state.
    m_kit.emplace(m_sampleRate);
    return m_kit->IsOpen();
}

bool CSilkEncoder::EncodeFrame(const int16_t* pcm, std::span<const uint8_t>* encoded) {
    const int bytes =
        m_kit->Encode(pcm, m_frameSamples, m_bitrate, m_encoded.data(), int(m_encoded.size()));
    if (bytes <= 0) {
        LogError(m_isPause ? "[Error] CSILKEncoder -- vad error: 0x%x.\n"
                           : "[Error] SilkEncoder -- encode error: 0x%x.\n",
                 unsigned(bytes));
        return false;
    }
    *encoded = {m_encoded.data(), size_t(bytes)};
    return true;
}

}  // namespace AVE
