#pragma once

#include <cstdint>
#include <span>

#include "engine/video/nal_bit_reader.h"

// Walks a video or sequence parameter set of H.265 to its parameters of a hypothetical reference
// decoder (clause E.2.2), and checks how many buffers these announce. Everything else is passed
// over as decoders do it, wrong values and early ends included. For one set.
class H265HrdReader {
public:
    explicit H265HrdReader(std::span<const uint8_t> nalu) { m_in.Init(nalu.data(), nalu.size()); }

    // True also for sets without such parameters.
    bool IsVpsSound();
    bool IsSpsSound();

private:
    void SkipProfileTierLevel(int subLayers);
    void SkipLayerOrdering(int subLayers);
    void SkipScalingLists();
    void SkipReferenceSets();
    bool IsVuiSound(int subLayers);
    bool IsHrdSound(bool hasCommonPart, int subLayers);

    // 0 behind the end.
    uint32_t Bits(int count);
    bool Flag() { return Bits(1) != 0; }
    uint32_t Ue();
    void SkipUe(int count);

    NalBitReader m_in;
    bool m_isSound = true;  // false: what follows can't be found
    bool m_hasEnded = false;
};
