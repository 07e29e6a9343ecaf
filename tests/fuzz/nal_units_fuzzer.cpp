// Video frames and their parameter sets, in the forms in which peers send them.
#include <cstddef>
#include <cstdint>
#include <vector>

#include "engine/framework/log.h"
#include "engine/framework/media_format.h"
#include "engine/modules/net-src/rtmp-src/parameter_sets.h"
#include "engine/record/avc_config.h"
#include "engine/record/hevc_config.h"
#include "engine/record/video_frame_reader.h"
#include "engine/video/nal_units.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    AVE::SetLogCallback([](int, const char*) {});
    const std::vector<uint8_t> frame(data, data + size);  // its end is guarded

    std::vector<uint8_t> sets;
    AVE::ParseAvcConfig(frame, sets);
    AVE::ParseHevcConfig(frame, sets);

    // One reader takes the same frame first as H.264 and then as H.265, so whatever it keeps from
    // the first pass is there in the second.
    AVE::CVideoFrameReader reader;
    for (const int codec : {AVE::kCodecH264, AVE::kCodecH265}) {
        AVE::CVideoFrameReader::HasParamSets(codec, frame);
        std::vector<std::span<const uint8_t>> units;
        reader.ReadUnits(codec, frame, &units);

        // As the record gets them: behind their lengths.
        std::vector<uint8_t> record;
        // Puts four bytes of length before each unit, so that a unit of 5 bytes adds 9 to the
        // record. A frame without units leaves the record empty, and the configs below get it even
        // so.
        for (const auto unit : units) {
            uint8_t length[4];
            AVE::WriteU32(length, uint32_t(unit.size()));
            record.insert(record.end(), length, length + 4);
            record.insert(record.end(), unit.begin(), unit.end());
        }
        // Both configs start afresh for each codec and both get its record, so each also meets
        // units cut by the rules of the other codec.
        AVE::CAvcConfig avc;
        avc.Update(record);
        avc.Record();
        AVE::CHevcConfig().Update(record);
    }
    return 0;
}
