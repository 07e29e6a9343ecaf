// The transport's source against a media server, over real sockets.
#include <gtest/gtest.h>

#include <map>
#include <optional>
#include <thread>

#include "engine/modules/net-src/avertp-src/avertp_src.h"
#include "engine/modules/net-src/avertp-src/connection_tcp.h"
#include "engine/modules/net-src/rtmp-src/frame_sink.h"
#include "service/media/transport_server.h"
#include "support/media_server.h"

using namespace std::chrono_literals;
using standin::TransportServer;

namespace {

// Play joins both output pins of the source to m_sink, and the tests compare what Received puts
// together from the sink with what Sent takes from the clip. A test that runs several cases on
// these members has to clear and restart them itself.
class TransportPull : public testing::Test {
protected:
    // Each codec is encoded once and its clip kept for all tests of the process. The map inserts
    // an empty clip for a new codec, and its missing frames trigger the encoding. References into
    // a std::map stay valid while other clips are added.
    static const standin::Clip& Clip(const std::string& videoCodec = "libx264") {
        static std::map<std::string, standin::Clip> made;
        standin::Clip& clip = made[videoCodec];
        if (clip.frames.empty()) {
            test::MediaServer files;  // only encodes
            clip = standin::ReadClip(files.MakeClip(
                "clip.mp4", {.seconds = 3, .videoCodec = videoCodec, .extra = {"-b:v", "1M"}}));
        }
        return clip;
    }

    static std::unique_ptr<AVE::CAveRtpSrc> MakeSource(AVE::NetSourceStatus& status, bool isTcp) {
        if (!isTcp) return std::make_unique<AVE::CAveRtpSrc>(status, nullptr);
        return std::make_unique<AVE::CAveRtpSrc>(status, nullptr,
                                                 std::make_unique<AVE::CTCPClientConn>(), false);
    }
    // Callbacks and pins are set before Start, so that nothing that comes early is missed. A
    // failing ASSERT leaves only this helper, not the test that called it.
    void Play(const TransportServer::Options& options) {
        m_source = MakeSource(m_status, options.isTcp);
        AVE::NetSourceCallbacks callbacks;
        callbacks.playEnded = [this](const char*, int reason, uint64_t, std::span<const uint8_t>) {
            m_end = reason;
        };
        m_source->SetCallbacks(callbacks);
        m_source->SetOutputPin(0, m_sink.Pin(true));
        m_source->SetOutputPin(1, m_sink.Pin(false));
        ASSERT_EQ(m_source->Start(m_server.Url("stream?token=1").c_str(), nullptr, 0), 0);
    }
    // Polls on the calling thread until the condition holds or the time is up. The steady clock
    // keeps the limit independent of changes to the system time.
    bool WaitFor(const std::function<bool()>& condition, std::chrono::seconds timeout = 20s) {
        for (const auto end = std::chrono::steady_clock::now() + timeout;
             std::chrono::steady_clock::now() < end;) {
            if (condition()) return true;
            std::this_thread::sleep_for(5ms);
        }
        return false;
    }

    // What arrived of the picture or the sound, in its order.
    std::string Received(bool isVideo) const {
        constexpr size_t kPacketHeader = 22;  // in front of a piece of the picture
        // Keyed by the signed distance from the first number seen, so late packets fall into place
        // and a repeated one replaces itself instead of adding its bytes twice.
        std::map<int16_t, std::string> pieces;
        std::optional<uint16_t> first;  // numbers may wrap
        for (const auto& frame : m_sink.Frames()) {
            if (frame.video != isVideo) continue;
            if (!first) first = frame.sequence;
            // With 65535 first, number 1 gives 2 and a late 65534 gives -1, which sorts in front.
            // This holds while all numbers lie within about 32768 of the first.
            pieces[static_cast<int16_t>(frame.sequence - *first)] = std::string(
                frame.payload.begin() + (isVideo ? kPacketHeader : 0), frame.payload.end());
        }
        std::string all;
        // A gap closes up unnoticed here; the comparison with the sent bytes fails until the
        // missing piece has come.
        for (const auto& [number, piece] : pieces) all += piece;
        return all;
    }
    static std::string Sent(const standin::Clip& clip, bool isVideo) {
        std::string all;
        for (const auto& frame : clip.frames)
            if (frame.isVideo == isVideo) all += frame.data;
        return all;
    }

