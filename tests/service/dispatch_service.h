// Dispatch and HTTP-DNS answers: plain JSON with the addresses of media servers.
#pragma once

#include <string>
#include <vector>

#include "service/http_table.h"

namespace standin {

class DispatchService {
public:
    explicit DispatchService(HttpTable& http) : m_http(http) {}

    // Answers {"code":0,"ips":[...],"ports":[...]} under the path.
    void SetServers(const std::string& path, const std::vector<std::string>& ips,
                    const std::vector<int>& ports);

    // Answers {"items":[{"ip":"..."}]} under the path.
    void SetHttpDns(const std::string& path, const std::vector<std::string>& ips);

private:
    HttpTable& m_http;
};

}  // namespace standin
