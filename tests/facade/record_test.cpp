// Records from end to end: the stand-in's room, a real media server, the exported functions.

#include <sys/stat.h>

#include <future>

#include "av/settings/av_callback_center.h"
#include "av/settings/av_context.h"
#include "av/settings/task_runner.h"
#include "facade/application.h"
#include "support/decode_errors.h"

using namespace VUMO::TIVORA;
using namespace std::chrono_literals;

namespace {

// A room of thirteen streams that the service knows by name and address. The media server and its
// clip serve all tests of the suite, as they are costly to make, while each test has an
// application of its own. A stream can be played only once a test publishes the clip under its
// name.
class RecordRoom : public testing::Test {
protected:
    // One more than can be recorded at a time, so that a test can ask for one too many.
    static constexpr int kStreams = 13;

    static void SetUpTestSuite() {
        media = new test::MediaServer;
        ASSERT_TRUE(media->Start());
        // A key frame comes every 5 frames, which at 10 frames a second is every half second, so a
        // record needn't wait long for its first picture.
        clip = media->MakeClip("clip.flv",
                               {.seconds = 100, .width = 160, .height = 90, .fps = 10, .gop = 5});
        ASSERT_FALSE(clip.empty());
    }
    static void TearDownTestSuite() { delete media; }

    void SetUp() override {
        std::vector<standin::LiveStream> streams;
        for (int i = 0; i < kStreams; ++i) {
            // A stream is entered twice: with its address in the live service, which is asked when
            // it is played, and as a member of the room.
            streams.push_back({.alias = Stream(i), .rtmpUrls = {media->RtmpUrl(Stream(i))}});
            app.service.room.AddStream("room", {.userId = "u", .streamId = Stream(i)});
        }
        app.service.live.SetStreams(streams);
    }

    static std::string Stream(int i) { return "s" + std::to_string(i); }
    std::string Path(const std::string& name) { return app.dir.File(name + ".flv"); }
    // True means only that the order was taken. Whether the record begins, and why it ends, comes
    // through the callbacks.
    bool Start(const std::string& stream, const std::string& path) {
        return StartRecordSingleStream(stream.c_str(), path.c_str(), kMuxerBoth, 0, nullptr);
    }
    static bool WaitForLength(const std::string& stream, int ms) {
        VumoRecordStatus status;
        const auto end = std::chrono::steady_clock::now() + 10s;
        // There is no status until the stream is being recorded, so a refusal counts as "not yet".
        // The length is read only after the call has filled it in.
        while (!GetRecordStatus(stream.c_str(), status) || status.timeMs < ms) {
            if (std::chrono::steady_clock::now() > end) return false;
            std::this_thread::sleep_for(20ms);
        }
        return true;
    }

    inline static test::MediaServer* media = nullptr;
    inline static std::string clip;
    test::Application app;
};

// However a record ends, its file is whole and its end is reported once, also when the application
// comes back into the library from inside the callback.
TEST_F(RecordRoom, EveryEndIsReportedOnceWithAWholeFile) {
    auto feed = media->Publish(clip, "s0");
    const struct {
        const char* name;
        std::function<void()> end;
    } cases[] = {
        {"stopped", [] { StopRecordSingleStream("s0"); }},
        {"play-stopped", [] { StopPlayingStream("s0"); }},
        {"logged-out", [] { LogoutRoom(); }},
        {"kicked-out",
         [&] {
             // The service's kick is answered from inside the callback with a logout, which then
             // finds the room already being left.
             app.Inside("kick", [] { LogoutRoom(); });
             app.service.room.KickOut("room", GetUserID());
         }},
        {"uninit", [] { UnInitSDK(); }},
        {"uninit-inside",
         [&] {
             app.Inside("play", [] { UnInitSDK(); });
             StartPlayingStream("s0", nullptr, nullptr);  // answered by the callback
         }},
    };
    // Stays for all the cases, so each end is followed by a question, a stop and the removal of a
    // callback from inside the library.
    app.Inside("end", [] {
        VumoRecordStatus status;
        GetRecordStatus("s0", status);
        StopRecordSingleStream("s0");
        SetLivePublisherCallback(nullptr);
    });
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        // The lines of earlier rounds remain, so the login of this round is the one after those
        // counted here.
        const int logins = app.Count("login 0 room");
        app.Init();
        LoginRoom("room");
        ASSERT_TRUE(app.WaitFor("login 0 room", logins + 1));
        const std::string path = Path(c.name);
        ASSERT_TRUE(Start("s0", path));
        // At least a second must be recorded, as a record that ends without a frame is reported
        // with 1 and not with 0.
        ASSERT_TRUE(WaitForLength("s0", 1000));
        c.end();
        EXPECT_TRUE(app.WaitFor("end s0 " + path + " 0"));
        EXPECT_EQ(test::DecodeErrors(path), "");
        // A hook that stayed would log out or end the SDK in the middle of the next case.
        app.Inside("kick", nullptr);
        app.Inside("play", nullptr);
    }
    // Ends what might still report, so that the count below is final: one line for each case.
    UnInitSDK();
    EXPECT_EQ(app.LinesOf("end").size(), std::size(cases));
}

