#include "engine/modules/net-src/rtmp-src/rtmp_chunk_reader.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "engine/framework/frame_limit.h"
#include "engine/framework/log.h"
#include "engine/modules/net-src/rtmp-src/payload_storage.h"
#include "engine/net/byte_order.h"

namespace AVE {
namespace {

constexpr uint32_t kExtendedTime = 0xFFFFFF;
constexpr size_t kHeaderSizes[] = {11, 7, 3, 0};

// An extended time has 31 useful bits. In a short header some servers mean the time itself, others
// the step from the last message, which is how a small step back looks. What lands closer to the
// last message is meant.
uint32_t ExtendedTime(int format, uint32_t value, uint32_t lastMs) {
    const auto distance = [](uint32_t ms) { return std::abs(static_cast<int32_t>(ms << 1) / 2); };
    if (format != 0 && distance(value) < distance(value - lastMs)) return lastMs + value;
    return value & 0x7FFFFFFF;
}

}  // namespace

int CRtmpChunkReader::Read(const uint8_t* data, int count) {
    const auto size = static_cast<size_t>(count);
    size_t used = 0;
    while (used < size) {
        if (!m_current) {
            const int header = ReadHeader(data + used, size - used);
            if (header < 0) return -1;
            if (header == 0) break;
            used += header;
        }
        used += ReadPayload(data + used, size - used);
        if (m_chunkLeft > 0) break;
        if (m_current->received == m_current->length && !Finish()) return -1;
        m_current = nullptr;
    }
    return static_cast<int>(used);
}

bool CRtmpChunkReader::SetChunkSize(uint32_t size) {
    if (size < 1 || size > kMaxChunkSize) return false;
    m_chunkSize = size;
    return true;
}

void CRtmpChunkReader::Reset() {
    m_chunkSize = 128;
    m_current = nullptr;
    m_streams.clear();
    m_unfinishedBytes = 0;
    m_anyFinished = false;
}

bool CRtmpChunkReader::AcceptsFirst(const Header& h) const {
    if (m_anyFinished || h.format == 0) return true;
    if (h.format == 3) {
        // The rest of a first message that is longer than a chunk.
        const auto it = m_streams.find(h.chunkStream);
        if (it != m_streams.end() && it->second.unfinished) return true;
    }
    if (h.chunkStream == 2 && h.format == 1) {
        Log("[WARNING] rtmp[%s]: channel -- DecodeChunkHeader accept cid=2, fmt=1 to make librtmp "
            "happy.",
            m_name.c_str());
        return true;
    }
    Log("[ERROR] rtmp[%s]: channel -- DecodeChunkHeader new stream fmt must be 0, actual is %d. "
        "cid=%d",
        m_name.c_str(), h.format, static_cast<int>(h.chunkStream));
    return false;
}

// Makes the chunk's stream current. The header's bytes, 0 when more must come, -1 to end the
// connection.
int CRtmpChunkReader::ReadHeader(const uint8_t* data, size_t count) {
    Header h{.format = data[0] >> 6, .chunkStream = data[0] & 0x3Fu, .basicSize = 1};
    if (h.chunkStream < 2) {
        h.basicSize = 2 + h.chunkStream;
        if (count < h.basicSize) return 0;
        h.chunkStream = 64 + data[1] + (h.basicSize == 3 ? data[2] * 256u : 0u);
    }
    if (!AcceptsFirst(h)) return -1;
    size_t at = h.basicSize + kHeaderSizes[h.format];
    if (count < at) return 0;

    ChunkStream& s = m_streams[h.chunkStream];
    const uint8_t* p = data + h.basicSize;
    const uint32_t timeField = h.format < 3 ? ReadU24(p) : s.timeField;
    const uint32_t length = h.format < 2 ? ReadU24(p + 3) : s.length;
    bool extended = timeField == kExtendedTime;
    if (extended && count < at + 4) return 0;
    const uint32_t extendedTime = extended ? ReadU32(data + at) : 0;
    // Inside a message the time is repeated, but some servers leave it out: what stands here then
    // is payload.
    if (h.format == 3 && s.unfinished && extendedTime != s.extendedTime) extended = false;

    // A message whose length changes half-way is another message. Keeping the beginning would
    // mix the two.
    const bool fresh = !s.unfinished || length != s.length;
    if (s.unfinished && fresh) {
        if (length < s.received)
            Log("[ERROR] rtmp[%s]: channel -- DecodeOneChunk ERROR [nChunkSize < 0]\n",
                m_name.c_str());
        else
            Log("[ERROR] rtmp[%s]: channel -- message length changed [%u -> %u]\n", m_name.c_str(),
                s.length, length);
        Discard(s);
    }
    // The shortest header inside a message only repeats the time.
    if (h.format < 3 || fresh)
        s.timeMs = extended ? ExtendedTime(h.format, extendedTime, s.lastTimeMs)
                            : timeField + (h.format == 0 ? 0 : s.lastTimeMs);
    if (h.format == 3 && fresh)
        Log("[WARNING] rtmp[%s]: channel -- first chunk fmt is 3, %d %d \n", m_name.c_str(),
            static_cast<int>(s.lastTimeMs), static_cast<int>(timeField));
    s.timeField = timeField;
    if (extended) s.extendedTime = extendedTime;
    s.length = length;
    if (h.format < 2) s.type = static_cast<RtmpType>(p[6]);
    if (h.format == 0) s.streamId = p[7] | p[8] << 8 | p[9] << 16 | uint32_t{p[10]} << 24;

    if (fresh && !Begin(s)) return -1;
    m_current = &s;
    m_currentId = h.chunkStream;
    m_chunkLeft = std::min(m_chunkSize, length - s.received);
    return static_cast<int>(at + (extended ? 4 : 0));
}

size_t CRtmpChunkReader::ReadPayload(const uint8_t* data, size_t count) {
    ChunkStream& s = *m_current;
    const size_t part = std::min(m_chunkLeft, count);
    if (s.length <= kMaxRecordedFrame) s.payload.insert(s.payload.end(), data, data + part);
    s.received += part;
    m_chunkLeft -= part;
    return part;
}

// False: the messages that have begun need too much memory.
bool CRtmpChunkReader::Begin(ChunkStream& s) {
    s.unfinished = true;
    s.received = 0;
    if (s.length > kMaxRecordedFrame) {
        Log("[WARNING] rtmp[%s]: channel -- chunck body size larger %d\n", m_name.c_str(),
            static_cast<int>(s.length));
        return true;
    }
    s.payload.swap(m_message.payload);
    s.payload.clear();
    s.payload.reserve(s.length);
    m_unfinishedBytes += s.payload.capacity();
    if (m_unfinishedBytes <= kMaxUnfinishedBytes) return true;
    Log("[ERROR] rtmp[%s]: channel -- too many unfinished messages\n", m_name.c_str());
    return false;
}

void CRtmpChunkReader::Discard(ChunkStream& s) {
    m_unfinishedBytes -= s.payload.capacity();
    FreePayload(s.payload);
    s.unfinished = false;
}

bool CRtmpChunkReader::Finish() {
    ChunkStream& s = *m_current;
    s.unfinished = false;
    s.lastTimeMs = s.timeMs;
    m_anyFinished = true;
    if (s.length > kMaxRecordedFrame) return true;
    m_message.type = s.type;
    m_message.chunkStream = m_currentId;
    m_message.timeMs = s.timeMs;
    m_message.streamId = s.streamId;
    m_unfinishedBytes -= s.payload.capacity();
    m_message.payload = std::exchange(s.payload, {});
    const bool ok = m_handler(m_message);
    ClearForNextPayload(m_message.payload);
    return ok;
}

}  // namespace AVE
