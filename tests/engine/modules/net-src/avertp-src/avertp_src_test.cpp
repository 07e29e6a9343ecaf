/*
 * Drives a whole AveRTP source without a network: a fake connection keeps what the source sends
 * and hands it packets, and a fake server answers as the far end would. Callbacks and output pins
 * write short texts into one list, which the tests compare in order and empty as they go. Most
 * tests begin with Play(), which starts the source and sets up the session, and then deliver
 * commands or media packets built by hand. Tests run the connection's timers themselves instead of
 * waiting for them.
 */
#include "engine/modules/net-src/avertp-src/avertp_src.h"

#include <gmock/gmock.h>

#include <cstring>

#include "engine/framework/frame_limit.h"
#include "fake_connection.h"

namespace AVE {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::StartsWith;

constexpr char kUrl[] = "avertp://host/app/stream?token=1";

class TransportSource : public testing::Test {
protected:
    TransportSource() {
        m_source = std::make_unique<CAveRtpSrc>(m_status, nullptr, std::move(m_made), true);
        NetSourceCallbacks callbacks;
        callbacks.playStarted = [this](const char*, uint64_t user, const char* address,
                                       SourceType) {
            Note("started " + std::to_string(user) + " " + address);
        };
        callbacks.playEnded = [this](const char*, int reason, uint64_t,
                                     std::span<const uint8_t> text) {
            Note("ended " + std::to_string(reason) + std::string(text.begin(), text.end()));
        };
        callbacks.remoteMicOperation = [this](int off, int detail) {
            Note("mic off " + std::to_string(off) + " " + std::to_string(detail));
        };
        callbacks.remoteCameraOperation = [this](int off, int detail) {
            Note("camera off " + std::to_string(off) + " " + std::to_string(detail));
        };
        callbacks.networkQuality = [this](int first, int second) {
            Note("quality " + std::to_string(first) + " " + std::to_string(second));
        };
        callbacks.rawData = [this](std::span<const uint8_t>, uint32_t) { ++m_rawPackets; };
        m_source->SetCallbacks(callbacks);
        m_source->SetOutputPin(0, Pin("video"));
        m_source->SetOutputPin(1, Pin("audio"));
    }

    ModulePin Pin(const std::string& name) {
        return {.data =
                    [this, name](MediaFrame& frame) {
                        Note(name + " " + std::to_string(frame.sequence) + " at " +
                             std::to_string(frame.dts));
                        m_frames.emplace_back(frame.Payload().begin(), frame.Payload().end());
                        return 0;
                    },
                .format =
                    [this, name](const MediaFormat& format) {
                        char text[64];
                        snprintf(text, sizeof text, "%s format %x", name.c_str(), format.codec);
                        Note(text);
                        m_format = format;
                        return 0;
                    },
                .command =
                    [this, name](const ModuleCommand& command) {
                        Note(name + " command " + std::to_string(command.code));
                        return 0;
                    }};
    }
    void Note(const std::string& text) { m_events.push_back(text); }
    // Hands over the events and empties the list, so each check sees just what came since the one
    // before.
    std::vector<std::string> Events() { return std::exchange(m_events, {}); }

    void Play() {
        ASSERT_EQ(m_source->Start(kUrl, nullptr, 5), 0);
        m_server.Establish();
        // Takes the commands of the setup away, so that a later TakeCommands() gives only those
        // that follow.
        m_commands = m_connection->TakeCommands();
    }
    // Protocol 2.1, so that the session's information needs no checksum.
    void Deliver(PacketClass cls, std::vector<uint8_t> payload, uint32_t session) {
        PacketBytes packet = CPacketWriter(cls).Raw(payload).Take();
        // The session's number has 24 bits, highest byte first: 0x123457 becomes 0x12, 0x34, 0x57.
        packet[5] = session >> 16, packet[6] = session >> 8 & 0xFF, packet[7] = session & 0xFF;
        m_connection->Deliver(packet);
    }
    // The packet's number stands in bytes 2 and 3 and again in bytes 8 and 9. The time 0, 0, 1, 0
    // is 256 ms, which the pin gets as 2560000 in units of 100 ns. The codec sits above the two
    // lowest bits of the first byte.
    void DeliverVideo(uint8_t number, uint8_t codec = 0, uint32_t session = CFakeServer::kSession) {
        Deliver(PacketClass::kVideo,
                {uint8_t(codec << 2), 0x30, 0, number, 0, 0, 1, 0, 0, number, 0xAA, 0xBB}, session);
    }
    // Each entry has a head of two bytes, then its content. The head holds the length, and 0x40 in
    // its first byte marks a configuration instead of a frame, so 0x40, 2, 0x12, 0x10 is a
    // configuration of two bytes. The first frame of the packet has the number 7 and the time 100
    // ms, which the pin gets as 1000000.
    void DeliverAudio(std::vector<uint8_t> entries, uint8_t layout = 0x73) {
        std::vector<uint8_t> payload = {0xC0, 0, 0, 0, 100, 0, 1, 0, 7, layout};
        payload.insert(payload.end(), entries.begin(), entries.end());
        Deliver(PacketClass::kAudio, payload, CFakeServer::kSession);
    }

