/*
 * Runs one record on its own thread, fed by tasks: Start() posts Begin(), Write() posts the
 * frames, and Finish() or Close() posts End(). The state moves from Open through Closing and
 * Closed to Told, and reaching Told wakes those who wait for the end. Each session may hold the
 * one before it, so that the application hears of the former's end before the new begin, unless
 * that takes too long. Queued bytes are counted across threads, and a full queue ends the record.
 */
#include "engine/record/record_session.h"

#include <utility>

#include "base/system.h"
#include "engine/framework/frame_limit.h"
#include "engine/framework/log.h"
#include "engine/framework/retired_threads.h"

namespace AVE {
namespace {

constexpr int64_t kMaxQueuedBytes = kMaxRecordedFrame;
// What a waiting frame takes beside its payload: its description, its place in the queue and what
// the allocator needs for each.
constexpr int64_t kFrameOverhead = sizeof(CRefDataBuffer) + 256;
// Usual disks close a file sooner.
constexpr std::chrono::seconds kFormerTime(2);

}  // namespace

CRecordSession::CRecordSession(RecordSettings wanted, const RecordSinks& sinks,
                               std::shared_ptr<CRecordSession> former)
    : settings(std::move(wanted)),
      m_sinks(sinks),
      m_former(std::move(former)),
      m_formerTime(Clock::now() + kFormerTime) {
    // Taken on the constructing thread but awaited in Begin(), so a busy path holds up the
    // record's own thread, not the caller.
    if (!settings.toSink) m_turn.emplace(settings.path);
    // The record gets this function in place of the application's, so the news of the begin can be
    // held back until TellBegin() lets it out.
    m_onBegun = std::exchange(m_sinks.begun, [this](const RecordSettings&) {
        m_tellsBegin = true;
        TellBegin();
    });
}

bool CRecordSession::Start(int silencePeriodMs) {
    // Weak, because the session owns the thread that keeps this function; a strong reference would
    // keep both alive for good.
    const auto fillPause = [weak = weak_from_this(), silencePeriodMs] {
        if (const auto self = weak.lock()) self->FillPause(silencePeriodMs);
    };
    m_thread->Start("muxer_thread",
                    {.period = std::chrono::milliseconds(silencePeriodMs), .function = fillPause});
    const bool isStarted = m_thread->Post([self = shared_from_this()] {
        self->Begin();
        return 0;
    });
    // Begin() and End() won't run, so what they would release is released here, and a later
    // session that waits for this one isn't stuck.
    if (!isStarted) {
        m_former.reset();
        m_turn.reset();
        SetTold();
    }
    return isStarted;
}

void CRecordSession::Finish(bool isTold) {
    if (std::exchange(m_isFinished, true)) return;
    m_thread->Post([self = shared_from_this(), isTold] {
        self->End(isTold);
        return 0;
    });
    RetireThread(m_thread);
}

void CRecordSession::Close() {
    // If the record has ended already, End() returns at once and the wait below finds Told.
    m_thread->Post([self = shared_from_this()] {
        self->End(true);
        return 0;
    });
    WaitForEnd();
}

bool CRecordSession::WaitForEnd(Clock::time_point until) {
    std::unique_lock lock(m_toldMutex);
    return m_told.wait_until(lock, until, [&] { return m_state == State::Told; });
}

void CRecordSession::SetTold() {
    // Under the mutex, so that the change can't fall between a waiter's check and its sleep and be
    // missed.
    std::lock_guard lock(m_toldMutex);
    m_state = State::Told;
    m_told.notify_all();
}

bool CRecordSession::HasRoom() {
    if (m_queuedBytes <= kMaxQueuedBytes) return true;
    // Stays set even when the queue drains: the next job in Run() then ends the record. The
    // exchange keeps the message to one.
    if (!m_isOverrun.exchange(true))
        LogError("[ERROR] Muxer -- %d max buffer memory reached because of low IO speed\n",
                 settings.instance);
    return false;
}

void CRecordSession::Write(const Ref<CRefDataBuffer>& frame,
                           void (CRecord::*write)(Ref<CRefDataBuffer>)) {
    const int64_t size = frame->planes[0].length + kFrameOverhead;
    // Counted before posting, as the task may run and subtract its size before Post() returns.
    m_queuedBytes += size;
    auto task = [self = shared_from_this(), frame, write, size] {
        self->m_queuedBytes -= size;
        self->Run([&](CRecord& record) { (record.*write)(frame); });
        return 0;
    };
    // Somebody waits for a record to begin. After that the thread needn't wake for each frame.
    const bool mayWait = HasBegun() && m_queuedBytes < kMaxQueuedBytes / 4;
    const bool posted = mayWait ? m_thread->PostLater(task) : m_thread->Post(task);
    if (!posted) m_queuedBytes -= size;
}

void CRecordSession::Begin() {
    if (m_turn) m_turn->Wait();
    // The application couldn't tell their bytes apart.
    if (settings.toSink && m_former && m_former->settings.toSink) m_former->WaitForEnd();
    // Once the former is Told, its thread no longer changes m_avc, so it can be copied without a
    // lock.
    if (m_former && m_former->m_state == State::Told) m_avc = m_former->m_avc;
    m_record = std::make_unique<CRecord>(settings,
                                         CRecord::Shared{m_sinks, formats, clock, counters, m_avc});
    if (!m_record->Open()) return End(true);
    Log("[Info] Muxer -- %d InnerStartMuxer, Stream:%d type:%d afmt:%d mp4Fragment:%d\n",
        settings.instance, settings.streams, int(settings.type), int(settings.separateAudio),
        settings.seconds);
    if (m_sinks.accepted) m_sinks.accepted(settings);
}

void CRecordSession::Run(const std::function<void(CRecord&)>& job) {
    // Frames still queued behind the end are dropped here.
    if (!m_record) return;
    job(*m_record);
    if (m_isOverrun || m_record->Failure()) return End(true);
    TellBegin();
}

// The mix makes its own silence.
void CRecordSession::FillPause(int periodMs) {
    if (!settings.fillSilence || settings.instance == -1) return;
    const int64_t last = lastAudioMs;
    const int64_t now = vumo_steady_ms();
    // No silence before the first sound. With a period of 100 ms, the last audio at 1000 and now
    // 1250, 250 ms are filled, and the next pause counts from 1250.
    if (last == 0 || now - last < periodMs) return;
    lastAudioMs = now;
    Run([&](CRecord& record) { record.FillPause(now - last, now); });
}

void CRecordSession::TellBegin() {
    const bool isFormerOpen = m_former && m_former->m_state != State::Told;
    // Held back until the former is Told or its time is up; Run() tries again after each job.
    if (!m_tellsBegin || (isFormerOpen && Clock::now() < m_formerTime)) return;
    m_tellsBegin = false;
    if (m_onBegun) m_onBegun(settings);
}

void CRecordSession::End(bool isTold) {
    // A second end, such as Finish() after a failure, does nothing.
    if (!m_record) return;
    m_state = State::Closing;
    // Afterwards the former is Told or its time has passed, so TellBegin() can't hold back the
    // begin, which thus comes before the end.
    if (m_former) m_former->WaitForEnd(m_formerTime);
    TellBegin();
    Log("[Info] Muxer -- %d DoStopMuxer.\n", settings.instance);
    m_record->Close();
    // Read after Close(), which can fail too.
    RecordEnd end = m_record->Failure().value_or(kRecordEndedWell);
    if (m_isOverrun && end == kRecordEndedWell) end = kRecordWriteFailed;
    m_record.reset();
    if (settings.closeBeside) settings.closeBeside();
    // Set before the callback, in which IsClosed() is therefore true.
    m_state = State::Closed;
    if (isTold && m_sinks.ended) m_sinks.ended(settings, end);
    m_former.reset();
    // The path is given up only after the files are closed, and Told comes last, when nothing is
    // left to do.
    m_turn.reset();
    SetTold();
}

}  // namespace AVE
