#include "service/config_service.h"

#include <chrono>
#include <thread>

namespace standin {

ConfigService::ConfigService(HttpTable& http, const Secrets& secrets) : m_secrets(secrets) {
    const auto init = [this](const Request&) {
        for (int i = 0; m_isRouteFirst && !m_wasRouteAsked && i < 100; ++i)
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        if (m_isRouteFirst) std::this_thread::sleep_for(std::chrono::milliseconds(50));
        std::lock_guard lock(m_mutex);
        if (!m_rawInit.empty()) return Answer{.body = m_rawInit, .type = "text/html"};
        return Serve(m_init);
    };
    const auto route = [this](const Request&) {
        m_wasRouteAsked = true;
        std::lock_guard lock(m_mutex);
        return Serve(m_route);
    };
    for (const bool test : {false, true}) {
        for (const char* business : {"live", "rtv"}) {
            for (const char* suffix : {".html", "_2.html"}) {  // with and without a signature
                http.On("GET", Path(test, business, std::string("init") + suffix), init);
                http.On("GET", Path(test, business, std::string("route") + suffix), route);
            }
        }
    }
}

Answer ConfigService::Serve(const std::string& text) {
    if (text.empty()) return {.status = 404};
    return {.body = EncipherForApp(text, m_secrets), .type = "application/octet-stream"};
}

std::string ConfigService::Path(bool test, const std::string& business,
                                const std::string& name) const {
    return std::string(test ? "/test/" : "/online/") + business + "/" +
           std::to_string(m_secrets.appId) + "/" + name;
}

std::string ConfigService::InitPath(bool test) const {
    return Path(test, "live", m_secrets.appSign.empty() ? "init_2.html" : "init.html");
}

std::string ConfigService::RoutePath(bool test) const {
    return Path(test, "live", m_secrets.appSign.empty() ? "route_2.html" : "route.html");
}

void ConfigService::SetInit(const std::string& json) {
    std::lock_guard lock(m_mutex);
    m_init = json;
    m_rawInit.clear();
}

bool ConfigService::HasInit() {
    std::lock_guard lock(m_mutex);
    return !m_init.empty() || !m_rawInit.empty();
}

void ConfigService::SetRoute(const std::string& json) {
    std::lock_guard lock(m_mutex);
    m_route = json;
}

void ConfigService::SetRawInit(const std::string& body) {
    std::lock_guard lock(m_mutex);
    m_rawInit = body;
}

std::string ConfigService::DefaultInit(const std::string& host) {
    const std::string dispatch =
        "{\"url\":\"http://" + host + "/dispatch/{APPNAME}/{STREAM_NAME}\",\"reusable\":0}";
    return R"({"online":1,"init_timeout":3600,"default_http":1,"domain":[")" + host + R"("],)" +
           R"("media_network":{"dispatch":{"rtc":{"udp":)" + dispatch + R"(}}},)" +
           R"("network_detect":{"tcp_detect_server":[{"host":"127.0.0.1","port":)" +
           host.substr(host.find(':') + 1) + "}]}}";
}

}  // namespace standin
