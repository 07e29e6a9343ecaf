/*
 * Creates and destroys the one AV object of the process, brings its modules and the media engine
 * up and down in a fixed order, and switches the engine's run on and off. InitSDK and UninitSDK
 * hand their work to "mt", where m_isChanging keeps one change from running inside another and
 * m_inited turns repeated calls into logged no-ops. Starting or stopping the engine also tells the
 * parts that depend on it. Destruction ends the SDK first, then the threads, then the engine and
 * its receivers. If it is asked for inside a callback, the delete is put off, and g_endingTask
 * makes other threads wait for it.
 */
#include "av/live/av_api_impl.h"

#include <mutex>

#include "av/live/live_log.h"
#include "av/settings/device_id.h"
#include "av/settings/engine_setting.h"
#include "av/settings/log_writer.h"
#include "av/settings/task_runner.h"
#include "base/ids.h"
#include "base/system.h"
#include "engine/framework/engine_config.h"
#include "engine/framework/log.h"
#include "tivora/av.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "Impl";
// Atomic so that GetAVApiImpl() can read it without the lock, and so that an exchange hands the
// object to just one destroyer.
std::atomic<VumoAVApiImpl*> g_impl{nullptr};
std::mutex g_creation;  // any first call may create the object

// "mt" of an object that was destroyed inside a callback and ends once that has returned.
std::atomic<const CVUMOTaskBase*> g_endingTask{nullptr};

// False: not possible, since that callback called us.
bool WaitForEndingObject() {
    // Read again after each wake-up, as another object may be ending by then. The pointer is only
    // compared, not dereferenced, so it does no harm that its task may be gone.
    while (const CVUMOTaskBase* task = g_endingTask) {
        // Waiting here would block the very callback that has to return before the object can end.
        if (task == vumotask_get_current() || MediaThreadScope::IsActive()) return false;
        g_endingTask.wait(task);
    }
    return true;
}

}  // namespace

// Null as soon as DestroyAVApiImpl() has taken the pointer, even while the old object is still
// being taken down. The caller does not own the result.
VumoAVApiImpl* GetAVApiImpl() {
    return g_impl;
}

void CreateAVApiImpl() {
    // The old object must be gone first: its destructor finishes with InstallAVContext(nullptr),
    // which would wipe out the context of a new one. The wait comes before the lock, so nobody
    // sleeps while holding g_creation.
    if (!WaitForEndingObject()) {
        TV_LOG(ESYSLOG_ERROR, "[CreateAVApiImpl] refused in the callback that destroyed the last");
        return;
    }
    std::lock_guard lock(g_creation);
    // Tested under the lock: of two threads that arrive together, the second finds the object of
    // the first and keeps it.
    if (!g_impl) g_impl = new VumoAVApiImpl;
}

void DestroyAVApiImpl() {
    VumoAVApiImpl* impl = g_impl.exchange(nullptr);
    if (!impl) {
        // Another thread may still be ending the object, and the caller may expect it gone on
        // return. Inside the callback itself this comes back at once, so the result is not needed.
        WaitForEndingObject();
        return;
    }
    // The destructor waits for "mt", so a direct delete is possible only off that thread and
    // outside a MediaThreadScope.
    if (!IsOnTask(impl->GetMainTask()) && !MediaThreadScope::IsActive()) {
        delete impl;
        return;
    }
    // A callback is on this thread's stack, with the object's parts below it.
    g_endingTask = impl->GetMainTask();
    // Once this has run, the DoUninitSDK() of the destructor finds m_inited false and merely logs.
    impl->UninitSDK();
    BASE::CVumoQueueRunner::PostTask(
        static_cast<CRefCount*>(nullptr),
        [impl] {
            // The mark is cleared only after the destructor has returned, and the notification
            // follows the store: waiters sleep until notified and then must see the new value.
            delete impl;
            g_endingTask = nullptr;
            g_endingTask.notify_all();
        },
        impl->GetMainTask());
}

// --- The object ---

