// Records and codes that the AV functions take and fill.
#pragma once

#include <cstdint>

namespace VUMO::AV {

enum VumoLogLevel : int {
    kLogImportant = 0,
    kLogError = 1,
    kLogWarning = 2,
    kLogNotice = 3,
    kLogDebug = 4,
};

// Which of a stream's pictures to receive, where it carries several sizes.
enum VideoStreamLayer : int {
    kVideoLayerAuto = -1,
    kVideoLayerBase = 0,
    kVideoLayerExtended = 1,
};

// Accepted and kept, without effect on a server.
enum VumoVideoViewMode : int {};
enum VumoVideoCodecAvc : int {};
enum VumoAVAPIAudioDeviceMode : int {};
enum VumoAVAPILatencyMode : int {};
enum VumoCapturePipelineScaleMode : int {};
enum AudioDeviceType : int {};
struct DeviceInfo;
struct VumoCompleteMixStreamConfig;

struct RecordConfig {
    // 0: one file; 1: sound in a file of its own as AAC, 2: as MP3.
    uint8_t separate = 0;
    int externalVideoBitrate = 0;
    uint8_t soundLevels = 0;  // 1: the mixed record also gets a file of its inputs' volumes, ".sw"
};

struct MuxerStatus {
    const char* path = nullptr;
    uint32_t timeMs = 0;
    uint32_t fileSize = 0;
};

// One input of a mix and its place on the canvas.
struct VumoMixStreamConfig {
    char streamID[512] = {};
    int left = 0;
    int top = 0;
    int right = 0;
    int bottom = 0;
    uint8_t reserved[16] = {};
};

}  // namespace VUMO::AV
