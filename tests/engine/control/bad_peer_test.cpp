// Servers that refuse, break off or lie. Each play ends once, with its reason and one line of log.
#include <gtest/gtest.h>
#include <sys/resource.h>

#include <atomic>
#include <future>
#include <random>

#include "engine/control/play.h"
#include "engine/control/rtmp_peer.h"
#include "engine/framework/log.h"
#include "support/media_server.h"
#include "support/scripted_server.h"

namespace AVE {
namespace {

using namespace std::string_literals;
using Bytes = std::vector<uint8_t>;

// The log callback may run on other threads while a test counts lines, so the text has a lock.
std::mutex logLock;
std::string logText;

class BadPeer : public testing::Test {
protected:
    BadPeer() {
        logText.clear();
        SetLogCallback([](int, const char* text) {
            std::lock_guard lock(logLock);
            logText += text;
        });
    }
    ~BadPeer() override { SetLogCallback(nullptr); }

    // Lines of the source that tell an error.
    static int ErrorLines() {
        std::lock_guard lock(logLock);
        int count = 0;
        // Raising at by one steps past the match just found. HTTP plays log under this tag too,
        // and the text is not cleared between cases, so callers take the difference of two counts.
        for (size_t at = 0; (at = logText.find("[ERROR] rtmp-src:", at)) != logText.npos; ++at)
            ++count;
        return count;
    }
};

// Each case runs its script as the server's side of one connection. The reason tells how far the
// play had come: 1 is no connection, 2 the handshake, 3 connect, 4 createStream, 6 what comes
// after that.
TEST_F(BadPeer, RtmpPlaysEndOnceWithTheirReason) {
    const auto noise = [](test::Peer& tcp) {
        // The fixed seed gives the same megabyte in each run. Its first byte is 48271 * 7 >> 9 =
        // 659, cut to 147, which as the start of a handshake is not RTMP's version 3.
        std::minstd_rand random(7);
        Bytes bytes(1 << 20);
        for (auto& b : bytes) b = static_cast<uint8_t>(random() >> 9);
        tcp.Send(bytes);
    };
    const struct {
        const char* what;
        std::function<void(RtmpPeer&)> script;
        int reason;
        size_t frames = 0;  // with the configuration frame
    } cases[] = {
        {"closes at once", [](RtmpPeer&) {}, 2},
        {"speaks another version",
         [](RtmpPeer& p) {
             p.tcp.Send("\6"s);
             // Waiting keeps the connection up, so the play has to end because of what it read and
             // not because the server went away.
             p.tcp.WaitForClose();
         },
         2},
        {"closes in the handshake",
         [](RtmpPeer& p) {
             p.tcp.Send("\3abc"s);
             // The player opens with a version byte and a block of 1536 bytes; the server's own
             // block has broken off after three.
             p.tcp.Receive(1537);
         },
         2},
        {"refuses the application",
         [](RtmpPeer& p) {
             p.Handshake();
             p.Expect("connect");
             // The number is the transaction that is answered: 1 is connect, 2 is createStream.
             p.Answer("_error", 1);
             p.tcp.WaitForClose();
         },
         3},
        {"refuses the stream",
         [](RtmpPeer& p) {
             p.Connect();
             p.Expect("createStream");
             p.Answer("_error", 2);
             p.tcp.WaitForClose();
         },
         4},
        {"has no such stream",
         [](RtmpPeer& p) {
             p.CreateStream();
             p.Status("error", "NetStream.Play.StreamNotFound");
             p.tcp.WaitForClose();
         },
         6},
        {"sends noise for a handshake", [&](RtmpPeer& p) { noise(p.tcp); }, 2},
        {"sends noise for chunks",
         [&](RtmpPeer& p) {
             p.Handshake();
             noise(p.tcp);
         },
         3},
        {"closes while playing",
         [](RtmpPeer& p) {
             p.Play();
             // One picture makes two frames, as the configuration goes with it. Cases that play
             // but send no picture expect none.
             p.Video(0);
         },
         6, 2},
        {"sets chunk size 0",
         [](RtmpPeer& p) {
             p.Play();
             p.Send({.type = RtmpType::SetChunkSize, .chunkStream = 2, .payload = {0, 0, 0, 0}});
             p.tcp.WaitForClose();
         },
         6},
        {"sends a message of unknown type",
         [](RtmpPeer& p) {
             p.Play();
             p.Send({.type = RtmpType{99}, .chunkStream = 2});
             p.tcp.WaitForClose();
         },
         6},
        {"sends control messages without content",
         [](RtmpPeer& p) {
             p.Play();
             // One byte is too short for these messages, yet the play carries on and the picture
             // after them still arrives.
             for (const int type : {1, 3, 4, 5, 6})
                 p.Send({.type = RtmpType(type), .chunkStream = 2, .payload = {0}});
             p.Video(0);
         },
         6, 2},
        {"nests values deeply",
         [](RtmpPeer& p) {
             p.Play();
             CRtmpMessage m{.type = RtmpType::Data, .chunkStream = 4};
             // Each round opens an AMF0 object (3) whose key has length 1 and is 'a', so the next
             // object becomes its value: 4,000,000 bytes, nested a million deep. A reader that
             // called itself for each level would use up the stack.
             for (int i = 0; i < 1'000'000; ++i) m.payload.insert(m.payload.end(), {3, 0, 1, 'a'});
             p.Send(m);
             p.Video(0);
         },
         6, 2},
        {"changes a message's length half-way",
         [](RtmpPeer& p) {
             p.Play();
             // A chunk with a full header on chunk stream 6: timestamp 0, length 200, type 9 for
             // video, stream 1. It carries 128 bytes, RTMP's default chunk size, so 72 are still
             // owed when the next message begins.
             Bytes half{0x06, 0, 0, 0, 0, 0, 200, 9, 1, 0, 0, 0};
             half.resize(half.size() + 128, 0x17);
             p.tcp.Send(half);
             p.Video(0);
         },
         6, 2},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        const int before = ErrorLines();
        test::ScriptedServer server([&](test::Peer& tcp) {
            RtmpPeer peer(tcp);
            c.script(peer);
        });
        test::Play play;
        ASSERT_EQ(play.Open("rtmp://127.0.0.1:" + std::to_string(server.Port()) + "/live/s"), 0);
        EXPECT_TRUE(play.WaitForEnd());
        // Closing after the end must not report a second one, so Ends is compared as a whole list.
        play.proxy.CloseSource();
        EXPECT_EQ(play.Ends(), std::vector{c.reason});
        EXPECT_EQ(play.sink.Frames().size(), c.frames);
        EXPECT_EQ(ErrorLines() - before, 1);
    }

    test::Play nobody;
    ASSERT_EQ(nobody.Open("rtmp://127.0.0.1:" + std::to_string(test::FreePort()) + "/live/s"), 0);
    EXPECT_TRUE(nobody.WaitForEnd());
    EXPECT_EQ(nobody.Ends(), std::vector{1});
}

TEST_F(BadPeer, HttpPlaysEndOnceWithTheirReason) {
    const std::string ok = "HTTP/1.1 200 OK\r\n\r\n",
                      chunked = "HTTP/1.1 200 OK\r\ntransfer-encoding: chunked\r\n\r\n";
    // A file header of 9 bytes, a previous-tag size of 4, a tag header of 11 and 10 bytes of video
    // data: 34 together, which is the hexadecimal 22 of the chunked cases. The s suffix keeps the
    // zero bytes, at which a plain literal would end.
    const std::string flv =
        "FLV\1\1\0\0\0\11"s + "\0\0\0\0\11\0\0\12\0\0\0\0\0\0\0"s + "\x27\1\0\0\0\0\0\0\1\x41"s;
    const struct {
        const char* what;
        std::vector<std::string> parts;
        // 200 is for a reply that is not HTTP, 201 for its header, 202 for data that is not FLV,
        // 203 for a stream that ended or was redirected, 204 for broken chunks.
        int reason;
        size_t frames = 0;
        int errorLines = 1;
        // For the body that ends by its last chunk: with the connection held open, nothing else
        // tells the player that the stream is over.
        bool staysOpen = false;
    } cases[] = {
        {"closes at once", {}, 203},
        {"speaks another protocol", {"SSH-2.0-server\r\n"}, 200},
        {"breaks the status line", {"HTTP/1.1 200 OK\rX"}, 201},
        {"has no such stream", {"HTTP/1.1 404 Not Found\r\n\r\n"}, 201},
        {"sends no end of its header", {"HTTP/1.1 200 OK\r\nX: ", std::string(100000, 'x')}, 201},
        {"redirects",
         {"HTTP/1.1 302 Found\r\nlocation: http://other/a/s?token=secret\r\n\r\n"},
         203},
        {"redirects nowhere", {"HTTP/1.1 302 Found\r\n\r\n"}, 201},
        {"splits its header", {"HTTP/1.1 2", "00 OK\r", "\n\r\nFL", flv.substr(2)}, 203, 2},
        {"sends no FLV", {ok, "<html></html>"}, 202},
        {"sends no FLV in chunks", {chunked, "d\r\n<html></html>\r\n"}, 202},
        {"breaks a chunk's size", {chunked, "xyz\r\n"}, 204, 0, 0},
        {"breaks a chunk's end", {chunked, "22\r\n" + flv + "no\r\n"}, 204, 2, 0},
        {"claims an endless chunk", {chunked, "7fffffffffffffff\r\n" + flv}, 203, 2},
        {"claims a huge FLV header", {ok, "FLV\1\1\x7F\xFF\xFF\xFF"s}, 202},
        {"ends the stream only", {chunked, "22\r\n" + flv + "\r\n0\r\n\r\n"}, 203, 2, 1, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        const int before = ErrorLines();
        test::ScriptedServer server([&](test::Peer& tcp) {
            tcp.ReceiveUntil("\r\n\r\n");
            for (const auto& part : c.parts) {
                tcp.Send(part);
                std::this_thread::sleep_for(std::chrono::milliseconds(5));  // parts arrive apart
            }
            if (c.staysOpen) tcp.WaitForClose();
        });
        test::Play play;
        ASSERT_EQ(play.Open("http://127.0.0.1:" + std::to_string(server.Port()) + "/live/s"), 0);
        EXPECT_TRUE(play.WaitForEnd());
        play.proxy.CloseSource();
        EXPECT_EQ(play.Ends(), std::vector{c.reason});
        EXPECT_EQ(play.sink.Frames().size(), c.frames);
        EXPECT_EQ(play.Starts(), c.frames > 0);
        // The play hands over the new address and ends instead of following it. The s suffix makes
        // this a comparison of text and not of pointers.
        EXPECT_EQ(play.Redirect(), c.what == "redirects"s ? "http://other/a/s?token=secret" : "");
        EXPECT_EQ(ErrorLines() - before, c.errorLines);
    }
    // The address of the redirect must not reach the log with its token.
    EXPECT_EQ(logText.find("secret"), logText.npos);
}

TEST_F(BadPeer, SilenceLastsUntilTheUserStops) {
    test::ScriptedServer server([](test::Peer& tcp) { tcp.WaitForClose(); });
    for (const char* scheme : {"rtmp", "http"}) {
        test::Play play;
        ASSERT_EQ(play.Open(scheme + "://127.0.0.1:"s + std::to_string(server.Port()) + "/live/s"),
                  0);
        EXPECT_FALSE(play.WaitForEnd(std::chrono::milliseconds(50)));
        // The server has not answered yet, so this stops a play that is still waiting. Reason 0 is
        // the user's own stop.
        play.proxy.CloseSource();
        EXPECT_EQ(play.Ends(), std::vector{0}) << scheme;
    }
}

// Frames that were received but not handled yet are of no use to a play that is being stopped.
TEST_F(BadPeer, AStopDoesNotWaitForWhatWasReceived) {
    constexpr int kFrames = 1000;
    for (const char* scheme : {"rtmp", "http"}) {
        std::promise<void> sent;
        test::ScriptedServer server([&](test::Peer& tcp) {
            RtmpPeer rtmp(tcp);
            if (scheme == "rtmp"s) {
                rtmp.Play();
                for (int i = 0; i < kFrames; ++i) rtmp.Video(uint32_t(i));
            } else {
                tcp.ReceiveUntil("\r\n\r\n");
                std::string flv = "HTTP/1.1 200 OK\r\n\r\nFLV\1\1\0\0\0\11"s;
                for (int i = 0; i < kFrames; ++i)
                    flv += "\0\0\0\0\11\0\0\12\0\0\0\0\0\0\0"s + "\x27\1\0\0\0\0\0\0\1\x41"s;
                tcp.Send(flv);
            }
            // The first frame is held back until this point, so player and sockets must be able to
            // buffer the whole stream: over HTTP 1000 tags of 25 bytes each. A much larger amount
            // could leave both sides waiting.
            sent.set_value();
            tcp.WaitForClose();
        });
        test::Play play;
        std::atomic<int> handled = 0;
        ModulePin slow;
        slow.data = [&](MediaFrame&) {
            // Waits until the server has sent everything, so that the stop below finds a backlog.
            // The counter lets get_future be called once; a second call would throw.
            if (handled++ == 0) sent.get_future().wait();
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
            return 0;
        };
        play.proxy.SetOutputPin(0, slow);
        ASSERT_EQ(play.Open(scheme + "://127.0.0.1:"s + std::to_string(server.Port()) + "/live/s"),
                  0);
        while (handled < 100) std::this_thread::sleep_for(std::chrono::milliseconds(1));
        play.proxy.CloseSource();
        // At 1 ms a frame about 900 are left when the stop comes. Handling them first would bring
        // the count to 1000 or more, above the limit of 750.
        EXPECT_LT(handled, kFrames * 3 / 4) << scheme;
        EXPECT_EQ(play.Ends(), std::vector{0}) << scheme;
    }
}

TEST_F(BadPeer, PingsAndSignedAddressesAreAnsweredAsTheyCame) {
    // The server's script writes both, so they are read after the block has destroyed play and
    // server.
    bool pong = false, name = false;
    {
        test::ScriptedServer server([&](test::Peer& tcp) {
            RtmpPeer p(tcp);
            p.Connect();
            p.Expect("createStream");
            p.Answer("_result", 2, 1);
            name = p.Expect([](const CRtmpMessage& m) {
                // Each read moves in forward, so the order is that of the command: name,
                // transaction number, a value that is skipped, stream name.
                ByteSpan in(m.payload);
                if (Amf0ReadString(in) != "play") return false;
                return Amf0ReadNumber(in) && Amf0SkipValue(in) &&
                       Amf0ReadString(in) == "s?sign=a/b";
            });
            // Event 6 is a ping request with the time 0x3039 = 12345; the answer is event 7 with
            // the same four bytes.
            p.Send({.type = RtmpType::UserControl,
                    .chunkStream = 2,
                    .payload = {0, 6, 0, 0, 0x30, 0x39}});
            pong = p.Expect([](const CRtmpMessage& m) {
                return m.type == RtmpType::UserControl &&
                       m.payload == Bytes{0, 7, 0, 0, 0x30, 0x39};
            });
        });
        test::Play play;
        // Names under .invalid do not resolve, so the connection has to go to the second argument.
        // The slash in sign belongs to the stream name and must not split the path.
        play.Open("rtmp://nowhere.invalid:" + std::to_string(server.Port()) + "/live/s?sign=a/b",
                  "127.0.0.1");
        EXPECT_TRUE(play.WaitForEnd());
    }
    EXPECT_TRUE(name);
    EXPECT_TRUE(pong);
}

TEST_F(BadPeer, AddressesThatNoSourceServesLeaveThePlayRunning) {
    test::ScriptedServer server([](test::Peer& tcp) { tcp.WaitForClose(); });
    test::Play play;
    ASSERT_EQ(play.Open("rtmp://127.0.0.1:" + std::to_string(server.Port()) + "/live/s"), 0);
    // A scheme counts in lower case and at the start of the address: Rtmp is refused, and so is
    // quic with an rtmp address in its query.
    for (const char* url :
         {"Rtmp://h/a/s", "VEXT://1", "file:///a/s", "quic://h/a/s?u=rtmp://h/a/s", ""})
        EXPECT_EQ(play.Open(url), -1) << url;
    EXPECT_EQ(play.proxy.GetSourceType(), SourceType::kRtmp);
    EXPECT_TRUE(play.Ends().empty());

    // The scheme is served here, but the path has one part instead of two, or a space in it.
    EXPECT_EQ(play.Open("http://h/one-part"), -1);
    EXPECT_EQ(play.Open("http://h/a/s b"), -1);
}

// Such a play could not be stopped later, and without a thread it would never end.
TEST_F(BadPeer, NothingPlaysWithoutDescriptors) {
    rlimit limit{};
    ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &limit), 0);
    // The hard limit stays as it was; a process without privileges that lowered it could not raise
    // the soft limit again.
    const rlimit none{.rlim_cur = 0, .rlim_max = limit.rlim_max};
    for (const char* url : {"rtmp://127.0.0.1:1/a/s", "http://127.0.0.1:1/a/s"}) {
        test::Play play;
        ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &none), 0);
        const int result = play.Open(url);
        setrlimit(RLIMIT_NOFILE, &limit);
        EXPECT_EQ(result, -1) << url;
        play.proxy.CloseSource();
        EXPECT_TRUE(play.Ends().empty());
    }
}

}  // namespace
}  // namespace AVE
