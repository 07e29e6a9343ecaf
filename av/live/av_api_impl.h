// The one object behind the AV interface. It owns the threads "mt" and "log", every component of
// the AV layer and the media engine, and decides in which order they begin and end.
//
// Its state belongs to "mt". Operations marked "posted" may be called from any thread: they copy
// their arguments and run on "mt", inside the call when the caller is there already. The others are
// for callers on "mt", unless a line says otherwise.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "av/dispatch/pinger.h"
#include "av/dispatch/vumo_dns.h"
#include "av/live/engine_owner.h"
#include "av/live/extra_play_info.h"
#include "av/live/mix_config.h"
#include "av/live/record_table.h"
#include "av/net/http_center.h"
#include "av/net/net_monitor.h"
#include "av/settings/av_context.h"
#include "av/settings/av_signals.h"
#include "av/settings/callback_center.h"
#include "av/settings/comp_center.h"
#include "av/settings/dns_task_pool.h"
#include "av/settings/local_pattern.h"
#include "av/settings/setting.h"
#include "base/ref_count.h"
#include "base/ref_ptr.h"
#include "base/task_io.h"
#include "kernel/module/datacollector/data_collector.h"

namespace VUMO::AV {

class CVumoLiveShow;
class EngineNotices;

class VumoAVApiImpl {
public:
    VumoAVApiImpl();
    // Ends the SDK if need be, and waits for its threads. Not on "mt": see DestroyAVApiImpl().
    ~VumoAVApiImpl();
    VumoAVApiImpl(const VumoAVApiImpl&) = delete;
    VumoAVApiImpl& operator=(const VumoAVApiImpl&) = delete;

    // Posted. What fails is logged; the SDK runs on without it.
    bool InitSDK(unsigned appID, AppSignature signature);
    bool UninitSDK();

    // 0 when the engine runs in that mode afterwards.
    unsigned StartEngine(AVE::EngineMode mode);
    void StopEngine();
    bool IsEngineStarted() const { return m_engineStarted; }  // any thread
    int GetMaxPlayChannelCount() const;                       // any thread

    // Channel, play and publish. Posted; false: refused at once.
    bool LoginChannel(const std::string& userID, const std::string& userName,
                      const std::string& channelID);
    bool LogoutChannel();
    // Takes the contents out of `extra`, which may be null.
    bool PlayStream(const std::string& streamID, unsigned channel, VumoStreamExtraPlayInfo* extra);
    bool StopPlayStream(const std::string& streamID);
    bool StartPublish(const std::string& title, const std::string& streamID,
                      const std::string& mixStreamID, int width, int height, int flag, int seq,
                      PublishChannelIndex index);
    bool StopPublish(int flag, const std::string& msg, PublishChannelIndex index);
    void SetCustomPublishTarget(PublishChannelIndex index, const std::string& url);
    bool UpdateStreamMixConfig(const std::vector<MixInputStreamConfig>& inputs);
    bool StartPreview(PublishChannelIndex index);
    bool StopPreview(PublishChannelIndex index);

    // Records. Channel -1 is the mixed record; for external ones `channel` is their index.
    // The first two are posted, the others are waited for.
    bool StartRecord(const std::string& path, int channel, int muxerStreamType, int fragmentSeconds,
                     bool isExternal, int mixAttachMp3, const RecordConfig& config);
    bool StopRecord(int channel, bool isExternal, int reason);
    bool PauseRecord();
    bool ResumeRecord();
    // Reports a record's end, once: later notices of the same record find nothing.
    // An empty path means the channel's newest record.
    void NotifyRecordEnd(int engineChannel, const std::string& streamID, int reason,
                         const std::string& path);
    void EnableSingleAndMixRecordMode(bool enable);  // posted
    // 2: records go to OnRecordData instead of a file. For records started afterwards.
    void SetMuxerOutType(int type) { m_muxerOutType = type; }
    // Any thread; false while there is no engine to ask.
    bool GetMuxerStatus(int channel, AVE::MuxerStatus& status);
    unsigned GetMuxerLastSideInfoTime(int channel);

    // Mixed records. False: this build has no mixer.
    bool SetMixStreamRecordConfig(const MixStreamRecordConfig& config);
    bool SetMixInputStreamRecordConfig(const std::vector<MixInputStreamConfig>& inputs,
                                       unsigned count);
    bool UpdateImageWatermarkConfig(std::shared_ptr<ImageWatermarkConfig> config);

