// An FLV stream over HTTP, up to the frames that a record gets of it.
#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <vector>

#include "engine/framework/log.h"
#include "engine/modules/net-src/rtmp-src/flv_demuxer.h"
#include "engine/modules/net-src/rtmp-src/flv_parser.h"
#include "engine/record/record_input.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    AVE::SetLogCallback([](int, const char*) {});
    AVE::NetSourceStatus status;
    const AVE::NetSourceCallbacks callbacks;
    AVE::CFlvDemuxer demuxer(status, callbacks);
    AVE::CRtpParser parser;
    // The pins are crossed: output 0 of the demuxer feeds input 1 of the parser, and output 1
    // feeds input 0.
    demuxer.SetOutputPin(0, parser.GetInputPin(1));
    demuxer.SetOutputPin(1, parser.GetInputPin(0));
    parser.Init();
    parser.Start();
    demuxer.Reset();
    demuxer.OnPlayStarted();
    AVE::CFlvParser flv([&](uint8_t* d, int n, uint32_t t) { demuxer.OnAudioTag(d, n, t); },
                        [&](uint8_t* d, int n, uint32_t t) { demuxer.OnVideoTag(d, n, t); },
                        [](AVE::CFlvParser::Event) {});
    // The tag handlers take pointers to writable bytes, so the parser works on a copy and the
    // const input stays as it was.
    std::vector<uint8_t> bytes(data, data + size);
    for (size_t at = 0; at < size;) {
        // Parse tells how many bytes it used, and the next call starts behind them: 13 used of 100
        // leaves 87 from offset 13. Zero must end the loop too, or it would offer the same bytes
        // forever.
        const int used = flv.Parse(bytes.data() + at, int(size - at));
        if (used <= 0) break;
        at += size_t(used);
    }
    return 0;
}
