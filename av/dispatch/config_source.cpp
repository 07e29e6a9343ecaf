/*
 * Runs each query over HTTPS and, where the host isn't known as secure, also in the clear, and
 * decides which answer counts. Ask makes an Asked record that the callbacks share; Send starts one
 * request for it. TakeAnswer delivers a usable text or passes to GoOn, which opens the clear way,
 * waits for what is still under way, or reports the failure. The first stored text over HTTPS
 * makes the host secure through SetSecure, which changes file names and rules for the queries
 * after it.
 */
#include "av/dispatch/config_source.h"

#include <algorithm>
#include <filesystem>
#include <utility>

#include "av/dispatch/http_request.h"
#include "av/net/http_center.h"
#include "av/settings/av_context.h"
#include "av/settings/av_setting.h"
#include "av/settings/log_writer.h"
#include "base/json.h"
#include "base/log.h"
#include "base/names.h"
#include "base/queue_runner.h"
#include "base/task_io.h"
#include "base/time_util.h"
#include "kernel/module/datacollector/data_collector.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "VumoDNS";
constexpr int64_t kHeadStartMs = 1000;
constexpr long kMaxTransferMs = 30000;  // of a few KB, or a trickle would hold up the next query

// Empty: not readable.
std::string Decipher(const ConfigQuery& query, const std::string& body) {
    // The JSON check is for texts with a stored copy. The certificate bundle has none and is PEM,
    // so it would fail here.
    std::string text;
    if (!CVumoLocalPattern::DecryptContent(body, text, query.key)) return "";
    // What was damaged on the way can still be deciphered.
    return query.storedAs && !CVumoJson(text.c_str()).IsValid() ? "" : text;
}

// The domain may hold a path, and a slash would point into another folder: "example.com/eu"
// becomes "example.com_eu".
std::string FileName(std::string host) {
    std::ranges::replace(host, '/', '_');
    return host;
}

std::string SecureName(const std::string& host) {
    return FileName(host) + "_https.db";
}

// One for each application, business type and environment.
std::string ClearName(const char* storedAs) {
    // Application 12, business type 0 and the test environment give "12_0_1_init.db" for
    // kStoredInit. The host isn't part of it.
    const Setting& setting = GetSetting();
    return std::to_string(setting.GetAppID()) + "_" + std::to_string(int(Setting::GetBizType())) +
           "_" + (setting.GetUseTestEnv() ? "1" : "0") + storedAs;
}

// They may be forged, and would count again once the file of a secure host is deleted.
void RemoveClearCopies() {
    for (const char* storedAs : {kStoredInit, kStoredRoute})
        GetLocalPattern().RemoveLocalPattern(ClearName(storedAs));
}

// Whether it can be read doesn't matter.
bool IsStored(const std::string& name) {
    // The name is put straight behind the folder, so the folder's path has to end with a
    // separator. Without a folder, or when the look fails, the file counts as missing.
    const std::string folder = CVumoLocalPattern::GetPatternFilePath();
    std::error_code ignored;
    return !folder.empty() && std::filesystem::exists(folder + name, ignored);
}

}  // namespace

// The state of one query, shared by its requests and the delayed look at it. It lives until the
// last of them lets go.
struct ConfigSource::Asked {
    ConfigQuery query;
    std::string host;
    bool isHttpsOnly = false;
    bool isClearAsked = false;
    // Requests sent and not yet answered. A failure is reported when this is 0, so one way can't
    // fail the query while the other may still succeed.
    int underWay = 0;
    int error = 0;        // of the way that counts
    bool isDone = false;  // only HTTPS may still answer
};

// Begins a run. A secure host's copies are loaded at once; otherwise the job waits until GoOn
// turns to the clear way, or is dropped by SetSecure. m_secureHosts isn't cleared, so a host stays
// secure over several starts.
void ConfigSource::Start(Job loadStored) {
    m_inTheClear.clear();
    m_overHttps.clear();
    m_wasClearAsked = false;
    m_loadStored = nullptr;
    if (IsSecure(GetSetting().GetFlexibleDomain())) {
        RemoveClearCopies();
        return loadStored();
    }
    m_loadStored = std::move(loadStored);
}

