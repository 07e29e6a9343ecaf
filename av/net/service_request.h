// The form in which the service's JSON APIs take their requests: enciphered, as hexadecimal text.
// Any thread.
#pragma once

#include <rapidjson/document.h>

#include <cstdint>
#include <string>

#include "av/settings/av_setting.h"

// Appends the fields that identify the application and prove its signature to a JSON object, for
// the caller to add its own after them. Null sessionSecret: the member is left out.
void AddReqCommonFields(rapidjson::Document& document, const char* sessionSecret, uint32_t seq);

// The request's body: {"s":"HEX"} in JSON form, else s=HEX. The label only names the log line,
// which leaves secrets out.
std::string BuildReqFromJson(const rapidjson::Document& document, bool jsonForm,
                             const char* label = nullptr);

// The User-Agent of every request. Each one carries a new number.
std::string BuildUserAgent();

namespace VUMO::AV {

// Proves that the sender holds the application's signature.
std::string CalcRequestSignature(uint64_t timestamp, uint32_t appID, const AppSignature& signature);

}  // namespace VUMO::AV
