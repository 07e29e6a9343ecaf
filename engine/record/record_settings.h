#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "engine/record/record_types.h"

namespace AVE {

// One record, as every layer from the application's call down to the files describes it.
struct RecordSettings {
    // The caller's own: it tells whose notice one is.
    uint64_t number = 0;

    // What the caller wants.
    std::string path;  // its extension names the container
    uint8_t streams = kStreamBoth;
    int seconds = 0;  // of an HLS segment or MP4 fragment; 0: one piece
    SeparateAudio separateAudio = SeparateAudio::No;
    bool toSink = false;       // bytes go to the application instead of a file
    bool attachMp3 = false;    // mixed record: its sound once more, as MP3 beside the file
    bool soundLevels = false;  // mixed record: how loud each stream is, in a file beside it

    // What the engine adds on the way.
    MuxType type = MuxType::Flv;
    uint32_t audioBitrate = 0;  // of encoded audio; 0: the stream's own
    bool writeMetadata = false;
    bool fillSilence = true;  // in place of missing audio
    // Ends what is written beside the record, and waits for it: on the record's thread, before its
    // end is told.
    std::function<void()> closeBeside;

    // What the muxer adds.
    int instance = 0;  // the channel, for log lines
    int cacheLimit = 1048576;
    bool writeSideInfo = true;
};

}  // namespace AVE
