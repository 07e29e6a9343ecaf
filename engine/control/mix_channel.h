#pragma once

#include <optional>

#include "engine/audio/audio_encode_module.h"
#include "engine/audio/audio_mixer.h"
#include "engine/codec/video/video_enc_proxy.h"
#include "engine/control/engine_receivers.h"
#include "engine/control/module_graph.h"
#include "engine/control/record_target.h"
#include "engine/control/sound_levels.h"
#include "engine/framework/center.h"
#include "engine/framework/fork_module.h"
#include "engine/modules/vmix/video_mixer.h"

namespace AVE {

// The mix of all channels and its record: mixers, clock, encoders and recorders.
//
// It lives as long as the engine: canvas, layout and encoder settings may be made before a start
// and stay across stops. Only its modules run and end with the engine's graph.
// Driven by the engine's caller.
class CMixChannel final : private CRecordTarget::IFeed {
public:
    static constexpr int kChannel = -1;

    explicit CMixChannel(CEngineReceivers& receivers);

    // The clock begins anew. `afterTick` runs on its thread once every 20 ms.
    void AddTo(CModuleGraph& graph, MemberDelegate<int()> afterTick);
    // After the graph has stopped: what holds for one run only goes back to its default.
    void OnStopped();

    // Channel i of the engine goes into input i of each.
    CMix& Audio() { return m_audioMix; }
    CVMix& Video() { return m_videoMix; }
    CRecordTarget& Target() { return m_target; }
    CSoundLevels& SoundLevels() { return m_soundLevels; }

    // As a stream brought it; goes into the record that runs.
    void PushSideInfo(const MediaFrame& nalu) { m_target.Recorder().PushSideInfo(nalu); }
    // -1 while there is no clock.
    int SetRecordRunning(bool running);

    // While the engine stands.
    void SetVideoFps(int fps);
    void SetVideoBitrate(int bitsPerSecond) { m_videoEncoder.SetBitrate(bitsPerSecond); }
    int SetVideoKeyFrameInterval(int seconds) {
        return m_videoEncoder.SetKeyFrameInterval(seconds);
    }
    // 1: AAC-LC, 2: MP3, else HE-AAC, with a bitrate that suits.
    void SetAudioEncoderID(int id, int channels);
    void SetAudioBitrate(int bitsPerSecond);

private:
    void CompleteSettings(RecordSettings& settings) override;
    void StartFeed(const RecordSettings& settings) override;
    void StopFeed() override;

    void ChooseAudioCodec(const RecordSettings& settings);
    // False: that is what the record itself is.
    bool OpenAttachedMp3(const std::string& recordPath);

    CSoundLevels m_soundLevels;
    CRecordTarget m_target;
    CRecorder m_mp3Recorder;  // the mix's sound once more
    CVideoEncProxy m_videoEncoder;
    CEnc m_audioEncoder;
    CEnc m_mp3Encoder;
    CForkModule<2> m_pcmFork{"pcmfork"};
    std::optional<CCenter> m_center;  // of the last run
    bool m_running = false;
    CMix m_audioMix;
    CVMix m_videoMix;

    int m_fps = 15;
    int m_audioChannels = 2;
    bool m_audioEncoderChosen = false;
};

}  // namespace AVE
