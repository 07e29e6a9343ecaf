// Follows the streams that the other users publish. The service counts every change: a push that
// fits the count is applied, and everything else is answered by fetching the whole list.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "room/room_feature.h"

namespace VUMO::ROOM {

struct StreamInfo {
    std::string userID;
    std::string userName;
    std::string streamID;
    std::string streamGID;  // the service's own name of the stream
    std::string extraInfo;
    std::string title;
    int32_t version = 0;
    uint64_t createTime = 0;
};
using StreamList = std::vector<StreamInfo>;

// Lists, login answers and pushes differ in what they tell.
struct StreamReading {
    size_t maxUserID = 511;
    bool hasVersions = false;  // without them a stream is older than any push
    bool hasTitles = true;
};
StreamList ReadStreams(const AV::CVumoJson& list, const StreamReading& reading);

std::vector<VumoStreamInfo> MakeStreamInfoArray(const StreamList& streams);

class RoomStreams final : public RoomFeature {
public:
    using RoomFeature::RoomFeature;

    // For the application, from what is known.
    void GetCurrentStreamList();
    const StreamList& GetList() const { return m_list; }

    // The login that was answered is complete. Both take over its list and return this user's own
    // streams in it; the second reports what has changed.
    StreamList BeginWithLoginList();
    StreamList TakeOwnOfLoginList();
    void ReportLoginList();

    // This user's own streams count too, but nothing is pushed about them.
    void CountOwnChange() { ++m_seq; }

    void OnLoginSent() override;
    void OnLoginAnswer(const AV::CVumoJson& data) override;
    void OnHeartBeat(const AV::CVumoJson& data) override;
    bool OnPush(uint32_t command, const AV::CVumoJson& push) override;
    void Reset() override;

private:
    void GetServerStreamList();
    void OnGetCurrentStreamList(RoomAnswer& answer);
    // Reports what changes when the known streams are replaced by the list, without this user's.
    void StreamUpdateCallback(StreamList streams);

    void OnAdded(const StreamList& streams);
    void OnDeleted(const StreamList& streams);
    void OnUpdated(const StreamList& streams);
    void Report(VumoStreamUpdateType type, const StreamList& streams);
    void ReportInfo(const StreamList& streams);

    StreamList m_list;
    StreamList m_loginList;
    int m_seq = 0;  // the service's count of stream changes
    int m_seqBeforeQuery = 0;
    int m_seqMissed = 0;  // of the newest push that came during a fetch and didn't fit the count
    bool m_isQuerying = false;
    uint32_t m_query = 0;  // number of the latest fetch; answers to others are late
};

}  // namespace VUMO::ROOM
