/*
 * Stands between the bytes of an RTMP connection and the events of its owner. OnData feeds the
 * chunk reader, which hands each finished message to OnMessage: media goes to the events, protocol
 * control changes the channel's own state, and commands are decoded into results and status. In
 * the other direction, messages pass through SendMessage, which encodes and outputs them under one
 * lock. Handlers on the receiving side may send answers themselves, so they must not hold that
 * lock when they do.
 */
#include "engine/modules/net-src/rtmp-src/rtmp_channel.h"

#include "engine/framework/log.h"
#include "engine/net/byte_order.h"

namespace AVE {
namespace {

// Holds for both windows until the server names others.
constexpr uint32_t kDefaultWindow = 2500000;
// Both sides count the handshake: 1 + 1536 + 1536 bytes.
constexpr uint32_t kHandshakeBytes = 3073;

enum UserControl {
    kStreamBegin = 0,
    kStreamEof = 1,
    kStreamDry = 2,
    kSetBufferLength = 3,
    kStreamIsRecorded = 4,
    kPingRequest = 6,
    kPingResponse = 7,
    kBufferEmpty = 31,
    kBufferReady = 32,
};

std::vector<uint8_t> Bytes32(uint32_t v) {
    std::vector<uint8_t> out(4);
    WriteU32(out.data(), v);
    return out;
}

}  // namespace

// The counters have no initial values in the class; Reset gives them their first ones. The
// reader's callback keeps `this`, so the channel must stay where it was built.
CRtmpChannel::CRtmpChannel(std::string name, IRtmpChannelEvents& events, Output output)
    : m_name(std::move(name)),
      m_events(events),
      m_output(std::move(output)),
      m_reader(m_name, [this](CRtmpMessage& m) { return OnMessage(m); }) {
    Reset();
}

void CRtmpChannel::Reset() {
    // Keeps senders out while the writer is replaced. OnData takes no lock for the reader and the
    // receive counters, so Reset must not run beside it.
    std::lock_guard lock(m_sendLock);
    m_writer = {};
    m_sentBytes = kHandshakeBytes;
    m_unacknowledgedBytes = 0;
    m_reader.Reset();
    // 1 is left to the connect command: OnResult takes an answer with that number for the connect
    // result.
    m_nextTransactionId = 2;
    m_peerBandwidth = m_ackWindow = kDefaultWindow;
    m_receivedBytes = kHandshakeBytes;
    m_acknowledgedBytes = 0;
    m_messages = 0;
}

int CRtmpChannel::SendMessage(const CRtmpMessage& message) {
    // Held during the output as well, so that bytes leave in the order in which the writer made
    // them. The mutex is not recursive: an output that sends a message itself would block forever.
    std::lock_guard lock(m_sendLock);
    m_sendBuffer.clear();
    m_writer.Write(message, m_sendBuffer);
    const auto size = static_cast<int>(m_sendBuffer.size());
    // Counted before the output is tried, so refused bytes are included.
    m_sentBytes += size;
    m_unacknowledgedBytes += size;
    return m_output(m_sendBuffer.data(), size);
}

void CRtmpChannel::SendControl(RtmpType type, RtmpHeaderPolicy policy,
                               std::vector<uint8_t> payload) {
    // Control messages share chunk stream 2. The result of SendMessage is dropped, so these
    // senders can't report a refusal to their caller.
    SendMessage({.type = type, .chunkStream = 2, .policy = policy, .payload = std::move(payload)});
}

void CRtmpChannel::SendSetChunkSize(uint32_t size) {
    SendControl(RtmpType::SetChunkSize, RtmpHeaderPolicy::Full, Bytes32(size));
    std::lock_guard lock(m_sendLock);
    // The announcement itself must still go out in chunks of the old size, so the writer changes
    // after it. The lock comes only now because SendControl takes the same one.
    m_writer.SetChunkSize(size);
}

void CRtmpChannel::SendWindowAckSize() {
    SendControl(RtmpType::WindowAckSize, RtmpHeaderPolicy::Full, Bytes32(m_peerBandwidth));
}

void CRtmpChannel::SendAcknowledgement() {
    // Reports the total since the connection began, handshake included, not the bytes since the
    // last report.
    SendControl(RtmpType::Acknowledgement, RtmpHeaderPolicy::SameStream, Bytes32(m_receivedBytes));
}

void CRtmpChannel::SendSetBufferLength(uint32_t streamId, uint32_t ms) {
    // Two bytes of event, four of stream id, four of time. payload[0] is the event's upper byte
    // and stays 0.
    std::vector<uint8_t> payload(10);
    payload[1] = kSetBufferLength;
    WriteU32(&payload[2], streamId);
    WriteU32(&payload[6], ms);
    SendControl(RtmpType::UserControl, RtmpHeaderPolicy::SameStream, std::move(payload));
}

void CRtmpChannel::SendPingResponse(uint32_t value) {
    std::vector<uint8_t> payload(6);
    payload[1] = kPingResponse;
    // The answer carries the value of the ping unchanged.
    WriteU32(&payload[2], value);
    SendControl(RtmpType::UserControl, RtmpHeaderPolicy::SameStream, std::move(payload));
}

int CRtmpChannel::OnData(const uint8_t* data, int count) {
    const int used = m_reader.Read(data, count);
    if (used < 0) return -1;
    m_receivedBytes += used;
    // Half a window is enough to report, so the server hears of it before the window is full: with
    // the default, after 1250000 bytes. The unsigned difference survives the wrap at 4 GB: 100 -
    // 4294967000 gives 396.
    if (m_receivedBytes - m_acknowledgedBytes >= m_ackWindow / 2) {
        SendAcknowledgement();
        m_acknowledgedBytes = m_receivedBytes;
    }
    return used;
}

bool CRtmpChannel::OnMessage(CRtmpMessage& m) {
    if (!m_events.WantsMessage()) return false;
    ++m_messages;
    const auto length = static_cast<int>(m.payload.size());
    switch (m.type) {
        case RtmpType::Audio:
            m_events.OnAudioMessage(m.payload.data(), length, m.timeMs);
            return true;
        case RtmpType::Video:
            m_events.OnVideoMessage(m.payload.data(), length, m.timeMs);
            return true;
        case RtmpType::Data:
            // The metadata reaches no event; only the log tells of it.
            Amf0SkipAll(m.payload);
            Log("[INFO] rtmp[%s]: channel -- onMetaData\n", m_name.c_str());
            return true;
        case RtmpType::Command:
            OnCommand(m.payload);
            return true;
        case RtmpType::SetChunkSize:
        case RtmpType::Acknowledgement:
        case RtmpType::UserControl:
        case RtmpType::WindowAckSize:
        case RtmpType::SetPeerBandwidth:
            return OnControl(m);
    }
    // The type is a byte from the wire that the reader casts unchecked, so it may be none of the
    // named values. Such a message ends the connection.
    Log("[ERROR] rtmp[%s]: channel -- Received bad Packet [mt=%d, ch=%d, ts=%d, msid=%d, sz=%d] "
        "%u\n",
        m_name.c_str(), static_cast<int>(m.type), static_cast<int>(m.chunkStream),
        static_cast<int>(m.timeMs), static_cast<int>(m.streamId), length, m_messages);
    return false;
}

bool CRtmpChannel::OnControl(const CRtmpMessage& m) {
    const ByteSpan in(m.payload);
    const char* name = m_name.c_str();
    // User control needs its event and one value, 2 + 4 bytes, the others one value of 4. A
    // shorter message is skipped and the connection goes on.
    if (in.size() < (m.type == RtmpType::UserControl ? 6 : 4)) {
        Log("[WARNING] rtmp[%s]: channel -- control message [%d] too short\n", name,
            static_cast<int>(m.type));
        return true;
    }
    if (m.type == RtmpType::UserControl) {
        OnUserControl(in);
        return true;
    }

    const uint32_t value = ReadU32(in.data());
    if (m.type == RtmpType::SetChunkSize) {
        Log("[INFO] rtmp[%s]: channel -- Set ChunkSize=%d\n", name, static_cast<int>(value));
        // Applies from the next chunk header on. A refused size ends the connection, since the two
        // sides would no longer agree on where chunks end.
        if (m_reader.SetChunkSize(value)) return true;
        Log("[ERROR] rtmp[%s]: channel -- chunk size out of range\n", name);
        return false;
    }
    if (m.type == RtmpType::Acknowledgement) {
        // The counters are shared with SendMessage, which may run on another thread.
        std::lock_guard lock(m_sendLock);
        Log("[INFO] rtmp[%s]: channel -- Ack [%d] [%d] [%d]\n", name, static_cast<int>(value),
            static_cast<int>(m_sentBytes), static_cast<int>(m_unacknowledgedBytes));
        // Starts again from 0 whatever total the server reports; that value is only logged.
        m_unacknowledgedBytes = 0;
    } else if (m.type == RtmpType::WindowAckSize) {
        Log("[INFO] rtmp[%s]: channel -- Update Recv Window Size to [%d]\n", name,
            static_cast<int>(value));
        // Moves the point at which OnData acknowledges: a window of 1000000 means a report after
        // each 500000 bytes.
        m_ackWindow = value;
    } else {
        Log("[INFO] rtmp[%s]: channel -- Received SetBandWidth=%d,%d\n", name,
            static_cast<int>(value), in.size() > 4 ? in[4] : 0);
        // Only SetPeerBandwidth is left here. The value is kept for SendWindowAckSize, and nothing
        // is sent now. The limit type in the fifth byte is only logged.
        m_peerBandwidth = value;
    }
    return true;
}

void CRtmpChannel::OnUserControl(ByteSpan in) {
    const char* name = m_name.c_str();
    const auto event = static_cast<int>(ReadU16(in.data()));
    const uint32_t value = ReadU32(&in[2]);
    const auto shown = static_cast<int>(value);
    switch (event) {
        case kStreamBegin:
            Log("[INFO] rtmp[%s]: channel -- stream begin [%d]\n", name, shown);
            return m_events.OnStreamBegin(value);
        case kStreamEof:
            Log("[INFO] rtmp[%s]: channel -- stream EOF [%d]\n", name, shown);
            return m_events.OnStreamEnd(value);
        case kStreamDry:
            Log("[INFO] rtmp[%s]: channel -- stream dry [%d]\n", name, shown);
            return;
        case kSetBufferLength:
            // OnControl has checked just six bytes, and the time stands behind them.
            if (in.size() >= 10)
                Log("[INFO] rtmp[%s]: channel -- Set Buffer Length [%d] [%d]\n", name, shown,
                    static_cast<int>(ReadU32(&in[6])));
            return;
        case kStreamIsRecorded:
            Log("[INFO] rtmp[%s]: channel -- stream is recorded [%d]\n", name, shown);
            return;
        case kPingRequest:
            Log("[INFO] rtmp[%s]: channel -- ping [%d]\n", name, shown);
            return SendPingResponse(value);
        case kPingResponse:
            Log("[INFO] rtmp[%s]: channel -- pong\n", name);
            return;
        case kBufferEmpty:
        case kBufferReady:
            return;
    }
    Log("[INFO] rtmp[%s]: channel -- unknown event type [%d]\n", name, event);
}

void CRtmpChannel::OnCommand(ByteSpan in) {
    // Moves `in` past the name, so the handlers below begin at the transaction id. A command that
    // is broken or unknown is logged and does not end the connection.
    const auto method = Amf0ReadString(in);
    if (!method) {
        Log("[ERROR] rtmp[%s]: channel -- error decode msg method name\n", m_name.c_str());
        return;
    }
    if (*method == "_result") return OnResult(in, true);
    if (*method == "_error") return OnResult(in, false);
    if (*method == "onStatus") return OnStatusMessage(in);
    if (*method == "onBWDone") return;
    // The name comes from the server and need not end with a zero, hence the explicit length, at
    // most 256.
    Log("[WARNING] rtmp[%s]: channel -- msg method handler not found [%.*s]\n", m_name.c_str(),
        static_cast<int>(std::min<size_t>(method->size(), 256)), method->data());
}

bool CRtmpChannel::ReadTransactionId(ByteSpan& in, int& id) {
    const auto number = Amf0ReadNumber(in);
    // Written so that "not a number" fails as well.
    if (!number || !(*number >= 0 && *number <= INT32_MAX)) {
        Log("[ERROR] rtmp[%s]: channel -- error decode transaction id\n", m_name.c_str());
        return false;
    }
    // The range check above keeps this cast defined. A fraction is cut off: 2.7 becomes 2.
    id = static_cast<int>(*number);
    return true;
}

void CRtmpChannel::OnResult(ByteSpan in, bool ok) {
    int id = 0;
    if (!ReadTransactionId(in, id)) return;
    if (id == 0) {
        Log("[WARNING] rtmp[%s]: channel -- _onResult with tid 0 !!!\n", m_name.c_str());
        return;
    }
    // Each number above 1 counts as the answer to a createStream, without a comparison with the
    // number that was sent.
    if (id == 1) return m_events.OnConnectResult(ok);

    // Stays 0 when the id is missing or out of range. The event is raised all the same, so the
    // owner must expect `ok` together with 0.
    int streamId = 0;
    if (Amf0SkipValue(in)) {  // the command object
        const double number = Amf0ReadNumber(in).value_or(0);
        if (number >= 0 && number <= INT32_MAX) streamId = static_cast<int>(number);
    }
    m_events.OnCreateStreamResult(ok, streamId);
}

void CRtmpChannel::OnStatusMessage(ByteSpan in) {
    int id = 0;
    // The number is read to get past it and is not used further.
    if (!ReadTransactionId(in, id)) return;

    std::string_view level, code, name;
    bool ok = Amf0SkipValue(in);  // the command object
    if (ok && Amf0EnterObject(in)) {
        while (ok && Amf0NextProperty(in, name, ok)) {
            // A level or code that is not a string is skipped like the other properties, which
            // relies on a failed read leaving `in` at the value.
            const auto text = name == "level" || name == "code" ? Amf0ReadString(in) : std::nullopt;
            if (!text)
                ok = Amf0SkipValue(in);
            else
                (name == "level" ? level : code) = *text;
        }
    }
    if (!ok) {
        Log("[ERROR] rtmp[%s]: channel -- error decode command object\n", m_name.c_str());
        return;
    }
    // A longer level is dropped whole, since a cut one could pass for another word; "warning" with
    // its 7 letters fits. The code is only shortened.
    if (level.size() > 9) level = {};
    m_events.OnStatus(level, code.substr(0, 1023));
}

}  // namespace AVE
