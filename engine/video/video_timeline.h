#pragma once

#include <cstdint>
#include <optional>

namespace AVE {

// Says when a video frame is due, so that pictures follow each other as they were taken and keep
// step with the stream's sound. All times are in units of 100 ns. `now` is the play-out clock.
class CVideoTimeline {
public:
    // What the stream's sound does.
    struct Audio {
        int64_t time = 0;          // stream time of the sound that is played now
        bool playsFaster = false;  // to hold back less
        bool catchesUp = false;    // by a quarter faster, after a long stall
    };
    // How the network treats the video.
    struct Network {
        int64_t peakDelay = 0;
        int64_t reorderDepth = 0;
    };

    // The next frame begins a line of its own.
    void Restart();
    // The next frame bears this time. It may have left the line.
    void Check(int64_t time, int64_t now);
    bool IsAnchored() const { return m_isAnchored; }
    // Begins a line on which the frame is due now, or with the sound that belongs to it.
    void Anchor(int64_t time, int64_t now, const std::optional<Audio>& audio);
    int64_t DueAt(int64_t time) const { return time - m_anchorTime + m_anchorClock; }

    // After each frame that left: moves the line a little, or at once when it is far off. `held` is
    // the span of the frames that wait.
    void Released(int64_t time, int64_t now, const std::optional<Audio>& audio,
                  const Network& network, int64_t held);
    // Once a tick: `due` is when the next frame leaves.
    void MeasureLevel(int64_t due, int64_t now, int64_t held);
    int64_t Level() const { return int64_t(m_level); }

private:
    void FollowAudio(int64_t now, const Audio& audio, const Network& network, int64_t held);
    void FollowNetwork(const Network& network);

    bool m_isAnchored = false;
    int64_t m_anchorTime = 0;
    int64_t m_anchorClock = 0;
    int64_t m_lastTime = 0;
    double m_level = 0;
    int64_t m_lag = 0;  // that the picture is allowed on a bad network
};

}  // namespace AVE
