// Watches a play in the engine: judges each monitor cycle by what has arrived, tells the
// application how the stream fares and that it has begun, and says when its line is to be given up.
// On "mt".
#pragma once

#include <cstdint>
#include <functional>
#include <utility>

#include "av/dispatch/stream_info.h"
#include "av/live/engine_owner.h"
#include "av/live/play_meter.h"
#include "av/live/play_reports.h"
#include "av/live/play_retry.h"

namespace VUMO::AV {

class PlayWatch {
public:
    // Record and reports belong to the same owner and live as long.
    PlayWatch(EngineOwner& engine, PlayStreamInfo& stream, PlayReports& reports,
              std::function<const char*()> stateName)
        : m_stream(stream),
          m_reports(reports),
          m_stateName(std::move(stateName)),
          m_meter(engine, stream.channelIndex) {}

    // The engine was given the current line.
    void Restart(int64_t nowSec);
    // A cycle has passed. The engine may not have begun to play yet.
    LineRetry Check(bool hasBegun, int64_t nowSec);

    // Tells the statistics what has arrived since the engine's start.
    void ReportTotals();
    const AVE::PlayOutStatus& Last() const { return m_meter.Last(); }

private:
    void HandleData(LineInfo& line, int64_t nowSec);

    PlayStreamInfo& m_stream;
    PlayReports& m_reports;
    const std::function<const char*()> m_stateName;  // of the owner, for the log
    PlayMeter m_meter;
};

}  // namespace VUMO::AV
