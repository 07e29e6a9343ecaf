#include "av/settings/media_server_setting.h"

#include <algorithm>

#include "base/log.h"
#include "base/names.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "Setting";

}  // namespace

void MediaServerSetting::SetTargetPlayInfoStrategy(int strategy) {
    std::lock_guard lock(m_mutex);
    TV_LOG(ESYSLOG_NOTICE,
           "[Setting::SetTargetPlayInfoStrategy], enter. old: %s, new: %s, effective: %s",
           InfoStrategyName(m_play.target), InfoStrategyName(strategy),
           InfoStrategyName(m_play.effective));
    m_play.SetTarget(strategy);
    TV_LOG(ESYSLOG_NOTICE, "[Setting::SetTargetPlayInfoStrategy], effective: %s",
           InfoStrategyName(m_play.effective));
}

void MediaServerSetting::SetTargetPublishInfoStrategy(int strategy) {
    std::lock_guard lock(m_mutex);
    TV_LOG(ESYSLOG_NOTICE,
           "[Setting::SetTargetPublishInfoStrategy], old: %s, new: %s, effective: %s",
           InfoStrategyName(m_publish.target), InfoStrategyName(strategy),
           InfoStrategyName(m_publish.effective));
    m_publish.SetTarget(strategy);
    TV_LOG(ESYSLOG_NOTICE, "[Setting::SetTargetPublishInfoStrategy], effective: %s",
           InfoStrategyName(m_publish.effective));
}

void MediaServerSetting::SetEffectivePlayInfoStrategy(int strategy) {
    std::lock_guard lock(m_mutex);
    TV_LOG(ESYSLOG_NOTICE,
           "[Setting::SetEffectivePlayInfoStrategy], enter. target: %s, old: %s, new: %s",
           InfoStrategyName(m_play.target), InfoStrategyName(m_play.effective),
           InfoStrategyName(strategy));
    m_play.SetEffective(strategy);
    TV_LOG(ESYSLOG_NOTICE, "[Setting::SetEffectivePlayInfoStrategy], effective: %s",
           InfoStrategyName(m_play.effective));
}

void MediaServerSetting::SetEffectivePublishInfoStrategy(int strategy) {
    std::lock_guard lock(m_mutex);
    TV_LOG(ESYSLOG_NOTICE,
           "[Setting::SetEffectivePublishInfoStrategy], target: %s, old: %s, new: %s",
           InfoStrategyName(m_publish.target), InfoStrategyName(m_publish.effective),
           InfoStrategyName(strategy));
    m_publish.SetEffective(strategy);
    TV_LOG(ESYSLOG_NOTICE, "[Setting::SetEffectivePublishInfoStrategy], effective: %s",
           InfoStrategyName(m_publish.effective));
}

void MediaServerSetting::Strategy::SetTarget(int strategy) {
    target = strategy;
    if (effective == kStrategyLogin && strategy == kStrategyTemplate) effective = strategy;
}

void MediaServerSetting::Strategy::SetEffective(int strategy) {
    if (strategy == kStrategyLogin && target == kStrategyLogin) effective = strategy;
}

int MediaServerSetting::GetTargetPlayInfoStrategy() const {
    std::lock_guard lock(m_mutex);
    return m_play.target;
}

int MediaServerSetting::GetEffectivePlayInfoStrategy() const {
    std::lock_guard lock(m_mutex);
    return m_play.effective;
}

int MediaServerSetting::GetTargetPublishInfoStrategy() const {
    std::lock_guard lock(m_mutex);
    return m_publish.target;
}

int MediaServerSetting::GetEffectivePublishInfoStrategy() const {
    std::lock_guard lock(m_mutex);
    return m_publish.effective;
}

void MediaServerSetting::AddServerCmdResult(int type, bool success) {
    TV_LOG(ESYSLOG_NOTICE, "[Setting::AddServerCmdResult] type: %s, success: %s",
           DomainTypeName(type), BoolToString(success));
    if (type < kCmdRead || type > kCmdReport) return;
    std::lock_guard lock(m_mutex);
    m_failures[type] = success ? 0 : m_failures[type] + 1;
    if (type == kCmdRead) m_play.effective = m_play.target;
    if (type == kCmdWrite) m_publish.effective = m_publish.target;
    TV_LOG(ESYSLOG_NOTICE, "[Setting::AddServerCmdResult] effective play: %s, publish: %s",
           InfoStrategyName(m_play.effective), InfoStrategyName(m_publish.effective));
}

uint32_t MediaServerSetting::GetServerCmdFailures(int type) const {
    std::lock_guard lock(m_mutex);
    return type < kCmdRead || type > kCmdReport ? 0 : m_failures[type];
}

std::vector<SourceProtocol> MediaServerSetting::GetPlayTypeOrder() const {
    std::lock_guard lock(m_mutex);
    return m_playTypeOrder;
}

void MediaServerSetting::SetPlayTypeOrder(std::vector<SourceProtocol> order) {
    for (size_t i = 0; i < order.size(); ++i)
        TV_LOG(ESYSLOG_NOTICE, "%s, %u, type: %s", "SetPlayTypeOrder", static_cast<unsigned>(i),
               SourceProtocolName(order[i]));
    std::lock_guard lock(m_mutex);
    m_playTypeOrder = std::move(order);
}

std::vector<ResourceType> MediaServerSetting::GetAppPlayResourceType() const {
    std::lock_guard lock(m_mutex);
    return m_playResourceTypes;
}

