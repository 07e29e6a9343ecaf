/*
 * Cuts incoming PCM into codec frames and matches each packet that comes out with the time,
 * arrival and voice flag of the frame it belongs to. Encode appends to m_input, EncodeBuffered
 * takes whole frames from it, and EncodeOne runs the codec and sends the result. A codec may hold
 * frames back, so their data waits in m_inCodec, first in, first out. Init must succeed before
 * Encode does anything, and Finish drains both buffers at the end.
 */
#include "engine/codec/audio/audio_encoder.h"

#include <algorithm>

#include "engine/codec/audio/aac_encoder.h"
#include "engine/codec/audio/evs_encoder.h"
#include "engine/codec/audio/he_aac_encoder.h"
#include "engine/codec/audio/mp3_encoder.h"
#include "engine/codec/audio/opus_encoder.h"
#include "engine/codec/audio/silk_encoder.h"
#include "engine/framework/log.h"

namespace AVE {

std::unique_ptr<CAudioEncoder> CAudioEncoder::Create(int id) {
    Log("[INFO] AudioEncoder --- Create audio encoder:%d.\n", id);
    switch (id) {
        // Without TIVORA_HE_AAC this label falls through to kAac, and CAACEncoder receives
        // identifier 0.
        case kHeAac:
#ifdef TIVORA_HE_AAC
            return std::make_unique<CHeAacEncoder>();
#endif
        case kAac:
            return std::make_unique<CAACEncoder>(id);
        case kSilk:
            return std::make_unique<CSilkEncoder>();
        case kEvs:
            return std::make_unique<CEvsEncoder>();
        case kOpus:
            return std::make_unique<COpusEncoder>();
        case kMp3:
            return std::make_unique<CMp3Encoder>();
    }
    LogError("[ERROR] AudioEncoder --- Create audio encoder failed:%d.\n", id);
    return nullptr;
}

int CAudioEncoder::GetBitrateRange(int id, int* minimum, int* maximum) {
    // Indexed by Id, so the rows must stay in the order of that enum. An identifier outside it
    // gets the range of Opus.
    static constexpr struct {
        int minimum, maximum;
    } kRanges[] = {{10000, 64000}, {10000, 192000}, {8000, 16000},
                   {16400, 64000}, {8000, 192000},  {32000, 192000}};
    const auto range = id >= kHeAac && id <= kMp3 ? kRanges[id] : kRanges[kOpus];
    *minimum = range.minimum;
    *maximum = range.maximum;
    return range.maximum;
}

bool CAudioEncoder::Init(int sampleRate, int channels, int bitrate) {
    m_input.clear();
    m_inCodec.clear();
    // With no hangover left, a stream that begins with silence encodes none of it in discontinuous
    // mode.
    m_hangoverLeft = 0;
    if (!Open(sampleRate, channels, bitrate)) return false;
    SendOutputFormat();
    return true;
}

void CAudioEncoder::HandleCommand(int code) {
    if (code == 0 && IsOpen()) SendOutputFormat();
}

void CAudioEncoder::SendOutputFormat() {
    MediaFormat format;
    format.SetAudio(m_codec, m_sampleRate, m_channels, m_frameSamples, Config());
    output.Send(format);
}

// Frames inside the codec are marked and not removed: their packets still come out, and each must
// take its own entry from the queue or later packets would get the wrong times.
int CAudioEncoder::ResetInput() {
    const int bytes = int(m_input.size() * sizeof(int16_t));
    m_input.clear();
    m_inputVoice = 0;
    // Nor must what the codec still holds come out with its old time when the next input arrives.
    for (FrameInCodec& frame : m_inCodec) frame.discard = true;
    return bytes;
}

void CAudioEncoder::Encode(const MediaFrame& input, bool discontinuous) {
    if (!IsOpen()) return;
    const auto* pcm = reinterpret_cast<const int16_t*>(input.planes[0].data);
    // Samples per channel left from earlier calls. They precede this input, so the first frame
    // starts that much before input.dts: 160 samples at 32000 Hz are 160 * 10000000 / 32000 =
    // 50000 units, or 5 ms.
    const int64_t stored = int64_t(m_input.size()) / m_channels;
    m_input.insert(m_input.end(), pcm, pcm + input.planes[0].length / sizeof(int16_t));
    m_lastInput = input;
    m_inputEnd = input.dts + Duration(int64_t(m_input.size()) / m_channels - stored);
    EncodeBuffered(input, input.dts - Duration(stored), discontinuous);
}

void CAudioEncoder::EncodeBuffered(const MediaFrame& input, int64_t dts, bool discontinuous) {
    const size_t frameSize = size_t(m_frameSamples) * m_channels;
    size_t done = 0;
    for (; m_input.size() - done >= frameSize; done += frameSize, dts += Duration(m_frameSamples)) {
        // A frame may join old samples with new ones; voice in either makes the whole frame count
        // as voiced.
        const FrameInCodec frame{dts, input.arrivalMs, input.voice || m_inputVoice, false};
        if (frame.voice || !discontinuous) {
            EncodeOne(input, &m_input[done], frame);
            m_hangoverLeft = m_hangover;
            continue;
        }
        // The hangover feeds zeros to the codec, which can push out voiced frames it still holds.
        // The packets of these zeros are marked as discarded, since the frame without payload
        // below already stands for that time.
        if (m_hangoverLeft > 0) {
            --m_hangoverLeft;
            m_silence.assign(frameSize, 0);
            m_isPause = true;
            EncodeOne(input, m_silence.data(), {dts, input.arrivalMs, 0, true});
            m_isPause = false;
        }
        MediaFrame silent;
        static_cast<MediaFrameHeader&>(silent) = input;
        silent.dts = silent.pts = dts;
        silent.voice = 0;
        output.Send(silent);
    }
    // Erased once after the loop, so that the remaining samples move only one time however many
    // frames were taken.
    m_input.erase(m_input.begin(), m_input.begin() + done);
    m_inputVoice = m_input.empty() ? 0 : input.voice;
}

void CAudioEncoder::Finish() {
    if (!IsOpen() || (m_input.empty() && m_inCodec.empty())) return;
    MediaFrame end;
    static_cast<MediaFrameHeader&>(end) = m_lastInput;
    // Only the header of the last input was kept, so the flags must not announce a format or side
    // table that `end` doesn't have.
    end.flags &= ~(kFrameFormat | kFrameSideTable);
    const size_t frameSize = size_t(m_frameSamples) * m_channels;
    int64_t dts = m_inputEnd - Duration(int64_t(m_input.size()) / m_channels);
    // Silence pushes out what is inside, until frames would begin behind the input.
    m_input.resize(frameSize);
    // Tests the time of the next packet to come out: that of the oldest held frame, or of the
    // frame about to go in. With 160 of 640 samples left at 32000 Hz and no delay, the first test
    // sees 50000 units before the end and encodes; the next sees 150000 behind it and stops.
    while ((m_inCodec.empty() ? dts : m_inCodec.front().dts) - Duration(m_leadSamples) <
               m_inputEnd &&
           EncodeOne(end, m_input.data(), {dts, end.arrivalMs, end.voice, false})) {
        m_input.assign(frameSize, 0);
        dts += Duration(m_frameSamples);
    }
    m_input.clear();
    m_inCodec.clear();
}

bool CAudioEncoder::EncodeOne(const MediaFrame& input, const int16_t* pcm,
                              const FrameInCodec& frame) {
    std::span<const uint8_t> encoded;
    if (!EncodeFrame(pcm, &encoded)) return false;
    // Queued only after the codec took the frame, so a failed one leaves no entry without a
    // packet.
    m_inCodec.push_back(frame);
    if (encoded.empty()) return true;
    const FrameInCodec first = m_inCodec.front();
    m_inCodec.pop_front();

    // What lies wholly before the first input is the codec's own run-up.
    const int64_t dts = first.dts - Duration(m_leadSamples);
    // For input that starts at 0, with a lead of 2048 samples and frames of 1024, the first two
    // packets end at or before 0 and are dropped; the third starts at 0 and is sent. A packet that
    // straddles 0 is sent with time 0.
    if (first.discard || dts + Duration(m_frameSamples) <= 0) return true;
    MediaFrame out;
    static_cast<MediaFrameHeader&>(out) = input;
    out.format = input.format;
    out.sideTable = input.sideTable;
    out.dts = out.pts = std::max<int64_t>(dts, 0);
    out.arrivalMs = first.arrivalMs;
    out.voice = first.voice;
    out.planes[0].data = const_cast<uint8_t*>(encoded.data());
    out.planes[0].length = int32_t(encoded.size());
    output.Send(out);
    return true;
}

}  // namespace AVE
