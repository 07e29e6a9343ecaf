/*
 * Gathers samples of one sender and writes them as a protobuf head and event. Quality samples are
 * grouped by stream and address, charge samples stay in one list, and most times are written
 * relative to the report's begin. Building a packet changes nothing in the report, so it can be
 * stored after each sample and built again on closing. The caller has to settle the sender before
 * adding, and passes in the last charge time that links one report to the next.
 */
#include "kernel/module/datacollector/speed_report.h"

#include <arpa/inet.h>

#include <algorithm>
#include <optional>
#include <span>

#include "av/settings/av_context.h"
#include "base/encoding.h"
#include "base/log.h"
#include "base/md5.h"
#include "kernel/module/datacollector/protocol/speed_log.pb.h"
#include "kernel/module/datacollector/speed_packet.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "DC";
constexpr uint32_t kMaxSize = 8192;
constexpr uint32_t kMaxAgeSec = 60;
// Estimates per sample, not measured sizes. Against kMaxSize a report of charge samples alone is
// full at the 86th (8256), one of quality samples alone at the 114th (8208).
constexpr uint32_t kChargeSize = 96, kQualitySize = 72;
constexpr uint32_t kMaxChargeGapSec = 180;

// Sixteen raw bytes, made from the app ID and begin time in decimal and up to 16 signature bytes
// in hex. The same three inputs give the same ID, so a packet built again keeps it unless an older
// sample has moved the begin time.
std::string ReportID(uint32_t beginTime, uint32_t appID, const AppSignature& signature) {
    const size_t length = std::min<size_t>(signature.size(), 16);
    const std::string text = std::to_string(appID) + std::to_string(beginTime) +
                             HexEncodeToString(signature.data(), uint32_t(length)).str();
    std::string digest(16, '\0');
    vumomd5_digest(reinterpret_cast<uint8_t*>(digest.data()), text.data(), text.size());
    return digest;
}

// The first number in the lowest byte.
std::optional<uint32_t> ReadIpv4(const std::string& ip) {
    in_addr address{};
    if (inet_pton(AF_INET, ip.c_str(), &address) != 1) return std::nullopt;
    return le32toh(address.s_addr);
}

// The last figure goes to field 100, those before it to fields 1 onwards: of five figures, four
// fill 1 to 4 and the fifth fills 100. There must be at least one and at most twelve, or the
// accesses run out of bounds.
void SetFigures(proto_speed_log::QualitySample& to, std::span<const uint32_t> figures) {
    using Sample = proto_speed_log::QualitySample;
    static constexpr void (Sample::*kSetters[])(uint32_t) = {
        &Sample::set_figure_1, &Sample::set_figure_2,  &Sample::set_figure_3, &Sample::set_figure_4,
        &Sample::set_figure_5, &Sample::set_figure_6,  &Sample::set_figure_7, &Sample::set_figure_8,
        &Sample::set_figure_9, &Sample::set_figure_10, &Sample::set_figure_11};
    for (size_t i = 0; i + 1 < figures.size(); ++i) {
        const auto set = kSetters[i];
        (to.*set)(figures[i]);
    }
    to.set_figure_100(figures.back());
}

}  // namespace

SpeedReportSender SpeedReportSender::Current() {
    const Setting& setting = GetSetting();
    return {setting.GetAppID(), setting.GetAppSign(), setting.GetUserID()};
}

// Fills gaps, then compares. A report begun before login takes over the user ID that comes with a
// later sample; after that, another ID or an empty one gives false, and the caller must close the
// report first. The signature isn't compared.
bool SpeedReport::SetSender(const SpeedReportSender& sender) {
    if (m_sender.appID == 0) m_sender = {sender.appID, sender.signature, m_sender.userID};
    if (m_sender.userID.empty()) m_sender.userID = sender.userID;
    return m_sender.appID == sender.appID && m_sender.userID == sender.userID;
}

void SpeedReport::Take(uint32_t time, uint32_t size) {
    const Setting& setting = GetSetting();
    // Asked before the begin time is set, which ends the empty state. Network and business type
    // are thus those of the first sample, even if they change later.
    if (IsEmpty()) {
        m_netType = setting.netType.Get();
        m_bizType = Setting::GetBizType();
    }
    // Samples may come out of order, so the earliest counts. The mark for "empty" is the largest
    // value, which lets the first time replace it.
    m_beginTime = std::min(m_beginTime, time);
    m_size += size;
}

