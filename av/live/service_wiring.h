// Connects the request centre and the network monitor with the rest of the AV layer.
//
// On "mt". What the centre asks meanwhile is answered on "hc".
#pragma once

#include <memory>
#include <string>

#include "av/net/http_center.h"
#include "av/net/net_monitor.h"
#include "av/settings/av_context.h"
#include "tivora/av_types.h"

namespace VUMO::AV {

class CVumoDNS;
class DataCollector;

class ServiceWiring {
public:
    ServiceWiring(const AVContext& context, BASE::CVumoHttpCenter& http, BASE::NetMonitor& monitor,
                  CVumoDNS& dns, DataCollector& collector);

    void InitHttpCenter();
    void UninitHttpCenter();
    void InitNetMonitor();  // reports the network's type at once
    void UninitNetMonitor();

private:
    BASE::HttpErrorAction OnHttpRequestError(const std::string& url, const std::string& ip,
                                             uint16_t port, uint32_t seq, uint32_t error,
                                             int triedCount);
    bool IsBadContent(uint32_t seq, const std::string& url, const std::string& body);
    void AnnounceDomains(bool useHttps);
    void NetStateChanged(VUMONetType type);

    const AVContext& m_context;
    Setting& m_setting;
    BASE::CVumoHttpCenter& m_http;
    BASE::NetMonitor& m_monitor;
    CVumoDNS& m_dns;
    DataCollector& m_collector;
};

}  // namespace VUMO::AV
