/*
 * Packs a report for the service and reads its answer. The leading 12 bytes hold, in big-endian
 * order, their own length (2 bytes), the sizes of head and body before compression (2 and 4) and
 * the send time (4), which is filled in later without unpacking anything.
 */
#include "kernel/module/datacollector/speed_packet.h"

#include <google/protobuf/message_lite.h>
#include <zlib.h>

#include "base/encoding.h"
#include "base/log.h"
#include "kernel/module/datacollector/protocol/speed_log.pb.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "PbHelper";
constexpr uint32_t kRefused = 4200000;
constexpr uint32_t kNoAnswer = 41400003;

// Fills from the last byte backwards with the lowest bits first: 300 in two bytes becomes 01 2C.
void PutBigEndian(char* to, uint32_t value, int bytes) {
    for (int i = bytes; i-- > 0; value >>= 8) to[i] = char(value);
}

}  // namespace

std::string BuildReqFromPb(const google::protobuf::MessageLite& head,
                           const google::protobuf::MessageLite& body) {
    std::string messages;
    if (!head.SerializeToString(&messages)) return "";
    const size_t headSize = messages.size();
    if (!body.AppendToString(&messages)) return "";

    // The worst case for this input, so compress has room enough; it then puts the real length
    // into `size`, to which the packet is cut.
    uLongf size = compressBound(messages.size());
    std::string packet(kSpeedPreheadSize + size, '\0');
    const int result = compress(reinterpret_cast<Bytef*>(packet.data()) + kSpeedPreheadSize, &size,
                                reinterpret_cast<const Bytef*>(messages.data()), messages.size());
    if (result != Z_OK) {
        TV_LOG(ESYSLOG_ERROR, "[BuildReqFromPb] quality report compress failed %d.", result);
        return "";
    }
    packet.resize(kSpeedPreheadSize + size);
    PutBigEndian(&packet[0], kSpeedPreheadSize, 2);
    PutBigEndian(&packet[2], uint32_t(headSize), 2);
    PutBigEndian(&packet[4], uint32_t(messages.size() - headSize), 4);
    return packet;
}

void SetSendTime(std::string& packet, uint32_t seconds) {
    // Bytes 8 to 11 are the last of the prehead, so a shorter packet is left as it is.
    if (packet.size() >= kSpeedPreheadSize) PutBigEndian(&packet[8], seconds, 4);
}

uint32_t ParseRspFromPb(const std::string& body) {
    if (body.empty()) return 0;
    proto_speed_log::SpeedLogRsp answer;
    if (!answer.ParseFromString(body)) {
        TV_LOG(
            ESYSLOG_ERROR, "[CSpeedLogger::DoUpload] parse head error, hex:%s",
            HexEncodeToString(body.data(), uint32_t(std::min<size_t>(body.size(), 256))).c_str());
        return kNoAnswer;
    }
    TV_LOG(ESYSLOG_NOTICE, "[CSpeedLogger::DoUpload] error: %u, msg: %s", answer.code(),
           answer.message().c_str());
    // Code 7 becomes 4200007, which keeps refusals apart from other errors.
    return answer.code() == 0 ? 0 : kRefused + answer.code();
}

}  // namespace VUMO::AV
