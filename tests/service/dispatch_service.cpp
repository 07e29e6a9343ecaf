#include "service/dispatch_service.h"

namespace standin {

void DispatchService::SetServers(const std::string& path, const std::vector<std::string>& ips,
                                 const std::vector<int>& ports) {
    std::string ipList, portList;
    for (const auto& ip : ips) ipList += (ipList.empty() ? "\"" : ",\"") + ip + "\"";
    for (const int port : ports) portList += (portList.empty() ? "" : ",") + std::to_string(port);
    m_http.On("GET", path,
              Answer{.body = R"({"code":0,"ips":[)" + ipList + R"(],"ports":[)" + portList + "]}"});
}

void DispatchService::SetHttpDns(const std::string& path, const std::vector<std::string>& ips) {
    std::string items;
    for (const auto& ip : ips) items += (items.empty() ? "" : ",") + (R"({"ip":")" + ip + "\"}");
    m_http.On("GET", path, Answer{.body = R"({"items":[)" + items + "]}"});
}

}  // namespace standin
