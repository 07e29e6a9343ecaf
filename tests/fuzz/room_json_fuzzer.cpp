// JSON texts as the room service gives them, to a logged-in room that has asked for everything. The
// first byte says what was pushed; the same text also answers all requests.
#include <cstddef>
#include <cstdint>
#include <iterator>
#include <utility>
#include <vector>

#include "base/log.h"
#include "room/room_show.h"

using namespace VUMO::ROOM;

namespace {

// Holds back the handlers of all requests until AnswerAll is called, so the caller decides when
// the answers come and with what text.
class Requests : public IRoomRequests {
public:
    void SetRoomInfo(const RoomInfo*) override {}
    void Send(RoomRequest, AnswerHandler handler) override { m_open.push_back(std::move(handler)); }
    void AnswerAll(const std::string& body) {
        // The list is emptied before the first handler runs. A handler may send a new request,
        // which then lands in the new list and waits for the next call instead of growing the list
        // being walked.
        for (const AnswerHandler& handler : std::exchange(m_open, {})) {
            // The answer is read anew for each handler, so none sees what another did to it.
            RoomAnswer answer = ReadAnswer(0, &body);
            handler(answer);
        }
    }
    void Forget() { m_open.clear(); }

private:
    std::vector<AnswerHandler> m_open;
};

struct Application : IVumoRoomCallback {};

constexpr uint32_t kCommands[] = {
    kPushUserInfo,       kPushRequestJoin,     kPushJoinResult,
    kPushCustomCommand,  kPushStreamAdded,     kPushStreamDeleted,
    kPushStreamUpdated,  kPushRoomMessage,     kPushConversationMessage,
    kPushBigRoomMessage, kPushReliableMessage,
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size == 0) return 0;
    vumolog_set_level(1, ESYSLOG_IMPORTANT);
    const std::string text(reinterpret_cast<const char*>(data) + 1, size - 1);

    Setting setting;
    setting.SetUserID("me");
    const auto requests = std::make_shared<Requests>();
    VumoRoomShow show(setting, requests, [] { return 1u; });
    Application application;
    show.Init();
    show.GetCallbackCenter().SetCallbackInner(&application, 1);
    show.SetRoomConfig(true, true);
    show.LoginRoom("me", kRoleAudience, "r", "");
    // The login gets a fixed good answer, because the input is meant to reach a room that is
    // already logged in.
    requests->AnswerAll(
        R"({"data":{"push_servers":[{"push_ip":"h","push_port":1}],"token_key":"k","stream_seq":1}})");
    show.OnPushLogin(true);

    // Eleven commands share the 256 values of the first byte: 13 gives index 2, kPushJoinResult.
    // An input of one byte pushes an empty text.
    show.OnPush(kCommands[data[0] % std::size(kCommands)], VUMO::AV::CVumoJson(text.c_str()));
    show.streams.GetCurrentStreamList();
    show.users.GetServerUserList();
    show.messages.GetRoomMessage({}, true, 1, 1);
    show.conversations.GetConversationInfo("c");
    show.conversations.SendCreateConversation("c", {{"a", "b"}}, 1);
    show.bigRoom.SendBigRoomMessage({}, {}, "m", 1);
    show.reliableMessages.GetReliableMessage("t", 1, 1);
    show.relay.Send(kRelayDati, "d", 1);
    show.ownStreams.UpdateStreamInfo(kStreamAdded, "s", "", "", 1);
    show.heartBeat.Send();
    // Requests that handlers send in one round are answered in the next. The fixed number of
    // rounds ends this even if each answer leads to another request.
    for (int i = 0; i < 3; ++i) requests->AnswerAll(text);
    show.Uninit();
    return 0;
}
