// The transport's source against a media server, over real sockets.
#include <gtest/gtest.h>

#include <map>
#include <thread>

#include "engine/modules/net-src/avertp-src/avertp_src.h"
#include "engine/modules/net-src/avertp-src/connection_tcp.h"
#include "engine/modules/net-src/rtmp-src/frame_sink.h"
#include "service/media/transport_server.h"
#include "support/media_server.h"

using namespace std::chrono_literals;
using standin::TransportServer;

namespace {

class TransportPull : public testing::Test {
protected:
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

    void Play(const TransportServer::Options& options) {
        std::unique_ptr<AVE::CClientConn> connection;
        m_source = options.isTcp
                       ? std::make_unique<AVE::CAveRtpSrc>(
                             m_status, nullptr, std::make_unique<AVE::CTCPClientConn>(), false)
                       : std::make_unique<AVE::CAveRtpSrc>(m_status, nullptr);
        AVE::NetSourceCallbacks callbacks;
        callbacks.playEnded = [this](const char*, int reason, uint64_t, std::span<const uint8_t>) {
            m_end = reason;
        };
        m_source->SetCallbacks(callbacks);
        m_source->SetOutputPin(0, m_sink.Pin(true));
        m_source->SetOutputPin(1, m_sink.Pin(false));
        ASSERT_EQ(m_source->Start(m_server.Url("stream?token=1").c_str(), nullptr, 0), 0);
    }
    bool WaitFor(const std::function<bool()>& condition, std::chrono::seconds timeout = 20s) {
        for (const auto end = std::chrono::steady_clock::now() + timeout;
             std::chrono::steady_clock::now() < end;) {
            if (condition()) return true;
            std::this_thread::sleep_for(5ms);
        }
        return false;
    }

    // What arrived of the picture, in its order; a packet's piece follows its header of 22 bytes.
    std::string Picture() const {
        std::map<uint16_t, std::string> pieces;
        for (const auto& frame : m_sink.Frames())
            if (frame.video)
                pieces[frame.sequence] =
                    std::string(frame.payload.begin() + 22, frame.payload.end());
        std::string all;
        for (const auto& [number, piece] : pieces) all += piece;
        return all;
    }
    std::string Sound() const {
        std::map<uint16_t, std::string> pieces;
        for (const auto& frame : m_sink.Frames())
            if (!frame.video)
                pieces[frame.sequence] = std::string(frame.payload.begin(), frame.payload.end());
        std::string all;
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
    std::atomic<int> m_end{-1};
    std::unique_ptr<AVE::CAveRtpSrc> m_source;
};

TEST_F(TransportPull, EveryByteArrives) {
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
        m_sink.Clear();
        const standin::Clip& clip = Clip(c.codec);
        c.options.speed = 3;
        ASSERT_TRUE(m_server.Start(clip, c.options));
        Play(c.options);
        const size_t picture = Sent(clip, true).size();
        EXPECT_TRUE(
            WaitFor([&] { return m_server.Finished() == 1 && Picture().size() >= picture; }));
        // Pieces are compared in the order of their numbers, which wraps in the last case.
        if (c.options.packets.firstNumber < 1000) {
            EXPECT_EQ(Picture(), Sent(clip, true));
            EXPECT_EQ(Sound(), Sent(clip, false));
        } else {
            EXPECT_EQ(Picture().size(), picture);
            EXPECT_EQ(Sound().size(), Sent(clip, false).size());
        }
        m_source->Stop();
        EXPECT_EQ(m_end, 0);
        // TCP may take back what the server has not read when the client closes.
        if (!c.options.isTcp) {
            EXPECT_TRUE(WaitFor([&] { return m_server.GetCounts().farewells > 0; }));
        }
        const auto counts = m_server.GetCounts();
        EXPECT_EQ(counts.badCommands, 0);
        EXPECT_EQ(counts.badSignatures, 0);
        EXPECT_EQ(counts.goodSignatures, c.options.token.empty() ? 0 : 1);
        m_server.Stop();
    }
}

// The clip goes on from its beginning: what is lost last can't be missed while nothing follows it.
TEST_F(TransportPull, ABadNetworkCostsNothing) {
    TransportServer::Options options{.packets = {.fecMedia = 10, .fecRepair = 2},
                                     .isEndless = true};
    options.network = standin::BadNetwork(0.1, 0.05, 50, 7);
    ASSERT_TRUE(m_server.Start(Clip(), options));
    Play(options);
    const std::string sent = Sent(Clip(), true);
    EXPECT_TRUE(WaitFor([&] { return Picture().starts_with(sent); }));
    const auto counts = m_server.GetCounts();
    EXPECT_GT(counts.resent, 0);
    EXPECT_GT(counts.lost, 10);
    RecordProperty("resent", counts.resent);
    RecordProperty("lost", counts.lost);
}

}  // namespace
