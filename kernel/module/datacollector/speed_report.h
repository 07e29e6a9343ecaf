// One quality report under construction: gathers samples until it is full, old, or somebody else's,
// and becomes a packet. On one thread.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "av/settings/av_setting.h"
#include "kernel/module/datacollector/speed_samples.h"

namespace VUMO::AV {

// Who reports, as the settings know him.
struct SpeedReportSender {
    static SpeedReportSender Current();
    uint32_t appID = 0;
    AppSignature signature;
    std::string userID;
};

class SpeedReport {
public:
    void Add(CChargeInfo sample);
    void Add(CPublishQualityInfo sample) { AddQuality(m_publishes, std::move(sample)); }
    void Add(CPlayQualityInfo sample) { AddQuality(m_plays, std::move(sample)); }

    void Add(CHardwareInfo sample) { m_hardware.push_back(sample); }

    // Whose samples these are, as far as that wasn't known yet. False: they are somebody else's.
    bool SetSender(const SpeedReportSender& sender);

    bool IsEmpty() const { return m_beginTime == kNoTime; }
    uint32_t BeginTime() const { return m_beginTime; }
    bool IsDue(uint32_t now) const;

    // "" when nobody was logged in. `lastChargeTime`, of the report before, moves on to this one's.
    std::string ToPb(uint32_t& lastChargeTime) const;
    // Tells what it holds.
    void Log(uint32_t lastChargeTime) const;

private:
    static constexpr uint32_t kNoTime = 0xFFFFFFFF;
    template <class Sample>
    using Streams = std::map<std::string, std::vector<Sample>>;

    uint32_t ChargeGap(uint32_t lastChargeTime) const;
    template <class Sample>
    void LogStreams(const char* kind, const Streams<Sample>& streams) const;
    void Take(uint32_t time, uint32_t size);
    template <class Sample>
    void AddQuality(Streams<Sample>& streams, Sample sample);
    template <class Sample, class AddStream>
    void WriteStreams(const Streams<Sample>& streams, AddStream addStream) const;
    uint32_t Relative(uint32_t time) const { return time > m_beginTime ? time - m_beginTime : 0; }

    uint32_t m_beginTime = kNoTime;
    uint32_t m_size = 0;
    SpeedReportSender m_sender;
    uint32_t m_netType = 0;
    uint32_t m_bizType = 0;
    std::vector<CHardwareInfo> m_hardware;
    std::vector<CChargeInfo> m_charges;
    Streams<CPublishQualityInfo> m_publishes;
    Streams<CPlayQualityInfo> m_plays;
};

}  // namespace VUMO::AV
