/*
 * Turns the module's own stream, user and message records into arrays of the fixed-size public
 * structs. The three functions at the end share one template, which copies the user's ID and name
 * and leaves the other fields to the Fill overload that fits the record type.
 */
#include "room/public_records.h"

#include <cstring>

namespace VUMO::ROOM {
namespace {

template <size_t size>
bool CopyText(char (&to)[size], const std::string& text) {
    // A text as long as the field is refused too, since the terminator needs a byte: a 64-byte
    // field takes at most 63 characters. No terminator is written, so the field must be zeroed
    // beforehand.
    if (text.empty() || text.size() >= size) return false;
    std::memcpy(to, text.data(), text.size());
    return true;
}

void Fill(VumoStreamInfo& to, const StreamInfo& from) {
    CopyText(to.streamID, from.streamID);
    CopyText(to.extraInfo, from.extraInfo);
    to.createTime = from.createTime;
}

void Fill(VumoUserInfo& to, const RoomUser& from) {
    to.updateFlag = from.updateFlag;
    to.role = from.role;
}

void Fill(VumoRoomMessage& to, const RoomMessage& from) {
    to.role = from.role;
    CopyText(to.content, from.content);
    to.messageID = from.messageID;
    to.type = from.type;
    to.priority = from.priority;
    to.category = from.category;
    to.sendTime = from.sendTime;
}

template <typename Public, typename Record>
std::vector<Public> MakeArray(const std::vector<Record>& records) {
    std::vector<Public> array(records.size());
    auto to = array.begin();
    for (const Record& record : records) {
        // The slot is kept for the next record: if the second of three IDs is too long, the first
        // and third records fill slots 0 and 1.
        if (!CopyText(to->userID, record.userID)) continue;
        CopyText(to->userName, record.userName);
        Fill(*to++, record);
    }
    return array;
}

}  // namespace

std::vector<VumoStreamInfo> MakeStreamInfoArray(const std::vector<StreamInfo>& streams) {
    return MakeArray<VumoStreamInfo>(streams);
}
std::vector<VumoUserInfo> MakeUserInfoArray(const std::vector<RoomUser>& users) {
    return MakeArray<VumoUserInfo>(users);
}
std::vector<VumoRoomMessage> MakeRoomMessageArray(const std::vector<RoomMessage>& messages) {
    return MakeArray<VumoRoomMessage>(messages);
}

}  // namespace VUMO::ROOM
