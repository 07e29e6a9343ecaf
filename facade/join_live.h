// Join-live: users of a room ask or invite each other to join the live show, answer, and end it.
// The room carries the signals; each gets a number that the application sees.
// On "mt", but for the operations of the application.
#pragma once

#include <string>

#include "facade/main_task.h"
#include "facade/open_requests.h"
#include "facade/room_object.h"
#include "facade/tivora_callback_center.h"

namespace VUMO::TIVORA {

class JoinLive {
public:
    JoinLive(MainTask& main, CallbackCenter& callbacks, RoomObject& room)
        : m_main(main), m_callbacks(callbacks), m_room(room) {}

    // What the application asks for, from any thread. The signal's number, or -1 when refused.
    int Request();
    int Invite(const char* userID);
    int End(const char* userID);
    // Answers a request or an invitation; 0 accepts. False: no such number can be.
    bool Respond(int seq, int result);
    bool RespondToInvitation(int seq, int result);

    // The room was left: its signals are over.
    void Forget();

    // How sending went.
    // `function` is for the log.
    void OnSent(const char* function, int error, const char* requestID, const char* roomID);
    void OnAnswerSent(int error, const char* requestID);
    // What other users sent.
    void OnRequest(const char* requestID, const char* userID, const char* userName,
                   const char* roomID);
    void OnInvite(const char* requestID, const char* userID, const char* userName);
    void OnAnswer(const char* requestID, const char* userID, const char* userName, bool isAccepted);

private:
    enum class Signal { Request, Invite, End };

    int Send(Signal signal, const char* userID);
    // Both are answered alike; only the log tells them apart.
    bool SendAnswer(int seq, int result, const char* notFound);
    void DoSend(int seq, Signal signal, const std::string& userID);
    void ReportInvite(int result, const char* userID, const char* userName, int seq);
    void ReportEnd(int result, int seq, const char* roomID);
    // The request's number, or -1 when it lacks something.
    int AddReceived(const char* requestID, const char* userID, const char* userName);

    MainTask& m_main;
    CallbackCenter& m_callbacks;
    RoomObject& m_room;
    OpenRequests<Signal> m_sent;
    OpenRequests<std::string> m_received;  // the sender's user ID
};

}  // namespace VUMO::TIVORA
