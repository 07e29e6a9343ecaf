// What a media server sends behind the handshake.
#include <algorithm>
#include <cstddef>
#include <cstdint>

#include "engine/framework/log.h"
#include "engine/modules/net-src/rtmp-src/rtmp_chunk_reader.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    AVE::SetLogCallback([](int, const char*) {});
    AVE::CRtmpChunkReader* self = nullptr;
    AVE::CRtmpChunkReader reader("fuzz", [&](AVE::CRtmpMessage& m) {
        if (m.type == AVE::RtmpType::SetChunkSize && !m.payload.empty())
            self->SetChunkSize(m.payload[0]);
        std::ranges::fill(m.payload, 0);
        return m.payload.size() != 13;
    });
    self = &reader;

    // The first byte tells how many bytes arrive at a time; what is not used comes again.
    if (size == 0) return 0;
    const size_t step = size_t{data[0]} + 1;
    const uint8_t* begin = data + 1;
    for (const uint8_t* end = begin; end != data + size;) {
        end += std::min<size_t>(step, size_t(data + size - end));
        const int used = reader.Read(begin, int(end - begin));
        if (used < 0) return 0;
        begin += used;
    }
    return 0;
}
