/*
 * Checks the error correction of media packets from both ends, with FecPackets as a second,
 * independent description of the wire format. The encoder's output must equal what FecPackets
 * builds, and the decoder is fed with media packets and these repair packets while some media are
 * held back. Whatever the decoder returns is compared byte by byte with the packet that was lost.
 * Most groups use numbers or lengths that lie on an edge of the format.
 */
#include "engine/modules/net-src/avertp-src/fec_decoder.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cstring>
#include <ctime>

#include "engine/modules/net-src/avertp-src/cauchy_code.h"
#include "engine/modules/net-src/avertp-src/fec_encoder.h"

namespace AVE {
namespace {

using Kind = FECDecoder::Kind;
using Packets = FECDecoder::Packets;
using testing::ElementsAre;
using testing::IsEmpty;

// Lies 256 ms before the 32-bit clock wraps, so later times in the tests are smaller as plain
// numbers.
constexpr uint32_t kTime = 0xFFFFFF00;

PacketBytes MediaPacket(Kind kind, uint16_t number, size_t length, uint32_t timeMs = kTime) {
    PacketBytes packet(length);
    // The content depends on number and position, so bytes of the wrong packet or a shifted copy
    // show up in a comparison. The length must be at least 12 for the header fields below.
    for (size_t i = 12; i < length; ++i) packet[i] = static_cast<uint8_t>(number * 31 + i * i);
    packet[0] = kind == Kind::kVideo ? 0x30 : 0x20;
    packet[1] = 0x21;
    packet[2] = static_cast<uint8_t>(number >> 8);
    packet[3] = static_cast<uint8_t>(number);
    for (int i = 0; i < 4; ++i) packet[8 + i] = static_cast<uint8_t>(timeMs >> (24 - 8 * i));
    return packet;
}

// What the sender makes of a group. "body" is the length of both protected blocks together.
Packets FecPackets(Kind kind, const Packets& group, int m, size_t body) {
    // Payload starts at "from". A video packet's 11 bytes between 12 and 23 are protected too, but
    // travel at the end of the block; audio has none. "b" is the length of the second block, and
    // "header" is what precedes the first in a repair packet.
    const size_t from = kind == Kind::kVideo ? 23 : 12;
    const size_t b = kind == Kind::kVideo ? 24 : 8;
    const size_t header = kind == Kind::kVideo ? 23 : 18;
    const size_t a = body - b;
    Packets blocks;
    for (const PacketBytes& packet : group) {
        // Each packet becomes a block of the same length: payload, filling of 0xFF, the bytes from
        // 12 to "from", and a trailer of six bytes.
        PacketBytes block(body, 0xFF);
        std::copy(packet.begin() + from, packet.end(), block.begin());
        std::copy(packet.begin() + 12, packet.begin() + from, block.end() - 6 - (from - 12));
        uint32_t sum = 0;
        // Adds up 16-bit words with the low byte first, beginning at byte 12; the trailer keeps
        // the lower 16 bits of the sum, high byte first.
        for (size_t i = 12; i < packet.size(); ++i) sum += packet[i] << (i % 2 ? 8 : 0);
        // Lets the receiver find the length again. With a body of 96, a video packet of 90 bytes
        // has 67 bytes of payload and a fill of 29.
        const size_t fill = body - (packet.size() - from);
        const uint8_t trailer[] = {uint8_t(sum >> 8), uint8_t(sum),       packet[2],
                                   packet[3],         uint8_t(fill >> 8), uint8_t(fill)};
        std::copy_n(trailer, 6, block.end() - 6);
        blocks.push_back(block);
    }
    // The two parts are coded separately, each with its own length, and are joined again in the
    // repair packet.
    std::vector<const uint8_t*> blocksA, blocksB;
    for (const PacketBytes& block : blocks) {
        blocksA.push_back(block.data());
        blocksB.push_back(block.data() + a);
    }
    PacketBytes codedA(m * a), codedB(m * b);
    EXPECT_TRUE(CauchyEncode(blocksA, m, a, codedA.data()));
    EXPECT_TRUE(CauchyEncode(blocksB, m, b, codedB.data()));
    Packets packets;
    for (int i = 0; i < m; ++i) {
        PacketBytes packet(header + body);
        // The header comes from the group's first packet, and so do its time and flags. The group
        // itself is described from byte 12 on: first number, count of media packets, count of
        // repair packets and index.
        std::copy_n(group[0].begin(), 12, packet.begin());
        packet[2] = packet[3] = 0;  // not numbered
        const uint8_t fields[] = {0x40,       group[0][2], group[0][3], uint8_t(group.size()),
                                  uint8_t(m), uint8_t(i)};
        std::ranges::copy(fields, packet.begin() + 12);
        std::copy_n(&codedA[i * a], a, packet.begin() + header);
        std::copy_n(&codedB[i * b], b, packet.end() - b);
        packets.push_back(packet);
    }
    return packets;
}

TEST(FecEncoder, MakesWhatReceiversExpect) {
    for (const Kind kind : {Kind::kVideo, Kind::kAudio}) {
        Packets media;
        for (uint16_t i = 0; i < 5; ++i) media.push_back(MediaPacket(kind, 65534 + i, 90 + i, 0));
        // The longest packet has 94 bytes. For video that is 71 of payload, rounded up to 72; for
        // audio it is 82, rounded up to 88.
        const size_t body = kind == Kind::kVideo ? 24 + 72 : 8 + 88;
        EXPECT_EQ(EncodeFec(kind, media, 2), FecPackets(kind, media, 2, body));

        // No repair packets wanted, a packet without payload, or too large a group: the result is
        // empty, not partial.
        EXPECT_THAT(EncodeFec(kind, media, 0), IsEmpty());
        media[3].resize(12);
        EXPECT_THAT(EncodeFec(kind, media, 2), IsEmpty());
        EXPECT_THAT(EncodeFec(kind, Packets(250, media[0]), 6), IsEmpty());
    }
}

// A rebuilt packet is the lost one, but for the repair flag.
PacketBytes Rebuilt(PacketBytes packet) {
    packet[0] |= 8;
    return packet;
}

struct Group {
    // The lengths differ by steps of 17 bytes, so most packets need filling. The number may wrap:
    // 65534 + 2 is 0.
    Group(Kind kind, uint16_t base, int k, int m, size_t longest = 300) {
        for (int i = 0; i < k; ++i)
            media.push_back(MediaPacket(kind, base + i, longest - 17 * (i % 5)));
        const size_t fixed = kind == Kind::kVideo ? 24 : 8;
        const size_t payload = longest - (kind == Kind::kVideo ? 23 : 12);
        // Rounds the payload up to a multiple of 8. Video with 300 bytes has 277 of payload, which
        // gives 280 and a body of 304.
        fec = FecPackets(kind, media, m, fixed + (payload + 7) / 8 * 8);
    }
    Packets media;
    Packets fec;
};

TEST(FecDecoder, RebuildsWhatWasLostInAnyOrderOfArrival) {
    for (const Kind kind : {Kind::kVideo, Kind::kAudio}) {
        const Group group(kind, 65534, 3, 1);  // the numbers wrap
        std::vector<const PacketBytes*> arrived = {&group.media[0], &group.media[2], &group.fec[0]};
        // next_permutation visits all six orders only if it starts from the sorted one.
        std::ranges::sort(arrived);
        do {
            FECDecoder decoder(kind);
            Packets rebuilt;
            for (const PacketBytes* packet : arrived) {
                // Checked before each packet is added: two of the three must not yield anything
                // yet.
                EXPECT_THAT(rebuilt, IsEmpty());
                rebuilt = packet == &group.fec[0] ? decoder.AddFecPacket(*packet)
                                                  : decoder.AddMediaPacket(*packet);
            }
            EXPECT_THAT(rebuilt, ElementsAre(Rebuilt(group.media[1])));
            EXPECT_THAT(decoder.AddMediaPacket(group.media[1]), IsEmpty());
        } while (std::ranges::next_permutation(arrived).found);
    }
}

TEST(FecDecoder, RebuildsSeveralPacketsAndWholeGroups) {
    FECDecoder decoder(Kind::kVideo);
    const Group group(Kind::kVideo, 10, 10, 4);
    for (int i = 0; i < 10; ++i)
        if (i % 3 != 0) decoder.AddMediaPacket(group.media[i]);
    // Packets 0, 3, 6 and 9 are missing, so three repair packets are one too few; the fourth
    // brings back all of them at once, in order of number.
    for (int i = 0; i < 3; ++i) EXPECT_THAT(decoder.AddFecPacket(group.fec[i]), IsEmpty());
    EXPECT_THAT(decoder.AddFecPacket(group.fec[3]),
                ElementsAre(Rebuilt(group.media[0]), Rebuilt(group.media[3]),
                            Rebuilt(group.media[6]), Rebuilt(group.media[9])));

    // Nothing but error correction arrived; it also tells that nothing is enciphered.
    const Group single(Kind::kVideo, 20, 1, 2);
    EXPECT_THAT(decoder.AddFecPacket(single.fec[1]), ElementsAre(Rebuilt(single.media[0])));
    EXPECT_THAT(decoder.AddFecPacket(single.fec[0]), IsEmpty());
}

TEST(FecDecoder, PayloadMayReachIntoTheSecondBlock) {
    // The room left in the second block beside the moved bytes and the trailer: 24 - 11 - 6 = 7
    // for video and 8 - 6 = 2 for audio. The longer packet fills it to the last byte, so its fill
    // is exactly the 17 or 6 bytes at the end.
    const struct {
        Kind kind;
        size_t longer;
    } cases[] = {{Kind::kVideo, 7}, {Kind::kAudio, 2}};
    for (const auto& c : cases) {
        const size_t from = c.kind == Kind::kVideo ? 23 : 12;
        const size_t fixed = c.kind == Kind::kVideo ? 24 : 8;
        const Packets media = {MediaPacket(c.kind, 1, from + 40 + c.longer),
                               MediaPacket(c.kind, 2, from + 33)};
        const Packets fec = FecPackets(c.kind, media, 1, fixed + 40);
        for (int lost = 0; lost < 2; ++lost) {
            FECDecoder decoder(c.kind);
            decoder.AddMediaPacket(media[1 - lost]);
            EXPECT_THAT(decoder.AddFecPacket(fec[0]), ElementsAre(Rebuilt(media[lost])));
        }
    }
}

// Servers may code packets 1 and up by factors that this side doesn't know.
TEST(FecDecoder, TheFirstFecPacketMendsOneLossWhateverTheOthersHold) {
    FECDecoder decoder(Kind::kVideo);
    Group group(Kind::kVideo, 1, 4, 3);
    // Changes everything after the 23-byte header, so the packet still counts as part of the group
    // but its content fits no known factors.
    for (uint8_t& byte : std::span(group.fec[1]).subspan(23)) byte ^= 0x5A;
    for (int i = 0; i < 2; ++i) decoder.AddMediaPacket(group.media[i]);
    EXPECT_THAT(decoder.AddFecPacket(group.fec[1]), IsEmpty());
    EXPECT_THAT(decoder.AddFecPacket(group.fec[0]), IsEmpty());  // two are missing
    // Now only packet 2 is missing, and the first repair packet is enough for it, although the
    // altered one is stored too.
    EXPECT_THAT(decoder.AddMediaPacket(group.media[3]), ElementsAre(Rebuilt(group.media[2])));
}

TEST(FecDecoder, DamagedOrContradictingPacketsRebuildNothing) {
    const Group good(Kind::kAudio, 100, 3, 2);
    const auto changed = [&](size_t at, uint8_t value) {
        PacketBytes packet = good.fec[0];
        packet[at] = value;
        return packet;
    };
    // The header of an audio repair packet has 18 bytes, so 17 are too few, and 26 hold just the
    // second block. With two repair packets the valid indices are 0 and 1. The last case inverts a
    // coded byte, which only the checksum can reveal.
    const Packets bad = {
        PacketBytes(good.fec[0].begin(), good.fec[0].begin() + 17),
        PacketBytes(good.fec[0].begin(), good.fec[0].begin() + 26),  // no payload
        PacketBytes(good.fec[0].begin(), good.fec[0].end() - 1),     // odd length
        changed(15, 0),                                              // k
        changed(15, 255),
        changed(15, 193),
        changed(16, 0),  // m
        changed(17, 2),  // index
        changed(40, static_cast<uint8_t>(~good.fec[0][40])),
    };
    for (size_t i = 0; i < bad.size(); ++i) {
        FECDecoder decoder(Kind::kAudio);
        // With packets 0 and 2 present the undamaged repair packet would return packet 1, so an
        // empty result is due to the damage.
        decoder.AddMediaPacket(good.media[0]);
        decoder.AddMediaPacket(good.media[2]);
        EXPECT_THAT(decoder.AddFecPacket(bad[i]), IsEmpty()) << i;
    }
    // Mixed encipherment, and groups that overlap.
    FECDecoder decoder(Kind::kAudio);
    decoder.AddMediaPacket(good.media[0]);
    PacketBytes enciphered = good.media[2];
    enciphered[0] |= 1;
    decoder.AddMediaPacket(enciphered);
    EXPECT_THAT(decoder.AddFecPacket(good.fec[0]), IsEmpty());
    decoder.AddFecPacket(Group(Kind::kAudio, 200, 8, 1).fec[0]);
    // A group of one can be rebuilt from its repair packet alone, but number 203 lies within the
    // group from 200 to 207 that is already known.
    EXPECT_THAT(decoder.AddFecPacket(Group(Kind::kAudio, 203, 1, 1).fec[0]), IsEmpty());
}

// Each packet beyond the 60 that should do would cost another try.
TEST(FecDecoder, GroupsThatCantBeRepairedCostLittleTime) {
    FECDecoder decoder(Kind::kVideo);
    std::clock_t first = 0, beyond = 0;
    for (uint8_t group = 0; group < 4; ++group) {
        for (uint8_t i = 0; i < 190; ++i) {
            PacketBytes packet = MediaPacket(Kind::kVideo, i, 23 + 24 + 1400);
            // The second field makes the groups start at 0, 256, 512 and 768, so they don't
            // overlap. The content is not really coded, so no attempt at repair can succeed.
            std::ranges::copy(PacketBytes{0x40, group, 0, 60, 190, i}, packet.begin() + 12);
            // Processor time, so that other programs on the machine hardly disturb the comparison.
            const std::clock_t begin = std::clock();
            EXPECT_THAT(decoder.AddFecPacket(packet), IsEmpty());
            (i < 62 ? first : beyond) += std::clock() - begin;
        }
    }
    // The first 62 packets include the earliest attempts, which become possible with the 60th. The
    // other 128 may not take ten times as long, as they would if each caused a new attempt.
    EXPECT_LT(beyond, 10 * first);
}

TEST(FecDecoder, OldGroupsAndPacketsAreForgotten) {
    FECDecoder decoder(Kind::kVideo);
    const Group first(Kind::kVideo, 0, 2, 1);
    decoder.AddFecPacket(first.fec[0]);
    // A time 10001 ms later makes the decoder drop the group; otherwise the next packet would
    // complete it and packet 1 would be returned.
    decoder.AddMediaPacket(MediaPacket(Kind::kVideo, 5, 100, kTime + 10001));
    EXPECT_THAT(decoder.AddMediaPacket(first.media[0]), IsEmpty());

    // The packet waits for its group, but not for ever.
    const Group second(Kind::kVideo, 1000, 2, 1);
    // All packets carry the same time here, so only the distance in numbers counts: 1000 is still
    // kept when 1255 arrives and is gone with 1256.
    for (const int later : {255, 256}) {
        decoder.Reset();
        decoder.AddMediaPacket(second.media[0]);
        decoder.AddMediaPacket(MediaPacket(Kind::kVideo, 1000 + later, 100));
        EXPECT_EQ(decoder.AddFecPacket(second.fec[0]).size(), later == 255 ? 1u : 0u);
    }
}

}  // namespace
}  // namespace AVE
