/*
 * Reads AudioSpecificConfigs bit by bit, writes ADTS headers and supplies ready-made silent
 * frames. ParseAudioSpecificConfig reads the fixed head first, then an SBR or PS wrapper, the ALS
 * part and, on request, the extension behind it, all from one BitReader whose position carries
 * over from step to step. The other functions work on their arguments alone and return views
 * instead of copies where they hand out bytes.
 */
#include "engine/codec/audio/aac_config.h"

#include <algorithm>
#include <array>
#include <initializer_list>

namespace AVE {
namespace {

constexpr int kSbr = 5;
constexpr int kErBsac = 22;
constexpr int kPs = 29;
constexpr int kAls = 36;
constexpr int kExplicitRate = 15;
// The entries not listed are 0, so the indices 13 and 14 give a rate of 0. Index 15 is handled
// before the lookup.
constexpr int kSampleRates[16] = {96000, 88200, 64000, 48000, 44100, 32000, 24000,
                                  22050, 16000, 12000, 11025, 8000,  7350};
constexpr int kChannels[8] = {0, 1, 2, 3, 4, 5, 6, 8};

// Up to 32 bits a read, zeros behind the end.
class BitReader {
public:
    BitReader(const uint8_t* data, int size) : m_data(data), m_bits(std::max(size, 0) * 8) {}

