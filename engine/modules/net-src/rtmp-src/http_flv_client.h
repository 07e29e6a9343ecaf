// Pulls one FLV stream with one HTTP request.
#pragma once

#include <atomic>
#include <functional>
#include <string>
#include <string_view>

#include "engine/modules/net-src/rtmp-src/chunked_decoder.h"
#include "engine/modules/net-src/rtmp-src/flv_parser.h"
#include "engine/modules/net-src/rtmp-src/http_response.h"
#include "engine/net/stream_url.h"
#include "engine/net/tcp_client.h"

namespace AVE {

enum class HttpFlvState {
    Idle = 0,
    RequestSent = 1,
    Response = 2,  // bytes of the answer arrive
    Body = 3,      // the answer's header is read
    Playing = 4,   // the FLV header is read
    Disconnected = 6,
};

// Why a connection ended. These are the reasons that a play end reports.
enum class HttpFlvError {
    None = 0,  // an ordinary stop
    Protocol = 200,
    Response = 201,
    FlvHeader = 202,
    ServerDisconnect = 203,
    Chunk = 204,
};

// Start and Stop come from the owner's thread, everything received is reported on the
// connection's, from where neither may be called. Every connection that was begun ends with exactly
// one event Disconnected, before Stop returns.
class CHttpFlvClient {
public:
    using EventHandler = std::function<void(HttpFlvState, HttpFlvError)>;
    // Where the server sent the player instead; the connection ends after it.
    using RedirectHandler = std::function<void(std::string_view location)>;

    CHttpFlvClient(CFlvParser::TagHandler audio, CFlvParser::TagHandler video, EventHandler event,
                   RedirectHandler redirect);
    ~CHttpFlvClient() { Stop(); }

    // `address` is the server to connect to, or null for the URL's host. -1: not a stream's URL, or
    // out of descriptors or threads; nothing was begun.
    int Start(const char* url, const char* address);
    void Stop();
    void SetChannelIndex(int index) { m_tcp.SetChannelIndex(index); }
    // As CTcpClient has them.
    void SetBatchDelegate(MemberDelegate<bool()> d) { m_tcp.SetBatchDelegate(std::move(d)); }
    void ReadNow() { m_tcp.ReadNow(); }
    void WakeUp() { m_tcp.WakeUp(); }

private:
    enum class Reading { Header, Plain, Chunked };

    CFlvParser::TagHandler WhileOpen(CFlvParser::TagHandler handler);
    void OnConnected();
    void OnDisconnected();
    int OnData(std::span<uint8_t> bytes);
    int OnResponse(std::span<uint8_t> bytes);
    int OnBody(std::span<uint8_t> bytes);
    int OnChunkedData(std::span<uint8_t> bytes);
    void OnParserEvent(CFlvParser::Event event);
    void SetState(HttpFlvState state);
    int Fail(HttpFlvError error);

    EventHandler m_onEvent;
    RedirectHandler m_onRedirect;

    CStreamUrl m_url;
    std::string m_request;
    std::atomic<bool> m_stopping{false};

    // Of the connection's thread.
    HttpFlvState m_state = HttpFlvState::Idle;
    HttpFlvError m_error = HttpFlvError::None;
    Reading m_reading = Reading::Header;
    CFlvParser m_parser;
    CChunkedDecoder m_chunks;

    CTcpClient m_tcp;  // last: its thread uses the rest
};

// The request for a stream, or "" when the URL holds a blank or a control character, which could
// smuggle in headers of its own.
std::string MakeHttpFlvRequest(const CStreamUrl& url);

}  // namespace AVE
