/*
 * Takes the media packets of a session along one path: OnPacket counts their bytes and hands them
 * by class to OnAudio or OnVideo. There error correction packets go to the medium's decoder, and
 * what it rebuilds runs through the same handlers with "rebuilt" set. Other packets feed the delay
 * and rate estimates, and Follow tells the medium's observer, whose answer may lead to
 * RequestLost. Then audio goes to its payload object and video to the pin. OnPacket has to set
 * m_now and m_arrival first, since the later steps read them.
 */
#include "engine/modules/net-src/avertp-src/media_receiver.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "engine/framework/log.h"
#include "engine/framework/media_frame.h"
#include "engine/framework/tick_ms.h"
#include "engine/modules/net-src/avertp-src/feedback.h"

namespace AVE {
namespace {

using R = NetSourceReport;

constexpr int kLayered = 1;  // codec number
constexpr int kReportIntervalMs = 500;

// The shortest packets of layered video take no part in error correction.
bool IsProtected(int codec, std::span<const uint8_t> packet) {
    // The size is tested first because the byte behind the media header is read next. Two of its
    // bits give 0 to 3: for 0x20 the count is 2, and the packet must be longer than 29 bytes.
    if (codec != kLayered || packet.size() <= kMediaHeaderSize) return true;
    const size_t count = packet[kMediaHeaderSize] >> 4 & 3;
    return packet.size() > 25 + 2 * count;
}

}  // namespace

// Unlike Restart, this also forgets the codec, the rate and the request limit, so the next video
// packet makes its format go out again. m_mediaTime runs on in both cases.
void CMediaReceiver::Reset(uint32_t now) {
    for (Medium* medium : {static_cast<Medium*>(&m_audio), static_cast<Medium*>(&m_video)}) {
        medium->fec.Reset();
        medium->observer.Reset();
    }
    m_audio.payload.Reset();
    m_bitrate.Reset();
    m_delay.Clear();
    m_videoCodec = -1;
    m_requestLimit = 1;
    m_lastReport = now;
}

void CMediaReceiver::Restart() {
    for (Medium* medium : {static_cast<Medium*>(&m_audio), static_cast<Medium*>(&m_video)}) {
        medium->fec.Reset();
        medium->observer.Clear();
    }
    m_audio.payload.Reset();
    m_delay.Clear();
}

void CMediaReceiver::SetProtocol(uint8_t version) {
    m_protocol = version;
    m_audio.observer.SetFirstNumber(0, false);
    m_video.observer.SetFirstNumber(0, true);
}

void CMediaReceiver::SetRequestLimit(int limit) {
    constexpr int kMaxRequests = 20;
    // The lower bound matters: RequestLost steps through its list by this number, and with 0 it
    // would send empty parts without getting any further.
    m_requestLimit = std::clamp(limit, 1, kMaxRequests);
}

void CMediaReceiver::SetVideoActive(bool active) {
    // Being told the same state again must not discard what the decoder and the observer have
    // gathered.
    if (m_video.active == active) return;
    m_video.active = active;
    m_video.fec.Reset();
    m_video.observer.Reset();
}

void CMediaReceiver::SetAudioActive(bool active) {
    if (m_audio.active == active) return;
    m_audio.active = active;
    m_audio.fec.Reset();
    m_audio.observer.Reset();
    m_audio.payload.RepeatFormat();
}

void CMediaReceiver::OnPacket(std::span<uint8_t> packet, uint32_t now, uint32_t arrival) {
    m_now = now;
    m_arrival = arrival;
    const PacketHeader header = ReadPacketHeader(packet);
    switch (header.cls) {
        case PacketClass::kVideo:
            m_status.CountBytes(R::kMediaBytes, packet.size(), now);
            m_status.CountBytes(header.sideInfo ? R::kFlaggedVideoBytes : R::kVideoBytes,
                                packet.size(), now);
            OnVideo(packet, false);
            break;
        case PacketClass::kAudio:
            m_status.CountBytes(R::kMediaBytes, packet.size(), now);
            m_status.CountBytes(R::kAudioBytes, packet.size(), now);
            OnAudio(packet, false);
            break;
        default:
            MeasureRate(packet, kPacketHeaderSize);
            break;
    }
}

bool CMediaReceiver::RefuseEnciphered(std::span<const uint8_t> packet) {
    if (!ReadPacketHeader(packet).enciphered) return false;
    // The limit applies to the log alone; the packet is refused either way.
    if (m_refusals.Allows()) {
        LogError("[ASSERT_RT] [%s @:%d in:%s a:%s]\n", "modules/net-src/avertp-src/media_receiver",
                 __LINE__, __func__, "0");
        LogError("[WARNING] ave_rtp_src: not support decrypt\n");
    }
    return true;
}

void CMediaReceiver::OnFec(Medium& medium, std::span<uint8_t> packet) {
    constexpr size_t kFecHeader = 18;
    m_status.CountBytes(
        medium.cls == PacketClass::kAudio ? R::kAudioRepairBytes : R::kVideoRepairBytes,
        packet.size(), m_now);
    if (packet.size() < kFecHeader) {
        if (m_refusals.Allows())
            Log(medium.cls == PacketClass::kVideo
                    ? "[WARNING] ave_rtp_src: error video fec packet [len=%zu]\n"
                    : "[WARNING] ave_rtp_src: error audio packet [len=%zu]\n",
                packet.size());
        return;
    }
    // The 0 leaves the rate out. Error correction packets of both media count toward it only while
    // the video is layered.
    MeasureArrival(packet, 0);
    if (m_videoCodec == kLayered) MeasureRate(packet, kFecHeader);
    TakeRebuilt(medium, medium.fec.AddFecPacket(packet));
}

// Marked as rebuilt, these packets are not given to the decoder a second time, nor measured as
// arrivals, since the moment of rebuilding says nothing about the network.
void CMediaReceiver::TakeRebuilt(const Medium& medium, FECDecoder::Packets packets) {
    for (PacketBytes& packet : packets)
        medium.cls == PacketClass::kAudio ? OnAudio(packet, true) : OnVideo(packet, true);
}

void CMediaReceiver::OnAudio(std::span<uint8_t> packet, bool rebuilt) {
    if (!m_audio.active) return;
    if (packet.size() <= kPacketHeaderSize) {
        if (m_refusals.Allows())
            Log("[WARNING] ave_rtp_src: error audio packet [len=%zu]\n", packet.size());
        return;
    }
    const PayloadType type = ReadPayloadType(packet);
    if (type == PayloadType::kFec) return OnFec(m_audio, packet);
    if (type == PayloadType::kReserved) return;
    // Rebuilt packets go through before the one that made rebuilding possible. Enciphered packets
    // reach the decoder too, as they are refused only afterwards.
    if (HasFec() && !rebuilt) TakeRebuilt(m_audio, m_audio.fec.AddMediaPacket(packet));
    if (RefuseEnciphered(packet) || packet.size() < kMediaHeaderSize) return;

    const PacketHeader header = ReadPacketHeader(packet);
    const AudioHeader audio = ReadAudioHeader(packet);
    if (!rebuilt) MeasureArrival(packet, kMediaHeaderSize);
    if (header.repair) m_status.CountBytes(R::kAudioRepairBytes, packet.size(), m_now);
    // The old protocol takes the number from the media header and, below, the repair flag as the
    // mark of a resent packet.
    const uint16_t number = IsOld() ? audio.number : header.number;
    Follow(m_audio,
           {.number = number,
            .mediaMs = audio.timeMs,
            .sentMs = header.timeMs,
            .resent = IsOld() ? header.repair : header.resent},
           rebuilt, number, true);
    // Follow asks only for gaps in audio itself. Video may have gone quiet, so an audio packet
    // also gives video's due requests their turn.
    if (!rebuilt) RequestLost(m_video);
    m_audio.payload.OnPacket(packet, m_mediaTime.Extend(audio.timeMs));
}

void CMediaReceiver::OnVideo(std::span<uint8_t> packet, bool rebuilt) {
    if (!m_video.active) return;
    if (packet.size() <= kPacketHeaderSize) {
        if (m_refusals.Allows())
            Log("[WARNING] ave_rtp_src: error packet [len=%zu]\n", packet.size());
        return;
    }
    const PayloadType type = ReadPayloadType(packet);
    if (type == PayloadType::kFec) return OnFec(m_video, packet);
    if (type == PayloadType::kReserved) return;
    if (packet.size() < kMediaHeaderSize) {
        if (m_refusals.Allows())
            Log("[WARNING] ave_rtp_src: error video packet [len=%zu]\n", packet.size());
        return;
    }
    const VideoHeader video = ReadVideoHeader(packet);
    // Other types that get this far are followed and sent on, but they skip the decoder, can't
    // start a stream of the old protocol and don't prompt requests for audio.
    const bool plain = type == PayloadType::kMedia;
    if (plain && HasFec() && !rebuilt && IsProtected(video.codec, packet))
        TakeRebuilt(m_video, m_video.fec.AddMediaPacket(packet));
    if (RefuseEnciphered(packet)) return;
    if (IsOld() && video.codec == kLayered) {
        if (m_refusals.Allows())
            Log("[Warning] ave_rtp_src: base protocal version unsupport multilater payload.\n");
        return;
    }
    // The format must leave before the first packet of its codec. For a packet turned away here
    // Follow isn't reached, so the observer doesn't learn that it came.
    if (video.codec != m_videoCodec && !SendVideoFormat(video.codec)) return;

    const PacketHeader header = ReadPacketHeader(packet);
    if (header.repair) m_status.CountBytes(R::kVideoRepairBytes, packet.size(), m_now);
    if (!rebuilt) MeasureArrival(packet, kMediaHeaderSize);
    const uint16_t number = IsOld() ? video.number : header.number;
    // The frame's own numbers also count layers that are not sent.
    const int intoFrame = video.codec == kLayered ? 0 : video.number - video.firstNumber;
    // The start of the frame is counted back from this number: 1000 with video.number 52 and
    // firstNumber 50 gives 998. The cast keeps that right across a wrap: 1 and 65535 in their
    // place give 998 as well.
    Follow(m_video,
           {.number = number,
            .mediaMs = video.timeMs,
            .sentMs = header.timeMs,
            .resent = IsOld() ? header.repair : header.resent},
           rebuilt, static_cast<uint16_t>(number - intoFrame), plain);
    if (plain && !rebuilt) RequestLost(m_audio);

    MediaFrame frame;
    frame.dts = frame.pts = m_mediaTime.Extend(video.timeMs) * kMs;  // the same for all pieces
    frame.flags = kFramePacket | kFrameTimed;
    // This is the media header's number, which in newer protocols is not the one that the observer
    // follows.
    frame.sequence = video.number;
    frame.planes[0] = {.data = packet.data(), .length = static_cast<int32_t>(packet.size())};
    m_videoPin.Send(frame);
}

int CMediaReceiver::EngineCodec(int videoCodec) {
    // The index is the transport's number, so the order is fixed, and kLayered has to match the
    // place of kCodecH264Layered. A 4 gives -1.
    constexpr int kCodecs[] = {kCodecH264, kCodecH264Layered, kCodecH265, kCodecVp8};
    const bool known = videoCodec >= 0 && videoCodec < static_cast<int>(std::size(kCodecs));
    return known ? kCodecs[videoCodec] : -1;
}

bool CMediaReceiver::SendVideoFormat(int codec) {
    // Tested before the limit, so that unknown numbers use up none of the allowed changes.
    if (EngineCodec(codec) < 0) {
        if (m_refusals.Allows()) LogError("[ERROR] ave_rtp_src: unknown video codec: %d.\n", codec);
        return false;
    }
    if (!m_videoFormats.Allows()) {
        if (m_refusals.Allows())
            Log("[Warning] ave_rtp_src: video codec changes too often, pictures are left out\n");
        return false;
    }
    // Set only after both checks, so a refused codec is tried again with its next packet.
    m_videoCodec = codec;
    MediaFormat format;
    format.SetVideo(EngineCodec(codec), 0, 0);
    m_videoPin.Send(format);
    return true;
}

// A "header" of 0 leaves the rate alone.
void CMediaReceiver::MeasureArrival(std::span<const uint8_t> packet, size_t header) {
    // The time of arrival counts here, not m_now: waiting inside this machine is no delay of the
    // network.
    m_delay.Update(ReadPacketHeader(packet).timeMs, m_arrival, m_link.RoundTrip());
    if (header > 0) MeasureRate(packet, header);
}

void CMediaReceiver::MeasureRate(std::span<const uint8_t> packet, size_t header) {
    const auto estimate = m_bitrate.Update({.sentMs = ReadPacketHeader(packet).timeMs,
                                            .now = m_arrival,
                                            .length = static_cast<int>(packet.size()),
                                            .payload = static_cast<int>(packet.size() - header)},
                                           m_link.Loss());
    if (estimate) m_link.Send(BandwidthReport(*estimate));
}

void CMediaReceiver::Follow(Medium& medium, CRetransmitObserver::Arrival arrival, bool rebuilt,
                            uint16_t frameStart, bool mayStart) {
    using Result = CRetransmitObserver::Result;
    arrival.now = m_now;
    // With the old protocol a rebuilt packet is passed off as an ordinary arrival.
    arrival.rebuilt = rebuilt && !IsOld();
    const Result result = IsOld() ? medium.observer.UpdateOld(arrival, frameStart, mayStart)
                                  : medium.observer.Update(arrival, frameStart);
    if (result == Result::kAsk) RequestLost(medium);
    // What the decoder has gathered belongs to the numbers before the restart and must not be
    // mixed with the new ones.
    if (result == Result::kRestarted) medium.fec.Reset();
    if (!IsOld()) ReportReceived();
}

void CMediaReceiver::RequestLost(Medium& medium) {
    const SmoothedMs& rtt = m_link.RoundTrip().Smoothed();
    const uint8_t loss = m_link.Loss();
    const auto requests =
        medium.observer.DueRequests(m_now, {.rttMs = rtt.valueMs,
                                            .rttDeviation = rtt.deviationMs,
                                            .delayMs = m_delay.Delay().valueMs,
                                            .delayDeviation = m_delay.Delay().deviationMs,
                                            .loss = loss,
                                            .overused = m_bitrate.Overused()});
    // Long lists are split: 45 requests with a limit of 20 leave as 20, 20 and 5. The size is
    // tested first, so an empty list takes nothing from the rate limit. Once that refuses, the
    // rest of the list is not sent in this round.
    for (size_t i = 0; i < requests.size() && m_requests.Allows(); i += m_requestLimit) {
        const auto part =
            std::span(requests).subspan(i, std::min(m_requestLimit, requests.size() - i));
        m_link.Send(IsOld() ? ResendPacketOld(medium.cls, part, medium.observer.Started())
                            : ResendPacket(medium.cls, part, loss));
    }
}

void CMediaReceiver::ReportReceived() {
    // No timer drives this. Follow calls it, so reports are at least 500 ms apart and cease when
    // no media arrives.
    if (m_protocol < kProtocolCurrent || ElapsedMs(m_lastReport, m_now) < kReportIntervalMs) return;
    m_lastReport = m_now;
    m_link.Send(ReceiverReport(m_audio.observer.Complete(), m_video.observer.Complete()));
}

}  // namespace AVE
