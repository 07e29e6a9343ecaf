#include "engine/net/stream_url.h"

#include <charconv>

namespace AVE {

int CStreamUrl::Parse(std::string_view url) {
    Clear();
    m_url = url;

    const size_t schemeEnd = url.find("://");
    if (schemeEnd == url.npos) return 1;
    m_scheme = url.substr(0, schemeEnd);

    std::string_view rest = url.substr(schemeEnd + 3);
    const size_t hostEnd = rest.find_first_of(":?/");
    if (hostEnd == rest.npos) return 1;
    m_host = rest.substr(0, hostEnd);
    rest.remove_prefix(hostEnd);

    if (rest[0] == ':') {
        rest.remove_prefix(1);
        const size_t portEnd = rest.find_first_of("?/");
        m_portText = rest.substr(0, portEnd);
        int port = 0;
        std::from_chars(m_portText.data(), m_portText.data() + m_portText.size(), port);
        // A number that is no port is none, so that no caller connects to its low 16 bits.
        if (port > 0 && port <= 65535) m_port = port;
        if (portEnd == rest.npos) return 1;
        rest.remove_prefix(portEnd);
    }

    if (rest[0] == '/') ParsePath(rest.substr(1));
    return IsValid() ? 0 : 1;
}

void CStreamUrl::ParsePath(std::string_view rest) {
    // A query may hold slashes of its own, as signed addresses do.
    const size_t queryMark = rest.find('?');
    const std::string_view path = rest.substr(0, queryMark);

    const size_t first = path.find('/');
    if (first == path.npos) {
        m_app = m_path = rest;
        return;
    }
    // "live/room/s" is stream "s" of "live/room", but "live/mp4:a/b" is "mp4:a/b" of "live".
    size_t appEnd = first;
    const size_t second = path.find('/', first + 1);
    if (second != path.npos && path.substr(first, second - first).find(':') == path.npos)
        appEnd = second;

    m_app = path.substr(0, appEnd);
    m_stream = path.substr(appEnd + 1);
    m_path = path;
    if (queryMark != rest.npos) m_query = rest.substr(queryMark + 1);
}

}  // namespace AVE
