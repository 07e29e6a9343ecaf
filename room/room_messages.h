// Messages to everybody in the room: sends and fetches them, and delivers those of the others.
//
// When more was sent than the service pushes, it says only up to where there are messages. They are
// then pulled page by page, one page at a time. So are those that were pushed while the connection
// was down: once it is back, and where the numbers of a push show a gap.
#pragma once

#include <cstdint>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "base/timer.h"
#include "room/room_feature.h"

namespace VUMO::ROOM {

struct RoomMessage {
    std::string userID;
    std::string userName;
    int32_t role = 0;
    uint64_t messageID = 0;
    int32_t category = 0;
    int32_t type = 0;
    int32_t priority = 0;
    std::string content;
    uint64_t sendTime = 0;
};

class RoomMessages final : public RoomFeature, public CVUMOTimer {
public:
    using RoomFeature::RoomFeature;

    void SendRoomMessage(VumoMessageType type, VumoMessageCategory category,
                         VumoMessagePriority priority, const std::string& content, int seq);
    void GetRoomMessage(VumoMessagePriority priority, bool ascending, int messageID, int count);

    // The next heartbeat begins to fetch what there is.
    void OnPushMissed() { m_isMissed = true; }

    void OnLoginAnswer(const AV::CVumoJson& data) override;
    void OnHeartBeat(const AV::CVumoJson& data) override;
    bool OnPush(uint32_t command, const AV::CVumoJson& push) override;
    void OnReady() override;
    void Reset() override;
    // A page that failed is asked for again.
    void OnTimer(unsigned /*id*/) override { PullPage(); }

private:
    using Messages = std::vector<RoomMessage>;

    RoomRequest MakePull(VumoMessagePriority priority, bool ascending, int messageID, int count);
    // Follow the numbers: this user's own messages aren't pushed to him.
    void CountOwn(int messageID);
    void Count(int lastID, int count);
    void ForgetNumbers();
    void StartPull(int from);
    // While no number is known: from the newest page back to the login.
    void StartPullOfNewest();
    // Puts a page, newest first, before what is held. False: it goes back far enough.
    bool HoldOlder(Messages page);
    void PullPage();
    void OnPage(const RoomAnswer& answer);
    // Without this user's and those that were delivered already.
    void Deliver(Messages messages);

    struct Pull {
        bool isRunning = false;
        bool isOfNewest = false;
        int next = 0;      // first message of the page asked for
        int backFrom = 0;  // where a pull of the newest began
        int newest = 0;    // that the service has told of
        int failures = 0;  // of this page
    } m_pull;
    uint32_t m_page = 0;  // number of the latest page; answers to others are late
    bool m_isMissed = false;
    uint64_t m_wantedFromMs = 0;     // his login by the service's clock, or later
    std::set<uint64_t> m_delivered;  // the newest ones
    int m_lastID = 0;                // up to here nothing is missing; 0 while unknown
    int m_lastBeforeLogin = 0;       // until the service has told its newest since
    std::set<int> m_ownIDs;          // behind it
    Messages m_held;                 // pushed during a pull, which brings what came before them
    // Of the delivered ones, with their numbers. They stay when the numbers begin anew, since a
    // copy of the service that is a little behind looks the same.
    std::set<std::pair<uint64_t, uint64_t>> m_deliveredTimes;
};

}  // namespace VUMO::ROOM
