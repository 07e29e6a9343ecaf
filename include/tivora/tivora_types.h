// Records and codes of the top-level interface. The library copies what it is given during the
// call.
#pragma once

#include <cstdint>

#include "tivora/av_types.h"
#include "tivora/record_end.h"

namespace VUMO::TIVORA {

// What a record holds. Other values aren't to be used.
enum MuxerStreamType : int {
    kMuxerAudio = 1,
    kMuxerVideo = 2,
    kMuxerBoth = 3,
};

enum MuxerOutType : int {
    kMuxerToFile = 1,
    // ICallback::OnRecordData and OnRecordSeek instead of a file. Only HLS, separate sound and
    // streams that the application feeds are written into files all the same.
    kMuxerToCallback = 2,
};

// Codes of OnLoginRoom, OnDisconnect, OnKickOut, OnRecordEnd and OnPlayStateUpdate that this
// interface gives itself. The others come from the room (VumoRoomError in tivora/room_types.h), and
// for plays from the AV layer (VumoAVAPIState in tivora/av_types.h). OnInitSDK, and a login that
// waited for it, carry 0, libcurl's code of a failed transfer, 1000000000 + HTTP status, or a
// negative number when the service's answer could not be used.
enum VumoErrorCode : int {
    kErrorChannelRefused = 101,      // login: a text is missing or has a blank
    kErrorNotAnnounced = 0x1000001,  // publish: the room did not take the stream
    kErrorNotStarted = 0x1000002,    // login, play or record; also a record of a recorded stream
    kErrorDisconnected = 0x1000003,
    kErrorKickedOut = 0x1000003,
    kErrorKickedOut2 = 0x1000004,
    kErrorSessionRejected = 0x1000005,
};

struct VumoRecordSingleStreamConfig {
    bool separate = false;    // sound and pictures in two files, which OnRecordFilePath names
    int videoLayer = -1;      // VUMO::AV::VideoStreamLayer
    bool isExternal = false;  // a stream that the application feeds
    int externalVideoBitrate = 600000;
};

enum VumoSnapshotResult {
    kSnapshotTaken = 0,
    kSnapshotNotWritten = 1,  // the file
    kSnapshotNoPicture = 2,   // within 5 seconds, or its stream ended before
};

struct VumoRecordStatus {
    char path[512] = {};
    int timeMs = 0;    // length so far
    int fileSize = 0;  // bytes; stays at 2147483647 beyond
};

// One input of a mixed record: its place on the canvas, in pixels, and what else is shown there.
// A place that leaves the canvas is refused: the input stays where it was, and a new one isn't
// shown. One whose stream isn't in the room isn't there. Colours are 0xRRGGBBAA. AA counts only in
// labelBackground: 0 is clear, 255 solid. Pictures are files: PNG, JPEG, BMP or GIF. The log tells
// of one that can't be read.
struct VumoStreamConfig {
    char streamID[512] = {};
    int left = 0;
    int top = 0;
    int right = 0;
    int bottom = 0;
    int layer = 0;                // higher ones cover lower ones
    const char* label = nullptr;  // drawn within a box of the size below
    int labelLeft = -1;           // in the input's place; -1: at its bottom left
    int labelTop = -1;
    int labelWidth = 0;       // 0: as the text needs; never beyond the input's place
    int labelHeight = 0;      // 0: readable; the characters have half of it
    uint32_t labelColor = 0;  // 0 in both: white on grey
    uint32_t labelBackground = 0;
    bool isExternal = false;
    int layoutMode = 0;  // 0 fills the place and cuts off the rest, 1 shows all between black bars
    int fillMode = 0;    // when its camera stops: 0 the last picture, 1 fillColor, 2 nothing
    uint32_t fillColor = 0;
    const char* backgroundImage = nullptr;  // while it has no picture; without one, no label either
};

struct VumoImageWaterMarkConfig {
    const char* path = nullptr;
    int left = 0;
    int top = 0;
    int width = 0;
    int height = 0;
    int mode = 0;  // 0 keeps the picture's proportions and doesn't enlarge it, 1 stretches it
};

// Date and time, at the top right of the canvas.
struct VumoTimecodeConfig {
    int alignment = 0;  // without effect
    int width = 0;      // any above 0
    int height = 0;     // of the characters
};

struct VumoMixStreamRecordConfig {
    char outputPath[512] = {};
    bool attachMp3 = false;  // the sound once more, in a file ending in ".mp3"
    int streamType = kMuxerBoth;
    int fragmentSeconds = 2;
    int fps = 25;
    int videoBitrate = 1500000;  // bits a second, as is the sound's
    int width = 1280;            // of the canvas, which can have up to 35 megapixels
    int height = 720;
    int audioBitrate = 96000;
    VumoStreamConfig* inputs = nullptr;
    int inputCount = 0;
    uint32_t backgroundColor = 0;
    const char* backgroundImage = nullptr;  // stretched to the canvas
    VumoTimecodeConfig* timecode = nullptr;
    bool separate = false;  // as for single streams
    int videoLayer = -1;    // VUMO::AV::VideoStreamLayer, of all inputs
    VumoImageWaterMarkConfig* waterMark = nullptr;
    // Each second's volume of every input, in a file ending in ".sw". Its seconds count pauses too.
    bool soundLevels = false;
};

// Where a published stream can be played from.
struct VumoPublishStreamInfo {
    VUMO::AV::VumoUrlList rtmp;
    VUMO::AV::VumoUrlList flv;
    VUMO::AV::VumoUrlList hls;
};

}  // namespace VUMO::TIVORA
