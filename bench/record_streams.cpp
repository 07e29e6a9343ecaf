// What recording costs: 12 streams of 3 Mbit/s for 20 s in this process, while 12 "ffmpeg -c copy"
// record the same. Prints CPU time and memory of both. Takes about a minute.
#include <sys/resource.h>

#include <cstdio>
#include <fstream>

#include "engine/control/engine.h"
#include "engine/framework/engine_config.h"
#include "engine/framework/log.h"
#include "support/media_server.h"

namespace {

constexpr int kStreams = 12;
constexpr int kSeconds = 20;

double CpuSeconds(int who) {
    rusage usage{};
    getrusage(who, &usage);
    const auto seconds = [](const timeval& t) {
        return double(t.tv_sec) + double(t.tv_usec) / 1e6;
    };
    return seconds(usage.ru_utime) + seconds(usage.ru_stime);
}

double ResidentMb() {
    std::ifstream status("/proc/self/status");
    for (std::string line; std::getline(status, line);)
        if (line.starts_with("VmRSS:")) return std::stod(line.substr(6)) / 1024;
    return 0;
}

void Record(AVE::CEngine& engine, const test::MediaServer& server, int channel) {
    const auto file = server.Dir().File("ours" + std::to_string(channel) + ".flv");
    engine.StartRecord(channel, {.path = file});
    engine.StartPlay(server.RtmpUrl("s").c_str(), channel, nullptr, 0, nullptr);
}

}  // namespace

int main() {
    test::MediaServer server;
    if (!server.Start()) return 1;
    std::puts("encoding the stream");
    const auto encoded =
        server.MakeClip("clip.ts", {.seconds = kSeconds + 20,
                                    .width = 1280,
                                    .height = 720,
                                    .extra = {"-b:v", "3M", "-minrate", "3M", "-maxrate", "3M",
                                              "-bufsize", "3M", "-x264-params", "nal-hrd=cbr"}});
    // Through MPEG-TS, so that the AAC has the short configuration that records take as it is.
    const auto clip = server.Dir().File("clip.flv");
    test::ChildProcess remux({"ffmpeg", "-v", "error", "-i", encoded, "-c", "copy", clip},
                             server.Dir().File("remux.log"));
    if (encoded.empty() || remux.Wait() != 0) return 1;

    AVE::SetLogCallback([](int, const char*) {});
    AVE::GetEngineConfig().SetConfig("max_channels=12");
    AVE::CEngine* engine = AVE::CreateEngine();
    engine->Init();
    engine->Start(AVE::EngineMode::RecordOnly);
    auto feed = server.Publish(clip, "s");

    Record(*engine, server, 0);
    std::this_thread::sleep_for(std::chrono::seconds(8));
    const double oneStreamMb = ResidentMb();

    std::printf("recording %d streams for %d s\n", kStreams, kSeconds);
    const double cpuBefore = CpuSeconds(RUSAGE_SELF), childrenBefore = CpuSeconds(RUSAGE_CHILDREN);
    std::vector<test::ChildProcess> others;
    for (int i = 0; i < kStreams; ++i) {
        if (i > 0) Record(*engine, server, i);
        others.emplace_back(
            std::vector<std::string>{"ffmpeg", "-v", "error", "-i", server.RtmpUrl("s"), "-t",
                                     std::to_string(kSeconds), "-c", "copy",
                                     server.Dir().File("ffmpeg" + std::to_string(i) + ".flv")},
            server.Dir().File("ffmpeg" + std::to_string(i) + ".log"));
    }
    std::this_thread::sleep_for(std::chrono::seconds(kSeconds));
    const double cpu = CpuSeconds(RUSAGE_SELF) - cpuBefore;
    const double allStreamsMb = ResidentMb();
    for (auto& ffmpeg : others) ffmpeg.Wait();
    const double ffmpegCpu = CpuSeconds(RUSAGE_CHILDREN) - childrenBefore;

    engine->Stop();
    AVE::DestroyEngine(engine);
    std::printf("this library: %.2f s of CPU, %.1f MB for each further stream\n", cpu,
                (allStreamsMb - oneStreamMb) / (kStreams - 1));
    std::printf("ffmpeg x %d:  %.2f s of CPU\n", kStreams, ffmpegCpu);
}
