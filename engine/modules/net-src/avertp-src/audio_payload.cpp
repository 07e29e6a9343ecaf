/*
 * Turns audio packets into frames for the output pin. OnPacket compares the header with the last
 * one, then hands over the payload as one frame or as a row of prefixed entries, frames and codec
 * configurations. Whatever may change the format clears m_isFormatCurrent; the next SendFrame then
 * has SendFormat work it out again and send it if it differs or a repeat was asked for. So a
 * format goes out ahead of the frames it describes.
 */
#include "engine/modules/net-src/avertp-src/audio_payload.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "engine/framework/frame_limit.h"
#include "engine/framework/log.h"
#include "engine/framework/media_frame.h"
#include "engine/net/byte_order.h"

namespace AVE {
namespace {

constexpr int32_t kCodecs[] = {kCodecAac,      kCodecSilk,     kCodecOpus,     kCodecEvs32000,
                               kCodecEvs64000, kCodecEvs24400, kCodecEvs16400, kCodecMp3};

struct Layout {
    int sampleRate;
    int channels;
    int samples;  // of each channel in a frame
    int frameMs;
};

// Bits 7-5 sample rate, 4 stereo, 3-0 frame size.
std::optional<Layout> ReadLayout(uint8_t bits) {
    // 0x50 is rate 2, stereo, size 0: 32000 Hz and 20 ms, which makes 640 samples. 0x92 is 48000
    // Hz, stereo, 2048 samples, and 42 ms after rounding down.
    constexpr int kRates[] = {8000, 16000, 32000, 44100, 48000};
    struct Size {
        int value;
        bool inMs;
    };
    constexpr Size kSizes[] = {{20, true}, {40, true}, {2048, false}, {1024, false}, {1152, false}};
    const size_t rate = bits >> 5;
    const size_t size = bits & 15;
    if (rate >= std::size(kRates) || size >= std::size(kSizes)) return {};
    const int perSecond = kRates[rate];
    const auto [value, inMs] = kSizes[size];
    return Layout{.sampleRate = perSecond,
                  .channels = bits & 16 ? 2 : 1,
                  .samples = inMs ? perSecond * value / 1000 : value,
                  .frameMs = inMs ? value : value * 1000 / perSecond};
}

// The configuration that a stream of this layout has when it never tells its own: AAC-LC, or with
// twice the samples in a frame HE-AAC, whose core runs at half the rate.
std::vector<uint8_t> UsualAacConfig(const Layout& layout) {
    constexpr int kRates[] = {96000, 88200, 64000, 48000, 44100, 32000, 24000,
                              22050, 16000, 12000, 11025, 8000,  7350};
    const auto rateIndex = [&](int rate) {
        return static_cast<uint32_t>(std::ranges::find(kRates, rate) - kRates);
    };
    const auto channels = static_cast<uint32_t>(layout.channels);
    if (layout.samples != 2048) {
        // Five bits of object type, four of rate index, four of channels, three zeros: 44100 Hz
        // stereo gives 0x1210.
        const uint32_t bits = 2U << 11 | rateIndex(layout.sampleRate) << 7 | channels << 3;
        return {static_cast<uint8_t>(bits >> 8), static_cast<uint8_t>(bits)};
    }
    // Type 5, the core's rate index, channels, the output's rate index, then the core's type 2.
    // For 48000 Hz stereo the core has 24000 Hz, index 6, and the result is 0x2B118800.
    const uint32_t bits = 5U << 27 | rateIndex(layout.sampleRate / 2) << 23 | channels << 19 |
                          rateIndex(layout.sampleRate) << 15 | 2U << 10;
    std::vector<uint8_t> config(4);
    WriteU32(config.data(), bits);
    return config;
}

}  // namespace

void CAudioPayload::RepeatFormat() {
    // The first flag makes the next frame call SendFormat, the second makes that send a format
    // which hasn't changed.
    m_isFormatCurrent = false;
    m_repeatsFormat = true;
}

void CAudioPayload::Reset() {
    // Without a header the next packet counts as a change, and that is what clears m_config.
    m_header.reset();
    RepeatFormat();
}

void CAudioPayload::OnPacket(std::span<uint8_t> packet, int64_t timeMs) {
    const AudioHeader header = ReadAudioHeader(packet);
    if (!m_header || header.codec != m_header->codec || header.layout != m_header->layout) {
        m_config.clear();
        m_isFormatCurrent = false;
    }
    m_header = header;
    m_silence = ReadPacketHeader(packet).sideInfo;
    m_time = timeMs * kMs;
    m_number = header.firstFrame;

    auto rest = packet.subspan(kMediaHeaderSize);
    if (ReadPayloadType(packet) == PayloadType::kMedia) {
        SendFrame(rest);
        return;
    }
    enum Kind { kFrame, kConfig };
    while (rest.size() > 1) {
        // The two high bits tell the kind, the other 14 the length: 0x4005 is a configuration of 5
        // bytes, 0x0140 a frame of 320. Kinds 2 and 3 are skipped.
        const uint32_t prefix = ReadU16(rest.data());
        const size_t length = prefix & 0x3FFF;
        rest = rest.subspan(2);
        if (length > rest.size()) {
            if (m_refusals.Allows())
                Log("[Warning] ave_rtp_src: illegal audio frame length: %zu, left lenght: %zu\n",
                    length, rest.size());
            return;
        }
        const auto entry = rest.first(length);
        rest = rest.subspan(length);
        if (prefix >> 14 == kConfig) SetConfig(entry);
        if (prefix >> 14 == kFrame && !SendFrame(entry)) return;
    }
}

void CAudioPayload::SetConfig(std::span<const uint8_t> config) {
    if (config.size() > MediaFormat::kMaxConfig) {
        if (m_refusals.Allows())
            Log("[Warning] ave_rtp_src: illegal audio config lenght: %zu\n", config.size());
        return;
    }
    // A configuration that comes again must not cause a new look at the format. This also holds
    // for one equal to the usual configuration that SendFormat filled in.
    if (std::ranges::equal(config, m_config)) return;
    m_config.assign(config.begin(), config.end());
    m_isFormatCurrent = false;
}

bool CAudioPayload::SendFormat() {
    const auto layout = ReadLayout(m_header->layout);
    if (!layout || m_header->codec >= std::size(kCodecs)) return false;
    const int32_t codec = kCodecs[m_header->codec];
    if (codec == kCodecAac && m_config.empty()) m_config = UsualAacConfig(*layout);
    MediaFormat format;
    format.SetAudio(codec, layout->sampleRate, layout->channels, layout->samples, m_config);
    const bool changes = !format.IsSameAudio(m_format);
    // Repeats don't use up the limit, only changes do. After a refusal m_isFormatCurrent stays
    // false, so a later frame tries again.
    if (changes && !m_formats.Allows()) {
        if (m_refusals.Allows())
            Log("[Warning] ave_rtp_src: audio format changes too often, sound is left out\n");
        return false;
    }
    m_format = format;
    m_frameMs = layout->frameMs;
    // The exchange stands first so that the request is cleared even when the format changes
    // anyway.
    if (std::exchange(m_repeatsFormat, false) || changes) m_pin.Send(format);
    m_isFormatCurrent = true;
    return true;
}

// False: the format can't be read, and so none of the packet's frames.
bool CAudioPayload::SendFrame(std::span<uint8_t> bytes) {
    if (!m_isFormatCurrent && !SendFormat()) return false;
    MediaFrame frame;
    frame.dts = frame.pts = m_time;
    frame.flags = kFrameTransportAudio | kFramePacket | kFrameTimed;
    frame.sequence = m_number++;
    frame.voice = !m_silence;
    frame.planes[0] = {.data = bytes.data(), .length = static_cast<int32_t>(bytes.size())};
    if (bytes.size() <= kMaxSoundFrame)
        m_pin.Send(frame);
    else if (m_refusals.Allows())
        Log("[Warning] ave_rtp_src: audio frame too long: %zu\n", bytes.size());
    // Also after a frame that was too long, so that those behind it keep their time. Rounded
    // lengths don't add up for long, since each packet sets the time anew.
    m_time += int64_t{m_frameMs} * kMs;
    return true;
}

}  // namespace AVE
