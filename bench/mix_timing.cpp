// How well the mix keeps its inputs' time: 4 streams of numbered pictures, at the mix's own rate,
// each with a beep a second, become one record. Prints for each input how many pictures were lost
// or shown twice, and how far its pictures are behind its sound.
//
//     mix_timing_bench [SECONDS [SPEED]]      SPEED of the senders' clocks, such as 1.001
#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <map>

#include "engine/control/engine.h"
#include "engine/framework/engine_config.h"
#include "engine/framework/log.h"
#include "support/media_server.h"

namespace {

constexpr int kInputs = 4, kFps = 25, kWidth = 640, kHeight = 360;
// A cell is 640 / 16 = 40 pixels wide. 16 bits count to 65535, about 43 minutes of pictures at 25
// a second.
constexpr int kBits = 16, kCell = kWidth / kBits;  // the number is a row of black and white cells
constexpr int kSampleRate = 48000;

// 1000, 2500, 4000 and 5500 Hz are multiples of 500 Hz, so 2, 5, 8 and 11 whole waves fit the 2 ms
// window in BeepsOf, and there the sums for one tone cancel the others.
int ToneOf(int input) {
    return 1000 + 1500 * input;
}

// Draws the picture's number n into a bar at the top, lowest bit at the left: in picture 5 the
// cells 0 and 2 are white. The sound is a sine for the first 0.1 s of each second, so a beep
// begins together with each picture whose number is a multiple of kFps, which Report relies on.
// The path is empty if ffmpeg fails.
std::string MakeClip(const test::MediaServer& server, int input, int seconds) {
    std::string cells = "drawbox=w=iw:h=40:t=fill:color=black";
    for (int bit = 0; bit < kBits; ++bit)
        cells += ",drawbox=x=" + std::to_string(bit * kCell) + ":w=" + std::to_string(kCell) +
                 ":h=" + std::to_string(kCell) + ":t=fill:color=white:enable='mod(floor(n/" +
                 std::to_string(1 << bit) + "),2)'";
    const std::string path = server.Dir().File("clip" + std::to_string(input) + ".flv");
    test::ChildProcess ffmpeg(
        {"ffmpeg",
         "-v",
         "error",
         "-f",
         "lavfi",
         "-i",
         "testsrc2=s=" + std::to_string(kWidth) + "x" + std::to_string(kHeight) +
             ":r=" + std::to_string(kFps) + ":d=" + std::to_string(seconds) + "," + cells,
         "-f",
         "lavfi",
         "-i",
         "aevalsrc='if(lt(mod(t,1),0.1),0.5*sin(2*PI*" + std::to_string(ToneOf(input)) +
             "*t))':s=" + std::to_string(kSampleRate) + ":d=" + std::to_string(seconds),
         "-c:v",
         "libx264",
         "-preset",
         "ultrafast",
         "-tune",
         "zerolatency",
         "-pix_fmt",
         "yuv420p",
         "-g",
         std::to_string(kFps),
         "-c:a",
         "aac",
         "-b:a",
         "96k",
         path},
        server.Dir().File("clip.log"));
    return ffmpeg.Wait(std::chrono::minutes(3)) == 0 ? path : "";
}

void Record(const test::MediaServer& server, const std::string& path, int seconds) {
    AVE::GetEngineConfig().SetConfig("max_channels=12");
    AVE::CEngine* engine = AVE::CreateEngine();
    engine->Init();
    engine->SetVideoFps(kFps);
    engine->SetVideoBitrate(4000000);
    AVE::CLayout& layout = engine->Layout();
    layout.LockMix();
    // Room for the four clips at their own size, so that no scaling blurs the cells and PicturesOf
    // finds them at fixed places.
    layout.SetCanvasSize(2 * kWidth, 2 * kHeight);
    for (int i = 0; i < kInputs; ++i) {
        const int top = i / 2 * kHeight, left = i % 2 * kWidth;
        layout.SetLayout(i, 0, {top, left, top + kHeight, left + kWidth}, 1);
    }
    layout.UnlockMix();
    engine->Start(AVE::EngineMode::MixAndRecord);
    for (int i = 0; i < kInputs; ++i)
        engine->StartPlay(server.RtmpUrl(std::to_string(i)).c_str(), i, nullptr, 0, nullptr);
    std::this_thread::sleep_for(std::chrono::seconds(4));
    engine->StartRecord(AVE::kMixedChannel, {.path = path});
    std::this_thread::sleep_for(std::chrono::seconds(seconds));
    engine->StopRecord(AVE::kMixedChannel);
    engine->Stop();
    AVE::DestroyEngine(engine);
}

// Runs a shell command and takes its output as raw samples until it ends; no output gives an empty
// vector.
template <class Sample>
std::vector<Sample> Read(const std::string& command) {
    std::vector<Sample> samples, block(1 << 16);
    FILE* pipe = popen(command.c_str(), "r");
    while (const size_t count = fread(block.data(), sizeof(Sample), block.size(), pipe))
        samples.insert(samples.end(), block.begin(), block.begin() + ptrdiff_t(count));
    pclose(pipe);
    return samples;
}

struct Shown {
    int64_t timeMs;
    int number;
};

// What each picture of the mix shows of one input.
std::vector<Shown> PicturesOf(int input, const std::string& mix) {
    std::vector<int64_t> times;
    for (const auto& packet : test::ProbePackets(mix))
        if (packet.video) times.push_back(packet.ptsMs);
    // Crops the input's bar, for input 3 with crop=640:40:640:360, and averages each cell into one
    // gray byte, so a picture is 16 bytes. passthrough keeps ffmpeg from adding or dropping
    // pictures, which would shift them against the packet times they are paired with by index.
    const auto cells =
        Read<uint8_t>("ffmpeg -v error -i " + mix +
                      " -an -fps_mode passthrough -vf format=gray,crop=" + std::to_string(kWidth) +
                      ":" + std::to_string(kCell) + ":" + std::to_string(input % 2 * kWidth) + ":" +
                      std::to_string(input / 2 * kHeight) + ",scale=" + std::to_string(kBits) +
                      ":1:flags=area -f rawvideo -");
    std::vector<Shown> shown;
    for (size_t i = 0; i < times.size() && (i + 1) * kBits <= cells.size(); ++i) {
        int number = 0;
        for (int bit = 0; bit < kBits; ++bit)
            number |= (cells[i * kBits + size_t(bit)] > 128) << bit;
        shown.push_back({times[i], number});
    }
    return shown;
}

// When the beeps of one input begin in the mix.
std::vector<int64_t> BeepsOf(int input, const std::vector<int16_t>& pcm) {
    constexpr size_t kWindow = kSampleRate / 500;  // 2 ms: whole waves of each tone
    std::vector<int64_t> begins;
    int64_t lastLoud = -1000;
    for (size_t at = 0; at + kWindow <= pcm.size(); at += kWindow) {
        double re = 0, im = 0;
        for (size_t i = 0; i < kWindow; ++i) {
            // Correlates the window with a cosine and a sine, so the phase of the tone doesn't
            // matter. For a pure tone the value tested below is half its amplitude: 3000 stands
            // for an amplitude of 6000.
            const double phase = 2 * M_PI * ToneOf(input) * double(i) / kSampleRate;
            re += pcm[at + i] * std::cos(phase);
            im += pcm[at + i] * std::sin(phase);
        }
        if (std::hypot(re, im) / kWindow < 3000) continue;
        const auto timeMs = int64_t(at * 1000 / kSampleRate);
        // A beep lasts 100 ms and the next begins 900 ms after its end, so a loud window after
        // more than 300 ms is a new beep, while a short dip within one isn't.
        if (timeMs - lastLoud > 300) begins.push_back(timeMs);
        lastLoud = timeMs;
    }
    return begins;
}

void Report(int input, const std::vector<Shown>& shown, const std::vector<int64_t>& beeps) {
    int lost = 0, repeated = 0;
    std::string where;
    std::map<int, int64_t> firstShown;
    for (size_t i = 0; i < shown.size(); ++i) {
        // Keeps the first time of a number, so a repeated picture doesn't look late.
        firstShown.try_emplace(shown[i].number, shown[i].timeMs);
        if (i == 0) continue;
        const int step = shown[i].number - shown[i - 1].number;
        // From 7 to 10 the step is 3 and two pictures are lost; the same number again is a step of
        // 0. A step back counts as neither, but is listed with "-".
        lost += std::max(step - 1, 0);
        repeated += step == 0;
        if (step != 1 && where.size() < 200)
            where += " " + std::to_string(shown[i].timeMs) + (step ? "-" : "+");
    }
    int64_t least = 1000, most = -1000, sum = 0, count = 0;
    for (const int64_t beep : beeps)
        for (const auto& [number, timeMs] : firstShown) {
            const int64_t lag = timeMs - beep;
            // Pictures 0, 25, 50 and so on were made together with a beep. Beeps are a second
            // apart, so the 400 ms limit pairs a picture with its own beep and not with a
            // neighbour. A positive lag means that the picture comes later.
            if (number % kFps != 0 || std::abs(lag) > 400) continue;
            least = std::min(least, lag);
            most = std::max(most, lag);
            sum += lag;
            ++count;
        }
    std::printf(
        "input %d: of %zu pictures %d lost, %d repeated; behind the sound by %lld (%lld to %lld) "
        "ms%s%s\n",
        input, shown.size(), lost, repeated, static_cast<long long>(count ? sum / count : 0),
        static_cast<long long>(least), static_cast<long long>(most), where.empty() ? "" : "; at",
        where.c_str());
}

}  // namespace

