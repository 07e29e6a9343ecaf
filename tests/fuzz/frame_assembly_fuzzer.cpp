// Video packets of the service's own transport on their way to whole frames.
#include "engine/framework/log.h"
#include "engine/video/frame_assembler.h"
#include "split_input.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    using namespace AVE;
    SetLogCallback([](int, const char*) {});
    CEncodedFrameAssembler assembler;
    const auto take = [](MediaFrame& frame) {
        int sum = 0;
        for (const uint8_t byte : frame.Payload()) sum += byte;
        return sum % 16 == 15 ? -1 : 0;
    };
    ForEachPacket(data, size, [&](const std::vector<uint8_t>& bytes) {
        const auto packet = ReadVideoPacket(bytes);
        if (!packet) return;
        const uint32_t timeMs = bytes[16] << 24 | bytes[17] << 16 | bytes[18] << 8 | bytes[19];
        assembler.PushPacket(*packet, int64_t{timeMs} * 10000);
        // The byte that no receiver reads says how late the frames are.
        assembler.Pump(take, bytes[4] * 100000, 5000000);
        assembler.GetWaiting();
    });
    assembler.Flush(take);
    return 0;
}
