#include "engine/modules/net-src/rtmp-src/flv_parser.h"

#include <cstring>

#include "engine/framework/log.h"
#include "engine/net/byte_order.h"

namespace AVE {
namespace {

constexpr int kFileHeader = 9;
constexpr int kTagHeader = 15;  // the previous tag's size (4) and the tag's own header (11)
constexpr uint8_t kAudioTag = 8;
constexpr uint8_t kVideoTag = 9;

}  // namespace

int CFlvParser::Parse(uint8_t* data, int count) {
    int used = 0;
    if (!m_headerRead) {
        used = ParseHeader(data, count);
        if (used <= 0) return used;
    }
    while (count - used >= kTagHeader) {
        uint8_t* tag = data + used;
        const auto size = static_cast<int>(ReadU24(tag + 5));
        if (size > count - used - kTagHeader) break;
        const uint32_t timeMs = uint32_t{tag[11]} << 24 | ReadU24(tag + 8);
        if (tag[4] == kAudioTag) m_audio(tag + kTagHeader, size, timeMs);
        if (tag[4] == kVideoTag) m_video(tag + kTagHeader, size, timeMs);
        used += kTagHeader + size;
    }
    return used;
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
    if (size > static_cast<uint32_t>(count)) return 0;

    Log("[INFO] http_flv: [s=%.3s, v=%d, f=%d, o=%d]\n", reinterpret_cast<const char*>(data),
        data[3], data[4], static_cast<int>(size));
    if (size < kFileHeader) {
        Log("[WARNING] http_flv: header size error, use default header size\n");
        size = kFileHeader;
    }
    m_headerRead = true;
    m_event(Event::HeaderRead);
    return static_cast<int>(size);
}

}  // namespace AVE
