/*
 * Turns stored records into the body of one upload request, and the service's answer into an error
 * code where 0 means accepted. BuildRecordBatch reads each record by its key, completes it and
 * gathers the readable ones in the array speed_detail beside the common fields. No state is kept
 * between calls, and the database changes only when a record cannot be parsed.
 */
#include "kernel/module/datacollector/record_batch.h"

#include <rapidjson/document.h>

#include <ctime>

#include "av/net/http_center.h"
#include "av/net/service_request.h"
#include "av/settings/av_context.h"
#include "av/settings/av_setting.h"
#include "av/settings/device_id.h"
#include "base/json.h"
#include "base/log.h"
#include "kernel/module/datacollector/data_base_operation.h"

namespace VUMO::AV {

namespace {

constexpr char kTag[] = "DC";

constexpr char kBatchPath[] = "/speed/logs";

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
        // Shares the batch's allocator, since PushBack moves the values and they must outlive this
        // document.
        rapidjson::Document record(&allocator);
        record.Parse(text.data(), text.size());
        if (record.HasParseError() || !record.IsObject()) {
            // Text that does not parse now never will, so it is deleted rather than read again for
            // a later batch.
            db.DeleteData(key);
            TV_LOG(ESYSLOG_ERROR,
                   "[DataCollector::GetUploadCollectData] data %s cannot seralized, delete data",
                   text.c_str());
            continue;
        }
        // AddMember does not look for an existing name, so without this check a record stored with
        // its user would carry id_name twice.
        if (!record.HasMember("id_name")) {
            TV_LOG(ESYSLOG_NOTICE, "[DataCollector::GetUploadCollectData] don't have userId");
            record.AddMember("id_name", rapidjson::Value(userId.c_str(), allocator), allocator);
        }
        // Stamped on the outgoing copy only. The stored text stays as it was, so a record sent
        // again gets a new time.
        record.AddMember("abs_time_upload", int64_t(time(nullptr)), allocator);
        record.AddMember("s_dev_id", rapidjson::Value(deviceId.c_str(), allocator), allocator);
        records.PushBack(record, allocator);
    }
    return records;
}

}  // namespace

std::string BuildRecordBatch(DataBaseOperation& db, const std::vector<std::string>& keys,
                             const std::string& channel, int seq) {
    rapidjson::Document document(rapidjson::kObjectType);
    auto& allocator = document.GetAllocator();
    AddReqCommonFields(document, "", uint32_t(seq));
    if (!channel.empty())
        document.AddMember("live_channel", rapidjson::Value(channel.c_str(), allocator), allocator);
    document.AddMember("speed_detail", GetUploadCollectData(db, keys, allocator), allocator);
    return BuildReqFromJson(document, false, kBatchPath);
}

// An empty body is a success. One that isn't JSON didn't come from the service (a captive portal's
// page, a proxy's error): the records must not be deleted for it.
uint32_t ReadRecordBatchAnswer(const std::string& body) {
    if (body.empty()) return 0;
    TV_LOG(ESYSLOG_NOTICE, "[DC Upload RSP] %s", body.c_str());
    const CVumoJson answer(body.c_str());
    // A body of {"code":7} gives 7, while an HTML page gives kHttpBuilderRefused.
    return answer.IsValid() ? answer["code"].GetUInt() : uint32_t(BASE::kHttpBuilderRefused);
}

}  // namespace VUMO::AV
