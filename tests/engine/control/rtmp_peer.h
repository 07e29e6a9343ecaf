/*
 * Plays an RTMP server towards one client over a scripted connection. Bytes from the socket pass
 * through a chunk reader into a queue of messages, from which Expect takes them, while the sending
 * methods build messages and write them out in chunks. Connect, CreateStream and Play build on one
 * another and start from the handshake, so a test calls one of them, once per connection.
 */
#pragma once

#include "engine/modules/net-src/rtmp-src/amf0.h"
#include "engine/modules/net-src/rtmp-src/rtmp_chunk_reader.h"
#include "engine/modules/net-src/rtmp-src/rtmp_chunk_writer.h"
#include "support/scripted_server.h"

namespace AVE {

// The server's side of RTMP, as far as a test wants to go.
class RtmpPeer {
public:
    using Bytes = std::vector<uint8_t>;

    explicit RtmpPeer(test::Peer& peer) : tcp(peer) {}

    // Takes the version byte and the client's first block, answers with a version byte and two
    // blocks of zeros, and takes the client's second block. The chunk reader must not see any of
    // this.
    void Handshake() {
        tcp.Receive(1 + 1536);
        Bytes answer(1 + 1536 * 2);
        answer[0] = 3;
        tcp.Send(answer);
        tcp.Receive(1536);
    }
    // Reads until the client sends this command.
    bool Expect(std::string_view method) {
        return Expect([&](const CRtmpMessage& m) {
            ByteSpan in(m.payload);
            return m.type == RtmpType::Command && Amf0ReadString(in) == method;
        });
    }
    bool Expect(std::function<bool(const CRtmpMessage&)> wanted) {
        for (;;) {
            while (!m_received.empty()) {
                // Messages that do not match are dropped, so commands have to be expected in the
                // order in which they arrive.
                const CRtmpMessage m = m_received.front();
                m_received.erase(m_received.begin());
                if (wanted(m)) return true;
            }
            const Bytes more = tcp.Receive();
            // No more bytes means that the client has gone.
            if (more.empty()) return false;
            m_pending.insert(m_pending.end(), more.begin(), more.end());
            const int used = m_reader.Read(m_pending.data(), static_cast<int>(m_pending.size()));
            if (used < 0) return false;
            // What the reader did not use, such as half a chunk, stays for the next round.
            m_pending.erase(m_pending.begin(), m_pending.begin() + used);
        }
    }
    void Send(CRtmpMessage m) {
        Bytes out;
        m_writer.Write(m, out);
        tcp.Send(out);
    }
    // The id has to repeat the number of the client's command: 1 for connect, 2 for createStream.
    // The value is then the new stream's id, the 1 that later messages carry.
    void Answer(const char* method, double id, double value = 1) {
        CRtmpMessage m{.chunkStream = 3};
        CAmf0Writer(m.payload).String(method).Number(id).Null().Number(value);
        Send(m);
    }
    void Status(const char* level, const char* code) {
        CRtmpMessage m{.chunkStream = 5, .streamId = 1};
        CAmf0Writer(m.payload)
            .String("onStatus")
            .Number(0)
            .Null()
            .BeginObject()
            .Name("level")
            .String(level)
            .Name("code")
            .String(code)
            .End();
        Send(m);
    }
    void Connect() {
        Handshake();
        Expect("connect");
        Answer("_result", 1);
    }
    void CreateStream() {
        Connect();
        Expect("createStream");
        Answer("_result", 2);
        Expect("play");
    }
    void Play() {
        CreateStream();
        Status("status", "NetStream.Play.Start");
    }
    void Video(uint32_t timeMs) {
        Send({.type = RtmpType::Video,
              .chunkStream = 6,
              .timeMs = timeMs,
              .streamId = 1,
              .payload = {0x27, 1, 0, 0, 0, 0, 0, 0, 1, 0x41}});
    }

    test::Peer& tcp;

private:
    std::vector<CRtmpMessage> m_received;
    Bytes m_pending;
    CRtmpChunkWriter m_writer;
    CRtmpChunkReader m_reader{"peer", [this](CRtmpMessage& m) {
                                  m_received.push_back(m);
                                  // Set from within the callback, as chunks of the new size may
                                  // follow in the same buffer. The client has to use 4096, for its
                                  // message is not read for the size.
                                  if (m.type == RtmpType::SetChunkSize) m_reader.SetChunkSize(4096);
                                  return true;
                              }};
};

}  // namespace AVE
