// Commands as a media server sends them.
#include <cstddef>
#include <cstdint>

#include "engine/modules/net-src/rtmp-src/amf0.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    AVE::ByteSpan in(data, size);
    AVE::Amf0SkipAll(in);
    AVE::Amf0ReadString(in);
    AVE::Amf0ReadNumber(in);
    if (!AVE::Amf0EnterObject(in)) return 0;
    std::string_view name;
    bool ok = false;
    // Each name must be followed by a skip of its value before the next is asked for; a value that
    // can't be skipped ends the walk.
    while (AVE::Amf0NextProperty(in, name, ok))
        if (!AVE::Amf0SkipValue(in)) break;
    return 0;
}
