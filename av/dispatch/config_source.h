// Asks the configuration service for its enciphered texts, keeps copies of them, and decides what
// may be believed. Anybody on the way can forge what comes in the clear, and it says where users
// log in; but there are services that have nothing else. So:
//
// - HTTPS comes first. Once a host has given a usable text over it, with a certificate that is
//   valid, it is a secure host: nothing is taken from it in the clear any more, and no copy of what
//   was. That holds for all its texts: one that can't be read is the service's fault, and an error,
//   or whoever waits for such a fault could send his own. A file "HOST_https.db" beside the log
//   files keeps that over restarts. Somebody who takes HTTPS away from a service has to delete it;
//   the copies that came in the clear are gone by then.
// - Of any other host HTTPS gets one try. When that has failed, or after a second without an
//   answer, the copy of an earlier run counts, and the host is asked in the clear as well.
// - HTTPS may still answer later. What has come in the clear until then is asked for again.
//
// The dates of certificates don't count here: the service's time comes with these answers, so a
// clock that is wrong at either end would lock them out for good. And the built-in roots, which
// were good for the first query, stay so beside the service's bundle: that may not cover this host.
//
// On "mt".
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <set>
#include <string>

#include "av/settings/local_pattern.h"
#include "av/settings/task_runner.h"

namespace VUMO::AV {

inline constexpr int kConfigNotReadable = -1003;

// The ends of the copies' names.
inline constexpr char kStoredInit[] = "_init.db";
inline constexpr char kStoredRoute[] = "_route.db";

struct ConfigQuery {
    const char* name;  // "Init", "Route" or "Cert", for the log and the console
    std::function<std::string(bool useHttps)> url;
    // One of the above, for a JSON text. Null: there is no copy, and only HTTPS is asked.
    const char* storedAs = nullptr;
    PatternKey key = PatternKey::Application;
    // Error 0 with an empty text: the service had nothing to say. Otherwise an error of the
    // transfer or the one above. Comes again when HTTPS answers after all.
    std::function<void(int error, const std::string& text)> done;
    // Takes back what was set in the clear, before the first text over HTTPS: that one leaves alone
    // what it doesn't name.
    std::function<void()> forget;
    std::function<void(const std::string& body)> logUnreadable;
    std::weak_ptr<char> owner;   // no answer after its end
    const char* task = nullptr;  // for the statistics
};

class ConfigSource {
public:
    // loadStored is to apply the copies of an earlier run. It is called at once, later or never, as
    // told above.
    void Start(Job loadStored);
    // Empty: there is no copy, or none that may be believed.
    std::string GetStored(const char* storedAs) const;
    void Ask(const ConfigQuery& query);

private:
    struct Asked;
    using AskedPtr = std::shared_ptr<Asked>;

    void Send(const AskedPtr& asked, bool useHttps);
    void TakeAnswer(const AskedPtr& asked, bool useHttps, int error, const std::string& body);
    void GoOn(const AskedPtr& asked);

    bool IsSecure(const std::string& host) const;
    void SetSecure(const std::string& host, const std::string& queryName);
    std::string StoredName(const std::string& host, const char* storedAs) const;

    std::set<std::string> m_secureHosts;  // those of this run; the application names one or two
    Job m_loadStored;
    std::map<std::string, ConfigQuery> m_inTheClear;  // answered so, by name
    std::set<std::string> m_overHttps;                // names of those answered so
    bool m_wasClearAsked = false;
};

}  // namespace VUMO::AV
