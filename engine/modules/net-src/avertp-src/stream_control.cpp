/*
 * Plays a stream over a session: Start parses the URL and opens the session, OnEstablished asks
 * for the stream, and the server's commands become calls of IEvents. The reason for the end is
 * gathered in m_end, which is set before the session is closed from here and reported by OnClosed.
 * Both the play's data and the events belong to the connection's thread, so Start touches that
 * data only after Stop has returned.
 */
#include "engine/modules/net-src/avertp-src/stream_control.h"

#include "engine/framework/log.h"

namespace AVE {
namespace {

constexpr uint16_t kDefaultPort = 8123;

// Commands that are sent again can overtake newer ones.
bool TakeNewer(std::optional<uint32_t>& last, std::span<const uint8_t> packet) {
    const uint32_t number = ReadCommandHeader(packet).number;
    // A repeated command gives 0 and an older one less: after 7, both 7 and 6 are refused and 9 is
    // taken. The first one is taken whatever its number.
    if (last && ElapsedMs(*last, number) <= 0) return false;
    last = number;
    return true;
}

}  // namespace

CAveRtpCtrl::CAveRtpCtrl(IEvents& events, std::unique_ptr<CClientConn> connection,
                         CCSConn::Settings settings)
    : m_events(events),
      m_session(std::move(connection),
                {
                    .established = [this](const SessionInfo& info) { OnEstablished(info); },
                    .failed = [this](CCSConn::Alarm alarm) { OnFailed(alarm); },
                    .closed = [this] { OnClosed(); },
                    .media = [this](auto packet) { m_events.OnMedia(packet); },
                    .heartbeatSent = [this] { m_events.OnHeartbeatSent(); },
                    .heartbeatReply =
                        [this](const HeartbeatReply& reply) { m_events.OnHeartbeatReply(reply); },
                },
                std::move(settings)) {
    Log("[DEBUG] avertp: init\n");
    m_session.Register(kCommandPlayBegin, [this](auto packet) { OnPlayBegin(packet); });
    m_session.Register(kCommandPublishBegin, [this](auto) { OnPublishBegin(); });
    for (const Command denial : {kCommandPlayDenied, kCommandPublishDenied})
        m_session.Register(denial, [this](auto packet) { OnPlayDenied(packet); });
    m_session.Register(kCommandStreamBegin, [this](auto) { m_events.OnStreamBegin(); });
    m_session.Register(kCommandStreamEnd, [this](auto) { m_events.OnStreamEnd(); });
    m_session.Register(kCommandStreamNotice, [](auto) {});
    m_session.Register(kCommandStreamStatus, [this](auto packet) { OnStatus(packet); });
    m_session.Register(kCommandMetadata, [this](auto packet) { OnMetadata(packet); });
    m_session.Register(kCommandSinkAbility, [this](auto packet) { OnSinkAbility(packet); });
}

void CAveRtpCtrl::SetChannelIndex(int index) {
    m_channelIndex = index;
    m_session.SetChannelIndex(index);
}

int CAveRtpCtrl::Start(const std::string& url, const char* address) {
    Stop();
    // Nothing has been started yet, so no OnPlayEnd follows this error.
    if (m_url.Parse(url) != 0) return -1;
    // Stands until OnEstablished clears it, so a connection that closes before then is reported as
    // refused.
    m_end = PlayEnd::kSessionRefused;
    m_endText.clear();
    m_status = {};
    // A number kept from the last play could make TakeNewer refuse the first status or size of
    // this one.
    m_statusNumber.reset();
    m_metadataNumber.reset();
    const int port = m_url.GetPort() > 0 ? m_url.GetPort() : kDefaultPort;
    return m_session.Start(address && *address ? address : m_url.GetHost(),
                           static_cast<uint16_t>(port), "avertp-play");
}

void CAveRtpCtrl::Stop() {
    // OnClosed reads this on the connection's thread while the session stops, hence the atomic. It
    // may be cleared afterwards because no event comes once the session's Stop has returned. Start
    // passes here too, so a play that it replaces ends as kStopped.
    m_stopping = true;
    m_session.Stop();
    m_stopping = false;
}

void CAveRtpCtrl::OnEstablished(const SessionInfo& info) {
    // From now on an empty reason means that the play is in order; if the connection closes like
    // that, OnClosed reports kClosedByServer.
    m_end.reset();
    m_events.OnSession(info);
    Log("[DEBUG] avertp: send play cmd Channel_Index:%d\n", m_channelIndex);
    if (m_requestsKeyFrame) m_session.SendCommand(RequestPosterCommand());
    m_session.SendCommand(PlayCommand({.application = m_url.GetApp(),
                                       .stream = m_url.GetStream(),
                                       .query = m_url.GetQuery()}),
                          [this](int result) { OnPlayResult(result); });
}

void CAveRtpCtrl::OnPlayResult(int result) {
    if (result == 0) {
        Log("[DEBUG] avertp: play success Channel_Index:%d\n", m_channelIndex);
        return;
    }
    if (result == CCSCmdSender::kReset) return;  // the play has ended already
    Log("[DEBUG] avertp: play cmd error [%d] Channel_Index:%d\n", result, m_channelIndex);
    // The reason must be in place before Close, as OnClosed reads it later.
    m_end = PlayEnd::kPlayFailed;
    m_session.Close();
}

void CAveRtpCtrl::OnPublishBegin() {
    constexpr uint8_t kRequestLimit = 5;
    constexpr uint8_t kMaxRequestLimit = 20;
    Log("[INFO] avertp: publish begin\n");
    m_end.reset();
    // Any size will do.
    Log("[Info] cs_conn: send video target resolution: [%dx%d]\n", 0, 0);
    m_session.SendCommand(MetadataCommand(0, 0));
    m_session.SendCommand(SinkAbilityCommand(kRequestLimit, kMaxRequestLimit));
}

void CAveRtpCtrl::OnPlayDenied(std::span<const uint8_t> packet) {
    constexpr size_t kMaxText = 512;
    CPacketReader body = CommandBody(packet);
    body.U32();  // the server's own code
    const auto text = body.Blob();
    m_endText.clear();
    // A text of 512 bytes is kept and one of 513 is left out whole; the play ends as denied either
    // way.
    if (text.size() > kMaxText)
        Log("DoDecodeField error -- buffer small\n");
    else
        m_endText.assign(text.begin(), text.end());
    Log("[INFO] avertp: publish/play denied[%.*s] Channel_Index:%d\n",
        static_cast<int>(m_endText.size()), reinterpret_cast<const char*>(m_endText.data()),
        m_channelIndex);
    m_end = PlayEnd::kPlayDenied;
    m_session.Close();
}

void CAveRtpCtrl::OnPlayBegin(std::span<const uint8_t> packet) {
    m_events.OnPlayBegin();
    // Shares its number with OnStatus, so a play begin that comes late or twice can't put an old
    // status over a newer one. The event above is sent regardless.
    if (TakeNewer(m_statusNumber, packet)) ReadStatus(packet, true);
}

void CAveRtpCtrl::OnStatus(std::span<const uint8_t> packet) {
    if (TakeNewer(m_statusNumber, packet)) ReadStatus(packet, false);
}

// The body holds up to two pairs of device and state, then one detail byte for each device that is
// off. The bytes 1, 0, 0, 1, 7 say camera off, microphone on, camera detail 7. A device that isn't
// named keeps its earlier state.
void CAveRtpCtrl::ReadStatus(std::span<const uint8_t> packet, bool first) {
    enum Device { kMicrophone, kCamera };
    constexpr uint8_t kUnknown = 255;
    CPacketReader body = CommandBody(packet);
    for (int i = 0; i < 2 && body.Left() >= 2; ++i) {
        const uint8_t device = body.U8();
        const bool on = body.U8() != 0;
        if (device == kCamera) m_status.cameraOn = on;
        if (device == kMicrophone) m_status.microphoneOn = on;
    }
    const auto readDetail = [&](bool on) -> uint8_t {
        if (on) return 0;
        // Older or shorter bodies may lack the byte; 255 then stands for an unknown reason.
        return body.Left() > 0 ? body.U8() : kUnknown;
    };
    // The camera's detail comes first in the body, so these two lines can't change places.
    m_status.cameraDetail = readDetail(m_status.cameraOn);
    m_status.microphoneDetail = readDetail(m_status.microphoneOn);
    m_events.OnStreamStatus(m_status, first);
}

void CAveRtpCtrl::OnMetadata(std::span<const uint8_t> packet) {
    CPacketReader body = CommandBody(packet);
    const auto width = static_cast<int32_t>(body.U32());
    const auto height = static_cast<int32_t>(body.U32());
    // Ok is tested first so that a body cut short doesn't use up its number and block a whole one.
    if (body.Ok() && TakeNewer(m_metadataNumber, packet)) m_events.OnPictureSize(width, height);
}

void CAveRtpCtrl::OnSinkAbility(std::span<const uint8_t> packet) {
    CPacketReader body = CommandBody(packet);
    const int limit = body.U8();
    const int maximum = body.U8();
    if (!body.Ok()) return;
    Log("[Info] ave_rtp_src: ability of conneced sink: [arq pkt limit:%d, max:%d]\n", limit,
        maximum);
    // Only the limit is passed on; the maximum is just logged.
    m_events.OnRequestLimit(limit);
}

void CAveRtpCtrl::OnFailed(CCSConn::Alarm alarm) {
    switch (alarm) {
        case CCSConn::Alarm::kNoHello:
            m_end = PlayEnd::kNoHello;
            break;
        case CCSConn::Alarm::kNoSession:
            m_end = PlayEnd::kNoSession;
            break;
        case CCSConn::Alarm::kNoHeartbeat:
            // A reason that is already known, such as a denial while the connection is still
            // closing, is kept. The two cases above must overwrite instead, because m_end still
            // holds kSessionRefused from Start.
            if (!m_end) m_end = PlayEnd::kNoHeartbeat;
            break;
        case CCSConn::Alarm::kFrozen:
            if (!m_end) m_end = PlayEnd::kFrozen;
            break;
    }
}

void CAveRtpCtrl::OnClosed() {
    // A stop asked for here outweighs any reason recorded before.
    const PlayEnd end = m_stopping ? PlayEnd::kStopped : m_end.value_or(PlayEnd::kClosedByServer);
    m_events.OnPlayEnd(end, end == PlayEnd::kPlayDenied ? m_endText : std::vector<uint8_t>());
}

}  // namespace AVE
