// A program that uses the library: only exported AV functions, a stand-in of the service, and what
// the callbacks said.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "av/dispatch/vumo_dns.h"
#include "av/settings/av_context.h"
#include "av/settings/log_writer.h"
#include "av/settings/task_runner.h"
#include "base/names.h"
#include "service/library_secrets.h"
#include "service/service_standin.h"
#include "support/media_server.h"
#include "tivora/av.h"

namespace test {

using namespace std::chrono_literals;

// Receives the library's callbacks and keeps what they said for the test to check. They arrive on
// the library's threads, so each goes through Change(), which records under m_mutex and wakes
// WaitFor(). Only one such object may be alive at a time, because it creates and destroys the
// process-wide library.
class AvApplication : public VUMO::AV::IVumoLiveCallback2, public VUMO::AV::IVumoLiveEventCallback {
public:
    static constexpr unsigned kAppId = 107;
    inline static const std::string kSign = "0123456789abcdef0123456789abcdef";

    struct PlayState {
        std::string stream;
        int state;
        // Lets WaitForState() and the tests count equal entries in states.
        bool operator==(const PlayState&) const = default;
    };
    struct Record {
        int begun = 0;
        // A list rather than one number, so that a record that ends twice shows up as two entries.
        std::vector<int> ends;
        std::string stream;
    };

    // mediaNetwork: that section of the initialisation data; HOST in it becomes the stand-in's.
    explicit AvApplication(std::string mediaNetwork = "{}")
        : service(standin::SecretsOfLibrary(kAppId, kSign)) {
        VUMO::AV::SetLogLevel(VUMO::AV::kLogDebug, dir.Path().c_str(), 0);
        // Has to run before the host and port are written into the configuration below.
        service.Start();
        // The service's host names lead to this machine.
        for (size_t at; (at = mediaNetwork.find("HOST")) != mediaNetwork.npos;)
            mediaNetwork.replace(at, 4, service.http.Host());
        const std::string domain = "service.test:" + std::to_string(service.http.Port());
        service.config.SetInit(R"({"online":1,"init_timeout":3600,"default_http":1,"domain":[")" +
                               domain + R"("],"media_network":)" + mediaNetwork + "," +
                               R"("capabilities":{"allow_playing_specific_url":1}})");
        std::string maps;
        // Maps live107-api, live107-hb and live107-report to this machine. The 107 repeats kAppId
        // and has to change with it.
        for (const char* label : {"api", "hb", "report"})
            maps += std::string(maps.empty() ? "" : ",") + R"({"domain":"live107-)" + label +
                    R"(.service.test","ips":["127.0.0.1"]})";
        service.config.SetRoute(R"({"domain_maps":[)" + maps + "]}");

        // The configuration and the route must be in place by now, as Init() makes the library ask
        // for them.
        VUMO::AV::CreateAVApiImpl();
        Init();
    }
    ~AvApplication() {
        // The next one of this process would go on writing this one's.
        VUMO::AV::close_log();
        // Waits for the log's task while dir still exists, since the members are destroyed after
        // this body.
        VUMO::AV::RunOnTaskAndWait([] {}, VUMO::AV::GetLogTask());
        // The library must be gone before the members are, because its callbacks write to them.
        VUMO::AV::DestroyAVApiImpl();
    }

    // Also brings the library back after UninitSDK(). The test must clear initResults first, as
    // the wait below is for exactly one result.
    void Init() {
        VUMO::AV::SetCallback2(this);
        VUMO::AV::SetLiveEventCallback(this);
        VUMO::AV::SetConfig(("init_domain_name=" + service.http.Host()).c_str());
        VUMO::AV::SetPlayQualityMoniterCycle(500);
        // InitSDK() takes a pointer to non-const bytes, hence the copy of the constant.
        std::string sign = kSign;
        VUMO::AV::InitSDK(kAppId, reinterpret_cast<unsigned char*>(sign.data()), int(sign.size()));
        EXPECT_TRUE(WaitFor([&] { return initResults.size() == 1; }));
        // Requests need the addresses that the route data bring.
        auto& addresses = VUMO::AV::GetVumoDNS().GetCache();
        // Polls for up to 1000 times 10 ms, that is ten seconds, and then goes on without
        // reporting a failure.
        for (int i = 0; i < 1000 && addresses.GetKnown("live107-hb.service.test").empty(); ++i)
            std::this_thread::sleep_for(10ms);
    }

    // Returns at once if loggedIn is still true from an earlier login, so clear it before logging
    // in anew.
    void Login() {
        VUMO::AV::LoginChannel("user", "name of user", "channel", 1);
        EXPECT_TRUE(WaitFor([&] { return loggedIn; }));
    }

    // The condition runs with m_mutex held, so it may read the recorded fields, but it must not
    // call WaitFor() or InNext(), which would lock the mutex a second time. On a timeout the
    // result is whatever the condition says last.
    template <class Condition>
    bool WaitFor(Condition condition, std::chrono::milliseconds timeout = 10s) {
        std::unique_lock lock(m_mutex);
        return m_changed.wait_for(lock, timeout, condition);
    }
    // Looks at everything recorded so far, so a state from earlier in the test satisfies it
    // immediately. To wait for a repetition, count the entries or clear states first.
    bool WaitForState(const std::string& stream, int state,
                      std::chrono::milliseconds timeout = 10s) {
        return WaitFor(
            [&] {
                return std::ranges::count(states, PlayState{stream, state}) > 0;
            },
            timeout);
    }
    // Zero stands both for a channel without a status and for a record that has no content yet.
    uint32_t RecordedMs(int channel) {
        VUMO::AV::MuxerStatus status;
        return VUMO::AV::GetMuxerStatus(channel, status) ? status.timeMs : 0;
    }
    // Polls, because no callback tells how far a record has got.
    bool WaitForRecordedMs(int channel, uint32_t ms, std::chrono::milliseconds timeout = 15s) {
        const auto end = std::chrono::steady_clock::now() + timeout;
        while (RecordedMs(channel) < ms) {
            if (std::chrono::steady_clock::now() > end) return false;
            std::this_thread::sleep_for(20ms);
        }
        return true;
    }

    // Runs inside the next callback of that kind, as Change() names them.
    void InNext(const std::string& callback, std::function<void()> action) {
        std::lock_guard lock(m_mutex);
        m_actions[callback] = std::move(action);
    }

    // Declared before the records and the mutex, so it outlives them and the service when the
    // object is destroyed.
    TempDir dir;
    standin::ServiceStandin service;

    // Under the mutex, that is inside WaitFor(), while callbacks may come.
    std::vector<int> initResults;
    bool loggedIn = false;
    int logouts = 0;
    int calls = 0;      // of any kind
    int reactions = 0;  // actions of InNext() that have returned
    std::vector<PlayState> states;
    std::vector<std::string> publishes;  // "stream/STATE/seq/channel"
    std::vector<int> events;
    std::map<std::string, std::vector<VUMO::AV::PlayQuality>> qualities;
    std::map<std::string, Record> records;
    std::vector<std::pair<int, AVE::CExternalDataSource*>> externalSources;

