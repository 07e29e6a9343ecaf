/*
 * Writes the facts about a finished or running record as key=value lines under one section, in
 * plain number format whatever the application's locale.
 */
#include "engine/record/metadata_file.h"

#include <fstream>

#include "engine/record/record_names.h"

namespace AVE {
namespace {

const char* YesNo(bool value) {
    return value ? "true" : "false";
}

}  // namespace

bool WriteMetadataFile(const std::string& fileName, const RecordMetadata& m) {
    std::ofstream out(fileName, std::ios::binary);
    out.imbue(std::locale::classic());  // no thousands separators in numbers
    out << "[metadata]\ncontainer=" << FileExtension(m.container) << '\n';
    // Readers can tell the two layouts by the key: filepath for a common file, otherwise videopath
    // and audiopath.
    if (!m.path.empty())
        out << "filepath=" << m.path << '\n';
    else
        out << "videopath=" << m.videoPath << "\naudiopath=" << m.audioPath << '\n';
    out << "fmp4=" << YesNo(m.fragmented) << "\naudiocodec=" << m.audioCodec
        << "\nvideoduration_ms=" << m.videoMs << "\naudioduration_ms=" << m.audioMs
        << "\nresolutionchange=" << YesNo(m.sizeChanged) << "\nmaxwidth=" << m.maxWidth
        << "\nmaxheight=" << m.maxHeight << '\n';
    // Stream errors stick, so this one check also covers a failed open and the writes above.
    return bool(out.flush());
}

}  // namespace AVE