// The stream is tried again for some seconds before its record is given up. Reports name it as the
// application did, though the layers below know it without its parameters.
TEST_F(RecordRoom, ALostStreamEndsItsRecord) {
    auto feed = media->Publish(clip, "s0");
    app.EnterRoom();
    const std::string stream = "s0?token=1";
    ASSERT_TRUE(Start(stream, Path("stopped")));
    // The status is asked without the parameters, though the record was started with them.
    EXPECT_TRUE(WaitForLength("s0", 500)) << "the same stream";
    StopRecordSingleStream(stream.c_str());
    EXPECT_TRUE(app.WaitFor("end " + stream + " " + Path("stopped") + " 0"));

    const std::string path = Path("lost");
    ASSERT_TRUE(Start(stream, path));
    // The feed must not stop before there is something in the file, as the file is decoded at the
    // end.
    ASSERT_TRUE(WaitForLength(stream, 1000));
    feed.Stop();
    // Allows a minute for the retries, 600 times 100 ms, and goes on as soon as the second end is
    // there.
    for (int i = 0; i < 600 && app.LinesOf("end").size() < 2; ++i)
        std::this_thread::sleep_for(100ms);
    UnInitSDK();
    EXPECT_EQ(app.Count("begin " + stream + " " + path), 1);
    const auto ends = app.LinesOf("end");
    ASSERT_EQ(ends.size(), 2u);
    EXPECT_TRUE(ends[1].starts_with("end " + stream + " " + path));
    // The reason stands behind the last space. It is kRecordPlayFailed plus the state of the play,
    // so anything above that base means that the play failed and not the file.
    EXPECT_GT(std::stoi(ends[1].substr(ends[1].rfind(' '))), kRecordPlayFailed);
    EXPECT_EQ(test::DecodeErrors(path), "");
}

// The service may move a stream at any time, and only tells who asks.
TEST_F(RecordRoom, AStreamThatHasMovedIsFoundByTheNextRecord) {
    auto feed = media->Publish(clip, "s0");
    // Nothing listens at this address, while the clip is already published at the right one.
    app.service.live.SetStreams({{.alias = "s0", .rtmpUrls = {"rtmp://127.0.0.1:1/live/s0"}}});
    app.EnterRoom();
    ASSERT_TRUE(Start("s0", Path("gone")));
    ASSERT_TRUE(app.WaitFor(
        "end s0 " + Path("gone") + " " +
        std::to_string(kRecordPlayFailed + int(VUMO::AV::kStateMediaServerNetworkError))));
    // The application neither logs in again nor is told of the move. The next play has to ask the
    // service anew instead of using the address it had.
    app.service.live.SetStreams({{.alias = "s0", .rtmpUrls = {media->RtmpUrl("s0")}}});
    ASSERT_TRUE(Start("s0", Path("moved")));
    EXPECT_TRUE(WaitForLength("s0", 500));
}

