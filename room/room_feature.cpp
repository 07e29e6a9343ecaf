#include "room/room_feature.h"

#include "base/charset.h"
#include "base/log.h"

namespace VUMO::ROOM {
namespace {

constexpr char kTag[] = "RoomShow";
constexpr int kIllegalSession = 0x10008D;

bool IsUtf8(std::string_view text) {
    vumo::strutf16 ignored;
    return text.empty() || vumoconv_utf8_to_utf16(text.data(), uint32_t(text.size()), ignored);
}

}  // namespace

void RoomContext::Ask(RoomRequest request, AnswerHandler handler) {
    requests.Send(std::move(request), [this, asked = stay, session = info.session.sessionID,
                                       handler = std::move(handler)](RoomAnswer& answer) {
        if (asked != stay) {
            TV_LOG(ESYSLOG_ERROR, "[CheckSessionId] sessionId is not same");
            return;
        }
        // About a session before this one it says nothing new.
        if (answer.result == kIllegalSession && IsLoggedIn() && session == info.session.sessionID) {
            TV_LOG(ESYSLOG_ERROR, "[CheckSafeCallback] illegal session");
            return onIllegalSession();
        }
        handler(answer);
    });
}

int RoomFeature::Refuse(const char* operation, std::initializer_list<Sent> texts) const {
    if (!m_room.IsLoggedIn()) {
        TV_LOG(ESYSLOG_ERROR, "[%s] is not login", operation);
        return kRoomNotLoggedIn;
    }
    for (const Sent& sent : texts) {
        const char* const fault = sent.text.empty() && !sent.mayBeEmpty ? "empty"
                                  : sent.text.size() > sent.max         ? "too large"
                                  : !IsUtf8(sent.text)                  ? "no UTF-8"
                                                                        : nullptr;
        if (!fault) continue;
        TV_LOG(ESYSLOG_ERROR, "[%s] %s is %s", operation, sent.what, fault);
        return kRoomBadArgument;
    }
    return 0;
}

JsonObject RequestMembers(int command, const JsonObject& contents) {
    return {{"push_subcmd", command}, {"push_message", JsonText(contents)}};
}

AV::CVumoJson AnswerContents(const RoomAnswer& answer) {
    if (answer.result != 0) return {};
    const std::string text = answer.data["push_message"].GetStdString();
    return text.empty() ? AV::CVumoJson() : AV::CVumoJson(text.c_str());
}

}  // namespace VUMO::ROOM
