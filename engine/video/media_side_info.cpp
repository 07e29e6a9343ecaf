/*
 * Packs application messages into NAL units of a video stream and gets them out again, either as
 * SEI or as a custom H.264 unit. The builders write a 4-byte length before the unit, while the
 * parsers expect the unit without it. Payloads are written and read as they stand, and adding or
 * removing emulation prevention bytes is a separate step. Two functions at the end measure the
 * parameter sets at the start of a frame.
 */
#include "engine/video/media_side_info.h"

#include <algorithm>

#include "engine/framework/log.h"
#include "engine/video/nal_units.h"

namespace AVE {
namespace {

constexpr uint8_t kRbspStop = 0x80;

// Applications exchange some kilobytes. Longer ones are no messages: they would go on into the
// mixes of others.
constexpr size_t kMaxMessage = 1 << 16;

// Builders get the room in `size` and return the bytes written there, so a refusal leaves 0.
int Refuse(int* size) {
    *size = 0;
    return -1;
}

}  // namespace

int CMediaSideInfo::BuildSeiNalu(const uint8_t* payload, int length, int payloadType, bool h265,
                                 uint8_t* out, int* size) {
    // The 4 are header, type, last size byte and stop byte; H.265 has a second header byte. 300
    // bytes in H.264 make a unit of 305, and 309 with the length before it.
    const int nalu = length + length / 255 + 4 + (h265 ? 1 : 0);
    if (length < 0 || nalu + 4 > *size) return Refuse(size);
    *size = nalu + 4;
    WriteU32(out, uint32_t(nalu));
    out += 4;
    // The type sits above the lowest bit of the first byte. The second byte means layer 0 and the
    // lowest temporal layer.
    if (h265) {
        *out++ = kH265NaluPrefixSei << 1;
        *out++ = 1;
    } else {
        *out++ = kH264NaluSei;
    }
    *out++ = uint8_t(payloadType);
    // The size is a run of 255s and a remainder, which is written even if it is 0: 300 becomes
    // 255, 45 and 510 becomes 255, 255, 0.
    out = std::fill_n(out, length / 255, uint8_t{0xFF});
    *out++ = uint8_t(length % 255);
    out = std::copy_n(payload, length, out);
    *out = kRbspStop;
    return 0;
}

int CMediaSideInfo::BuildCustomNalu(const uint8_t* payload, int length, int kind, uint8_t* out,
                                    int* size) {
    // 4 bytes of length, 1 of header and 4 of kind.
    if (length < 0 || length + 9 > *size) return Refuse(size);
    *size = length + 9;
    WriteU32(out, uint32_t(length + 5));
    out[4] = kH264NaluCustom;
    WriteU32(out + 5, uint32_t(kind) & 0xFFFF);
    std::copy_n(payload, length, out + 9);
    return 0;
}

std::vector<uint8_t> CMediaSideInfo::InsertEmulationPrevention(std::span<const uint8_t> in) {
    std::vector<uint8_t> out;
    out.reserve(in.size() + in.size() / 2);
    int zeros = 0;
    for (const uint8_t byte : in) {
        // Keeps start codes out of the payload: 0 0 1 becomes 0 0 3 1. The count begins anew
        // behind the 3, so it never passes 2.
        if (zeros == 2 && byte <= 3) {
            out.push_back(3);
            zeros = 0;
        }
        out.push_back(byte);
        zeros = byte == 0 ? zeros + 1 : 0;
    }
    return out;
}

std::vector<uint8_t> CMediaSideInfo::RemoveEmulationPrevention(std::span<const uint8_t> in) {
    std::vector<uint8_t> out;
    out.reserve(in.size());
    int zeros = 0;
    for (const uint8_t byte : in) {
        if (zeros == 2 && byte == 3) {
            zeros = 0;
            continue;
        }
        out.push_back(byte);
        // Capped at 2, so that a 3 behind a longer run of zeros is dropped as well.
        zeros = byte == 0 ? std::min(zeros + 1, 2) : 0;
    }
    return out;
}

bool CMediaSideInfo::ParseSeiPayload(std::span<const uint8_t> nalu, bool h265, Message* out) {
    *out = {};
    const size_t header = h265 ? 2 : 1;
    // Header, type and one size byte are the least there can be.
    if (nalu.size() < header + 2 || nalu.size() > kMaxMessage) return false;
    const int payloadType = nalu[header];
    auto rest = nalu.subspan(header + 1);
    size_t size = 0;
    // Leaves one byte for the remainder, so `rest[0]` below exists even if the unit is all 255s.
    while (rest.size() > 1 && rest[0] == 0xFF) {
        size += 255;
        rest = rest.subspan(1);
    }
    size += rest[0];
    rest = rest.subspan(1);
    if (size > rest.size()) {
        LogError("[ERROR] SideInfo -- decode SEI error, len(%zu) more than nallen: %zu.\n", size,
                 rest.size());
        return false;
    }
    switch (payloadType) {
        case kSeiUnregistered:
            out->kind = kSideInfoUnregistered;
            out->subKind = 2;
            break;
        case kSeiEncoder:
            out->kind = kSideInfoEncoder;
            break;
        case kSeiUserEvent:
            out->kind = kSideInfoUser;
            out->subKind = 1;
            break;
        case kSeiInternal:
            out->kind = kSideInfoInternal;
            break;
        case kSeiUser:
            out->kind = kSideInfoUser;
            break;
        case kSeiExtended:
            out->kind = kSideInfoExtended;
            break;
        default:
            return false;
    }
    // Points into the caller's unit and must not outlive it. The stop byte and further messages
    // are left out.
    out->payload = rest.first(size);
    return true;
}

bool CMediaSideInfo::ReadSideInfoNalu(std::span<const uint8_t> nalu, int* kind,
                                      std::vector<uint8_t>* out) {
    *kind = kSideInfoNone;
    if (nalu.empty() || nalu.size() > kMaxMessage) return false;
    std::span<const uint8_t> data = nalu;
    int found = kSideInfoNalu;
    // A custom unit has its kind in the 4 bytes behind the header, and both are cut off. Another
    // unit is passed on whole.
    if (H264NaluType(nalu) == kH264NaluCustom) {
        if (nalu.size() < 5) return false;
        found = int(ReadU32(&nalu[1]));
        if (found != kSideInfoUser && found != kSideInfoInternal) return false;
        data = nalu.subspan(5);
    }
    *kind = found;
    // The kind goes before the data, so the result is 4 bytes longer.
    out->resize(4 + data.size());
    WriteU32(out->data(), uint32_t(found));
    std::copy(data.begin(), data.end(), out->begin() + 4);
    return true;
}

bool CMediaSideInfo::HoldsMessage(std::span<const uint8_t> nalu, bool h265) {
    Message message;
    if (h265)
        return H265NaluType(nalu) == kH265NaluPrefixSei && ParseSeiPayload(nalu, true, &message);
    if (H264NaluType(nalu) == kH264NaluSei) return ParseSeiPayload(nalu, false, &message);
    int kind;
    std::vector<uint8_t> data;
    // The type has to be checked first, since ReadSideInfoNalu accepts other units too.
    return H264NaluType(nalu) == kH264NaluCustom && ReadSideInfoNalu(nalu, &kind, &data);
}

void CMediaSideInfo::LogEvery200th(uint32_t count, const char* what, int channelIndex) {
    // Logs at 1, 201, 401 and so on.
    if (count % 200 == 1)
        Log("[INFO] SideInfo -- RecvMediaSideInfo %s:%d channel index:%d.\n", what, int(count),
            channelIndex);
}

int GetH264ParamSetsLength(const uint8_t* frame, int length) {
    int sets = 0;
    for (const auto nalu : NalUnits(frame, size_t(std::max(length, 0)))) {
        // Only sets at the very beginning count. Each adds its size and 4 bytes: sets of 10 and 4
        // bytes give 22.
        if (!IsH264ParameterSet(nalu)) break;
        sets += 4 + int(nalu.size());
    }
    return sets;
}

int GetH265ParamSetsLength(const uint8_t* frame, int length) {
    int sets = 0;
    for (const auto nalu : NalUnits(frame, size_t(std::max(length, 0)))) {
        if (!IsH265ParameterSet(nalu)) break;
        sets += 4 + int(nalu.size());
    }
    return sets;
}

}  // namespace AVE
