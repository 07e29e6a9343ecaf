/*
 * Turns the frames of one audio stream into PCM and passes it to output with its time. SetFormat
 * comes first and chooses the decoder; Decode then takes the frames that arrive, while
 * RecoverLostPacket and Conceal fill in for lost ones. All three end in Send, which keeps in
 * m_nextPts where the next block should begin, so that filled-in sound follows the last block
 * directly. PCM input passes through without a decoder, and its losses aren't filled.
 */
#include "engine/audio/audio_decode_stage.h"

#include <algorithm>

#include "engine/framework/engine_config.h"
#include "engine/framework/log.h"

namespace AVE {
namespace {

constexpr int kMaxConcealedInRow = 4;

}  // namespace

void CAudioDecodeStage::LoadConfig() {
    m_decodeSilence = GetEngineConfig().Get(config::kDecodeSilence);
}

int CAudioDecodeStage::SetFormat(const MediaFormat& format) {
    m_decoder.reset();
    m_format = format;
    if (format.codec == kCodecPcm) return 0;
    if (CAudioDecoder::IdFor(format.codec) < 0) {
        LogError("[Error] audio decoder -- can not find decoder\n");
        return -1;
    }
    return EnsureDecoder() ? 0 : -1;
}

// A stream may go on without a new format after its end: what it had holds.
bool CAudioDecodeStage::EnsureDecoder() {
    const int id = CAudioDecoder::IdFor(m_format.codec);
    if (m_decoder || id < 0) return m_decoder != nullptr;
    m_decoder = CAudioDecoder::Create(id, m_format.sampleRate, m_format.channels);
    if (!m_decoder) {
        LogError("[Error] audio decoder -- create decoder failed, decoder ID: %d\n", id);
        return false;
    }
    // Raw AAC frames don't carry their rate and channels, so each newly made decoder is given the
    // stream's configuration again.
    if (m_format.codec == kCodecAac && m_format.configLength > 0)
        m_decoder->SetConfig(m_format.config, m_format.configLength);
    return true;
}

void CAudioDecodeStage::ResetDecoder() {
    if (m_decoder) m_decoder->Reset();
}

void CAudioDecodeStage::DestroyDecoder() {
    m_decoder.reset();
}

int CAudioDecodeStage::Decode(const MediaFrame& frame) {
    const auto payload = frame.Payload();
    // A pts of 0 counts as missing.
    const int64_t pts = frame.pts ? frame.pts : frame.dts;
    if (m_format.codec == kCodecPcm)
        return Send(reinterpret_cast<const int16_t*>(payload.data()),
                    {.bytes = int(payload.size()),
                     .sampleRate = m_format.sampleRate,
                     .channels = m_format.channels},
                    pts);

    if (!EnsureDecoder()) return -1;
    m_concealedInRow = 0;
    AudioPcmInfo info;
    m_decoder->GetOutputFormat(&info);
    // A frame marked as without voice is replaced by zeros of the decoder's output size, which
    // saves decoding it. As long as that size is unknown, the frame is decoded all the same.
    if (!m_decodeSilence && frame.voice == 0 && info.bytes > 0) {
        m_concealedInRow = kMaxConcealedInRow;  // a loss after silence is silence
        std::fill_n(m_pcm.begin(), info.bytes / 2, 0);
    } else {
        int bytes = Room();
        const int before = info.sampleRate;
        if (m_decoder->Decode(payload.data(), int(payload.size()), m_pcm.data(), &bytes, &info))
            return -1;
        if (info.sampleRate != before)
            Log("[Info] Decoder -- decode frame sample rate[%d->%d].\n", before, info.sampleRate);
    }
    // The decoder's output lags its input by delayMs, so the sound belongs to an earlier time: 50
    // ms with a delay of 20 gives 30. It never goes below 0.
    return Send(m_pcm.data(), info, std::max<int64_t>(0, pts - int64_t{info.delayMs} * kMs));
}

int CAudioDecodeStage::Conceal() {
    if (m_format.codec == kCodecPcm) return 0;
    if (!m_decoder) return -1;
    AudioPcmInfo info;
    // The decoder makes up at most four blocks in a row; after that it is silence until Decode
    // resets the count.
    if (m_concealedInRow >= kMaxConcealedInRow) {
        m_decoder->GetOutputFormat(&info);
        std::fill_n(m_pcm.begin(), info.bytes / 2, 0);
    } else {
        ++m_concealedInRow;
        int bytes = Room();
        if (m_decoder->Conceal(m_pcm.data(), &bytes, &info) != 0) return -1;
    }
    return Send(m_pcm.data(), info, m_nextPts);
}

int CAudioDecodeStage::RecoverLostPacket(const MediaFrame& next) {
    if (m_format.codec == kCodecPcm) return 0;
    // An Opus packet can carry a coarse copy of the one before it, which is why the next frame can
    // restore a lost one.
    if (!m_decoder || m_format.codec != kCodecOpus) return -1;
    AudioPcmInfo info;
    int bytes = Room();
    const auto payload = next.Payload();
    const int result = m_decoder->RecoverLostPacket(payload.data(), int(payload.size()), 1,
                                                    m_pcm.data(), &bytes, &info);
    if (result > 0) return -1;  // it repeats nothing
    if (result < 0) {
        LogError("[Error] Decoder -- conceal lost frame error: %d, sr:%d %d.\n", result,
                 m_format.sampleRate, info.sampleRate);
        return -1;
    }
    return Send(m_pcm.data(), info, m_nextPts);
}

int CAudioDecodeStage::Send(const int16_t* pcm, const AudioPcmInfo& info, int64_t pts) {
    if (info.bytes <= 0 || info.sampleRate <= 0 || info.channels < 1 || info.channels > 2)
        return -1;
    const size_t samples = info.bytes / sizeof(int16_t);
    // In units of 100 ns: 2048 samples in 2 channels at 48000 Hz are 1024 * 10000000 / 48000 =
    // 213333, or 21.3 ms.
    m_nextPts = pts + int64_t(samples) / info.channels * 10000000 / info.sampleRate;
    output({.samples = {pcm, samples},
            .sampleRate = info.sampleRate,
            .channels = info.channels,
            .pts = pts});
    return 0;
}

}  // namespace AVE