    int Left() const { return m_bits - m_pos; }
    // Stops at the end, so Left never gets negative and the scan for extensions terminates.
    void Skip(int count) { m_pos = std::min(m_pos + count, m_bits); }
    // The highest bit of a byte comes first. Leaves the position alone, which lets callers look
    // ahead before they decide.
    uint32_t Peek(int count) const {
        uint32_t value = 0;
        for (int i = m_pos; i < m_pos + count; ++i)
            value = value << 1 | (i < m_bits ? m_data[i / 8] >> (7 - i % 8) & 1 : 0);
        return value;
    }
    uint32_t Read(int count) {
        const uint32_t value = Peek(count);
        Skip(count);
        return value;
    }

private:
    const uint8_t* m_data;
    int m_bits;
    int m_pos = 0;
};

// 31 is an escape: 6 more bits are added to 32, so ALS, 36, is written as 31 and then 4. With
// fewer than 6 bits left the result is 32.
int ReadObjectType(BitReader& in) {
    const int type = int(in.Read(5));
    if (type != 31) return type;
    return 32 + (in.Left() >= 6 ? int(in.Read(6)) : 0);
}

// Index 4 gives 44100; index 15 takes the rate itself from the next 24 bits. 0 means that the rate
// is reserved or cut off, and the parser does not fail on it.
int ReadSampleRate(BitReader& in, int* index) {
    *index = int(in.Read(4));
    if (*index != kExplicitRate) return kSampleRates[*index];
    return in.Left() >= 24 ? int(in.Read(24)) : 0;
}

// Some encoders write 29 as an ordinary type: what follows then reads as an AAC-LC payload.
bool SignalsPs(const BitReader& in) {
    // False only if the second or third bit ahead is set and the six bits after them are all zero.
    // Nothing is consumed, so the caller reads on from the same place either way.
    return !((in.Peek(3) & 3) && !(in.Peek(9) & 0x3F));
}

bool ReadAls(BitReader& in, Mpeg4AudioConfig* out) {
    in.Skip(5);
    if (in.Peek(24) != 0) in.Skip(24);
    if (in.Read(32) != 0x00414C53) return false;  // "\0ALS"
    // The rate and channels found here replace those from the head. A rate above 0x7FFFFFFF turns
    // negative in the cast and fails together with 0.
    out->sampleRate = int(in.Read(32));
    if (out->sampleRate <= 0) return false;
    in.Skip(32);
    // The field holds the count less one: 1 means stereo.
    out->channels = int(in.Read(16)) + 1;
    return true;
}

void ReadSyncExtension(BitReader& in, Mpeg4AudioConfig* out) {
    // Moves on by single bits, as the mark need not begin at a byte. 16 bits is the least that
    // holds the mark of 11 and a type of 5. The first mark found ends the search.
    for (; in.Left() > 15; in.Skip(1)) {
        if (in.Peek(11) != 0x2B7) continue;
        in.Skip(11);
        out->extObjectType = ReadObjectType(in);
        if (out->extObjectType == kSbr) {
            out->sbr = int(in.Read(1));
            if (out->sbr == 1) {
                out->extSampleRate = ReadSampleRate(in, &out->extSamplingIndex);
                // An extension that does not change the rate counts as not signalled.
                if (out->extSampleRate == out->sampleRate) out->sbr = -1;
            }
        }
        // PS has a mark of its own and one flag, 12 bits together. It is looked for directly
        // behind the SBR part, not searched for.
        if (in.Left() >= 12 && in.Read(11) == 0x548) out->ps = int(in.Read(1));
        return;
    }
}

// A silent frame is a short head and one byte repeated, with the end mark in the last.
template <size_t N>
constexpr std::array<uint8_t, N> SilentFrame(std::initializer_list<uint8_t> head, uint8_t fill,
                                             uint8_t last) {
    // Fills first and then overwrites both ends: kSilence48000Stereo has 11 bytes of head, 116 of
    // 0x5a and the final 0x5e, 128 in all.
    std::array<uint8_t, N> frame{};
    frame.fill(fill);
    std::copy(head.begin(), head.end(), frame.begin());
    frame.back() = last;
    return frame;
}

constexpr auto kSilence48000Stereo = SilentFrame<128>(
    {0x21, 0x11, 0x45, 0x00, 0x14, 0x50, 0x01, 0x46, 0xf6, 0x81, 0x0a}, 0x5a, 0x5e);
constexpr auto kSilence48000Mono =
    SilentFrame<128>({0x01, 0x40, 0x22, 0x80, 0xa3, 0x7b, 0x58, 0x85}, 0x2d, 0x2f);
constexpr auto kSilence44100Stereo = SilentFrame<139>(
    {0x21, 0x11, 0x45, 0x00, 0x14, 0x50, 0x01, 0x46, 0xf7, 0x31, 0x0a}, 0x5a, 0x5e);
constexpr auto kSilence44100Mono =
    SilentFrame<139>({0x01, 0x40, 0x42, 0x80, 0xa3, 0x7b, 0xb0, 0x85}, 0x2d, 0x2f);
constexpr auto kSilence24000Stereo =
    SilentFrame<256>({0x21, 0x11, 0x45, 0x00, 0x14, 0x50, 0x01, 0x46, 0x9d, 0x21, 0x50,
                      0x00, 0x00, 0x00, 0x00, 0xc0, 0x00, 0x0d, 0xfb, 0xc2, 0x14},
                     0xb4, 0xbc);
constexpr auto kSilence24000Mono =
    SilentFrame<256>({0x01, 0x40, 0x22, 0x80, 0xa3, 0x3e, 0x81, 0x40, 0x00, 0x00, 0x00, 0x00, 0x06,
                      0xfe, 0x31, 0x0a},
                     0x5a, 0x5e);
constexpr auto kSilence22050Stereo =
    SilentFrame<278>({0x21, 0x11, 0x45, 0x00, 0x14, 0x50, 0x01, 0x46, 0xdd, 0xf2, 0x41, 0x5d, 0x08,
                      0x00, 0x00, 0x00, 0x00, 0x70, 0x60, 0x00, 0xc0, 0x0d, 0xfe, 0x02, 0x14},
                     0xb4, 0xbc);
constexpr auto kSilence22050Mono =
    SilentFrame<278>({0x01, 0x40, 0x42, 0x80, 0xa3, 0x56, 0xfb, 0x80, 0x9c, 0x08, 0x00, 0x00, 0x00,
                      0x00, 0x07, 0x06, 0xff, 0x61, 0x0a},
                     0x5a, 0x5e);

}  // namespace

int ParseAudioSpecificConfig(Mpeg4AudioConfig* out, const uint8_t* data, int size,
                             bool syncExtension) {
    *out = {};
    BitReader in(data, size);
    out->objectType = ReadObjectType(in);
    out->sampleRate = ReadSampleRate(in, &out->samplingIndex);
    out->channelConfig = int(in.Read(4));
    // Values from 8 to 15 leave `channels` at 0, which means unknown here rather than an error.
    if (out->channelConfig < 8) out->channels = kChannels[out->channelConfig];

    // Types 5 and 29 are wrappers: the extension's rate follows and then the type of the core, so
    // an SBR stream ends up with objectType 2 and extObjectType 5.
    if (out->objectType == kSbr || (out->objectType == kPs && SignalsPs(in))) {
        if (out->objectType == kPs) out->ps = 1;
        out->extObjectType = kSbr;
        out->sbr = 1;
        out->extSampleRate = ReadSampleRate(in, &out->extSamplingIndex);
        out->objectType = ReadObjectType(in);
        if (out->objectType == kErBsac) out->extChannelConfig = int(in.Read(4));
    }
    if (out->objectType == kAls && !ReadAls(in, out)) return -1;
    // Skipped when a wrapper has already announced SBR, so that the scan can't overwrite it.
    if (syncExtension && out->extObjectType != kSbr) ReadSyncExtension(in, out);

    // PS needs SBR and a single channel to make two from. After this, -1 remains only for AAC-LC
    // with one channel or an unknown number, where the decoder may still find PS.
    if (out->sbr == 0 || (out->ps == -1 && out->objectType != 2) || out->channels >= 2) out->ps = 0;
    return 0;
}

std::span<const uint8_t> PlainAacConfig(std::span<const uint8_t> config) {
    constexpr uint8_t kNoExtension[] = {0x56, 0xE5, 0x00};
    // The three bytes are the mark 0x2B7, type 5 and a cleared SBR flag, then padding: 12 10 56 E5
    // 00 becomes 12 10. The result points into the caller's bytes.
    const bool says = config.size() == 5 && std::ranges::equal(config.subspan(2), kNoExtension);
    return says ? config.first(2) : config;
}

// `out` needs room for 7 bytes. The type is stored less one in two bits, so only the types 1 to 4
// fit, and the rate must be one that has an index.
int WriteAdtsHeader(const Mpeg4AudioConfig& config, int payloadSize, uint8_t* out) {
    if (payloadSize < 0 || payloadSize > kAdtsMaxPayload) return 0;
    // The length includes the header and has 13 bits, spread over three bytes as 2, 8 and 3. A
    // payload of 200 gives 207: 0 in out[3], 25 in out[4] and 7 in the top of out[5].
    const int length = payloadSize + kAdtsHeaderSize;
    // All ones in this field stand for a variable bitrate.
    constexpr int kFullness = 0x7FF;
    out[0] = 0xFF;
    out[1] = 0xF1;
    out[2] = uint8_t((config.objectType - 1) << 6 | (config.samplingIndex & 15) << 2 |
                     (config.channelConfig >> 2 & 1));
    out[3] = uint8_t(config.channelConfig << 6 | length >> 11);
    out[4] = uint8_t(length >> 3);
    out[5] = uint8_t(length << 5 | kFullness >> 6);
    out[6] = uint8_t(kFullness << 2);
    return kAdtsHeaderSize;
}

std::span<const uint8_t> GetAacSilentFrame(const uint8_t* config, int size) {
    if (!config || size != 2) return {};
    // Both bytes form one number: 0x1210 is type 2 in 5 bits, rate index 4 in 4 bits and 2
    // channels in 4 bits, so 44100 Hz stereo. The frames are constants, so the views stay valid.
    switch (config[0] << 8 | config[1]) {
        case 0x1190:
            return kSilence48000Stereo;
        case 0x1188:
            return kSilence48000Mono;
        case 0x1210:
            return kSilence44100Stereo;
        case 0x1208:
            return kSilence44100Mono;
        case 0x1310:
            return kSilence24000Stereo;
        case 0x1308:
            return kSilence24000Mono;
        case 0x1390:
            return kSilence22050Stereo;
        case 0x1388:
            return kSilence22050Mono;
        default:
            return {};
    }
}

}  // namespace AVE
