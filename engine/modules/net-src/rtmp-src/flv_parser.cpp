/*
 * Splits an FLV stream into tags and hands audio and video payloads to their handlers. A payload
 * that is there in full is delivered straight from the caller's buffer; one that is cut off is
 * gathered in m_payload over several calls, with m_missing counting what is still to come.
 * Incomplete headers are left unused, so the caller has to bring those bytes again with more
 * behind them.
 */
#include "engine/modules/net-src/rtmp-src/flv_parser.h"

#include <algorithm>
#include <cstring>

#include "engine/framework/frame_limit.h"
#include "engine/framework/log.h"
#include "engine/modules/net-src/rtmp-src/payload_storage.h"
#include "engine/net/byte_order.h"

namespace AVE {
namespace {

constexpr int kFileHeader = 9;
constexpr int kTagHeader = 15;  // the previous tag's size (4) and the tag's own header (11)
constexpr uint8_t kAudioTag = 8;
constexpr uint8_t kVideoTag = 9;

}  // namespace

void CFlvParser::Reset() {
    m_headerRead = false;
    m_missing = 0;
    FreePayload(m_payload);
}

int CFlvParser::Parse(uint8_t* data, int count) {
    int used = 0;
    if (!m_headerRead) {
        used = ParseHeader(data, count);
        if (used <= 0) return used;
    }
    for (;;) {
        // The open tag owns the first bytes, so it comes before any new header. If it is still
        // incomplete afterwards, nothing is left and the next line returns.
        if (m_missing > 0) used += Gather(data + used, count - used);
        if (count - used < kTagHeader) return used;
        const uint8_t* tag = data + used;
        // The time's top byte stands behind its lower three: 00 00 10 01 gives 0x01000010.
        m_tag = {.type = tag[4],
                 .length = static_cast<int>(ReadU24(tag + 5)),
                 .timeMs = uint32_t{tag[11]} << 24 | ReadU24(tag + 8)};
        used += kTagHeader;
        if (m_tag.length > kMaxRecordedFrame)
            Log("[WARNING] http_flv: tag too long, left out [%d]\n", m_tag.length);
        if (m_tag.length > count - used) {
            m_missing = m_tag.length;
        } else {
            Deliver(data + used);
            used += m_tag.length;
        }
    }
}

void CFlvParser::Deliver(uint8_t* data) {
    if (m_tag.length > kMaxRecordedFrame) return;
    if (m_tag.type == kAudioTag) m_audio(data, m_tag.length, m_tag.timeMs);
    if (m_tag.type == kVideoTag) m_video(data, m_tag.length, m_tag.timeMs);
}

int CFlvParser::Gather(const uint8_t* data, int count) {
    const int part = std::min(m_missing, count);
    m_missing -= part;
    // Too long a tag is counted off without being stored, which keeps the parser in step with the
    // next header.
    if (m_tag.length > kMaxRecordedFrame) return part;
    m_payload.reserve(m_tag.length);
    m_payload.insert(m_payload.end(), data, data + part);
    if (m_missing > 0) return part;
    Deliver(m_payload.data());
    ClearForNextPayload(m_payload);
    return part;
}

int CFlvParser::ParseHeader(const uint8_t* data, int count) {
    if (count < kFileHeader) return 0;
    uint32_t size = ReadU32(data + 5);
    const bool isFlv = memcmp(data, "FLV", 3) == 0;
    if (!isFlv || size > kMaxHeaderSize) {
        Log(isFlv ? "[ERROR] http_flv: header size error\n"
                  : "[ERROR] http_flv: signature error\n");
        m_event(Event::BadSignature);
        return -1;
    }
    // Waits for the header in full, extra bytes included. The size limit above bounds how much the
    // caller must collect for this.
    if (size > static_cast<uint32_t>(count)) return 0;

    Log("[INFO] http_flv: [s=%.3s, v=%d, f=%d, o=%d]\n", reinterpret_cast<const char*>(data),
        data[3], data[4], static_cast<int>(size));
    // The fixed part has already been seen, so a stated size of 0, for example, still skips 9
    // bytes.
    if (size < kFileHeader) {
        Log("[WARNING] http_flv: header size error, use default header size\n");
        size = kFileHeader;
    }
    m_headerRead = true;
    m_event(Event::HeaderRead);
    return static_cast<int>(size);
}

}  // namespace AVE
