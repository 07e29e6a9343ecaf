// The services of the AV layer, wired as their owner wires them, on a folder of their own.
#pragma once

#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "av/dispatch/vumo_dns.h"
#include "av/net/http_center.h"
#include "av/net/net_monitor.h"
#include "av/settings/av_callback_center.h"
#include "av/settings/av_context.h"
#include "av/settings/av_setting.h"
#include "av/settings/av_signals.h"
#include "av/settings/comp_center.h"
#include "av/settings/dns_task_pool.h"
#include "av/settings/local_pattern.h"
#include "av/settings/task_runner.h"
#include "base/ids.h"
#include "base/queue_runner.h"
#include "base/task_io.h"
#include "kernel/module/datacollector/data_collector.h"

namespace VUMO::AV {

// Owns the services, installs them as the context in its constructor and withdraws them in its
// destructor. Init is a separate call, so a test can change settings or the resolver in between.
// The results of the start come later, through the delegate, and InitResults waits for them.
class AVWorld {
public:
    static constexpr uint32_t kAppId = 107;
    inline static const std::string kSign = "0123456789abcdef0123456789abcdef";

    // service: "127.0.0.1:PORT" of the configuration service.
    AVWorld(const std::string& folder, const std::string& service)
        : mt(MakeRef<CVUMOTaskIO>("mt", 10, 1)),
          log(MakeRef<CVUMOTaskBase>("log", 10, 1)),
          m_runner(std::make_unique<BASE::CVumoQueueRunner>()),
          m_scope(m_runner->GetHolder()) {
        Setting::SetLogFilePaths(folder + "/vumoavlog1.txt", folder + "/vumoavlog2.txt",
                                 folder + "/vumoavlog3.txt");
        // Holds bare pointers to members and to what they own, so they are good only while this
        // object lives.
        m_context = {.mainTask = mt.get(),
                     .logTask = log.get(),
                     .scope = m_scope.get(),
                     .setting = &setting,
                     .callbackCenter = &callbacks,
                     .localPattern = &patterns,
                     .compCenter = &m_compCenter,
                     .dnsTasks = &m_dnsTasks,
                     .signals = &signals,
                     .collector = &collector,
                     .dns = &dns,
                     .http = &m_http,
                     .netMonitor = m_monitor.get()};
        InstallAVContext(&m_context);
        // Keeps tests from waiting for repeated requests.
        m_http.retryDelayMs = 1;
        setting.SetFlexibleDomain(service);
        // Tests must not depend on the name server that this machine happens to have.
        dns.GetCache().SetResolver([](const std::string&) { return HostAddresses{}; });
        // The tasks start after the context is installed, so nothing that runs on them comes
        // before it.
        mt->Start();
        log->Start();
        // Set before Init, so that no result is lost.
        callbacks.SetInitDoneDelegate(
            [this](int error) {
                // The test's thread may be waiting in InitResults meanwhile.
                std::lock_guard lock(m_mutex);
                m_initResults.push_back(error);
                m_changed.notify_all();
            },
            NextGlobalSeq());
    }

    // Does not call Uninit; a test that wants an orderly end calls it first.
    ~AVWorld() {
        RunOnTaskAndWait([] {}, log.get());  // lets it write what is to be kept
        m_runner.reset();                    // what is posted from here on is dropped
        mt->Stop();
        collector.Stop();
        m_http.Stop();
        m_dnsTasks.Stop();
        // Stops last, since the others may still log while they stop.
        log->Stop();
        // m_context goes with this object, so the pointer to it must not stay installed.
        InstallAVContext(nullptr);
    }

    void Init(const std::string& sign = kSign) {
        // Waits for the main task, which is why the capture by reference holds.
        RunOnMainTaskAndWait([&] {
            callbacks.Init();
            setting.Init(kAppId, AppSignature(sign.begin(), sign.end()));
            m_http.Init(m_scope.get(), mt.get());
            // A failed request is put to the DNS service, whose verdict goes back to the HTTP
            // centre.
            m_http.ErrorActionHandler = [this](auto&&... args) {
                return dns.HandleHttpRequestError(args...);
            };
            m_http.StatisticsHandler = [this](int seq, const char* name, auto&& numbers,
                                              auto&& texts) {
                collector.SetTaskEvent(uint32_t(seq), name, numbers, texts);
            };
            collector.Init();
            // Comes last, so that a request it starts finds the settings and both handlers in
            // place.
            dns.Init();
        });
    }

    // Takes the services down roughly in the reverse order of Init. The handlers are cleared
    // because they point into this object.
    void Uninit() {
        RunOnMainTaskAndWait([&] {
            dns.Uninit();
            collector.UnInit();
            m_http.StatisticsHandler = nullptr;
            m_http.ErrorActionHandler = nullptr;
            setting.Uninit();
            callbacks.Uninit();
        });
    }

    // The results that the init-done delegate has heard, once there are that many. Fewer: time-out.
    std::vector<int> InitResults(size_t count) {
        // Results that came before the call count too. After ten seconds it returns what there is,
        // so callers have to check the size before they index.
        std::unique_lock lock(m_mutex);
        m_changed.wait_for(lock, std::chrono::seconds(10),
                           [&] { return m_initResults.size() >= count; });
        return m_initResults;
    }

    // Declared ahead of the services, so the tasks are destroyed after them.
    CRefPtr<CVUMOTaskIO> mt;
    CRefPtr<CVUMOTaskBase> log;
    Setting setting;
    CallbackCenter callbacks;
    CVumoLocalPattern patterns;
    AVSignals signals;
    DataCollector collector;
    CVumoDNS dns;

private:
    // Must stand before m_scope: members are initialised in the order of declaration, and m_scope
    // is taken from the runner.
    std::unique_ptr<BASE::CVumoQueueRunner> m_runner;
    CRefPtr<CRefCount> m_scope;
    AVContext m_context;
    CompCenter m_compCenter;
    DnsTaskPool m_dnsTasks;
    BASE::CVumoHttpCenter m_http;
    std::shared_ptr<BASE::NetMonitor> m_monitor = BASE::NetMonitor::Create();

    std::mutex m_mutex;
    std::condition_variable m_changed;
    std::vector<int> m_initResults;
};

// Polls, for effects that nobody announces. False on time-out.
template <class Condition>
bool Eventually(Condition condition, std::chrono::milliseconds limit = std::chrono::seconds(10)) {
    // Ten seconds make 1000 tries with a pause of at least 10 ms after each, so the real limit is
    // somewhat longer. A limit below 10 ms makes no try at all.
    for (int i = 0; i < limit.count() / 10; ++i) {
        if (condition()) return true;
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    return false;
}

}  // namespace VUMO::AV
