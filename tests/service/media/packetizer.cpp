/*
 * Turns the frames of a clip into numbered packets and keeps the latest of them for resending.
 * Pack sends a frame to PackVideo or PackAudio, which write the headers and pass each packet to
 * Add. Add stores it by number and, when a group is full, has AddRepair make the error correction
 * from that group. Numbers, groups and stored packets are kept for each medium, except that the
 * old protocol draws its header numbers from one common count.
 */
#include "service/media/packetizer.h"

#include <algorithm>

#include "engine/modules/net-src/avertp-src/cauchy_code.h"
#include "service/media/wire.h"

namespace standin {
namespace {

// Stored packets of a medium. It must stay far below 65536, or a number would come round while its
// old packet is still kept.
constexpr size_t kRemembered = 4096;
constexpr int kVp8 = 3, kOpus = 2, kMp3 = 7;

// Words with the low byte first; an odd last byte on its own.
uint16_t Checksum(std::string_view bytes) {
    // The sum wraps at 16 bits. The bytes 01 02 03 give 0x0201 + 0x0003 = 0x0204.
    uint16_t sum = 0;
    for (size_t i = 0; i < bytes.size(); i += 2)
        sum += uint8_t(bytes[i]) | (i + 1 < bytes.size() ? uint8_t(bytes[i + 1]) << 8 : 0);
    return sum;
}

int RateIndex(int rate) {
    switch (rate) {
        case 8000:
            return 0;
        case 16000:
            return 1;
        case 32000:
            return 2;
        case 44100:
            return 3;
        default:
            return 4;
    }
}

int FrameSize(int audioCodec) {
    constexpr int k20Ms = 0, k1024Samples = 3, k1152Samples = 4;
    return audioCodec == kOpus ? k20Ms : audioCodec == kMp3 ? k1152Samples : k1024Samples;
}

}  // namespace

// The clip is held by reference and must outlive the packetizer.
Packetizer::Packetizer(const Clip& clip, const Options& options)
    : m_clip(clip), m_options(options) {
    Renumber(options.firstNumber);
}

void Packetizer::Renumber(uint16_t number) {
    // The reset also drops the stored packets and a half-filled group, so no group spans two ways
    // of counting.
    for (Medium* medium : {&m_audio, &m_video}) {
        *medium = {};
        medium->number = medium->mediaNumber = medium->frameNumber = number;
    }
    m_common = number;
}

uint16_t Packetizer::NextNumber(Medium& medium) {
    return m_options.isOldProtocol ? m_common++ : medium.number++;
}

std::string Packetizer::Header(int packetClass, uint16_t number) const {
    std::string out;
    Put(out, packetClass << 4, 1);
    Put(out, 0x21, 1);
    Put(out, number, 2);
    // Zeros up to the header's 12 bytes. TransportServer::Send writes the session at 5 and the
    // clock at 8.
    out.append(8, '\0');
    return out;
}

std::vector<std::string> Packetizer::Pack(const ClipFrame& frame, uint32_t ms) {
    std::vector<std::string> out;
    if (frame.isVideo)
        PackVideo(frame, ms, out);
    else
        PackAudio(frame, ms, out);
    return out;
}

void Packetizer::PackVideo(const ClipFrame& frame, uint32_t ms, std::vector<std::string>& out) {
    // Each packet of the frame names the frame's first number, which ties them together.
    const uint16_t first = m_video.mediaNumber;
    // The payload must be above zero, or the loop wouldn't advance. 2500 bytes at 1100 give
    // packets of 1100, 1100 and 300; an empty frame gives none.
    for (size_t at = 0; at < frame.data.size(); at += m_options.payload) {
        const bool isLast = at + m_options.payload >= frame.data.size();
        // Bit 0 marks the first packet, bit 1 the last, bit 2 a key frame. A key frame in a single
        // packet has 7, written as 0x70.
        const int flags = (at == 0) | isLast << 1 | frame.isKey << 2;
        std::string packet = Header(kVideo, NextNumber(m_video));
        Put(packet, m_clip.videoCodec << 2, 1);
        Put(packet, flags << 4, 1);
        Put(packet, m_video.mediaNumber, 2);
        Put(packet, ms, 4);
        Put(packet, first, 2);
        if (m_clip.videoCodec == kVp8) packet += at == 0 ? '\x10' : '\0';  // its descriptor
        packet += frame.data.substr(at, m_options.payload);
        Add(m_video, kVideo, m_video.mediaNumber++, std::move(packet), out);
    }
}

void Packetizer::PackAudio(const ClipFrame& frame, uint32_t ms, std::vector<std::string>& out) {
    // Sound isn't cut: a frame is one packet, whatever its size.
    std::string packet = Header(kAudio, NextNumber(m_audio));
    // The top two bits of this byte tell the kinds apart: 3 for sound, 0 for pictures, 1 for error
    // correction.
    Put(packet, 3 << 6 | m_clip.audioCodec, 1);
    Put(packet, ms, 4);
    Put(packet, m_audio.mediaNumber, 2);
    Put(packet, m_audio.frameNumber++, 2);
    // Rate, stereo and frame size share a byte: AAC at 44100 in stereo gives 3 << 5 | 1 << 4 | 3 =
    // 0x73.
    Put(packet,
        RateIndex(m_clip.sampleRate) << 5 | (m_clip.channels == 2) << 4 |
            FrameSize(m_clip.audioCodec),
        1);
    if (!m_clip.audioConfig.empty()) {
        // Bit 14 tells the config's length from that of the data, which follows without it. Two
        // bytes of config give 0x4002.
        Put(packet, 1 << 14 | m_clip.audioConfig.size(), 2);
        packet += m_clip.audioConfig;
    }
    Put(packet, frame.data.size(), 2);
    packet += frame.data;
    Add(m_audio, kAudio, m_audio.mediaNumber++, std::move(packet), out);
}

void Packetizer::Add(Medium& medium, int packetClass, uint16_t key, std::string packet,
                     std::vector<std::string>& out) {
    // Requests name the header's number, but in the old protocol the medium's own.
    if (!m_options.isOldProtocol) key = static_cast<uint16_t>(Get(packet, 2, 2));
    medium.sent[key] = packet;
    // One number goes for each that comes. The cast makes it wrap: key 10 drops 61450.
    medium.sent.erase(static_cast<uint16_t>(key - kRemembered));
    out.push_back(packet);
    if (m_options.isOldProtocol || m_options.fecMedia == 0) return;
    // A group may span several frames, so its repair packets come with the frame that fills it.
    medium.group.push_back(std::move(packet));
    if (static_cast<int>(medium.group.size()) == m_options.fecMedia) {
        AddRepair(medium, packetClass, out);
        medium.group.clear();
    }
}

// Each packet of the group is split in two blocks of fixed length, A with the bulk and B with the
// fields needed to rebuild it. Both are coded on their own, and a repair packet carries one coded
// block of each.
void Packetizer::AddRepair(Medium& medium, int packetClass, std::vector<std::string>& out) const {
    const bool isVideo = packetClass == kVideo;
    const size_t begin = isVideo ? 23 : 12;  // of what block A protects
    const size_t lengthB = isVideo ? 24 : 8;
    const size_t header = isVideo ? 23 : 18;
    size_t lengthA = 0;
    for (const auto& packet : medium.group) lengthA = std::max(lengthA, packet.size() - begin);
    // Rounded up to a multiple of eight, as the lengths of B are: 1101 becomes 1104.
    lengthA = (lengthA + 7) / 8 * 8;

    std::vector<std::string> a, b;
    for (const auto& packet : medium.group) {
        a.push_back(packet.substr(begin));
        a.back().resize(lengthA, '\xff');
        std::string tail = packet.substr(12, begin - 12);
        // The sum leaves out the first 12 bytes, because session and clock are written there only
        // on sending.
        Put(tail, Checksum(std::string_view(packet).substr(12)), 2);
        Put(tail, Get(packet, 2, 2), 2);
        // The filling bytes of both blocks. For sound with 100 bytes after the header and a
        // lengthA of 104 that is 104 + 8 - 100 = 12.
        Put(tail, lengthA + lengthB - (packet.size() - begin), 2);
        // The filling goes in front, so the fields end with the block: 17 of 24 bytes for
        // pictures, 6 of 8 for sound.
        b.push_back(std::string(lengthB - tail.size(), '\xff') + tail);
    }
    const auto code = [&](const std::vector<std::string>& blocks, size_t length) {
        std::vector<const uint8_t*> data;
        for (const auto& block : blocks)
            data.push_back(reinterpret_cast<const uint8_t*>(block.data()));
        std::string repair(length * m_options.fecRepair, '\0');
        AVE::CauchyEncode(data, m_options.fecRepair, length,
                          reinterpret_cast<uint8_t*>(repair.data()));
        return repair;
    };
    const std::string repairA = code(a, lengthA);
    const std::string repairB = code(b, lengthB);
    for (int i = 0; i < m_options.fecRepair; ++i) {
        // Repair packets take no number of the medium and aren't stored, so Find doesn't return
        // them.
        std::string packet = Header(packetClass, 0);
        Put(packet, 0x40, 1);
        Put(packet, Get(medium.group[0], 2, 2), 2);
        Put(packet, m_options.fecMedia, 1);
        Put(packet, m_options.fecRepair, 1);
        Put(packet, i, 1);
        // 18 bytes are written by now, which is the whole header for sound; for pictures zeros
        // fill it up to 23.
        packet.resize(header, '\0');
        packet += repairA.substr(i * lengthA, lengthA) + repairB.substr(i * lengthB, lengthB);
        out.push_back(std::move(packet));
    }
}

std::string Packetizer::Find(int packetClass, uint16_t number) const {
    const Medium& medium = packetClass == kVideo ? m_video : m_audio;
    const auto found = medium.sent.find(number);
    return found == medium.sent.end() ? std::string() : found->second;
}

}  // namespace standin
