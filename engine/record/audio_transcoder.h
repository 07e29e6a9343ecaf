#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "engine/audio/pcm_utils.h"
#include "engine/codec/audio/audio_decoder.h"
#include "engine/codec/audio/audio_encoder.h"

namespace AVE {

// Brings audio into a record's codec: decodes it, and encodes it again.
// What the encoder holds back comes out with the next sound, and keeps its times.
class CAudioTranscoder {
public:
    // 0: answered with the encoder, rate and channels that the record already uses.
    using FormatQuery = MemberDelegate<int(int* encoderId, int* sampleRate, int* channels)>;

    // Receives the new frames, each with its format. Valid during the call only.
    MemberDelegate<int(MediaFrame&)> output;
    FormatQuery formatQuery;

    // kCodecAac or kCodecMp3.
    void SetTarget(int codec);
    int Target() const { return m_target; }
    // The frame carries its format. -1: no decoder or encoder for it.
    int Transcode(const MediaFrame& frame);
    // Sends what is still inside, then closes.
    void Finish();
    void Close();

private:
    struct Encoding {
        int id = 0;
        int sampleRate = 0;
        int channels = 0;
    };
    bool PrepareDecoder(const MediaFormat& format);
    bool PrepareEncoder(int channels);
    Encoding ChooseEncoding(int channels) const;
    // Gives the encoder's input the decoded sound, at the encoder's rate and channels. False: none.
    bool SetPcm(const AudioPcmInfo& decoded, MediaFrame* input);
    int OnEncoded(MediaFrame& frame);

    // The 1st, 101st, 201st ... failure: a stream may fail with every frame for months.
    bool ShouldLogFailure() { return m_failures++ % 100 == 0; }

    int m_target = kCodecAac;
    uint32_t m_failures = 0;
    std::unique_ptr<CAudioDecoder> m_decoder;
    MediaFormat m_decoderFormat;
    std::unique_ptr<CAudioEncoder> m_encoder;
    MediaFormat m_encodedFormat;
    ResamplerPair m_resampler;
    std::vector<int16_t> m_decoded;
    std::vector<int16_t> m_waiting;  // decoded, not converted yet
    int m_waitingRate = 0;
    int m_waitingChannels = 0;
    std::vector<int16_t> m_converted;
};

}  // namespace AVE
