#include "av/live/log_uploader.h"

#include <unistd.h>

#include <string>

#include "av/dispatch/http_request.h"
#include "av/dispatch/vumo_dns.h"
#include "av/live/live_log.h"
#include "av/live/log_archive.h"
#include "av/net/http_center.h"
#include "av/net/service_request.h"
#include "av/settings/device_id.h"
#include "av/settings/task_runner.h"
#include "base/json.h"
#include "base/names.h"
#include "base/queue_runner.h"
#include "base/task_io.h"
#include "base/time_util.h"
#include "base/url.h"
#include "kernel/module/datacollector/data_collector.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "LogUploader";

// Who asks, and that he may.
struct Identity {
    std::string appID = std::to_string(GetSetting().GetAppID());
    std::string deviceID = GetDeviceID();
    std::string timestamp = std::to_string(GetCurrentTimeSec());
    std::string signature = CalcRequestSignature(std::stoull(timestamp), GetSetting().GetAppID(),
                                                 GetSetting().GetAppSign());
};

// Beside the logs.
std::string ArchivePath() {
    const std::string log = Setting::GetLogFilePath();
    return log.substr(0, log.rfind('/') + 1) + "vumoavlog.zip";
}

// On "hc".
bool BuildWhiteListQuery(const BASE::HttpClientPtr& client) {
    const Identity identity;
    TV_LOG(ESYSLOG_NOTICE, "[LogUploader::RequestNeedReportLog], appid:%s, userid:%s",
           identity.appID.c_str(), GetSetting().GetUserID().c_str());
    const std::string url = GetSetting().GetReportBaseUrl() +
                            "/log/white-list?appid=" + identity.appID +
                            "&deviceid=" + identity.deviceID + "&timestamp=" + identity.timestamp +
                            "&signature=" + identity.signature +
                            "&nettype=" + std::to_string(int(GetSetting().netType.Get()));
    return HttpGetSingleUrl(client, url) == kHttpSetupOk;
}

// On "hc", anew for each try.
bool BuildUpload(const BASE::HttpClientPtr& client, const std::string& archive) {
    if (!CreateZipFile(archive, {Setting::GetLogFilePath(), Setting::GetNextLogFilePath(),
                                 Setting::GetLastLogFilePath()})) {
        TV_LOG(ESYSLOG_NOTICE, "[LogUploader::CreateZipFile], CreateZipFile failed.");
        return false;
    }
    const std::string url = GetSetting().GetReportBaseUrl() + "/log/upload";
    const HostAddresses addresses = GetVumoDNS().GetIpOfDomain(GetBaseUrl(url).str());
    if (SetupHttpClient(client, url, addresses, BuildUserAgent()) != kHttpSetupOk) return false;
    const Identity identity;
    TV_LOG(ESYSLOG_NOTICE, "[LogUploader::DoUploadLogFile], appid:%s, userid:%s",
           identity.appID.c_str(), GetSetting().GetUserID().c_str());
    client->AddFormField("hello", identity.appID);
    client->AddFormField("appid", identity.appID);
    client->AddFormField("uin", GetSetting().GetUserID());
    client->AddFormField("deviceid", identity.deviceID);
    client->AddFormField("timestamp", identity.timestamp);
    client->AddFormField("signature", identity.signature);
    return client->Upload(url, "logs", archive);
}

// Only a number counts.
bool IsDeviceWanted(const std::string& body) {
    const CVumoJson type = CVumoJson(body.c_str())["data"]["type"];
    return type.GetStdString().empty() && type.GetUInt() % 2 == 1;
}

}  // namespace

void LogUploader::Init() {
    m_isUploadScheduled = m_isCheckScheduled = false;
    m_uploadSeq = m_checkSeq = 0;
}

void LogUploader::Uninit() {
    // The process may end before the upload. One that has begun goes on without the name.
    if (m_uploadSeq != 0) unlink(ArchivePath().c_str());
    Init();
}

