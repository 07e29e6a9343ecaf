// The room service's HTTP client; every room has one. Each operation is one POST, and its answer
// comes later through the callback: unless the client or, for most operations, the session that
// asked is gone by then, or a newer request of the kind replaced it.
//
// Only on the room task.
#pragma once

#include <rapidjson/document.h>

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "base/ref_ptr.h"
#include "base/task_base.h"
#include "kernel/module/datacollector/task_info.h"
#include "kernel/module/push/setting.h"
#include "room/room_client_callback.h"
#include "room/room_info.h"

namespace VUMO::ROOM {

class VumoRoomClient : public std::enable_shared_from_this<VumoRoomClient> {
public:
    VumoRoomClient(Setting& setting, CVUMOTaskBase* roomTask);

    void Init();
    void Uninit();
    void SetCallback(IVumoRoomClientCallback* callback) { m_callback = callback; }
    // Read by every request; none is made without it.
    void SetRoomInfo(const RoomInfo* info) { m_roomInfo = info; }

    // True: the request is on its way.
    bool LoginRoom(const std::string& roomID, const std::string& roomName);
    bool Logout(const std::string& roomID, int role);
    bool HeartBeat();
    bool GetCurrentStreamList();
    // index: of the first user wanted.
    bool GetCurrentUserList(uint32_t index, bool timeAscending);

private:
    // What an operation does with its answer. The result is the final one for the statistics.
    using AnswerHandler = std::function<int(uint32_t number, RoomAnswer answer)>;

    struct Request {
        const char* path;
        const char* name;                 // in the log
        const char* statistics;           // task name
        std::vector<AV::TaskMsg> msgs;    // of the statistics task
        uint32_t* latest = nullptr;       // only the latest request of its kind is answered
        const char* staleText = nullptr;  // statistics of the others
        bool checkSession = false;        // only the session that asked is answered
        bool uploadStatistics = false;
    };

    // The document with both headers. A null room info gives an empty one.
    rapidjson::Document NewDocument();
    const std::string& GetSessionSecret();
    bool CheckSessionId(uint64_t sessionID) const;
    void AddConfigList(rapidjson::Document& document) const;
    bool Send(const Request& request, const rapidjson::Document& document, AnswerHandler handler);
    void OnAnswer(const Request& request, uint64_t sessionID, uint32_t number, int error,
                  const std::string* body, const AnswerHandler& handler);
    void UploadStatistics() const;

    Setting& m_setting;
    const CRefPtr<CVUMOTaskBase> m_task;
    IVumoRoomClientCallback* m_callback = nullptr;
    const RoomInfo* m_roomInfo = nullptr;
    std::string m_sessionSecret;

    // Numbers of the requests whose answers are awaited; 0: none.
    uint32_t m_loginNumber = 0;
    uint32_t m_logoutNumber = 0;
    uint32_t m_streamListNumber = 0;
    uint32_t m_userListNumber = 0;
};

}  // namespace VUMO::ROOM