VumoAVApiImpl::VumoAVApiImpl()
    : m_mt(MakeRef<CVUMOTaskIO>("mt", 10, 1)),
      m_log(MakeRef<CVUMOTaskBase>("log", 10, 1)),
      m_scope(MakeRef<CScopeHolder<VumoAVApiImpl>>(this)),
      m_liveShow(std::make_unique<CVumoLiveShow>(m_engine, m_pinger, m_logUploader)),
      m_notices(std::make_unique<EngineNotices>(
          *m_liveShow,
          EngineNotices::RecordEvents{
              .ended = [this](uint64_t record,
                              int reason) { m_records.HandleRecordEnd(record, reason); },
              .streamOf =
                  [this](uint64_t record, const std::string& playedNow) {
                      // m_records and m_external are declared after m_notices and do not exist yet
                      // at this point. The lambdas capture only "this", and must not be called
                      // before the constructor is through.
                      return m_records.StreamOf(record, playedNow);
                  },
              .externalStreamID =
                  [this](int channel) { return m_external.GetExternalVideoStreamID(channel); },
          },
          [this] { return IsEngineStarted(); })),
      m_netMonitor(BASE::NetMonitor::Create()),
      m_context{
          .mainTask = m_mt.get(),
          .logTask = m_log.get(),
          .scope = m_scope.get(),
          .setting = &m_setting,
          .callbackCenter = &m_callbacks,
          .localPattern = &m_patterns,
          .compCenter = &m_compCenter,
          .dnsTasks = &m_dnsTasks,
          .signals = &m_signals,
          .collector = &m_collector,
          .dns = &m_dns,
          .http = &m_http,
          .netMonitor = m_netMonitor.get(),
          .engine = {.setConfig = [](const char* text) { AVE::GetEngineConfig().SetConfig(text); },
                     .getMaxChannels = AVE::GetMaxChannels}},
      m_wiring(m_context, m_http, *m_netMonitor, m_dns, m_collector),
      m_records(m_engine, *m_notices, *m_liveShow, m_callbacks, m_setting,
                [this](AVE::EngineMode mode) { StartEngineIfNeeded(mode); }),
      m_streams(*m_liveShow, m_engine, m_setting,
                [this] { StartEngineIfNeeded(AVE::EngineMode::RecordOnly); }),
      m_mix(m_engine, [this] { StopEngine(); }),
      m_external(m_engine, m_records, m_mix, m_callbacks),
      m_media(m_engine, m_callbacks),
      m_config(m_setting, m_compCenter.GetEngineSetting(), m_engine) {
    TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::VumoAVApiImp] enter");
    // The lambda captures nothing, so it can stay installed after this object has ended.
    AVE::SetLogCallback(
        [](int level, const char* text) { engine_log_hook(unsigned(level), text); });
    // The context holds plain pointers to members, so it is published only when all of them are
    // built.
    InstallAVContext(&m_context);
}

// Threads end before what they use, and the engine before the receivers of its notifications.
VumoAVApiImpl::~VumoAVApiImpl() {
    TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::~VumoAVApiImp] enter");
    // Also when it isn't initialised yet: that may be queued.
    if (m_mt->IsRunning()) RunOnMainTaskAndWait([this] { DoUninitSDK(); });
    m_scope->Clear();  // what is still queued for this object is dropped
    // Both threads may be starting a request: they end before the centre does.
    m_mt->Stop();
    m_collector.Stop();
    m_http.Stop();
    m_dnsTasks.Stop();
    m_log->Stop();
    // Done by hand because m_engine is declared before m_notices and m_liveShow: left to the
    // members' own destruction, the receivers would go first.
    m_engine.Destroy();
    // Goes before the live show, to which it was given a reference.
    m_notices.reset();
    m_liveShow.reset();
    InstallAVContext(nullptr);
}

int VumoAVApiImpl::GetMaxPlayChannelCount() const {
    return int(GetEngineSetting().maxPlayChannelCount.Get());
}

// --- Begin and end of the SDK ---

bool VumoAVApiImpl::InitSDK(unsigned appID, AppSignature signature) {
    vumo_platform_init();
    StartThreadIfNeeded();
    static std::once_flag loaded;  // the identifier belongs to the process
    std::call_once(loaded, [] { GetDeviceID(); });
    RunOnMainTask([this, appID, signature = std::move(signature)] { DoInitSDK(appID, signature); });
    // The job may not have run yet, so this is true even if DoInitSDK() fails or skips later.
    return true;
}

