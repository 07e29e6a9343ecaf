#include "engine/record/metadata_file.h"

#include <fstream>

namespace AVE {
namespace {

const char* ContainerName(MuxType type) {
    switch (type) {
        case MuxType::Flv:
            return "flv";
        case MuxType::Mp4:
            return "mp4";
        case MuxType::Mp3:
            return "mp3";
        case MuxType::Aac:
            return "aac";
        case MuxType::Matroska:
            return "mkv";
        case MuxType::MpegTs:
            return "ts";
        case MuxType::Hls:
            break;
    }
    return "m3u8";
}

const char* YesNo(bool value) {
    return value ? "true" : "false";
}

}  // namespace

bool WriteMetadataFile(const std::string& fileName, const RecordMetadata& m) {
    std::ofstream out(fileName, std::ios::binary);
    out.imbue(std::locale::classic());  // no thousands separators in numbers
    out << "[metadata]\ncontainer=" << ContainerName(m.container) << '\n';
    if (!m.path.empty())
        out << "filepath=" << m.path << '\n';
    else
        out << "videopath=" << m.videoPath << "\naudiopath=" << m.audioPath << '\n';
    out << "fmp4=" << YesNo(m.fragmented) << "\naudiocodec=" << m.audioCodec
        << "\nvideoduration_ms=" << m.videoMs << "\naudioduration_ms=" << m.audioMs
        << "\nresolutionchange=" << YesNo(m.sizeChanged) << "\nmaxwidth=" << m.maxWidth
        << "\nmaxheight=" << m.maxHeight << '\n';
    return bool(out.flush());
}

}  // namespace AVE
