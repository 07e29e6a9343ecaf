#pragma once

#include <cstdint>
#include <span>

namespace AVE {

// An MPEG-4 AudioSpecificConfig (ISO/IEC 14496-3).
struct Mpeg4AudioConfig {
    int objectType = 0;  // 2 AAC-LC, 5 SBR, 29 PS, 36 ALS
    int samplingIndex = 0;
    int sampleRate = 0;
    int channelConfig = 0;
    int sbr = -1;  // -1 not signalled, 0 off, 1 on
    int extObjectType = 0;
    int extSamplingIndex = 0;
    int extSampleRate = 0;
    int extChannelConfig = 0;
    int channels = 0;
    int ps = -1;  // as sbr
};

// Reads past the end as zero bits. With `syncExtension` it also looks for SBR and PS signalled
// behind the configuration. 0, or -1 for an ALS configuration that fails its checks.
int ParseAudioSpecificConfig(Mpeg4AudioConfig* out, const uint8_t* data, int size,
                             bool syncExtension);

// Many encoders append to the two bytes everybody knows three more, which say that no extension
// follows. Without those; any other configuration as it is.
std::span<const uint8_t> PlainAacConfig(std::span<const uint8_t> config);

inline constexpr int kAdtsHeaderSize = 7;
inline constexpr int kAdtsMaxPayload = 0x1FFF - kAdtsHeaderSize;

// The header (no CRC) that makes one raw AAC frame an ADTS frame. Returns kAdtsHeaderSize, or 0
// with nothing written when the payload is above kAdtsMaxPayload.
int WriteAdtsHeader(const Mpeg4AudioConfig& config, int payloadSize, uint8_t* out);

// A constant raw AAC-LC frame of 1024 silent samples for a 2-byte configuration of 48000, 44100,
// 24000 or 22050 Hz, mono or stereo. Empty for any other.
std::span<const uint8_t> GetAacSilentFrame(const uint8_t* config, int size);

}  // namespace AVE
