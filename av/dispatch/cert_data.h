// The certificate bundle that HTTPS requests to the service's domains trust instead of the built-in
// roots; the configuration's queries trust both. It is fetched anew at every start, over HTTPS: a
// copy on the disk would be trusted for nothing but lying there.
#pragma once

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
    void Forget() { Keep(""); }

    // False: none has come, the built-in roots count. Any thread.
    bool Get(std::string& pem) const;

private:
    void Keep(const std::string& pem);

    ConfigSource& m_source;
    mutable std::mutex m_mutex;
    std::string m_pem;
};

// PEM text of one or more certificates, all of them of authorities.
bool IsCABundle(const std::string& pem);

}  // namespace VUMO::AV
