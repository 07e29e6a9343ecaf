/*
 * Gathers connect time, delays, losses and failures for each line and turns them into results
 * relative to the line in use. Init comes first: it clears all lines and sets the start time from
 * which connect times and waiting are measured; until then m_count is 0 and the other setters
 * refuse a line. Evaluate has Rate score each line from what is known of it so far, then settles
 * the comparison by the gap in score, or by TTest on the stored delays when the gap is small.
 */
#include "engine/net/line_quality.h"

#include <algorithm>
#include <cmath>

#include "engine/framework/tick_ms.h"

namespace AVE {
namespace {

// Student's t, two-sided 95 %, from one degree of freedom on.
constexpr double kCritical[] = {12.706, 4.303, 3.182, 2.776, 2.571, 2.447, 2.365, 2.306,
                                2.262,  2.228, 2.201, 2.179, 2.160, 2.145, 2.131, 2.120,
                                2.110,  2.101, 2.093, 2.086, 2.080, 2.074, 2.069, 2.064,
                                2.060,  2.056, 2.052, 2.048, 2.045, 2.042, 2.040, 2.037,
                                2.035,  2.032, 2.030, 2.028, 2.026, 2.024, 2.023, 2.021};

}  // namespace

int CLineQuality::Init(int count, int current, uint32_t now) {
    if (count < 0 || count > kMaxLines || current < 0 || current >= kMaxLines) return -1;
    m_lines = {};
    m_count = count;
    m_current = current;
    m_start = now;
    return 0;
}

// A clock reading before the start counts as 0, because a negative value means "not connected
// yet".
int CLineQuality::SetConnectTime(int line, uint32_t now) {
    if (!Has(line)) return -1;
    m_lines[line].connectMs = std::max(0, ElapsedMs(m_start, now));
    return 0;
}

int CLineQuality::MarkFailed(int line) {
    if (!Has(line)) return -1;
    m_lines[line].failed = true;
    return 0;
}

int CLineQuality::CountSend(int line, uint32_t now) {
    if (!Has(line)) return -1;
    ++m_lines[line].sends;
    m_lines[line].lastSend = now;
    return 0;
}

int CLineQuality::AddSample(int index, int delayMs, uint8_t loss) {
    if (!Has(index)) return -1;
    Line& line = m_lines[index];
    // The array is a ring: total keeps growing and picks the slot, so the 21st sample (total 20)
    // overwrites slot 0 while samples stays at 20.
    line.delays[line.total++ % kMaxSamples] = delayMs;
    line.loss = loss;
    line.samples = std::min(line.total, kMaxSamples);
    return line.samples;
}

// Two passes, since the deviations need the finished mean. A line without samples yields zeros.
CLineQuality::Spread CLineQuality::Measure(const Line& line) {
    Spread spread;
    for (int i = 0; i < line.samples; ++i) spread.mean += line.delays[i];
    if (line.samples > 0) spread.mean /= line.samples;
    for (int i = 0; i < line.samples; ++i) {
        const double deviation = line.delays[i] - spread.mean;
        spread.squares += deviation * deviation;
    }
    return spread;
}

// Counts sends without an answer, once there are 6 of them; before that the loss reported with the
// last sample stands. Rate calls this only for a line with a sample, so total - 1 is never
// negative. With 10 sends, 8 answers, a last delay of 100 ms and a last send 50 ms ago, 120 > 50
// leaves 9 sends, and 1 * 256 / 9 gives 28.
int CLineQuality::Loss(const Line& line, uint32_t now) {
    if (line.sends < 6) return line.loss;
    int sends = line.sends;
    // The answer to the last one may still be on its way.
    const int lastDelay = line.delays[(line.total - 1) % kMaxSamples];
    if (lastDelay * 1.2 > ElapsedMs(line.lastSend, now)) --sends;
    if (sends <= line.total) return 0;
    return static_cast<int>((sends - line.total) * int64_t{256} / sends);
}

// A t-test with pooled variance. 0 means "not shown" to Evaluate, which asks for more than 0.
// kTiny keeps the divisions finite when n is 2 or all delays are alike.
double CLineQuality::TTest(const Line& line, const Line& other) {
    constexpr double kTiny = 1e-10;
    const int n = line.samples + other.samples;
    if (line.samples == 0 || other.samples == 0 || n - 2 >= static_cast<int>(std::size(kCritical)))
        return 0;
    const Spread a = Measure(line);
    const Spread b = Measure(other);
    const double variance = (a.squares + b.squares) / (n - 2 + kTiny);
    // The squared standard error of the difference between the means: n / (a * b) equals 1/a +
    // 1/b. Delays 48, 50, 52 against 58, 60, 62 give a variance of 16 / 4 = 4, an error of 6 * 4 /
    // 9 = 2.67 and a t of 10 / 1.63 = 6.1.
    const double error = n * variance / (double{1} * line.samples * other.samples + kTiny);
    return (b.mean - a.mean) / (kTiny + std::sqrt(error)) - kCritical[n - 2];
}

CLineQuality::Result CLineQuality::Rate(int index, uint32_t now) const {
    const Line& line = m_lines[index];
    const int elapsedMs = ElapsedMs(m_start, now);
    // 0 lies below the 1 that the scoring functions give at least, so such a line ranks under any
    // that was measured.
    const NetQuality bad{.score = 0, .grade = 4};
    const bool current = index == m_current;
    // While a line is still connecting, the time since Init stands in for its connect time, so its
    // score sinks the longer it takes.
    const NetQuality byConnect =
        NetGradeFromElapsed(line.connectMs >= 0 ? line.connectMs : elapsedMs);
    Result result{.loss = line.loss, .connectMs = line.connectMs};
    if (line.sends > 0 && line.samples > 0) {
        result.delayMs = static_cast<int>(Measure(line).mean);
        if (!current) result.loss = Loss(line, now);
        result.quality = NetGradeFromDelayAndLoss(result.delayMs, result.loss);
    } else if (current) {
        const bool silent = line.sends == 0 || elapsedMs >= 10000;
        result.quality = silent ? bad : NetGradeFromElapsed(elapsedMs);
    } else {
        result.quality = byConnect;
    }
    if (line.failed) result.quality = bad;
    // Good delays don't make up for a slow connect: a candidate that took 1000 ms counts as 400 ms
    // of delay and gets 71 at most.
    if (!current && result.quality.score > byConnect.score) result.quality = byConnect;
    return result;
}

std::vector<CLineQuality::Result> CLineQuality::Evaluate(uint32_t now) const {
    if (ElapsedMs(m_start, now) <= 3000) return {};
    const int currentScore = Rate(m_current, now).quality.score;
    std::vector<Result> results;
    for (int i = 0; i < m_count; ++i) {
        Result result = Rate(i, now);
        NetQuality& quality = result.quality;
        const bool ahead = quality.score > currentScore;
        // A lead of 20 points is enough by itself; a smaller one has to be borne out by the
        // delays.
        const bool clearly = quality.score > currentScore + 19 ||
                             (ahead && TTest(m_lines[i], m_lines[m_current]) > 0);
        if (i == m_current) {
            result.comparison = 0;
        } else if (quality.score < currentScore) {
            result.comparison = -1;
        } else if (clearly) {
            // A clear lead counts as better only for a line that connected within a second and
            // scores at least 60. Otherwise it is equal, but keeps its score.
            const bool quick = result.connectMs >= 0 && result.connectMs <= 1000;
            result.comparison = quick && quality.grade <= 1 ? 1 : 0;
        } else {
            // An unproven lead shrinks to one point, and the grade follows: with the current line
            // at 80, a candidate at 88 becomes 81 and drops from grade 0 to 1.
            quality.score = std::min(quality.score, currentScore + 1);
            quality.grade = NetGradeFromScore(quality.score);
        }
        results.push_back(result);
    }
    return results;
}

}  // namespace AVE
