/*
 * Asks the service at intervals whether the session still stands, and acts on the answer. Start
 * sets the timer, OnTimer calls Send, and OnAnswer passes the answer to Apply or HandleError.
 * While m_isFirst is set the timer fires once, after kFirstHeartBeatMs; Repeat clears it and
 * starts the regular interval. A success updates the session and goes on to the room's features.
 */
#include "room/heart_beat.h"

#include <algorithm>
#include <utility>

#include "av/net/http_center.h"
#include "base/log.h"

namespace VUMO::ROOM {
namespace {

constexpr char kTag[] = "RoomShow";
// Counted failures 1 to 3 after a success only repeat; the fourth reports the room lost.
constexpr int kMaxFailures = 4;

// The service's codes.
constexpr int kLoginAgain = 0x1007D1;
constexpr int kNotInRoom = 0x100069;

}  // namespace

void HeartBeat::Reset() {
    Stop();
    m_isFirst = true;
    m_isTaken = true;
    m_failCount = 0;
}

void HeartBeat::Start() {
    const uint32_t ms = m_isFirst ? kFirstHeartBeatMs : m_room.info.session.heartBeatMs;
    TV_LOG(ESYSLOG_NOTICE, "[StartRoomHeartBeat] time %u", ms);
    SetTimer(ms, 1, m_isFirst);
}

// While the first beat is unanswered, no other early one is started: three calls in a row set one
// timer.
void HeartBeat::SendSoon() {
    if (m_isFirst) return;
    BeginAnew();
    Start();
}

void HeartBeat::Stop() {
    TV_LOG(ESYSLOG_NOTICE, "[StopRoomHeartBeat]");
    KillTimer(kAllTimers);
}

void HeartBeat::Send() {
    const RoomSession& session = m_room.info.session;
    // The session ID is noted when the request leaves, to tell a late answer for an earlier
    // session from one for the present session.
    m_room.Ask({.path = "/tivora/hb",
                .name = "HeartBeat",
                .answerText = "[HeartBeat] error: %u, rsp: %s",
                .members = {{"tv_key", session.tvKey}}},
               [this, asked = session.sessionID](const RoomAnswer& answer) {
                   // The service may have forgotten a session that is logged out.
                   const bool isCurrent = asked == m_room.info.session.sessionID;
                   if (isCurrent && m_room.IsLoggedIn() && !m_room.isLeaving) OnAnswer(answer);
               });
}

void HeartBeat::OnAnswer(const RoomAnswer& answer) {
    TV_LOG(ESYSLOG_NOTICE, "[OnHeartBeat] %d", answer.result);
    const std::string roomID = answer.data["room_id"].GetStdString();
    // An answer that names another room is neither applied nor counted as a failure; one that
    // names none is taken.
    if (!roomID.empty() && roomID != m_room.info.session.roomID) return Repeat();
    if (answer.result != 0) return HandleError(answer.result);
    m_failCount = 0;
    m_isTaken = true;
    Apply(answer.data);
}

// The first one is sent alone. Once answered, however it went, the others follow at the session's
// interval: failures are counted, and some within seconds must not end the session.
void HeartBeat::Repeat() {
    if (!m_isFirst) return;
    m_isFirst = false;
    Start();
}

void HeartBeat::HandleError(int code) {
    if (code == kLoginAgain) {
        TV_LOG(ESYSLOG_NOTICE, "[OnHeartBeat] require to relogin, errorcode: %d", code);
        Stop();
        m_failCount = 0;
        // Comes before the change of m_isFirst below, because a login sent from here sets it
        // through OnLoginSent. The first wish for a login leaves m_isFirst alone; a second without
        // a success between them clears it, so the next beat waits for the full interval.
        m_events.loginAgain();
        // A service that takes none would be asked every few seconds.
        if (!std::exchange(m_isTaken, false)) m_isFirst = false;
        return;
    }
    // Many rooms share the number of requests a minute; the service wasn't even asked.
    if (code == BASE::kHttpFrequencyLimited) return Repeat();
    if (code == kNotInRoom) return m_events.lost(code, kRoomNotLoggedIn);
    if (++m_failCount < kMaxFailures) return Repeat();
    TV_LOG(ESYSLOG_ERROR, "[OnHeartBeat] try %d times, still failed", m_failCount);
    m_events.lost(code, kRoomPushRefused);
}

void HeartBeat::Apply(const AV::CVumoJson& data) {
    // Must come first: with m_isFirst still set, Start below would set the single early beat
    // instead of the new interval.
    Repeat();
    RoomSession& session = m_room.info.session;
    const int intervalMs = data["hb_interval"].GetInt();
    const int timeoutMs = data["hb_timeout"].GetInt();
    session.onlineCount = data["online_count"].GetInt();
    TV_LOG(ESYSLOG_NOTICE,
           "[OnHeartBeat] streamSeq: %d, userSeq: %d, onlineCount: %d, hb interval: %d",
           data["stream_seq"].GetInt(), data["user_seq"].GetInt(), session.onlineCount, intervalMs);
    // Negative values become 0 before the cast, as -5 would otherwise turn into 4294967291. A
    // positive interval below kMinHeartBeatMs is raised to it; 0 or less keeps the present one.
    const uint32_t wantedMs = std::max(uint32_t(std::max(intervalMs, 0)), kMinHeartBeatMs);
    if (intervalMs > 0 && wantedMs != session.heartBeatMs) {
        TV_LOG(ESYSLOG_NOTICE, "[OnHeartBeat] Change HeartBeat Interval, old: %d, new: %d",
               int(session.heartBeatMs), int(wantedMs));
        session.heartBeatMs = wantedMs;
        Start();
    }
    if (timeoutMs > 0 && uint32_t(timeoutMs) != session.heartBeatTimeoutMs) {
        TV_LOG(ESYSLOG_NOTICE, "[OnHeartBeat] server update heartbeat timeout, old: %d, new: %d",
               int(session.heartBeatTimeoutMs), timeoutMs);
        session.heartBeatTimeoutMs = uint32_t(timeoutMs);
    }

    // The callback or a feature may leave the room; once the stay differs, the remaining features
    // no longer get this data.
    const uint64_t stay = m_room.stay;
    const std::string roomID = session.roomID;
    if (session.onlineCount != 0)
        m_room.callbacks.OnUpdateOnlineCount(session.onlineCount, roomID.c_str());
    for (RoomFeature* feature : m_room.features)
        if (stay == m_room.stay) feature->OnHeartBeat(data);
}

}  // namespace VUMO::ROOM
