/*
 * Simulates an input and a mixer whose clocks differ and checks which pictures the queue gives
 * out. Mix() pushes numbered pictures at scattered times, calls Choose() once per mix period and
 * derives losses, repeats and delay from the numbers it gets back. The tests compare these with
 * what the two rates make unavoidable, and check that Clear() leaves nothing to choose.
 */
#include "engine/modules/vmix/picture_queue.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "engine/framework/media_frame.h"
#include "support/pictures.h"

namespace AVE {
namespace {

constexpr int64_t kMixPeriod = 40 * kMs;

struct Outcome {
    int lost = 0;
    int repeated = 0;
    int64_t longestWait = 0;
};

// Ten minutes of an input whose pictures come up to `scatter` late.
Outcome Mix(double inputPeriod, int64_t scatter, int64_t phase) {
    // Seeded from the phase, so a failing case fails again in the same way.
    std::minstd_rand random(unsigned(phase + 1));
    CPictureQueue queue;
    MediaFrame picture = test::MakePicture(2, 2, {});
    Outcome outcome;
    int64_t shown = -1, next = 0, came = -1;
    const auto due = [&](int64_t number) { return phase + int64_t(double(number) * inputPeriod); };
    const auto scattered = [&] { return due(next) + int64_t(random()) % (scatter + 1); };
    came = scattered();
    for (int64_t time = 0; time < 600000 * kMs; time += kMixPeriod) {
        // Scatter could put a picture ahead of the one before it; the maximum keeps arrival times
        // from running backwards.
        for (; came <= time; came = std::max(came, scattered())) {
            // The time stamp holds a running number, so a gap means lost pictures and the same
            // number a repeat: 9 after 7 is one lost, 7 after 7 one repeated.
            picture.pts = next++;
            EXPECT_EQ(queue.Push(picture, came), 0);
        }
        const MediaFrame* chosen = queue.Choose(time);
        if (!chosen) continue;
        if (shown >= 0) {
            outcome.repeated += chosen->pts == shown;
            outcome.lost += int(std::max<int64_t>(chosen->pts - shown - 1, 0));
        }
        // The wait counts from when the picture was due, not from when it came, so it includes the
        // scatter. Repeats don't count.
        if (chosen->pts != shown)
            outcome.longestWait = std::max(outcome.longestWait, time - due(chosen->pts));
        shown = chosen->pts;
    }
    return outcome;
}

// The counts follow from ten minutes holding 15000 mixes: 30 pictures a second make 18000, so 3000
// are lost, and 15 a second make 9000, so 6000 are repeated.
TEST(PictureQueue, LosesAndRepeatsOnlyWhatTheClocksForce) {
    const struct {
        const char* what;
        double period;  // ms
        int lost, repeated;
    } cases[] = {
        {"the mix's own rate", 40, 0, 0},       {"0.1 % faster", 39.96, 15, 0},
        {"0.1 % slower", 40.04, 0, 15},         {"30 pictures a second", 1000 / 30.0, 3000, 0},
        {"50 pictures a second", 20, 15000, 0}, {"15 pictures a second", 1000 / 15.0, 0, 6000},
    };
    for (const auto& c : cases)
        for (int phase = 0; phase < 40; phase += 3) {
            SCOPED_TRACE(std::string(c.what) + ", phase " + std::to_string(phase));
            const auto outcome = Mix(c.period * kMs, 25 * kMs, phase * kMs);
            // One more while it finds its place, and a few wait at the end.
            EXPECT_LE(outcome.lost, c.lost + 1);
            EXPECT_GE(outcome.lost, c.lost - 5);
            EXPECT_NEAR(outcome.repeated, c.repeated, 1);
            EXPECT_LE(outcome.longestWait, kMixPeriod + CPictureQueue::kScatter + 25 * kMs);
        }
}

TEST(PictureQueue, GoesOnWithNewPicturesAfterAPause) {
    CPictureQueue queue;
    MediaFrame picture = test::MakePicture(2, 2, {});
    for (int i = 0; i < 100; ++i) {
        picture.pts = i;
        queue.Push(picture, i * kMixPeriod);
    }
    // Nothing was taken out during 100 pushes, yet the choice has to be one of the two newest
    // pictures and not the oldest.
    EXPECT_GE(queue.Choose(99 * kMixPeriod)->pts, 98);
    queue.Clear();
    EXPECT_EQ(queue.Choose(100 * kMixPeriod), nullptr);
}

}  // namespace
}  // namespace AVE
