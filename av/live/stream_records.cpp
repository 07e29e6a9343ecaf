#include "av/live/stream_records.h"

#include <algorithm>

#include "av/dispatch/known_hosts.h"
#include "av/dispatch/url_template.h"
#include "av/settings/av_context.h"
#include "av/settings/av_setting.h"
#include "av/settings/service_values.h"
#include "base/encoding.h"
#include "base/log.h"
#include "base/names.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "StreamMgr";

std::vector<std::string> ReadTexts(const CVumoJson& array) {
    std::vector<std::string> texts;
    for (unsigned i = 0; i < array.GetArraySize(); ++i) texts.push_back(array[i].GetStdString());
    return texts;
}

}  // namespace

VumoLiveStream ParseLiveStream(const CVumoJson& entry) {
    VumoLiveStream stream{
        .id = entry["id"].GetStdString(),
        .streamAlias = entry["stream_alias"].GetStdString(),
        .userId = entry["id_name"].GetStdString(),
        .userName = entry["nick_name"].GetStdString(),
        .title = entry["title"].GetStdString(),
        .kind = entry["type"].GetStdString() == "mix" ? kStreamMix : kStreamSingle,
        .rtmpUrls = ReadTexts(entry["rtmp_url"]),
        .hlsUrls = ReadTexts(entry["hls_url"]),
        .flvUrls = ReadTexts(entry["hdl_url"]),
        .ultraUrls = ReadTexts(entry["lm_pull_url"]),
    };
    BuildServerInfoLists(stream);
    return stream;
}

void BuildServerInfoLists(VumoLiveStream& stream) {
    const auto add = [&](const std::vector<std::string>& urls, ProtocolType protocol) {
        for (const std::string& url : urls)
            stream.cdnServers.push_back({"", url, kResolveLocalDns, protocol});
    };
    const auto order = GetSetting().GetPlayTypeOrder();
    const bool rtmpFirst = !order.empty() && order.front() == kSourceRtmp;
    if (rtmpFirst) add(stream.rtmpUrls, kProtocolRtmp);
    add(stream.flvUrls, kProtocolFlv);
    if (!rtmpFirst) add(stream.rtmpUrls, kProtocolRtmp);
    add(stream.hlsUrls, kProtocolHls);
    for (const std::string& url : stream.ultraUrls)
        stream.ultraServers.push_back({"", url, kResolveDeprecated, kProtocolUdp});
}

bool ExpandUrlTemplates(const std::vector<ServerInfo>& templates, const std::string& streamId,
                        bool onePerProtocol, std::vector<ServerInfo>& out) {
    const size_t before = out.size();
    for (ServerInfo server : templates) {
        const bool exists = std::any_of(out.begin() + long(before), out.end(), [&](auto& other) {
            return other.protocol == server.protocol;
        });
        if (onePerProtocol && exists) {
            TV_LOG(ESYSLOG_NOTICE, "[FormatUrl] exist one %s url, skip %s",
                   ProtocolTypeName(server.protocol), server.url.c_str());
            continue;
        }
        const Setting& setting = GetSetting();
        if (FormatUrl(server.url, streamId, setting.GetAppID(), setting.GetUseTestEnv()))
            out.push_back(std::move(server));
    }
    return out.size() > before;
}

bool ConstructStreamInfo(const std::string& streamId, VumoLiveStream& out, bool onePerProtocol) {
    out.streamAlias = streamId;
    out.kind = kStreamSingle;
    const Setting& setting = GetSetting();
    ExpandUrlTemplates(setting.GetPlayCdnServerInfo(), streamId, onePerProtocol, out.cdnServers);
    ExpandUrlTemplates(setting.GetPlayUltraServerInfo(), streamId, false, out.ultraServers);
    return !out.cdnServers.empty() || !out.ultraServers.empty();
}

std::vector<std::string> PublishHosts(const CVumoJson& data) {
    return ReadTexts(data["publish_ips"]);
}

PublishAnswer ParsePublishAnswer(const CVumoJson& data, const std::string& userId) {
    PublishAnswer answer;
    AnchorPublishInfo& publish = answer.publish;
    publish.cdnServers.push_back(
        {"", data["publish_url"].GetStdString(), kResolveLocalDns, kProtocolRtmp});
    publish.streamId = data["stream_alias"].GetStdString();

    const Setting& setting = GetSetting();
    std::string url = data["lm_tpl"]["publish_url"].GetStdString();
    if (data.HasMember("lm_tpl") &&
        FormatUrl(url, publish.streamId, setting.GetAppID(), setting.GetUseTestEnv())) {
        if (setting.publishAuthentication.Get())
            url = AppendUrlParams(
                url, MakeStreamAuthParam(setting.GetAppID(), publish.streamId, userId));
        publish.ultraServers.push_back({"", url, kResolveDeprecated, kProtocolUdp});
    }
    for (const std::string& host : PublishHosts(data))
        for (const std::string& ip : GetKnownIps(host)) publish.serverIps.push_back(ip);

    const CVumoJson play = data["play"];
    for (unsigned i = 0; i < play.GetArraySize(); ++i) {
        const VumoLiveStream& stream = answer.streams.emplace_back(ParseLiveStream(play[i]));
        if (stream.kind == kStreamMix) answer.mixStreamAlias = stream.streamAlias;
        if (stream.streamAlias == publish.streamId) publish.play = stream;
    }
    return answer;
}

std::string MakeStreamAuthParam(uint32_t appId, const std::string& streamId,
                                const std::string& userId) {
    const ServiceValues& service = GetServiceValues();
    const std::string text = std::to_string(appId) + service.streamAuthWord +
                             streamId.substr(0, streamId.find('?')) + userId;
    const uint64_t hash = MurmurHash64A(text.data(), uint32_t(text.size()), service.streamAuthSeed);
    char param[32];
    snprintf(param, sizeof param, "vumoid=%x", uint32_t(hash >> 32) + uint32_t(hash));
    return param;
}

}  // namespace VUMO::AV
