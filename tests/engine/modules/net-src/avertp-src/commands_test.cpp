/*
 * Pins down the bytes of the transport's commands and feedback packets as the other end reads
 * them. What the builders make is compared with bytes written out by hand, while the reader of
 * session information gets a packet made here, then shortened and altered ones. A command has 12
 * bytes of packet header and 12 of command header before its body; feedback begins right after the
 * first 12.
 */
#include "engine/modules/net-src/avertp-src/commands.h"

#include <gmock/gmock.h>
#include <xxhash.h>

#include "engine/modules/net-src/avertp-src/feedback.h"

namespace AVE {
namespace {

using testing::ElementsAre;
using testing::ElementsAreArray;

// Leaves out both headers by default; the feedback test passes 12, as its packets have no command
// header.
PacketBytes Body(const PacketBytes& packet, size_t from = 24) {
    return {packet.begin() + from, packet.end()};
}

TEST(TransportCommands, StandOnTheWireAsServersReadThem) {
    const PacketBytes hello = HelloCommand(0x01020304, 0x1112131415161718, "record-client");
    // A text is preceded by its length in two bytes, and its closing zero counts. The 13 letters
    // of record-client give 0, 14, and with the 46 bytes before them the packet has 60.
    EXPECT_EQ(hello.size(), 60u);
    EXPECT_THAT(PacketBytes(hello.begin(), hello.begin() + 51),
                ElementsAre(0x10, 0x21, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0,                    // packet
                            2, 0, 0, 11, 0, 0, 0, 0, 0x27, 0x10, 0, 8,                   // command
                            0x00, 0x63, 0x70, 0x74, 0x72, 0x65, 0x76, 0x61, 1, 2, 3, 4,  //
                            0x11, 0x12, 0x13, 0x14, 0x15, 0x16, 0x17, 0x18, 0, 14, 'r', 'e', 'c',
                            'o', 'r'));

    const PacketBytes play = PlayCommand({"app", "s", "k=v"});
    EXPECT_EQ(play[12], 3);
    // An empty text still takes three bytes, 0, 1, 0: a length of one and the closing zero.
    EXPECT_THAT(Body(play), ElementsAre(0, 4, 'a', 'p', 'p', 0, 0, 1, 0, 0, 2, 's', 0, 0, 4, 'k',
                                        '=', 'v', 0, 0, 1, 0, 0xFF, 0, 0, 0, 0, 0));
    const PacketBytes publish = PublishCommand({"app", "s", "k=v"});
    // Publishing sends the same texts as playing, but without the six bytes that follow them.
    EXPECT_THAT(Body(publish), ElementsAreArray(&play[24], play.size() - 24 - 6));
    EXPECT_EQ(publish[15], 101);
    EXPECT_THAT(Body(SinkAbilityCommand(5, 20)), ElementsAre(5, 20));
    // The width takes four bytes, highest first: 2 * 256 + 128 = 640.
    EXPECT_THAT(Body(MetadataCommand(640, 1)), ElementsAre(0, 0, 2, 128, 0, 0, 0, 1, 0, 0, 0, 0));
    EXPECT_THAT(Body(ActiveVideoCommand(true, 255)), ElementsAre(1, 255));
    // Both times of the heartbeat being answered come back unchanged, ahead of the two new values.
    EXPECT_THAT(Body(HeartbeatEndCommand({.sentTime = 1, .serverTime = 2}, 3, 4)),
                ElementsAre(0, 0, 0, 1, 0, 0, 0, 2, 0, 0, 0, 3, 4));
    EXPECT_THAT(Body(CloseSessionCommand(5)),
                ElementsAre(0, 0, 0, 5, 0, 0, 0, 0, 0, 4, 'b', 'y', 'e', 0));
}

TEST(TransportCommands, SessionRequestCarriesItsChecksum) {
    const uint8_t key[] = {2, 9, 9};
    PacketBytes packet = CreateSessionCommand(
        {.a = 0xA, .c = 0xC, .d = 0xD, .nonce = 7, .helloTime = 1}, "x", 5, key);
    const uint8_t fixed[] = {0, 0,   0, 1, 0, 0, 0, 0, 0, 0, 0, 0xC, 0,   0, 0,
                             0, 0,   0, 0, 7, 0, 0, 0, 0, 0, 0, 0,   0xA, 0, 0,
                             0, 0xD, 0, 0, 0, 0, 0, 0, 0, 0, 0, 2,   'x', 0};
    EXPECT_THAT(PacketBytes(packet.begin() + 24, packet.begin() + 68), ElementsAreArray(fixed));
    // Bytes 68 to 71, between the two stretches compared, hold the checksum.
    EXPECT_THAT(Body(packet, 72), ElementsAre(0x41, 5, 3, 0, 2, 9, 9));
    const uint32_t sum = packet[68] << 24 | packet[69] << 16 | packet[70] << 8 | packet[71];
    // The sum was made while its own four bytes were 0, so they are cleared before it is made
    // again.
    std::fill_n(packet.begin() + 68, 4, 0);
    EXPECT_EQ(sum, XXH32(&packet[24], packet.size() - 24, 0));
}

TEST(TransportCommands, SessionInformationIsWholeOrRefused) {
    PacketBytes packet(43);
    packet[7] = 9;
    packet[31] = 3;                   // nonce
    packet[32] = 1, packet[35] = 10;  // address
    packet[37] = 80;                  // port
    packet[42] = 0x41;
    // Covers the 19 bytes from 24 to the end, the protocol byte included, while the checksum's own
    // place at 38 is still 0.
    const uint32_t sum = XXH32(&packet[24], 19, 0);
    for (int i = 0; i < 4; ++i) packet[38 + i] = static_cast<uint8_t>(sum >> (24 - 8 * i));
    const auto info = ReadSessionInfo(packet);
    ASSERT_TRUE(info);
    EXPECT_EQ(info->session, 9u);
    EXPECT_EQ(info->nonce, 3u);
    EXPECT_EQ(info->protocol, kProtocolCurrent);
    EXPECT_EQ(AddressText(info->address), "10.0.0.1");
    EXPECT_EQ(info->port, 80);

    for (const size_t size : {37, 39, 42})
        EXPECT_FALSE(ReadSessionInfo(std::span(packet).first(size))) << size;
    // 38 bytes end right behind the port, without checksum or protocol byte, which is how the old
    // protocol sends it. The lengths tried above match neither this form nor the full 43 bytes.
    EXPECT_EQ(ReadSessionInfo(std::span(packet).first(38))->protocol, kProtocolOld);
    // One changed bit in the nonce makes the checksum fail. This comes last, as the checks above
    // need the packet as it was.
    packet[30] ^= 1;
    EXPECT_FALSE(ReadSessionInfo(packet));
}

TEST(TransportCommands, FeedbackNamesWhatIsMissing) {
    // Each request takes five bytes: 0x0102, 1, 0 becomes 1, 2, 1, 0, 0. The newer packet puts the
    // count 2 before them and the 9 behind; the old one carries a single request and no count.
    const CRetransmitObserver::Request requests[] = {{0x0102, 1, 0}, {0x0304, 2, 1}};
    EXPECT_THAT(Body(ResendPacket(PacketClass::kVideo, requests, 9), 12),
                ElementsAre(0x80, 0, 0, 0, 200, 2, 1, 2, 1, 0, 0, 3, 4, 2, 0, 1, 9));
    EXPECT_THAT(Body(ResendPacketOld(PacketClass::kVideo, {requests, 1}, false), 12),
                ElementsAre(0x80, 0, 0, 0, 201, 1, 2, 1, 0, 0));
    // Byte 16 is the fifth behind the packet header. It tells sound from pictures, 200 here
    // against the 201 above.
    EXPECT_EQ(ResendPacketOld(PacketClass::kAudio, {requests, 1}, false)[16], 200);
    EXPECT_THAT(Body(ReceiverReport(0xFFFF, 2), 12),
                ElementsAre(0x80, 0, 0, 1, 45, 0xFF, 0xFF, 0, 2, 0, 1));
    EXPECT_EQ(BandwidthReport({}).size(), 38u);
}

}  // namespace
}  // namespace AVE
