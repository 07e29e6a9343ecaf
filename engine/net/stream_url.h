// A stream address taken apart: scheme://host[:port]/application/stream[?query].
#pragma once

#include <string>
#include <string_view>

namespace AVE {

// Knows no scheme in particular and no default port; callers apply their own.
// A text that the URL lacks reads as empty.
class CStreamUrl {
public:
    CStreamUrl() = default;
    explicit CStreamUrl(std::string_view url) { Parse(url); }

    void Clear() { *this = CStreamUrl(); }

    // 0 when application and stream were found, otherwise 1. What was found before a failure
    // stays readable.
    int Parse(std::string_view url);

    bool IsValid() const { return !m_app.empty() && !m_stream.empty(); }
    const std::string& GetUrl() const { return m_url; }
    const std::string& GetScheme() const { return m_scheme; }
    const std::string& GetHost() const { return m_host; }
    const std::string& GetPortText() const { return m_portText; }
    // 0: the URL names none.
    int GetPort() const { return m_port; }
    // All after the host, without the leading slash and the query.
    const std::string& GetPath() const { return m_path; }
    const std::string& GetQuery() const { return m_query; }
    // One path element, or two when the path has three.
    const std::string& GetApp() const { return m_app; }
    const std::string& GetStream() const { return m_stream; }

private:
    void ParsePath(std::string_view path);

    std::string m_url, m_scheme, m_host, m_portText, m_path, m_query, m_app, m_stream;
    int m_port = 0;
};

// What of an address may stand in a log: signed ones carry their token in the query.
inline std::string_view WithoutQuery(std::string_view url) {
    return url.substr(0, url.find('?'));
}

}  // namespace AVE
