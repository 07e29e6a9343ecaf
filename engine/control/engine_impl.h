#pragma once

#include <memory>
#include <vector>

#include "engine/control/channel_audio.h"
#include "engine/control/engine.h"
#include "engine/control/engine_receivers.h"
#include "engine/control/external_channel.h"
#include "engine/control/mix_channel.h"
#include "engine/control/module_graph.h"
#include "engine/control/stream_channel.h"
#include "engine/framework/engine_context.h"

namespace AVE {

class CEngineImpl final : public CEngine {
public:
    CEngineImpl();
    ~CEngineImpl() override;

    int Init() override;
    int Uninit() override;
    int SetStreamNotify(IStreamNotify* notify) override;
    int SetRecordDataCallback(CRecordDataCallback* callback) override;
    int SetRecordPathCallback(CRecordPathCallback* callback) override;
    int SetMediaSideCallback(MediaSideFunction function, void* user) override;
    int SetVideoFrameCallback(VideoFrameFunction function, void* user) override;
    int SetChannelAudioCallback(ChannelAudioFunction function, void* user, int sampleRate,
                                int channels) override;
    void SetCloudRecorderMode(int mode) override { m_context.SetCloudRecorder(mode == 1); }
    int Start(EngineMode mode) override;
    int Stop() override;
    int StartPlay(const char* url, int channel, const char* address, uint64_t userValue,
                  const char* streamId) override;
    int StopPlay(int channel) override;
    int ActivateAudioPlayStream(int channel, bool active) override;
    int ActivateVideoPlayStream(int channel, bool active, int layer) override;
    int GetPlayOutStatus(int channel, PlayOutStatus* status) override;
    int EnableVideoDecodeInFeatureRecord(int channel, bool enable) override;
    int StartRecord(int channel, const RecordSettings& settings) override;
    std::shared_ptr<CExternalDataSource> GetExternalDataSource(int channel) override;
    int SetExternalVideoBitrate(int bitsPerSecond, int channel) override;
    int FinishRecord(int channel) override;
    int StopRecord(int channel) override;
    int GetMuxerStatus(MuxerStatus* status, int channel) override;
    uint32_t GetMuxerLastSideInfoTime(int channel) override;
    CLayout& Layout() override { return m_mixed.Video().Layout(); }
    int SetVideoFps(int fps) override;
    int SetVideoBitrate(int bitsPerSecond) override {
        m_mixed.SetVideoBitrate(bitsPerSecond);
        return 0;
    }
    int SetVideoKeyFrameInterval(int seconds) override {
        return m_mixed.SetVideoKeyFrameInterval(seconds);
    }
    int SetAudioEncoderID(int id, int channels) override {
        m_mixed.SetAudioEncoderID(id, channels);
        return 0;
    }
    int SetAudioBitrate(int bitsPerSecond) override {
        m_mixed.SetAudioBitrate(bitsPerSecond);
        return 0;
    }
    int SetPlayVolume(int volume, int channel) override;
    int PauseRecord() override;
    int ResumeRecord() override;

private:
    CStreamChannel* Channel(int index) const;
    CExternalChannel* External(int index) const;
    // Of a play channel or an external one; null for others, and while stopped.
    CNetSrcProxy* Source(int channel) const;
    // Null for a channel that can't be recorded in this mode.
    CRecordTarget* RecordTarget(int channel);
    void TakeDown();  // what Start() has set up
    int OnTick();
    void WriteSoundLevels();
    int RefuseRecord(int channel, const RecordSettings& record, RecordEnd reason);

    bool m_initialised = false;
    bool m_started = false;
    EngineMode m_mode = EngineMode::RecordOnly;
    CEngineReceivers m_receivers;
    CEngineContext m_context;
    CModuleGraph m_graph{m_context};
    CChannelAudio m_channelAudio;
    CMixChannel m_mixed{m_receivers};
    std::vector<std::unique_ptr<CStreamChannel>> m_channels;     // empty while stopped
    std::vector<std::unique_ptr<CExternalChannel>> m_externals;  // the same
};

}  // namespace AVE