void VumoAVApiImpl::StartThreadIfNeeded() {
    TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::StartThreadIfNeeded] enter");
    // UninitSDK() leaves both threads running, as only the destructor stops them. A later
    // InitSDK() therefore finds them here and must not start them twice.
    if (!m_log->IsRunning()) m_log->Start();
    if (m_mt->IsRunning()) return;
    TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::StartThreadIfNeeded], main thread not start yeah");
    m_mt->Start();
}

void VumoAVApiImpl::DoInitSDK(unsigned appID, const AppSignature& signature) {
    // Reached when a callback inside the running job asks for another change. Posting puts the
    // request behind that job; the signature is captured by value, since the reference may not
    // outlive this call.
    if (m_isChanging)
        return PostToMainTask([this, appID, signature] { DoInitSDK(appID, signature); });
    // The first appID stays in force: InitSDK(1) followed by InitSDK(2) keeps 1 until UninitSDK()
    // has run.
    if (m_inited) {
        VerboseLog("[error] SDK is Already Inited!!!");
        TV_LOG(ESYSLOG_ERROR, "[VumoAVApiImpl::InitSDK] SDK is already inited, skipped");
        return;
    }
    m_isChanging = true;
    m_inited = true;
    CreateVE();
    InitModule(appID, signature);
    m_compCenter.Init();
    m_isChanging = false;
}

void VumoAVApiImpl::CreateVE() {
    TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::CreateVE] enter");
    m_compCenter.GetEngineSetting().ConfigEngineBeforeCreate();
    if (!m_engine.Create()) {
        // Not fatal: the modules are still initialised and m_inited stays true.
        // StartEngineIfNeeded() asks Exists() for this case.
        TV_LOG(ESYSLOG_ERROR, "[VumoAVApiImpl::CreateVE] CREATE VE FAILED!");
        return;
    }
    TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::ConfigEngineAfterCreated]");
    m_config.ConfigureNewEngine();
    m_mix.ConfigureNewEngine();
    m_media.ConfigureNewEngine();
}

void VumoAVApiImpl::InitModule(unsigned appID, const AppSignature& signature) {
    TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::InitModule] appID: %u", appID);
    // UninitModule() undoes these steps in nearly the reverse order, so a module added here needs
    // its counterpart at the matching place there.
    m_callbacks.Init();
    m_patterns.Init();
    m_setting.Init(appID, signature);
    m_wiring.InitHttpCenter();
    m_collector.Init();
    m_dns.Init();
    m_pinger.Init();
    m_logUploader.Init();
    m_liveShow->Init(GetMaxPlayChannelCount());
    // The receivers are in place before the engine's Init, so that no early notification is lost.
    ConnectEngine(m_notices.get());
    m_wiring.InitNetMonitor();
    m_engine.Change("VumoAVApiImpl::InitVE", [](auto& engine) { return engine.Init(); });
}

// Null disconnects. The three receivers are set and cleared together; only the last setter's
// result is passed on.
void VumoAVApiImpl::ConnectEngine(EngineNotices* notices) {
    m_engine.Use("VumoAVApiImpl::ConnectEngine", [notices](auto& engine) {
        engine.SetStreamNotify(notices);
        engine.SetRecordDataCallback(notices);
        return engine.SetRecordPathCallback(notices);
    });
}

bool VumoAVApiImpl::UninitSDK() {
    RunOnMainTask([this] { DoUninitSDK(); });
    return true;
}

void VumoAVApiImpl::DoUninitSDK() {
    // The application may ask for it from a callback of the very job that does it.
    if (m_isChanging) return PostToMainTask([this] { DoUninitSDK(); });
    TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::UninitSDK] enter");
    if (!m_inited) {
        TV_LOG(ESYSLOG_WARNING, "[VumoAVApiImpl::UninitSDK] SDK is not init yet");
        return;
    }
    m_isChanging = true;
    AvRecords::WaitForFiles();
    m_records.ReportStoppedRecords();  // while there is somebody to hear of it
    Setting::SetBizType(0);
    m_records.Clear();
    // Ends with m_callbacks.Uninit(), which is why the stopped records are reported before it.
    UninitModule();
    TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::DestroyEngine] run");
    m_engine.Destroy();
    TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::DestroyEngine] done");
    m_compCenter.UnInit();
    // Cleared at the very end, so that an InitSDK posted meanwhile finds both flags false and
    // starts afresh with a new engine.
    m_inited = false;
    m_isChanging = false;
    TV_LOG(ESYSLOG_NOTICE, "UninitSDK finish");
}

