#include "room/room_request.h"

#include "av/dispatch/vumo_dns.h"
#include "av/net/service_request.h"
#include "base/log.h"
#include "base/time_util.h"
#include "base/url.h"
#include "room/room_json.h"

namespace VUMO::ROOM {

static constexpr char kTag[] = "RoomClient";

void AddRoomCommonHeader(rapidjson::Document& document, const Setting& setting,
                         const std::string& sessionSecret, const std::string& customToken,
                         uint32_t seq) {
    const int64_t now = GetCurrentTimeSec();
    const uint32_t appID = setting.GetAppID();
    const vumo::stream sign = setting.GetAppSign();
    if (!sign.empty()) {
        const AV::AppSignature signature(sign.data(), sign.data() + sign.length());
        JsonAddTextIfAny(document, "signature", AV::CalcRequestSignature(now, appID, signature));
        JsonAddTextIfAny(document, "AppSecret", setting.GetAppSecret());
    }
    JsonAddTextIfAny(document, "third_token", customToken);
    JsonAddIntMember(document, "timestamp", now);
    JsonAddIntMember(document, "appid", appID);
    JsonAddStringMember(document, "session_secret", sessionSecret);
    JsonAddIntMember(document, "seq", seq);
    JsonAddIntMember(document, "version", Setting::kProtocolVersion);
    JsonAddIntMember(document, "biz_type", setting.GetRoomScene() == kSceneRtv ? 2 : 0);
}

void AddSessionHeader(rapidjson::Document& document, const Setting& setting, const RoomInfo& room) {
    if (!room.session.roomID.empty()) {
        JsonAddStringMember(document, "room_id", room.session.roomID);
        JsonAddIntMember(document, "role", room.session.role);
    }
    // The service reads its own numbers as signed ones.
    JsonAddIntMember(document, "session_id", static_cast<int64_t>(room.session.sessionID));
    JsonAddIntMember(document, "id", static_cast<int64_t>(setting.GetUID()));
    JsonAddTextIfAny(document, "id_name", setting.GetUserID());
    JsonAddTextIfAny(document, "nick_name", setting.GetUserName());
    JsonAddIntMember(document, "net_type", setting.GetNetType());
    JsonAddIntMember(document, "term_itype", static_cast<int>(Setting::kTerminalType));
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
    unsigned count = 0;
    for (const std::string& base : baseUrls) {
        if (base.empty()) continue;
        ++count;
        const std::string host = GetBaseUrl(base).str();
        const HostAddresses addresses =
            host.empty() ? HostAddresses{} : AV::GetVumoDNS().GetIpOfDomain(host);
        const int result =
            HttpClientUpload(client, base + path, body, isJson, addresses, userAgent);
        if (result == kHttpSetupOk) return true;
        if (result == kHttpSetupRefused) return false;
    }
    TV_LOG(ESYSLOG_ERROR, "[HttpUploadMultiUrl] FAILED, url count: %u", count);
    return false;
}

}  // namespace VUMO::ROOM