    NetSourceStatus m_status;
    std::unique_ptr<CFakeConnection> m_made = std::make_unique<CFakeConnection>();
    // Taken from m_made before the constructor moves that into the source, so that the tests can
    // still reach a connection which the source owns. It must not be used once m_source is gone.
    CFakeConnection* m_connection = m_made.get();
    CFakeServer m_server{*m_connection};
    std::vector<uint32_t> m_commands;
    std::vector<std::string> m_events;
    std::vector<std::vector<uint8_t>> m_frames;
    MediaFormat m_format;
    int m_rawPackets = 0;
    std::unique_ptr<CAveRtpSrc> m_source;  // last: its events use the rest
};

TEST_F(TransportSource, ConnectsToTheAddressAtHandOrThatOfTheUrl) {
    // An address given to Start replaces the url's host, but the port still comes from the url, or
    // is 8123 if the url names none.
    struct {
        const char *url, *address, *host;
        uint16_t port;
    } cases[] = {{"avertp://host/app/stream", nullptr, "host", 8123},
                 {"avertp://host/app/stream", "10.0.0.1", "10.0.0.1", 8123},
                 {"avertp://host:99/app/stream", "10.0.0.1", "10.0.0.1", 99}};
    for (const auto& c : cases) {
        EXPECT_EQ(m_source->Start(c.url, c.address, 0), 0);
        EXPECT_EQ(m_connection->Host(), c.host);
        EXPECT_EQ(m_connection->Port(), c.port);
    }
    m_source->Stop();
    // A url without a stream is refused and leaves the connection closed.
    EXPECT_LT(m_source->Start("avertp://host/app", nullptr, 0), 0);
    EXPECT_FALSE(m_connection->open);
}

TEST_F(TransportSource, PlaysAndTellsWhatTheStreamDoes) {
    // Called before Play(), so that the choice is sent during the setup, ahead of kCommandPlay.
    m_source->ActivateStream(CNetSource::kVideo, true, 0);
    Play();
    EXPECT_THAT(m_commands, ElementsAre(kCommandHello, kCommandCreateSession, kCommandHeartbeat,
                                        kCommandActiveVideo, kCommandRequestPoster, kCommandPlay));
    EXPECT_THAT(Events(), ElementsAre("video format 3001", "video command 1", "audio command 1"));

    // Camera on, microphone off for reason 9. A first status tells of both devices.
    m_server.Send(m_server.Command(kCommandPlayBegin, 3).U32(0x00000101).U8(9));
    EXPECT_THAT(Events(), ElementsAre("started 5 127.0.0.1", "camera off 0 0", "mic off 1 9",
                                      "audio command 10"));
    m_server.Send(m_server.Command(kCommandStreamStatus, 3).U32(0x00010100).U8(3));
    EXPECT_THAT(Events(),
                ElementsAre("camera off 1 3", "video command 8", "mic off 0 0", "audio command 9"));
    // Only the camera changes here, so nothing is said of the microphone again.
    m_server.Send(m_server.Command(kCommandStreamStatus, 3).U32(0x00010101));
    EXPECT_THAT(Events(), ElementsAre("camera off 0 0", "video command 7"));

    // The beginning of a stream that was not interrupted changes nothing.
    m_server.Send(m_server.Command(kCommandStreamBegin, 3));
    EXPECT_THAT(Events(), IsEmpty());
    // With an end before it the beginning does count: both pins get command 6 for the end and 5
    // for the beginning, audio first each time.
    m_server.Send(m_server.Command(kCommandStreamEnd, 3));
    m_server.Send(m_server.Command(kCommandStreamBegin, 3));
    EXPECT_THAT(Events(), ElementsAre("audio command 6", "video command 6", "audio command 5",
                                      "video command 5"));
    m_source->Stop();
    EXPECT_THAT(Events(), ElementsAre("video command 2", "audio command 2", "ended 0"));
}

TEST_F(TransportSource, TellsTheServerWhatItTakes) {
    // With key frame requests off and no call of ActivateStream, neither kCommandRequestPoster nor
    // kCommandActiveVideo is among the commands.
    m_source->SetKeyFrameRequest(false);
    Play();
    EXPECT_THAT(m_commands,
                ElementsAre(kCommandHello, kCommandCreateSession, kCommandHeartbeat, kCommandPlay));
    m_server.Send(m_server.Command(kCommandPublishBegin, 3));
    EXPECT_THAT(m_connection->TakeCommands(),
                ElementsAre(kCommandAcknowledgement, kCommandMetadata, kCommandSinkAbility));
}

TEST_F(TransportSource, HandsOnWhatTheServerSaysOfTheNetwork) {
    Play();
    Events();
    const auto deliver = [&](uint8_t number, NetworkQuality quality) {
        PacketBytes packet = NetworkQualityPacket(quality);
        // Byte 3 is the low byte of the packet's number, by which repeated and late reports are
        // told from new ones.
        packet[3] = number;
        m_server.Send(std::move(packet));
    };
    // Two of the six packets reach the callback: the second 7 is a repeat, 6 comes too late, 8
    // carries a grade and the last one is too short. All six still count as raw packets, which are
    // told of whether or not they are used.
    deliver(7, {.first = -1, .second = 5});
    deliver(7, {.first = 1});
    deliver(6, {.first = 2});
    deliver(8, {.grade = 1, .first = 3});
    deliver(9, {.first = 4});
    m_server.Send(CPacketWriter(PacketClass::kQuality).U8(0).U8(1));  // cut short
    EXPECT_THAT(Events(), ElementsAre("quality -1 5", "quality 4 0"));
    EXPECT_EQ(m_rawPackets, 6);
}

TEST_F(TransportSource, EveryEndHasItsReason) {
    const auto text = std::vector<uint8_t>{'n', 'o'};
    struct {
        const char* end;
        std::function<void()> cause;
    } cases[] = {
        {"ended 104",
         [&] {
             // The last packet sent is kCommandPlay, with which the setup ends. A 7 in its
             // acknowledgement refuses the play, which gives reason 104.
             m_server.Establish();
             m_server.Acknowledge(ReadCommandHeader(m_connection->sent.back()).number, 7);
         }},
        {"ended 105no",
         [&] {
             m_server.Establish();
             m_server.Send(m_server.Command(kCommandPlayDenied, 3).U32(1).Blob(text));
         }},
        {"ended 105",
         [&] {
             m_server.Establish();
             // The denial counts, but a text of 513 bytes isn't handed on, so the reason stands
             // alone. A denied publish ends with the same 105 as a denied play.
             m_server.Send(m_server.Command(kCommandPublishDenied, 3)
                               .U32(1)
                               .Blob(std::vector<uint8_t>(513, 'x')));
         }},
        {"ended 109",
         [&] {
             m_server.Establish();
             // No packet tells of this end; it is noticed when the timers run below.
             m_connection->closing = true;
         }},
    };
    for (const auto& c : cases) {
        m_connection->TakeCommands();
        m_source->Start(kUrl, nullptr, 0);
        c.cause();
        m_connection->RunTimers();
        // Only the last event is compared, as a start brings formats and pin commands before it.
        EXPECT_EQ(Events().back(), c.end);
    }
}

// Whoever knows the two addresses can send them, but not the session's number.
TEST_F(TransportSource, ForgedCommandsAreNotHeard) {
    // Sends, under the given session number, several commands that would end or interrupt a play.
    const auto forge = [&](uint32_t session) {
        for (const char* text : {"redirect", "forbidden"})
            for (const Command command : {kCommandPlayDenied, kCommandPublishDenied})
                m_server.Send(
                    m_server.Command(command, 3)
                        .U32(1)
                        .Blob(std::span(reinterpret_cast<const uint8_t*>(text), strlen(text))),
                    session);
        m_server.Send(m_server.Command(kCommandSessionFailed).U32(1), session);
        m_server.Send(m_server.Command(kCommandStreamEnd, 3), session);
        m_connection->RunTimers();
    };
    // Nobody denies a play that wasn't asked for.
    m_source->Start(kUrl, nullptr, 0);
    // The session isn't set up yet, so kCommandPlay hasn't gone out and there is nothing to deny.
    m_server.Send(m_server.Command(kCommandPlayDenied, 3).U32(1));
    m_connection->RunTimers();
    EXPECT_TRUE(m_connection->open);

    m_server.Establish();
    m_connection->TakeCommands();
    Events();
    for (const uint32_t session : {0u, 0x123457u, 0xFFFFFFu}) forge(session);
    EXPECT_TRUE(m_connection->open);
    EXPECT_THAT(Events(), IsEmpty());
    // Not even an acknowledgement goes back.
    EXPECT_THAT(m_connection->TakeCommands(), IsEmpty());
    // The same commands under the right number do close the connection, so it was the number that
    // kept the others out and not a mistake in how they are built.
    forge(CFakeServer::kSession);
    EXPECT_FALSE(m_connection->open);
}

TEST_F(TransportSource, VideoLeavesPacketByPacket) {
    Play();
    Events();
    DeliverVideo(1);
    EXPECT_THAT(Events(), ElementsAre("video format 200d", "video 1 at 2560000"));
    ASSERT_EQ(m_frames.size(), 1u);
    // 12 bytes of packet header and the 12 that DeliverVideo builds: the frame is the whole
    // packet.
    EXPECT_EQ(m_frames[0].size(), 24u);
    EXPECT_EQ(m_source->GetVideoCodec(), kCodecH264);
    DeliverVideo(2, 0, 0x777777);  // of another session
    DeliverVideo(2, 5);            // of no known codec
    EXPECT_THAT(Events(), IsEmpty());

    m_connection->TakeCommands();
    // A 4 after the 1 leaves 2 and 3 missing. The request goes out at once, without the timers,
    // and names 2 first, so the two packets turned down above don't count as received.
    DeliverVideo(4);
    const PacketBytes request = m_connection->sent.at(0);
    EXPECT_THAT(PacketBytes(request.begin() + 12, request.end()),
                ElementsAre(0x80, 0, 0, 0, 200, 0, 2, 1, 0, 0));

    m_source->ActivateStream(CNetSource::kVideo, false, -1);
    m_connection->RunTimers();
    EXPECT_THAT(m_connection->TakeCommands(), ElementsAre(kCommandActiveVideo));
    // The 0 switches video off, and 255 is the -1 from above as a byte.
    EXPECT_THAT(PacketBytes(m_connection->last.begin() + 24, m_connection->last.end()),
                ElementsAre(0, 255));
    Events();
    DeliverVideo(5);
    EXPECT_THAT(Events(), IsEmpty());

    NetSourceReport report;
    m_source->GetPlayStatus(report, {});
    // Of the five video packets only 1 and 4 could get to the pin, yet four are counted: the bytes
    // include packets that arrived but weren't handed on.
    EXPECT_EQ(report.bytes[NetSourceReport::kVideoBytes].bytes, 4 * 24u);
    EXPECT_EQ(report.heartbeatsSent, 1u);
}

TEST_F(TransportSource, ASenderThatLeavesOutNumbersIsNotAnsweredWithAFlood) {
    Play();
    for (int i = 0; i < 20; ++i) {
        // The high byte of the number grows by 7, so each packet is 7 * 256 = 1792 beyond the one
        // before. The 19 gaps of 1791 numbers make about 34000 missing ones.
        const auto high = uint8_t(i * 7);  // 1792 further
        Deliver(PacketClass::kVideo, {0, 0x30, high, 0, 0, 0, 1, 0, high, 0, 0xAA},
                CFakeServer::kSession);
    }
    // At least 900 packets show that gaps are still answered, and at most 5000 that the answer
    // stays far below one for each missing number.
    EXPECT_THAT(m_connection->sent.size(), testing::AllOf(testing::Ge(900), testing::Le(5000)));
}

TEST_F(TransportSource, AudioLeavesInFramesBehindItsFormat) {
    Play();
    Events();
    // The configuration was lost with the first packet; AAC can't be decoded without one.
    DeliverAudio({0, 2, 1, 2});
    EXPECT_THAT(Events(), ElementsAre("audio format 1003", "audio 7 at 1000000"));
    // Made from the layout byte 0x73 alone: AAC-LC at 44100 Hz with two channels.
    EXPECT_THAT(m_format.Config(), ElementsAre(0x12, 0x10));
    EXPECT_EQ(m_format.sampleRate, 44100);
    EXPECT_EQ(m_format.channels, 2);
    // The same configuration is no news, another one is, whatever else stays.
    DeliverAudio({0x40, 2, 0x12, 0x10, 0, 1, 1, 0, 1, 2});
    // Frame 8 begins 1024 samples after frame 7. At 44100 Hz that is 23 ms, so 100 ms become 123.
    EXPECT_THAT(Events(), ElementsAre("audio 7 at 1000000", "audio 8 at 1230000"));
    DeliverAudio({0x40, 2, 0x13, 0x90, 0, 1, 1});
    EXPECT_THAT(Events(), ElementsAre("audio format 1003", StartsWith("audio 7")));

    DeliverAudio({0, 1, 1, 0, 9, 1});  // the second frame runs past the end
    EXPECT_THAT(Events(), ElementsAre(StartsWith("audio 7")));
    // This configuration claims 9 bytes where one is left, and no frame stands before it, so
    // nothing leaves at all.
    DeliverAudio({0x40, 9, 1});
    DeliverAudio({0, 1, 1}, 0xB3);  // no such sample rate
    EXPECT_THAT(Events(), IsEmpty());
    // HE-AAC: twice the samples, half the rate inside.
    DeliverAudio({0, 1, 1}, 0x72);
    // In the terms of MPEG-4 audio: type 5, rate index 7 for the 22050 Hz inside, two channels,
    // rate index 4 for the 44100 Hz that come out, and type 2 for the sound inside.
    EXPECT_THAT(m_format.Config(), ElementsAre(0x2B, 0x92, 0x08, 0x00));
}

TEST_F(TransportSource, SoundComesBackHoweverOftenItIsSwitched) {
    Play();
    DeliverAudio({0x40, 2, 0x13, 0x90, 0, 1, 1});  // not the usual one, and not in every packet
    for (int i = 0; i < 50; ++i) {
        for (const bool active : {false, true}) {
            m_source->ActivateStream(CNetSource::kAudio, active, -1);
            m_connection->RunTimers();
        }
        Events();
        // Configurations that no frame follows are no reason to tell the format again.
        DeliverAudio({0, 1, 1, 0x40, 2, 0x12, 0x10, 0x40, 2, 0x13, 0x90, 0, 1, 1});
        // Both frames belong to 0x13, 0x90, which the source remembers across the switch; 0x12,
        // 0x10 is replaced before a frame uses it. So each round tells one format, and it has to
        // do so in all 50 rounds although format changes are limited elsewhere.
        ASSERT_THAT(Events(),
                    ElementsAre("audio format 1003", StartsWith("audio 7"), StartsWith("audio 8")))
            << i;
    }
}

TEST_F(TransportSource, LeavesOutSoundFramesThatNoEncoderMakes) {
    Play();
    Events();
    std::vector<uint8_t> entries;
    // The first frame is one byte too long, the second just fits.
    for (const int size : {kMaxSoundFrame + 1, kMaxSoundFrame}) {
        entries.insert(entries.end(), {uint8_t(size >> 8), uint8_t(size)});
        entries.resize(entries.size() + size_t(size));
    }
    DeliverAudio(entries);
    // The frame left out still takes up its number 7 and its 23 ms, so the next one keeps its
    // place in time.
    EXPECT_THAT(Events(), ElementsAre("audio format 1003", "audio 8 at 1230000"));
}

// Every format makes decoders and encoders begin anew.
TEST_F(TransportSource, AStreamMayChangeItsFormatNowAndThen) {
    Play();
    Events();
    for (int i = 0; i < 100; ++i) {
        // Sound and video both change with every packet, which would make about 200 formats if
        // each change were told.
        DeliverAudio({0, 1, 1}, i % 2 ? 0x73 : 0x93);
        DeliverVideo(uint8_t(i), i % 2 ? 0 : 2);
    }
    const auto isFormat = [](const std::string& event) {
        return event.find("format") != event.npos;
    };
    // At least 10 show that changes are still followed, at most 50 that most of them are held
    // back.
    EXPECT_THAT(std::ranges::count_if(Events(), isFormat),
                testing::AllOf(testing::Ge(10), testing::Le(50)));
}

}  // namespace
}  // namespace AVE
