#pragma once

#include "engine/audio/audio_encode_module.h"
#include "engine/codec/video/video_enc_proxy.h"
#include "engine/control/mix_channel.h"
#include "engine/control/net_src_proxy.h"
#include "engine/control/record_target.h"
#include "engine/modules/net-src/external-src/audio_transfer.h"
#include "engine/modules/net-src/external-src/video_transfer.h"

namespace AVE {

// A channel that the application feeds with its own pictures and sound: they are encoded for a
// record of their own, given to the mix, or both, as the engine's mode wants.
// Driven by the engine's caller.
class CExternalChannel final : private CRecordTarget::IFeed {
public:
    CExternalChannel(int index, EngineMode mode, CEngineReceivers& receivers, CMixChannel& mixed);

    void AddTo(CModuleGraph& graph);

    CNetSrcProxy& Source() { return m_source; }
    // Null in a mode without records of single channels.
    CRecordTarget* Record() { return m_records ? &m_target : nullptr; }
    void SetVideoBitrate(int bitsPerSecond) { m_videoEncoder.SetBitrate(bitsPerSecond); }

private:
    void CompleteSettings(RecordSettings& settings) override;
    void StartFeed(const RecordSettings& settings) override;
    void StopFeed() override;

    const int m_index;
    const bool m_records;
    const bool m_mixes;
    CMixChannel& m_mixed;
    CRecordTarget m_target;
    CEnc m_audioEncoder;
    CVideoEncProxy m_videoEncoder;
    CAudioTransfer m_sound;
    CVideoTransfer m_pictures;
    CNetSrcProxy m_source;  // last: the application's threads feed the others through it
};

}  // namespace AVE
