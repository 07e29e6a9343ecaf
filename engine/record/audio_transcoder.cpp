#include "engine/record/audio_transcoder.h"

#include <algorithm>
#include <numeric>

#include "engine/framework/log.h"

namespace AVE {
namespace {

constexpr int kBitrate = 80000;
constexpr int kMaxWaiting = 1024;

}  // namespace

void CAudioTranscoder::SetTarget(int codec) {
    if (codec != m_target) m_encoder.reset();
    m_target = codec;
}

void CAudioTranscoder::Finish() {
    if (m_encoder) m_encoder->Finish();
    Close();
}

void CAudioTranscoder::Close() {
    m_decoder.reset();
    m_encoder.reset();
    m_waiting.clear();
}

int CAudioTranscoder::Transcode(const MediaFrame& frame) {
    if (!PrepareDecoder(frame.format)) return -1;
    m_decoded.resize(CAudioDecoder::kMaxFrameBytes / sizeof(int16_t));
    int bytes = CAudioDecoder::kMaxFrameBytes;
    AudioPcmInfo decoded;
    const auto payload = frame.Payload();
    const int result = frame.flags & kFrameLost
                           ? m_decoder->Conceal(m_decoded.data(), &bytes, &decoded)
                           : m_decoder->Decode(payload.data(), int(payload.size()),
                                               m_decoded.data(), &bytes, &decoded);
    if (result != 0) {
        if (ShouldLogFailure())
            LogWithLevel(1,
                         "[Warning]  CRtpParser -- transcode decode frame error: 0x%x, sr:%d %d.\n",
                         unsigned(result), frame.format.sampleRate, decoded.sampleRate);
        return 0;
    }
    if (!PrepareEncoder(decoded.channels)) return -1;

    MediaFrame input;
    static_cast<MediaFrameHeader&>(input) = frame;
    input.flags &= ~kFrameLost;  // there is sound in it now
    input.sideTable = frame.sideTable;
    if (SetPcm(decoded, &input)) m_encoder->Encode(input, false);
    return 0;
}

bool CAudioTranscoder::PrepareDecoder(const MediaFormat& format) {
    const bool same = m_decoder && m_decoderFormat.codec == format.codec &&
                      m_decoderFormat.sampleRate == format.sampleRate &&
                      m_decoderFormat.channels == format.channels;
    if (!same) {
        const int id = CAudioDecoder::IdFor(format.codec);
        if (id < 0) {
            if (ShouldLogFailure()) Log("CRtpParser -- transcode unkown streamtype.");
            return false;
        }
        m_decoder = CAudioDecoder::Create(id, format.sampleRate, format.channels);
        m_decoderFormat = format;
    }
    // A stream may bring a new configuration at any time; the decoder ignores one that it has.
    if (m_decoder && format.codec == kCodecAac)
        m_decoder->SetConfig(format.config, format.configLength);
    return m_decoder != nullptr;
}

CAudioTranscoder::Encoding CAudioTranscoder::ChooseEncoding(int channels) const {
    const bool mp3 = m_target == kCodecMp3;
    Encoding record;
    if (formatQuery && formatQuery(&record.id, &record.sampleRate, &record.channels) == 0 &&
        (record.id == CAudioEncoder::kMp3) == mp3)
        return record;
    return {mp3 ? CAudioEncoder::kMp3 : CAudioEncoder::kAac, 44100, channels};
}

bool CAudioTranscoder::PrepareEncoder(int channels) {
    // A record keeps the format that it began with.
    if (m_encoder) return true;
    const Encoding wanted = ChooseEncoding(channels);
    m_encoder = CAudioEncoder::Create(wanted.id);
    if (m_encoder) {
        m_encoder->output.data = Bind(this, &CAudioTranscoder::OnEncoded);
        m_encoder->output.format = [this](const MediaFormat& format) {
            m_encodedFormat = format;
            return 0;
        };
    }
    if (!m_encoder || !m_encoder->Init(wanted.sampleRate, wanted.channels, kBitrate)) {
        m_encoder.reset();
        LogError("[Error] CRtpParser -- transcode create audio encoder fail!\n");
        return false;
    }
    return true;
}

bool CAudioTranscoder::SetPcm(const AudioPcmInfo& decoded, MediaFrame* input) {
    const int rate = m_encoder->GetSampleRate();
    const int channels = m_encoder->GetChannels();
    MediaFrame::Plane& plane = input->planes[0];
    if (decoded.sampleRate == rate && decoded.channels == channels) {
        plane = {.data = reinterpret_cast<uint8_t*>(m_decoded.data()), .length = decoded.bytes};
        return true;
    }

    if (decoded.sampleRate != m_waitingRate || decoded.channels != m_waitingChannels)
        m_waiting.clear();
    m_waitingRate = decoded.sampleRate;
    m_waitingChannels = decoded.channels;
    const int64_t waited = int64_t(m_waiting.size()) / decoded.channels;
    input->dts -= waited * 10000000 / decoded.sampleRate;
    input->pts = input->dts;
    m_waiting.insert(m_waiting.end(), m_decoded.begin(), m_decoded.begin() + decoded.bytes / 2);

    // A conversion drops the fraction of a sample at its end. In a file without time stamps that
    // adds up to seconds an hour, so what would make the fraction waits for the next frame.
    int samples = int(m_waiting.size()) / decoded.channels;
    const int step = decoded.sampleRate / std::gcd(decoded.sampleRate, rate);
    if (step <= kMaxWaiting) samples -= samples % step;
    const int taken = samples * decoded.channels;
    int bytes = PcmConvertedBytes(taken * 2, decoded.sampleRate, decoded.channels, rate, channels);
    m_converted.resize(bytes / sizeof(int16_t));
    const bool ok = PcmConvert(m_resampler, m_waiting.data(), taken * 2, decoded.sampleRate,
                               decoded.channels, m_converted.data(), &bytes, rate, channels) == 0;
    m_waiting.erase(m_waiting.begin(), m_waiting.begin() + taken);
    plane = {.data = reinterpret_cast<uint8_t*>(m_converted.data()), .length = bytes};
    return ok;
}

int CAudioTranscoder::OnEncoded(MediaFrame& frame) {
    frame.flags |= kFrameFormat;
    frame.format = m_encodedFormat;
    return output ? output(frame) : 0;
}

}  // namespace AVE
