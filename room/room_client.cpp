#include "room/room_client.h"

#include <string_view>
#include <utility>

#include "av/net/service_request.h"
#include "base/log.h"
#include "base/queue_runner.h"
#include "base/redact.h"
#include "base/time_util.h"
#include "kernel/module/datacollector/data_collector.h"

namespace VUMO::ROOM {

static constexpr char kTag[] = "RoomClient";

VumoRoomClient::VumoRoomClient(const Setting& setting, CVUMOTaskBase* roomTask,
                               HttpCenterGetter getHttpCenter)
    : m_setting(setting), m_task(roomTask), m_getHttpCenter(std::move(getHttpCenter)) {}

void VumoRoomClient::SetRoomInfo(const RoomInfo* info) {
    TV_LOG(ESYSLOG_NOTICE, info ? "[VumoRoomClient::Init]" : "[VumoRoomClient::Uninit]");
    m_roomInfo = info;
}

std::string VumoRoomClient::MakeBody(const RoomRequest& request) {
    if (m_sessionSecret.empty()) m_sessionSecret = std::to_string(GetCurrentTimeSec());
    const RoomInfo& room = request.room ? *request.room : *m_roomInfo;
    JsonObject body;
    AddRoomCommonHeader(body, m_setting, m_sessionSecret, room.customToken,
                        request.seq ? *request.seq : NextRequestSeq());
    AddSessionHeader(body, m_setting, room);
    body.insert(body.end(), request.members.begin(), request.members.end());
    rapidjson::Document document(rapidjson::kObjectType);
    JsonAddMembers(document, body, document.GetAllocator());
    return BuildReqFromJson(document, true, request.path);
}

void VumoRoomClient::Send(RoomRequest request, AnswerHandler handler) {
    BASE::CVumoHttpCenter* const center = m_roomInfo ? m_getHttpCenter() : nullptr;
    const std::string body = center ? MakeBody(request) : "";
    request.members.clear();
    const auto answer = [weak = weak_from_this(), request, handler = std::move(handler)](
                            int number, const std::shared_ptr<std::string>& text, int error) {
        if (const auto self = weak.lock())
            self->OnAnswer(request, uint32_t(number), error, text.get(), handler);
    };
    const auto post = [task = m_task, answer](auto... args) {
        BASE::CVumoQueueRunner::PostTask(
            static_cast<CRefCount*>(nullptr), [=] { answer(args...); }, task.get());
    };
    const auto openTask = [&request](uint32_t seq) {
        AV::GetDataCollector().SetTaskStarted(seq, request.name, request.msgs);
    };
    int number = 0;
    if (center) {
        // Runs on "hc", once for every try: each sends the same bytes to the same addresses.
        const auto builder =
            [urls = m_setting.GetBaseUrls(), path = std::string(request.path), body,
             userAgent = BuildRoomUserAgent(m_setting), ignoresLimit = request.ignoresLimit,
             isWithdrawn = request.isWithdrawn](int, const BASE::HttpClientPtr& client) {
                if (isWithdrawn && *isWithdrawn) return false;
                client->ignoresLimit = ignoresLimit;
                return HttpUploadMultiUrl(client, urls, path, body, true, userAgent);
            };
        // Runs on "mt", which need not be the room task.
        number = center->StartRequest(
            builder,
            [task = m_task, answer, post](int seq, std::shared_ptr<std::string> text, int error,
                                          int) {
                task->IsCurrent() ? answer(seq, text, error) : post(seq, text, error);
            },
            openTask);
    }
    if (request.staleText) m_latest[request.name] = uint32_t(number);
    if (number != 0) return;
    openTask(0);
    TV_LOG(ESYSLOG_ERROR, "[%s] can't be sent", request.name);
    post(0, std::shared_ptr<std::string>(), BASE::kHttpBuilderRefused);
}

void VumoRoomClient::OnAnswer(const RoomRequest& request, uint32_t number, int error,
                              const std::string* body, const AnswerHandler& handler) {
    auto& statistics = AV::GetDataCollector();
    const auto upload = [&] { statistics.Upload(m_setting.GetUserID(), ""); };
    if (request.staleText && number != m_latest[request.name]) {
        const std::string_view text = request.answerText;
        TV_LOG(ESYSLOG_ERROR, "%.*s, rsp seq: %u, expecting: %u", int(text.find(']') + 1),
               text.data(), number, m_latest[request.name]);
        statistics.SetTaskFinished(number, error, request.staleText);
        upload();
        if (!request.wantsStale) return;
        RoomAnswer answer = ReadAnswer(error, body);
        return handler(answer);
    }
    const std::string shown = !body                 ? "NULL"
                              : request.hidesAnswer ? std::to_string(body->size()) + " bytes"
                                                    : RedactSecrets(*body);
    TV_LOG(ESYSLOG_DEBUG, request.answerText, error, shown.c_str());
    RoomAnswer answer = ReadAnswer(error, body);
    handler(answer);
    statistics.SetTaskFinished(number, answer.result, "");
    if (request.uploadStatistics) upload();
}

}  // namespace VUMO::ROOM
