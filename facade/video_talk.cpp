/*
 * Carries video talk requests in both directions and translates between the sequence numbers the
 * application uses and the request IDs the room uses. Calls of the application are posted to
 * m_main and handed to the room there; the room's reports look up their request by ID and are told
 * to the application by number. Own requests wait in m_sent until they are cancelled or all
 * members have answered, those of others in m_received until they are answered or withdrawn. Both
 * kinds draw their numbers from the same sequence, and a report on an unknown request is not
 * passed on.
 */
#include "facade/video_talk.h"

#include <utility>

#include "facade/log.h"
#include "facade/room_texts.h"

namespace VUMO::TIVORA {
namespace {

constexpr char kTag[] = "CRImpl";
constexpr int kFailed = -1;

}  // namespace

// --- Own requests ---

int VideoTalk::Request(const ROOM::VumoUser* members, unsigned count, const char* content) {
    auto ids = UserIDs(members, count);
    if (!content || !members) {
        TV_LOG(ESYSLOG_ERROR, "[RequestVideoTalk] invalid");
        return -1;
    }
    if (!ids) {
        TV_LOG(ESYSLOG_ERROR, "[RequestVideoTalk] member userId is too long");
        return -1;
    }
    // Taken here and not in the job, because the caller gets it back at once; later callbacks name
    // the request by it.
    const int seq = int(m_main.NextSeq());
    m_main.Post([this, seq, ids = std::move(*ids), content = std::string(content)] {
        DoRequest(seq, ids, content);
    });
    return seq;
}

void VideoTalk::DoRequest(int seq, const std::vector<std::string>& members,
                          const std::string& content) {
    ROOM::IVumoRoom* const room = m_room.Get();
    if (!room) return;
    char id[kRequestIDSize] = {};
    const bool isTaken = room->RequestVideoTalk(Pointers(members).data(), unsigned(members.size()),
                                                content.c_str(), id, sizeof id);
    TV_LOG(ESYSLOG_NOTICE, "[RequestVideoTalk] requestSeq %d", seq);
    // Nothing is stored for a request the room did not take, so cancelling this number later ends
    // in kFailed too.
    if (!isTaken) {
        TV_LOG(ESYSLOG_ERROR, "[VumoChatRoom::RequestVideoTalk] send request error");
        return m_callbacks.Tell(&IChatRoomCallback::OnSendRequestVideoTalk, kFailed, seq);
    }
    TV_LOG(ESYSLOG_NOTICE, "[VumoChatRoom::RequestVideoTalk] seq %d, requestId %s", seq, id);
    m_sent.Add(seq, id, {members});
}

// The request stays also after a failure: it may be cancelled.
void VideoTalk::OnRequestSent(int error, const char* requestID) {
    auto* const request = requestID ? m_sent.Find(requestID) : nullptr;
    if (!request) TV_LOG(ESYSLOG_ERROR, "[OnSendRequestVideoTalk] REQ NOT FOUND");
    // The exchange lets a single report through. If an answer came first, OnAnswer() has set the
    // flag and told of success, and this report stays silent.
    if (request) ReportSent(error, request->seq, std::exchange(request->details.isReported, true));
}

// Takes the old flag by value, since the request may be erased by now.
void VideoTalk::ReportSent(int error, int seq, bool wasReported) {
    if (!wasReported) m_callbacks.Tell(&IChatRoomCallback::OnSendRequestVideoTalk, error, seq);
}

void VideoTalk::Cancel(int requestSeq) {
    m_main.Post([this, requestSeq] { DoCancel(requestSeq); });
}

// An unknown number, a missing room and a refusal by the room all end in kFailed. The members
// passed are those that have not answered yet, and the request stays until OnCancelSent() reports
// success.
void VideoTalk::DoCancel(int requestSeq) {
    const auto* const request = m_sent.Find(requestSeq);
    ROOM::IVumoRoom* const room = request ? m_room.Get() : nullptr;
    const bool isTaken = room && room->CancelVideoTalk(request->id.c_str(),
                                                       Pointers(request->details.members).data(),
                                                       unsigned(request->details.members.size()));
    if (!isTaken)
        return m_callbacks.Tell(&IChatRoomCallback::OnSendCancelVideoTalk, kFailed, requestSeq);
    TV_LOG(ESYSLOG_NOTICE,
           "[VumoChatRoom::CancelVideoTalk] send cancel requestSeq %d, requestId %s", requestSeq,
           request->id.c_str());
}

void VideoTalk::OnCancelSent(int error, const char* requestID) {
    auto* const request = requestID ? m_sent.Find(requestID) : nullptr;
    if (!request) return;
    const int seq = request->seq;
    // On an error the exchange is skipped, so the flag is left for a later report. On success a
    // request not yet reported is told first as sent, then as cancelled.
    const bool wasReported = error != 0 || std::exchange(request->details.isReported, true);
    if (error == 0) m_sent.Erase(request);
    ReportSent(0, seq, wasReported);
    m_callbacks.Tell(&IChatRoomCallback::OnSendCancelVideoTalk, error, seq);
}

// Each member answers once; the last answer ends the request.
void VideoTalk::OnAnswer(const char* requestID, const char* userID, const char* userName,
                         bool isAccepted) {
    TV_LOG(ESYSLOG_NOTICE,
           "[VumoChatRoom::OnRecvRespondVideoTalk] requestId %s, userId %s, result %d",
           Shown(requestID), Shown(userID), isAccepted);
    if (!requestID || !userID)
        TV_LOG(ESYSLOG_ERROR, "[VumoChatRoom::OnRecvRespondVideoTalk] Invalid");
    auto* const request = requestID && userID ? m_sent.Find(requestID) : nullptr;
    if (!request) return;
    std::vector<std::string>& members = request->details.members;
    const auto member = std::find(members.begin(), members.end(), userID);
    // Drops answers of users who were not asked and repeated ones. With a and b asked, a's answer
    // leaves b in the list; b's empties it, and the request is erased.
    if (member == members.end()) return;
    members.erase(member);
    const int seq = request->seq;
    const bool wasReported = std::exchange(request->details.isReported, true);
    if (members.empty()) m_sent.Erase(request);
    ReportSent(0, seq, wasReported);
    m_callbacks.Tell(&IChatRoomCallback::OnRecvRespondVideoTalk, seq, userID, userName, isAccepted);
}

// --- Requests of others ---

void VideoTalk::OnRequest(const char* requestID, const char* userID, const char* userName,
                          const char* content) {
    TV_LOG(ESYSLOG_NOTICE,
           "[VumoChatRoom::OnRecvRequestVideoTalk] requestId %s, userId %s, content %s",
           Shown(requestID), Shown(userID), Hidden(content));
    if (!requestID || !userID || !content) {
        TV_LOG(ESYSLOG_ERROR, "[VumoChatRoom::OnRecvRequestVideoTalk] Invalid");
        return;
    }
    const int seq = int(m_main.NextSeq());
    // Stored before the callback, so the number is already known when the application responds.
    // The user ID is kept because RespondVideoTalk() needs it.
    m_received.Add(seq, requestID, userID);
    m_callbacks.Tell(&IChatRoomCallback::OnRecvRequestVideoTalk, seq, userID, userName, content);
}

void VideoTalk::Respond(int respondSeq, bool accept) {
    m_main.Post([this, respondSeq, accept] { DoRespond(respondSeq, accept); });
}

// A taken answer is only logged; the application hears of its outcome through OnAnswerSent(), and
// the request stays in m_received until that reports success.
void VideoTalk::DoRespond(int respondSeq, bool accept) {
    const auto* const request = m_received.Find(respondSeq);
    ROOM::IVumoRoom* const room = request ? m_room.Get() : nullptr;
    const bool isTaken =
        room && room->RespondVideoTalk(request->id.c_str(), request->details.c_str(), accept);
    if (isTaken)
        TV_LOG(ESYSLOG_NOTICE, "[VumoChatRoom::RespondRequestVideoTalk] seq %d, requestId %s",
               respondSeq, request->id.c_str());
    else
        m_callbacks.Tell(&IChatRoomCallback::OnSendRespondVideoTalk, kFailed, respondSeq);
}

// After a failure the request can be answered again.
void VideoTalk::OnAnswerSent(int error, const char* requestID) {
    const auto* const request = requestID ? m_received.Find(requestID) : nullptr;
    if (!request) return;
    const int seq = request->seq;
    if (error == 0) m_received.Erase(request);
    m_callbacks.Tell(&IChatRoomCallback::OnSendRespondVideoTalk, error, seq);
}

void VideoTalk::OnCancel(const char* requestID, const char* userID, const char* userName) {
    TV_LOG(ESYSLOG_NOTICE, "[VumoChatRoom::OnRecvCancelVideoTalk] requestId %s, userId %s",
           Shown(requestID), Shown(userID));
    if (!requestID || !userID)
        TV_LOG(ESYSLOG_ERROR, "[VumoChatRoom::OnRecvCancelVideoTalk] Invalid");
    const auto* const request = requestID && userID ? m_received.Find(requestID) : nullptr;
    if (!request) return;
    const int seq = request->seq;
    // Erased before the callback: responding to this number from now on ends in kFailed.
    m_received.Erase(request);
    m_callbacks.Tell(&IChatRoomCallback::OnRecvCancelVideoTalk, seq, userID, userName);
}

// Drops the requests without telling the application. Reports on old IDs then find nothing, and
// Cancel() or Respond() with an old number ends in kFailed.
void VideoTalk::Forget() {
    m_sent.Clear();
    m_received.Clear();
}

}  // namespace VUMO::TIVORA
