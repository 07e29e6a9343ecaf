/*
 * Fills the placeholders of URL templates and cuts, extends or rebuilds URLs by position searches
 * in plain strings. FormatDispatchUrl encodes the names it puts in, and MakeDispatchUrlList builds
 * on it to add a URL for each backup address that isn't empty. Placeholders and the "://" are
 * looked up through FindAfterStart, which turns a match at position 0 into npos. No state is kept
 * between calls.
 */
#include "av/dispatch/url_template.h"

#include <cstdio>
#include <string_view>

#include "base/log.h"

namespace {

constexpr char kTag[] = "StreamInfo";

constexpr size_t npos = std::string::npos;

// A placeholder or separator at the very start counts as absent.
size_t FindAfterStart(const std::string& text, std::string_view what, size_t from = 0) {
    const size_t position = text.find(what, from);
    // Only the first match counts: "{TYPE}/{TYPE}" gives npos, as its first match is at 0,
    // although another follows.
    return position == 0 ? npos : position;
}

bool Fill(std::string& text, std::string_view placeholder, const std::string& value) {
    const size_t position = FindAfterStart(text, placeholder);
    if (position == npos) return false;
    text.replace(position, placeholder.size(), value);
    return true;
}

// Where the part behind "://" begins.
size_t FindHost(const std::string& url) {
    const size_t scheme = FindAfterStart(url, "://");
    return scheme == npos ? npos : scheme + 3;
}

// Names come from users and other services. Only bytes that no URL may hold are encoded, so that
// the URLs of ordinary names stay as they are.
std::string EncodeIllegalBytes(const std::string& text) {
    std::string out;
    // Unsigned, because a byte from 0x80 up could be negative as a plain char and print as more
    // than two digits. A space becomes "%20"; a "%" passes, so a name that is encoded already
    // isn't encoded twice.
    for (const unsigned char c : text) {
        if (c > 0x20 && c < 0x7F && std::string_view("\"<>\\^`{|}").find(char(c)) == npos) {
            out += char(c);
            continue;
        }
        char code[4];
        snprintf(code, sizeof code, "%%%02X", c);
        out += code;
    }
    return out;
}

}  // namespace

bool FormatUrl(std::string& urlTemplate, const std::string& streamName, uint32_t appId,
               bool testEnv) {
    // Fill would accept an empty name and leave a URL that names no stream.
    if (streamName.empty()) return false;
    if (!Fill(urlTemplate, "{STREAM_NAME}",
              VUMO::AV::ServiceStreamName(streamName, appId, testEnv))) {
        TV_LOG(ESYSLOG_WARNING, "[FormatUrl] error urlTemplate: %s", urlTemplate.c_str());
        return false;
    }
    return true;
}

namespace VUMO::AV {

std::string ServiceStreamName(const std::string& streamName, uint32_t appId, bool testEnv) {
    // Application 7 and stream "abc" give "vumotest-7-abc" in the test environment, else "abc".
    return testEnv ? "vumotest-" + std::to_string(appId) + "-" + streamName : streamName;
}

bool FormatDispatchUrl(std::string& urlTemplate, const std::string& userId,
                       const std::string& appName, const std::string& streamName,
                       const std::string& type) {
    if (urlTemplate.empty()) return false;
    // This check precedes every Fill, so the template is unchanged on false. The other
    // placeholders may be absent, which is why their results are ignored.
    if (FindAfterStart(urlTemplate, "{ID_NAME}") != npos) {
        if (userId.empty()) return false;
        Fill(urlTemplate, "{ID_NAME}", EncodeIllegalBytes(userId));
    }
    // Encoding turns braces into "%7B" and "%7D", so a user called "{TYPE}" isn't taken for a
    // placeholder by the later calls.
    Fill(urlTemplate, "{APPNAME}", EncodeIllegalBytes(appName));
    Fill(urlTemplate, "{STREAM_NAME}", EncodeIllegalBytes(streamName));
    Fill(urlTemplate, "{TYPE}", type);
    return true;
}

std::vector<std::string> MakeDispatchUrlList(const std::string& urlTemplate,
                                             const std::vector<std::string>& backupIps,
                                             const std::string& userId, const std::string& appName,
                                             const std::string& streamName,
                                             const std::string& type) {
    std::string url = urlTemplate;
    if (!FormatDispatchUrl(url, userId, appName, streamName, type)) return {};
    std::vector<std::string> urls{url};
    const size_t host = FindHost(url);
    const size_t path = host == npos ? npos : url.find('/', host);
    if (path == npos) return urls;
    for (const std::string& ip : backupIps)
        if (!ip.empty()) urls.push_back("http://" + ip + url.substr(path));
    return urls;
}

std::string GetAppNameFromUrl(const std::string& url) {
    const size_t host = FindHost(url);
    if (host == npos) return "";
    const size_t first = url.find('/', host);
    if (first == npos) return "";
    const size_t second = url.find('/', first + 1);
    return second == npos ? "" : url.substr(first + 1, second - first - 1);
}

bool SplitStreamParams(const std::string& text, std::string& name, std::string& params) {
    const size_t mark = text.find('?');
    // The outputs may be the text itself.
    std::string rest = mark == npos ? "" : text.substr(mark + 1);
    name = text.substr(0, mark);
    params = std::move(rest);
    // The outputs are set in either case: "?a=1" gives an empty name, "a=1" and false; "s?" gives
    // "s", no parameters and true.
    return mark != npos && mark != 0;
}

std::string AppendUrlParams(const std::string& url, const std::string& params) {
    if (params.empty()) return url;
    const size_t mark = url.find('?');
    if (mark == npos) return url + "?" + params;
    // "u?b=2" and "a=1" give "u?b=2&a=1"; "u?" needs no "&" and gives "u?a=1".
    return url + (mark + 1 == url.size() ? "" : "&") + params;
}

std::string SetUrlPort(const std::string& url, const std::string& port) {
    const size_t host = FindHost(url);
    if (port.empty() || host == npos) return url;
    const size_t slash = url.find('/', host);
    // Colons also stand in paths and within an IPv6 literal's brackets.
    const size_t bracket = url.find(']', host);
    // Behind a bracketed literal the search starts at its "]", so that the colon found is the
    // port's. A bracket in the path is ignored.
    size_t colon = url.find(':', bracket < slash ? bracket : host);
    if (colon > slash) colon = npos;
    const std::string head = url.substr(0, colon == npos ? slash : colon);
    const std::string path = slash == npos ? "" : url.substr(slash + 1);
    return head + ":" + port + (path.empty() ? "" : "/" + path);
}

}  // namespace VUMO::AV
