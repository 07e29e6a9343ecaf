// Sends a report to the service's report endpoint.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "av/net/http_client.h"
#include "base/queue_runner.h"

namespace VUMO::AV {

struct ReportRequest {
    const char* path = "";
    std::function<std::string(int seq)> body;  // on "hc", anew for each try
    const char* contentType = nullptr;         // null: a form
    std::function<uint32_t(const std::string& answer)> errorOf;
    // On the task; inside the call when nothing can be sent. Not after the runner's end.
    std::function<void(uint32_t error, int retryCount)> done;
};
void SendReport(BASE::CVumoQueueRunner& runner, CVUMOTaskBase* task, ReportRequest report);

// Prepares a POST of the body to baseUrl + path, or to the backup. It resolves host names, so it
// belongs to the layer above, which installs it before the first report.
using UploadFunction = bool (*)(const BASE::HttpClientPtr& client, const std::string& baseUrl,
                                const std::string& backupBaseUrl, const std::string& path,
                                const std::string& body, bool* isFromCache);
void SetReportUploadFunction(UploadFunction upload);

}  // namespace VUMO::AV
