// Numbers and switches of the AV layer that the application and the service may change.
// Written on "mt", read on any thread.
#pragma once

#include <atomic>
#include <cstdint>

namespace VUMO::AV {

// A value that remembers where it started.
template <typename T>
class Tunable {
public:
    explicit Tunable(T initial) : m_initial(initial), m_current(initial) {}

    T Get() const { return m_current.load(std::memory_order_relaxed); }
    void Set(T value) { m_current.store(value, std::memory_order_relaxed); }
    void Reset() { Set(m_initial); }
    Tunable& operator=(const Tunable& other) {
        Set(other.Get());
        return *this;
    }

private:
    const T m_initial;
    std::atomic<T> m_current;
};

// What the initialisation data set, and nobody else. Assigning a new one takes all of it back.
struct ConfiguredTunables {
    // Publishing.
    Tunable<uint32_t> publishDispatchMode{0};  // 1: ask dispatch for addresses
    Tunable<uint32_t> publishDenyMaxRetries{8};
    Tunable<uint32_t> publishSuccessDuration{15};
    Tunable<uint64_t> networkBrokenTimeout{600};
    Tunable<uint64_t> publishRetryTimeout{120};
    Tunable<bool> publishAuthentication{false};

    // Playing.
    Tunable<uint32_t> playDispatchMode{0};  // 1: ask dispatch for addresses
    Tunable<bool> allowPlayingSpecificUrl{false};
    Tunable<uint32_t> liveBreakSamplingDuration{30};
    Tunable<uint32_t> playDenyMaxRetries{8};
    Tunable<uint32_t> playSuccessDuration{15};

    Tunable<bool> ownTransport{false};
    // Tries of one URL path a minute; 0: no limit.
    Tunable<uint32_t> requestFrequencyThreshold{30};
    // Seconds between charge samples. 0: none are taken.
    Tunable<uint32_t> chargeInfoReportCycle{0};
};

struct SettingTunables : ConfiguredTunables {
    // Publishing. Sizes in pixels, bitrate in bit/s.
    Tunable<uint32_t> publishEncodeWidth{640};
    Tunable<uint32_t> publishEncodeHeight{360};
    Tunable<uint32_t> videoFps{15};
    Tunable<uint32_t> videoBitrate{600000};
    Tunable<bool> publishFlag1{true};
    Tunable<bool> publishFlag2{true};
    Tunable<uint32_t> mixStreamOutputAudioConfig{0};

    // Playing.
    Tunable<bool> playLoopRetry{false};

    // Reported, and handed to the engine.
    Tunable<bool> hardwareEncode{false};
    Tunable<bool> hardwareDecode{false};
    Tunable<bool> rateControl{false};
    Tunable<uint32_t> audioChannelCount{1};
    Tunable<uint32_t> latencyMode{0};

    Tunable<uint32_t> playQualityMonitorCycleMs{3000};
    Tunable<uint32_t> publishQualityMonitorCycleMs{3000};

    Tunable<uint32_t> recordMode{1};  // 3 and 4: cloud recorder
    Tunable<bool> singleAndMixRecordMode{false};
    Tunable<bool> verbose{false};  // main operations also print a console line

    Tunable<uint32_t> netType{32};  // VUMONetType
};

// Grading of played streams.
struct PlayCalcParams {
    int32_t B1 = 5, B2 = 10, B3 = 12;
    double W0 = 10.0, W1 = 5.0, W2 = -5.0, W3 = -10.0;
    double G1 = 8.0, G2 = 4.0, G3 = 0.0;
};

// Grading of published streams.
struct PublishCalcParams {
    double a = 1.0, c1 = 0.01, c2 = 0.5, Gfps = -0.1;
    double G1 = -0.1, G2 = -0.4, G3 = -0.6;
};

}  // namespace VUMO::AV
