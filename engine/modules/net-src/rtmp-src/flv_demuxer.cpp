/*
 * Turns FLV tag payloads into media frames, sending a format or the parameter sets ahead of them
 * whenever these are pending. Audio and video tags take separate paths but share one extended
 * clock, so their times stay comparable across a wrap. A changed codec, a new play or a gap raises
 * a pending flag, and the next media tag of that medium acts on it before its own frame goes out.
 * SetActive merely leaves flags for the tag handlers, which send the end of stream themselves.
 * Reset belongs before a new play, OnPlayStarted before its tags.
 */
#include "engine/modules/net-src/rtmp-src/flv_demuxer.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "base/system.h"
#include "engine/framework/frame_limit.h"
#include "engine/framework/log.h"
#include "engine/framework/media_frame.h"
#include "engine/framework/tick_ms.h"
#include "engine/modules/net-src/rtmp-src/parameter_sets.h"
#include "engine/net/byte_order.h"
#include "engine/video/nal_units.h"

namespace AVE {
namespace {

// As FLV tags name them.
constexpr int kSoundMp3 = 2;
constexpr int kSoundNellymoser8k = 5;
constexpr int kSoundNellymoser = 6;
constexpr int kSoundAac = 10;
constexpr int kVideoAvc = 7;
constexpr int kVideoHevc = 12;
constexpr int kKeyFrame = 1;
constexpr int kSequenceHeader = 0;
constexpr int kMedia = 1;

constexpr int32_t kCodecNellymoser = 0x1004;
constexpr int kNellymoserDecoder = 2;  // there is none; reported as missing

constexpr uint32_t kAudioFlags =
    kFrameTimed | kFrameFromSource | 0x4 | kFramePacket | kFrameTransportAudio;
constexpr uint32_t kVideoFlags = kFrameTimed | kFrameFromSource | kFrameFormat;

// Times that differ by less belong to one run of the stream, also across a wrap of their field.
constexpr int64_t kSameRunMs = 3600 * 1000;
constexpr int64_t kMaxAudioGapMs = 2000;

}  // namespace

int CFlvDemuxer::SetOutputPin(int index, const ModulePin& pin) {
    if (index != 0 && index != 1) return -1;
    (index == 0 ? m_video : m_audio).pin = pin;
    return 0;
}

// m_lastTimeMs may keep its old value, since with m_anyTime cleared Extend takes the next time as
// it comes. The emptied AAC config holds AAC frames back until the new play has sent its own. The
// decoder and the last sound format stay, so the same codec needn't be opened again.
void CFlvDemuxer::Reset() {
    ++m_plays;
    m_playing = false;
    m_anyTime = false;
    m_audioSequence = 0;
    m_lastAudioMs = 0;
    m_loggedConfigs = 0;
    m_parameterSets.clear();
    m_audioConfig.clear();
    m_audioFormatPending = m_videoConfigPending = true;
}

void CFlvDemuxer::OnPlayStarted() {
    m_playing = true;
    m_audioFormatPending = m_videoConfigPending = true;
}

bool CFlvDemuxer::SetActive(CNetSource::Medium medium, bool active) {
    Output& output = medium == CNetSource::kAudio ? m_audio : m_video;
    if (output.active == active) return false;
    if (m_playing) output.endPending = true;  // first, so that no frame slips in ahead of it
    output.active = active;
    return true;
}

// Handles a pending end of stream. False: the medium is switched off.
bool CFlvDemuxer::Begin(Output& output) {
    // The exchange sends one command however often the medium was switched since the last tag.
    // Switching off and on again between two tags thus still tells the modules behind about the
    // gap.
    if (output.endPending.exchange(false)) {
        output.pin.SendCommand(ModuleCommand::kEndOfStream);
        // The decoder forgets its parameter sets, which servers send once.
        if (&output == &m_video) m_videoConfigPending = true;
    }
    return output.active;
}

// The field wraps at 32 bits in FLV and at 31 in RTMP, so only 31 are compared. A stream that
// starts anew begins anywhere and keeps the time it brings.
int64_t CFlvDemuxer::Extend(uint32_t timeMs) {
    const uint32_t difference = timeMs - static_cast<uint32_t>(m_lastTimeMs);
    // The shift drops the top bit and makes bit 30 the sign; halving restores the size. From
    // 0x7FFFFFF0 to 0x10 the difference is 0x80000020, shifted 0x40, so the step is 32 and time
    // goes on past the 31-bit wrap. From 100 to 60 the step is -40.
    const int64_t step = static_cast<int32_t>(difference << 1) / 2;
    const bool sameRun = m_anyTime && std::abs(step) < kSameRunMs;
    m_lastTimeMs = sameRun ? m_lastTimeMs + step : int64_t{timeMs};
    m_anyTime = true;
    return m_lastTimeMs;
}

void CFlvDemuxer::OnAudioTag(uint8_t* data, int length, uint32_t timeMs) {
    // Called ahead of all checks, so the receiver also gets empty tags and codecs that are refused
    // below. For video this is also before the lengths are overwritten.
    if (m_callbacks.rawData) m_callbacks.rawData({data, static_cast<size_t>(length)}, timeMs);
    if (length < 1) {
        Log("[WARNING] rtmp-src: audio data len error [%d]\n", length);
        return;
    }
    // The first byte holds the format in its upper four bits and mono or stereo in the lowest:
    // 0xAF gives format 10 and type 1.
    const int soundFormat = data[0] >> 4, soundType = data[0] & 1;
    if (soundFormat != std::exchange(m_soundFormat, soundFormat)) OnAudioChanged();
    // The exchange stands before the MP3 test, so the type is remembered for the other codecs too.
    // For those it doesn't count as a change of format.
    if (soundType != std::exchange(m_soundType, soundType) && soundFormat == kSoundMp3)
        OnAudioChanged();

    const uint32_t now = GetTickMs();
    m_status.CountBytes(NetSourceReport::kMediaBytes, length, now);
    m_status.CountBytes(NetSourceReport::kAudioBytes, length, now);
    m_status.CountFrame(NetSourceReport::kAudioFrames);

    const std::span<uint8_t> tag(data, length);
    if (soundFormat == kSoundAac) {
        if (length < 2) return;
        // An AAC tag has a second byte that tells a config from sound. The config begins behind
        // both and takes no part in the clock.
        if (data[1] == kSequenceHeader) StoreAudioConfig(tag.subspan(2));
        if (data[1] == kMedia) OutputAudio(soundFormat, tag, Extend(timeMs));
    } else if (soundFormat == kSoundMp3 || soundFormat == kSoundNellymoser ||
               soundFormat == kSoundNellymoser8k) {
        OutputAudio(soundFormat, tag, Extend(timeMs));
    } else if (std::exchange(m_audioFormatPending, false)) {  // once, not for each frame
        Log("[Warning] CRtmpSrc -- unknown audio type.\n");
    }
}

void CFlvDemuxer::StoreAudioConfig(std::span<const uint8_t> config) {
    if (++m_loggedConfigs <= 5) Log("[Info] CRtmpSrc -- AudioSpecificConfig.\n");
    if (config.size() > MediaFormat::kMaxConfig) {
        Log("[WARNING] CRtmpSrc -- AudioSpecificConfig too long: %d\n",
            static_cast<int>(config.size()));
        return;
    }
    // A server may repeat its config. Without this comparison each repetition would use up one of
    // the allowed changes and send the format again.
    if (config.empty() || std::ranges::equal(config, m_audioConfig)) return;
    m_audioConfig.assign(config.begin(), config.end());
    OnAudioChanged();
}

// False: too many. The sound is left out until there is room for another change.
bool CFlvDemuxer::AcceptAudioChange() {
    // Room is taken just for a real change: a format that is pending because a play started passes
    // freely. After a refusal m_audioChanged stays set, so the next frame asks again.
    if (m_audioChanged && !m_audioChanges.Take(vumo_steady_ms())) {
        if (m_audioRefusals.Allows())
            Log("[WARNING] rtmp-src: audio format changes too often, sound is left out\n");
        return false;
    }
    m_audioChanged = false;
    return true;
}

void CFlvDemuxer::OutputAudio(int soundFormat, std::span<uint8_t> tag, int64_t timeMs) {
    const bool aac = soundFormat == kSoundAac;
    // Comes before the other checks, so that a pending end of stream goes out even if this frame
    // is then dropped.
    if (!Begin(m_audio)) return;
    // Nobody can tell yet what these frames hold, and a wrong guess would spoil a whole file.
    if (aac && m_audioConfig.empty()) return;
    const std::span<uint8_t> data = tag.subspan(aac ? 2 : 1);
    if (data.size() > kMaxSoundFrame) {
        if (m_audioRefusals.Allows())
            Log("[WARNING] rtmp-src: audio frame too long [%zu]\n", data.size());
        return;
    }
    if (m_audioFormatPending) {
        MediaFormat format;
        // The pending flag falls only after the format was sent, so a frame that can't be decoded
        // is dropped and the next one tries again. Such a retry takes no further room from the
        // limit, because AcceptAudioChange has already cleared m_audioChanged.
        if (!AcceptAudioChange()) return;
        if (!MakeAudioFormat(soundFormat, tag[0] >> 2 & 3, data, format)) return;
        m_audio.pin.Send(format);
        m_audioFormatPending = false;
    }
    // A step back or a jump of more than 2000 ms makes the modules behind start afresh. After
    // 5000, both 4999 and 7001 do so, 7000 does not. AAC is exempt and carries the play's number
    // in sourceTag instead.
    if (!aac && (timeMs < m_lastAudioMs || timeMs > m_lastAudioMs + kMaxAudioGapMs))
        m_audio.pin.SendCommand(ModuleCommand::kEndOfStream);

    MediaFrame frame;
    frame.dts = frame.pts = timeMs * kMs;
    frame.flags = kAudioFlags;
    frame.sequence = m_audioSequence++;
    // A plain number in the shape of a pointer, to be compared and not followed.
    if (aac) frame.sourceTag = reinterpret_cast<const void*>(m_plays);
    // The frame points into the tag's own buffer; no bytes are copied here.
    frame.planes[0] = {.data = data.data(), .length = static_cast<int32_t>(data.size())};
    m_audio.pin.Send(frame);
    m_lastAudioMs = timeMs;
}

// Makes the decoder for a codec current. False: there is none, which is reported once a codec.
bool CFlvDemuxer::SelectDecoder(int32_t codec, int decoder) {
    // For the same codec the earlier result holds, also a failure: a null decoder is neither
    // created nor reported again until another codec has come between.
    if (codec == std::exchange(m_audioCodec, codec)) return m_decoder != nullptr;
    m_decoder = CAudioDecoder::Create(decoder, codec == kCodecAac ? 0 : 44100, 0);
    if (m_decoder) return true;
    if (m_callbacks.decoderMissing) m_callbacks.decoderMissing(decoder, m_channel);
    Log("[Error] CRtmpSrc -- create audio decoder failed, decoder ID: %d", decoder);
    return false;
}

// Decodes one frame to learn what the stream holds.
bool CFlvDemuxer::MakeAudioFormat(int soundFormat, int rateIndex, std::span<const uint8_t> data,
                                  MediaFormat& format) {
    const bool aac = soundFormat == kSoundAac;
    if (soundFormat == kSoundNellymoser8k) {
        Log("[Error] CRtmpSrc -- unknown sound format: %d\n", soundFormat);
        return false;
    }
    // The frames of AAC and MP3 tell their own rate.
    if (soundFormat == kSoundNellymoser && rateIndex != 3) {
        Log("[Error] CRtmpSrc -- unknown sample rate, index: %d\n", rateIndex);
        return false;
    }
    int32_t codec = kCodecNellymoser;
    int decoder = kNellymoserDecoder;
    if (aac) codec = kCodecAac, decoder = CAudioDecoder::kAac;
    if (soundFormat == kSoundMp3) codec = kCodecMp3, decoder = CAudioDecoder::kMp3;
    if (!SelectDecoder(codec, decoder)) return false;

    // Set each time, as the decoder may be left from an earlier config of the same codec.
    if (aac) m_decoder->SetConfig(m_audioConfig.data(), static_cast<int>(m_audioConfig.size()));
    std::vector<int16_t> pcm(CAudioDecoder::kMaxFrameBytes / 2);
    int bytes = CAudioDecoder::kMaxFrameBytes;
    AudioPcmInfo info;
    if (m_decoder->Decode(data.data(), static_cast<int>(data.size()), pcm.data(), &bytes, &info)) {
        if (aac) Log("[Error] CRtmpSrc -- format error.\n");
        return false;
    }
    if (aac && (info.sampleRate < 8000 || info.sampleRate > 48000)) {
        Log("[WARNING] CRtmpSrc -- unexpected sample rate: %d\n", info.sampleRate);
        return false;
    }
    // Samples are 16 bits wide, so 4096 bytes in two channels make 1024 per channel. Without
    // channels the result is 0, which avoids the division and is refused below.
    const int samples = info.channels > 0 ? bytes / (2 * info.channels) : 0;
    if (info.sampleRate <= 0 || samples <= 0) {
        Log("[Error] CRtmpSrc -- generate AudioStreamType error \n");
        return false;
    }
    const auto config = aac ? std::span<const uint8_t>(m_audioConfig) : std::span<const uint8_t>();
    return format.SetAudio(codec, info.sampleRate, info.channels, samples, config) == 0;
}

void CFlvDemuxer::OnVideoTag(uint8_t* data, int length, uint32_t timeMs) {
    if (m_callbacks.rawData) m_callbacks.rawData({data, static_cast<size_t>(length)}, timeMs);
    // An empty tag gets codec 0 without data[0] being read, and is then reported by the length
    // check rather than as an unknown codec.
    const int codec = length < 1 ? 0 : data[0] & 0x0F;
    if (length >= 1 && codec != kVideoAvc && codec != kVideoHevc) {
        Log("[WARNING] rtmp-src: Unknown Video Codec [%d]\n", codec);
        return;
    }
    if (length <= 4) {
        Log("[WARNING] rtmp-src: video data len error [%d]\n", length);
        return;
    }
    m_videoCodec = codec == kVideoAvc ? kCodecH264 : kCodecH265;
    // Five bytes precede the body: frame type and codec, packet type, and three of composition
    // time. The length check above guarantees them; with exactly 5 the body is empty.
    const std::span<uint8_t> body(data + 5, length - 5);
    if (data[1] == kSequenceHeader) {
        // The sets aren't sent here but wait for the next media tag, whose time they take. If
        // parsing fails, the pending flag stays as it was.
        if (codec == kVideoAvc ? ParseAvcConfig(body, m_parameterSets)
                               : ParseHevcConfig(body, m_parameterSets))
            m_videoConfigPending = true;
    }
    if (data[1] != kMedia) return;

    // Extended before the test for a switched-off medium, so that the shared clock keeps following
    // the stream while no pictures go out.
    const int64_t dtsMs = Extend(timeMs);
    if (!Begin(m_video)) return;
    if (m_videoConfigPending) {
        OutputVideo(m_parameterSets, dtsMs, dtsMs, kFrameKey | kFrameConfig);
        m_videoConfigPending = false;
    }
    // Sign-extends the 24-bit offset by moving it to the top and back: 0xFFFFD8 becomes -40, so a
    // picture with dts 1000 gets pts 960.
    const int32_t composition = static_cast<int32_t>(ReadU24(data + 2) << 8) >> 8;
    bool sideInfo = false;
    ConvertNalus(body, dtsMs, dtsMs + composition, data[0] >> 4 == kKeyFrame, sideInfo);

    const uint32_t now = GetTickMs();
    m_status.CountBytes(NetSourceReport::kMediaBytes, length, now);
    m_status.CountBytes(
        sideInfo ? NetSourceReport::kFlaggedVideoBytes : NetSourceReport::kVideoBytes, length, now);
    if (!sideInfo) m_status.CountFrame(NetSourceReport::kVideoFrames);
}

// Writes a start code over the length ahead of each unit.
int CFlvDemuxer::ConvertNalus(std::span<uint8_t> data, int64_t dtsMs, int64_t ptsMs, bool key,
                              bool& sideInfo) {
    int units = 0, firstType = 0;
    // Length and start code both take 4 bytes, so the units are converted in place. A length of 5
    // becomes 00 00 00 01 and the loop moves on by 9. A remainder shorter than 4 bytes ends the
    // loop and stays in the frame.
    for (std::span<uint8_t> rest = data; rest.size() >= 4; ++units) {
        const size_t length = ReadU32(rest.data());
        // Subtracting on the right can't underflow, as at least 4 bytes are left, while adding 4
        // to a length near the 32-bit limit could overflow where size_t is that narrow. On a
        // mismatch the whole tag is withheld, though earlier units may already be rewritten.
        if (length > rest.size() - 4) {
            Log("[WARNING] rtmp-src: nalu length error len[%d] nNaluLen[%u]\n",
                static_cast<int>(rest.size()), static_cast<unsigned>(length));
            return -1;
        }
        // Takes the first H.264 type that isn't 0: a unit beginning with 0x65 gives 5. For H.265
        // it stays 0, so none of the conditions below flags such a frame.
        if (m_videoCodec == kCodecH264 && firstType == 0 && length > 0) firstType = rest[4] & 0x1F;
        WriteU32(rest.data(), 1);
        rest = rest.subspan(4 + length);
    }
    constexpr int kIdr = 5, kSei = 6, kLastStandard = 23;
    // Flagged are types above 23, a lone SEI, and tags of at most 15 bytes that begin with an IDR
    // or SPS. An SPS of 8 bytes with its length makes 12 and is flagged. The caller counts these
    // bytes apart and doesn't count the frame.
    sideInfo = firstType > kLastStandard || (units == 1 && firstType == kSei) ||
               (data.size() <= 15 && (firstType == kIdr || firstType == kH264NaluSps));
    uint32_t flags = key ? kFrameKey : 0u;
    if (sideInfo) flags |= kFrameSideInfo;
    return OutputVideo(data, dtsMs, ptsMs, flags);
}

// Shared by pictures and parameter sets. The format is given with 0 for both dimensions, since
// they aren't read from the stream here. Times come in ms and are scaled by kMs.
int CFlvDemuxer::OutputVideo(std::span<uint8_t> data, int64_t dtsMs, int64_t ptsMs,
                             uint32_t flags) {
    MediaFrame frame;
    frame.dts = dtsMs * kMs;
    frame.pts = ptsMs * kMs;
    frame.flags = kVideoFlags | flags;
    frame.format.SetVideo(m_videoCodec, 0, 0);
    frame.planes[0] = {.data = data.data(), .length = static_cast<int32_t>(data.size())};
    return m_video.pin.Send(frame);
}

}  // namespace AVE
