// Operations that don't exist yet. Each refuses with a log line, and what others send is dropped.
#include "base/log.h"
#include "room/room_show.h"

namespace VUMO::ROOM {
namespace {

// Answers those calls of VumoRoomShow that have nothing behind them in this class. Each body hands
// its own name to Missing, which logs it; the methods with a result return the false that comes
// back, and the push handlers let it fall. No member is read or written and no callback is made,
// so a caller learns of the refusal from the return value alone, whatever the login state is.
constexpr char kTag[] = "RoomShow";

// The constant false lets a refusing method log and return in a single statement. The name goes
// into the log between brackets, as in "[RequestJoinLive] is not available".
bool Missing(const char* operation) {
    TV_LOG(ESYSLOG_ERROR, "[%s] is not available", operation);
    return false;
}

}  // namespace

// The parameters have no names here and below because no body reads them; their types must still
// match the declarations in the class. __func__ gives the method name without its class.
bool VumoRoomShow::UpdateStreamInfo(VumoStreamUpdateType, const std::string&, const std::string&,
                                    const std::string&, int) {
    return Missing(__func__);
}
bool VumoRoomShow::UpdateStreamExtraInfo(const std::string&, const std::string&, int) {
    return Missing(__func__);
}
bool VumoRoomShow::RequestJoinLive(const std::string&) {
    return Missing(__func__);
}
bool VumoRoomShow::JoinLiveResult(const std::string&, const std::string&, bool) {
    return Missing(__func__);
}
bool VumoRoomShow::InviteJoinLive(const std::string&, const std::string&) {
    return Missing(__func__);
}
bool VumoRoomShow::EndJoinLive(const std::string&, const std::string&) {
    return Missing(__func__);
}
bool VumoRoomShow::SendCustomCommand(const std::vector<std::string>&, const std::string&,
                                     const std::string&) {
    return Missing(__func__);
}
bool VumoRoomShow::RequestVideoTalk(const std::vector<std::string>&, const std::string&,
                                    const std::string&) {
    return Missing(__func__);
}
bool VumoRoomShow::CancelVideoTalk(const std::vector<std::string>&, const std::string&) {
    return Missing(__func__);
}
bool VumoRoomShow::RespondRequestVideoTalk(const std::string&, const std::string&, bool) {
    return Missing(__func__);
}
// A push handler has no result, so the false of Missing ends here. Whoever passes the push on
// can't see that it went no further.
void VumoRoomShow::OnRecvRequestJoinLive(const std::string&, const std::string&, const std::string&,
                                         const std::string&) {
    Missing(__func__);
}
void VumoRoomShow::OnRecvJoinLiveResultMsg(const std::string&, const std::string&,
                                           const std::string&, bool, const std::string&) {
    Missing(__func__);
}
void VumoRoomShow::OnRecvEndJoinLiveMsg(const std::string&, const std::string&, const std::string&,
                                        const std::string&) {
    Missing(__func__);
}
void VumoRoomShow::OnRecvInviteJoinMsg(const std::string&, const std::string&, const std::string&,
                                       const std::string&) {
    Missing(__func__);
}
void VumoRoomShow::OnRecvCustomCommandMsg(const std::string&, const std::string&,
                                          const std::string&, const std::string&,
                                          const std::string&) {
    Missing(__func__);
}
// False means that nothing was queued for later either: no send callback follows, and the
// application has to treat the message as not sent.
bool VumoRoomShow::SendRoomMessage(VumoMessageType, VumoMessageCategory, VumoMessagePriority,
                                   const std::string&, int) {
    return Missing(__func__);
}
bool VumoRoomShow::GetRoomMessage(VumoMessagePriority, bool, int, int) {
    return Missing(__func__);
}
bool VumoRoomShow::SendCreateConversation(const std::string&,
                                          const std::vector<std::pair<std::string, std::string>>&,
                                          int) {
    return Missing(__func__);
}
bool VumoRoomShow::GetConversationInfo(const std::string&) {
    return Missing(__func__);
}
bool VumoRoomShow::SendConversationMessage(const std::string&, VumoMessageType, const std::string&,
                                           int) {
    return Missing(__func__);
}
bool VumoRoomShow::SendBigRoomMessage(VumoMessageType, VumoMessageCategory, const std::string&,
                                      int) {
    return Missing(__func__);
}
bool VumoRoomShow::Relay(VumoRelayType, const std::string&, int) {
    return Missing(__func__);
}
bool VumoRoomShow::SendReliableMessage(const std::string&, const std::string&, int) {
    return Missing(__func__);
}
bool VumoRoomShow::GetReliableMessage(const std::string&, uint32_t, int) {
    return Missing(__func__);
}
// The messages in the push aren't stored, so they can't be asked for later. The log line has the
// handler's name, but neither the room nor the number of messages.
void VumoRoomShow::OnRecvRoomMsg(const std::vector<RoomMessage>&, int, int, const std::string&) {
    Missing(__func__);
}
void VumoRoomShow::OnRecvConversationMsg(const ConversationMessage&, const std::string&,
                                         const std::string&) {
    Missing(__func__);
}
void VumoRoomShow::OnRecvBigRoomMsg(const std::vector<BigRoomMessage>&, const std::string&) {
    Missing(__func__);
}
void VumoRoomShow::OnRecvReliableMsg(const ReliableMessage&, const std::string&) {
    Missing(__func__);
}

}  // namespace VUMO::ROOM
