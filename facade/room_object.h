// The room that a part of the top-level interface works with: it exists while the SDK is
// initialised. Only on "mt".
#pragma once

#include "tivora/room.h"

namespace VUMO::TIVORA {

class RoomObject {
public:
    // Makes the room on the first call, and registers the callback.
    void Create(ROOM::IVumoRoomCallback* callback);
    // No callback comes afterwards.
    void Release();

    // Null, after a log line, when there is none.
    ROOM::IVumoRoom* Get() const;
    explicit operator bool() const { return m_room != nullptr; }

private:
    ROOM::IVumoRoom* m_room = nullptr;
};

}  // namespace VUMO::TIVORA
