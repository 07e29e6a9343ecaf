#include "room/room_callback_center.h"

#include "av/settings/av_context.h"
#include "av/settings/task_runner.h"
#include "base/task_io.h"

namespace VUMO::ROOM {

bool CallbackCenter::Uninit() {
    m_slot.Reset();
    m_slot.WaitForFormer();
    return true;
}

void CallbackCenter::SetCallbackInner(IVumoRoomCallback* callback, uint32_t seq) {
    m_slot.Set(callback, seq);
    m_slot.WaitForFormer();
}

void CallbackCenter::OnLogoutRoom(int error, const char* roomID) {
    const auto report = [weak = weak_from_this(), error, room = std::string(roomID)] {
        const auto self = weak.lock();
        if (!self) return;
        self->m_slot.Run(
            [&](IVumoRoomCallback& callback) { callback.OnLogoutRoom(error, room.c_str()); });
    };
    CVUMOTaskBase* const mt = AV::GetMainTask();  // null without an AV layer
    AV::PostToTask(report, mt ? mt : vumotask_get_current());
}

}  // namespace VUMO::ROOM
