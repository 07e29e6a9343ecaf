#pragma once

#include <cstdint>
#include <span>

#include "engine/video/h264_parser.h"

// Whether picture parameter sets of this sequence may go on behind their first part (clause
// 7.3.2.2). Those of the plain profiles don't, and decoders skip what some encoders leave there.
bool MayPpsHaveScaling(const H264Sps& sps);

// Checks the scaling lists of a picture parameter set. True for one without any. False also for
// numbers that no set holds. `is444`: the set belongs to a 4:4:4 sequence.
bool HasSoundScaling(std::span<const uint8_t> pps, bool is444);
