/*
 * Builds what the service's JSON requests have in common. A caller lets AddReqCommonFields fill an
 * object, adds its own members and passes it to BuildReqFromJson, which serialises, enciphers and
 * hex-encodes it. The identifying fields come from the current settings and carry either a proof
 * made by CalcRequestSignature or, without an application signature, a service token.
 */
#include "av/net/service_request.h"

#include <rapidjson/stringbuffer.h>
#include <rapidjson/writer.h>

#include <algorithm>

#include "av/settings/av_context.h"
#include "av/settings/service_values.h"
#include "av/settings/version.h"
#include "base/aes.h"
#include "base/encoding.h"
#include "base/ids.h"
#include "base/log.h"
#include "base/md5.h"
#include "base/redact.h"
#include "base/service_token.h"
#include "base/time_util.h"

using VUMO::AV::GetSetting;

namespace {

constexpr char kTag[] = "ConnComm";

std::string ToText(const rapidjson::Value& value) {
    rapidjson::StringBuffer buffer;
    rapidjson::Writer<rapidjson::StringBuffer> writer(buffer);
    value.Accept(writer);
    return {buffer.GetString(), buffer.GetSize()};
}

}  // namespace

void AddReqCommonFields(rapidjson::Document& document, const char* sessionSecret, uint32_t seq) {
    auto& allocator = document.GetAllocator();
    const auto addText = [&](const char* name, const std::string& text) {
        // The name is only referenced and must outlive the document, as the literals here do. The
        // value is copied into the document's allocator, because the texts passed in are locals.
        document.AddMember(rapidjson::StringRef(name), rapidjson::Value(text.c_str(), allocator),
                           allocator);
    };
    // Read once: the proof is computed over the same number that is sent as the timestamp, and two
    // readings could differ.
    const uint64_t now = GetCurrentTimeSec();
    const uint32_t appID = GetSetting().GetAppID();
    const VUMO::AV::AppSignature signature = GetSetting().GetAppSign();
    if (!signature.empty()) {
        const std::string proof = VUMO::AV::CalcRequestSignature(now, appID, signature);
        if (!proof.empty()) addText("signature", proof);
    } else {
        vumo::strutf8 token;
        BuildServiceToken(token, appID);
        if (!token.empty()) addText("liteSign", token.str());
    }
    document.AddMember("timestamp", static_cast<int64_t>(now), allocator);
    document.AddMember("appid", appID, allocator);
    if (sessionSecret) addText("session_secret", sessionSecret);
    if (const std::string secret = GetSetting().GetAppSecret(); !secret.empty())
        addText("AppSecret", secret);
    document.AddMember("seq", seq, allocator);
    document.AddMember("version", GetSDKBuildTime(), allocator);
}

std::string BuildReqFromJson(const rapidjson::Document& document, bool jsonForm,
                             const char* label) {
    const std::string& key = VUMO::AV::GetServiceValues().requestKey;
    AesKeyIv context;
    const vumo::strutf8 cipher = AesEncrypt(context, ToText(document), key, key);
    // The cipher is binary, so its length is passed along. Hex digits need no escaping in either
    // form of the body.
    const std::string hex = HexEncodeToString(cipher.data(), cipher.length()).str();
    TV_LOG(ESYSLOG_DEBUG, "[%s]: %s", label ? label : "BuildReqFromJson",
           RedactSecrets(ToText(document)).c_str());
    return jsonForm ? "{\"s\":\"" + hex + "\"}" : "s=" + hex;
}

// For application 7 and number 12 the text ends in "2.0; 7; 12)".
std::string BuildUserAgent() {
    return std::string("Mozilla/4.0 (compatible; VUMO ") + GetOSName() + " 2.0; " +
           std::to_string(GetSetting().GetAppID()) + "; " + std::to_string(NextGlobalSeq()) + ")";
}

namespace VUMO::AV {

std::string CalcRequestSignature(uint64_t timestamp, uint32_t appID,
                                 const AppSignature& signature) {
    // Only the first 16 bytes of the signature count; a shorter one is taken whole.
    const uint32_t length = static_cast<uint32_t>(std::min<size_t>(signature.size(), 16));
    // Joined without separators: application 7 at time 1000 gives "71000", followed by two hex
    // digits for each signature byte. The 16-byte MD5 of this comes back as 32 hex digits.
    const std::string text = std::to_string(appID) + std::to_string(timestamp) +
                             HexEncodeToString(signature.data(), length).str();
    uint8_t digest[16];
    vumomd5_digest(digest, text.data(), text.size());
    return HexEncodeToString(digest, sizeof(digest)).str();
}

}  // namespace VUMO::AV
