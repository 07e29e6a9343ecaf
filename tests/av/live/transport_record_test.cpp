// Streams that the service offers over its own transport alone, from their list to the file.

#include "av_application.h"
#include "service/media/transport_server.h"
#include "support/decode_errors.h"

using namespace VUMO::AV;
using namespace std::chrono_literals;
using standin::TransportServer;

namespace {

constexpr int kBoth = 3;  // sound and picture

// One clip goes from the server through the layer into a.flv. The tests judge the outcome from
// outside, by the callbacks that the application collects and by what ffprobe finds in the file.
class TransportRecord : public testing::Test {
protected:
    // Encoding takes place once per process, at the first call. The MediaServer ends with the
    // lambda, so the clip has to stand on its own from then on.
    static const standin::Clip& Clip() {
        static const standin::Clip clip = [] {
            test::MediaServer files;  // only encodes
            return standin::ReadClip(files.MakeClip("clip.mp4", {.seconds = 5}));
        }();
        return clip;
    }

    void Start(const TransportServer::Options& options) {
        ASSERT_TRUE(server.Start(Clip(), options));
        app = std::make_unique<test::AvApplication>(
            R"({"media_play_svr":{"rtc":[{"protocol":"udp","resolve_type":"local_dns",)"
            R"("url_tpl":")" +
            server.Url("{STREAM_NAME}") + R"("}]}})");
        app->Login();
        path = app->dir.File("a.flv");
        PlayStream("stream", 0, nullptr);
        StartRecord(path.c_str(), 0, kBoth, 0, false, 0, {});
    }
    // The end of a record is reported later than StopRecord returns, hence the wait. One begin and
    // one end with reason 0 also show that no outage has split the record.
    void StopAndCheck() {
        StopRecord(0, false, 0);
        EXPECT_TRUE(app->WaitFor([&] { return !app->records[path].ends.empty(); }));
        EXPECT_EQ(app->records[path].begun, 1);
        EXPECT_EQ(app->records[path].ends, std::vector{0});
        EXPECT_EQ(test::DecodeErrors(path), "");
    }
    // A record without media goes on with silence.
    bool WaitForMedia() {
        // The next report may cover time before this call, so two further ones are needed. If 3
        // have come by now, the 5th is the first that can count, and it must show sound.
        size_t seen = 0;
        const auto& reports = app->qualities["stream"];
        app->WaitFor([&] { return (seen = reports.size()) > 0; });
        return app->WaitFor(
            [&] { return reports.size() > seen + 1 && reports.back().audioKbps > 0; }, 30s);
    }
    int CountFrames(const char* kind) {
        const std::string log = app->dir.File("count");
        test::ChildProcess({"ffprobe", "-v", "error", "-select_streams", kind, "-count_packets",
                            "-show_entries", "stream=nb_read_packets", "-of", "csv=p=0", path},
                           log)
            .Wait();
        // If ffprobe prints no number, the reading leaves 0 here, which no comparison with the
        // clip accepts.
        int count = 0;
        std::ifstream(log) >> count;
        return count;
    }

    TransportServer server;
    std::unique_ptr<test::AvApplication> app;
    std::string path;
};

TEST_F(TransportRecord, HoldsEveryFrameWhateverTheNetworkLoses) {
    struct {
        const char* what;
        TransportServer::Options options;
        int lostSound;  // nothing asks for the first packet again
    } cases[] = {
        {"good", {}, 0},
        {"bad",
         {.packets = {.fecMedia = 8, .fecRepair = 2},
          .network = standin::BadNetwork(0.1, 0.05, 50, 3, 4700ms)},
         1},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        Start(c.options);
        ASSERT_TRUE(app->WaitForState("stream", kStateBegin));
        while (server.Finished() == 0) std::this_thread::sleep_for(10ms);
        std::this_thread::sleep_for(1s);  // for what is asked for again
        StopAndCheck();
        // Pictures must match exactly on either network, while sound may lack the one packet that
        // lostSound grants.
        EXPECT_EQ(CountFrames("v"), Clip().Count(true));
        EXPECT_GE(CountFrames("a"), Clip().Count(false) - c.lostSound);
        const auto counts = server.GetCounts();
        std::printf("%s: %d frames in %d packets, %d lost, %d of correction, %d sent again\n",
                    c.what, counts.frames, counts.packets, counts.lost, counts.repair,
                    counts.resent);
        // The next Start begins with the server, so the old application has to be gone before
        // that.
        app.reset();
    }
}

TEST_F(TransportRecord, GoesOnAfterEveryOutage) {
    // The clip lasts 5 s and the silence alone 15 s, so the server must not run out of media.
    Start({.isEndless = true});
    ASSERT_TRUE(app->WaitForRecordedMs(0, 1000));
    const struct {
        const char* what;
        std::function<void()> outage;
    } cases[] = {
        {"numbers begin anew", [&] { server.Renumber(0); }},
        {"a pause of the publisher",
         [&] {
             server.SetPaused(true);
             std::this_thread::sleep_for(2s);
             server.SetPaused(false);
         }},
        {"silence",
         [&] {
             server.SetSilent(true);
             std::this_thread::sleep_for(15s);
             server.SetSilent(false);
         }},
        {"another server at the same place",
         [&] {
             server.Stop();
             // The port stays the same because the application was given its address once, in
             // Start.
             ASSERT_TRUE(server.Start(Clip(), {.isEndless = true}, server.Port()));
         }},
    };
    for (const auto& c : cases) {
        c.outage();
        // Taken after the outage, so the 2000 ms are new ones. Silence lengthens a record too, so
        // WaitForMedia has to follow.
        const uint32_t before = app->RecordedMs(0);
        EXPECT_TRUE(app->WaitForRecordedMs(0, before + 2000, 30s)) << c.what;
        EXPECT_TRUE(WaitForMedia()) << c.what;
    }
    StopAndCheck();
}

}  // namespace
