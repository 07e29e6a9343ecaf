// The media engine's one owner: creates and destroys it and leads every call to it.
//
// Everything runs on "mt" except Ask(), which any thread may call. Create, Destroy and Change()
// exclude Ask(), which then answers at once that there is nothing to tell: the engine's own threads
// may ask from inside a notification while "mt" waits for them.
#pragma once

#include <functional>
#include <mutex>
#include <shared_mutex>
#include <utility>

#include "engine/control/engine.h"

namespace VUMO::AV {

class EngineOwner {
public:
    using Factory = std::function<AVE::CEngine*()>;
    // Replaces AVE::CreateEngine in tests; null brings it back.
    static void SetFactory(Factory factory);

    EngineOwner() = default;
    ~EngineOwner() { Destroy(); }
    EngineOwner(const EngineOwner&) = delete;
    EngineOwner& operator=(const EngineOwner&) = delete;

    bool Create();   // false: there is still no engine
    void Destroy();  // also waits for files and for decoders that still finish a frame
    bool Exists() const { return m_engine != nullptr; }

    // The call's answer; -1, and a log line naming the caller, without an engine.
    template <typename Call>
    int Use(const char* caller, Call&& call) {
        if (m_engine) return call(*m_engine);
        LogMissing(caller);
        return -1;
    }
    // The same for calls that make or destroy channels: start, stop, uninit.
    template <typename Call>
    int Change(const char* caller, Call&& call) {
        std::unique_lock lock(m_mutex);
        return Use(caller, std::forward<Call>(call));
    }
    // `fallback` without an engine or while it changes.
    template <typename Answer, typename Call>
    Answer Ask(const char* caller, Answer fallback, Call&& call) {
        std::shared_lock lock(m_mutex, std::try_to_lock);
        if (lock && m_engine) return call(*m_engine);
        if (lock) LogMissing(caller);
        return fallback;
    }

    static void LogMissing(const char* caller);

private:
    std::shared_mutex m_mutex;
    AVE::CEngine* m_engine = nullptr;
};

}  // namespace VUMO::AV