    // External video sources. False: index out of range, or not in this build.
    bool StartExternalVideoPlay(int index, const std::string& streamID);
    bool StopExternalVideoPlay(int index);
    std::string GetExternalVideoStreamID(int engineChannel);

    // Settings. Posted.
    void SetConfig(const std::string& config);  // "key=value"
    bool SetBusinessType(int type);
    void SetVerbose(bool verbose);
    void SetPlayQualityMoniterCycleInMS(unsigned cycleMs);
    void SetPublishQualityMoniterCycleInMS(unsigned cycleMs);
    void SetMixStreamOutputAudioConfig(int config);
    void SetAudioDeviceMode(int mode);
    void SetLatencyMode(int mode);
    void SetAudioChannelCount(int count);
    void SetPlatformInfo(const std::string& info);
    void SetUseTestEnv(bool test);
    void SetUseAlphaEnv(bool alpha);
    bool SetVideoFPS(int fps);
    bool SetVideoBitrate(int bitrate);
    bool SetAudioBitrate(int bitrate);
    void SetFontFile(const std::string& path);
    void SetMediaSideCallback(void* user, AVE::CEngine::MediaSideFunction callback);
    void ActivateAudioPlayStream(int channel, bool active);
    void ActivateVideoPlayStream(int channel, bool active, int layer);
    bool UploadLog();

    // Decoded media. Any thread; this build's engine decodes none, so they refuse.
    void SetPlayVolume(int volume, int channel);
    void SetExternalRender(bool external, int type, bool decoding);
    bool EnableStreamVideoDecode(int channel, bool enable);
    void EnableExternalAudioData(bool enable, int sampleRate, int channels);

    // Any thread.
    CVUMOTaskIO* GetMainTask() const { return m_mt.get(); }
    CallbackCenter& Callbacks() { return m_callbacks; }
    Setting& Settings() { return m_setting; }
    CVumoDNS& Dns() { return m_dns; }

private:
    // av_api_impl.cpp
    void StartThreadIfNeeded();
    void DoInitSDK(unsigned appID, const AppSignature& signature);
    void DoUninitSDK();
    void CreateVE();
    void InitModule(unsigned appID, const AppSignature& signature);
    void UninitModule();
    void StartEngineIfNeeded();
    void WaitForFinishedRecord(int engineChannel);
    void ReportStoppedRecords();
    void ConnectEngine(EngineNotices* notices);

    // service_wiring.cpp
    void InitHttpCenter();
    void UninitHttpCenter();
    void InitNetMonitor();
    BASE::HttpErrorAction OnHttpRequestError(const std::string& url, const std::string& ip,
                                             uint16_t port, uint32_t seq, uint32_t error,
                                             int triedCount);
    bool IsBadContent(uint32_t seq, const std::string& url, const std::string& body);
    void NetStateChanged(VUMONetType type);

    // Logs that this build lacks what was asked for.
    static bool Refuse(const char* operation, const char* what);

    const CRefPtr<CVUMOTaskIO> m_mt;
    const CRefPtr<CVUMOTaskBase> m_log;
    const CRefPtr<CScopeHolder<VumoAVApiImpl>> m_scope;
    AVSignals m_signals;
    CVumoLocalPattern m_patterns;
    CallbackCenter m_callbacks;
    Setting m_setting;
    CompCenter m_compCenter;
    std::unique_ptr<DnsTaskPool> m_dnsTasks;
    const AVContext m_context;

    EngineOwner m_engine;
    Pinger m_pinger;
    std::unique_ptr<CVumoLiveShow> m_liveShow;
    std::unique_ptr<EngineNotices> m_notices;
    CVumoDNS m_dns;
    DataCollector m_collector;
    std::unique_ptr<BASE::CVumoHttpCenter> m_http;
    std::shared_ptr<BASE::NetMonitor> m_netMonitor;

    std::atomic<bool> m_inited{false};
    bool m_isChanging = false;  // inside the init or uninit job, from where callbacks may come back
    std::atomic<bool> m_engineStarted{false};
    RecordTable m_records;
    std::set<int> m_finishingRecords;  // engine channels whose record is still closing its files
    int m_muxerOutType = 1;
};

// The object of the process. Null before its creation and after its end; any thread.
VumoAVApiImpl* GetAVApiImpl();

}  // namespace VUMO::AV
