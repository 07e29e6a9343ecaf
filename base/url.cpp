#include "base/url.h"

#include <string_view>

#include "base/log.h"

namespace {

// The part between "://" and the next "/", port included.
std::string_view HostPart(std::string_view url, const char* caller) {
    constexpr char kTag[] = "util";
    if (url.empty()) {
        TV_LOG(ESYSLOG_ERROR, "%s, no url", caller);
        return {};
    }
    const size_t scheme = url.find("://");
    if (scheme == url.npos) {
        // What follows the host may be a key.
        TV_LOG(ESYSLOG_ERROR, "%s, invalid url: %s", caller,
               std::string(url.substr(0, url.find_first_of("/?"))).c_str());
        return {};
    }
    url.remove_prefix(scheme + 3);
    return url.substr(0, url.find('/'));
}

}  // namespace

vumo::strutf8 GetBaseUrl(const vumo::strutf8& url) {
    const std::string_view host = HostPart(url, "GetBaseUrl");
    return vumo::strutf8(host.substr(0, host.find(':')));
}

std::string GetUrlPort(const std::string& url) {
    const std::string_view host = HostPart(url, "GetUrlPort");
    const size_t colon = host.find(':');
    return colon == host.npos ? "" : std::string(host.substr(colon + 1));
}