void MediaServerSetting::SetAppPlayResourceType(std::vector<ResourceType> types) {
    TV_LOG(ESYSLOG_NOTICE, "[Setting::SetAppPlayResourceType], resource type count: %u",
           static_cast<unsigned>(types.size()));
    for (ResourceType type : types)
        TV_LOG(ESYSLOG_NOTICE, "\tresource type:%s", ResourceTypeName(type));
    std::lock_guard lock(m_mutex);
    m_playResourceTypes = std::move(types);
}

void MediaServerSetting::SetList(std::vector<ServerInfo>& list, std::vector<ServerInfo> servers,
                                 const char* name) {
    TV_LOG(ESYSLOG_NOTICE, "[Setting::%s], server count: %u", name,
           static_cast<unsigned>(servers.size()));
    std::lock_guard lock(m_mutex);
    list = std::move(servers);
}

std::vector<ServerInfo> MediaServerSetting::GetList(const std::vector<ServerInfo>& list) const {
    std::lock_guard lock(m_mutex);
    return list;
}

void MediaServerSetting::SetPlayUltraServerInfo(std::vector<ServerInfo> servers) {
    SetList(m_playUltra, std::move(servers), "SetPlayUltraServerInfo");
}

void MediaServerSetting::SetPlayCdnServerInfo(std::vector<ServerInfo> servers) {
    SetList(m_playCdn, std::move(servers), "SetPlayCdnServerInfo");
}

void MediaServerSetting::SetPublishUltraServerInfo(std::vector<ServerInfo> servers) {
    SetList(m_publishUltra, std::move(servers), "SetPublishUltraServerInfo");
}

void MediaServerSetting::SetPublishCdnServerInfo(std::vector<ServerInfo> servers) {
    SetList(m_publishCdn, std::move(servers), "SetPublishCdnServerInfo");
}

std::vector<ServerInfo> MediaServerSetting::GetPlayUltraServerInfo() const {
    return GetList(m_playUltra);
}

std::vector<ServerInfo> MediaServerSetting::GetPlayCdnServerInfo() const {
    return GetList(m_playCdn);
}

std::vector<ServerInfo> MediaServerSetting::GetPublishUltraServerInfo() const {
    return GetList(m_publishUltra);
}

std::vector<ServerInfo> MediaServerSetting::GetPublishCdnServerInfo() const {
    return GetList(m_publishCdn);
}

void MediaServerSetting::SetDispatchInfo(DispatchTable table) {
    for (const auto& [resource, protocols] : table)
        for (const auto& [protocol, info] : protocols)
            TV_LOG(ESYSLOG_NOTICE, "[Setting::SetDispatchInfo], %s:%s:%s reusable:%s",
                   ResourceTypeName(resource), ProtocolTypeName(protocol), info.url.c_str(),
                   BoolToString(info.reusable));
    std::lock_guard lock(m_mutex);
    m_dispatch = std::move(table);
}

DispatchInfo MediaServerSetting::FindDispatch(ResourceType resource, ProtocolType protocol) const {
    std::lock_guard lock(m_mutex);
    const auto protocols = m_dispatch.find(resource);
    if (protocols == m_dispatch.end()) return {};
    const auto info = protocols->second.find(protocol);
    return info == protocols->second.end() ? DispatchInfo{} : info->second;
}

std::string MediaServerSetting::GetDispatchUrl(ResourceType resource, ProtocolType protocol) const {
    std::string url = FindDispatch(resource, protocol).url;
    if (!m_useHttps && url.starts_with("https")) url.erase(4, 1);
    return url;
}

bool MediaServerSetting::IsDispatchResultReusable(ResourceType resource,
                                                  ProtocolType protocol) const {
    return FindDispatch(resource, protocol).reusable;
}

void MediaServerSetting::SetCachedDispatchIps(ResourceType resource, ProtocolType protocol,
                                              std::vector<std::string> ips) {
    std::lock_guard lock(m_mutex);
    m_dispatch[resource][protocol].ips = std::move(ips);
}

void MediaServerSetting::SetCachedDispatchPorts(ResourceType resource, ProtocolType protocol,
                                                std::vector<std::string> ports) {
    std::lock_guard lock(m_mutex);
    m_dispatch[resource][protocol].ports = std::move(ports);
}

std::vector<std::string> MediaServerSetting::GetCachedDispatchIps(ResourceType resource,
                                                                  ProtocolType protocol) const {
    return FindDispatch(resource, protocol).ips;
}

std::vector<std::string> MediaServerSetting::GetCachedDispatchPorts(ResourceType resource,
                                                                    ProtocolType protocol) const {
    return FindDispatch(resource, protocol).ports;
}

void MediaServerSetting::ClearCachedDispatchResults() {
    std::lock_guard lock(m_mutex);
    for (auto& [resource, protocols] : m_dispatch) {
        for (auto& [protocol, info] : protocols) {
            info.ips.clear();
            info.ports.clear();
        }
    }
}

void MediaServerSetting::InitMediaServers() {
    std::lock_guard lock(m_mutex);
    ClearMediaServers();
    for (uint32_t& failures : m_failures) failures = 0;
    // An order that was set before stays in front.
    for (SourceProtocol protocol : {kSourceRtmp, kSourceFlv})
        if (std::ranges::find(m_playTypeOrder, protocol) == m_playTypeOrder.end())
            m_playTypeOrder.push_back(protocol);
}

void MediaServerSetting::UninitMediaServers() {
    std::lock_guard lock(m_mutex);
    ClearMediaServers();
}

void MediaServerSetting::ClearMediaServers() {
    m_play = {};
    m_publish = {};
    m_playResourceTypes.clear();
    m_playUltra.clear();
    m_playCdn.clear();
    m_publishUltra.clear();
    m_publishCdn.clear();
    m_dispatch.clear();
}

}  // namespace VUMO::AV