// Every start here is accepted, and the reason comes with the end: some lie in the file, some in
// the play, whose state is then added to kRecordPlayFailed.
TEST_F(RecordRoom, ARecordThatCannotBeMadeSaysWhy) {
    auto feed = media->Publish(clip, "s0");
    const std::string full = Path("full");
    // Each write to /dev/full fails as on a full disk. The link gives it a name that ends in .flv,
    // so that the record gets as far as writing.
    std::filesystem::create_symlink("/dev/full", full);
    const struct {
        const char* stream;
        std::string path;
        int reason;
    } cases[] = {
        {"s0", full, kRecordDiskFull},
        {"s0", "no-folder.flv", kRecordNoFolder},
        {"s0", "/proc/no-folder/a.flv", kRecordNoFolder},
        {"s0", app.dir.File("a.unknown"), kRecordUnknownContainer},
        {"nobody", Path("nobody"), kRecordPlayFailed + int(VUMO::AV::kStateNoStreamError)},
        {"s0", Path("outside"), kRecordPlayFailed + int(VUMO::AV::kStateNotLoginError)},
    };
    app.EnterRoom();
    for (const auto& c : cases) {
        // This case has to stay the last, since the room is not entered again after it.
        if (c.path == Path("outside")) LogoutRoom();
        ASSERT_TRUE(Start(c.stream, c.path));
        EXPECT_TRUE(app.WaitFor("end " + std::string(c.stream) + " " + c.path + " " +
                                std::to_string(c.reason)))
            << c.path;
    }
    UnInitSDK();
    EXPECT_EQ(app.LinesOf("end").size(), std::size(cases));
}

// "Close this file, open the next" comes as two calls in a row.
TEST_F(RecordRoom, NextFileOfTheSameStreamLosesNothing) {
    auto feed = media->Publish(clip, "s0");
    app.EnterRoom();
    constexpr int kFiles = 20;
    for (int i = 0; i < kFiles; ++i) {
        ASSERT_TRUE(Start("s0", Path(std::to_string(i))));
        // Files 0, 5, 10 and 15 get half a second of stream. The other sixteen are stopped right
        // after their start, perhaps before the play has brought anything.
        if (i % 5 == 0) {
            EXPECT_TRUE(WaitForLength("s0", 500)) << i;
        }
        StopRecordSingleStream("s0");
    }
    ASSERT_TRUE(Start("s0", Path("last")));
    EXPECT_TRUE(WaitForLength("s0", 500));
    UnInitSDK();
    // Twenty files and the last one, each with an end of its own.
    EXPECT_EQ(app.LinesOf("end").size(), kFiles + 1u);
    for (int i = 0; i < kFiles; ++i) {
        const std::string end = "end s0 " + Path(std::to_string(i));
        const int empty = i % 5 ? app.Count(end + " 1") : 0;  // stopped before its first frame
        // Adding up both reasons shows that a file ended exactly once. For 0, 5, 10 and 15 only a
        // whole file counts.
        EXPECT_EQ(app.Count(end + " 0") + empty, 1) << i;
    }
    EXPECT_EQ(test::DecodeErrors(Path("last")), "");
}

// A stream that comes and leaves at once does so within one job of the main task thread.
TEST_F(RecordRoom, AStopInACallbackFollowsItsStart) {
    auto feed = media->Publish(clip, "s0");
    app.EnterRoom();
    VUMO::AV::PostToMainTask([&] {
        Start("s0", Path("short"));
        StopRecordSingleStream("s0");
    });
    // The main task thread was busy with the job from the start to the stop, so no frame can have
    // been recorded, and the reason is 1.
    EXPECT_TRUE(app.WaitFor("end s0 " + Path("short") + " 1"));
}

// A mixed record first ends what plays, and the callback that tells of it may end the SDK: the
// record must not begin after that, and its end is told all the same.
TEST_F(RecordRoom, AnUnInitInACallbackFollowsTheWorkThatCalled) {
    app.EnterRoom();
    app.Inside("snapshot", [] { UnInitSDK(); });
    // Nobody publishes s0, so this snapshot is still waiting when the mix ends what plays, and its
    // callback is the one that ends the SDK.
    ASSERT_TRUE(TakeStreamSnapshot("s0", app.dir.File("never.jpg").c_str()));
    VumoMixStreamRecordConfig config;
    snprintf(config.outputPath, sizeof config.outputPath, "%s", Path("mix").c_str());
    ASSERT_TRUE(StartRecordMixStream(&config));
    // The SDK may be ending already from inside the callback. The lines are counted only after
    // this call as well, and the mix must have its one end by then.
    UnInitSDK();
    EXPECT_EQ(app.LinesOf("end mix").size(), 1u);
}

