/*
 * Takes one play through the lines of its stream and keeps the shared PlayStreamInfo in step with
 * what the engine was told. StartFirstLine() begins with the first line; StartAgain() tries the
 * same line or the next one under a new veSeq and stops the channel if that fails. To wait between
 * tries, a caller takes the delay from CountFailedStart() and passes the retry to RunLater(),
 * which drops it if Forget() or another start came in between.
 */
#include "av/live/engine_play.h"

#include <utility>

#include "av/dispatch/url_template.h"
#include "av/live/play_retry.h"
#include "av/net/log_url.h"
#include "av/settings/av_context.h"
#include "av/settings/av_setting.h"
#include "base/log.h"
#include "base/names.h"
#include "base/queue_runner.h"
#include "base/task_io.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "PlayChannel";

}  // namespace

bool EnginePlay::Start(const char* caller, const char* ip) {
    // Only 0 counts as started. Use() answers -1 without an engine, so that case leaves
    // m_isRunning false just like a refusal.
    m_isRunning = m_engine.Use(caller, [&](auto& engine) {
        return engine.StartPlay(m_stream.engineUrl.c_str(), m_stream.channelIndex, ip,
                                m_stream.veSeq, m_stream.streamId.c_str());
    }) == 0;
    return m_isRunning;
}

bool EnginePlay::StartFile(const char* caller) {
    return Start(caller, nullptr);
}

void EnginePlay::Stop(const char* caller) {
    // Cleared whatever the engine answers, so StopIfRunning() doesn't stop the same play twice.
    m_isRunning = false;
    m_engine.Use(caller, [&](auto& engine) { return engine.StopPlay(m_stream.channelIndex); });
}

void EnginePlay::StopIfRunning(const char* caller) {
    if (m_isRunning) Stop(caller);
}

void EnginePlay::SetEngineUrl(const IPInfo& line) {
    // Built afresh from the current line, so a port set for an earlier line doesn't stay in the
    // URL.
    m_stream.engineUrl = m_stream.GetCurrentUrl();
    if (line.type == "ultra_src")
        m_stream.engineUrl = SetUrlPort(m_stream.engineUrl, line.port);  // if it names one
}

bool EnginePlay::StartLine(const char* caller, const IPInfo& line) {
    // An empty address goes to the engine as null, the same as for a file.
    return Start(caller, line.ip.empty() ? nullptr : line.ip.c_str());
}

EnginePlay::Outcome EnginePlay::StartFirstLine() {
    m_stream.dwNextUrlIndex = 0;
    // Emptied so that an empty URL further down means that no line was found, and not that one is
    // left from an earlier play.
    m_stream.engineUrl.clear();
    IPInfo line;
    if (m_stream.MoveToNextLine()) {
        line = m_stream.GetCurrentIPInfo();
        SetEngineUrl(line);
    }
    // Reported before the checks, so a play without a line leaves an event too, with empty values.
    m_reports.AddEvent("StartingEngine",
                       {{"type", line.type}, {"ip", line.ip}, {"url", m_stream.engineUrl}});
    if (m_stream.engineUrl.empty()) return Outcome::NoLine;
    if (!StartLine("PlayChannel::StartRecv", line)) return Outcome::Refused;
    TV_LOG(ESYSLOG_NOTICE,
           "[PlayChannel::StartRecv], start recv chn: %d, type: %s, ip: %s, port: %s, url: %s",
           m_stream.channelIndex, line.type.c_str(), line.ip.c_str(), line.port.c_str(),
           LogUrl(m_stream.engineUrl).c_str());
    return Outcome::Started;
}

bool EnginePlay::StartAgain(bool currentLine) {
    // The next play must not be led to the same servers.
    if (!currentLine) GetSetting().ClearCachedDispatchResults();
    if (currentLine || m_stream.MoveToNextLine()) {
        const IPInfo line = m_stream.GetCurrentIPInfo();
        // A first start accepts a line without an address, a retry doesn't: it goes to the failure
        // below without looking at further lines.
        if (!line.ip.empty()) {
            // Raised before the engine gets it. If it goes from 4 to 5, late notices of the failed
            // start still carry 4, and a job that RunLater() queued at 4 is dropped.
            ++m_stream.veSeq;
            SetEngineUrl(line);
            TV_LOG(ESYSLOG_NOTICE,
                   "[PlayChannel::RetryRecv], chn: %d, retry current line: %s, ip: %s, type: %s, "
                   "url: %s",
                   m_stream.channelIndex, BoolToString(currentLine), line.ip.c_str(),
                   line.type.c_str(), LogUrl(m_stream.engineUrl).c_str());
            if (StartLine("PlayChannel::RetryRecv", line)) {
                TV_LOG(ESYSLOG_NOTICE,
                       "[PlayChannel::RetryRecv], start recv, type: %s, ip: %s, port: %s, url: %s",
                       line.type.c_str(), line.ip.c_str(), line.port.c_str(),
                       LogUrl(m_stream.engineUrl).c_str());
                m_reports.NotifyLiveEvent(kPlayTriedAgain);
                m_reports.AddEvent("RetryStartingEngine",
                                   {{"TryNewLine", BoolToString(!currentLine)},
                                    {"type", line.type},
                                    {"ip", line.ip},
                                    {"url", m_stream.engineUrl}});
                return true;
            }
        }
    } else {
        TV_LOG(ESYSLOG_ERROR, "[PlayChannel::RetryRecv] NO OTHER OPTION %s, ABORT",
               m_stream.streamId.c_str());
    }
    TV_LOG(ESYSLOG_ERROR, "[PlayChannel::RetryRecv], failed.");
    // Called even though this try started nothing, because the channel may still be busy with the
    // earlier start.
    Stop("PlayChannel::RetryRecv");
    return false;
}

void EnginePlay::RunLater(uint32_t delayMs, std::function<void()> job) {
    BASE::CVumoQueueRunner::PostDelayedTask(
        GetAVScope(),
        [this, current = std::weak_ptr(m_current), veSeq = m_stream.veSeq, job = std::move(job)] {
            // Must come first: m_current also goes when this object is destroyed, and then
            // m_stream can't be touched any more.
            if (current.expired()) return;
            if (veSeq == m_stream.veSeq) return job();
            TV_LOG(ESYSLOG_NOTICE,
                   "[PlayChannel::RetryRecvWithDelay] veSeq not matched, old veSeq: %u, current "
                   "veSeq: %u",
                   veSeq, m_stream.veSeq);
        },
        GetMainTask(), delayMs);
}

void EnginePlay::Forget() {
    // Letting go of the old pointer makes the weak ones in waiting jobs expire, though veSeq stays
    // the same. The new one serves the jobs to come.
    m_current = std::make_shared<char>();
    ForgetFailedStarts();
}

uint32_t EnginePlay::CountFailedStart() {
    if (m_stream.bHasNotifyStarted) ++m_stream.engineFailCount;
    // The count is passed as it was before this failure: 0 for the first, then 1, 2 and so on
    // until ForgetFailedStarts().
    return DelayAfterFailedStart(m_stream, m_failedStarts++);
}

}  // namespace VUMO::AV
