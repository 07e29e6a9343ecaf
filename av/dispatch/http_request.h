// Prepares the tries of the AV layer's HTTP requests: hosts are resolved through the local DNS
// cache, and of several URLs the first that can be reached is taken. Called by request builders, on
// "hc". isFromCache, when given, tells whether the last look-up was answered by the cache.
#pragma once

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

bool HttpUploadMultiUrl(const BASE::HttpClientPtr& client, const std::vector<std::string>& urls,
                        const std::string& body, bool* isFromCache = nullptr);

// POST to baseUrl + path; the backup, which may be empty, comes second.
bool HttpUploadWithBackupUrl(const BASE::HttpClientPtr& client, const std::string& baseUrl,
                             const std::string& backupBaseUrl, const std::string& path,
                             const std::string& body, bool* isFromCache = nullptr);

}  // namespace VUMO::AV
