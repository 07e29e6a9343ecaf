/*
 * Builds what requests to the room service have in common: the signed application header, the
 * session header, the user agent and the choice of a base URL for an upload. The two header
 * functions append to a body that the caller owns, and they read the settings through getters that
 * return copies. The number of a request comes in from the caller for the body, while the user
 * agent draws one itself.
 */
#include "room/room_request.h"

#include "av/dispatch/http_request.h"
#include "av/dispatch/vumo_dns.h"
#include "av/net/service_request.h"
#include "base/time_util.h"
#include "base/url.h"
#include "kernel/module/push/push_user.h"

namespace VUMO::ROOM {

void AddRoomCommonHeader(JsonObject& body, const Setting& setting, const std::string& sessionSecret,
                         const std::string& customToken, uint32_t seq) {
    const int64_t now = GetCurrentTimeSec();
    const uint32_t appID = setting.GetAppID();
    // One copy serves both the test and the calculation. With an empty signature the body carries
    // neither "signature" nor "AppSecret".
    const vumo::stream sign = setting.GetAppSign();
    if (!sign.empty()) {
        const AV::AppSignature signature(sign.data(), sign.data() + sign.length());
        body.emplace_back("signature", AV::CalcRequestSignature(now, appID, signature));
        body.emplace_back("AppSecret", setting.GetAppSecret());
    }
    body.emplace_back("third_token", customToken);
    // Must be the very value that went into the signature above. A second reading of the clock
    // could fall into the next second and no longer match it.
    body.emplace_back("timestamp", now);
    body.emplace_back("appid", appID);
    body.emplace_back("session_secret", sessionSecret, JsonEmpty::kWritten);
    body.emplace_back("seq", seq);
    body.emplace_back("version", kProtocolVersion);
    body.emplace_back("biz_type", setting.GetRoomScene() == kSceneRtv ? 2 : 0);
}

void AddSessionHeader(JsonObject& body, const Setting& setting, const RoomInfo& room) {
    if (!room.session.roomID.empty()) {
        body.emplace_back("room_id", room.session.roomID);
        body.emplace_back("role", room.session.role);
    }
    // The service reads its own numbers as signed ones.
    body.emplace_back("session_id", static_cast<int64_t>(room.session.sessionID));
    const RoomSession& session = room.session;
    // The number given to this session wins over the shared one; 0 means that the session has none
    // yet.
    body.emplace_back("id", static_cast<int64_t>(session.uid ? session.uid : setting.GetUID()));
    body.emplace_back("id_name", session.userID.empty() ? setting.GetUserID() : session.userID);
    body.emplace_back("nick_name", setting.GetUserName());
    body.emplace_back("net_type", setting.GetNetType());
    body.emplace_back("term_itype", kTerminalType);
}

std::string BuildRoomUserAgent(const Setting& setting) {
    const uint32_t seq = NextRequestSeq();
    return std::string("Mozilla/4.0 (compatible; VUMO ") + Setting::kPlatformName + " 2.0; " +
           std::to_string(setting.GetAppID()) + "; " + std::to_string(seq) + ")";
}

bool HttpUploadMultiUrl(const BASE::HttpClientPtr& client, const std::vector<std::string>& baseUrls,
                        const std::string& path, const std::string& body, bool isJson,
                        const std::string& userAgent) {
    if (path.empty()) return false;
    std::vector<std::string> urls;
    // The order of the list is kept, so the main URL stays ahead of the backup. An empty base
    // would leave a bare path without a host.
    for (const std::string& base : baseUrls)
        if (!base.empty()) urls.push_back(base + path);
    return AV::PrepareFirst("HttpUploadMultiUrl", client, urls, [&](const std::string& url) {
        return HttpClientUpload(client, url, body, isJson,
                                AV::GetVumoDNS().GetIpOfDomain(GetBaseUrl(url).str()), userAgent);
    });
}

}  // namespace VUMO::ROOM