private:
    // Every callback comes through here, in three steps: record under the lock, run the test's
    // action without it, then count the action and wake the waiting test under the lock again.
    template <class Action>
    void Change(const std::string& callback, Action action) {
        std::function<void()> reaction;
        {
            std::lock_guard lock(m_mutex);
            ++calls;
            action();
            // Taking the action out leaves an empty one behind, which is why it runs once.
            reaction.swap(m_actions[callback]);
        }
        // Runs unlocked, because an action may stop plays or tear down the library. That can bring
        // further callbacks, which enter Change() and need the mutex.
        if (reaction) reaction();
        // The last touch of this object, which may be gone once the test has seen it.
        std::lock_guard lock(m_mutex);
        if (reaction) ++reactions;
        // Notified with the lock still held: WaitFor() can't return, and the test can't destroy
        // this object, until the lock is released.
        m_changed.notify_all();
    }

    void OnInitSDK(int error) override {
        Change("init", [&] { initResults.push_back(error); });
    }
    void OnLoginChannel(const char*, const char*, unsigned error) override {
        // A login that fails also clears the flag of an earlier successful one.
        Change("login", [&] { loggedIn = error == 0; });
    }
    void OnLogoutChannel(const char*, const char*, unsigned) override {
        Change("logout", [&] { ++logouts; });
    }
    void OnPlayStateUpdate(const char*, const char*, VUMO::AV::VumoAVAPIState state,
                           const char* stream) override {
        Change("play", [&] { states.push_back({stream, state}); });
    }
    void OnPublishStateUpdate(VUMO::AV::VumoAVAPIState state, const char* stream, int seq,
                              const VUMO::AV::VumoStreamInfo&,
                              VUMO::AV::PublishChannelIndex index) override {
        Change("publish", [&] {
            publishes.push_back(std::string(stream) + "/" + LiveStateName(state) + "/" +
                                std::to_string(seq) + "/" + std::to_string(index));
        });
    }
    void OnPlayQulityUpdate(const char* stream, VUMO::AV::PlayQuality quality) override {
        Change("quality", [&] { qualities[stream].push_back(quality); });
    }
    void OnRecordBegin(const char* stream, const char* path) override {
        Change("record begin", [&] {
            ++records[path].begun;
            // A std::string can't be made from a null pointer, so a record without a stream is
            // stored as "null".
            records[path].stream = stream ? stream : "null";
        });
    }
    void OnRecordEnd(const char* stream, const char* path, int reason) override {
        Change("record end", [&] {
            records[path].ends.push_back(reason);
            records[path].stream = stream ? stream : "null";
        });
    }
    void OnExternalMediaDataSource(int index, AVE::CExternalDataSource* source) override {
        Change("external source", [&] { externalSources.push_back({index, source}); });
    }
    void OnExternalRecordEnd(int index, const char* path, int reason) override {
        // Shares its name with the other end of a record, so an action set by InNext() runs at
        // whichever comes first.
        Change("record end", [&] {
            records[path].ends.push_back(reason);
            records[path].stream = "external " + std::to_string(index);
        });
    }
    // Keeps none of the data, but counts in calls and can set off an action of InNext().
    void OnRecordData(const char*, const void*, unsigned) override {
        Change("record data", [] {});
    }
    void OnOrbexEvent(int event, VUMO::AV::EventInfo*) override {
        Change("event", [&] { events.push_back(event); });
    }

    // Guards the recorded fields above as well as m_actions.
    std::mutex m_mutex;
    std::condition_variable m_changed;
    std::map<std::string, std::function<void()>> m_actions;
};

}  // namespace test
