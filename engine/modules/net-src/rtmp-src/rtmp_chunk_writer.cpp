/*
 * Appends each message as one chunk with a header as short as the policy and the chunk stream's
 * last message allow, then further chunks for the rest of the payload. Write remembers per chunk
 * stream what it sent last, and the next header builds on that. The output must therefore reach
 * the peer complete and in the order of the calls.
 */
#include "engine/modules/net-src/rtmp-src/rtmp_chunk_writer.h"

#include <algorithm>

#include "engine/framework/log.h"

namespace AVE {
namespace {

// The largest value of the 3-byte time field; it says that the full time follows in four bytes.
constexpr uint32_t kExtendedTime = 0xFFFFFF;

void Put(std::vector<uint8_t>& out, uint32_t value, int bytes) {
    while (bytes-- > 0) out.push_back(static_cast<uint8_t>(value >> (8 * bytes)));
}

// Ids below 64 fit in the first byte; larger ones follow it less 64, low byte first. Id 400 leaves
// 336, or 0x150, and is written as 0x50, 0x01.
void PutBasicHeader(std::vector<uint8_t>& out, int format, uint32_t chunkStream) {
    const int top = format << 6;
    if (chunkStream < 64) {
        Put(out, top | chunkStream, 1);
        return;
    }
    const uint32_t rest = chunkStream - 64;
    Put(out, top | (rest > 0xFF ? 1 : 0), 1);
    Put(out, rest & 0xFF, 1);
    if (rest > 0xFF) Put(out, rest >> 8, 1);
}

}  // namespace

void CRtmpChunkWriter::Write(const CRtmpMessage& m, std::vector<uint8_t>& out) {
    Sent& last = m_sent[m.chunkStream];
    const auto length = static_cast<uint32_t>(m.payload.size());
    // Unsigned: a time that goes back by 10 ms gives 0xFFFFFFF6, which is sent as an extended
    // time.
    const uint32_t step = m.timeMs - last.timeMs;

    int format = static_cast<int>(m.policy);
    if (m.policy == RtmpHeaderPolicy::SameStream && last.length == length && last.type == m.type)
        format = 2;
    // After a full header timeField holds the absolute time, so a message at 40 followed by one at
    // 80 also counts as a repeated step.
    if (format == 2 && last.timeField == step) format = 3;

    const uint32_t time = format == 0 ? m.timeMs : step;
    const bool extended = time >= kExtendedTime;
    if (format != 0 && time > 500)
        Log(extended ? "[DEBUG] rtmp-channel: ext TS JUMP [%d]\n"
                     : "[DEBUG] rtmp-channel: TS JUMP [%d]\n",
            static_cast<int>(time));

    PutBasicHeader(out, format, m.chunkStream);
    if (format < 3) Put(out, std::min(time, kExtendedTime), 3);
    if (format < 2) {
        Put(out, length, 3);
        Put(out, static_cast<uint8_t>(m.type), 1);
    }
    if (format == 0)  // the format's one little-endian field
        for (int shift = 0; shift < 32; shift += 8) Put(out, m.streamId >> shift & 0xFF, 1);
    if (extended) Put(out, time, 4);

    // The test comes after the copy, so an empty payload still leaves with its header. With a
    // chunk size of 128, 300 bytes go out as 128, 128 and 44.
    for (size_t at = 0;;) {
        const size_t part = std::min<size_t>(m_chunkSize, length - at);
        out.insert(out.end(), m.payload.begin() + at, m.payload.begin() + at + part);
        at += part;
        if (at == length) break;
        PutBasicHeader(out, 3, m.chunkStream);
        // Repeated in each continuation chunk.
        if (extended) Put(out, time, 4);
    }
    last = {m.type, length, m.timeMs, time};
}

}  // namespace AVE
