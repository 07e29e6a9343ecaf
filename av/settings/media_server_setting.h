// What the service's configuration says about where media is found: strategies, server lists and
// the dispatch table. Written on "mt"; readers on any thread get copies.
#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <string>
#include <vector>

#include "av/settings/media_server.h"

namespace VUMO::AV {

// How the addresses of a stream are learned: from the service's login answer or from templates.
enum InfoStrategy : int {
    kStrategyLogin = 1,
    kStrategyTemplate = 2,
};

enum ServerCmdType : int {
    kCmdRead = 0,
    kCmdWrite = 1,
    kCmdReport = 2,
};

enum SourceProtocol : int {
    kSourceRtmp = 0,
    kSourceFlv = 1,
};

class MediaServerSetting {
public:
    // The target becomes effective at once from "Login" to "Template". The way back waits for the
    // next command of its kind, or for the matching SetEffective call.
    void SetTargetPlayInfoStrategy(int strategy);
    void SetTargetPublishInfoStrategy(int strategy);
    // Only "Login" is taken, and only while it is the target.
    void SetEffectivePlayInfoStrategy(int strategy);
    void SetEffectivePublishInfoStrategy(int strategy);
    int GetTargetPlayInfoStrategy() const;
    int GetEffectivePlayInfoStrategy() const;
    int GetTargetPublishInfoStrategy() const;
    int GetEffectivePublishInfoStrategy() const;

    // A command to the service ended. Makes the target strategy of its kind effective.
    void AddServerCmdResult(int type, bool success);
    // Failures of the type's commands since the last success.
    uint32_t GetServerCmdFailures(int type) const;

    // Preferred protocol first.
    std::vector<SourceProtocol> GetPlayTypeOrder() const;
    void SetPlayTypeOrder(std::vector<SourceProtocol> order);
    std::vector<ResourceType> GetAppPlayResourceType() const;
    void SetAppPlayResourceType(std::vector<ResourceType> types);

    // "Ultra" servers are the low-latency ones.
    void SetPlayUltraServerInfo(std::vector<ServerInfo> servers);
    void SetPlayCdnServerInfo(std::vector<ServerInfo> servers);
    void SetPublishUltraServerInfo(std::vector<ServerInfo> servers);
    void SetPublishCdnServerInfo(std::vector<ServerInfo> servers);
    std::vector<ServerInfo> GetPlayUltraServerInfo() const;
    std::vector<ServerInfo> GetPlayCdnServerInfo() const;
    std::vector<ServerInfo> GetPublishUltraServerInfo() const;
    std::vector<ServerInfo> GetPublishCdnServerInfo() const;

    void SetDispatchInfo(DispatchTable table);
    // Template of the dispatch URL, on plain http while https is off. Empty: none is configured.
    std::string GetDispatchUrl(ResourceType resource, ProtocolType protocol) const;
    bool IsDispatchResultReusable(ResourceType resource, ProtocolType protocol) const;
    void SetCachedDispatchIps(ResourceType resource, ProtocolType protocol,
                              std::vector<std::string> ips);
    void SetCachedDispatchPorts(ResourceType resource, ProtocolType protocol,
                                std::vector<std::string> ports);
    std::vector<std::string> GetCachedDispatchIps(ResourceType resource,
                                                  ProtocolType protocol) const;
    std::vector<std::string> GetCachedDispatchPorts(ResourceType resource,
                                                    ProtocolType protocol) const;
    // Forgets the addresses and keeps the templates.
    void ClearCachedDispatchResults();

protected:
    void InitMediaServers();
    void UninitMediaServers();  // forgets all that the service has said of them

    std::atomic<bool> m_useHttps{true};

private:
    struct Strategy {
        int target = kStrategyLogin;
        int effective = kStrategyLogin;
        void SetTarget(int strategy);
        void SetEffective(int strategy);
    };
    void ClearMediaServers();
    void SetList(std::vector<ServerInfo>& list, std::vector<ServerInfo> servers, const char* name);
    std::vector<ServerInfo> GetList(const std::vector<ServerInfo>& list) const;
    DispatchInfo FindDispatch(ResourceType resource, ProtocolType protocol) const;

    mutable std::mutex m_mutex;
    Strategy m_play;
    Strategy m_publish;
    uint32_t m_failures[3] = {};  // by ServerCmdType
    std::vector<SourceProtocol> m_playTypeOrder;
    std::vector<ResourceType> m_playResourceTypes;
    std::vector<ServerInfo> m_playUltra, m_playCdn, m_publishUltra, m_publishCdn;
    DispatchTable m_dispatch;
};

}  // namespace VUMO::AV
