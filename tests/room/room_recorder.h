// An application's room callback that writes down what it is told, a line for each call.
#pragma once

#include <gtest/gtest.h>

#include <chrono>
#include <condition_variable>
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

private:
    static std::string Text(const char* text) { return std::string(text ? text : "null") + " "; }
    static std::string Text(long number) { return std::to_string(number) + " "; }
    static std::string Streams(const VumoStreamInfo* streams, unsigned count) {
        std::string text;
        for (unsigned i = 0; i < count; ++i) text += Text(streams[i].streamID);
        return text;
    }
    void Add(std::string line) {
        line.pop_back();
        std::lock_guard lock(m_mutex);
        m_lines.push_back(std::move(line));
        m_changed.notify_all();
    }

    std::mutex m_mutex;
    std::condition_variable m_changed;
    Lines m_lines;
};

}  // namespace VUMO::ROOM
