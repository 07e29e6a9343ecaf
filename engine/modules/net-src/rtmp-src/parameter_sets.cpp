/*
 * Turns the AVC or HEVC decoder configuration record of a stream into a run of units with start
 * codes. Both parsers cut the record from front to back with the Take helpers, which check each
 * length before they use it, and pass the result through CutToLimit. Only a result over the limit
 * is walked again and reduced to its parameter sets.
 */
#include "engine/modules/net-src/rtmp-src/parameter_sets.h"

#include <utility>

#include "engine/framework/log.h"
#include "engine/net/byte_order.h"
#include "engine/video/h264_parser.h"
#include "engine/video/nal_units.h"

namespace AVE {
namespace {

// With scaling lists of their own, x264 makes 0.5 KB and x265 1.8 KB, to which it adds 2.3 KB of
// SEI.
constexpr size_t kMaxSetsBytes = 8 << 10;

void AppendUnit(std::vector<uint8_t>& out, std::span<const uint8_t> unit) {
    out.insert(out.end(), {0, 0, 0, 1});
    out.insert(out.end(), unit.begin(), unit.end());
}

// Cuts `count` bytes off.
bool Take(std::span<const uint8_t>& in, size_t count, std::span<const uint8_t>& part) {
    // On failure `in` and `part` stay as they were, which ParseAvcConfig uses to recognise a
    // missing count.
    if (in.size() < count) return false;
    part = in.first(count);
    in = in.subspan(count);
    return true;
}

// A unit behind its 16-bit length.
bool TakeUnit(std::span<const uint8_t>& in, std::span<const uint8_t>& unit) {
    // `unit` first holds the two length bytes, then the unit itself. The && makes sure that the
    // length is read only if it is there.
    return Take(in, 2, unit) && Take(in, ReadU16(unit.data()), unit);
}

bool TakeUnits(std::span<const uint8_t>& in, int count, std::vector<uint8_t>& out) {
    std::span<const uint8_t> unit;
    for (int i = 0; i < count; ++i) {
        if (!TakeUnit(in, unit)) return false;
        AppendUnit(out, unit);
    }
    return true;
}

// False, with `units` empty: the parameter sets among them are too long.
bool CutToLimit(std::vector<uint8_t>& units, bool h265) {
    // The start codes count towards the limit too, four bytes for each unit.
    if (units.size() <= kMaxSetsBytes) return true;
    // `units` is empty from here on, as a refusal must leave it. `all` has to outlive the walk,
    // whose units point into it.
    const std::vector<uint8_t> all = std::exchange(units, {});
    CStartCodeUnits walk(all);
    std::vector<uint8_t> sets;
    // Stops at the first set that passes the limit, so a huge record is not copied in full.
    for (std::span<const uint8_t> unit; sets.size() <= kMaxSetsBytes && walk.Next(&unit);) {
        while (!unit.empty() && unit.back() == 0) unit = unit.first(unit.size() - 1);  // padding
        if (unit.empty()) continue;
        if (h265 ? IsH265ParameterSet(unit) : IsH264ParameterSet(unit)) AppendUnit(sets, unit);
    }
    if (sets.size() > kMaxSetsBytes || walk.HasTooMany()) {
        LogError("[ERROR] rtmp-src: parameter sets too long, refused [%zu]\n", all.size());
        return false;
    }
    Log("[WARNING] rtmp-src: only parameter sets kept of a long header [%zu]\n", all.size());
    units = std::move(sets);
    return true;
}

}  // namespace

bool ParseAvcConfig(std::span<const uint8_t> record, std::vector<uint8_t>& out) {
    out.clear();
    const auto n = static_cast<int>(record.size());
    // Six bytes pass: `rest` is then empty, and the first set's missing length refuses the record.
    if (n <= 5) {
        Log("[WARNING] rtmp-src: avc_dcr error [%d]\n", n);
        return false;
    }
    // The sequence sets behind a 5-bit count, then the picture sets behind one of 8 bits.
    std::span<const uint8_t> rest = record.subspan(6), count;
    std::vector<uint8_t> sets;
    // The upper three bits are not part of the count: 0xE1 means one set.
    const int sequenceSets = record[5] & 0x1F;
    if (sequenceSets == 0) {
        Log("[WARNING] rtmp-src: avc_dcr sps_cnt error [%d]\n", sequenceSets);
        return false;
    }
    if (!TakeUnits(rest, sequenceSets, sets)) {
        Log("[WARNING] rtmp-src: avc_dcr sps error [%d]\n", n - 6);
        return false;
    }
    const auto left = static_cast<int>(rest.size());
    // Only a count that is present and zero ends here. A missing one leaves `count` empty and is
    // caught below.
    if (Take(rest, 1, count) && count[0] == 0) {
        Log("[WARNING] rtmp-src: avc_dcr pps_cnt error [%d]\n", count[0]);
        return false;
    }
    if (count.empty() || !TakeUnits(rest, count[0], sets)) {
        Log("[WARNING] rtmp-src: avc_dcr pps error [%d]\n", left);
        return false;
    }
    // What follows is what High profile adds; decoders don't need it.
    if (!rest.empty())
        Log("[WARNING] rtmp-src: avc_dcr pps error [%d != %d]\n",
            left - 3 - static_cast<int>(rest.size()), left - 3);
    // The sets were gathered apart, so that each return above leaves `out` empty.
    out = std::move(sets);
    return CutToLimit(out, false);
}

bool ParseHevcConfig(std::span<const uint8_t> record, std::vector<uint8_t>& out) {
    out.clear();
    if (record.empty()) {
        Log("[WARNING] rtmp-src: hevc_dcr error 0 len");
        return false;
    }
    if (record[0] != 1) {
        Log("[WARNING] rtmp-src: hevc_dcr not supprt version:%d\n", record[0]);
        return false;
    }
    // The fixed part has 23 bytes. Its last, record[22], is the number of arrays that follow.
    if (record.size() < 23) {
        Log("[WARNING] rtmp-src: hevc_dcr error len:%d\n", static_cast<int>(record.size()));
        return false;
    }
    std::span<const uint8_t> rest = record.subspan(23), header, unit;
    bool whole = true;
    for (int array = 0; whole && array < record[22]; ++array) {
        whole = Take(rest, 3, header);  // the units' type and count
        // The count stands in header[1] and header[2]. The type in header[0] is not looked at:
        // units of each type are taken, and CutToLimit sorts them only when they are too long.
        for (uint32_t i = 0; whole && i < ReadU16(&header[1]); ++i) {
            whole = TakeUnit(rest, unit);
            if (whole) AppendUnit(out, unit);
        }
    }
    if (whole) return CutToLimit(out, true);
    Log("[WARNING] rtmp-src: hevc_dcr overruns its end [%d]\n", static_cast<int>(record.size()));
    // Units went straight into `out`, so those ahead of the break must go.
    out.clear();
    return false;
}

}  // namespace AVE