// Whatever was asked for before the SDK began, amid its end or amid a logout, the next session
// records, and nothing is heard of the former one any more.
TEST_F(RecordRoom, NoOrderOfCallsSpoilsTheNextSession) {
    // One feed serves two addresses: s1 is recorded in the sessions that end, s0 in those that
    // follow.
    auto feed = media->Publish(clip, "s0", 1, {"-f", "flv", media->RtmpUrl("s1"), "-c", "copy"});
    // Returns when the jobs queued so far on the main task thread are done.
    const auto flush = [] { VUMO::AV::RunOnMainTaskAndWait([] {}); };
    int logins = 0;
    // Each call expects exactly one more login than the last, so a course that logged in behind
    // its back would upset the count.
    const auto enter = [&](bool loginFirst = false) {
        if (loginFirst) LoginRoom("room");
        app.Init();
        if (!loginFirst) LoginRoom("room");
        EXPECT_TRUE(app.WaitFor("login 0 room", ++logins));
    };
    const std::string picture = app.dir.File("a.jpg");
    // Runs a session whose record of s1 is still going when the SDK ends, so that the hook is
    // called amid the end and asks for something new there. The hook is taken away before the next
    // session, whose own end would call it again.
    const auto endWith = [&](const std::function<void()>& inside) {
        enter();
        Start("s1", Path("ends"));
        EXPECT_TRUE(WaitForLength("s1", 200));
        app.Inside("end", inside);
        UnInitSDK();
        flush();
        app.Inside("end", nullptr);
        enter();
    };
    const struct {
        const char* name;
        std::function<void()> course;
    } cases[] = {
        {"login-first", [&] { enter(true); }},
        {"play-first",
         [&] {
             StartPlayingStream("s0", nullptr, nullptr);
             flush();
             enter();
         }},
        {"play-at-end", [&] { endWith([] { StartPlayingStream("s0", nullptr, nullptr); }); }},
        {"snapshot-at-end", [&] { endWith([&] { TakeStreamSnapshot("s0", picture.c_str()); }); }},
        {"record-at-end", [&] { endWith([&] { Start("s0", Path("never")); }); }},
        {"snapshot-at-logout",
         [&] {
             enter();
             // Twelve snapshots, s1 to s12, as many as there can be records. The logout ends those
             // still waiting, and their callbacks ask for one of s0 while the room is being left.
             for (int i = 1; i < kStreams; ++i)  // on every channel
                 TakeStreamSnapshot(Stream(i).c_str(), picture.c_str());
             app.Inside("snapshot", [&] { TakeStreamSnapshot("s0", picture.c_str()); });
             LogoutRoom();
             flush();
             app.Inside("snapshot", nullptr);
             LoginRoom("room");
             EXPECT_TRUE(app.WaitFor("login 0 room", ++logins));
         }},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        c.course();
        // Whatever the course has left behind, s0 must be free to be recorded, and soon: the wait
        // below is limited to five seconds.
        Start("s0", Path(c.name));
        EXPECT_TRUE(app.WaitFor("begin s0 " + Path(c.name), 1, 5s));
        UnInitSDK();
        // Counted after the SDK has ended. Whatever is still queued on the main task thread then
        // must not add another line.
        const size_t ends = app.LinesOf("end").size();
        flush();
        EXPECT_EQ(app.LinesOf("end").size(), ends);
    }
    // The record asked for amid the end must not be carried into the next session and refused
    // there.
    EXPECT_EQ(app.Count("end s0 " + Path("never") + " " + std::to_string(kErrorNotStarted)), 0);
}

// "No picture, so try again": the stream has come meanwhile.
TEST_F(RecordRoom, ASnapshotMayBeRepeatedInItsOwnCallback) {
    // The feed runs from the start, but the service doesn't know the stream until the hook below
    // enters it.
    auto feed = media->Publish(clip, "late");
    app.EnterRoom();
    const std::string first = app.dir.File("1.jpg"), second = app.dir.File("2.jpg");
    app.Inside("snapshot", [&] {
        // Goes first, since the second snapshot is reported through the same hook and would
        // otherwise ask for yet another.
        app.Inside("snapshot", nullptr);
        app.service.live.SetStreams({{.alias = "late", .rtmpUrls = {media->RtmpUrl("late")}}});
        EXPECT_TRUE(TakeStreamSnapshot("late", second.c_str()));
    });
    ASSERT_TRUE(TakeStreamSnapshot("late", first.c_str()));
    // The first had no picture and ends with 2. The second plays the stream again, finds it and
    // ends with 0.
    EXPECT_TRUE(app.WaitFor("snapshot 2 late " + first));
    EXPECT_TRUE(app.WaitFor("snapshot 0 late " + second));
}

