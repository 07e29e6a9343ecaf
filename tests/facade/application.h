// An application as its users write it, on the top-level interface alone, against a stand-in of the
// service. It writes down what its callbacks hear, a line for each call.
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

#include "service/library_secrets.h"
#include "service/service_standin.h"
#include "support/media_server.h"
#include "tivora/tivora.h"

namespace test {

// The library's callbacks become lines through Add, and a test waits for those lines or counts
// them. The constructor sets the callbacks but doesn't initialise the SDK, so a test can make
// calls before Init. m_mutex guards the lines and the actions, as callbacks and the test may run
// on different threads.
class Application : public VUMO::TIVORA::ICallback, public VUMO::TIVORA::ILivePlayerCallback {
public:
    inline static const std::string kSign = "0123456789abcdef0123456789abcdef";

    explicit Application(unsigned appId = 107)
        : service(standin::SecretsOfLibrary(appId, kSign)), m_appId(appId) {
        EXPECT_TRUE(service.Start());
        service.ServeHostNames();
        VUMO::TIVORA::SetLogDir(dir.Path().c_str());
        VUMO::TIVORA::SetCallback(this);
        VUMO::TIVORA::SetLivePlayerCallback(this);
    }
    ~Application() { End(); }
    // No callback comes afterwards. Classes that override some call it first in their destructors.
    void End() {
        // The SDK ends while the callbacks are still set, so what it reports on the way is written
        // down. After that the pointers go, before this object does.
        VUMO::TIVORA::UnInitSDK();
        VUMO::TIVORA::SetCallback(nullptr);
        VUMO::TIVORA::SetLivePlayerCallback(nullptr);
    }

    void Init() {
        VUMO::TIVORA::SetConfig(("init_domain_name=" + service.http.Host()).c_str());
        VUMO::TIVORA::SetPlayQualityMonitorCycle(500);
        // InitSDK takes a pointer to bytes that aren't const, so it gets a copy of the shared
        // constant.
        std::string sign = kSign;
        VUMO::TIVORA::InitSDK(m_appId, reinterpret_cast<unsigned char*>(sign.data()),
                              int(sign.size()));
    }
    // A failed ASSERT returns from this function, not from the test that called it.
    void EnterRoom() {
        Init();
        VUMO::TIVORA::LoginRoom("room");
        ASSERT_TRUE(WaitFor("login 0 room"));
    }

    // Waits until the line has come so often.
    bool WaitFor(const std::string& line, int count = 1,
                 std::chrono::milliseconds timeout = std::chrono::seconds(15)) {
        // Lines are kept from the start and an earlier one counts at once, so the second login of
        // a test needs a count of 2. At the timeout the result is whether the count was reached by
        // then.
        std::unique_lock lock(m_mutex);
        return m_changed.wait_for(lock, timeout, [&] { return CountLocked(line) >= count; });
    }
    int Count(const std::string& line) {
        std::lock_guard lock(m_mutex);
        return CountLocked(line);
    }
    std::vector<std::string> LinesOf(const std::string& word) {
        std::lock_guard lock(m_mutex);
        std::vector<std::string> found;
        std::copy_if(m_lines.begin(), m_lines.end(), std::back_inserter(found),
                     [&](const std::string& line) { return line.starts_with(word + " "); });
        return found;
    }
    // Runs inside every callback whose line begins so, after the line was written down.
    void Inside(const std::string& word, std::function<void()> action) {
        // One action is kept for each word: a new one replaces the former, and nullptr takes it
        // away.
        std::lock_guard lock(m_mutex);
        m_actions[word] = std::move(action);
    }

    TempDir dir;
    standin::ServiceStandin service;

protected:
    // Add("login", 0, "room") writes "login 0 room".
    template <typename... Parts>
    void Add(const std::string& word, const Parts&... parts) {
        std::ostringstream line;
        line << word;
        ((line << ' ' << parts), ...);
        // The action is copied under the lock and runs without it. It may call the library or this
        // class, and either can come back to m_mutex, which its own thread must not lock twice.
        std::function<void()> action;
        {
            std::lock_guard lock(m_mutex);
            m_lines.push_back(line.str());
            if (const auto found = m_actions.find(word); found != m_actions.end())
                action = found->second;
        }
        m_changed.notify_all();
        if (action) action();
    }

private:
    const unsigned m_appId;

    // The caller holds m_mutex. The whole line must match, also a space at its end.
    int CountLocked(const std::string& line) const {
        return int(std::count(m_lines.begin(), m_lines.end(), line));
    }
    void OnInitSDK(int error) override { Add("init", error); }
    void OnLoginRoom(int error, const char* room) override { Add("login", error, room); }
    void OnLogoutRoom(int error, const char* room) override { Add("logout", error, room); }
    void OnDisconnect(int error, const char* room) override { Add("disconnect", error, room); }
    void OnKickOut(int reason, const char* room) override { Add("kick", reason, room); }
    void OnStreamUpdate(VUMO::ROOM::VumoStreamUpdateType type,
                        const VUMO::ROOM::VumoStreamInfo* streams, unsigned count,
                        const char* room) override {
        for (unsigned i = 0; i < count; ++i) Add("stream", type, streams[i].streamID, room);
    }
    // A null stream means the mixed record, and it gets a word of its own because a null char
    // pointer must not go into a stream.
    void OnRecordBegin(const char* stream, const char* path) override {
        Add("begin", stream ? stream : "mix", path);
    }
    void OnRecordEnd(const char* stream, const char* path, int reason) override {
        Add("end", stream ? stream : "mix", path, reason);
    }
    void OnRecordData(const char* stream, const void*, unsigned) override { Add("data", stream); }
    void OnMixStreamRecordUpdate(const char** streams, int count) override {
        std::string all;
        // Two streams give "mixed green+red"; none give "mixed " with the space at the end, which
        // tests wait for.
        for (int i = 0; i < count; ++i) all += (i ? "+" : "") + std::string(streams[i]);
        Add("mixed", all);
    }
    void OnStreamSnapshotFilePath(int code, const char* stream, const char* path) override {
        Add("snapshot", code, stream, path);
    }
    void OnPlayStateUpdate(int state, const char* stream) override { Add("play", state, stream); }

    std::mutex m_mutex;
    std::condition_variable m_changed;
    std::vector<std::string> m_lines;
    std::map<std::string, std::function<void()>> m_actions;
};

}  // namespace test
