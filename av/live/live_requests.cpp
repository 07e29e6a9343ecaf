/*
 * Builds JSON requests to the live-stream service, sends them through the HTTP center and turns
 * what comes back into a LiveAnswer. Start puts the members and the session text into the builder
 * by value, so the builder can run on another thread without touching this object. An answer goes
 * through ReadAnswer, then to the statistics, and reaches the handler only if the owner still
 * lives and an app ID is set.
 */
#include "av/live/live_requests.h"

#include <rapidjson/document.h>

#include "av/dispatch/http_request.h"
#include "av/dispatch/speed_test_report.h"
#include "av/live/live_log.h"
#include "av/live/service_error_name.h"
#include "av/net/http_center.h"
#include "av/net/service_request.h"
#include "base/names.h"
#include "base/time_util.h"
#include "kernel/module/datacollector/data_collector.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "StreamMgr";

bool IsHeartbeat(std::string_view path) {
    return path == "/hb/get" || path == "/anchor/hb";
}

void AddTo(rapidjson::Document& document, const LiveRequests::Member& member) {
    auto& allocator = document.GetAllocator();
    // The name isn't copied, so it must outlive the document; a string literal does. Texts are
    // copied with the allocator.
    const auto key = rapidjson::StringRef(member.name);
    // A number of 0 is still sent: only an unset one is left out.
    if (member.number) document.AddMember(key, *member.number, allocator);
    if (!member.text.empty())
        document.AddMember(key, rapidjson::Value(member.text.c_str(), allocator), allocator);
    rapidjson::Value array(rapidjson::kArrayType);
    if (SpeedDetailToJson(array, member.speedTest, allocator))
        document.AddMember(key, array, allocator);
}

// What the log calls the request of a path.
const char* OperationName(std::string_view path) {
    // Any path that isn't named here, the heartbeats among them, goes by the last name.
    return path == "/anchor/login"    ? "DoAnchorLogin"
           : path == "/anchor/logout" ? "AnchorLogout"
           : path == "/stream/stop"   ? "CleanPublishState"
                                      : "SyncData";
}

// On the console, for the application's developer.
void ShowTransferError(std::string_view path, uint32_t error) {
    // A failed transfer on another path, such as "/stream/stop", shows nothing on the console.
    if (path == "/anchor/login")
        VerboseLog("Anchor Start Publish Error[%u]. Check Your Network!", error);
    else if (path == "/anchor/logout")
        VerboseLog("Anchor Logout Error[%u]. Check Your Network", error);
    else if (IsHeartbeat(path))
        VerboseLog("Sync Data Error. Error[%u] Check Your Network", error);
}

void ShowRefusal(std::string_view path, uint32_t code) {
    VerboseLog("%s Error. Error[%u]: %s",
               path == "/anchor/login"    ? "Anchor Start Publish"
               : path == "/anchor/logout" ? "Anchor Logout"
               : path == "/stream/stop"   ? "Stop Publish Stream"
                                          : "Sync Data",
               code, ServiceErrorName(code));
}

LiveAnswer ReadAnswer(const char* path, const std::string& body, uint32_t error,
                      uint32_t errorWithoutCode) {
    LiveAnswer answer{.error = error, .transferError = error};
    if (error != 0) {
        ShowTransferError(path, error);
        return answer;
    }
    // A good transfer without a body counts as success: the error stays 0, and there is no message
    // or data.
    if (body.empty()) return answer;
    const CVumoJson json(body.c_str());
    if (!json.IsValid() || !json.HasMember("code")) {
        // The transfer itself worked, so transferError stays 0 and callers can tell the cases
        // apart. Example: a proxy's HTML page gives error 0x100001 by default, with transferError
        // 0.
        answer.error = errorWithoutCode;
        if (answer.error == LiveAnswer::kNoResponse) {
            answer.message = "no rsp";
            ShowRefusal(path, answer.error);
        } else {
            answer.message = "not an answer of the service";
        }
        return answer;
    }
    answer.error = json["code"].GetUInt();
    answer.message = json["message"].GetStdString();
    answer.data = json["data"];
    TV_LOG(ESYSLOG_NOTICE, "[CVumoLiveStreamMgr] %s, code: %u, %s", path, answer.error,
           answer.message.c_str());
    if (answer.error != 0) ShowRefusal(path, answer.error);
    return answer;
}

}  // namespace

// The members are fixed here, on "mt"; the builder runs on "hc", once for each try.
int LiveRequests::Start(const char* path, std::vector<Member> members, const char* task,
                        std::vector<TaskMsg> taskMsgs, Handler handler, uint32_t errorWithoutCode) {
    BASE::CVumoHttpCenter* http = BASE::GetHttpCenter();
    if (!http) return 0;
    // Later requests reuse this text until NewSession empties it.
    if (m_session.empty()) m_session = std::to_string(GetCurrentTimeSec());

    const auto build = [path, members = std::move(members), session = m_session](
                           int seq, const BASE::HttpClientPtr& client) {
        // The settings are read at each try, so a retry uses the app ID and base URLs of that
        // moment, unlike the members and the session, which stay as they were at the start.
        const Setting& setting = GetSetting();
        if (setting.GetAppID() == 0) {
            TV_LOG(ESYSLOG_NOTICE, "[CVumoLiveStreamMgr::CheckStreamMgrInited] appId is 0");
            TV_LOG(ESYSLOG_ERROR, "[CVumoLiveStreamMgr::%s] appID is 0", OperationName(path));
            return false;
        }
        client->ignoresLimit = std::string_view(path) == "/anchor/logout";
        rapidjson::Document document(rapidjson::kObjectType);
        AddReqCommonFields(document, session.c_str(), uint32_t(seq));
        for (const Member& member : members) AddTo(document, member);
        const bool heartbeat = IsHeartbeat(path);
        bool isFromCache = false;
        const bool ok = HttpUploadWithBackupUrl(
            client, heartbeat ? setting.GetHbBaseUrl() : setting.GetBaseUrl(),
            heartbeat ? setting.GetBackupHbBaseUrl() : setting.GetBackupBaseUrl(), path,
            BuildReqFromJson(document, false, path), &isFromCache);
        GetDataCollector().AddTaskMsg(uint32_t(seq), "b_dns_from_cache", BoolToString(isFromCache));
        return ok;
    };
    // The holder dies with this object, and answers come on the thread that ends it.
    const auto answer = [path, errorWithoutCode, alive = CRefPtr<CRefCount>(m_runner.GetHolder()),
                         handler = std::move(handler)](int seq,
                                                       const std::shared_ptr<std::string>& body,
                                                       int error, int retryCount) {
        const LiveAnswer read =
            ReadAnswer(path, body ? *body : "", uint32_t(error), errorWithoutCode);
        GetDataCollector().AddTaskMsg(uint32_t(seq), "RetryCount", retryCount);
        GetDataCollector().SetTaskFinished(uint32_t(seq), int(read.error), read.message);
        // The statistics have been told by now, so their task is finished even when the owner is
        // gone and the handler must not run.
        if (!alive->IsValid()) return;
        if (GetSetting().GetAppID() != 0) return handler(seq, read);
        TV_LOG(ESYSLOG_ERROR, "[CVumoLiveStreamMgr::%s] RSP, appID is 0", OperationName(path));
    };
    // This callback borrows the arguments by reference and moves the messages out, so it relies on
    // running inside StartRequest, and once.
    return http->StartRequest(build, answer, [&](uint32_t seq) {
        GetDataCollector().SetTaskStarted(seq, task, std::move(taskMsgs));
    });
}

}  // namespace VUMO::AV
