/*
 * Encodes speech with EVS at one of four bitrates, each with its own format code. Any requested
 * bitrate is first moved to the nearest mode, and Open creates a new adapter state for it. The
 * base class then hands over frames of 640 samples.
 */
#include "engine/codec/audio/evs_encoder.h"

#include <cstdlib>

#include "engine/framework/log.h"

namespace AVE {
namespace {

constexpr int kSampleRate = 32000;
constexpr struct {
    int bitrate, codec;
} kModes[] = {{32000, kCodecEvs32000},
              {64000, kCodecEvs64000},
              {24400, kCodecEvs24400},
              {16400, kCodecEvs16400}};

// The comparison is strict, so on a tie the earlier row wins: 48000 is 16000 away from both 32000
// and 64000 and gives 32000.
auto NearestMode(int bitrate) {
    auto nearest = kModes[0];
    for (const auto& mode : kModes)
        if (std::abs(mode.bitrate - bitrate) < std::abs(nearest.bitrate - bitrate)) nearest = mode;
    return nearest;
}

}  // namespace

CEvsEncoder::CEvsEncoder()
    : CAudioEncoder(kEvs, kCodecEvs32000, kSampleRate, 1, 32000),
      m_encoder(nullptr, evs_adapter_encoder_free) {}

void CEvsEncoder::SetBitrate(int bitrate) {
    const int nearest = NearestMode(bitrate).bitrate;
    // Reopening would throw away the codec's state, so a request that lands on the current mode
    // changes nothing.
    if (nearest == m_bitrate) return;
    Log("[Info] enc -- CEvsEncoder set bitrate:%d---%d\n", m_bitrate, nearest);
    // The format code changes with the bitrate, so receivers need the format again.
    if (Open(kSampleRate, 1, nearest)) SendOutputFormat();
}

bool CEvsEncoder::Open(int /*sampleRate*/, int /*channels*/, int bitrate) {
    const auto mode = NearestMode(bitrate);
    m_bitrate = mode.bitrate;
    m_codec = mode.codec;
    // 640 samples at every bitrate, so input already gathered stays valid when SetBitrate reopens
    // the codec.
    m_frameSamples = kSampleRate / 50;
    m_encoder.reset(evs_adapter_encoder_create(kSampleRate, m_bitrate));
    return m_encoder != nullptr;
}

bool CEvsEncoder::EncodeFrame(const int16_t* pcm, std::span<const uint8_t>* encoded) {
    // Goes in as the room available and comes back as the packet's size.
    int bytes = int(m_encoded.size());
    const int result =
        evs_adapter_encode_frame(m_encoder.get(), pcm, m_frameSamples, m_encoded.data(), &bytes);
    if (result != 0) {
        LogError(m_isPause ? "[Error] CEVSEncoder -- vad error: 0x%x.\n"
                           : "[Error] CEVSEncoder -- encode error: 0x%x.\n",
                 unsigned(result));
        return false;
    }
    *encoded = {m_encoded.data(), size_t(bytes)};
    return true;
}

}  // namespace AVE
