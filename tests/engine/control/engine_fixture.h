/*
 * Gives the engine tests an initialised engine and a receiver for its notifications. The engine is
 * created with the fixture, configured, given the receiver and then initialised; starting it in a
 * mode is left to each test. Notifications change the receiver's maps under a lock and wake
 * whoever sits in WaitFor, while the progress of a record is polled from the engine's muxer
 * status.
 */
#pragma once

#include <gtest/gtest.h>

#include <condition_variable>
#include <map>
#include <mutex>
#include <thread>

#include "engine/control/engine.h"
#include "engine/framework/engine_config.h"
#include "engine/framework/log.h"
#include "engine/framework/retired_threads.h"

namespace AVE {

using namespace std::chrono_literals;

// Keeps what the engine notified.
class Receiver : public CEngine::IStreamNotify {
public:
    struct Record {
        int begun = 0;
        std::vector<int> ends;  // reasons
    };

    void AVE_OnPlayBegin(int channel, const char*, uint64_t userValue) override {
        Change([&] { playing[channel] = userValue; });
    }
    void AVE_OnPlayEnd(int channel, const char*, int reason, uint64_t, const uint8_t*,
                       int) override {
        Change([&] {
            playing.erase(channel);
            playEnds[channel].push_back(reason);
        });
    }
    void AVE_OnRecordBegin(int, uint64_t, const char* path) override {
        Change([&] { ++records[path].begun; });
    }
    void AVE_OnRecordEnd(int, uint64_t, const char* path, RecordEnd reason) override {
        Change([&] { records[path].ends.push_back(reason); });
    }
    void AVE_OnVideoSizeChanged(int channel, int width, int height) override {
        Change([&] { sizes[channel] = {width, height}; });
    }
    void AVE_OnPlayTraceEvent(int, int, int) override {}
    void AVE_OnRemoteMicOperation(int, int, int) override {}

    template <class Condition>
    bool WaitFor(Condition condition, std::chrono::milliseconds timeout = 10s) {
        // The condition runs with the lock held, and once before any waiting, so what came earlier
        // is not missed. It may read the maps but must not call WaitFor, as the mutex is not
        // recursive.
        std::unique_lock lock(m_mutex);
        return m_changed.wait_for(lock, timeout, condition);
    }

    std::map<int, uint64_t> playing;
    std::map<int, std::vector<int>> playEnds;
    std::map<std::string, Record> records;
    std::map<int, std::pair<int, int>> sizes;

private:
    template <class Action>
    void Change(Action action) {
        std::lock_guard lock(m_mutex);
        action();
        m_changed.notify_all();
    }

    std::mutex m_mutex;
    std::condition_variable m_changed;
};

class EngineTest : public testing::Test {
protected:
    EngineTest() {
        SetLogCallback([](int, const char*) {});
        // Set before Init. The tests count on it: they use channels 0 to 11 and expect 15 to be
        // refused.
        GetEngineConfig().SetConfig("max_channels=12");
        m_engine->SetStreamNotify(&m_receiver);
        m_engine->Init();
    }
    ~EngineTest() override {
        // The engine goes first; m_receiver is a member and lives until this body is done.
        DestroyEngine(m_engine);
        SetLogCallback(nullptr);
    }

    // Returns when the records' files are closed, too.
    int StopEngine() {
        const int result = m_engine->Stop();
        JoinRetiredThreads();
        return result;
    }

    bool WaitForRecordedTime(int channel, uint32_t ms, std::chrono::milliseconds timeout = 15s) {
        const auto end = std::chrono::steady_clock::now() + timeout;
        MuxerStatus status;
        // A channel whose status cannot be read ends the wait at once, with true as well.
        while (m_engine->GetMuxerStatus(&status, channel) == 0 && status.timeMs < ms) {
            if (std::chrono::steady_clock::now() > end) return false;
            std::this_thread::sleep_for(10ms);
        }
        return true;
    }

    // Until a feed that has ended is in the file to its last frame.
    void WaitForQuietRecord(int channel) {
        MuxerStatus before, now;
        do {
            // Quiet means the same recorded time twice, half a second apart, so a longer pause in
            // a running feed would look like its end.
            before = now;
            std::this_thread::sleep_for(500ms);
            m_engine->GetMuxerStatus(&now, channel);
        } while (now.timeMs != before.timeMs);
    }

    Receiver m_receiver;
    CEngine* m_engine = CreateEngine();
};

}  // namespace AVE