void SpeedReport::Add(CChargeInfo sample) {
    Take(sample.time, kChargeSize);
    m_charges.push_back(std::move(sample));
}

template <class Sample>
void SpeedReport::AddQuality(Streams<Sample>& streams, Sample sample) {
    Take(sample.time, kQualitySize);
    // Samples that differ in any of these parts go to separate streams. Room, device and address
    // flag aren't among them.
    const std::string key = sample.streamID + "_" + std::to_string(sample.key1) + "_" +
                            std::to_string(sample.key2) + "_" + std::to_string(sample.key3) + "_" +
                            sample.ip;
    streams[key].push_back(std::move(sample));
}
// Needed by the header's inline Add functions when they are used in other files.
template void SpeedReport::AddQuality(Streams<CPublishQualityInfo>&, CPublishQualityInfo);
template void SpeedReport::AddQuality(Streams<CPlayQualityInfo>&, CPlayQualityInfo);

bool SpeedReport::IsDue(uint32_t now) const {
    // Due after 61 seconds, not yet after 60. The caller must rule out an empty report first,
    // since its begin time is only a mark and would look old.
    return m_size > kMaxSize || now - m_beginTime > kMaxAgeSec;
}

// The first sample of a stream speaks for all of them.
template <class Sample, class AddStream>
void SpeedReport::WriteStreams(const Streams<Sample>& streams, AddStream addStream) const {
    for (const auto& [key, samples] : streams) {
        // A stream is created together with its first sample, so front() and back() have something
        // to return.
        const Sample& first = samples.front();
        auto& stream = *addStream();
        stream.set_begin_time(Relative(first.time));
        stream.set_end_time(Relative(samples.back().time));
        stream.set_stream_id(first.streamID);
        stream.set_key_1(first.key1);
        stream.set_key_2(first.key2);
        stream.set_key_3(first.key3);
        // Whatever doesn't parse as IPv4 is sent as text in the IPv6 field.
        if (const auto ipv4 = ReadIpv4(first.ip))
            stream.set_ipv4(*ipv4);
        else
            stream.set_ipv6(first.ip);
        stream.set_address_kind(first.addressFlag == 0 ? 1 : 2);
        stream.set_room_id(first.roomID);
        stream.set_device_id(first.deviceID);
        for (const Sample& sample : samples) SetFigures(*stream.add_samples(), sample.figures);
    }
}

// Since the last sample of the report before; 0 when that was too long ago to belong together.
uint32_t SpeedReport::ChargeGap(uint32_t lastChargeTime) const {
    // Needs at least one charge sample. After 1000, a first sample at 1030 gives 30, at 1180 still
    // 180, at 1181 it gives 0. One from before 1000 wraps to a huge number and so gives 0 as well.
    const uint32_t gap = lastChargeTime == 0 ? 0 : m_charges.front().time - lastChargeTime;
    return gap > kMaxChargeGapSec ? 0 : gap;
}

template <class Sample>
void SpeedReport::LogStreams(const char* kind, const Streams<Sample>& streams) const {
    if (streams.empty()) return;
    TV_LOG(ESYSLOG_NOTICE, "[CSpeedLogger::ToPb] %s infos map size: %u", kind,
           unsigned(streams.size()));
    for (const auto& [key, samples] : streams) {
        TV_LOG(ESYSLOG_NOTICE,
               "[CSpeedLogger::ToPb] %s infos key:%s, size: %u, begin time: %d, end time: %d", kind,
               key.c_str(), unsigned(samples.size()), int(Relative(samples.front().time)),
               int(Relative(samples.back().time)));
        const std::string& ip = samples.front().ip;
        // A colon marks an IPv6 address, which is expected not to parse; only other text is worth
        // a line.
        if (ip.find(':') == ip.npos && !ReadIpv4(ip))
            TV_LOG(ESYSLOG_NOTICE, "[CSpeedLogger::ToPb] ip %s convert to ipv4 is nullptr",
                   ip.c_str());
    }
}