    TransportServer m_server;
    AVE::NetSourceStatus m_status;
    test::FrameSink m_sink;
    // -1 until an end is reported. Atomic, so that the callback may come from another thread than
    // the test's.
    std::atomic<int> m_end{-1};
    // Declared last and so destroyed first, while the sink and m_end, which its callback writes,
    // still exist.
    std::unique_ptr<AVE::CAveRtpSrc> m_source;
};

// The clip goes on from its beginning: what is lost last, as on a loaded machine, can't be missed
// while nothing follows it.
TEST_F(TransportPull, EveryByteArrives) {
    // Not const, because the loop adds speed and repetition to each case. In the last one 36
    // packets use up the numbers from 65500 to 65535, and the times start 1024 ms below the wrap
    // at 2^32.
    struct {
        const char* what;
        TransportServer::Options options;
        const char* codec = "libx264";
    } cases[] = {
        {"UDP", {}},
        {"H.265", {}, "libx265"},
        {"error correction", {.packets = {.fecMedia = 8, .fecRepair = 2}}},
        {"TCP", {.isTcp = true}},
        {"the old protocol", {.packets = {.isOldProtocol = true}}},
        {"signature", {.token = "a token of the server"}},
        {"a foreign session first", {.echoesWrongNonceFirst = true}},
        {"lost acknowledgements", {.lostAcknowledgements = 2}},
        {"numbers and times wrap", {.packets = {.firstNumber = 65500}, .firstMs = 0xFFFFFC00}},
    };
    for (auto& c : cases) {
        SCOPED_TRACE(c.what);
        // The sink is shared by all cases; pieces of the one before would mix with the new
        // numbers.
        m_sink.Clear();
        const standin::Clip& clip = Clip(c.codec);
        c.options.speed = 3;
        c.options.isEndless = true;
        ASSERT_TRUE(m_server.Start(clip, c.options));
        Play(c.options);
        // The clip repeats, so more than one round may have arrived: the received bytes must begin
        // with the sent ones, not equal them.
        for (const bool isVideo : {true, false}) {
            EXPECT_TRUE(WaitFor([&] { return Received(isVideo).starts_with(Sent(clip, isVideo)); }))
                << (isVideo ? "picture" : "sound");
        }
        m_source->Stop();
        // Read without waiting, so the end has to be reported before Stop returns.
        EXPECT_EQ(m_end, 0);
        // TCP may take back what the server has not read when the client closes.
        if (!c.options.isTcp) {
            // The farewell is still on its way when Stop returns, so the server's count needs a
            // wait.
            EXPECT_TRUE(WaitFor([&] { return m_server.GetCounts().farewells > 0; }));
        }
        const auto counts = m_server.GetCounts();
        EXPECT_EQ(counts.badCommands, 0);
        EXPECT_EQ(counts.badSignatures, 0);
        // Cases without a token follow the one that has it and expect 0 again, so the counts must
        // start afresh with each case.
        EXPECT_EQ(counts.goodSignatures, c.options.token.empty() ? 0 : 1);
        m_server.Stop();
    }
}

TEST_F(TransportPull, ABadNetworkCostsNothing) {
    TransportServer::Options options{.packets = {.fecMedia = 10, .fecRepair = 2},
                                     .isEndless = true};
    options.network = standin::BadNetwork(0.1, 0.05, 50, 7);
    ASSERT_TRUE(m_server.Start(Clip(), options));
    Play(options);
    const std::string sent = Sent(Clip(), true);
    EXPECT_TRUE(WaitFor([&] { return Received(true).starts_with(sent); }));
    const auto counts = m_server.GetCounts();
    // Without these two checks the test would also pass on a network that lost nothing.
    EXPECT_GT(counts.resent, 0);
    EXPECT_GT(counts.lost, 10);
    RecordProperty("resent", counts.resent);
    RecordProperty("lost", counts.lost);
}

// An empty cause means that the options alone make the play fail; otherwise the play has to start
// first and is then ended by the cause.
struct EndCase {
    const char* what;
    int reason;
    TransportServer::Options options;
    std::function<void(TransportServer&, AVE::CAveRtpSrc&)> cause;  // once it plays
};

// All at once: some take their time.
TEST_F(TransportPull, EveryEndTellsItsReason) {
    const auto stopHeartbeat = [](auto& server, auto&) { server.SetAnswersHeartbeat(false); };
    const auto stopServer = [](auto& server, auto&) { server.Stop(); };
    const auto stop = [](auto&, auto& source) { source.Stop(); };
    std::vector<EndCase> cases;
    // Eight cases for each transport, so 16 plays run side by side.
    for (const bool isTcp : {false, true}) {
        const TransportServer::Options good{.isTcp = isTcp, .isEndless = true};
        // Changes the copy inside the vector, so that good stays as it is for the next case.
        const auto add = [&](const char* what, int reason, auto change) {
            cases.push_back({what, reason, good, {}});
            change(cases.back().options);
        };
        add("silent server", 101, [](auto& options) { options.answersHello = false; });
        add("no session", 102, [](auto& options) { options.givesSession = false; });
        add("session refused", 100, [](auto& options) { options.sessionError = 5; });
        add("play refused", 104, [](auto& options) { options.playResult = 7; });
        add("play denied", 105, [](auto& options) {
            options.denial = 3;
            options.denialText = "no";
        });
        cases.push_back({"heartbeat lost", 106, good, stopHeartbeat});
        // Over UDP no connection closes, and the reason is the same as for a lost heartbeat; over
        // TCP it has a number of its own.
        cases.push_back({"server gone", isTcp ? 109 : 106, good, stopServer});
        cases.push_back({"stopped", 0, good, stop});
    }

    struct Play {
        TransportServer server;
        AVE::NetSourceStatus status;
        std::atomic<bool> isPlaying{false};
        std::atomic<int> end{-1};
        std::string text;
        // Last again, so that it is gone before the members its callbacks write to.
        std::unique_ptr<AVE::CAveRtpSrc> source;
    };
    // The callbacks hold references to their Play, which must not move when the vector grows;
    // hence the pointers.
    std::vector<std::unique_ptr<Play>> plays;
    for (const EndCase& c : cases) {
        Play& play = *plays.emplace_back(std::make_unique<Play>());
        ASSERT_TRUE(play.server.Start(Clip(), c.options));
        play.source = MakeSource(play.status, c.options.isTcp);
        AVE::NetSourceCallbacks callbacks;
        callbacks.playStarted = [&play](auto...) { play.isPlaying = true; };
        callbacks.playEnded = [&play](const char*, int reason, uint64_t,
                                      std::span<const uint8_t> text) {
            // The text is stored before end, because the test reads it as soon as end is no longer
            // negative.
            play.text.assign(text.begin(), text.end());
            play.end = reason;
        };
        play.source->SetCallbacks(callbacks);
        ASSERT_EQ(play.source->Start(play.server.Url("s").c_str(), nullptr, 0), 0);
    }
    // A cause that came before the play has started could end it at an earlier stage, with another
    // reason.
    for (size_t i = 0; i < cases.size(); ++i) {
        if (!cases[i].cause) continue;
        EXPECT_TRUE(WaitFor([&] { return plays[i]->isPlaying.load(); })) << cases[i].what;
        cases[i].cause(plays[i]->server, *plays[i]->source);
    }
    for (size_t i = 0; i < cases.size(); ++i) {
        SCOPED_TRACE(std::string(cases[i].what) + (cases[i].options.isTcp ? ", TCP" : ", UDP"));
        EXPECT_TRUE(WaitFor([&] { return plays[i]->end >= 0; }));
        EXPECT_EQ(plays[i]->end, cases[i].reason);
        // Only the denied play has a text; for all others it must have stayed empty.
        EXPECT_EQ(plays[i]->text, cases[i].options.denialText);
    }
}

}  // namespace
