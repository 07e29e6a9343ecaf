// The report endpoints: takes statistics and speed reports, deciphers and keeps them.
#pragma once

#include <mutex>
#include <string>
#include <vector>

#include "service/cipher.h"
#include "service/http_table.h"

namespace standin {

class ReportService {
public:
    ReportService(HttpTable& http, const Secrets& secrets);

    // "code" of the answers from now on; anything but 0 refuses the records.
    void SetCode(int code);

    // The deciphered JSON texts in order of arrival.
    std::vector<std::string> Logs() const;    // of "/speed/logs"
    std::vector<std::string> Speeds() const;  // of "/speed/report"

private:
    Answer Take(const Request& request, std::vector<std::string>& into);

    const Secrets m_secrets;
    mutable std::mutex m_mutex;
    int m_code = 0;
    std::vector<std::string> m_logs;
    std::vector<std::string> m_speeds;
};

}  // namespace standin
