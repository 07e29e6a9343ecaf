#pragma once

#include "engine/video/h264_parser.h"
#include "engine/video/nal_bit_reader.h"

// Reads seq_parameter_set_data() into a fresh record. The parts return false at the first element
// that is missing or out of range.
class H264SpsReader {
public:
    H264SpsReader(NalBitReader& reader, H264Sps& sps) : m_in(reader), m_sps(sps) {}
    // `id` is set as soon as it is read.
    bool Read(int* id);
    // The scaling lists, as a picture parameter set has them too: six of 4x4, and these of 8x8.
    bool ReadScalingMatrix(int lists8x8);

private:
    bool ReadChromaFormat();
    bool ReadPicOrderCount();
    bool ReadPictureSize();
    bool ReadVui();
    bool ReadVideoSignal();
    bool ReadHrd();
    bool ReadBitstreamRestriction();
    bool ReadUeUpTo(int max, int* out) { return m_in.ReadUe(out) && *out <= max; }

    NalBitReader& m_in;
    H264Sps& m_sps;
};
