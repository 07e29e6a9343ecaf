/*
 * Plays the server's side against a CCSConn over a fake connection and checks how a session is set
 * up, measured, kept alive and ended. The fixture owns the clock: Pass moves it on and runs the
 * connection's timers, and TakeCommands tells what the session has sent since it was last asked.
 * CFakeServer answers by hand, so a test decides which replies come, when, and under which
 * session. The session reports through its events, which count or note the alarm. Tests about
 * later commands first take those of the handshake away.
 */
#include "engine/modules/net-src/avertp-src/session.h"

#include <gmock/gmock.h>

#include "engine/modules/net-src/avertp-src/ecdsa_signer.h"
#include "fake_connection.h"

namespace AVE {
namespace {

using testing::Each;
using testing::ElementsAre;
using testing::IsEmpty;
using Alarm = CCSConn::Alarm;

class TransportSession : public testing::Test {
protected:
    // May run more than once in a test. The session owns the connection, so m_connection is good
    // only as long as that session lives.
    void Start(bool repeatCommands = true) {
        auto connection = std::make_unique<CFakeConnection>();
        m_connection = connection.get();
        m_server.emplace(*m_connection);
        m_session = std::make_unique<CCSConn>(
            std::move(connection),
            CCSConn::Events{
                .established = [this](const SessionInfo&) { ++m_established; },
                .failed = [this](Alarm alarm) { m_alarm = alarm; },
                .closed = [this] { ++m_closed; },
                .media = [](auto) {},
            },
            CCSConn::Settings{.repeatCommands = repeatCommands, .clock = [this] { return m_now; }});
        m_session->Start("host", 1, "test");
    }
    // Until the time has passed or the connection is closed.
    std::vector<uint32_t> Pass(int ms) {
        // Compares with != because m_now wraps 256 ms into a test; with < a Pass across the border
        // would end at once. For that ms has to be a multiple of 10, or the steps miss the end.
        for (const uint32_t end = m_now + ms; m_now != end && m_connection->open;) {
            m_now += 10;
            m_connection->RunTimers();
        }
        return m_connection->TakeCommands();
    }

