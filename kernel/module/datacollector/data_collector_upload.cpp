/*
 * Sends the records that wait in the local database to the service and settles each request by its
 * answer. UploadAll hands the waiting keys to UploadCollectData, which notes them in
 * m_pendingUploads and starts an HTTP request whose body a callback builds from the database. The
 * answer is posted back to "dc", where HandleUploadRsp deletes the records on success or queues
 * their keys for another try on failure. The lists and m_pendingUploads belong to that thread and
 * have no lock; the callbacks carry copies and shared pointers instead.
 */
#include <rapidjson/document.h>

#include <algorithm>
#include <ctime>

#include "av/net/service_request.h"
#include "av/settings/av_context.h"
#include "av/settings/device_id.h"
#include "av/settings/setting.h"
#include "base/ids.h"
#include "base/json.h"
#include "base/log.h"
#include "kernel/module/datacollector/data_collector.h"

namespace VUMO::AV {

namespace {

constexpr char kTag[] = "DC";

constexpr char kPath[] = "/speed/logs";

// Shared by the whole process and atomic, because it may be set on one thread while a request is
// being built on another. While it is null, no upload is sent.
std::atomic<DataCollector::UploadFunction> g_upload{nullptr};

// The records of the keys, completed for sending. Unreadable ones are skipped.
rapidjson::Value GetUploadCollectData(DataBaseOperation& db, const std::vector<std::string>& keys,
                                      rapidjson::Document::AllocatorType& allocator) {
    const std::string userId = GetSetting().GetUserID();
    const std::string deviceId = GetDeviceID();
    rapidjson::Value records(rapidjson::kArrayType);
    for (const std::string& key : keys) {
        std::string text;
        if (!db.ReadData(key, text)) {
            TV_LOG(ESYSLOG_ERROR, "[DataCollector::GetUploadCollectData] get data error");
            continue;
        }
        // Parsed with the allocator of the whole batch, so that PushBack below can move the
        // record's values into the array. With an allocator of its own they would dangle once this
        // document is destroyed.
        rapidjson::Document record(&allocator);
        record.Parse(text.data(), text.size());
        if (record.HasParseError() || !record.IsObject()) {
            db.DeleteData(key);
            TV_LOG(ESYSLOG_ERROR,
                   "[DataCollector::GetUploadCollectData] data %s cannot seralized, delete data",
                   text.c_str());
            continue;
        }
        if (!record.HasMember("id_name")) {
            TV_LOG(ESYSLOG_NOTICE, "[DataCollector::GetUploadCollectData] don't have userId");
            record.AddMember("id_name", rapidjson::Value(userId.c_str(), allocator), allocator);
        }
        record.AddMember("abs_time_upload", int64_t(time(nullptr)), allocator);
        record.AddMember("s_dev_id", rapidjson::Value(deviceId.c_str(), allocator), allocator);
        records.PushBack(record, allocator);
    }
    return records;
}

std::string BuildBody(DataBaseOperation& db, const std::vector<std::string>& keys,
                      const std::string& channel, int seq) {
    rapidjson::Document document(rapidjson::kObjectType);
    auto& allocator = document.GetAllocator();
    AddReqCommonFields(document, "", uint32_t(seq));
    if (!channel.empty())
        document.AddMember("live_channel", rapidjson::Value(channel.c_str(), allocator), allocator);
    document.AddMember("speed_detail", GetUploadCollectData(db, keys, allocator), allocator);
    return BuildReqFromJson(document, false, kPath);
}

// An empty body is a success. One that isn't JSON didn't come from the service (a captive portal's
// page, a proxy's error): the records must not be deleted for it.
uint32_t ErrorOfAnswer(const std::string& body) {
    if (body.empty()) return 0;
    TV_LOG(ESYSLOG_NOTICE, "[DC Upload RSP] %s", body.c_str());
    const CVumoJson answer(body.c_str());
    return answer.IsValid() ? answer["code"].GetUInt() : uint32_t(BASE::kHttpBuilderRefused);
}

}  // namespace

void DataCollector::SetUploadFunction(UploadFunction upload) {
    g_upload = upload;
}

DataCollector::UploadFunction DataCollector::GetUploadFunction() {
    return g_upload;
}

void DataCollector::UploadAll(const std::string& channel) {
    SaveNoUserIdList();
    TV_LOG(ESYSLOG_NOTICE, "[DataCollector::Upload] upload data collect");
    if (!m_waitingList.empty()) {
        TV_LOG(ESYSLOG_NOTICE, "[DataCollector::Upload] reprot count %d",
               int(m_waitingList.size()));
        UploadCollectData(Keys(m_waitingList.begin(), m_waitingList.end()), channel);
        // UploadCollectData has its own copy of the keys by now. From here the answer decides what
        // becomes of each record.
        m_waitingList.clear();
    }
    UpdatePendingCounts();
}

void DataCollector::UploadCollectData(Keys keys, const std::string& channel) {
    if (keys.empty()) return;
    const int uploadId = int(NextGlobalSeq());
    // Entered before the request starts, since an answer and an immediate refusal both look the
    // keys up here. The application's number is kept to tell later whether it is still the current
    // one.
    m_pendingUploads[uploadId] = {m_appId, keys};
    TV_LOG(ESYSLOG_NOTICE, "[DataCollector::UploadCollectData] http reprot %d from %s to %s",
           uploadId, keys.front().c_str(), keys.back().c_str());

    // Holds the database by shared pointer and its own copy of the keys, so it depends on neither
    // m_db nor the lists when it runs.
    const auto build = [db = m_db, keys, channel](int seq, const BASE::HttpClientPtr& client) {
        // Read once, so that the check and the call see the same function even if another is set
        // in between.
        const UploadFunction upload = g_upload;
        if (!upload) return false;
        const Setting& setting = GetSetting();
        return upload(client, setting.GetReportBaseUrl(), setting.GetBackupReportBaseUrl(), kPath,
                      BuildBody(*db, keys, channel, seq), nullptr);
    };
    // The answer may outlive this object: it only touches what it holds, and the runner's holder
    // drops the job then.
    const auto answer = [this, uploadId, holder = CRefPtr<CRefCount>(m_runner.GetHolder()),
                         task = m_task](int, const std::shared_ptr<std::string>& body, int error,
                                        int retryCount) {
        // A transport error takes precedence over the body. Without an error, a missing body
        // counts as success, like an empty one.
        const uint32_t code = error != 0 ? uint32_t(error) : body ? ErrorOfAnswer(*body) : 0;
        BASE::CVumoQueueRunner::PostTask(
            holder.get(), [=, this] { HandleUploadRsp(uploadId, code, retryCount); }, task.get());
    };
    BASE::CVumoHttpCenter* http = BASE::GetHttpCenter();
    // 0 means that no request was started, so the failure is handled here; otherwise the keys
    // would stay in m_pendingUploads.
    if (!http || http->StartRequest(build, answer) == 0)
        HandleUploadRsp(uploadId, uint32_t(BASE::kHttpBuilderRefused), 0);
}

void DataCollector::HandleUploadRsp(int uploadId, uint32_t error, int retryCount) {
    const auto found = m_pendingUploads.find(uploadId);
    if (found == m_pendingUploads.end()) {
        TV_LOG(ESYSLOG_NOTICE, "[DC RSP] cannot find upload seq %d", uploadId);
        return;
    }
    // Taken out of the map before anything else, so a second answer with this number finds
    // nothing.
    const PendingUpload upload = std::move(found->second);
    m_pendingUploads.erase(found);
    TV_LOG(ESYSLOG_NOTICE, "[DC RSP] http requet finied %d", uploadId);

    if (error == 0) {
        // The records are removed only now, so those of a request still under way survive a
        // restart.
        for (const std::string& key : upload.keys) m_db->DeleteData(key);
        TV_LOG(ESYSLOG_NOTICE, "[DC RSP] delete data from db success");
        return;
    }
    TV_LOG(ESYSLOG_ERROR, "[DC RSP] error: %u, try count: %d", error, retryCount);
    // Records of another application stay where they are; the next start deletes them.
    if (upload.appId == m_appId) {
        for (const std::string& key : upload.keys) {
            // Refreshed for each key, because the one before may have filled the last place: with
            // 2047 pending and three new keys, the first is kept and the other two are deleted.
            UpdatePendingCounts();
            // After UnInit() and Init() the key was already found in the database.
            if (std::find(m_retryList.begin(), m_retryList.end(), key) != m_retryList.end())
                continue;
            if (PendingCount() < kMaxPending) {
                m_retryList.push_back(key);
                continue;
            }
            m_db->DeleteData(key);
            TV_LOG(ESYSLOG_WARNING,
                   "[DC RSP] error, delete data from db, pending event list size: %u(%u, %u, %u)",
                   unsigned(PendingCount()), m_noUserCount.load(), m_waitingCount.load(),
                   m_retryCount.load());
        }
        UpdatePendingCounts();
    }
    RestartTimerIfStopped();
}

}  // namespace VUMO::AV
