// Keeps this user's own streams in the room's list: adds and deletes them, and changes their extra
// information.
//
// A request stays a task until it is answered for good: after a failure on the way it is sent
// again. There is one request at a time for each stream, so that they take effect in the order in
// which the application made them. After a login again the room's list is compared with what this
// user wants in it.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/timer.h"
#include "room/room_feature.h"
#include "room/room_streams.h"

namespace VUMO::ROOM {

class OwnStreams final : public RoomFeature, public CVUMOTimer {
public:
    OwnStreams(RoomContext& room, RoomStreams& streams) : RoomFeature(room), m_streams(streams) {}

    // The application's. A deletion is taken while the room is reconnecting too, and sent later.
    void UpdateStreamInfo(VumoStreamUpdateType type, const std::string& streamID,
                          const std::string& extraInfo, const std::string& title, int sendSeq);
    void UpdateStreamExtraInfo(const std::string& streamID, const std::string& extraInfo,
                               int sendSeq);

    bool IsPublishing() const { return !m_own.empty(); }
    bool IsSelfStream(const std::string& streamID) { return Find(streamID) != nullptr; }
    // The service's own name of a stream that this user publishes. Empty: he doesn't.
    std::string GetStreamGID(const std::string& streamID);
    // After a login again: the streams of this user that the room lists.
    void Compare(const StreamList& listed);

    void OnReady() override { SendTasks(); }
    void Reset() override;
    // Failed requests go out again.
    void OnTimer(unsigned /*id*/) override { SendTasks(); }

private:
    enum class Kind { Add, Delete, ExtraInfo };
    struct Task {
        Kind kind;
        StreamInfo stream;
        int sendSeq = 0;
        bool isSent = false;  // its answer is to come
    };
    static constexpr size_t kMaxTasks = 1000;  // further requests are refused
    static constexpr unsigned kRetryMs = 2000;

    void AddTask(Kind kind, StreamInfo stream, int sendSeq);
    void SendTasks();
    void Send(Task& task);
    void OnAnswer(Kind kind, int sendSeq, const RoomAnswer& answer);
    void Apply(const Task& task, const RoomAnswer& answer);
    void Report(Kind kind, int error, const char* roomID, int sendSeq, const std::string& streamID);
    const Task* FindTask(Kind kind, const std::string& streamID) const;
    StreamInfo* Find(const std::string& streamID);

    RoomStreams& m_streams;
    StreamList m_own;  // as the service confirmed them
    std::vector<Task> m_tasks;
};

}  // namespace VUMO::ROOM
