// The room service's HTTP client; every room has one. Each request is one POST. Only on the room
// task, whatever thread the HTTP centre answers on.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>

#include "av/net/http_center.h"
#include "base/ref_ptr.h"
#include "base/task_base.h"
#include "room/room_request.h"

namespace VUMO::ROOM {

class VumoRoomClient : public IRoomRequests, public std::enable_shared_from_this<VumoRoomClient> {
public:
    using HttpCenterGetter = std::function<BASE::CVumoHttpCenter*()>;  // null: there is none
    VumoRoomClient(const Setting& setting, CVUMOTaskBase* roomTask, HttpCenterGetter getHttpCenter);

    void SetRoomInfo(const RoomInfo* info) override;
    void Send(RoomRequest request, AnswerHandler handler) override;

private:
    std::string MakeBody(const RoomRequest& request);
    void OnAnswer(const RoomRequest& request, uint32_t number, int error, const std::string* body,
                  const AnswerHandler& handler);

    const Setting& m_setting;
    const CRefPtr<CVUMOTaskBase> m_task;
    const HttpCenterGetter m_getHttpCenter;
    const RoomInfo* m_roomInfo = nullptr;
    std::string m_sessionSecret;
    std::map<std::string, uint32_t> m_latest;  // number of the latest request, by name
};

}  // namespace VUMO::ROOM