void ConfigSource::Ask(const ConfigQuery& query) {
    // The host is noted here, and the later checks and the copy's name go by it even if the
    // setting changes while the query runs.
    const auto asked =
        std::make_shared<Asked>(Asked{.query = query, .host = GetSetting().GetFlexibleDomain()});
    asked->isHttpsOnly = !query.storedAs || IsSecure(asked->host);
    Send(asked, true);
}

void ConfigSource::Send(const AskedPtr& asked, bool useHttps) {
    BASE::CVumoHttpCenter* http = BASE::GetHttpCenter();
    if (!http) return;
    ++asked->underWay;
    // The owner is checked before the object is touched, since the delayed task may run after the
    // owner's end.
    const auto goOn = [this, asked] {
        if (!asked->query.owner.expired()) GoOn(asked);
    };
    const auto build = [url = asked->query.url(useHttps), useHttps,
                        hasHeadStart = useHttps && !asked->isHttpsOnly,
                        goOn](int seq, const BASE::HttpClientPtr& client) {
        bool isFromCache = false;
        const int result = HttpGetSingleUrl(
            client, url + "?vumotoken=" + std::to_string(GetCurrentTimeMs()), &isFromCache);
        // One try is enough where the clear way can follow. A query that has HTTPS alone keeps the
        // usual retries.
        client->isTriedOnce = hasHeadStart;
        client->ignoresDates = true;
        client->KeepBuiltInRoots();
        client->SetTimeout(kMaxTransferMs);
        // From here on: the look-up of the host's name may have taken longer.
        if (hasHeadStart)
            BASE::CVumoQueueRunner::PostDelayedTask(GetAVScope(), goOn, GetMainTask(),
                                                    kHeadStartMs);
        // The answer must not come in the clear after all.
        if (useHttps) curl_easy_setopt(client->Handle(), CURLOPT_REDIR_PROTOCOLS_STR, "https");
        GetDataCollector().AddTaskMsg(uint32_t(seq), "b_dns_from_cache", BoolToString(isFromCache));
        return result == kHttpSetupOk;
    };
    const auto answer = [this, asked, useHttps](int seq, const std::shared_ptr<std::string>& body,
                                                int error, int retryCount) {
        TV_LOG(ESYSLOG_NOTICE, "Fetch%sData RSP, seq: %u, error: %u", asked->query.name,
               unsigned(seq), unsigned(error));
        GetDataCollector().AddTaskMsg(uint32_t(seq), "RetryCount", retryCount);
        GetDataCollector().SetTaskFinished(uint32_t(seq), error, "");
        if (!asked->query.owner.expired()) TakeAnswer(asked, useHttps, error, body ? *body : "");
    };
    // It refers to locals of Send, so it may run only before StartRequest returns.
    http->StartRequest(build, answer, [&](uint32_t seq) {
        if (asked->query.task)
            GetDataCollector().SetTaskStarted(seq, asked->query.task,
                                              {{"client", 2}, {"UseHttpsFlexible", useHttps}});
    });
}

// Judges one answer. It doesn't look at isDone: a text over HTTPS that comes after one in the
// clear still gets through, and done is called again.
void ConfigSource::TakeAnswer(const AskedPtr& asked, bool useHttps, int error,
                              const std::string& body) {
    const ConfigQuery& query = asked->query;
    --asked->underWay;
    std::string text;
    if (error == 0 && !body.empty()) {
        text = Decipher(query, body);
        if (text.empty()) {
            query.logUnreadable(body);
            error = kConfigNotReadable;
        }
    }
    // A clear answer is dropped, however readable, if the host has become secure while it was on
    // its way. GoOn then asks anew.
    if (text.empty() || (!useHttps && IsSecure(asked->host))) {
        // A failed first try over HTTPS isn't noted while the clear way is to decide. If HTTPS
        // times out and the clear answer is empty, done gets error 0.
        if (!useHttps || asked->isHttpsOnly) asked->error = error;
        return GoOn(asked);
    }
    TV_LOG(ESYSLOG_NOTICE, "[Fetch%sData RSP], length: %u, buffer size: %u", query.name,
           unsigned(text.size()), unsigned(body.size()));
    asked->isDone = true;
    if (query.storedAs) {
        if (useHttps) {
            SetSecure(asked->host, query.name);
            // Taken back once for each name, and only if this run has turned to the clear way. It
            // has to happen before done applies the new text, or it would wipe that.
            if (m_wasClearAsked && m_overHttps.insert(query.name).second) query.forget();
        } else {
            m_inTheClear[query.name] = query;
        }
        // This comes after SetSecure, because StoredName then gives the secure host's own file.
        // The copy is saved with the Application key whatever the query's key was, and GetStored
        // reads it with the same.
        GetLocalPattern().SaveLocalPattern(text, StoredName(asked->host, query.storedAs),
                                           PatternKey::Application);
    }
    query.done(0, text);
}