int main(int argc, char** argv) {
    const int seconds = argc > 1 ? std::atoi(argv[1]) : 30;
    const double speed = argc > 2 ? std::atof(argv[2]) : 1;
    if (seconds < 1 || speed <= 0) return 2;
    test::MediaServer server;
    if (!server.Start()) return 1;
    AVE::SetLogCallback([](int, const char*) {});
    std::vector<test::ChildProcess> feeds;
    std::vector<std::string> clips;
    for (int i = 0; i < kInputs; ++i) clips.push_back(MakeClip(server, i, seconds + 15));
    for (int i = 0; i < kInputs; ++i) {
        feeds.push_back(server.Publish(clips[size_t(i)], std::to_string(i), speed));
        // 110 ms is no multiple of the 40 ms between pictures: the starts fall roughly 0, 30, 20
        // and 10 ms into a picture's time.
        std::this_thread::sleep_for(std::chrono::milliseconds(110));  // each at a time of its own
    }
    const std::string mix = server.Dir().File("mix.mp4");
    Record(server, mix, seconds);
    // Silence fills the start and the gaps, so that a sample's index divided by kSampleRate is its
    // time in the record, as BeepsOf takes it to be.
    const auto pcm = Read<int16_t>("ffmpeg -v error -i " + mix +
                                   " -vn -af aresample=async=1:first_pts=0 -ac 1 -ar " +
                                   std::to_string(kSampleRate) + " -f s16le -");
    for (int i = 0; i < kInputs; ++i) Report(i, PicturesOf(i, mix), BeepsOf(i, pcm));
}
