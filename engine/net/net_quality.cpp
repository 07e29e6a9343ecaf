/*
 * Maps network measurements onto one scale of scores, from which FromScore derives the grade.
 * Queue length, elapsed time and two other measures are first turned into an equivalent delay, so
 * that they share the curve of NetScoreFromDelay; the signal goes straight to a score. The
 * functions keep no state.
 */
#include "engine/net/net_quality.h"

#include <algorithm>
#include <cmath>

namespace AVE {
namespace {

NetQuality FromScore(int score) {
    return {.score = score, .grade = NetGradeFromScore(score)};
}
NetQuality FromDelay(int delayMs) {
    return FromScore(NetScoreFromDelay(delayMs));
}
// Cuts off rather than rounds, and stays at 1 or more because 0 is kept for a failed line.
int ToScore(float fraction) {
    return std::max(1, static_cast<int>(fraction * 100));
}

}  // namespace

int NetGradeFromScore(int score) {
    if (score >= 85) return 0;
    if (score >= 60) return 1;
    if (score >= 30) return 2;
    return score >= 1 ? 3 : 4;
}

// Each piece is written from its upper end. They meet at 100 and 250 ms, but past 500 ms the score
// drops from 60 to 47. From 800 to 1999 ms it stays at 30, and at 2000 ms it is 11.
int NetScoreFromDelay(int delayMs) {
    const int d = std::max(delayMs, 0);
    if (d <= 100) return ToScore(0.97f - 0.0003f * (d - 100));
    if (d <= 250) return ToScore(0.88f - 0.0006f * (d - 250));
    if (d <= 500) return ToScore(0.6f - 0.00112f * (d - 500));
    if (d < 800) return ToScore(0.3f - 0.0006f * (d - 800));
    return ToScore(0.3f *
                   std::exp(static_cast<float>((1000 - d) / 1000)));  // falls by whole seconds
}

// The pieces meet at 95 for 15 % and at 50 for 60 %. A loss of 77 is 30 % and scores 79.
int NetScoreFromLoss(int loss) {
    const float p = loss / 256.0f;
    if (p <= 0.15f) return ToScore(0.95f - (p - 0.15f) / 3);
    if (p <= 0.6f) return ToScore(0.5f - (p - 0.6f));
    return ToScore(-1.25f * (p - 1));
}

NetQuality NetGradeFromSendQueue(int queuedBytes, int referenceSize) {
    if (queuedBytes <= 0) return FromDelay(0);
    const double half = std::max(referenceSize / 2, 1);
    const double fill = std::min(queuedBytes / half, 1000.0);
    // Waiting bytes count as at least 500 ms. A quarter of the reference size is graded as 650 ms,
    // all of it as 3301 ms. The limit on fill keeps the cast within an int.
    return FromDelay(static_cast<int>(fill >= 1 ? (fill - 1) * 2500 + 801 : fill * 300 + 500));
}

NetQuality NetGradeFromElapsed(int elapsedMs) {
    return FromDelay(static_cast<int>(std::max(elapsedMs, 0) / 2.5));
}

NetQuality NetGradeFromDelayOffset(int value) {
    return FromDelay(static_cast<int>(value / 5.0 - 100));
}

NetQuality NetGradeFromTenths(int value) {
    if (value <= 0) return FromDelay(0);
    const double tenths = value / 10.0;
    // Both branches give 250 ms at a value of 10; 5 gives 175 ms and 20 gives 350 ms.
    return FromDelay(static_cast<int>(value > 10 ? (tenths - 1) * 100 + 250 : tenths * 150 + 100));
}

NetQuality NetGradeFromSignal(double x) {
    // The score reaches 100 at 10 already; x is limited first so that a huge one still fits the
    // cast.
    if (x > 8)
        return FromScore(std::min(100, static_cast<int>((std::min(x, 16.0) - 8) * 7.5 + 85)));
    if (x > 4) return FromScore(static_cast<int>((x - 4) * 6.25 + 60));
    if (x > 0) return FromScore(static_cast<int>(x * 7.5 + 30));
    if (x > -4) return FromScore(18);
    return FromScore(x > -8 ? 9 : 1);
}

NetQuality NetGradeFromDelayAndLoss(int delayMs, int loss) {
    const double delayScore = NetScoreFromDelay(delayMs);
    const double lossScore = NetScoreFromLoss(loss);
    // The worse the delay, the more a loss weighs.
    const double weight = 1.4 - std::pow(0.01 * delayScore, 3);
    return FromScore(std::max(1, static_cast<int>(delayScore - weight * (100 - lossScore))));
}

float NetRateFactor(int expected, int actual, bool proportional) {
    if (expected < 1 || actual < 1 || actual >= expected) return 1;
    const float ratio = static_cast<float>(actual) / expected;
    if (proportional || ratio >= 0.8f) return ratio;
    if (actual >= 2000000) return 0.8f;
    // The pieces join at their limits. 1000000 of 4000000 gives 0.7 instead of 0.25, while 200000
    // of 400000 gives 0.25 instead of 0.5.
    if (actual >= 500000) return 0.65f + (actual - 500000) * 0.15f / 1500000;
    if (actual >= 250000) return 0.3f + (actual - 250000) * 0.35f / 250000;
    if (actual >= 100000) return 0.15f + (actual - 100000) * 0.15f / 150000;
    return actual * 0.15f / 100000;
}

}  // namespace AVE
