#pragma once

#include <functional>

#include "engine/audio/jitter.h"
#include "engine/codec/video/video_dec_proxy.h"
#include "engine/control/engine_receivers.h"
#include "engine/control/module_graph.h"
#include "engine/video/media_side_info_receiver.h"
#include "engine/video/video_dejitter.h"

namespace AVE {

// The part of a play channel that makes pictures and sound of its stream for the mix, both in step.
// Driven by the engine's caller; its modules call the receivers on their own threads.
class CPlayMix {
public:
    // Gets the messages that the stream carries, for the mixed record.
    using SideInfoSink = std::function<void(const MediaFrame& nalu)>;

    CPlayMix(int channel, CEngineReceivers& receivers, SideInfoSink sideInfo);

    void AddTo(CModuleGraph& graph);
    // Where the source's frames go in,
    CModuleBase& VideoInput() { return m_videoJitter; }
    CModuleBase& AudioInput() { return m_sound; }
    // and where pictures and sound come out.
    CModuleBase& Pictures() { return m_decoder; }
    CJitter& Sound() { return m_sound; }

    void GetPlayOutStatus(PlayOutStatus& status);

private:
    void OnSideInfo(const MediaFrame& nalu);

    const int m_channel;
    CEngineReceivers& m_receivers;
    const SideInfoSink m_sideInfo;
    CMediaSideInfoReceiver m_sideInfoReader;  // the decoder's thread uses these two
    std::vector<uint8_t> m_message;

    CVideoDeJitter m_videoJitter;
    CVideoDecProxy m_decoder;
    CJitter m_sound;
};

}  // namespace AVE
