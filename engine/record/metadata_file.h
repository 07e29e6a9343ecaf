#pragma once

#include <cstdint>
#include <string>

#include "engine/record/record_types.h"

namespace AVE {

// What the side file of a record tells.
struct RecordMetadata {
    MuxType container = MuxType::Flv;
    std::string path;       // one file for all, or
    std::string videoPath;  // one for each when `path` is empty
    std::string audioPath;
    bool fragmented = false;
    const char* audioCodec = "";
    uint32_t videoMs = 0;
    uint32_t audioMs = 0;
    bool sizeChanged = false;
    int maxWidth = 0;
    int maxHeight = 0;
};

// False when the file can't be written.
bool WriteMetadataFile(const std::string& fileName, const RecordMetadata& metadata);

}  // namespace AVE
