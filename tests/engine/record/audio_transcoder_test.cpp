/*
 * Plays stretches of silent AAC frames through CAudioTranscoder with a pause between them, and
 * checks that the time from stamp to arrival of what comes out is that of one side of the pause.
 * Each case runs with and without a Finish at the pause.
 */
#include "engine/record/audio_transcoder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>

#include "engine/codec/audio/aac_config.h"
#include "engine/framework/media_frame.h"

namespace AVE {
namespace {

// What the encoder held back before a pause comes out behind it. A record would take the pause for
// a jump if it came with the time of then.
TEST(AudioTranscoder, SoundKeepsTheTimeOfItsArrival) {
    const struct {
        const char* what;
        // The pause on the arrival clock and the one in the stamps. They differ for a stall, where
        // the stamps go straight on, and for a jump, where the arrival does.
        int pauseMs, streamMs;
        int times = 1;
    } cases[] = {{"a short pause", 3000, 3000},
                 {"many short pauses", 600, 600, 60},
                 {"a long pause", 15000, 15000},
                 {"a long pause whose begin came late", 7000, 15000},
                 {"a stream that begins anew", 3000, -900},
                 {"a stall", 15000, 0},
                 {"a jump", 0, 15000}};
    constexpr uint8_t kConfig[] = {0x11, 0x90};  // 48 kHz, two channels
    // 47 * 1024 / 48 is 1002 ms, so a stretch lasts about a second.
    constexpr int kFrames = 47, kLengthMs = kFrames * 1024 / 48;
    const auto silence = GetAacSilentFrame(kConfig, sizeof kConfig);
    for (const auto& c : cases) {
        for (const bool isTold : {false, true}) {  // by the source, as it does for MP3
            int64_t nowMs = 1000000;
            std::vector<int64_t> delays;  // from the stream's time to the arrival, ms
            CAudioTranscoder transcoder;
            transcoder.output = [&](MediaFrame& frame) {
                delays.push_back(frame.arrivalMs - frame.dts / kMs);
                return 0;
            };
            const auto play = [&](int64_t beginMs) {
                for (int n = 0; n < kFrames; ++n) {
                    MediaFrame frame;
                    frame.format.SetAudio(kCodecAac, 48000, 2, 1024, kConfig);
                    // Calculated from n, so that rounding to whole milliseconds does not add up.
                    frame.dts = frame.pts = (beginMs + n * 1024 / 48) * kMs;
                    frame.arrivalMs = nowMs + n * 1024 / 48;
                    frame.planes[0] = {const_cast<uint8_t*>(silence.data()), int(silence.size())};
                    transcoder.Transcode(frame);
                }
                nowMs += kLengthMs;
            };
            int64_t ms = 1000;
            play(ms);
            for (int n = 0; n < c.times; ++n) {
                nowMs += c.pauseMs;
                if (isTold) transcoder.Finish();
                play(ms += kLengthMs + c.streamMs);
            }
            transcoder.Finish();

            // 47 frames at 48 kHz are about 43.2 at 44.1 kHz. One pause makes two stretches, so
            // some 89 frames, give or take 6.
            EXPECT_NEAR(double(delays.size()), (c.times + 1) * (kFrames * 44.1 / 48 + 1.5),
                        c.times * 2 + 4)
                << c.what;
            // The delay is 999000 ms at first and 1014000 behind the stall. Rows with several
            // pauses need equal values in both columns, as each pause would otherwise add another
            // delay.
            const int64_t before = 1000000 - 1000, behind = before + c.pauseMs - c.streamMs;
            for (const int64_t delay : delays)
                EXPECT_LT(std::min(std::abs(delay - before), std::abs(delay - behind)), 80)
                    << c.what << ", told: " << isTold;
        }
    }
}

}  // namespace
}  // namespace AVE
