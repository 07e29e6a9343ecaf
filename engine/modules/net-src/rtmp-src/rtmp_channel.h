// The RTMP chunk stream of one connection: messages out, messages in, protocol control.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "engine/modules/net-src/rtmp-src/amf0.h"
#include "engine/modules/net-src/rtmp-src/rtmp_chunk_reader.h"
#include "engine/modules/net-src/rtmp-src/rtmp_chunk_writer.h"

namespace AVE {

// What arrives on a channel. Called on the thread that calls CRtmpChannel::OnData.
class IRtmpChannelEvents {
public:
    // Asked ahead of each message; false ends the connection.
    virtual bool WantsMessage() = 0;
    // The payload may be changed during the call and is gone after it.
    virtual void OnAudioMessage(uint8_t* data, int length, uint32_t timeMs) = 0;
    virtual void OnVideoMessage(uint8_t* data, int length, uint32_t timeMs) = 0;
    virtual void OnStreamBegin(uint32_t streamId) = 0;
    virtual void OnStreamEnd(uint32_t streamId) = 0;
    virtual void OnConnectResult(bool ok) = 0;
    virtual void OnCreateStreamResult(bool ok, int streamId) = 0;
    virtual void OnStatus(std::string_view level, std::string_view code) = 0;

protected:
    ~IRtmpChannelEvents() = default;
};

// OnData runs on the connection's thread, the Send functions on any.
class CRtmpChannel {
public:
    // Takes the bytes for the server; 0, or -1 when they can't be sent.
    using Output = std::function<int(const uint8_t*, int)>;

    CRtmpChannel(std::string name, IRtmpChannelEvents& events, Output output);

    // For a new connection.
    void Reset();

    // Returns the bytes used, or -1 to end the connection. What is left over must come again, with
    // more behind it.
    int OnData(const uint8_t* data, int count);

    // -1 when the connection refused the bytes.
    int SendMessage(const CRtmpMessage& message);
    // The same number returns with the answer.
    int NextTransactionId() { return m_nextTransactionId++; }

    void SendSetChunkSize(uint32_t size);
    // Announces the window that the server asked for, or the default.
    void SendWindowAckSize();
    void SendAcknowledgement();
    void SendSetBufferLength(uint32_t streamId, uint32_t ms);
    void SendPingResponse(uint32_t value);

private:
    bool OnMessage(CRtmpMessage& message);
    bool OnControl(const CRtmpMessage& message);
    void OnUserControl(ByteSpan in);
    void OnCommand(ByteSpan in);
    void OnResult(ByteSpan in, bool ok);
    void OnStatusMessage(ByteSpan in);
    bool ReadTransactionId(ByteSpan& in, int& id);
    void SendControl(RtmpType type, RtmpHeaderPolicy policy, std::vector<uint8_t> payload);

    const std::string m_name;
    IRtmpChannelEvents& m_events;
    const Output m_output;

    std::mutex m_sendLock;  // keeps the chunks of two messages apart
    CRtmpChunkWriter m_writer;
    std::vector<uint8_t> m_sendBuffer;
    uint32_t m_sentBytes;
    uint32_t m_unacknowledgedBytes;

    CRtmpChunkReader m_reader;
    int m_nextTransactionId;
    uint32_t m_peerBandwidth;
    uint32_t m_ackWindow;
    uint32_t m_receivedBytes;
    uint32_t m_acknowledgedBytes;
    uint32_t m_messages;
};

}  // namespace AVE
