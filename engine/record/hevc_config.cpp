/*
 * Turns the parameter sets of a frame into the record that sets up a decoder. BuildHvcc walks the
 * units, runs each VPS, SPS and PPS through its parser and sorts them, together with SEI units,
 * into one array per type. The parsers merge their findings into one HvccFields, which Serialize
 * writes out in front of the arrays. They read bit by bit from the front, so even fields of no
 * interest must be skipped with their exact length. CHevcConfig keeps the newest record and builds
 * another only when the parameter sets differ.
 */
#include "engine/record/hevc_config.h"

#include <algorithm>
#include <array>
#include <optional>

#include "engine/video/nal_bit_reader.h"
#include "engine/video/nal_units.h"

namespace AVE {
namespace {

constexpr int kPrefixSei = 39, kSuffixSei = 40;
// The record stores a unit's length in two bytes.
constexpr size_t kMaxUnit = 0xFFFF;

// The start values are neutral for merging several parameter sets: all ones where bits are ANDed,
// 0 where the maximum counts. 4097 lies above the largest valid segmentation, so if it survives
// the minimum, no SPS gave one.
struct HvccFields {
    int profileSpace = 0;
    int tier = 0;
    int profileIdc = 0;
    uint32_t compatibility = 0xFFFFFFFF;
    uint64_t constraints = 0xFFFFFFFFFFFF;  // 48 bits
    int level = 0;
    int minSpatialSegmentation = 4097;
    int parallelismType = 0;
    int chromaFormat = 0;
    int bitDepthLumaMinus8 = 0;
    int bitDepthChromaMinus8 = 0;
    int temporalLayers = 0;
    int temporalIdNested = 0;
};

// Reads syntax elements of one unit; after the first failure everything reads as 0 and Ok() is
// false, so that parsers need one check at their end.
class Reader {
public:
    explicit Reader(std::span<const uint8_t> unit)
        : m_ok(m_bits.Init(unit.data(), int64_t(unit.size()))) {}