// "Close this file and take a last picture": the snapshot plays the stream anew.
TEST_F(RecordRoom, ASnapshotInACallbackFollowsWhatWasAskedThereBefore) {
    auto feed = media->Publish(clip, "s0");
    app.EnterRoom();
    const std::string picture = app.dir.File("last.jpg");
    app.Inside("begin", [&] {
        VumoRecordStatus status;
        StopRecordSingleStream("s0");
        // The stop shows at once to the caller, even inside the callback, although the file may
        // still have to be closed.
        EXPECT_FALSE(GetRecordStatus("s0", status));
        EXPECT_TRUE(TakeStreamSnapshot("s0", picture.c_str()));
    });
    ASSERT_TRUE(Start("s0", Path("short")));
    EXPECT_TRUE(app.WaitFor("snapshot 0 s0 " + picture));
    // The snapshot's play must not bring the stopped record back or end it twice.
    EXPECT_EQ(app.LinesOf("end").size(), 1u);
}

// All of them come before the work that the first one asks for.
TEST_F(RecordRoom, ASnapshotInACallbackFollowsWhatOthersAskedFor) {
    auto feed = media->Publish(clip, "s0");
    // Without this mode a mixed record would end what plays, and here single records run beside
    // the mix.
    EnableSingleAndMixRecordMode(true);
    app.Inside("login", [&] {
        VumoMixStreamRecordConfig mix;
        snprintf(mix.outputPath, sizeof mix.outputPath, "%s", Path("mix").c_str());
        StartRecordMixStream(&mix);
    });
    app.Inside("stream", [&] {
        // Only the first call of this hook gives the orders.
        app.Inside("stream", nullptr);
        // Comes from another thread but is joined, so its order is given before the stop below.
        // The callback's own orders must queue behind it.
        std::thread([&] { Start("s0", Path("single")); }).join();
        StopRecordSingleStream("s0");
        // Begins only if the stop has ended "single" first, because a second record of a stream
        // that is being recorded is refused.
        Start("s0", Path("next"));
        EXPECT_TRUE(TakeStreamSnapshot("s0", app.dir.File("s0.jpg").c_str()));
    });
    app.EnterRoom();
    EXPECT_TRUE(app.WaitFor("begin s0 " + Path("next")));
    UnInitSDK();
    // The mode holds for the whole process, so it is put back for the tests that follow.
    EnableSingleAndMixRecordMode(false);
}

// A callback that tries again each time must not keep the others from their turn.
TEST_F(RecordRoom, ARefusedRecordThatIsRepeatedInItsCallbackLeavesTimeForOthers) {
    app.EnterRoom();
    // Each end orders the next record, which is refused for its missing folder and ends in turn,
    // so this never stops by itself.
    app.Inside("end", [] {
        VumoRecordStatus status;
        StartRecordSingleStream("s0", "no-folder.flv", kMuxerBoth, 0, nullptr);
        GetRecordStatus("s0", status);
    });
    ASSERT_TRUE(Start("s0", "no-folder.flv"));
    // Ten ends show that the circle is turning before the other thread asks for its turn.
    ASSERT_TRUE(app.WaitFor("end s0 no-folder.flv " + std::to_string(kRecordNoFolder), 10));
    auto other = std::async(std::launch::async, [] { UnInitSDK(); });
    // The end of the SDK has to get in between two repetitions.
    ASSERT_EQ(other.wait_for(10s), std::future_status::ready);
}

TEST_F(RecordRoom, ASnapshotWithoutAPictureEndsInTimeBesideOthers) {
    constexpr int kOthers = 9;
    std::vector<std::string> outputs;
    for (int i = 0; i < kOthers; ++i)
        outputs.insert(outputs.end(), {"-f", "flv", media->RtmpUrl(Stream(i)), "-c", "copy"});
    // An option applies to the output that follows it. The "-vn" therefore falls on s9, which
    // comes last and is sent without pictures, while the nine others are copied whole.
    outputs.push_back("-vn");
    auto feed = media->Publish(clip, "s9", 1, outputs);
    app.EnterRoom();
    const std::string never = app.dir.File("never.jpg");
    const auto begin = std::chrono::steady_clock::now();
    ASSERT_TRUE(TakeStreamSnapshot("s9", never.c_str()));
    // Each round waits 50 ms for the report and then asks for a picture of another stream, s0 to
    // s8 in turn. That steady coming and going must not put off the end of the snapshot that gets
    // nothing.
    for (int i = 0; !app.WaitFor("snapshot 2 s9 " + never, 1, 50ms); ++i) {
        TakeStreamSnapshot(Stream(i % kOthers).c_str(), app.dir.File("a.jpg").c_str());
        ASSERT_LT(std::chrono::steady_clock::now() - begin, 8s);
    }
}

