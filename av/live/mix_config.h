// Descriptions of a mixed record, as the layer above fills them.
#pragma once

#include <string>
#include <vector>

#include "tivora/av_control_types.h"

namespace VUMO::AV {

// One input and its place on the canvas. Colours are 0xRRGGBBAA.
struct MixInputStreamConfig {
    std::string streamId;
    int top = 0, left = 0, bottom = 0, right = 0;
    int layer = 0;
    int channel = 0;  // play channel, or index of the external one
    int layoutMode = 0;
    int fillMode = 0;  // 1: fill colour when the input's video stops
    int fillColor = 0;
    std::string label;  // drawn over the input; empty: none
    int labelLeft = -1, labelTop = -1, labelWidth = 0, labelHeight = 0;
    int labelColor = int(0xFFFFFF00);
    int labelBackground = 0x3F3F3FFF;
    bool isExternal = false;
    std::string backgroundPath;  // shown while the input has no picture; empty: none

    bool operator==(const MixInputStreamConfig&) const = default;
};

struct ImageWatermarkConfig {
    std::string path;
    int left = -1, top = -1, width = 0, height = 0;
    int mode = 0;

    bool operator==(const ImageWatermarkConfig&) const = default;
};

// What the mixed record looks and sounds like, whatever its inputs are.
struct MixOutputConfig {
    int fps = 0;
    int videoBitrate = 0;
    int width = 0, height = 0;
    int audioBitrate = 80000;
    int backgroundColor = 0;
    std::string backgroundPath;
    int timecodeAlignment = 0, timecodeWidth = 0, timecodeHeight = 0;

    bool operator==(const MixOutputConfig&) const = default;
};

struct MixStreamRecordConfig {
    std::string recordPath;
    int attachMp3 = 0;
    int muxerStreamType = 0;
    int fragmentSeconds = 2;
    int videoLayer = -1;
    RecordConfig record;

    MixOutputConfig output;
    ImageWatermarkConfig watermark;
    std::vector<MixInputStreamConfig> inputs;
};

}  // namespace VUMO::AV
