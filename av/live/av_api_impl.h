// The one object behind the AV interface. It owns the threads "mt" and "log", every component of
// the AV layer and the media engine, and decides in which order they begin and end. What the
// application asks for is done by its parts, each with a header of its own.
//
// Its state belongs to "mt". Operations marked "posted" may be called from any thread: they copy
// their arguments and run on "mt", inside the call when the caller is there already. The others are
// for callers on "mt", unless a line says otherwise.
#pragma once

#include <atomic>
#include <memory>

#include "av/dispatch/pinger.h"
#include "av/dispatch/vumo_dns.h"
#include "av/live/av_config.h"
#include "av/live/av_records.h"
#include "av/live/decoded_media.h"
#include "av/live/engine_notices.h"
#include "av/live/engine_owner.h"
#include "av/live/external_sources.h"
#include "av/live/live_show.h"
#include "av/live/log_uploader.h"
#include "av/live/mix_contents.h"
#include "av/live/service_wiring.h"
#include "av/live/stream_operations.h"
#include "av/net/http_center.h"
#include "av/net/net_monitor.h"
#include "av/settings/av_callback_center.h"
#include "av/settings/av_context.h"
#include "av/settings/av_setting.h"
#include "av/settings/av_signals.h"
#include "av/settings/comp_center.h"
#include "av/settings/dns_task_pool.h"
#include "av/settings/local_pattern.h"
#include "base/ref_count.h"
#include "base/ref_ptr.h"
#include "base/task_io.h"
#include "kernel/module/datacollector/data_collector.h"

namespace VUMO::AV {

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

    // 0 when the engine runs in that mode afterwards. Another mode ends every record; plays go on.
    unsigned StartEngine(AVE::EngineMode mode);
    void StopEngine();
    bool IsEngineStarted() const { return m_engineStarted; }  // any thread
    // The engine runs, and not only for a mix. On "mt".
    bool CanRecordSingleStreams();
    int GetMaxPlayChannelCount() const;  // any thread

    // The parts. Any thread may ask for them; their headers say who may call what.
    StreamOperations& Streams() { return m_streams; }
    AvRecords& Records() { return m_records; }
    MixContents& Mix() { return m_mix; }
    ExternalSources& External() { return m_external; }
    DecodedMedia& Media() { return m_media; }
    AvConfig& Config() { return m_config; }
    LogUploader& Logs() { return m_logUploader; }
    CallbackCenter& Callbacks() { return m_callbacks; }
    Setting& Settings() { return m_setting; }
    CVUMOTaskIO* GetMainTask() const { return m_mt.get(); }

private:
    void StartThreadIfNeeded();
    void DoInitSDK(unsigned appID, const AppSignature& signature);
    void DoUninitSDK();
    void CreateVE();
    void InitModule(unsigned appID, const AppSignature& signature);
    void UninitModule();
    void StartEngineIfNeeded(AVE::EngineMode mode);
    void ConnectEngine(EngineNotices* notices);

    const CRefPtr<CVUMOTaskIO> m_mt;
    const CRefPtr<CVUMOTaskBase> m_log;
    const CRefPtr<CScopeHolder<VumoAVApiImpl>> m_scope;
    AVSignals m_signals;
    CVumoLocalPattern m_patterns;
    CallbackCenter m_callbacks;
    Setting m_setting;
    CompCenter m_compCenter;
    DnsTaskPool m_dnsTasks;

    EngineOwner m_engine;
    Pinger m_pinger;
    LogUploader m_logUploader;
    std::unique_ptr<CVumoLiveShow> m_liveShow;
    std::unique_ptr<EngineNotices> m_notices;
    CVumoDNS m_dns;
    DataCollector m_collector;
    BASE::CVumoHttpCenter m_http;
    const std::shared_ptr<BASE::NetMonitor> m_netMonitor;
    const AVContext m_context;
    ServiceWiring m_wiring;

    AvRecords m_records;
    StreamOperations m_streams;
    MixContents m_mix;
    ExternalSources m_external;
    DecodedMedia m_media;
    AvConfig m_config;

    std::atomic<bool> m_inited{false};
    bool m_isChanging = false;  // inside the init or uninit job, from where callbacks may come back
    std::atomic<bool> m_engineStarted{false};
};

// The object of the process. Null before its creation and after its end; any thread.
VumoAVApiImpl* GetAVApiImpl();

}  // namespace VUMO::AV