// A record that began while another still writes would ruin both files.
TEST_F(RecordRoom, AFileHasOneWriter) {
    auto feed = media->Publish(clip, "s0", 1, {"-f", "flv", media->RtmpUrl("s1"), "-c", "copy"});
    app.EnterRoom();
    const std::string path = app.dir.File("same.mp4");
    // Each round opens the file that the round before has only just been told to close. Such a
    // start waits for the file and is not refused.
    for (int i = 0; i < 4; ++i) {
        ASSERT_TRUE(Start("s0", path));
        EXPECT_TRUE(WaitForLength("s0", 500));
        StopRecordSingleStream("s0");
    }
    ASSERT_TRUE(Start("s0", path));
    ASSERT_TRUE(Start("s1", path));
    // The record of s0 goes on writing, so here waiting would have no end in sight and the
    // newcomer is refused.
    EXPECT_TRUE(app.WaitFor("end s1 " + path + " " + std::to_string(kRecordRefused)));
    EXPECT_TRUE(WaitForLength("s0", 500));
    UnInitSDK();
    // Four rounds and the last record, which the refusal of s1 must not have touched.
    EXPECT_EQ(app.Count("end s0 " + path + " 0"), 5);
    EXPECT_EQ(test::DecodeErrors(path), "");
}

// HLS is written into files also when others go to the application, which may give them any name.
TEST_F(RecordRoom, OnlyAFileHasOneWriter) {
    auto feed = media->Publish(clip, "s0", 1, {"-f", "flv", media->RtmpUrl("s1"), "-c", "copy"});
    app.EnterRoom();
    // With this setting the data goes to the application, so that the path is just a name and two
    // records may share it.
    SetMuxerOutType(kMuxerToCallback);
    const std::string name = Path("same"), hls = app.dir.File("same.m3u8");
    for (const std::string& path : {name, hls}) {
        ASSERT_TRUE(Start("s0", path));
        ASSERT_TRUE(Start("s1", path));
        EXPECT_TRUE(app.WaitFor("begin s0 " + path));
        // The plain name is open to both streams. The .m3u8 is still written to disk, so its
        // second record is refused.
        EXPECT_TRUE(app.WaitFor(path == name
                                    ? "begin s1 " + path
                                    : "end s1 " + path + " " + std::to_string(kRecordRefused)));
        StopRecordSingleStream("s0");
        StopRecordSingleStream("s1");
    }
    // Put back for the tests that follow, which expect files.
    SetMuxerOutType(kMuxerToFile);
}

