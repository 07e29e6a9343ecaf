/*
 * Tells whether a picture parameter set may carry scaling lists, and whether those in it can be
 * read. HasSoundScaling walks the fields before the lists, and also answers true in cases where it
 * reads no list at all.
 */
#include "engine/video/h264_pps_reader.h"

#include <cstdlib>

#include "engine/video/h264_sps_reader.h"

bool MayPpsHaveScaling(const H264Sps& sps) {
    constexpr int kConstraintSets0To2 = 0xE0;
    const bool isPlain = sps.profile_idc == 66 || sps.profile_idc == 77 || sps.profile_idc == 88;
    // Profile 66 with flags 0xC0 gives false; profile 66 with flags 0, or profile 100, gives true.
    return !isPlain || !(sps.constraint_set_flags & kConstraintSets0To2);
}

bool HasSoundScaling(std::span<const uint8_t> pps, bool is444) {
    NalBitReader in;
    if (!in.Init(pps.data(), int64_t(pps.size()))) return true;
    int ignored, sliceGroups, quantizer;
    bool has8x8, hasScaling;
    const auto readUeUpTo = [&in](int max, int* out) { return in.ReadUe(out) && *out <= max; };
    const auto readQuantizer = [&] { return in.ReadSe(&quantizer) && std::abs(quantizer) <= 64; };
    // Decoders read zeros behind an early end, and so find no lists there.
    const auto hasEnded = [&in] { return in.BitsLeft() == 0; };

    // A value out of range gives false if bits are left behind it; a read that ran out of bits
    // gives true.
    if (!in.ReadBits(8, &ignored) || !readUeUpTo(255, &ignored) || !readUeUpTo(31, &ignored) ||
        !in.ReadBits(2, &ignored) || !readUeUpTo(7, &sliceGroups))
        return hasEnded();
    if (sliceGroups > 0) return true;  // decoders leave such streams alone
    if (!readUeUpTo(31, &ignored) || !readUeUpTo(31, &ignored) || !in.ReadBits(3, &ignored) ||
        !readQuantizer() || !readQuantizer() || !readQuantizer() || !in.ReadBits(3, &ignored))
        return hasEnded();
    if (in.DataBitsLeft() == 0) return true;
    if (!in.ReadFlag(&has8x8) || !in.ReadFlag(&hasScaling) || !hasScaling) return true;
    H264Sps unused;
    // The lists land in a set that is thrown away, as only the success of reading them counts. The
    // argument is the number of 8x8 lists.
    return H264SpsReader(in, unused).ReadScalingMatrix(!has8x8 ? 0 : is444 ? 6 : 2);
}
