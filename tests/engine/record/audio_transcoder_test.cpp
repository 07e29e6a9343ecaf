#include "engine/record/audio_transcoder.h"

#include <gtest/gtest.h>

#include "engine/codec/audio/aac_config.h"
#include "engine/framework/media_frame.h"

namespace AVE {
namespace {

// A record takes time that the stream skips at once for a jump.
TEST(AudioTranscoder, OnlyALongPauseCostsWhatTheEncoderHeld) {
    const struct {
        const char* what;
        int pauseMs, streamMs;
        bool isTold;  // by the source, as it does for MP3
        bool isHeldLost;
    } cases[] = {
        {"a short pause", 3000, 3000, false, false},
        {"a short pause", 3000, 3000, true, false},
        {"a long pause", 15000, 15000, false, true},
        {"a long pause", 15000, 15000, true, true},
        {"a long pause whose begin came late", 7000, 15000, false, true},
        {"a stream that begins anew after a pause", 3000, -900, false, true},
        {"a stall", 15000, 0, false, false},
        {"a jump", 0, 15000, false, false},
    };
    constexpr uint8_t kConfig[] = {0x11, 0x90};  // 48 kHz, two channels
    constexpr int kFrames = 47;                  // a second
    const auto silence = GetAacSilentFrame(kConfig, sizeof kConfig);
    for (const auto& c : cases) {
        int64_t nowMs = 1000000;
        std::vector<int64_t> times;  // ms
        CAudioTranscoder transcoder([&] { return nowMs; });
        transcoder.output = [&](MediaFrame& frame) {
            times.push_back(frame.dts / kMs);
            return 0;
        };
        const auto play = [&](int64_t beginMs) {
            for (int n = 0; n < kFrames; ++n, nowMs += 21) {
                MediaFrame frame;
                frame.format.SetAudio(kCodecAac, 48000, 2, 1024, kConfig);
                frame.dts = frame.pts = (beginMs + n * 1024 / 48) * kMs;
                frame.planes[0] = {const_cast<uint8_t*>(silence.data()), int(silence.size()), 0};
                transcoder.Transcode(frame);
            }
        };
        constexpr int64_t kBeginMs = 1000, kEndMs = kBeginMs + kFrames * 1024 / 48;
        play(kBeginMs);
        const size_t before = times.size();
        nowMs += c.pauseMs;
        if (c.isTold) transcoder.Finish();
        play(kEndMs + c.streamMs);

        ASSERT_GT(times.size(), before + kFrames / 2) << c.what;
        const int64_t nextMs = c.isHeldLost ? kEndMs + c.streamMs : times[before - 1] + 23;
        EXPECT_NEAR(double(times[before]), double(nextMs), 25) << c.what << ", told: " << c.isTold;
        EXPECT_NEAR(double(times.back()), double(kEndMs + c.streamMs + 1000), 100) << c.what;
    }
}

}  // namespace
}  // namespace AVE
