// Sends the log files to the service, when the application asks for it or when the service's white
// list names this device: it is asked some seconds after each login.
//
// On "mt". Packing and sending run on "hc"; logging goes on meanwhile, and a failed upload is only
// noted in the statistics.
#pragma once

#include <cstdint>
#include <memory>

namespace VUMO::AV {

class LogUploader {
public:
    void Init();
    void Uninit();

    // Forced: uploads at once, with what was logged until now. Else asks the white list first.
    void UploadLogFile(bool force);

    uint32_t checkDelayMs = 10000;

private:
    void RequestNeedReportLog();
    void UploadBehindWaitingLines();
    void DoUploadLogFile();

    bool m_isUploadScheduled = false;
    bool m_isCheckScheduled = false;
    int m_uploadSeq = 0;  // of the requests under way; 0: none
    int m_checkSeq = 0;
    const std::shared_ptr<char> m_alive = std::make_shared<char>();
};

}  // namespace VUMO::AV
