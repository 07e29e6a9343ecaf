/*
 * Plays an FLV stream over HTTP: it sends a GET request, checks the answer's header and passes the
 * body to the parser, through the chunk decoder if the answer is chunked. m_reading tells which of
 * these stages gets the next bytes, and each stage returns how many it used, or -1 to give up.
 * Errors are kept in m_error and reported when the connection ends, so a failure and a plain
 * disconnect reach the event handler the same way.
 */
#include "engine/modules/net-src/rtmp-src/http_flv_client.h"

#include <algorithm>

#include "engine/framework/log.h"

namespace AVE {
namespace {

constexpr int kDefaultPort = 80;

void LogHeader(std::string_view header) {
    for (size_t end; (end = header.find('\n')) != header.npos; header.remove_prefix(end + 1)) {
        // Query strings are cut off to keep their parameters out of the log. For a line of nothing
        // but line breaks at the start, npos + 1 wraps to 0 and gives an empty line, which is
        // skipped.
        const std::string_view line =
            WithoutQuery(header.substr(0, header.find_last_not_of("\r\n", end) + 1));
        if (!line.empty())
            Log("[INFO] http_flv: header -- %.*s\n", static_cast<int>(line.size()), line.data());
    }
    Log("[INFO] http_flv: --- end of header ---\n");
}

int Port(const CStreamUrl& url) {
    return url.GetPort() ? url.GetPort() : kDefaultPort;
}

}  // namespace

std::string MakeHttpFlvRequest(const CStreamUrl& url) {
    const std::string& text = url.GetUrl();
    // A blank would end the target early, and a line break would let the url add header lines of
    // its own. The unsigned parameter keeps bytes from 0x80 on from counting as negative and thus
    // as control characters. The empty result tells Start to refuse the url.
    const auto unsafe = [](unsigned char c) { return c <= ' ' || c == 0x7F; };
    if (std::any_of(text.begin(), text.end(), unsafe)) return {};

    std::string target = "/" + url.GetPath();
    if (!url.GetQuery().empty()) target += "?" + url.GetQuery();
    return "GET " + target + " HTTP/1.1\r\nHost: " + url.GetHost() + ":" +
           std::to_string(Port(url)) +
           "\r\nAccept: */*\r\nUser-Agent: Shockwave Flash\r\nConnection: Keep-Alive\r\n"
           "Cache-Control: no-cache\r\n\r\n";
}

CHttpFlvClient::CHttpFlvClient(CFlvParser::TagHandler audio, CFlvParser::TagHandler video,
                               EventHandler event, RedirectHandler redirect)
    : m_onEvent(std::move(event)),
      m_onRedirect(std::move(redirect)),
      m_parser(WhileOpen(std::move(audio)), WhileOpen(std::move(video)),
               [this](CFlvParser::Event e) { OnParserEvent(e); }),
      m_chunks([this](uint8_t* data, int count) { return m_parser.Parse(data, count); }) {
    m_tcp.SetConnectDelegate([this] { OnConnected(); });
    m_tcp.SetDisconnectDelegate([this] { OnDisconnected(); });
    m_tcp.SetDataDelegate([this](std::span<uint8_t> bytes) { return OnData(bytes); });
}

// The parser goes through all that was received, also after the play was stopped.
CFlvParser::TagHandler CHttpFlvClient::WhileOpen(CFlvParser::TagHandler handler) {
    return [this, handler = std::move(handler)](uint8_t* data, int length, uint32_t timeMs) {
        if (m_tcp.WantsMore()) handler(data, length, timeMs);
    };
}

int CHttpFlvClient::Start(const char* url, const char* address) {
    Stop();
    // Cleared after Stop, which sets it; otherwise the end of the new connection would be taken
    // for a wanted one and lose its error.
    m_stopping = false;
    m_state = HttpFlvState::Idle;
    m_error = HttpFlvError::None;
    if (m_url.Parse(url ? url : "") != 0) return -1;
    m_request = MakeHttpFlvRequest(m_url);
    if (m_request.empty()) {
        Log("[ERROR] http_flv: blank or control character in url\n");
        return -1;
    }
    m_tcp.StartThread("flv-play");
    // A given address replaces the host for the connection alone. The request still names the host
    // and port of the url.
    return m_tcp.Connect(address ? address : m_url.GetHost().c_str(),
                         static_cast<uint16_t>(Port(m_url)));
}

void CHttpFlvClient::Stop() {
    // Set before the disconnect, so that OnDisconnected finds it and reports no error.
    m_stopping = true;
    m_tcp.Disconnect();
}

void CHttpFlvClient::SetState(HttpFlvState state) {
    m_state = state;
    m_onEvent(state, m_error);
}

// Ends the connection; its end reports the error.
int CHttpFlvClient::Fail(HttpFlvError error) {
    // Stored before closing, because OnDisconnected turns a missing error into ServerDisconnect.
    // The -1 lets callers return this result directly.
    m_error = error;
    m_tcp.Close();
    return -1;
}

void CHttpFlvClient::OnConnected() {
    // All reading state is renewed before the request goes out, so the answer can't meet leftovers
    // of an earlier connection.
    m_reading = Reading::Header;
    m_parser.Reset();
    m_chunks.Init();
    m_tcp.Send({reinterpret_cast<const uint8_t*>(m_request.data()), m_request.size()});
    SetState(HttpFlvState::RequestSent);
}

void CHttpFlvClient::OnDisconnected() {
    // A wanted stop wins over an error stored earlier. Otherwise the first cause is kept, and
    // ServerDisconnect stands in where none was stored.
    if (m_stopping)
        m_error = HttpFlvError::None;
    else if (m_error == HttpFlvError::None)
        m_error = HttpFlvError::ServerDisconnect;
    SetState(HttpFlvState::Disconnected);
}

int CHttpFlvClient::OnData(std::span<uint8_t> bytes) {
    return m_reading == Reading::Header ? OnResponse(bytes) : OnBody(bytes);
}

int CHttpFlvClient::OnResponse(std::span<uint8_t> bytes) {
    // Reported at each attempt, so a header that arrives in pieces raises this state more than
    // once.
    SetState(HttpFlvState::Response);
    const std::string_view text(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    const HttpResponse r = HttpResponse::Parse(text);
    switch (r.state) {
        case HttpResponse::State::Incomplete:
            Log("[INFO] http_flv: partial header, restart header parsing\n\n");
            // No bytes are used, so the header is parsed from its beginning when more has arrived.
            return 0;
        case HttpResponse::State::ProtocolError:
            Log("[ERROR] http_flv: protocol error [%.9s]\n", text.data());
            return Fail(HttpFlvError::Protocol);
        case HttpResponse::State::HeaderError:
            Log("[ERROR] http_flv: response line error\n");
            return Fail(HttpFlvError::Response);
        case HttpResponse::State::Complete:
            break;
    }
    LogHeader(text.substr(0, r.headerSize));

    if (r.status / 100 == 3 && !r.location.empty()) {
        const std::string_view shown = WithoutQuery(r.location);
        Log("[WARNING] http_flv: [%d] ==> [%.*s]\n", r.status, static_cast<int>(shown.size()),
            shown.data());
        // The handler gets the full location, query included, unlike the log. It is told before
        // the connection is closed; following the redirect is left to it.
        m_onRedirect(r.location);
        return Fail(HttpFlvError::ServerDisconnect);
    }
    if (r.status / 100 == 3) {
        Log("[ERROR] http_flv: [%d] without location\n", r.status);
        return Fail(HttpFlvError::Response);
    }
    if (r.status / 100 != 2) {
        Log("[WARNING] http_flv: response [%d]\n", r.status);
        return Fail(HttpFlvError::Response);
    }

    SetState(HttpFlvState::Body);
    // Must be set before OnBody, which chooses the decoder by it, and the bytes behind the header
    // may already belong to the body.
    m_reading = r.chunked ? Reading::Chunked : Reading::Plain;
    const int used = OnBody(bytes.subspan(r.headerSize));
    // Both parts count as used: with a header of 300 bytes and 180 used of 200 behind it, the
    // result is 480 and the last 20 come again.
    return used < 0 ? -1 : static_cast<int>(r.headerSize) + used;
}

int CHttpFlvClient::OnBody(std::span<uint8_t> bytes) {
    if (m_reading == Reading::Chunked) return OnChunkedData(bytes);
    return m_parser.Parse(bytes.data(), static_cast<int>(bytes.size()));
}

int CHttpFlvClient::OnChunkedData(std::span<uint8_t> bytes) {
    const int used = m_chunks.Feed(bytes.data(), static_cast<int>(bytes.size()));
    // This is about broken chunk framing. A bad FLV signature inside the chunks comes through
    // OnParserEvent instead, as the decoder keeps the parser's refusal to itself.
    if (used < 0) return Fail(HttpFlvError::Chunk);
    if (!m_chunks.IsFinished()) return used;
    Log("[INFO] http_flv: chunked data eof\n");
    return -1;  // a server that keeps connections alive would leave the play waiting in vain
}

// Called from within Parse, so on a bad signature the error is stored and the connection closed
// before Parse returns its -1. The test for Playing avoids reporting that state twice.
void CHttpFlvClient::OnParserEvent(CFlvParser::Event event) {
    if (event == CFlvParser::Event::BadSignature)
        Fail(HttpFlvError::FlvHeader);
    else if (m_state != HttpFlvState::Playing)
        SetState(HttpFlvState::Playing);
}

}  // namespace AVE