    int Bits(int count) {
        int value = 0;
        m_ok = m_ok && m_bits.ReadBits(count, &value);
        return m_ok ? value : 0;
    }
    bool Flag() { return Bits(1) != 0; }
    int Ue() {
        int value = 0;
        m_ok = m_ok && m_bits.ReadUe(&value);
        return m_ok ? value : 0;
    }
    void Skip(int bits) {
        // Pieces of at most 16 bits fit the int that Bits returns: 88 bits become five reads of 16
        // and one of 8.
        for (; bits > 0 && m_ok; bits -= 16) Bits(std::min(bits, 16));
    }
    void SkipUe(int count) {
        for (; count > 0 && m_ok; --count) Ue();
    }
    // A count that the standard bounds.
    int Count(int max) {
        const int value = Ue();
        // A count out of range fails the whole unit and reads as 0, so a damaged one can't drive a
        // long loop.
        if (value < 0 || value > max) m_ok = false;
        return m_ok ? value : 0;
    }
    bool Ok() const { return m_ok; }

private:
    // Has to stand before m_ok: members are initialized in this order, and m_ok's initializer
    // calls Init on it.
    NalBitReader m_bits;
    bool m_ok;
};

// The VPS and each SPS carry this structure. The record has to cover the most demanding of them,
// yet may claim only the compatibility and constraint bits that all of them share.
void ParseProfileTierLevel(Reader& in, int subLayersMinus1, HvccFields* out) {
    const int space = in.Bits(2);
    const int tier = in.Bits(1);
    const int profile = in.Bits(5);
    uint32_t compatibility = uint32_t(in.Bits(16)) << 16;
    compatibility |= uint32_t(in.Bits(16));
    uint64_t constraints = 0;
    for (int i = 0; i < 3; ++i) constraints = constraints << 16 | uint64_t(in.Bits(16));
    const int level = in.Bits(8);

    out->profileSpace = space;
    // A higher tier restarts the level: levels of different tiers can't be compared.
    out->level = out->tier >= tier ? std::max(out->level, level) : level;
    // Has to follow the level, which is compared under the old tier: tier 0 with level 120, then
    // tier 1 with level 93, gives 93. Updated first, the tier would have kept 120.
    out->tier = std::max(out->tier, tier);
    out->profileIdc = std::max(out->profileIdc, profile);
    out->compatibility &= compatibility;
    out->constraints &= constraints;

    std::array<bool, 8> hasProfile{}, hasLevel{};
    for (int i = 0; i < subLayersMinus1; ++i) {
        hasProfile[i] = in.Flag();
        hasLevel[i] = in.Flag();
    }
    // The flag pairs are padded to eight: with subLayersMinus1 = 2, 4 bits of flags are read and 2
    // * (8 - 2) = 12 skipped. Without further sub-layers there is no padding either.
    if (subLayersMinus1 > 0) in.Skip(2 * (8 - subLayersMinus1));
    for (int i = 0; i < subLayersMinus1; ++i)
        in.Skip((hasProfile[i] ? 88 : 0) + (hasLevel[i] ? 8 : 0));
}

void SkipScalingLists(Reader& in) {
    for (int size = 0; size < 4; ++size) {
        for (int matrix = 0; matrix < 6 && in.Ok(); matrix += size == 3 ? 3 : 1) {
            if (!in.Flag()) {
                in.Ue();
                continue;
            }
            if (size > 1) in.Ue();
            // 16 coefficients for size 0, 64 for size 1; the cap keeps the larger sizes at 64 too.
            // They are signed, but such codes are as long as unsigned ones.
            in.SkipUe(std::min(64, 1 << (4 + (size << 1))));
        }
    }
}

void SkipShortTermRefPicSets(Reader& in) {
    const int sets = in.Count(64);
    int previous = 0;  // pictures in the set before
    for (int i = 0; i < sets && in.Ok(); ++i) {
        if (i > 0 && in.Flag()) {  // told relative to the set before
            in.Flag();
            in.Ue();
            int count = 0;
            // The second flag is in the stream only when the first is 0, which is just when ||
            // reads it. After a set of 3 pictures four entries follow: 1, 01, 00, 1 leaves 3
            // pictures for the next set.
            for (int j = 0; j <= previous && in.Ok(); ++j) count += in.Flag() || in.Flag();
            previous = count;
            continue;
        }
        const int negative = in.Count(16);
        const int positive = in.Count(16);
        previous = negative + positive;
        for (int j = 0; j < previous && in.Ok(); ++j) {
            in.Ue();
            in.Flag();
        }
    }
}

// Keeps nothing, but the bitstream restriction that ParseVui wants lies behind this structure.
void SkipHrd(Reader& in, int subLayersMinus1) {
    const bool nal = in.Flag();
    const bool vcl = in.Flag();
    bool subPicture = false;
    if (nal || vcl) {
        subPicture = in.Flag();
        if (subPicture) in.Skip(19);
        in.Skip(8);
        if (subPicture) in.Skip(4);
        in.Skip(15);
    }
    for (int i = 0; i <= subLayersMinus1 && in.Ok(); ++i) {
        const bool fixedRate = in.Flag() || in.Flag();
        bool lowDelay = false;
        if (fixedRate)
            in.Ue();
        else
            lowDelay = in.Flag();
        // A low-delay sub-layer carries no count and has one buffer; otherwise the stream holds
        // the count less one.
        const int buffers = lowDelay ? 1 : in.Count(31) + 1;
        for (int kind = int(nal) + int(vcl); kind > 0; --kind) {
            for (int j = 0; j < buffers && in.Ok(); ++j) {
                in.SkipUe(subPicture ? 4 : 2);
                in.Flag();
            }
        }
    }
}

void ParseVui(Reader& in, int subLayersMinus1, HvccFields* out) {
    if (in.Flag() && in.Bits(8) == 255) in.Skip(32);  // aspect ratio
    if (in.Flag()) in.Flag();                         // overscan
    if (in.Flag()) {                                  // signal type
        in.Skip(4);
        if (in.Flag()) in.Skip(24);
    }
    if (in.Flag()) in.SkipUe(2);  // chroma location
    in.Skip(3);
    if (in.Flag()) in.SkipUe(4);  // default display window
    if (in.Flag()) {              // timing
        in.Skip(64);
        if (in.Flag()) in.Ue();
        if (in.Flag()) SkipHrd(in, subLayersMinus1);
    }
    if (in.Flag()) {  // bitstream restriction
        in.Skip(3);
        const int segmentation = in.Ue();
        // A failed read yields 0, which would win the minimum.
        if (in.Ok())
            out->minSpatialSegmentation = std::min(out->minSpatialSegmentation, segmentation);
    }
}

// Like the other two parsers, expects the reader behind the two-byte unit header. What follows the
// profile and level isn't needed and stays unread.
bool ParseVps(Reader& in, HvccFields* out) {
    in.Skip(12);
    const int subLayersMinus1 = in.Bits(3);
    out->temporalLayers = std::max(out->temporalLayers, subLayersMinus1 + 1);
    in.Skip(17);
    ParseProfileTierLevel(in, subLayersMinus1, out);
    return in.Ok();
}

bool ParseSps(Reader& in, HvccFields* out) {
    in.Skip(4);
    const int subLayersMinus1 = in.Bits(3);
    out->temporalLayers = std::max(out->temporalLayers, subLayersMinus1 + 1);
    // Not merged: this, the chroma format and the bit depths come from the last SPS.
    out->temporalIdNested = in.Bits(1);
    ParseProfileTierLevel(in, subLayersMinus1, out);
    in.Ue();  // identifier
    out->chromaFormat = in.Count(3);
    if (out->chromaFormat == 3) in.Flag();
    in.SkipUe(2);                 // size
    if (in.Flag()) in.SkipUe(4);  // conformance window
    out->bitDepthLumaMinus8 = in.Count(8);
    out->bitDepthChromaMinus8 = in.Count(8);
    const int log2MaxPicOrderLsb = in.Count(12) + 4;
    // With the flag set there are three values for each sub-layer, otherwise only one group: for
    // subLayersMinus1 = 2, three rounds or one.
    for (int i = in.Flag() ? 0 : subLayersMinus1; i <= subLayersMinus1; ++i) in.SkipUe(3);
    in.SkipUe(6);  // block sizes
    if (in.Flag() && in.Flag()) SkipScalingLists(in);
    in.Skip(2);
    if (in.Flag()) {  // PCM
        in.Skip(8);
        in.SkipUe(2);
        in.Flag();
    }
    SkipShortTermRefPicSets(in);
    if (in.Flag()) {  // long-term references
        // Each entry is a picture order value and one flag, so 8-bit values take 9 bits.
        for (int i = in.Count(32); i > 0; --i) in.Skip(log2MaxPicOrderLsb + 1);
    }
    in.Skip(2);
    if (in.Flag()) ParseVui(in, subLayersMinus1, out);
    return in.Ok();
}

bool ParsePps(Reader& in, HvccFields* out) {
    in.SkipUe(2);
    in.Skip(7);
    in.SkipUe(3);  // references and initial QP (signed, but as long)
    in.Skip(2);
    if (in.Flag()) in.Ue();
    in.SkipUe(2);
    in.Skip(4);
    const bool tiles = in.Flag();
    const bool entropySync = in.Flag();
    // 1 stands for slices, 2 for tiles, 3 for wavefronts, and 0 for mixed or unknown.
    out->parallelismType = tiles && entropySync ? 0 : entropySync ? 3 : tiles ? 2 : 1;
    return in.Ok();
}

// The units are views into the frame, which has to stay alive until Serialize has copied them.
struct UnitArray {
    int type;
    std::vector<std::span<const uint8_t>> units;
};

size_t CountOf(const std::vector<UnitArray>& arrays, int type) {
    const auto found = std::ranges::find(arrays, type, &UnitArray::type);
    return found == arrays.end() ? 0 : found->units.size();
}

std::vector<uint8_t> Serialize(HvccFields f, const std::vector<UnitArray>& arrays, bool complete) {
    if (f.minSpatialSegmentation > 4096) f.minSpatialSegmentation = 0;
    // The kind of parallelism says nothing without a segmentation, so it becomes unknown as well.
    if (f.minSpatialSegmentation == 0) f.parallelismType = 0;

    std::vector<uint8_t> out;
    // Highest byte first: put(0x0102, 2) appends 01 02.
    const auto put = [&out](uint64_t value, int bytes) {
        for (int shift = 8 * (bytes - 1); shift >= 0; shift -= 8)
            out.push_back(uint8_t(value >> shift));
    };
    put(1, 1);
    put(uint64_t(f.profileSpace << 6 | f.tier << 5 | f.profileIdc), 1);
    put(f.compatibility, 4);
    put(f.constraints, 6);
    put(uint64_t(f.level), 1);
    put(0xF000 | uint64_t(f.minSpatialSegmentation), 2);
    put(0xFC | uint64_t(f.parallelismType), 1);
    put(0xFC | uint64_t(f.chromaFormat), 1);
    put(0xF8 | uint64_t(f.bitDepthLumaMinus8), 1);
    put(0xF8 | uint64_t(f.bitDepthChromaMinus8), 1);
    put(0, 2);  // average frame rate: not known
    // The low two bits hold the size of a length prefix less one: 3 for the four bytes that
    // AppendUnit writes. One nested layer gives 8 | 4 | 3 = 0x0F.
    put(uint64_t((f.temporalLayers & 7) << 3 | f.temporalIdNested << 2 | 3), 1);
    put(arrays.size(), 1);
    for (const UnitArray& array : arrays) {
        // SEI types lie above the PPS and never get the completeness bit. A complete SPS array
        // starts with 0x80 | 33 = 0xA1.
        const bool isParamSet = array.type <= kH265NaluPps;
        put(uint64_t((complete && isParamSet) << 7 | array.type), 1);
        put(array.units.size(), 2);
        for (std::span<const uint8_t> unit : array.units) {
            put(unit.size(), 2);
            out.insert(out.end(), unit.begin(), unit.end());
        }
    }
    return out;
}

void AppendUnit(std::vector<uint8_t>& frame, std::span<const uint8_t> unit) {
    uint8_t length[4];
    WriteU32(length, uint32_t(unit.size()));
    frame.insert(frame.end(), length, length + 4);
    frame.insert(frame.end(), unit.begin(), unit.end());
}

}  // namespace

bool BuildHvcc(std::span<const uint8_t> frame, bool complete, std::vector<uint8_t>* record) {
    HvccFields fields;
    std::vector<UnitArray> arrays;
    for (std::span<const uint8_t> unit : NalUnits(frame)) {
        const int type = H265NaluType(unit);
        if (!IsH265ParameterSet(unit) && type != kPrefixSei && type != kSuffixSei) continue;
        if (unit.size() > kMaxUnit) return false;

        Reader in(unit);
        const bool forbidden = in.Flag();
        // The rest of the unit header. A unit too short to hold it fails here.
        in.Skip(15);
        if (forbidden || !in.Ok()) return false;
        if (type == kH265NaluVps && !ParseVps(in, &fields)) return false;
        if (type == kH265NaluSps && !ParseSps(in, &fields)) return false;
        if (type == kH265NaluPps && !ParsePps(in, &fields)) return false;

        auto array = std::ranges::find(arrays, type, &UnitArray::type);
        // Arrays stand in the order in which their types first appear in the frame.
        if (array == arrays.end()) array = arrays.insert(array, UnitArray{type, {}});
        array->units.push_back(unit);
    }
    // Each kind of parameter set is required; the upper bounds are the numbers of identifiers that
    // HEVC allows.
    const auto within = [&](int type, size_t max) {
        const size_t count = CountOf(arrays, type);
        return count >= 1 && count <= max;
    };
    if (!within(kH265NaluVps, 16) || !within(kH265NaluSps, 16) || !within(kH265NaluPps, 64))
        return false;
    *record = Serialize(fields, arrays, complete);
    return true;
}

// Sets the compatibility and constraint bits itself, since nothing is merged here and their start
// values would be written as all ones. The segmentation may keep its 4097, which Serialize turns
// into 0.
std::vector<uint8_t> CHevcConfig::EmptyRecord() {
    HvccFields mainProfile{.profileIdc = 1,
                           .compatibility = 0x60000000,
                           .constraints = 0,
                           .level = 93,
                           .chromaFormat = 1,
                           .temporalLayers = 1};
    return Serialize(mainProfile, {}, false);
}

CHevcConfig::Result CHevcConfig::Update(std::span<const uint8_t> frame) {
    // When a type occurs more than once, its last unit counts.
    std::span<const uint8_t> vps, sps, pps;
    for (std::span<const uint8_t> unit : NalUnits(frame)) {
        const int type = H265NaluType(unit);
        if (type == kH265NaluVps) vps = unit;
        if (type == kH265NaluSps) sps = unit;
        if (type == kH265NaluPps) pps = unit;
    }
    if (vps.empty() || sps.empty() || pps.empty()) return Result::Incomplete;

    std::vector<uint8_t> paramSets;
    // The fixed order makes the comparison below independent of the order in the frame; SEI units
    // are left out, so a change in them causes no new record.
    for (std::span<const uint8_t> unit : {vps, sps, pps}) AppendUnit(paramSets, unit);
    if (paramSets == m_paramSets) return Result::Unchanged;
    // Sets that make no record are not remembered: the next key frame tries again.
    if (!BuildHvcc(paramSets, true, &m_record)) return Result::Unchanged;
    m_paramSets = std::move(paramSets);
    return Result::Changed;
}

}  // namespace AVE
