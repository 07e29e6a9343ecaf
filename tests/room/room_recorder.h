// An application's room callback that writes down what it is told, a line for each call.
#pragma once

#include <gtest/gtest.h>

#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <string>
#include <vector>

#include "tivora/room_callback.h"

namespace VUMO::ROOM {

class RoomRecorder : public IVumoRoomCallback {
public:
    using Lines = std::vector<std::string>;

    // Everything since the last call up to this line, which is waited for. Without it: all there
    // is.
    Lines Until(const std::string& line, std::chrono::seconds timeout = std::chrono::seconds(30)) {
        std::unique_lock lock(m_mutex);
        const auto find = [&] { return std::find(m_lines.begin(), m_lines.end(), line); };
        m_changed.wait_for(lock, timeout, [&] { return find() != m_lines.end(); });
        const auto end = find() == m_lines.end() ? find() : find() + 1;
        Lines lines(m_lines.begin(), end);
        m_lines.erase(m_lines.begin(), end);
        return lines;
    }
    Lines Take() { return Until("", std::chrono::seconds(0)); }

    // Runs inside every callback.
    std::function<void()> inside;

    void OnLoginRoom(int error, const char* roomID, const VumoStreamInfo* streams,
                     unsigned count) override {
        Add("login " + Text(error) + Text(roomID) + Streams(streams, count));
    }
    void OnLogoutRoom(int error, const char* roomID) override {
        Add("logout " + Text(error) + Text(roomID));
    }
    void OnKickOut(const char* roomID, unsigned reason) override {
        Add("kicked out " + Text(reason) + Text(roomID));
    }
    void OnRecvSelfStreams(const VumoStreamInfo* streams, unsigned count,
                           const char* roomID) override {
        Add("own streams " + Text(roomID) + Streams(streams, count));
    }
    void OnUserUpdate(const VumoUserInfo* users, unsigned count, const char* roomID,
                      VumoUserUpdateType type) override {
        std::string line = (type == kUserListFull ? "all users " : "users ") + Text(roomID);
        for (unsigned i = 0; i < count; ++i)
            line += (users[i].updateFlag == 2 ? "-" : "+") + Text(users[i].userID);
        Add(line);
    }
    void OnConnectState(VumoConnectState state, int error, const char* roomID) override {
        Add("state " + Text(state) + Text(error) + Text(roomID));
    }
    void OnGetCurrentStreamList(int error, const VumoStreamInfo* streams, unsigned count,
                                const char* roomID) override {
        Add("list " + Text(error) + Text(roomID) + Streams(streams, count));
    }
    void OnRecvStreamUpdated(VumoStreamUpdateType type, const VumoStreamInfo* streams,
                             unsigned count, const char* roomID) override {
        Add((type == kStreamAdded ? "added " : "deleted ") + Text(roomID) +
            Streams(streams, count));
    }
    void OnRecvStreamInfoUpdated(const VumoStreamInfo* streams, unsigned count,
                                 const char* roomID) override {
        std::string line = "changed " + Text(roomID);
        for (unsigned i = 0; i < count; ++i)
            line += std::string(streams[i].streamID) + "=" + Text(streams[i].extraInfo);
        Add(line);
    }

    // Answers to requests.
    void OnSendRequestJoinLive(int error, const char* id, const char* roomID) override {
        Add("request sent " + Text(error) + Text(id) + Text(roomID));
    }
    void OnSendInviteJoinLive(int error, const char* id, const char* roomID) override {
        Add("invitation sent " + Text(error) + Text(id) + Text(roomID));
    }
    void OnSendJoinLiveResult(int error, const char* id, const char* roomID) override {
        Add("result sent " + Text(error) + Text(id) + Text(roomID));
    }
    void OnSendEndJoinLive(int error, const char* id, const char* roomID) override {
        Add("end sent " + Text(error) + Text(id) + Text(roomID));
    }
    void OnSendRequestVideoTalk(int error, const char* id, const char* roomID) override {
        Add("talk request sent " + Text(error) + Text(id) + Text(roomID));
    }
    void OnSendCancelVideoTalk(int error, const char* id, const char* roomID) override {
        Add("talk cancel sent " + Text(error) + Text(id) + Text(roomID));
    }
    void OnSendRespondVideoTalk(int error, const char* id, const char* roomID) override {
        Add("talk response sent " + Text(error) + Text(id) + Text(roomID));
    }
    void OnSendCustomCommand(int error, const char* id, const char* roomID) override {
        Add("command sent " + Text(error) + Text(id) + Text(roomID));
    }
    void OnSendStreamUpdateInfo(int error, const char* roomID, unsigned seq,
                                const char* streamID) override {
        Add("stream sent " + Text(error) + Text(roomID) + Text(seq) + Text(streamID));
    }
    void OnSendStreamExtraInfo(int error, const char* roomID, unsigned seq,
                               const char* streamID) override {
        Add("extra sent " + Text(error) + Text(roomID) + Text(seq) + Text(streamID));
    }
    void OnSendRoomMessage(int error, const char* roomID, int seq, uint64_t id) override {
        Add("message sent " + Text(error) + Text(roomID) + Text(seq) + std::to_string(id) + " ");
    }
    void OnCreateConversation(int error, const char* roomID, int seq, const char* id) override {
        Add("conversation made " + Text(error) + Text(roomID) + Text(seq) + Text(id));
    }
    void OnGetConversationInfo(int error, const char* roomID, const char* id,
                               const VumoConversationInfo* info, const VumoUser* members,
                               unsigned count) override {
        std::string line = "conversation " + Text(error) + Text(roomID) + Text(id) +
                           Text(info ? info->name : nullptr);
        for (unsigned i = 0; i < count; ++i) line += "+" + Text(members[i].userID);
        Add(line);
    }
    void OnSendConversationMessage(int error, const char* roomID, const char* id, int seq,
                                   uint64_t messageID) override {
        Add("talk sent " + Text(error) + Text(roomID) + Text(id) + Text(seq) +
            Text(long(messageID)));
    }
    void OnSendBigRoomMessage(int error, const char* roomID, int seq, const char* id) override {
        Add("big sent " + Text(error) + Text(roomID) + Text(seq) + Text(id));
    }
    void OnSendReliableMessage(int error, const char* roomID, int seq, const char* type,
                               unsigned messageSeq) override {
        Add("reliable sent " + Text(error) + Text(roomID) + Text(seq) + Text(type) +
            Text(messageSeq));
    }
    void OnGetReliableMessage(int error, const char* roomID, int seq, const char* type,
                              const char* data, unsigned messageSeq, const char* from, const char*,
                              uint64_t) override {
        Add("reliable got " + Text(error) + Text(roomID) + Text(seq) + Text(type) + Text(data) +
            Text(messageSeq) + Text(from));
    }
    void OnGetRoomMessage(int error, const VumoRoomMessage* messages, unsigned count,
                          const char* roomID, bool hasMore) override {
        Add("messages got " + Text(error) + Text(roomID) + Messages(messages, count) +
            (hasMore ? "and more " : ""));
    }
    void OnRelay(int error, const char* roomID, int seq, VumoRelayType type,
                 const char* result) override {
        Add("relayed " + Text(error) + Text(roomID) + Text(seq) + Text(type) + Text(result));
    }