// After a failure, and when HTTPS has had its head start.
void ConfigSource::GoOn(const AskedPtr& asked) {
    const ConfigQuery& query = asked->query;
    // The delayed look comes even if the answer was quicker.
    if (asked->isDone) return;
    if (!asked->isHttpsOnly) {
        if (IsSecure(asked->host)) {  // since another text came over HTTPS
            // The last request to end starts the new query, so that it is started once.
            if (asked->underWay > 0) return;
            asked->isDone = true;
            return Ask(query);
        }
        if (!asked->isClearAsked) {
            // Set before anything else, as GoOn can come twice. If HTTPS is silent for 1000 ms,
            // the clear request goes out; if HTTPS then fails at 5000 ms, underWay is 1 and GoOn
            // just waits.
            asked->isClearAsked = m_wasClearAsked = true;
            // Emptied before the call, so the copies of an earlier run are applied once at most,
            // and before the clear answer can come.
            if (const Job load = std::exchange(m_loadStored, nullptr)) load();
            // The application may have ended the SDK in its callback.
            if (!query.owner.expired()) Send(asked, false);
            return;
        }
    }
    if (asked->underWay > 0) return;
    asked->isDone = true;
    // An unreadable text is left out here: the host did answer over HTTPS, so it hasn't given
    // HTTPS up.
    if (query.storedAs && asked->isHttpsOnly && asked->error != 0 &&
        asked->error != kConfigNotReadable)
        TV_LOG(ESYSLOG_ERROR,
               "[Fetch%sData RSP], error: %d over HTTPS, and %s isn't asked in the clear any more. "
               "If it has given HTTPS up, delete %s%s and start again",
               query.name, asked->error, asked->host.c_str(),
               CVumoLocalPattern::GetPatternFilePath().c_str(), SecureName(asked->host).c_str());
    if (asked->error != 0 && GetSetting().verbose.Get())
        PrintConsoleLog("Get %s Data Error. Error[%d]: %s", query.name, asked->error,
                        "You Should Contact Vumo Support");
    query.done(asked->error, "");
}

bool ConfigSource::IsSecure(const std::string& host) const {
    // The set also covers a host whose file couldn't be written, for this run.
    return m_secureHosts.contains(host) || IsStored(SecureName(host));
}

void ConfigSource::SetSecure(const std::string& host, const std::string& queryName) {
    // The host has to be in the set before the queries below are asked again, or they could go out
    // in the clear once more.
    m_secureHosts.insert(host);
    RemoveClearCopies();
    if (!IsStored(SecureName(host)))
        GetLocalPattern().SaveLocalPattern(host, SecureName(host), PatternKey::Store);
    m_loadStored = nullptr;
    // If Init and Route came in the clear and Route now comes over HTTPS, Init alone is asked
    // again. The list is emptied first, so later answers don't repeat this.
    for (const auto& [name, query] : std::exchange(m_inTheClear, {}))
        if (name != queryName && !query.owner.expired()) Ask(query);
}

// Those of a secure host stand apart from what has come in the clear.
std::string ConfigSource::StoredName(const std::string& host, const char* storedAs) const {
    // For the host "example.com" the name above becomes "example.com_12_0_1_init.db". Reading and
    // writing both come through here, so they change over together.
    return (IsSecure(host) ? FileName(host) + "_" : "") + ClearName(storedAs);
}

std::string ConfigSource::GetStored(const char* storedAs) const {
    std::string text;
    GetLocalPattern().GetContentFromLocalPattern(
        StoredName(GetSetting().GetFlexibleDomain(), storedAs), text, PatternKey::Application);
    return text;
}

}  // namespace VUMO::AV
