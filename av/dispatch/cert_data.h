// The certificate bundle that HTTPS requests to the service's domains trust instead of the built-in
// roots; the configuration's queries trust both. It is fetched anew at every start, over HTTPS: a
// copy on the disk would be trusted for nothing but lying there.
//
// Many services have none and do without. So it isn't asked for again before a request fails for
// want of it.
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <string>

namespace VUMO::AV {

class ConfigSource;

class CertData {
public:
    explicit CertData(ConfigSource& source) : m_source(source) {}

    // On "mt"; without effect once the owner has ended.
    void Fetch(const std::weak_ptr<char>& owner);
    // On "mt", when a request didn't trust its host. Nothing happens while a query is under way,
    // soon after one has failed, and once the bundle has come.
    void FetchMissing(const std::weak_ptr<char>& owner);
    void Forget() { Keep(""); }

    // False: none has come, the built-in roots count. Any thread.
    bool Get(std::string& pem) const;

    uint32_t retryMs = 10000;  // at least, between queries that fail

private:
    void Keep(const std::string& pem);

    ConfigSource& m_source;
    int64_t m_nextFetchMs = 0;  // not before
    mutable std::mutex m_mutex;
    std::string m_pem;
};

// PEM text of one or more certificates, all of them of authorities.
bool IsCABundle(const std::string& pem);

}  // namespace VUMO::AV
