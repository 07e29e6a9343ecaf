#pragma once

#include <atomic>
#include <string>

#include "engine/framework/data_buffer_pool.h"
#include "engine/framework/module_base.h"
#include "engine/framework/queue_thread.h"

namespace AVE {

// Sends frames on, each new format ahead of its first frame.
class CFormatPin {
public:
    void Set(const ModulePin& pin) { m_pin = pin; }
    void Send(MediaFrame& frame);
    void Send(const ModuleCommand& command);
    // The next frame's format is sent whatever it is.
    void Forget() { m_sent = {}; }

private:
    ModulePin m_pin;
    MediaFormat m_sent;
};

// Takes frames of an external channel to the encoder of its record, on a thread of its own: neither
// the application nor the engine's clock waits for an encoder.
class CEncoderFeed {
public:
    // An encoder that has more frames than this to catch up on loses those that come.
    CEncoderFeed(const char* threadName, int maxWaiting)
        : m_threadName(threadName), m_maxWaiting(maxWaiting) {}

    void SetOutput(const ModulePin& pin) { m_output.Set(pin); }

    // A record begins or ends. Stop returns when the encoder has had everything.
    void Start();
    void Stop();
    bool IsOn() const { return m_isOn; }

    // Any thread. While off, frames are dropped.
    void Push(MediaFrame& frame);
    // Goes behind the frames before it. Not while Start or Stop runs.
    void Push(const ModuleCommand& command);

private:
    const std::string m_threadName;
    const int m_maxWaiting;
    CFormatPin m_output;  // of the thread; while that is off, of the engine's
    CDataBufferPool m_pool;
    std::atomic<bool> m_isOn{false};
    std::atomic<int> m_waiting{0};
    std::atomic<bool> m_isLosing{false};
    CQueueThread m_thread{CQueueThread::kUnbounded};
};

}  // namespace AVE
