// Prepares the tries of HTTP requests: hosts are resolved through the local DNS cache, and of
// several URLs the first that can be reached is taken. Called by request builders, on "hc".
// isFromCache, when given, tells whether the last look-up was answered by the cache.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "av/net/http_client.h"

// 0 prepared, 1 the host has no address, 2 the client refused.
int HttpGetSingleUrl(const VUMO::BASE::HttpClientPtr& client, const std::string& url,
                     bool* isFromCache = nullptr);

// False: no try was prepared.
bool HttpGetMultiUrl(const VUMO::BASE::HttpClientPtr& client, const std::vector<std::string>& urls,
                     bool* isFromCache = nullptr);

namespace VUMO::AV {

// Prepares the first URL whose host has an address. Hosts that have only failed lately come last,
// so that the retry of a request goes from a dead server to its backup. `prepare` gives a
// HttpSetupResult; the log names the failed operation.
bool PrepareFirst(const char* name, const BASE::HttpClientPtr& client,
                  std::vector<std::string> urls,
                  const std::function<int(const std::string& url)>& prepare);

bool HttpUploadMultiUrl(const BASE::HttpClientPtr& client, const std::vector<std::string>& urls,
                        const std::string& body, bool* isFromCache = nullptr);

// POST to baseUrl + path; the backup, which may be empty, comes second.
bool HttpUploadWithBackupUrl(const BASE::HttpClientPtr& client, const std::string& baseUrl,
                             const std::string& backupBaseUrl, const std::string& path,
                             const std::string& body, bool* isFromCache = nullptr);

}  // namespace VUMO::AV
