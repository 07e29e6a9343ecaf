// Fills the records that the application's callbacks get. Elements whose user ID doesn't fit are
// passed over, and as many empty records stand at the end: the count stays the list's.
#pragma once

#include <vector>

#include "kernel/module/push/room_records.h"
#include "tivora/room_types.h"

namespace VUMO::ROOM {

std::vector<VumoStreamInfo> MakeStreamInfoArray(const std::vector<StreamInfo>& streams);
std::vector<VumoUserInfo> MakeUserInfoArray(const std::vector<RoomUser>& users);
std::vector<VumoRoomMessage> MakeRoomMessageArray(const std::vector<RoomMessage>& messages);

}  // namespace VUMO::ROOM
