#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "engine/audio/pcm_block.h"
#include "engine/codec/audio/audio_decoder.h"
#include "engine/framework/media_frame.h"
#include "engine/framework/member_delegate.h"

namespace AVE {

// Decodes a stream's frames and fills in for lost ones. One thread at a time.
// Operations answer 0, or -1 when nothing came out.
class CAudioDecodeStage {
public:
    MemberDelegate<void(const PcmBlock&)> output;

    void LoadConfig();
    // -1 when there is no decoder for the codec.
    int SetFormat(const MediaFormat& format);
    int Decode(const MediaFrame& frame);
    // One frame in place of a lost one. Silence after a few in a row.
    int Conceal();
    // Rebuilds a lost frame from what the next one repeats of it; Opus only.
    int RecoverLostPacket(const MediaFrame& next);

    // The next frame does not follow the last one.
    void ResetDecoder();
    void DestroyDecoder();

private:
    bool EnsureDecoder();
    int Room() const { return int(m_pcm.size() * sizeof(int16_t)); }
    int Send(const int16_t* pcm, const AudioPcmInfo& info, int64_t pts);

    std::unique_ptr<CAudioDecoder> m_decoder;
    MediaFormat m_format;  // codec 0: none
    bool m_decodeSilence = true;
    int m_concealedInRow = 0;
    int64_t m_nextPts = 0;  // behind the last output
    std::vector<int16_t> m_pcm = std::vector<int16_t>(CAudioDecoder::kMaxFrameBytes / 2);
};

}  // namespace AVE
