// The user's login as anchor, who may publish into the channel. On "mt".
//
// A login that is given up before its answer is ended as soon as the answer tells what to end, also
// when the whole session is over by then.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "av/live/live_requests.h"
#include "av/live/live_session.h"

namespace VUMO::AV {

class AnchorSession {
public:
    struct Events {
        // The outcome for a publish channel, with where to publish. Never inside a call.
        std::function<void(uint32_t error, const std::string& userID, const std::string& channelID,
                           const AnchorPublishInfo& publish, int channelIndex)>
            loggedIn;
        // The service wants a heartbeat from now on; 0 seconds: none.
        std::function<void(uint32_t seconds)> heartbeat;
        std::function<void(uint32_t publishSeq, uint32_t error)> cleaned;
    };

    AnchorSession(LiveSession& session, LiveRequests& requests, Events events);

    // These answer whether a request is under way.
    bool AnchorLogin(const std::string& title, const std::string& streamID, uint32_t flag,
                     const std::vector<PingServerResult>& speedTest);
    // True also with nothing to end.
    bool AnchorLogout(int stopFlag, const std::string& stopMessage);

    // Asks the service to drop what it knows of our stream on a media server, which refuses it
    // because of that. Only the latest question is answered.
    bool CleanPublishState(const std::string& ip, uint32_t publishSeq);

    // A login made of URL templates, without the service. False: there are none.
    bool PretendToAnchorLogin(const std::string& streamID, int channelIndex);
    // No outcome of an earlier login of that channel comes any more.
    void ForgetLogin(int channelIndex) { m_pretended.erase(channelIndex); }

    void Reset();

private:
    // A login on its way to the service.
    struct Login {
        int seq = 0;  // of its request
        bool isWanted = true;
        int stopFlag = 0;
        std::string stopMessage;
        std::string userID, channelID;
    };
    using LoginPtr = std::shared_ptr<Login>;

    bool DoAnchorLogin(const std::string& title, const std::string& streamID, uint32_t flag,
                       const std::vector<PingServerResult>& speedTest);
    void HandleAnchorLoginRsp(const LoginPtr& login, const LiveAnswer& answer);
    // The request's number, 0 if there is none.
    int SendLogout(uint32_t liveID, const std::string& serviceStreamID, int stopFlag,
                   const std::string& stopMessage);
    void HandleAnchorLogoutRsp(int seq, uint32_t error);
    void HandleCleanStateRsp(int seq, uint32_t publishSeq, uint32_t error);
    void GiveUpLogin(int stopFlag, const std::string& stopMessage);

    LiveSession& m_session;
    LiveRequests& m_requests;
    const Events m_events;
    LoginPtr m_login;  // whose answer is awaited
    // Of the requests whose answers are awaited.
    int m_logoutSeq = 0;
    int m_cleanStateSeq = 0;
    const std::shared_ptr<char> m_alive = std::make_shared<char>();
    std::map<int, std::shared_ptr<char>> m_pretended;  // by publish channel: outcome not told yet
};

}  // namespace VUMO::AV
