#include "room/room_client.h"

#include <utility>

#include "av/net/http_center.h"
#include "av/net/service_request.h"
#include "base/log.h"
#include "base/queue_runner.h"
#include "base/redact.h"
#include "base/time_util.h"
#include "kernel/module/datacollector/data_collector.h"
#include "room/room_json.h"
#include "room/room_request.h"

namespace VUMO::ROOM {

static constexpr char kTag[] = "RoomClient";

VumoRoomClient::VumoRoomClient(Setting& setting, CVUMOTaskBase* roomTask)
    : m_setting(setting), m_task(roomTask) {}

void VumoRoomClient::Init() {
    TV_LOG(ESYSLOG_NOTICE, "[VumoRoomClient::Init]");
    m_roomInfo = nullptr;
}

void VumoRoomClient::Uninit() {
    TV_LOG(ESYSLOG_NOTICE, "[VumoRoomClient::Uninit]");
    m_roomInfo = nullptr;
}

const std::string& VumoRoomClient::GetSessionSecret() {
    if (m_sessionSecret.empty()) m_sessionSecret = std::to_string(GetCurrentTimeSec());
    return m_sessionSecret;
}

rapidjson::Document VumoRoomClient::NewDocument() {
    rapidjson::Document document(rapidjson::kObjectType);
    if (!m_roomInfo) return document;
    AddRoomCommonHeader(document, m_setting, GetSessionSecret(), m_roomInfo->customToken,
                        NextRequestSeq());
    AddSessionHeader(document, m_setting, *m_roomInfo);
    return document;
}

bool VumoRoomClient::CheckSessionId(uint64_t sessionID) const {
    if (m_roomInfo && m_roomInfo->session.sessionID == sessionID) return true;
    TV_LOG(ESYSLOG_ERROR, "[CheckSessionId] sessionId is not same");
    return false;
}

void VumoRoomClient::UploadStatistics() const {
    AV::GetDataCollector().Upload(m_setting.GetUserID(), "");
}

bool VumoRoomClient::Send(const Request& request, const rapidjson::Document& document,
                          AnswerHandler handler) {
    BASE::CVumoHttpCenter* center = BASE::GetHttpCenter();
    if (!m_roomInfo || !center) return false;

    // Runs on "hc", once for every try: each sends the same bytes to the same addresses.
    const auto builder = [urls = m_setting.GetBaseUrls(), path = std::string(request.path),
                          body = BuildReqFromJson(document, true, request.path),
                          userAgent = BuildRoomUserAgent(m_setting)](
                             int, const BASE::HttpClientPtr& client) {
        return HttpUploadMultiUrl(client, urls, path, body, true, userAgent);
    };
    // Runs on "mt", which need not be the room task.
    const auto response = [weak = weak_from_this(), task = m_task, request,
                           sessionID = m_roomInfo->session.sessionID, handler = std::move(handler)](
                              int number, std::shared_ptr<std::string> body, int error, int) {
        auto answer = [=] {
            if (const auto self = weak.lock())
                self->OnAnswer(request, sessionID, number, error, body.get(), handler);
        };
        if (task->IsCurrent()) return answer();
        BASE::CVumoQueueRunner::PostTask(static_cast<CRefCount*>(nullptr), std::move(answer),
                                         task.get());
    };
    const uint32_t number = center->StartRequest(builder, response);
    if (request.latest) *request.latest = number;
    AV::GetDataCollector().SetTaskStarted(number, request.statistics, request.msgs);
    return number != 0;
}

void VumoRoomClient::OnAnswer(const Request& request, uint64_t sessionID, uint32_t number,
                              int error, const std::string* body, const AnswerHandler& handler) {
    if (request.checkSession && !CheckSessionId(sessionID)) return;
    auto& statistics = AV::GetDataCollector();
    if (request.latest) {
        if (number != *request.latest) {
            TV_LOG(ESYSLOG_ERROR, "[%s], rsp seq: %u, expecting: %u", request.name, number,
                   *request.latest);
            statistics.SetTaskFinished(number, error, request.staleText);
            return UploadStatistics();
        }
        *request.latest = 0;
    }
    TV_LOG(ESYSLOG_DEBUG, "[%s] error: %u, rsp: %s", request.name, error,
           body ? RedactSecrets(*body).c_str() : "NULL");
    const int result = handler(number, ReadAnswer(error, body));
    statistics.SetTaskFinished(number, result, "");
    if (request.uploadStatistics) UploadStatistics();
}

}  // namespace VUMO::ROOM
