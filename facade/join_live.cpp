/*
 * Sends join-live signals through the room and matches what comes back with the numbers given to
 * the application. An operation takes its number at once and posts the work; on the main task,
 * m_sent then pairs that number with the room's request ID until OnSent() or OnAnswer() settles
 * it. Signals from other users go the opposite way: they are put in m_received under a new number,
 * by which an answer finds the request ID again. Forget() empties both.
 */
#include "facade/join_live.h"

#include "facade/log.h"

namespace VUMO::TIVORA {
namespace {

constexpr char kTag[] = "TVImpl";
constexpr int kNotSent = -1;
constexpr int kAccepted = 0;
constexpr int kRefused = 1;

}  // namespace

// --- Sending ---

int JoinLive::Request() {
    return Send(Signal::Request, "");
}

int JoinLive::Invite(const char* userID) {
    TV_LOG(ESYSLOG_NOTICE, "[VumoTivoraImpl::InviteJoinLive] userID: %s", Shown(userID));
    return Send(Signal::Invite, userID);
}

int JoinLive::End(const char* userID) {
    TV_LOG(ESYSLOG_NOTICE, "[VumoTivoraImpl::EndJoinLive] userID: %s", Shown(userID));
    return Send(Signal::End, userID);
}

int JoinLive::Send(Signal signal, const char* userID) {
    // Only null is refused: Request() has no user to name and passes an empty text.
    if (!userID) return -1;
    const int seq = int(m_main.NextSeq());
    // The job gets its own copy of the ID, since the caller's text may be gone when it runs.
    m_main.Post([this, seq, signal, userID = std::string(userID)] { DoSend(seq, signal, userID); });
    return seq;
}

void JoinLive::DoSend(int seq, Signal signal, const std::string& userID) {
    ROOM::IVumoRoom* const room = m_room.Get();
    if (!room) return;
    char id[kRequestIDSize] = {};
    const bool isTaken = signal == Signal::Request ? room->RequestJoinLive(id, sizeof id)
                         : signal == Signal::Invite
                             ? room->InviteJoinLive(userID.c_str(), id, sizeof id)
                             : room->EndJoinLive(userID.c_str(), id, sizeof id);
    if (signal == Signal::Invite)
        TV_LOG(ESYSLOG_NOTICE, "[VumoTivoraImpl::InviteJoinLive] seq: %d, reqID: %s", seq, id);
    else if (signal == Signal::Request && isTaken)
        TV_LOG(ESYSLOG_NOTICE, "[VumoTivoraImpl::RequestJoinLive] seq: %d, reqID: %s", seq, id);
    else if (signal == Signal::Request)
        TV_LOG(ESYSLOG_ERROR, "[VumoTivoraImpl::RequestJoinLive] send cmd error");
    // The room has written its request ID into the buffer; OnSent() and OnAnswer() find the number
    // by it.
    if (isTaken) return m_sent.Add(seq, id, signal);
    // The signal was not taken and has no entry in m_sent, so the application hears of it here,
    // with -1. A failed request only leaves the log line above.
    if (signal == Signal::Invite) ReportInvite(kNotSent, "", "", seq);
    if (signal == Signal::End) ReportEnd(kNotSent, seq, "");
}

// The answer to a request or an invitation is still to come when it was sent.
void JoinLive::OnSent(const char* function, int error, const char* requestID, const char* roomID) {
    const auto* const sent = requestID ? m_sent.Find(requestID) : nullptr;
    if (!sent) {
        TV_LOG(ESYSLOG_ERROR, "[VumoTivoraImpl::%s], REQ NOT FOUND", function);
        return;
    }
    // A copy, because the entry may be erased before its number and signal are used.
    const auto [seq, id, signal] = *sent;
    // An end is settled once its sending is reported, whatever the error; a request or an
    // invitation stays for OnAnswer() unless it failed. Invitation 7 with error 0 is kept and
    // reported later as 0 or 1; with error 5 it is erased and reported as -1.
    if (error != 0 || signal == Signal::End) m_sent.Erase(sent);
    if (signal == Signal::End) return ReportEnd(error, seq, roomID);
    if (error != 0 && signal == Signal::Invite) ReportInvite(kNotSent, nullptr, nullptr, seq);
}

void JoinLive::OnAnswer(const char* requestID, const char* userID, const char* userName,
                        bool isAccepted) {
    if (!requestID || !userID || !userName) {
        TV_LOG(ESYSLOG_ERROR, "[VumoTivoraImpl::OnRecvJoinLiveResult] INVALID");
        return;
    }
    const auto* const sent = m_sent.Find(requestID);
    if (!sent) {
        TV_LOG(ESYSLOG_ERROR, "[VumoTivoraImpl::OnRecvJoinLiveResult], unexpected");
        return;
    }
    const auto [seq, id, signal] = *sent;
    // One answer settles a signal: a repeated one finds no entry and is logged as unexpected.
    m_sent.Erase(sent);
    TV_LOG(ESYSLOG_NOTICE, "[VumoTivoraImpl::OnRecvJoinLiveResult] respoind type %d", int(signal));
    // The application has no callback for the answer to its own request.
    if (signal == Signal::Invite)
        ReportInvite(isAccepted ? kAccepted : kRefused, userID, userName, seq);
}

void JoinLive::ReportInvite(int result, const char* userID, const char* userName, int seq) {
    m_callbacks.Tell(&ILivePublisherCallback::OnInviteJoinLiveResponse, result, userID, userName,
                     seq);
}

void JoinLive::ReportEnd(int result, int seq, const char* roomID) {
    m_callbacks.Tell(&ILivePublisherCallback::OnEndJoinLive, result, seq, roomID);
}

// --- Answering ---

int JoinLive::AddReceived(const char* requestID, const char* userID, const char* userName) {
    if (!requestID || !userID || !userName) return -1;
    const int seq = int(m_main.NextSeq());
    // The sender's ID is kept because SendAnswer() has to give it to the room beside the request
    // ID.
    m_received.Add(seq, requestID, userID);
    TV_LOG(ESYSLOG_NOTICE, "[JoinLive::AddReceived] seq: %d, reqID: %s, userID: %s, userName: %s",
           seq, requestID, userID, userName);
    return seq;
}

void JoinLive::OnRequest(const char* requestID, const char* userID, const char* userName,
                         const char* roomID) {
    const int seq = AddReceived(requestID, userID, userName);
    if (seq < 0) {
        TV_LOG(ESYSLOG_ERROR, "[VumoTivoraImpl::OnRecvRequestJoinLive] INVALID REQ");
        return;
    }
    m_callbacks.Tell(&ILivePublisherCallback::OnJoinLiveRequest, seq, userID, userName, roomID);
}

// The application has no callback for it: the log tells the number to answer with.
void JoinLive::OnInvite(const char* requestID, const char* userID, const char* userName) {
    if (AddReceived(requestID, userID, userName) < 0)
        TV_LOG(ESYSLOG_ERROR, "[VumoTivoraImpl::OnRecvInviteJoinLive] INVALID");
}

bool JoinLive::Respond(int seq, int result) {
    TV_LOG(ESYSLOG_NOTICE, "[VumoTivoraImpl::RespondJoinLiveReq] seq: %d, rsp: %d", seq, result);
    return SendAnswer(seq, result, "[VumoTivoraImpl::RespondJoinLiveReq] %d ReqID NOT FOUND");
}

bool JoinLive::RespondToInvitation(int seq, int result) {
    TV_LOG(ESYSLOG_NOTICE, "[VumoTivoraImpl::RespondInviteJoinLiveReq] seq: %d, result: %d", seq,
           result);
    return SendAnswer(seq, result, "[VumoTivoraImpl::RespondInviteJoinLiveReq] NO REQ FOUND");
}

bool JoinLive::SendAnswer(int seq, int result, const char* notFound) {
    // AddReceived() gives -1 for an incomplete request, so a negative number belongs to none. True
    // only means that the answer was queued: an unknown number shows up later, in the log.
    if (seq < 0) return false;
    // `notFound` is captured as a bare pointer and read later as a format, so it has to be a
    // literal that takes at most the number.
    m_main.Post([this, seq, result, notFound] {
        ROOM::IVumoRoom* const room = m_room.Get();
        if (!room) return;
        const auto* const request = m_received.Find(seq);
        if (!request) {
            TV_LOG(ESYSLOG_ERROR, notFound, seq);
            return;
        }
        // Only 0 accepts; every other result goes out as a refusal. The entry stays until
        // OnAnswerSent() hears of success.
        room->JoinLiveResult(request->id.c_str(), request->details.c_str(), result == kAccepted);
    });
    return true;
}

// After a failure the request can be answered again.
void JoinLive::OnAnswerSent(int error, const char* requestID) {
    TV_LOG(error ? ESYSLOG_ERROR : ESYSLOG_NOTICE, "[JoinLive::OnAnswerSent] error: %d, reqID: %s",
           error, Shown(requestID));
    if (error == 0 && requestID) m_received.Erase(m_received.Find(requestID));
}

void JoinLive::Forget() {
    // Late answers now find no entry, and neither do numbers that the application still holds.
    m_sent.Clear();
    m_received.Clear();
}

}  // namespace VUMO::TIVORA
