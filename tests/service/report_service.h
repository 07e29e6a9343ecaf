// The report endpoints: takes statistics and speed reports, deciphers and keeps them.
#pragma once

#include <mutex>
#include <string>
#include <vector>

#include "service/cipher.h"
#include "service/http_table.h"
#include "tests/service/played_report.pb.h"

namespace standin {

class ReportService {
public:
    ReportService(HttpTable& http, const Secrets& secrets);

    // "code" of the answers from now on; anything but 0 refuses the records.
    void SetCode(int code);

    // The deciphered JSON texts in order of arrival.
    std::vector<std::string> Logs() const;    // of "/speed/logs"
    std::vector<std::string> Speeds() const;  // of "/speed/report"

    // Reports of what is played, in order of arrival; refused ones too.
    struct PlayedReport {
        uint32_t sendTime = 0;
        Sender sender;
        Played played;
    };
    static bool Read(const std::string& packet, PlayedReport& report);  // false: it is none
    std::vector<PlayedReport> PlayedReports() const;
    void SetPlayedReportsRefused(bool refused);

    // Archives of log files, with the fields sent beside them.
    std::vector<Request> LogUploads() const;

private:
    Answer TakePlayed(const Request& request);
    Answer Take(const Request& request, std::vector<std::string>& into);

    const Secrets m_secrets;
    mutable std::mutex m_mutex;
    int m_code = 0;
    std::vector<std::string> m_logs;
    std::vector<std::string> m_speeds;
    std::vector<PlayedReport> m_played;
    bool m_refusesPlayed = false;
    std::vector<Request> m_logUploads;
};

}  // namespace standin
