/*
 * Decodes a chunked body with a small state machine: a size line, the data, the line break behind
 * it and, after a size of 0, trailer lines up to an empty one. Feed moves through the input,
 * ParseLine and ParseSize choose the next state, and Consume collects data across chunk borders,
 * so that a record cut by a border still reaches the consumer in one piece. State, remaining count
 * and leftover bytes live on between calls, so Init has to run before another body.
 */
#include "engine/modules/net-src/rtmp-src/chunked_decoder.h"

#include <algorithm>
#include <charconv>
#include <cstring>

#include "engine/framework/log.h"
#include "engine/modules/net-src/rtmp-src/payload_storage.h"

namespace AVE {

void CChunkedDecoder::Init() {
    m_expect = Expect::Size;
    m_chunkLeft = 0;
    m_refused = false;
    FreePayload(m_buffer);
}

int CChunkedDecoder::Feed(const uint8_t* data, int count) {
    int used = 0;
    while (used < count && m_expect != Expect::Nothing) {
        if (m_expect == Expect::Data) {
            // Compared in 64 bits, as a chunk may be larger than an int can hold. With 10 bytes
            // left and 4 at hand, 4 are passed on and 6 stay in m_chunkLeft.
            const auto part = static_cast<int>(std::min<int64_t>(m_chunkLeft, count - used));
            Consume(data + used, part);
            used += part;
            m_chunkLeft -= part;
            if (m_chunkLeft == 0) m_expect = Expect::DataEnd;
            continue;
        }
        const int line = ParseLine(data + used, count - used);
        if (line < 0) return -1;
        if (line == 0) break;
        used += line;
    }
    return used;
}

int CChunkedDecoder::ParseLine(const uint8_t* data, int count) {
    const auto* end = static_cast<const uint8_t*>(memchr(data, '\n', std::min(count, kMaxLine)));
    if (!end) {
        // The line may still be completed, so 0 makes the caller bring the same bytes again. From
        // 4096 bytes on it is an error, which bounds what the caller has to hold.
        if (count < kMaxLine) return 0;
        LogError("http_flv: line in chunked data too long");
        return -1;
    }
    const auto used = static_cast<int>(end - data) + 1;
    std::string_view line(reinterpret_cast<const char*>(data), used - 1);
    if (line.ends_with('\r')) line.remove_suffix(1);

    if (m_expect == Expect::Size) return ParseSize(line) ? used : -1;
    if (m_expect == Expect::Trailer) {
        if (line.empty())
            m_expect = Expect::Nothing;
        else
            LogWithLevel(3, "ignoring http trailer");
        return used;
    }
    if (!line.empty()) {
        LogError("chunk data not terminated properly");
        return -1;
    }
    m_expect = Expect::Size;
    return used;
}

bool CChunkedDecoder::ParseSize(std::string_view line) {
    if (line.empty()) {
        LogError("missing chunk-size");
        return false;
    }
    std::string_view text = line.substr(0, line.find(';'));  // extensions follow
    // For blank text npos + 1 wraps to 0 and leaves it empty, which from_chars then rejects. "1a
    // ;x=1" becomes "1a", a chunk of 26 bytes.
    text = text.substr(0, text.find_last_not_of(" \t") + 1);
    int64_t size = -1;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), size, 16);
    // The end test refuses "1G", and the sign test refuses "-0", which would pass as 0. The error
    // test comes first, so text[0] is not read when the text is empty.
    if (error != std::errc() || end != text.data() + text.size() || size < 0 || text[0] == '-') {
        LogError("Failed parsing HEX from: %.*s", static_cast<int>(text.size()), text.data());
        return false;
    }
    m_chunkLeft = size;
    m_expect = size == 0 ? Expect::Trailer : Expect::Data;
    return true;
}

void CChunkedDecoder::Consume(const uint8_t* data, int count) {
    // Once the consumer has refused, data is dropped but still counted by Feed, so the chunk
    // framing can be followed to its end.
    if (m_refused) return;
    m_buffer.insert(m_buffer.end(), data, data + count);
    const int used = m_consumer(m_buffer.data(), static_cast<int>(m_buffer.size()));
    m_refused = used < 0;
    if (used > 0) m_buffer.erase(m_buffer.begin(), m_buffer.begin() + used);
}

}  // namespace AVE
