#pragma once

#include <cstdint>

namespace AVE {

// Tells from the times at which packets were sent and arrived whether a queue is growing on their
// way: a Kalman filter follows the change of the delay, and a threshold that adapts judges it.
class COveruseDetector {
public:
    enum Usage : int { kUnder = -1, kNormal = 0, kOver = 1 };

    // From one packet to the next: the sender's time, ours, and the difference of their lengths.
    // "loss" is in 1/256.
    void Update(int sentStepMs, int arrivalStepMs, int lengthStep, int64_t now, uint8_t loss);
    Usage State() const { return m_usage; }

private:
    void Filter(int sentStepMs, double delayStep, int lengthStep);
    double ClampOutlier(double delayStep, int64_t now);
    void UpdateNoise(double residual, int sentStepMs);
    void Judge(int sentStepMs);
    void AdaptThreshold(int64_t now, uint8_t loss);

    // The delay's change is lengthStep * slope + offset + noise.
    double m_slope = 0.008;
    double m_offset = 0;
    double m_lastOffset = 0;
    double m_covariance[2][2] = {{100, 0}, {0, 1.5}};
    double m_noiseMean = 0;
    double m_noiseVariance = 1500;
    int m_steps = 0;
    double m_stepMean = 0;
    double m_stepVariance = 0;
    int64_t m_outlierTime = 0;

    double m_offsetMean = 0;
    double m_offsetVariance = 0.04;
    double m_smoothedOffset = 0;
    double m_threshold = 0.1;
    int64_t m_thresholdTime = -1;
    int m_overCount = 0;
    Usage m_usage = kNormal;
};

}  // namespace AVE