    uint32_t m_now = 0xFFFFFF00;  // wraps
    CFakeConnection* m_connection = nullptr;
    std::optional<CFakeServer> m_server;
    int m_established = 0;
    int m_closed = 0;
    std::optional<Alarm> m_alarm;
    std::unique_ptr<CCSConn> m_session;  // last: its events use the rest
};

TEST_F(TransportSession, ASilentServerEndsIt) {
    for (const bool repeat : {true, false}) {
        m_alarm.reset();
        m_closed = 0;
        Start(repeat);
        const uint32_t begin = m_now;
        const auto commands = Pass(5000);
        // One hello about every 100 ms makes 21 before it gives up. Without repeats the first
        // stays alone, yet the wait is as long.
        EXPECT_EQ(std::ranges::count(commands, kCommandHello), repeat ? 21 : 1);
        EXPECT_EQ(m_alarm, Alarm::kNoHello);
        EXPECT_NEAR(ElapsedMs(begin, m_now), 2100, 250);
        EXPECT_EQ(m_closed, 1);
    }
}

TEST_F(TransportSession, ASessionThatIsNotGivenEndsIt) {
    Start();
    m_server->ReadHello(m_connection->sent[0]);
    EXPECT_THAT(Pass(750), Each(kCommandHello));
    // The argument makes the answer name another client, so no session is asked for.
    // SendSession(1) below likewise establishes nothing.
    m_server->SendHello(1);  // for somebody else
    EXPECT_THAT(m_connection->TakeCommands(), IsEmpty());
    m_server->SendHello();
    EXPECT_THAT(m_connection->TakeCommands(), ElementsAre(kCommandCreateSession));
    m_server->SendSession(1);
    EXPECT_EQ(m_established, 0);
    const auto commands = Pass(10000);
    EXPECT_NEAR(std::ranges::count(commands, kCommandCreateSession), 43, 1);
    EXPECT_EQ(m_alarm, Alarm::kNoSession);
}

// A refusal doesn't say whom it answers, so that anybody can send it.
TEST_F(TransportSession, ASessionThatIsGivenCountsMoreThanARefusal) {
    const auto refuse = [&] { m_server->Send(m_server->Command(kCommandSessionFailed).U32(5)); };
    constexpr int kWayMs = 300;
    for (const bool isForged : {true, false}) {
        Start();
        m_established = m_closed = 0;
        m_server->ReadHello(m_connection->sent[0]);
        refuse();  // nothing was asked for yet
        Pass(kWayMs);
        m_server->SendHello();
        // The hello was answered after 300 ms. For another 300 ms refusals come every 10 ms, and
        // none may close the connection, as the real session could still be on its way.
        for (int ms = 0; ms < kWayMs; ms += 10) refuse(), Pass(10);
        EXPECT_TRUE(m_connection->open);
        if (isForged) m_server->SendSession();
        const uint32_t begin = m_now;
        Pass(2000);
        EXPECT_EQ(m_established, isForged);
        EXPECT_EQ(m_closed, !isForged);
        // Pass returns early once the connection closes, so the time tells when the refusal was
        // believed: within 900 ms if no session came, not at all in the 2000 ms otherwise.
        EXPECT_LE(ElapsedMs(begin, m_now), isForged ? 2000 : 900);
        EXPECT_EQ(m_alarm, std::nullopt);
    }
}

TEST_F(TransportSession, HeartbeatsMeasureTheWayAndKeepTheSession) {
    Start();
    m_server->Establish();
    EXPECT_EQ(m_established, 1);
    EXPECT_THAT(m_connection->TakeCommands(),
                ElementsAre(kCommandHello, kCommandCreateSession, kCommandHeartbeat));
    m_server->SendHello();  // the answer to an earlier hello
    EXPECT_THAT(m_connection->TakeCommands(), IsEmpty());

    // A packet now carries the session.
    m_session->SendCommand(ActiveAudioCommand(true));
    EXPECT_EQ(ReadPacketHeader(m_connection->sent.back()).session, CFakeServer::kSession);

    // The reply echoes the time at which the heartbeat left. Moving m_now without running timers
    // makes the round trip exactly rttMs and keeps other commands out.
    for (const int rttMs : {20, 20, 200}) {
        const uint32_t sent = m_now;
        m_now += rttMs;
        m_server->Send(m_server->Command(kCommandHeartbeatReply).U32(sent).U32(5).U8(0));
        m_connection->TakeCommands();
        EXPECT_EQ(ReadCommandHeader(m_connection->last).command, uint32_t{kCommandHeartbeatEnd});
    }
    EXPECT_EQ(m_session->RoundTrip().LastMs(), 200);
    // The two samples of 20 leave the value at 20; the one of 200 moves it by 72 of the 180
    // between them, to 92.
    EXPECT_NEAR(m_session->RoundTrip().Smoothed().valueMs, 92, 0.1);
    // A time that can't be an echo is left out.
    m_server->Send(m_server->Command(kCommandHeartbeatReply).U32(m_now + 1000).U32(5).U8(0));
    EXPECT_EQ(m_session->RoundTrip().Samples(), 3u);

    const uint32_t begin = m_now;
    Pass(20000);
    EXPECT_EQ(m_alarm, Alarm::kNoHeartbeat);
    // No reply comes any more, so Pass stops where the session gives up, 10 to 12 seconds on.
    EXPECT_NEAR(ElapsedMs(begin, m_now), 11000, 1000);
}

TEST_F(TransportSession, AServerThatForgotItEndsIt) {
    Start();
    m_server->Establish();
    for (int second = 0; second < 20 && m_connection->open; ++second) {
        // From second 5 on the replies name a foreign session and must not count as signs of life.
        const uint32_t session = second < 5 ? CFakeServer::kSession : 0xFFFFFF;
        m_server->Send(m_server->Command(kCommandHeartbeatReply).U32(m_now).U32(5).U8(0), session);
        Pass(1000);
        // 13 seconds have passed here and the last reply of its own came at 4, so 9 seconds of
        // silence are still borne.
        if (second == 12) {
            EXPECT_TRUE(m_connection->open);
        }
    }
    EXPECT_EQ(m_alarm, Alarm::kNoHeartbeat);
}

TEST_F(TransportSession, AProcessThatStoodStillEndsIt) {
    Start();
    m_server->Establish();
    // One leap between two timer runs, longer than the heartbeat limit, is put down to the process
    // itself and not to the server.
    m_now += 12000;
    m_connection->RunTimers();
    EXPECT_EQ(m_alarm, Alarm::kFrozen);
}

TEST_F(TransportSession, CommandsAreRepeatedUntilTheyAreAcknowledged) {
    Start();
    m_server->Establish();
    m_connection->TakeCommands();
    std::vector<int> results;
    const auto send = [&](size_t extra = 0) {
        const std::string text(extra, 'x');
        m_session->SendCommand(PlayCommand({text, text, ""}),
                               [&](int result) { results.push_back(result); });
    };
    const auto countPlays = [](const auto& commands) {
        return std::ranges::count(commands, kCommandPlay);
    };
    send();
    // The command goes out at once and is repeated once within 250 ms.
    EXPECT_EQ(countPlays(Pass(250)), 2);
    m_server->Acknowledge(ReadCommandHeader(m_connection->last).number, 7);
    EXPECT_THAT(results, ElementsAre(7));
    EXPECT_EQ(countPlays(Pass(500)), 0);

    // Two texts of 700 bytes. The callback gets its result before SendCommand returns, without
    // waiting for the server.
    send(700);  // would not fit a datagram
    EXPECT_THAT(results, ElementsAre(7, CCSCmdSender::kTooLong));

    send();
    // Stopping answers the command that still waits, so its callback isn't left without a result.
    m_session->Stop();
    EXPECT_THAT(results, ElementsAre(7, CCSCmdSender::kTooLong, CCSCmdSender::kReset));
}

TEST_F(TransportSession, ARepeatedCommandActsOnceAndIsAcknowledgedAgain) {
    int calls = 0;
    Start();
    m_session->Register(kCommandStreamBegin, [&](auto) { ++calls; });
    m_server->Establish();
    m_connection->TakeCommands();
    // The bytes are taken once and sent twice, so both carry the same number. The second gets its
    // acknowledgement too, since the first one may have been lost.
    PacketBytes command = m_server->Command(kCommandStreamBegin, 3).Take();
    for (int i = 0; i < 2; ++i) m_server->Send(command);
    EXPECT_EQ(calls, 1);
    EXPECT_THAT(m_connection->TakeCommands(),
                ElementsAre(kCommandAcknowledgement, kCommandAcknowledgement));
    EXPECT_EQ(ReadCommandHeader(m_connection->last).number, ReadCommandHeader(command).number);
}

TEST_F(TransportSession, AFloodOfCommandsIsNotWorkedThrough) {
    int calls = 0;
    Start();
    m_session->Register(kCommandStreamBegin, [&](auto) { ++calls; });
    m_server->Establish();
    m_connection->TakeCommands();
    // Sends 1000 commands while the clock stands still and returns how many the session sent in
    // answer.
    const auto flood = [&](uint32_t command, int type) {
        for (int i = 0; i < 1000; ++i)
            m_server->Send(m_server->Command(command, type).U32(m_now).U16(1).U16(0));
        return m_connection->TakeCommands().size();
    };
    for (const uint32_t command :
         {uint32_t{kCommandStreamBegin}, uint32_t{kCommandServerHello}, 9u})
        EXPECT_LE(flood(command, 3), 100u) << command;
    EXPECT_LE(flood(kCommandAuthRequest, 2), 100u);
    // The lower bound matters as well: an ordinary burst of 20 has to get through.
    EXPECT_THAT(calls, testing::AllOf(testing::Ge(20), testing::Le(100)));
    // One kind doesn't keep out another.
    EXPECT_THAT(flood(kCommandHeartbeatReply, 2),
                testing::AllOf(testing::Ge(20), testing::Le(100)));
}

TEST_F(TransportSession, ProvesThatItHoldsItsKey) {
    Start();
    m_server->Establish();
    // sent[0] is the hello and sent[1] asks for the session; its last 17 bytes are the public key.
    const PacketBytes create = m_connection->sent[1];
    const std::span key = std::span(create).last(17);

    const auto ask = [&](size_t tokenSize) {
        m_connection->TakeCommands();
        const PacketBytes token(tokenSize, 0x55);
        m_server->Send(
            m_server->Command(kCommandAuthRequest).U32(0x0A000001).U16(5000).Blob(token));
        return m_connection->TakeCommands();
    };
    EXPECT_THAT(ask(4), ElementsAre(kCommandAuthReply));
    // A reference, and signature below looks into the same bytes, so the checks have to come
    // before the next ask replaces them.
    const PacketBytes& reply = m_connection->last;
    ASSERT_EQ(reply.size(), 24u + 8 + 4 + 2 + 33);
    // Address and port with the high byte first, the token behind its length, then the signature's
    // length of 33 and its first byte. Lengths have the low byte first.
    const uint8_t begin[] = {10, 0, 0, 1, 0x13, 0x88, 4, 0, 0x55, 0x55, 0x55, 0x55, 33, 0, 0x10};
    EXPECT_TRUE(std::ranges::equal(std::span(reply).subspan(24, sizeof begin), begin));
    // What is signed differs in order from what is sent: the token leads, address and port follow
    // with their low bytes first, and zeros fill it up to 16.
    const PacketBytes value = {0x55, 0x55, 0x55, 0x55, 1, 0, 0, 10, 0x88, 0x13, 0, 0, 0, 0, 0, 0};
    const auto signature = std::span(reply).last(33);
    CEasyECDSA server;
    ASSERT_TRUE(server.SetPublicKey(key));
    EXPECT_TRUE(server.Verify(value, signature));
    EXPECT_FALSE(server.Verify(PacketBytes(16), signature));

    // 42 bytes of token make 48 with address and port. One byte more gets no answer.
    EXPECT_THAT(ask(42), ElementsAre(kCommandAuthReply));
    for (const size_t tooLong : {43, 49}) EXPECT_THAT(ask(tooLong), IsEmpty()) << tooLong;
}

}  // namespace
}  // namespace AVE
