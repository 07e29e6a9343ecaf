// Video talk: users of the chat room ask each other to talk, cancel, and answer. Nothing else is
// started by it. Each request gets a number that the application sees.
// On "mt", but for the operations of the application.
#pragma once

#include <string>
#include <vector>

#include "facade/main_task.h"
#include "facade/open_requests.h"
#include "facade/room_object.h"
#include "facade/tivora_callback_center.h"

namespace VUMO::TIVORA {

class VideoTalk {
public:
    VideoTalk(MainTask& main, CallbackCenter& callbacks, RoomObject& room)
        : m_main(main), m_callbacks(callbacks), m_room(room) {}

    // What the application asks for, from any thread.
    int Request(const ROOM::VumoUser* members, unsigned count, const char* content);  // -1: refused
    void Cancel(int requestSeq);
    void Respond(int respondSeq, bool accept);

    // The chat room was left: its requests are over.
    void Forget();

    // How sending went.
    void OnRequestSent(int error, const char* requestID);
    void OnCancelSent(int error, const char* requestID);
    void OnAnswerSent(int error, const char* requestID);
    // What other users sent.
    void OnRequest(const char* requestID, const char* userID, const char* userName,
                   const char* content);
    void OnCancel(const char* requestID, const char* userID, const char* userName);
    void OnAnswer(const char* requestID, const char* userID, const char* userName, bool isAccepted);

private:
    struct Sent {
        std::vector<std::string> members;  // who have not answered yet
        bool isReported = false;           // the application knows that it was sent
    };

    // What users answer may overtake the service's own answer: then this comes first.
    void ReportSent(int error, int seq, bool wasReported);
    void DoRequest(int seq, const std::vector<std::string>& members, const std::string& content);
    void DoCancel(int requestSeq);
    void DoRespond(int respondSeq, bool accept);

    MainTask& m_main;
    CallbackCenter& m_callbacks;
    RoomObject& m_room;
    OpenRequests<Sent> m_sent;
    OpenRequests<std::string> m_received;  // the sender's user ID
};

}  // namespace VUMO::TIVORA
