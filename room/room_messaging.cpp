// The room object's operations for own streams, signals and messages.
#include <algorithm>
#include <cstring>

#include "base/log.h"
#include "room/room.h"
#include "room/room_impl.h"

namespace VUMO::ROOM {
namespace {

constexpr char kTag[] = "RoomImpl";

constexpr size_t kMaxMessage = 512;
constexpr size_t kMaxReliableType = 128;
constexpr size_t kMaxReliableContent = 10240;

std::string OrEmpty(const char* text) {
    return text ? text : "";
}

std::vector<std::string> CopyList(const char** texts, unsigned count) {
    std::vector<std::string> list;
    for (unsigned i = 0; i < count; ++i)
        if (texts[i]) list.emplace_back(texts[i]);
    return list;
}

// Public records come from outside: their texts may lack the end.
template <size_t size>
std::string CopyField(const char (&text)[size]) {
    return {text, strnlen(text, size)};
}

}  // namespace

std::string CVumoRoom::NewRequestID(char* buffer, unsigned size) {
    const std::string id = m_module.MakeRequestID();
    if (buffer && size > id.size()) std::copy_n(id.c_str(), id.size() + 1, buffer);
    return id;
}

bool CVumoRoom::RequestJoinLive(char* requestID, unsigned size) {
    TV_LOG(ESYSLOG_NOTICE, "[API::RequestJoinLive]");
    return Post([this, id = NewRequestID(requestID, size)] {
        TV_LOG(ESYSLOG_NOTICE, "[RequestJoinLive] requestId %s", id.c_str());
        m_show.RequestJoinLive(id);
    });
}

bool CVumoRoom::JoinLiveResult(const char* requestID, const char* toUserID, bool accept) {
    if (!requestID || !toUserID) {
        TV_LOG(ESYSLOG_NOTICE, "[API::JoinLiveResult] requestId is NULL or toUserId is NULL");
        return false;
    }
    TV_LOG(ESYSLOG_NOTICE, "[API::JoinLiveResult] requestId %s, toUserId %s, result %d", requestID,
           toUserID, accept);
    return Post([this, id = std::string(requestID), to = std::string(toUserID), accept] {
        TV_LOG(ESYSLOG_NOTICE, "[JoinLiveResult] requestId %s, toUserId %s, result %d", id.c_str(),
               to.c_str(), accept);
        m_show.JoinLiveResult(id, to, accept);
    });
}

bool CVumoRoom::InviteJoinLive(const char* toUserID, char* requestID, unsigned size) {
    if (!toUserID) {
        TV_LOG(ESYSLOG_NOTICE, "[API::InviteJoinLive] toUserId is NULL");
        return false;
    }
    TV_LOG(ESYSLOG_NOTICE, "[API::InviteJoinLive] toUserId: %s", toUserID);
    return Post([this, to = std::string(toUserID), id = NewRequestID(requestID, size)] {
        TV_LOG(ESYSLOG_NOTICE, "[InviteJoinLive] toUserId %s", to.c_str());
        m_show.InviteJoinLive(to, id);
    });
}

bool CVumoRoom::EndJoinLive(const char* toUserID, char* requestID, unsigned size) {
    if (!toUserID) {
        TV_LOG(ESYSLOG_NOTICE, "[API::EndJoinLive] toUserId is NULL");
        return false;
    }
    TV_LOG(ESYSLOG_NOTICE, "[API::EndJoinLive] toUserId: %s", toUserID);
    return Post([this, to = std::string(toUserID), id = NewRequestID(requestID, size)] {
        TV_LOG(ESYSLOG_NOTICE, "[EndJoinLive] toUserId %s", to.c_str());
        m_show.EndJoinLive(to, id);
    });
}

bool CVumoRoom::RequestVideoTalk(const char** userIDs, unsigned count, const char* content,
                                 char* requestID, unsigned size) {
    if (!content || !userIDs) {
        TV_LOG(ESYSLOG_ERROR, "[API::RequestVideoTalk] %s is NULL",
               content ? "userIdList" : "content");
        return false;
    }
    TV_LOG(ESYSLOG_NOTICE, "[API::RequestVideoTalk content %s", content);
    return Post([this, users = CopyList(userIDs, count), content = std::string(content),
                 id = NewRequestID(requestID, size)] {
        TV_LOG(ESYSLOG_NOTICE, "[RequestVideoTalk] content %s, requestId %s", content.c_str(),
               id.c_str());
        m_show.RequestVideoTalk(users, content, id);
    });
}

bool CVumoRoom::CancelVideoTalk(const char* requestID, const char** userIDs, unsigned count) {
    if (!requestID) {
        TV_LOG(ESYSLOG_ERROR, "[API:: CancelVideoTalk] requestId is NULL");
        return false;
    }
    if (!userIDs) {
        TV_LOG(ESYSLOG_ERROR, "[API::CancelVideoTalk] userList is NULL");
        return false;
    }
    TV_LOG(ESYSLOG_NOTICE, "[API::CancelVideoTalk] requestId %s", requestID);
    return Post([this, id = std::string(requestID), users = CopyList(userIDs, count)] {
        TV_LOG(ESYSLOG_NOTICE, "[CancelVideoTalk] requestId %s", id.c_str());
        m_show.CancelVideoTalk(users, id);
    });
}

bool CVumoRoom::RespondVideoTalk(const char* requestID, const char* userID, bool accept) {
    if (!requestID || !userID) {
        TV_LOG(ESYSLOG_ERROR, "[API::RespondVideoTalk] %s is NULL",
               requestID ? "userId" : "requestId");
        return false;
    }
    TV_LOG(ESYSLOG_NOTICE, "[API::RespondVideoTalk] requestId %s", requestID);
    return Post([this, id = std::string(requestID), user = std::string(userID), accept] {
        TV_LOG(ESYSLOG_NOTICE, "[RespondVideoTalk] requestId %s", id.c_str());
        m_show.RespondRequestVideoTalk(id, user, accept);
    });
}

bool CVumoRoom::SendCustomCommand(const char** userIDs, unsigned count, const char* content,
                                  char* requestID, unsigned size) {
    if (!content || !userIDs) {
        TV_LOG(ESYSLOG_ERROR, "[API::SendCustomCommand] %s is NULL",
               content ? "userIdList" : "content");
        return false;
    }
    TV_LOG(ESYSLOG_NOTICE, "[API::SendCumstomCommand] content: %s", content);
    return Post([this, users = CopyList(userIDs, count), content = std::string(content),
                 id = NewRequestID(requestID, size)] {
        TV_LOG(ESYSLOG_NOTICE, "[SendCustomCommand] content %s", content.c_str());
        m_show.SendCustomCommand(users, content, id);
    });
}

int CVumoRoom::UpdateStreamInfo(VumoStreamUpdateType type, const char* streamID,
                                const char* extraInfo, const char* title) {
    if (!streamID || !*streamID) {
        TV_LOG(ESYSLOG_ERROR, "[API::UpdateStreamInfo] streamId is NULL");
        return -1;
    }
    if (type != kStreamAdded && type != kStreamDeleted) {
        TV_LOG(ESYSLOG_ERROR, "[API::UpdateStreamInfo] type is not matched");
        return -1;
    }
    TV_LOG(ESYSLOG_NOTICE, "[API::UpdateStreamInfo] streamId %s, type %d", streamID, type);
    const int seq = static_cast<int>(m_module.NextSeq());
    const bool queued = Post([this, type, id = std::string(streamID), extra = OrEmpty(extraInfo),
                              title = OrEmpty(title), seq] {
        TV_LOG(ESYSLOG_NOTICE, "[UpdateStreamInfo] streamId %s, type %d", id.c_str(), type);
        m_show.UpdateStreamInfo(type, id, extra, title, seq);
    });
    return queued ? seq : -1;
}

int CVumoRoom::UpdateStreamExtraInfo(const char* streamID, const char* extraInfo) {
    if (!streamID) {
        TV_LOG(ESYSLOG_ERROR, "[API::UpdateStreamExtraInfo] streamId is NULL");
        return -1;
    }
    TV_LOG(ESYSLOG_NOTICE, "[API::UpdateStreamExtraInfo] streamId %s, extraInfo %s", streamID,
           OrEmpty(extraInfo).c_str());
    const int seq = static_cast<int>(m_module.NextSeq());
    const bool queued = Post([this, id = std::string(streamID), extra = OrEmpty(extraInfo), seq] {
        TV_LOG(ESYSLOG_NOTICE, "[UpdateStreamExtraInfo] streamId %s, extraInfo %s", id.c_str(),
               extra.c_str());
        m_show.UpdateStreamExtraInfo(id, extra, seq);
    });
    return queued ? seq : -1;
}

bool CVumoRoom::SendRoomMessage(int seq, VumoMessageType type, VumoMessageCategory category,
                                VumoMessagePriority priority, const char* content) {
    if (!content || strlen(content) > kMaxMessage) {
        TV_LOG(ESYSLOG_ERROR, "[SendRoomMessage] content is %s", content ? "too large" : "empty");
        return true;
    }
    TV_LOG(ESYSLOG_NOTICE, "[API::SendRoomMessage] content %s", content);
    return Post([=, this, content = std::string(content)] {
        TV_LOG(ESYSLOG_NOTICE, "[SendRoomMessage] type %d, category %d, content %s", type, category,
               content.c_str());
        m_show.SendRoomMessage(type, category, priority, content, seq);
    });
}

bool CVumoRoom::GetRoomMessage(VumoMessagePriority priority, bool ascending, int messageID,
                               int count) {
    return Post([=, this] {
        TV_LOG(ESYSLOG_NOTICE, "[GetRoomMessage] ascendOrder %d, messageId %d, messageCount %d",
               ascending, messageID, count);
        m_show.GetRoomMessage(priority, ascending, messageID, count);
    });
}

bool CVumoRoom::CreateConversation(int seq, const char* name, const VumoUser* members,
                                   unsigned count) {
    if (!members || count == 0) {
        TV_LOG(ESYSLOG_ERROR, "[API::CreateConversation] member is empty");
        return true;
    }
    TV_LOG(ESYSLOG_NOTICE, "[API::CreateConversation] name %s", OrEmpty(name).c_str());
    const std::string self = m_module.GetSetting().GetUserID();
    std::vector<std::pair<std::string, std::string>> users;
    for (const VumoUser* member = members; member != members + count; ++member)
        users.emplace_back(CopyField(member->userID), CopyField(member->userName));
    const bool hasSelf =
        std::any_of(users.begin(), users.end(), [&](const auto& u) { return u.first == self; });
    if (!hasSelf) users.emplace_back(self, m_module.GetSetting().GetUserName());
    return Post([this, seq, name = OrEmpty(name), users = std::move(users)] {
        TV_LOG(ESYSLOG_NOTICE, "[CreateConversation] name %s", name.c_str());
        m_show.SendCreateConversation(name, users, seq);
    });
}

bool CVumoRoom::GetConversationInfo(const char* conversationID) {
    if (!conversationID) {
        TV_LOG(ESYSLOG_ERROR, "[API::GetConversationInfo] conversationId is empty");
        return false;
    }
    TV_LOG(ESYSLOG_NOTICE, "[API::GetConversationInfo] %s", conversationID);
    return Post([this, id = std::string(conversationID)] {
        TV_LOG(ESYSLOG_NOTICE, "[GetConversationInfo] %s", id.c_str());
        m_show.GetConversationInfo(id);
    });
}

bool CVumoRoom::SendConversationMessage(int seq, const char* conversationID, VumoMessageType type,
                                        const char* content) {
    if (!conversationID || !content) {
        TV_LOG(ESYSLOG_ERROR, "[API::SendConversationMessage] %s is empty",
               conversationID ? "content" : "conversationId");
        return true;
    }
    TV_LOG(ESYSLOG_NOTICE, "[API::SendConversationMessage] %s, content %s", conversationID,
           content);
    return Post(
        [this, seq, type, id = std::string(conversationID), content = std::string(content)] {
            TV_LOG(ESYSLOG_NOTICE, "[SendConversationMessage] %s, content %s", id.c_str(),
                   content.c_str());
            m_show.SendConversationMessage(id, type, content, seq);
        });
}

bool CVumoRoom::SendBigRoomMessage(int seq, VumoMessageType type, VumoMessageCategory category,
                                   const char* content) {
    if (!content || strlen(content) > kMaxMessage) {
        TV_LOG(ESYSLOG_ERROR, "[SendBigRoomMessage] content is %s",
               content ? "too large" : "empty");
        return true;
    }
    TV_LOG(ESYSLOG_NOTICE, "[API::SendBigRoomMessage] content %s", content);
    return Post([=, this, content = std::string(content)] {
        TV_LOG(ESYSLOG_NOTICE, "[SendBigRoomMessage] type %d, category %d, content %s", type,
               category, content.c_str());
        m_show.SendBigRoomMessage(type, category, content, seq);
    });
}

bool CVumoRoom::Relay(int seq, VumoRelayType type, const char* data) {
    if (type == kRelayNone || !data) {
        TV_LOG(ESYSLOG_ERROR, "[API::Relay] %s",
               type == kRelayNone ? "type is None" : "relayData is empty");
        return true;
    }
    return Post([=, this, data = std::string(data)] {
        TV_LOG(ESYSLOG_NOTICE, "[Relay] reqSeq %d", seq);
        m_show.Relay(type, data, seq);
    });
}

bool CVumoRoom::SendReliableMessage(int seq, const char* type, const char* content) {
    if (!type || !content || strlen(type) > kMaxReliableType ||
        strlen(content) > kMaxReliableContent)
        return true;
    return Post([this, seq, type = std::string(type), content = std::string(content)] {
        TV_LOG(ESYSLOG_NOTICE, "[SendReliableMessage] reqSeq %d", seq);
        m_show.SendReliableMessage(type, content, seq);
    });
}

bool CVumoRoom::GetReliableMessage(int seq, const char* type, unsigned latestSeq) {
    if (!type) return true;
    return Post([this, seq, type = std::string(type), latestSeq] {
        TV_LOG(ESYSLOG_NOTICE, "[GetReliableMessage] reqSeq %d", seq);
        m_show.GetReliableMessage(type, latestSeq, seq);
    });
}

}  // namespace VUMO::ROOM