void VumoAVApiImpl::UninitModule() {
    TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::UninitModule] enter");
    // Comes first, while the callbacks and modules that take part in stopping are still
    // initialised.
    StopEngine();
    m_engine.Change("VumoAVApiImpl::UninitVE", [](auto& engine) { return engine.Uninit(); });
    m_wiring.UninitNetMonitor();
    m_liveShow->Uninit();
    ConnectEngine(nullptr);
    m_logUploader.Uninit();
    m_pinger.Uninit();
    m_dns.Uninit();
    m_collector.UnInit();
    m_wiring.UninitHttpCenter();
    m_setting.Uninit();
    m_patterns.Uninit();
    m_callbacks.Uninit();
}

// --- The engine's run ---

unsigned VumoAVApiImpl::StartEngine(AVE::EngineMode mode) {
    EngineSetting& setting = m_compCenter.GetEngineSetting();
    // The setting keeps its mode after a stop, so the mode alone does not show that the engine
    // runs. The same mode again returns 0 at once; a different one goes through a full
    // StopEngine() and a new start.
    if (m_engineStarted && unsigned(mode) == setting.engineStartMode.Get()) {
        TV_LOG(ESYSLOG_WARNING, "KEY_RECORD [VumoAVApiImpl::StartEngine] already started");
        return 0;
    }
    if (m_engineStarted) StopEngine();
    const uint32_t seq = NextGlobalSeq();
    m_collector.SetTaskStarted(seq, "StartEngine");
    setting.ConfigEngineBeforeStarted();
    setting.engineStartMode.Set(unsigned(mode));
    const int result = m_engine.Change("VumoAVApiImpl::StartEngine", [&](auto& engine) {
        engine.SetCloudRecorderMode(m_setting.IsCloudRecorderMode());
        return engine.Start(mode);
    });
    TV_LOG(ESYSLOG_NOTICE, "KEY_RECORD [VumoAVApiImpl::StartEngine] VE Start result %d, feture %d",
           result, int(mode));
    m_collector.SetTaskFinished(seq, result, "");
    // After a failure the flag stays false although the mode is already set, so the next call
    // tries again.
    m_engineStarted = result == 0;
    if (m_engineStarted) {
        m_streams.HandleEngineStart();
        m_media.HandleEngineStart(mode);
    }
    // A negative result stays a failure: -1 becomes 4294967295, which is not 0.
    return unsigned(result);
}

bool VumoAVApiImpl::CanRecordSingleStreams() {
    const auto mode = AVE::EngineMode(m_compCenter.GetEngineSetting().engineStartMode.Get());
    return m_engineStarted && mode != AVE::EngineMode::MixAndRecord;
}

void VumoAVApiImpl::StopEngine() {
    if (!m_engineStarted) {
        TV_LOG(ESYSLOG_WARNING, "KEY_RECORD [VumoAVApiImpl::StopEngine] already stopped");
        return;
    }
    const uint32_t seq = NextGlobalSeq();
    m_collector.SetTaskStarted(seq, "StopEngine");
    TV_LOG(ESYSLOG_NOTICE, "KEY_RECORD [VumoAVApiImpl::StopEngine] enter");
    // The parts are told while the engine still runs, so they can wind up their work on it before
    // Stop.
    m_external.HandleEngineStop();
    m_records.HandleEngineStop();
    m_mix.HandleEngineStop();
    m_media.HandleEngineStop();
    m_engine.Change("VumoAVApiImpl::StopEngine", [](auto& engine) { return engine.Stop(); });
    m_collector.SetTaskFinished(seq, 0, "");
    m_engineStarted = false;
    // Sent last, with the flag already down: a program that answers by starting the engine is not
    // turned away as "already started". A change of mode sends it too.
    m_callbacks.OnAVEngineStop();
}

// Programs need not know the engine's modes.
void VumoAVApiImpl::StartEngineIfNeeded(AVE::EngineMode mode) {
    // A running engine keeps its mode, even if another is asked for here. The result of the start
    // is not passed on; StartEngine() logs it.
    if (m_inited && !m_engineStarted && m_engine.Exists()) StartEngine(mode);
}

}  // namespace VUMO::AV
