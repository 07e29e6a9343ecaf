// One play through a source proxy, with everything it reports.
#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <string>
#include <vector>

#include "engine/control/net_src_proxy.h"
#include "engine/modules/net-src/rtmp-src/frame_sink.h"

namespace test {

// Wires a proxy to a sink and gathers its callbacks. They may come from other threads, so the
// mutex guards the results, and the getters return copies.
class Play {
public:
    // Pins and callbacks are in place before Open can be called, so no early event is lost.
    Play() {
        proxy.SetOutputPin(0, sink.Pin(true));
        proxy.SetOutputPin(1, sink.Pin(false));
        AVE::NetSourceCallbacks callbacks;
        callbacks.playStarted = [this](const char*, uint64_t, const char*, AVE::SourceType) {
            std::lock_guard lock(m_mutex);
            ++m_starts;
            m_changed.notify_all();
        };
        callbacks.playEnded = [this](const char*, int reason, uint64_t, std::span<const uint8_t>) {
            std::lock_guard lock(m_mutex);
            m_ends.push_back(reason);
            m_changed.notify_all();
        };
        // Nobody is woken here: read Redirect after waiting for a start or an end.
        callbacks.redirect = [this](const char*, const char* url, uint64_t) {
            std::lock_guard lock(m_mutex);
            m_redirect = url;
        };
        callbacks.framesMayWait = [this] {
            std::lock_guard lock(m_mutex);
            // Once set it stays set, so a single such question before the first start is
            // remembered.
            m_waitedForStart |= m_starts == 0;
            return false;
        };
        proxy.SetCallbacks(callbacks);
        proxy.SetChannelIndex(0);
    }
    // The mutex and the lists are declared after the proxy and so destroyed before it. Closing
    // here ends the source while what its callbacks use still exists.
    ~Play() { proxy.CloseSource(); }

    int Open(const std::string& url, const char* address = nullptr) {
        return proxy.Open(url.c_str(), address, 7, "stream", 1);
    }
    bool WaitForStart() {
        return Wait([this] { return m_starts > 0; });
    }
    bool WaitForEnd(std::chrono::milliseconds timeout = std::chrono::seconds(10)) {
        return Wait([this] { return !m_ends.empty(); }, timeout);
    }
    std::vector<int> Ends() const {
        std::lock_guard lock(m_mutex);
        return m_ends;
    }
    int Starts() const {
        std::lock_guard lock(m_mutex);
        return m_starts;
    }
    // The answers that led to the play could have waited for more to come.
    bool WaitedForStart() const {
        std::lock_guard lock(m_mutex);
        return m_waitedForStart;
    }
    std::string Redirect() const {
        std::lock_guard lock(m_mutex);
        return m_redirect;
    }

    // Declared before the proxy, which holds its pins, so that it outlives it.
    FrameSink sink;
    AVE::CNetSrcProxy proxy;

private:
    template <class Condition>
    bool Wait(Condition condition, std::chrono::milliseconds timeout = std::chrono::seconds(10)) {
        std::unique_lock lock(m_mutex);
        // The condition is also checked before sleeping, so an event that came earlier is not
        // missed.
        return m_changed.wait_for(lock, timeout, condition);
    }

    mutable std::mutex m_mutex;
    std::condition_variable m_changed;
    int m_starts = 0;
    bool m_waitedForStart = false;
    std::vector<int> m_ends;
    std::string m_redirect;
};

}  // namespace test
