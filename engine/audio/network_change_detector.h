#pragma once

#include <array>
#include <cstdint>

namespace AVE {

// Notices when packets suddenly come with much less delay than in the seconds before, so that the
// buffer need not forget the bad times slowly.
class CNetworkChangeDetector {
public:
    static constexpr int kBins = 200;

    void Restart() { m_started = false; }
    // `bin`: the packet's delay in steps of 20 ms. True: the network became better, and Window()
    // has the packets that show it.
    bool AddSample(int bin, int64_t clockMs);

    struct Window {
        uint32_t count = 0;
        uint32_t sum = 0;
        int mean = 0;  // 256 is one bin
        std::array<uint32_t, kBins> histogram{};
    };
    const Window& LastWindow() const { return m_last; }

private:
    bool m_started = false;
    int64_t m_windowStartMs = 0;
    Window m_current;
    Window m_last;
    int m_olderMean = 0;
};

}  // namespace AVE
