/*
 * Hands a report to the HTTP center as two callbacks that share one copy of it. The first prepares
 * a request for a try and makes the body with that try's number; the second turns the outcome into
 * one error code and posts it to the sender's task. The upload function must be installed before
 * that, since without one no request can be prepared.
 */
#include "kernel/module/datacollector/report_request.h"

#include <atomic>
#include <memory>

#include "av/net/http_center.h"
#include "av/settings/av_context.h"
#include "av/settings/av_setting.h"
#include "base/ref_ptr.h"

namespace VUMO::AV {
namespace {

std::atomic<UploadFunction> g_upload{nullptr};

}  // namespace

void SetReportUploadFunction(UploadFunction upload) {
    g_upload = upload;
}

void SendReport(BASE::CVumoQueueRunner& runner, CVUMOTaskBase* task, ReportRequest request) {
    const auto report = std::make_shared<const ReportRequest>(std::move(request));
    const auto build = [report](int seq, const BASE::HttpClientPtr& client) {
        const UploadFunction upload = g_upload;
        if (!upload) return false;
        if (report->contentType) client->SetContentType(report->contentType);
        const Setting& setting = GetSetting();
        return upload(client, setting.GetReportBaseUrl(), setting.GetBackupReportBaseUrl(),
                      report->path, report->body(seq), nullptr);
    };
    // The answer may outlive the sender: it touches only what it holds, and the runner's holder
    // drops the job then.
    const auto answer = [report, holder = CRefPtr<CRefCount>(runner.GetHolder()),
                         task = CRefPtr<CVUMOTaskBase>(task)](
                            int, const std::shared_ptr<std::string>& body, int error,
                            int retryCount) {
        // A transport error wins over whatever the body says; without an error, a missing body
        // counts as 0.
        const uint32_t code = error != 0 ? uint32_t(error) : body ? report->errorOf(*body) : 0;
        BASE::CVumoQueueRunner::PostTask(
            holder.get(), [=] { report->done(code, retryCount); }, task.get());
    };
    BASE::CVumoHttpCenter* http = BASE::GetHttpCenter();
    // Here `done` runs before SendReport returns, so callers must have their own state ready
    // beforehand.
    if (!http || http->StartRequest(build, answer) == 0)
        report->done(uint32_t(BASE::kHttpBuilderRefused), 0);
}

}  // namespace VUMO::AV
