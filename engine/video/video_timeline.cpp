#include "engine/video/video_timeline.h"

#include <algorithm>
#include <cstdlib>

#include "engine/framework/media_frame.h"

namespace AVE {
namespace {

constexpr int64_t kFrame = 666666;
constexpr int64_t kLargestStep = 4000 * kMs;  // of the time stamps
constexpr int64_t kTooEarly = 10000 * kMs;
// A picture is decoded and then waits up to 80 ms for its turn in the mix.
constexpr int64_t kAheadOfAudio = 30 * kMs;
// While sound and pictures catch up, more of them come than the mix shows: they wait as long as
// they can, and this line runs behind the sound.
constexpr int64_t kAheadToCatchUp = 80 * kMs;

constexpr int64_t kFarOff = 200 * kMs;
constexpr int64_t kUnrelated = 4000 * kMs;
constexpr int64_t kInStep = 15 * kMs;
constexpr int64_t kLater = 133333;  // least steps for each frame
constexpr int64_t kSooner = 66667;
constexpr int64_t kMuchSooner = 333333;

}  // namespace

void CVideoTimeline::Restart() {
    m_isAnchored = false;
    m_level = 0;
}

void CVideoTimeline::Check(int64_t time, int64_t now) {
    if (!m_isAnchored) return;
    const int64_t due = DueAt(time);
    if (time < m_lastTime || time - m_lastTime > kLargestStep || now - due > kLargestStep ||
        due - now > kTooEarly)
        m_isAnchored = false;
}

void CVideoTimeline::Anchor(int64_t time, int64_t now, const std::optional<Audio>& audio) {
    m_isAnchored = true;
    m_level = 0;
    m_lastTime = time;
    m_anchorClock = now;
    m_anchorTime = audio ? audio->time + kAheadOfAudio : time;
    if (std::abs(DueAt(time) - now) >= kUnrelated) m_anchorTime = time;
}

void CVideoTimeline::Released(int64_t time, int64_t now, const std::optional<Audio>& audio,
                              const Network& network, int64_t held) {
    m_lastTime = time;
    if (audio)
        FollowAudio(now, *audio, network, held);
    else
        FollowNetwork(network);
}

void CVideoTimeline::FollowAudio(int64_t now, const Audio& audio, const Network& network,
                                 int64_t held) {
    const bool isRough = network.peakDelay > 5 * held && network.peakDelay > 300 * kMs &&
                         network.reorderDepth > 100 * kMs;
    m_lag = isRough ? std::min(m_lag + kMuchSooner, 200 * kMs) : m_lag / 2;

    const int64_t ahead = now - DueAt(audio.time);
    const int64_t off = ahead - (audio.catchesUp ? kAheadToCatchUp : kAheadOfAudio) + m_lag;
    const int64_t distance = std::abs(off);
    if (distance > kFarOff && distance < kUnrelated) {
        m_anchorClock += off;
    } else if (off > kInStep) {
        // Sound that is played faster comes up by itself.
        if (!audio.playsFaster || network.peakDelay > held)
            m_anchorClock += distance < kUnrelated ? std::max(kLater, off / 4) : kFrame;
    } else if (off < -kInStep) {
        m_anchorClock -= distance < kUnrelated ? std::max(kSooner, -off / 4) : 2 * kFrame;
    }
}

// Without sound only the delay matters that the network needs.
void CVideoTimeline::FollowNetwork(const Network& network) {
    const int64_t surplus = Level() - network.peakDelay;
    if (surplus < -100 * kMs)
        m_anchorClock += kLater;
    else if (surplus > 500 * kMs)
        m_anchorClock -= kMuchSooner;
    else if (surplus > 50 * kMs)
        m_anchorClock -= kSooner;
}

void CVideoTimeline::MeasureLevel(int64_t due, int64_t now, int64_t held) {
    m_level = 0.995 * m_level + 0.005 * double(due + kFrame / 2 - now + held);
}

}  // namespace AVE
