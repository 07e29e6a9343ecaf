/*
 * Turns received side-information units into buffers for the application, each with the kind in 4
 * bytes and the data behind it. One path passes on what ReadSideInfoNalu reads; the other parses
 * an SEI message, applies the prefix filter and limits the size. Both hold back the internal kind,
 * and both raise the same counter, which paces the log and feeds the statistics.
 */
#include "engine/video/media_side_info_receiver.h"

#include <algorithm>

#include "engine/framework/engine_config.h"
#include "engine/framework/log.h"
#include "engine/video/nal_units.h"

namespace AVE {
namespace {
constexpr size_t kMaxFilter = 16;
constexpr size_t kMaxPayload = 4092;  // what the application's buffer holds behind the kind
}  // namespace

CMediaSideInfoReceiver::CMediaSideInfoReceiver()
    : m_filter(GetEngineConfig().Get(config::kSideInfoFilter).substr(0, kMaxFilter)) {}

bool CMediaSideInfoReceiver::ParseSei(std::span<const uint8_t> nalu, std::vector<uint8_t>* out) {
    int kind;
    // The internal kind is turned away only after the read, so out may hold data although the
    // result is false. Go by the result.
    if (!ReadSideInfoNalu(nalu, &kind, out) || kind == kSideInfoInternal) return false;
    LogEvery200th(++m_count, "count1", m_channelIndex);
    return true;
}

bool CMediaSideInfoReceiver::ParseSeiFiltered(std::span<const uint8_t> nalu, bool h265,
                                              std::vector<uint8_t>* out) {
    Message message;
    if (!ParseSeiPayload(nalu, h265, &message) || message.kind == kSideInfoInternal) return false;

    const bool filtered = message.kind == kSideInfoUnregistered && !m_filter.empty();
    // The size test has to come first, since std::equal reads as many payload bytes as the filter
    // has.
    if (filtered && (message.payload.size() < m_filter.size() ||
                     !std::equal(m_filter.begin(), m_filter.end(), message.payload.begin(),
                                 [](char a, uint8_t b) { return uint8_t(a) == b; }))) {
        LogWithLevel(1,
                     "[WARNNING] SideInfo -- RecvMediaSideInfo SEI filter is no match, "
                     "MSG len(%zu), Filter len(%zu).\n",
                     message.payload.size() + 4, m_filter.size());
        return false;
    }
    // Too long a payload is cut, not refused: of 5000 bytes the first 4092 go out, in a buffer of
    // 4096 with the kind.
    if (message.payload.size() > kMaxPayload) {
        LogWithLevel(1, "[WARNNING] SideInfo -- SEI payload len(%zu) more than max len:%zu.\n",
                     message.payload.size(), kMaxPayload);
        message.payload = message.payload.first(kMaxPayload);
    }
    LogEvery200th(++m_count, filtered ? "count2" : "count3", m_channelIndex);
    out->resize(4 + message.payload.size());
    WriteU32(out->data(), uint32_t(message.kind));
    std::copy(message.payload.begin(), message.payload.end(), out->begin() + 4);
    return true;
}

void CMediaSideInfoReceiver::PrintStats() const {
    if (m_count)
        Log("[INFO] SideInfo -- RecvMediaSideInfo count(timming):%d channel index:%d.\n",
            int(m_count), m_channelIndex);
}

}  // namespace AVE