// Pipes without a reader stand for the disk. Whoever records next may do so on the same channel, or
// need the engine in another mode; and the SDK's end tells of all files that are whole.
TEST_F(RecordRoom, ADiskThatHangsHoldsUpOnlyItsOwnRecord) {
    auto feed = media->Publish(clip, "s0");
    app.EnterRoom();
    const auto hang = [&](const std::string& name) {
        // Opening a pipe to write blocks until someone opens it to read, which leaves the record
        // stuck at its file.
        EXPECT_EQ(mkfifo(Path(name).c_str(), 0600), 0);
        return Path(name);
    };
    const auto mix = [](const std::string& path) {
        VumoMixStreamRecordConfig config;
        // A mixed record also writes an MP3 of the same name beside its file, so "c" touches both
        // c.flv and c.mp3.
        config.attachMp3 = config.soundLevels = true;
        snprintf(config.outputPath, sizeof config.outputPath, "%s", path.c_str());
        return StartRecordMixStream(&config);
    };
    const std::string single = hang("single"), mixed = hang("mixed"),
                      beside = app.dir.File("c.mp3");
    // Makes "c" hang at its MP3 alone. Its main file is an ordinary one, so it can still report
    // that it begins.
    ASSERT_EQ(mkfifo(beside.c_str(), 0600), 0);

    ASSERT_TRUE(Start("s0", single));
    // Gives the play time to begin and the record time to reach the pipe. There is nothing to wait
    // for, as a record that hangs there reports nothing.
    std::this_thread::sleep_for(1s);
    StopRecordSingleStream("s0");
    ASSERT_TRUE(Start("s0", Path("a")));
    EXPECT_TRUE(app.WaitFor("begin s0 " + Path("a")));
    StopRecordSingleStream("s0");
    // The first of these hangs, so no beginning is expected of it. The others have to begin
    // although it has not finished, and the change from single to mix and back must work as well.
    for (const std::string& path : {mixed, Path("b"), Path("c"), Path("d")}) {
        ASSERT_TRUE(mix(path));
        EXPECT_TRUE(path == mixed || app.WaitFor("begin mix " + path)) << path;
        StopRecordMixStream();
    }
    ASSERT_TRUE(Start("s0", Path("e")));
    EXPECT_TRUE(app.WaitFor("begin s0 " + Path("e")));

    auto end = std::async(std::launch::async, [] { UnInitSDK(); });
    for (const char* whole : {"s0 a", "mix b", "mix d", "s0 e"}) {
        const std::string_view line = whole;
        // Cuts off the last letter, which is the name of the file, and keeps the space: "s0 a"
        // becomes "s0 " and the path of a.flv.
        const std::string stream(line.substr(0, line.size() - 1));
        EXPECT_TRUE(
            app.WaitFor("end " + stream + Path(std::string(line.substr(line.size() - 1))) + " 0"))
            << whole;
    }
    EXPECT_EQ(app.LinesOf("end").size(), 4u) << "the others hang, one with the MP3 beside it";
    // The end of the SDK still waits for the three records that hang, though it has told of the
    // whole ones.
    EXPECT_EQ(end.wait_for(0s), std::future_status::timeout);
    // Each cat opens a pipe to read, which lets its writer go on. All three are needed, or the
    // wait below would not return.
    test::ChildProcess readers[] = {{{"cat", single}, app.dir.File("1")},
                                    {{"cat", mixed}, app.dir.File("2")},
                                    {{"cat", beside}, app.dir.File("3")}};
    end.wait();
    // The four that were whole and the three set free: single, mixed and c.
    EXPECT_EQ(app.LinesOf("end").size(), 7u);
}

// The failure is queued on the main task thread behind the calls that begin anew.
TEST_F(RecordRoom, AFormerPlaysFailureLeavesTheNewRecordAlone) {
    auto feed = media->Publish(clip, "s0");
    app.EnterRoom();
    ASSERT_TRUE(Start("s0", Path("first")));
    EXPECT_TRUE(WaitForLength("s0", 500));
    std::promise<void> open;
    // Holds the main task thread, so that the stop, the start and the failure line up behind it in
    // this order. The future is shared because the job may have to be copied, which a plain future
    // doesn't allow.
    VUMO::AV::PostToMainTask([gate = open.get_future().share()] { gate.wait(); });
    StopRecordSingleStream("s0");
    ASSERT_TRUE(Start("s0", Path("second")));
    // Names only the stream, which both records have in common. The second play has not begun yet,
    // so the failure can only be the first one's.
    VUMO::AV::GetCallbackCenter().OnPlayStateUpdate("", "", VUMO::AV::kStateFatalError, "s0");
    open.set_value();
    EXPECT_TRUE(WaitForLength("s0", 500));
    UnInitSDK();
    EXPECT_EQ(app.Count("end s0 " + Path("first") + " 0"), 1);
    EXPECT_EQ(app.Count("end s0 " + Path("second") + " 0"), 1);
}

// The failure is known at once, but the file still has to be closed.
TEST_F(RecordRoom, AFailedPlaysRecordEndsWithItsFile) {
    auto feed = media->Publish(clip, "s0");
    std::promise<void> open;
    // The first piece of data is held at the gate, and with it the writing of the record, until
    // the test lets go.
    app.Inside("data", [gate = open.get_future().share()] { gate.wait(); });
    app.EnterRoom();
    SetMuxerOutType(kMuxerToCallback);
    ASSERT_TRUE(Start("s0", Path("slow")));
    EXPECT_TRUE(WaitForLength("s0", 500));
    VUMO::AV::GetCallbackCenter().OnPlayStateUpdate("", "", VUMO::AV::kStateFatalError, "s0");
    // The failure has been dealt with on the main task thread by now, so the missing end below
    // means that it waits for the file and is not merely late.
    VUMO::AV::RunOnMainTaskAndWait([] {});
    EXPECT_EQ(app.LinesOf("end").size(), 0u);
    open.set_value();
    // The late end still gives the play's failure as its reason, although the file was closed in
    // order.
    EXPECT_TRUE(app.WaitFor("end s0 " + Path("slow") + " " +
                            std::to_string(kRecordPlayFailed + int(VUMO::AV::kStateFatalError))));
    UnInitSDK();
    // The SDK's end finds the record already reported and must not tell of it again.
    EXPECT_EQ(app.LinesOf("end").size(), 1u);
    SetMuxerOutType(kMuxerToFile);
}

