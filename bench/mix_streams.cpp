// What mixing costs: 4 streams of 1280 x 720 at 25 frames a second become one record, in this
// process and by ffmpeg with the same encoder, side by side. Prints the CPU time of both.
//
//     mix_streams_bench [STREAMS [SECONDS]]
#include <sys/resource.h>

#include <cstdio>
#include <cstdlib>

#include "engine/control/engine.h"
#include "engine/framework/engine_config.h"
#include "engine/framework/log.h"
#include "support/media_server.h"

namespace {

constexpr int kWidth = 1280, kHeight = 720, kFps = 25, kBitrate = 3000000;

// User and system time together. RUSAGE_SELF takes in all threads of this process; RUSAGE_CHILDREN
// counts a child only once it has ended and been waited for, so that has to happen before the
// second reading.
double CpuSeconds(int who) {
    rusage usage{};
    getrusage(who, &usage);
    const auto seconds = [](const timeval& t) {
        return double(t.tv_sec) + double(t.tv_usec) / 1e6;
    };
    return seconds(usage.ru_utime) + seconds(usage.ru_stime);
}

// The inputs side by side, two or more in a row, as both programs lay them out.
struct Grid {
    // The smallest square that holds the streams sets the columns, and the rows are rounded up. 4
    // streams give 2 x 2 cells of 640 x 360; 5 give 3 columns and (5 + 2) / 3 = 2 rows, so cells
    // of 426 x 360 with one left empty. There must be at least one stream: with none, rows would
    // be 0 and a divisor.
    explicit Grid(int streams) {
        while (columns * columns < streams) ++columns;
        rows = (streams + columns - 1) / columns;
        width = kWidth / columns & ~1;
        height = kHeight / rows & ~1;
    }
    int columns = 1, rows, width, height;
};

double MixHere(const test::MediaServer& server, int streams, int seconds) {
    const Grid grid(streams);
    AVE::GetEngineConfig().SetConfig("max_channels=12");
    AVE::CEngine* engine = AVE::CreateEngine();
    engine->Init();
    engine->SetVideoFps(kFps);
    engine->SetVideoBitrate(kBitrate);
    AVE::CLayout& layout = engine->Layout();
    layout.LockMix();
    layout.SetCanvasSize(kWidth, kHeight);
    for (int i = 0; i < streams; ++i) {
        // Row and column of the cell: the last of 4 streams (i = 3) has top 360 and left 640, so
        // its rectangle is {360, 640, 720, 1280}.
        const int top = i / grid.columns * grid.height, left = i % grid.columns * grid.width;
        layout.SetLayout(i, 0, {top, left, top + grid.height, left + grid.width}, 1);
    }
    layout.UnlockMix();
    engine->Start(AVE::EngineMode::MixAndRecord);
    for (int i = 0; i < streams; ++i)
        engine->StartPlay(server.RtmpUrl("s").c_str(), i, nullptr, 0, nullptr);
    // Lets the inputs connect and begin before the first reading, so that this isn't counted.
    std::this_thread::sleep_for(std::chrono::seconds(3));
    const double before = CpuSeconds(RUSAGE_SELF);
    engine->StartRecord(AVE::kMixedChannel, {.path = server.Dir().File("ours.mp4")});
    std::this_thread::sleep_for(std::chrono::seconds(seconds));
    engine->StopRecord(AVE::kMixedChannel);
    // Read before Stop and DestroyEngine, so taking the engine down isn't counted.
    const double cpu = CpuSeconds(RUSAGE_SELF) - before;
    engine->Stop();
    AVE::DestroyEngine(engine);
    return cpu;
}

std::vector<std::string> FfmpegMix(const test::MediaServer& server, int streams, int seconds) {
    const Grid grid(streams);
    std::vector<std::string> args{"ffmpeg", "-y", "-v", "error"};
    std::string filter, stacked, places, mixed;
    for (int i = 0; i < streams; ++i) {
        const std::string n = std::to_string(i);
        args.insert(args.end(), {"-i", server.RtmpUrl("s")});
        // The n in [n:v] is the input's place among the -i options, so both are added in the same
        // order. With 4 streams, places becomes "0_0|640_0|0_360|640_360", the left and top of
        // each cell.
        filter += "[" + n + ":v]scale=" + std::to_string(grid.width) + ":" +
                  std::to_string(grid.height) + "[v" + n + "];";
        stacked += "[v" + n + "]";
        mixed += "[" + n + ":a]";
        places += (i ? "|" : "") + std::to_string(i % grid.columns * grid.width) + "_" +
                  std::to_string(i / grid.columns * grid.height);
    }
    // xstack takes two inputs or more. A single stream goes through null and anull, which change
    // nothing but provide the labels [v] and [a] that -map asks for.
    if (streams > 1)
        filter += stacked + "xstack=inputs=" + std::to_string(streams) + ":layout=" + places +
                  "[v];" + mixed + "amix=inputs=" + std::to_string(streams) + "[a]";
    else
        filter += "[v0]null[v];[0:a]anull[a]";
    // Options after the inputs apply to the output. -t ends it after the given seconds, so ffmpeg
    // exits by itself and main can wait for it.
    args.insert(args.end(), {"-filter_complex",
                             filter,
                             "-map",
                             "[v]",
                             "-map",
                             "[a]",
                             "-r",
                             std::to_string(kFps),
                             "-c:v",
                             "libx264",
                             "-preset",
                             "veryfast",
                             "-tune",
                             "zerolatency",
                             "-profile:v",
                             "baseline",
                             "-threads",
                             "1",
                             "-b:v",
                             std::to_string(kBitrate),
                             "-g",
                             std::to_string(kFps * 2),
                             "-c:a",
                             "aac",
                             "-b:a",
                             "96k",
                             "-t",
                             std::to_string(seconds),
                             server.Dir().File("ffmpeg.mp4")});
    return args;
}

}  // namespace

int main(int argc, char** argv) {
    const int streams = argc > 1 ? std::atoi(argv[1]) : 4;
    const int seconds = argc > 2 ? std::atoi(argv[2]) : 20;
    // atoi gives 0 for text that is no number, which is refused here. 12 is also the max_channels
    // that MixHere sets.
    if (streams < 1 || streams > 12 || seconds < 1) return 2;
    test::MediaServer server;
    if (!server.Start()) return 1;
    // The spare 20 s cover the 3 s before the record and the time both programs take to start.
    const auto clip = server.MakeClip(
        "clip.flv", {.seconds = double(seconds) + 20, .width = 1280, .height = 720, .fps = kFps});
    if (clip.empty()) return 1;
    AVE::SetLogCallback([](int, const char*) {});

    auto feed = server.Publish(clip, "s");
    std::printf("mixing %d streams for %d s\n", streams, seconds);
    const double childrenBefore = CpuSeconds(RUSAGE_CHILDREN);
    test::ChildProcess ffmpeg(FfmpegMix(server, streams, seconds), server.Dir().File("mix.log"));
    const double ours = MixHere(server, streams, seconds);
    if (ffmpeg.Wait(std::chrono::seconds(60)) != 0) {
        std::printf("ffmpeg failed: %s\n", server.Log("mix.log").c_str());
        return 1;
    }
    // ffmpeg has been waited for, so its time is in this reading.
    const double theirs = CpuSeconds(RUSAGE_CHILDREN) - childrenBefore;
    std::printf("this library: %.1f s of CPU\nffmpeg:       %.1f s of CPU\n", ours, theirs);
}
