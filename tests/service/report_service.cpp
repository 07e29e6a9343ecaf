#include "service/report_service.h"

#include <zlib.h>

namespace standin {

namespace {

uint32_t Number(const std::string& text, size_t at, size_t size) {
    uint32_t value = 0;
    for (size_t i = 0; i < size; ++i) value = value << 8 | uint8_t(text[at + i]);
    return value;
}

}  // namespace

bool ReportService::Read(const std::string& packet, PlayedReport& report) {
    constexpr size_t kHead = 12;
    if (packet.size() <= kHead || Number(packet, 0, 2) != kHead) return false;
    const size_t headSize = Number(packet, 2, 2), bodySize = Number(packet, 4, 4);
    if (bodySize > 1 << 20) return false;
    std::string messages(headSize + bodySize, '\0');
    uLongf size = messages.size();
    const int result =
        uncompress(reinterpret_cast<Bytef*>(messages.data()), &size,
                   reinterpret_cast<const Bytef*>(packet.data()) + kHead, packet.size() - kHead);
    report.sendTime = Number(packet, 8, 4);
    return result == Z_OK && size == messages.size() &&
           report.sender.ParseFromString(messages.substr(0, headSize)) &&
           report.played.ParseFromString(messages.substr(headSize));
}

ReportService::ReportService(HttpTable& http, const Secrets& secrets) : m_secrets(secrets) {
    http.On("POST", "/speed/logs", [this](const Request& r) { return Take(r, m_logs); });
    http.On("POST", "/speed/report", [this](const Request& r) { return Take(r, m_speeds); });
    http.On("POST", "/report/stream", [this](const Request& r) { return TakePlayed(r); });
    http.On("GET", "/log/white-list", Answer{.body = R"({"data":{"type":0}})"});
    http.On("POST", "/log/upload", [this](const Request& request) -> Answer {
        std::lock_guard lock(m_mutex);
        m_logUploads.push_back(request);
        return {.body = R"({"code":0})"};
    });
}

Answer ReportService::TakePlayed(const Request& request) {
    PlayedReport report;
    if (!Read(request.body, report)) return {.status = 400};
    std::lock_guard lock(m_mutex);
    m_played.push_back(report);
    Verdict verdict;
    verdict.set_code(m_refusesPlayed ? 7 : 0);
    verdict.set_text("text");
    return {.body = verdict.SerializeAsString(), .type = "application/octet-stream"};
}

std::vector<ReportService::PlayedReport> ReportService::PlayedReports() const {
    std::lock_guard lock(m_mutex);
    return m_played;
}

void ReportService::SetPlayedReportsRefused(bool refused) {
    std::lock_guard lock(m_mutex);
    m_refusesPlayed = refused;
}

std::vector<Request> ReportService::LogUploads() const {
    std::lock_guard lock(m_mutex);
    return m_logUploads;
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
