// Follows the streams that the other users publish. The service counts every change: a push that
// fits the count is applied, and everything else is answered by fetching the whole list.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/timer.h"
#include "room/room_feature.h"
#include "room/stream_table.h"

namespace VUMO::ROOM {

// Lists, login answers and pushes differ in what they tell.
struct StreamReading {
    bool hasVersions = false;  // without them a stream is older than any push
    bool hasTitles = true;
};
StreamList ReadStreams(const AV::CVumoJson& list, const StreamReading& reading);

VumoStreamInfo MakeStreamInfo(const StreamInfo& stream);
template <class Streams>
std::vector<VumoStreamInfo> MakeStreamInfoArray(const Streams& streams) {
    std::vector<VumoStreamInfo> array;
    array.reserve(streams.size());
    for (const StreamInfo& stream : streams) array.push_back(MakeStreamInfo(stream));
    return array;
}

class RoomStreams final : public RoomFeature, public CVUMOTimer {
public:
    using RoomFeature::RoomFeature;

    // For the application, from what is known.
    void GetCurrentStreamList();
    const StreamTable& GetList() const { return m_list; }
    bool IsRoomStream(const std::string& streamID) { return m_list.Find(streamID) != nullptr; }

    // The login that was answered is complete. Both take over its list and return this user's own
    // streams in it; the second reports what has changed.
    StreamList BeginWithLoginList();
    StreamList TakeOwnOfLoginList();
    void ReportLoginList();

    // This user's own streams count too, but nothing is pushed about them.
    int CountOwnChange() { return ++m_seq; }

    // The login brings a list: nothing that waits for one may go on.
    void OnLoginSent() override { ForgetQuery(); }
    void OnLoginAnswer(const AV::CVumoJson& data) override;
    void OnHeartBeat(const AV::CVumoJson& data) override;
    bool OnPush(uint32_t command, const AV::CVumoJson& push) override;
    void Reset() override;
    // A list that failed is asked for again.
    void OnTimer(unsigned /*id*/) override { GetServerStreamList(); }

private:
    void GetServerStreamList();
    void ForgetQuery();
    void OnGetCurrentStreamList(RoomAnswer& answer);
    // Reports what changes when the known streams are replaced by the list, without this user's.
    void StreamUpdateCallback(StreamList streams);

    // Apply a push and report it. How many streams the log names.
    size_t OnAdded(const StreamList& streams);
    size_t OnDeleted(const StreamList& streams);
    size_t OnUpdated(const StreamList& streams);
    void Report(VumoStreamUpdateType type, const StreamList& streams);
    void ReportInfo(const StreamList& streams);

    StreamTable m_list;
    StreamList m_loginList;
    int m_seq = 0;  // the service's count of stream changes
    int m_seqBeforeQuery = 0;
    int m_seqMissed = 0;  // of the newest push that came during a fetch and didn't fit the count
    bool m_isQuerying = false;
    int m_failures = 0;    // of lists in a row
    uint32_t m_query = 0;  // number of the latest fetch; answers to others are late
};

}  // namespace VUMO::ROOM
