#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace AVE {

// Makes sound shorter or longer without changing its pitch (WSOLA): now and then it leaves out, or
// plays again, a piece that is followed by something very similar, and blends over the joint.
// The output always ends with the last sample of the input: nothing is held back.
class CTimeScaler {
public:
    // Starts anew.
    void SetFormat(int sampleRate, int channels);
    // 100 leaves the sound as it is, less shortens it, more stretches it.
    void SetScale(int percent);
    // Appends a block of 20 ms to `out`, shorter or longer by at most 15 ms.
    void Process(std::span<const int16_t> block, std::vector<int16_t>& out);

private:
    // How far to jump, in samples of each channel; 0 when no place is similar enough.
    int FindJump();
    void Append(int jump, std::vector<int16_t>& out) const;
    int Frames(int microseconds) const {
        return int(int64_t{m_sampleRate} * microseconds / 1000000);
    }

    int m_sampleRate = 16000;
    int m_channels = 1;
    int m_percent = 100;
    double m_due = 0;              // samples still to add, or to leave out when negative
    std::vector<int16_t> m_sound;  // the last block, then this one
    size_t m_blockBegin = 0;
    std::vector<float> m_mono;  // the same, all channels added
};

}  // namespace AVE