void SpeedReport::Log(uint32_t lastChargeTime) const {
    if (!m_hardware.empty())
        TV_LOG(ESYSLOG_NOTICE,
               "[CSpeedLogger::ToPb] hardware infos size: %u, begin time: %d, end time: %d",
               unsigned(m_hardware.size()), int(Relative(m_hardware.front().time)),
               int(Relative(m_hardware.back().time)));
    LogStreams("publish", m_publishes);
    LogStreams("play", m_plays);
    if (m_charges.empty()) return;
    const uint32_t first = m_charges.front().time, gap = ChargeGap(lastChargeTime);
    // The two differ only when ChargeGap has cut the difference to 0, so this reports a jump but
    // not two equal times.
    if (lastChargeTime != 0 && gap != first - lastChargeTime)
        TV_LOG(ESYSLOG_WARNING,
               "[CSpeedLogger::ToPb] charge infos time jump last end time: %u, current begin "
               "time: %u, diff: %u",
               lastChargeTime, first, first - lastChargeTime);
    TV_LOG(ESYSLOG_NOTICE,
           "[CSpeedLogger::ToPb] charge infos size: %u, begin time: %d, end time: %d, "
           "timestamp_diff: %u",
           unsigned(m_charges.size()), int(Relative(first)), int(Relative(m_charges.back().time)),
           gap);
}

std::string SpeedReport::ToPb(uint32_t& lastChargeTime) const {
    // Returns before lastChargeTime is touched, so a report without a sender doesn't break the
    // link between those around it.
    if (m_sender.appID == 0 || m_sender.userID.empty()) return "";
    proto_speed_log::SpeedLogHead head;
    head.set_report_id(ReportID(m_beginTime, m_sender.appID, m_sender.signature));
    head.set_begin_time(m_beginTime);
    head.set_app_id(m_sender.appID);
    head.set_user_id(m_sender.userID);
    head.set_business_kind(m_bizType == 0 ? 1 : 2);

    proto_speed_log::QualityEvent event;
    proto_speed_log::HardwareInfos& hardware = *event.mutable_hardware_infos();  // always there
    if (!m_hardware.empty()) {
        hardware.set_begin_time(Relative(m_hardware.front().time));
        hardware.set_end_time(Relative(m_hardware.back().time));
    }
    for (const CHardwareInfo& sample : m_hardware) {
        proto_speed_log::HardwareInfo& info = *hardware.add_hardware_info();
        info.set_figure_1(sample.figures[0]);
        info.set_figure_2(sample.figures[1]);
        info.set_figure_3(sample.figures[2]);
        info.set_figure_4(sample.figures[3]);
    }
    event.set_net_type(m_netType);
    // Read at the time of packing, unlike the network type above, so a packet built again may
    // carry another mode.
    event.set_record_mode(GetSetting().recordMode.Get());
    WriteStreams(m_publishes, [&] { return event.add_publish_quality_infos(); });
    WriteStreams(m_plays, [&] { return event.add_play_quality_infos(); });

    proto_speed_log::ChargeInfos& charges = *event.mutable_charge_infos();
    // Without charge samples the message is still there but empty, and lastChargeTime stays with
    // the earlier report.
    if (!m_charges.empty()) {
        charges.set_begin_time(Relative(m_charges.front().time));
        charges.set_end_time(Relative(m_charges.back().time));
        charges.set_has_samples(1);
        charges.set_room_id(m_charges.front().roomID);
        // Has to precede the next assignment. With a report from 1030 to 1050 after one that ended
        // at 1000, this writes 30 and then hands on 1050.
        charges.set_timestamp_diff(ChargeGap(lastChargeTime));
        lastChargeTime = m_charges.back().time;
    }
    for (const CChargeInfo& sample : m_charges) {
        proto_speed_log::ChargeInfo& charge = *charges.add_charge_info();
        charge.set_flag(sample.flag);
        charge.set_audio_only_kbps(sample.audioOnlyKbps);
        for (const auto& [sides, count] : sample.resolutions) {
            proto_speed_log::ResolutionInfo& resolution = *charge.add_resolution_info();
            resolution.set_long_side(sides.first);
            resolution.set_short_side(sides.second);
            resolution.set_count(count);
        }
    }
    // Empty as well when serializing or compressing fails, so callers check the packet and not the
    // sender.
    return BuildReqFromPb(head, event);
}

}  // namespace VUMO::AV
