// The engine's side of one play: starts it on one line of the stream after another, and stops it.
// On "mt". Each start has a number, so that notices of an earlier one can be told apart.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include "av/dispatch/stream_info.h"
#include "av/live/engine_owner.h"
#include "av/live/play_reports.h"

namespace VUMO::AV {

class EnginePlay {
public:
    enum class Outcome { Started, NoLine, Refused };

    // Record and reports belong to the same owner and live as long.
    EnginePlay(EngineOwner& engine, PlayStreamInfo& stream, PlayReports& reports)
        : m_engine(engine), m_stream(stream), m_reports(reports) {}

    Outcome StartFirstLine();
    // On the same line or the next one. False: nothing plays any more.
    bool StartAgain(bool currentLine);
    bool StartFile(const char* caller);
    void Stop(const char* caller);
    // Also what the channel has played before, until something else or nothing is to be played.
    void StopIfRunning(const char* caller);

    // How long to wait until the next one.
    uint32_t CountFailedStart();
    void ForgetFailedStarts() { m_stream.engineFailCount = m_failedStarts = 0; }
    // Runs the job unless the play is given up or started again meanwhile.
    void RunLater(uint32_t delayMs, std::function<void()> job);
    // The play is given up, though the engine may go on until it gets another.
    void Forget();

private:
    void SetEngineUrl(const IPInfo& line);
    bool StartLine(const char* caller, const IPInfo& line);
    bool Start(const char* caller, const char* ip);

    EngineOwner& m_engine;
    PlayStreamInfo& m_stream;
    PlayReports& m_reports;
    bool m_isRunning = false;
    uint32_t m_failedStarts = 0;                                 // since the last play begin
    std::shared_ptr<char> m_current = std::make_shared<char>();  // jobs hold it weakly
};

}  // namespace VUMO::AV
