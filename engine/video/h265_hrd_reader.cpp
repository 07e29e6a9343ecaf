/*
 * Finds out whether an H.265 video or sequence parameter set announces more decoder buffers than
 * the 32 it may have. The two entry points start at the NAL header and pass over each element in
 * stream order, because the position of the buffer counts depends on everything before them. Once
 * m_isSound is false it stays so, and the walk is given up. m_hasEnded only notes that a read
 * failed; such reads yield 0, so optional parts then count as absent. Each call uses up the bit
 * reader, so an object serves one set.
 */
#include "engine/video/h265_hrd_reader.h"

#include <algorithm>

bool H265HrdReader::IsVpsSound() {
    Bits(16);         // NAL header
    Bits(4 + 2 + 6);  // identifier, layers
    // Coded less 1, so this is 1 to 8.
    const int subLayers = int(Bits(3)) + 1;
    Bits(1 + 16);
    SkipProfileTierLevel(subLayers);
    SkipLayerOrdering(subLayers);
    const uint32_t maxLayer = Bits(6);
    const uint32_t moreSets = Ue();
    // Keeps the product below small: at most 1023 * 64 flags.
    if (moreSets >= 1024) return false;
    // One flag per layer for each set behind the first: 2 more sets with a highest layer of 1 take
    // 4 flags.
    for (uint32_t i = 0; i < moreSets * (maxLayer + 1) && !m_hasEnded; ++i) Flag();
    if (!Flag()) return m_isSound;  // no timing
    Bits(32);
    Bits(32);
    if (Flag()) Ue();
    const uint32_t count = Ue();
    // There can be one block for each layer set, the first set included.
    if (count > moreSets + 1) return false;
    for (uint32_t i = 0; i < count && m_isSound; ++i) {
        Ue();
        const bool hasCommonPart = i == 0 || Flag();
        if (!IsHrdSound(hasCommonPart, subLayers)) return false;
    }
    return m_isSound;
}

bool H265HrdReader::IsSpsSound() {
    Bits(16 + 4);
    const int subLayers = int(Bits(3)) + 1;
    Flag();
    SkipProfileTierLevel(subLayers);
    Ue();
    if (Ue() == 3) Flag();  // colour planes
    SkipUe(2);              // size
    if (Flag()) SkipUe(4);  // window
    SkipUe(2);              // bit depths
    const uint32_t pictureOrderBits = Ue() + 4;
    SkipLayerOrdering(subLayers);
    SkipUe(6);  // block sizes
    // The second flag is in the stream only if the first is set, which the short circuit takes
    // care of.
    if (Flag() && Flag()) SkipScalingLists();
    Bits(2);
    if (Flag()) {  // uncompressed blocks
        Bits(8);
        SkipUe(2);
        Flag();
    }
    SkipReferenceSets();
    if (Flag()) {  // long-term references
        const uint32_t count = Ue();
        if (count > 32 || pictureOrderBits > 16) return false;
        // Each entry is a picture order number and a flag, so 8 bits of order take 9 here.
        for (uint32_t i = 0; i < count; ++i) Bits(int(pictureOrderBits) + 1);
    }
    Bits(2);
    return m_isSound && (!Flag() || IsVuiSound(subLayers));
}

void H265HrdReader::SkipProfileTierLevel(int subLayers) {
    const auto skip = [this](int bits) {
        for (; bits > 0; bits -= 8) Bits(8);
    };
    constexpr int kProfile = 88, kLevel = 8;
    skip(kProfile + kLevel);
    // A single sub-layer has neither flags nor padding.
    if (subLayers == 1) return;
    uint32_t present[8];
    // The stream always spends eight pairs, padding included, so all are read although only the
    // first `subLayers - 1` count. A pair of 3 announces profile and level, 96 bits.
    for (uint32_t& layer : present) layer = Bits(2);
    for (int i = 0; i < subLayers - 1; ++i)
        skip((present[i] & 2 ? kProfile : 0) + (present[i] & 1 ? kLevel : 0));
}

void H265HrdReader::SkipLayerOrdering(int subLayers) {
    SkipUe(Flag() ? 3 * subLayers : 3);
}

void H265HrdReader::SkipScalingLists() {
    for (int size = 0; size < 4; ++size) {
        // The largest size has only matrices 0 and 3.
        for (int matrix = 0; matrix < 6; matrix += size == 3 ? 3 : 1) {
            if (!Flag()) {
                Ue();  // a copy of another one
                continue;
            }
            constexpr uint32_t kMaxFactor = 512;  // decoders misread codes that are much longer
            // 16 factors for the smallest size and 64 for the next. The two largest send 64 and
            // one more for the DC value, so 65.
            for (int left = std::min(64, 16 << 2 * size) + (size > 1); left > 0; --left)
                m_isSound = Ue() <= kMaxFactor && m_isSound;
        }
    }
}

