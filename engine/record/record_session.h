#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>

#include "engine/framework/data_buffer_pool.h"
#include "engine/framework/queue_thread.h"
#include "engine/record/avc_config.h"
#include "engine/record/path_turn.h"
#include "engine/record/record.h"
#include "engine/record/record_types.h"
#include "engine/record/stream_formats.h"
#include "engine/record/ts_convertor.h"

namespace AVE {

// One record, from its start until its files are closed, on a thread of its own. So its disk may
// hang without holding up anybody else: the muxer goes on with the next record, or is gone.
// Whoever uses it keeps it alive.
class CRecordSession : public std::enable_shared_from_this<CRecordSession> {
public:
    // `former`: the record before it on the same channel, if any.
    CRecordSession(RecordSettings settings, const RecordSinks& sinks,
                   std::shared_ptr<CRecordSession> former);

    // These two on the muxer's caller's thread. False: there is no thread to be had.
    bool Start(int silencePeriodMs);
    // Ends the record in its own time. `isTold`: its owner hears of it.
    void Finish(bool isTold);

    // Any thread but its own: ends the record, and returns when its files are closed and its end
    // was told.
    void Close();

    // Copied frames of the producers, which want to know before whether there is room.
    bool HasRoom();
    void Write(const Ref<CRefDataBuffer>& frame, void (CRecord::*write)(Ref<CRefDataBuffer>));

    bool TakesFrames() const { return m_state == State::Open; }
    bool IsClosed() const { return m_state >= State::Closed; }
    bool HasBegun() const { return clock.firstTs != RecordClock::kUnset; }

    const RecordSettings settings;
    RecordClock clock;
    RecordCounters counters;
    CStreamFormats formats;
    std::atomic<uint32_t> sideInfoMs{0};
    // Monotonic; 0 before the first. Audio that comes but isn't written, because a disk stalls
    // or silence has filled its time, must not bring more silence.
    std::atomic<int64_t> lastAudioMs{0};
    CTsConvertor time{settings.instance};  // the producers'

private:
    enum class State { Open, Closing, Closed, Told };
    using Clock = std::chrono::steady_clock;

    // False: it wasn't told by then.
    bool WaitForEnd(Clock::time_point until = Clock::time_point::max());
    void SetTold();

    // On its thread.
    void Begin();
    void Run(const std::function<void(CRecord&)>& job);
    void FillPause(int periodMs);
    void End(bool isTold);
    // If it may be told by now.
    void TellBegin();

    RecordSinks m_sinks;
    std::function<void(const RecordSettings&)> m_onBegun;
    std::shared_ptr<CRecordSession> m_former;
    const Clock::time_point m_formerTime;  // until then the application hears of that one first
    std::optional<CPathTurn> m_turn;       // of a record into a file
    const std::shared_ptr<CQueueThread> m_thread =
        std::make_shared<CQueueThread>(CQueueThread::kUnbounded);
    bool m_isFinished = false;  // the muxer's caller's

    std::atomic<State> m_state{State::Open};
    std::mutex m_toldMutex;
    std::condition_variable m_told;
    std::atomic<bool> m_isOverrun{false};  // the queue was full
    std::atomic<int64_t> m_queuedBytes{0};

    // Its thread's.
    CAvcConfig m_avc;
    std::unique_ptr<CRecord> m_record;  // from the begin to the end
    bool m_tellsBegin = false;          // still has to
};

}  // namespace AVE
