// Templates of stream and dispatch URLs, and small changes to URLs. Pure functions.
// Only the first occurrence of a placeholder is filled, and none at the very start of a text.
#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

// Fills {STREAM_NAME}. False: no stream name or no placeholder, and the template is unchanged.
bool FormatUrl(std::string& urlTemplate, const std::string& streamName, uint32_t appId,
               bool testEnv);

namespace VUMO::AV {

// The stream's name on the service: in the test environment it carries the application's number.
std::string ServiceStreamName(const std::string& streamName, uint32_t appId, bool testEnv);

// Fills {ID_NAME}, {APPNAME}, {STREAM_NAME} and {TYPE}. False: an empty template, or one that asks
// for a user while there is none. Bytes that no URL may hold are percent-encoded.
bool FormatDispatchUrl(std::string& urlTemplate, const std::string& userId,
                       const std::string& appName, const std::string& streamName,
                       const std::string& type);

// The filled template, then the same over plain HTTP at each backup address.
std::vector<std::string> MakeDispatchUrlList(const std::string& urlTemplate,
                                             const std::vector<std::string>& backupIps,
                                             const std::string& userId, const std::string& appName,
                                             const std::string& streamName,
                                             const std::string& type);

// "live" of "rtmp://host/live/stream"; "" without a second slash behind it.
std::string GetAppNameFromUrl(const std::string& url);

// "name?params". False without a name or without a "?".
bool SplitStreamParams(const std::string& text, std::string& name, std::string& params);

std::string AppendUrlParams(const std::string& url, const std::string& params);
std::string SetUrlPort(const std::string& url, const std::string& port);

}  // namespace VUMO::AV