void H265HrdReader::SkipReferenceSets() {
    constexpr uint32_t kMaxSets = 64, kMaxPictures = 16;
    const uint32_t sets = Ue();
    m_isSound = m_isSound && sets <= kMaxSets;
    uint32_t pictures = 0;  // of the set before
    for (uint32_t i = 0; i < sets && m_isSound; ++i) {
        if (i > 0 && Flag()) {  // told by what differs
            Flag();
            Ue();
            uint32_t kept = 0;
            // An entry has a second flag only if its first is 0, and it is dropped if both are.
            // There is one entry more than the set before had pictures. Bits 1, 00, 01 keep two.
            for (uint32_t k = 0; k <= pictures; ++k) kept += Flag() || Flag();
            pictures = kept;
            m_isSound = m_isSound && pictures < 2 * kMaxPictures;
            continue;
        }
        const uint32_t before = Ue();
        const uint32_t after = Ue();
        if (before >= kMaxPictures || after >= kMaxPictures) m_isSound = false;
        pictures = before + after;
        for (uint32_t k = 0; k < pictures && m_isSound; ++k) {
            Ue();
            Flag();
        }
    }
}

// Old encoders leave out the display window. As decoders do, it is read so when the other way leads
// behind the end.
bool H265HrdReader::IsVuiSound(int subLayers) {
    constexpr uint32_t kExtendedRatio = 255;
    if (Flag() && Bits(8) == kExtendedRatio) Bits(32);
    if (Flag()) Flag();
    if (Flag()) {  // video signal
        Bits(4);
        if (Flag()) Bits(24);
    }
    if (Flag()) SkipUe(2);
    Bits(3);

    // A copy of the reader marks the place to which the second try returns.
    const NalBitReader window = m_in;
    for (const bool hasWindow : {true, false}) {
        m_in = window;
        // An end met in the first try mustn't count in the second.
        m_hasEnded = false;
        if (hasWindow) {
            NalBitReader ahead = m_in;
            int next = 0;
            constexpr int kTimingInItsPlace = 0x100000;
            // Looks ahead on a copy. A 1 and twenty 0 bits are taken for the timing flag and the
            // top of a small tick number, so no window is read then.
            if (m_in.DataBitsLeft() < 68 || !ahead.ReadBits(21, &next) || next != kTimingInItsPlace)
                if (Flag()) SkipUe(4);
        }
        if (Flag()) {  // timing
            // Two numbers of 32 bits and two flags have to fit. If they don't, the window was
            // misread.
            if (m_in.DataBitsLeft() < 66 && hasWindow) continue;
            Bits(32);
            Bits(32);
            if (Flag()) Ue();
            if (Flag() && !IsHrdSound(true, subLayers)) return false;
        }
        if (Flag()) {  // restrictions
            // Three flags and five numbers of at least one bit each.
            if (m_in.DataBitsLeft() < 8 && hasWindow) continue;
            Bits(3);
            SkipUe(5);
        }
        // The flag that follows the VUI in the set still needs a bit.
        if (m_in.DataBitsLeft() >= 1) break;
    }
    return m_isSound;
}

bool H265HrdReader::IsHrdSound(bool hasCommonPart, int subLayers) {
    bool hasNal = false, hasVcl = false, hasSubPictures = false;
    if (hasCommonPart) {
        hasNal = Flag();
        hasVcl = Flag();
        if (hasNal || hasVcl) {
            hasSubPictures = Flag();
            if (hasSubPictures) Bits(8 + 5 + 1 + 5);
            Bits(4 + 4);
            if (hasSubPictures) Bits(4);
            Bits(5 + 5 + 5);
        }
    }
    for (int i = 0; i < subLayers; ++i) {
        // A set first flag implies the second, which is then not sent.
        const bool isFixedRate = Flag() || Flag();
        bool isLowDelay = false;
        if (isFixedRate)
            Ue();
        else
            isLowDelay = Flag();
        // Low delay means one buffer and no count in the stream.
        const uint32_t buffers = isLowDelay ? 1 : Ue() + 1;
        // A coded 31 means 32 buffers and passes, 32 doesn't. After an end the count is unknown.
        if (buffers > 32 || m_hasEnded) return false;
        // NAL and VCL entries come separately: 2 buffers with both make 4 rounds.
        for (uint32_t k = 0; k < buffers * (hasNal + hasVcl); ++k) {
            SkipUe(hasSubPictures ? 4 : 2);
            Flag();
        }
    }
    return m_isSound;
}

uint32_t H265HrdReader::Bits(int count) {
    int value = 0;
    if (m_in.ReadBits(count, &value)) return uint32_t(value);
    m_hasEnded = true;
    return 0;
}

// Running out of data yields 0 and leaves m_isSound alone. A failure with bits left makes the set
// unsound, because the next element can't be found.
uint32_t H265HrdReader::Ue() {
    int value = 0;
    if (m_in.ReadUe(&value)) return uint32_t(value);
    m_hasEnded = true;
    // Else it is longer than any number may be.
    m_isSound = m_isSound && m_in.BitsLeft() == 0;
    return 0;
}

void H265HrdReader::SkipUe(int count) {
    for (int i = 0; i < count; ++i) Ue();
}
