// Records and codes that the AV callbacks carry. Every text pointer is valid only during the call.
#pragma once

#include <cstdint>

namespace VUMO::AV {

// How a played or published stream fares. Values not listed may appear too: failures of the
// service, passed on as they are.
enum VumoAVAPIState : int {
    kStateBegin = 0,
    kStateEnd = 1,
    kStateTempBroken = 2,
    kStateFatalError = 3,  // the engine refused the stream
    kStateCreateStreamError = 4,
    kStateFetchStreamError = 5,         // the service's list of streams can't be had
    kStateNoStreamError = 6,            // the service knows no such stream, or no usable address
    kStateMediaServerNetworkError = 7,  // no media server sends it, after all tries
    kStateDnsResolveError = 8,
    kStateNotLoginError = 9,  // LoginRoom comes first
    kStateLogicServerNetworkError = 10,
    kStatePublishBadNameError = 105,
    kStateHttpDnsResolveError = 106,
    kStatePublishForbidError = 0x103f3,
    kStatePublishManagerStopError = 0x103f6,
    kStatePublishDeniedError = 0x20001,
    kStatePlayStreamNotExistError = 0x303ec,
    kStatePlayForbidError = 0x303f3,
    kStatePlayDeniedError = 0x40001,
};

enum VUMONetType : int {
    kNetNone = 0,
    kNetLine = 1,
    kNetWifi = 2,
    kNet2G = 3,
    kNet3G = 4,
    kNet4G = 5,
    kNetUnknown = 32,
};

enum PublishChannelIndex : int {
    kPublishMain = 0,
    kPublishAux = 1,
};

struct PlayQuality {
    double fps = 0;
    double videoKbps = 0;
    double audioKbps = 0;
    double audioBreakRate = 0;  // breaks a minute
    int32_t quality = 0;        // 0 best to 3 worst
};

struct PublishQuality {
    double fps = 0;
    double captureFps = 0;
    double kbps = 0;
    double audioKbps = 0;
    int32_t rttMs = 0;
    int32_t lossRate = 0;
    int32_t quality = 0;  // 0 best to 3 worst
};

struct VumoUrlList {
    const char* urls[10] = {};
    uint32_t count = 0;
};

// Where a published stream can be played from.
struct VumoStreamInfo {
    char streamID[512] = {};
    char mixStreamID[512] = {};
    VumoUrlList rtmp;
    VumoUrlList flv;
    VumoUrlList hls;
};

struct VumoMixStreamResult {
    uint32_t errorCode = 0;
    VumoUrlList rtmp;
    VumoUrlList flv;
    VumoUrlList hls;
};

// What happens to a play or a publish that goes on.
enum LiveEvent : int {
    kPlayTriedAgain = 1,
    kPlayCameBack = 2,
    kPublishTriedAgain = 3,
    kPublishCameBack = 4,
    kPlayBrokeOff = 5,
    kPublishBrokeOff = 6,
};

// Details of a live event as pairs of texts, for example "StreamID" and the stream's identifier.
struct EventInfo {
    uint32_t count = 0;
    const char* keys[10] = {};
    const char* values[10] = {};
};

}  // namespace VUMO::AV