void LogUploader::UploadLogFile(bool force) {
    TV_LOG(ESYSLOG_NOTICE, "[LogUploader::UploadLogFile] schedule to upload. force: %s",
           BoolToString(force));
    if (m_isUploadScheduled) {
        TV_LOG(ESYSLOG_NOTICE, "[LogUploader::UploadLogFile], already scheduled to upload, SKIP");
        return;
    }
    if (force) return UploadBehindWaitingLines();
    if (std::exchange(m_isCheckScheduled, true)) {
        TV_LOG(ESYSLOG_NOTICE, "[LogUploader::UploadLogFile], already scheduled to check, SKIP");
        return;
    }
    TV_LOG(ESYSLOG_NOTICE, "[LogUploader::UploadLogFile] schedule to check.");
    BASE::CVumoQueueRunner::PostDelayedTask(
        GetAVScope(),
        [this, alive = std::weak_ptr(m_alive)] {
            if (alive.expired()) return;
            m_isCheckScheduled = false;
            if (GetSetting().GetAppID() != 0) return RequestNeedReportLog();
            TV_LOG(ESYSLOG_WARNING, "[LogUploader::UploadLogFile] app id is 0.");
        },
        GetMainTask(), checkDelayMs);
}

// What was logged before the request is in the files once "log" comes to this job.
void LogUploader::UploadBehindWaitingLines() {
    m_isUploadScheduled = true;
    PostToTask(
        [this, alive = std::weak_ptr(m_alive)] {
            PostToMainTask([this, alive] {
                if (alive.expired()) return;
                m_isUploadScheduled = false;
                DoUploadLogFile();
            });
        },
        GetLogTask());
}

void LogUploader::RequestNeedReportLog() {
    TV_LOG(ESYSLOG_NOTICE, "[LogUploader::RequestNeedReportLog], enter.");
    if (m_checkSeq != 0) {
        TV_LOG(ESYSLOG_NOTICE,
               "[LogUploader::RequestNeedReportLog], requesting %u, abandon new request.",
               unsigned(m_checkSeq));
        return;
    }
    BASE::CVumoHttpCenter* const http = BASE::GetHttpCenter();
    if (!http) return;
    m_checkSeq = http->StartRequest(
        [](int, const BASE::HttpClientPtr& client) { return BuildWhiteListQuery(client); },
        [this, alive = std::weak_ptr(m_alive)](int seq, const std::shared_ptr<std::string>& body,
                                               int error, int retryCount) {
            if (alive.expired()) return;
            m_checkSeq = 0;
            const bool isWanted = error == 0 && body && IsDeviceWanted(*body);
            TV_LOG(ESYSLOG_NOTICE,
                   "[LogUploader::HandleRequestNeedReportLog] http error: %u, data error: %u, need "
                   "to upload: %s",
                   unsigned(error),
                   unsigned(error ? error : body && !CVumoJson(body->c_str()).IsValid()),
                   BoolToString(isWanted));
            DataCollector& collector = GetDataCollector();
            collector.AddTaskMsgs(uint32_t(seq),
                                  {{"need_report", isWanted}, {"RetryCount", retryCount}});
            collector.SetTaskFinished(uint32_t(seq), error, "");
            if (isWanted && !m_isUploadScheduled) UploadBehindWaitingLines();
        },
        [](uint32_t seq) { GetDataCollector().SetTaskStarted(seq, "log_white_list"); });
}

void LogUploader::DoUploadLogFile() {
    if (m_uploadSeq != 0) {
        TV_LOG(ESYSLOG_WARNING, "[LogUploader::DoUploadLogFile] uploading, SKIP");
        return;
    }
    BASE::CVumoHttpCenter* const http = BASE::GetHttpCenter();
    if (Setting::GetLogFilePath().empty() || !http) {
        TV_LOG(ESYSLOG_ERROR, "[LogUploader::DoUploadLogFile], log path not set.");
        return;
    }
    TV_LOG(ESYSLOG_NOTICE, "[LogUploader::DoUploadLogFile] go uploading");
    const std::string archive = ArchivePath();
    m_uploadSeq = http->StartRequest(
        [archive](int, const BASE::HttpClientPtr& client) { return BuildUpload(client, archive); },
        [this, archive, alive = std::weak_ptr(m_alive)](
            int seq, const std::shared_ptr<std::string>& body, int error, int retryCount) {
            unlink(archive.c_str());
            if (error == 0 && body) error = int(CVumoJson(body->c_str())["code"].GetUInt());
            TV_LOG(error ? ESYSLOG_ERROR : ESYSLOG_NOTICE,
                   "LogUploader::HandleUploadLogFile, upload file result: %u", unsigned(error));
            DataCollector& collector = GetDataCollector();
            collector.AddTaskMsg(uint32_t(seq), "RetryCount", retryCount);
            collector.SetTaskFinished(uint32_t(seq), error, "");
            collector.Upload(GetSetting().GetUserID(), "");
            if (!alive.expired()) m_uploadSeq = 0;
        },
        [](uint32_t seq) { GetDataCollector().SetTaskStarted(seq, "upload_log"); });
}

}  // namespace VUMO::AV
