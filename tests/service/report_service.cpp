#include "service/report_service.h"

namespace standin {

ReportService::ReportService(HttpTable& http, const Secrets& secrets) : m_secrets(secrets) {
    http.On("POST", "/speed/logs", [this](const Request& r) { return Take(r, m_logs); });
    http.On("POST", "/speed/report", [this](const Request& r) { return Take(r, m_speeds); });
}

Answer ReportService::Take(const Request& request, std::vector<std::string>& into) {
    const auto json = DecipherBody(request.body, m_secrets);
    if (!json) return {.status = 400, .body = R"({"code":400})"};
    std::lock_guard lock(m_mutex);
    into.push_back(*json);
    return {.body = "{\"code\":" + std::to_string(m_code) + "}"};
}

void ReportService::SetCode(int code) {
    std::lock_guard lock(m_mutex);
    m_code = code;
}

std::vector<std::string> ReportService::Logs() const {
    std::lock_guard lock(m_mutex);
    return m_logs;
}

std::vector<std::string> ReportService::Speeds() const {
    std::lock_guard lock(m_mutex);
    return m_speeds;
}

}  // namespace standin