    // What others send.
    void OnRecvRequestJoinLive(const char* id, const char* from, const char*,
                               const char* roomID) override {
        Add("request " + Text(id) + Text(from) + Text(roomID));
    }
    void OnRecvInviteJoinLive(const char* id, const char* from, const char*,
                              const char* roomID) override {
        Add("invitation " + Text(id) + Text(from) + Text(roomID));
    }
    void OnRecvJoinLiveResult(const char* id, const char* from, const char*, bool accepted,
                              const char* roomID) override {
        Add((accepted ? "accepted " : "refused ") + Text(id) + Text(from) + Text(roomID));
    }
    void OnRecvEndJoinLive(const char* id, const char* from, const char*,
                           const char* roomID) override {
        Add("end " + Text(id) + Text(from) + Text(roomID));
    }
    void OnRecvCustomCommand(const char* id, const char* from, const char*, const char* roomID,
                             const char* content) override {
        Add("command " + Text(id) + Text(from) + Text(roomID) + Text(content));
    }
    void OnRecvRequestVideoTalk(const char* id, const char* from, const char*, const char* roomID,
                                const char* content) override {
        Add("talk request " + Text(id) + Text(from) + Text(roomID) + Text(content));
    }
    void OnRecvCancelVideoTalk(const char* id, const char* from, const char*,
                               const char* roomID) override {
        Add("talk cancel " + Text(id) + Text(from) + Text(roomID));
    }
    void OnRecvRespondVideoTalk(const char* id, const char* from, const char*, const char* roomID,
                                bool accepted) override {
        Add((accepted ? "talk accepted " : "talk refused ") + Text(id) + Text(from) + Text(roomID));
    }
    void OnRecvRoomMessage(const VumoRoomMessage* messages, unsigned count,
                           const char* roomID) override {
        Add("messages " + Text(roomID) + Messages(messages, count));
    }
    void OnRecvConversationMessage(const VumoConversationMessage* message, const char* id,
                                   const char* roomID) override {
        Add("talk " + Text(roomID) + Text(id) + Text(message->userID) + Text(message->content));
    }
    void OnRecvBigRoomMessage(const VumoBigRoomMessage* messages, unsigned count,
                              const char* roomID) override {
        Add("big " + Text(roomID) + Messages(messages, count));
    }
    void OnRecvReliableMessage(const char* roomID, const char* type, const char* data,
                               unsigned messageSeq, const char* from, const char*,
                               uint64_t) override {
        Add("reliable " + Text(roomID) + Text(type) + Text(data) + Text(messageSeq) + Text(from));
    }

private:
    template <typename Message>
    static std::string Messages(const Message* messages, unsigned count) {
        std::string text;
        for (unsigned i = 0; i < count; ++i)
            text += std::string(messages[i].userID) + ":" + Text(messages[i].content);
        return text;
    }
    static std::string Text(const char* text) { return std::string(text ? text : "null") + " "; }
    static std::string Text(long number) { return std::to_string(number) + " "; }
    static std::string Streams(const VumoStreamInfo* streams, unsigned count) {
        std::string text;
        for (unsigned i = 0; i < count; ++i) text += Text(streams[i].streamID);
        return text;
    }
    void Add(std::string line) {
        line.pop_back();
        {
            std::lock_guard lock(m_mutex);
            m_lines.push_back(std::move(line));
            m_changed.notify_all();
        }
        if (inside) inside();
    }

    std::mutex m_mutex;
    std::condition_variable m_changed;
    Lines m_lines;
};

}  // namespace VUMO::ROOM
