// A request to the room service, and the parts that all of them have in common.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "av/net/http_client.h"
#include "kernel/module/datacollector/task_info.h"
#include "room/room_answers.h"
#include "room/room_info.h"
#include "room/room_json.h"
#include "room/room_setting.h"

namespace VUMO::ROOM {

struct RoomRequest {
    const char* path;
    const char* name;               // of the statistics task
    const char* answerText;         // in the log, with the error and the answer
    JsonObject members;             // behind the common ones
    std::vector<AV::TaskMsg> msgs;  // of the statistics task
    bool uploadStatistics = false;
    const char* staleText = nullptr;       // given: only the latest request of its name is answered
    bool wantsStale = false;               // the others are answered too
    bool hidesAnswer = false;              // from the log: others' messages are in it
    bool ignoresLimit = false;             // of requests a minute
    std::optional<uint32_t> seq;           // of the body; without it the next request number
    std::shared_ptr<const RoomInfo> room;  // in place of the one that SetRoomInfo() gave
    // Turns true: it isn't tried again.
    std::shared_ptr<const std::atomic<bool>> isWithdrawn;
};

// The handler may correct the result, for the statistics.
using AnswerHandler = std::function<void(RoomAnswer& answer)>;

// Carries the requests of one room. Only on the room task.
class IRoomRequests {
public:
    virtual ~IRoomRequests() = default;

    // Read by every request without a room of its own.
    virtual void SetRoomInfo(const RoomInfo* info) = 0;
    // The handler is called once, never inside this call, also for what can't be sent. Unless this
    // object is gone by then, or a newer request has replaced this one.
    virtual void Send(RoomRequest request, AnswerHandler handler) = 0;
};

// Who asks, with the proof that he holds the application's signature.
void AddRoomCommonHeader(JsonObject& body, const Setting& setting, const std::string& sessionSecret,
                         const std::string& customToken, uint32_t seq);
// In which room and session he asks.
void AddSessionHeader(JsonObject& body, const Setting& setting, const RoomInfo& room);

// Each one carries a new number.
std::string BuildRoomUserAgent(const Setting& setting);

// Prepares a POST to the path at the first base URL that can be reached. Resolves names: on "hc".
bool HttpUploadMultiUrl(const BASE::HttpClientPtr& client, const std::vector<std::string>& baseUrls,
                        const std::string& path, const std::string& body, bool isJson,
                        const std::string& userAgent);

}  // namespace VUMO::ROOM