TEST_F(RecordRoom, TheThirteenthStreamIsRefused) {
    // One process feeds them all.
    std::vector<std::string> others;
    for (int i = 1; i < kStreams; ++i)
        others.insert(others.end(), {"-f", "flv", media->RtmpUrl(Stream(i)), "-c", "copy"});
    auto feed = media->Publish(clip, "s0", 1, others);
    app.EnterRoom();
    ASSERT_EQ(GetMaxRecordCount(), kStreams - 1);
    // The first twelve, s0 to s11, take up all there is. The order for s12 is accepted too and
    // refused only later.
    for (int i = 0; i < kStreams; ++i) ASSERT_TRUE(Start(Stream(i), Path(Stream(i))));
    const std::string refused = std::to_string(kErrorNotStarted);
    EXPECT_TRUE(app.WaitFor("end s12 " + Path("s12") + " " + refused));
    // The refusal is told twice, once for the record and once for the play it would have needed.
    EXPECT_TRUE(app.WaitFor("play " + refused + " s12"));

    // A second record of a stream is refused too, and leaves the first alone.
    ASSERT_TRUE(Start("s0", Path("again")));
    EXPECT_TRUE(app.WaitFor("end s0 " + Path("again") + " " + refused));
    // Neither refusal may have stopped any of the twelve.
    for (int i = 0; i < kStreams - 1; ++i) EXPECT_TRUE(WaitForLength(Stream(i), 1000)) << i;
    // One that stops makes room.
    StopRecordSingleStream("s3");
    ASSERT_TRUE(Start("s12", Path("s12-b")));
    EXPECT_TRUE(WaitForLength("s12", 500));
    UnInitSDK();
    // One that ran throughout, the one that was stopped, the last that found room and the one that
    // took the free place.
    for (const char* name : {"s0", "s3", "s11", "s12-b"})
        EXPECT_EQ(test::DecodeErrors(Path(name)), "");
}

TEST_F(RecordRoom, AStreamThatIsPlayedCanBeRecorded) {
    auto feed = media->Publish(clip, "s0");
    app.EnterRoom();
    ASSERT_TRUE(StartPlayingStream("s0", nullptr, nullptr));
    VumoRecordStatus status;
    // To play a stream is not to record it, so there is no status yet.
    EXPECT_FALSE(GetRecordStatus("s0", status)) << "not recorded yet";
    ASSERT_TRUE(Start("s0", Path("early")));  // the play has only been asked for
    EXPECT_TRUE(WaitForLength("s0", 500));
    UnInitSDK();
    EXPECT_EQ(app.Count("end s0 " + Path("early") + " 0"), 1);
}

// A media thread that waited for the main task thread could hang for ever: each waits for the
// other.
TEST_F(RecordRoom, WaitingCallsAreRefusedWhileMediaWait) {
    auto feed = media->Publish(clip, "s0");
    std::atomic<int> accepted{0}, refused{0};
    // The counters are atomic because the hook counts on another thread than the one that reads
    // them.
    app.Inside("data", [&] {
        VumoRecordStatus status;
        for (const bool result :
             {GetRecordStatus("s0", status), SetIMCallback(nullptr), UnInitSDK()})
            ++(result ? accepted : refused);
    });
    app.EnterRoom();
    SetMuxerOutType(kMuxerToCallback);
    ASSERT_TRUE(Start("s0", Path("data")));
    EXPECT_TRUE(WaitForLength("s0", 500));
    StopRecordSingleStream("s0");
    EXPECT_TRUE(app.WaitFor("end s0 " + Path("data") + " 0"));
    SetMuxerOutType(kMuxerToFile);
    EXPECT_EQ(accepted, 0);
    // Each piece of data adds three refusals, so this also proves that the hook has run at all.
    EXPECT_GE(refused, 3);
}

}  // namespace
