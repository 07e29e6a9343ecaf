#include "engine/modules/net-src/rtmp-src/parameter_sets.h"

#include "engine/framework/log.h"
#include "engine/net/byte_order.h"

namespace AVE {
namespace {

void AppendUnit(std::vector<uint8_t>& out, std::span<const uint8_t> unit) {
    out.insert(out.end(), {0, 0, 0, 1});
    out.insert(out.end(), unit.begin(), unit.end());
}

// Cuts `count` bytes off.
bool Take(std::span<const uint8_t>& in, size_t count, std::span<const uint8_t>& part) {
    if (in.size() < count) return false;
    part = in.first(count);
    in = in.subspan(count);
    return true;
}

// A unit behind its 16-bit length.
bool TakeUnit(std::span<const uint8_t>& in, std::span<const uint8_t>& unit) {
    return Take(in, 2, unit) && Take(in, ReadU16(unit.data()), unit);
}

}  // namespace

bool ParseAvcConfig(std::span<const uint8_t> record, std::vector<uint8_t>& out) {
    out.clear();
    const auto n = static_cast<int>(record.size());
    if (n <= 5) {
        Log("[WARNING] rtmp-src: avc_dcr error [%d]\n", n);
        return false;
    }
    if ((record[5] & 0x1F) != 1) {
        Log("[WARNING] rtmp-src: avc_dcr sps_cnt error [%d]\n", record[5] & 0x1F);
        return false;
    }
    std::span<const uint8_t> rest = record.subspan(6), sps, count, pps;
    if (!TakeUnit(rest, sps) || rest.empty()) {
        Log("[WARNING] rtmp-src: avc_dcr sps error [%d]\n", n - 6);
        return false;
    }
    Take(rest, 1, count);
    if (count[0] != 1) {
        Log("[WARNING] rtmp-src: avc_dcr pps_cnt error [%d]\n", count[0]);
        return false;
    }
    const auto left = static_cast<int>(rest.size());
    if (!TakeUnit(rest, pps)) {
        Log("[WARNING] rtmp-src: avc_dcr pps error [%d]\n", left);
        return false;
    }
    if (!rest.empty())  // High profile adds fields that the decoder doesn't need
        Log("[WARNING] rtmp-src: avc_dcr pps error [%d != %d]\n", static_cast<int>(pps.size()),
            left - 2);
    AppendUnit(out, sps);
    AppendUnit(out, pps);
    return true;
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
    if (record.size() < 23) {
        Log("[WARNING] rtmp-src: hevc_dcr error len:%d\n", static_cast<int>(record.size()));
        return false;
    }
    std::span<const uint8_t> rest = record.subspan(23), header, unit;
    bool whole = true;
    for (int array = 0; whole && array < record[22]; ++array) {
        whole = Take(rest, 3, header);  // the units' type and count
        for (uint32_t i = 0; whole && i < ReadU16(&header[1]); ++i) {
            whole = TakeUnit(rest, unit);
            if (whole) AppendUnit(out, unit);
        }
    }
    if (whole) return true;
    Log("[WARNING] rtmp-src: hevc_dcr overruns its end [%d]\n", static_cast<int>(record.size()));
    out.clear();
    return false;
}

}  // namespace AVE
