#pragma once

#include <cstdint>

#include "engine/framework/media_frame.h"
#include "engine/record/avc_config.h"
#include "engine/record/container.h"
#include "engine/record/hevc_config.h"

namespace AVE {

// Lets video into a record from a picture on that can be decoded alone: a key frame with its
// parameter sets. A stream that changes its codec has to bring such a picture again.
// Keeps what containers must know of the video.
class CVideoGate {
public:
    CVideoGate(int instance, CAvcConfig& avc) : m_instance(instance), m_avc(avc) {}

    bool Accept(const MediaFrame& frame);

    bool IsOpen() const { return m_track.arrived; }
    // Before the first accepted frame: the best guess, from the format announced for the stream.
    VideoTrack Track(const MediaFormat& announced) const;

    // For the record's metadata.
    int SizeChanges() const { return m_sizeChanges; }
    int LargestWidth() const { return m_largestWidth; }
    int LargestHeight() const { return m_largestHeight; }

private:
    bool BeginsStream(const MediaFrame& frame, int codec);
    void NoteSize(const MediaFormat& format);

    const int m_instance;
    CAvcConfig& m_avc;
    CHevcConfig m_hevc;
    VideoTrack m_track;
    int m_sizeChanges = 0;
    int m_largestWidth = 0;
    int m_largestHeight = 0;
    uint32_t m_discarded = 0;
};

}  // namespace AVE
