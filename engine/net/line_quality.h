#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "engine/net/net_quality.h"

namespace AVE {

// Compares up to four candidate lines to a server with the one in use.
// One thread; "now" is a reading of GetTickMs. Operations answer -1 for a line that isn't there.
class CLineQuality {
public:
    static constexpr int kMaxLines = 4;

    struct Result {
        NetQuality quality;
        int comparison = 0;  // with the current line: -1 worse, 0 equal, 1 better
        int delayMs = 0;
        int loss = 0;  // in 1/256
        int connectMs = -1;
    };

    int Init(int count, int current, uint32_t now);
    int SetConnectTime(int line, uint32_t now);
    int MarkFailed(int line);
    int CountSend(int line, uint32_t now);
    // Returns how many samples the line has now.
    int AddSample(int line, int delayMs, uint8_t loss);

    // One result for each line; none in the first three seconds.
    std::vector<Result> Evaluate(uint32_t now) const;

private:
    static constexpr int kMaxSamples = 20;
    struct Line {
        std::array<int, kMaxSamples> delays{};
        int samples = 0;  // stored
        int total = 0;    // ever added
        int sends = 0;
        uint32_t lastSend = 0;
        int connectMs = -1;
        bool failed = false;
        uint8_t loss = 0;
    };
    struct Spread {
        double mean = 0;
        double squares = 0;  // sum of squared deviations
    };

    bool Has(int line) const { return line >= 0 && line < m_count; }
    static Spread Measure(const Line& line);
    static int Loss(const Line& line, uint32_t now);
    // Positive when the delays of "line" are lower than those of "other" beyond chance.
    static double TTest(const Line& line, const Line& other);
    Result Rate(int index, uint32_t now) const;

    std::array<Line, kMaxLines> m_lines;
    int m_count = 0;
    int m_current = 0;
    uint32_t m_start = 0;
};

}  // namespace AVE
