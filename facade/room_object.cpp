/*
 * Makes one room instance, swaps its callback on later calls and gives it back, with m_room as the
 * only sign of whether it exists.
 */
#include "facade/room_object.h"

#include <utility>

#include "facade/log.h"

namespace VUMO::TIVORA {

static constexpr char kTag[] = "TVImpl";

void RoomObject::Create(ROOM::IVumoRoomCallback* callback) {
    if (!m_room) {
        m_room = ROOM::CreateInstance();
        m_room->SetRoomConfig(true, false);
    }
    m_room->SetCallback(callback);
}

void RoomObject::Release() {
    if (!m_room) return;
    m_room->SetCallback(nullptr);
    // m_room is already null while ReleaseInstance runs.
    ROOM::ReleaseInstance(std::exchange(m_room, nullptr));
}

ROOM::IVumoRoom* RoomObject::Get() const {
    if (!m_room) TV_LOG(ESYSLOG_ERROR, "[CheckRoomExist] object not alloc: InitSDK was not called");
    return m_room;
}

}  // namespace VUMO::TIVORA
