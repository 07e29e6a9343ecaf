#include "engine/modules/net-src/external-src/audio_transfer.h"

#include <algorithm>

#include "engine/framework/engine_context.h"

namespace AVE {
namespace {

constexpr int64_t kTick = 200000;   // 20 ms
constexpr size_t kMaxBlocks = 50;   // may wait for the clock when more comes; then
constexpr size_t kKeptBlocks = 10;  // only the newest stay
constexpr int kWatchedTicks = 100;  // applications push a second at once, at most
constexpr size_t kLateBlocks = 5;   // more than this is seen beside the pictures

size_t BlockBytes(const MediaFormat& format) {
    return size_t(format.sampleRate / 50) * size_t(format.channels) * sizeof(int16_t);
}

}  // namespace

void CAudioTransfer::EnableEncoder(bool on) {
    if (on == m_encoder.IsOn()) return;
    if (!on) {
        m_timer.Stop();
        m_encoder.Stop();
        return;
    }
    m_encoder.Start();
    if (HasMixer()) return;
    Clear();  // nobody took what came before the record: it would put the sound behind the pictures
    m_timer.Start("ext_atimer", 20, [this] { OnTick(); });
}

int CAudioTransfer::SetContext(CEngineContext* context) {
    context->AddTickSink(Bind(this, &CAudioTransfer::OnTick));
    return 0;
}

int CAudioTransfer::OnData(MediaFrame& frame) {
    std::lock_guard lock(m_mutex);
    if (!m_isStarted) {
        m_isStarted = true;
        m_format = frame.format;
        m_time = frame.dts;
        m_pcm.clear();
        m_filled = 0;
    }
    // Too much at once rather than a little every time: each cut is heard.
    const size_t block = BlockBytes(m_format);
    if (m_pcm.size() > kMaxBlocks * block)
        m_pcm.erase(m_pcm.begin(), m_pcm.end() - std::ptrdiff_t(kKeptBlocks * block));
    const auto payload = frame.Payload();
    m_pcm.insert(m_pcm.end(), payload.begin(), payload.end());
    return 0;
}

void CAudioTransfer::Clear() {
    std::lock_guard lock(m_mutex);
    m_isStarted = false;
}

int CAudioTransfer::OnTick() {
    std::lock_guard mixerLock(m_mixerMutex);
    MediaFrame block = TakeBlock();
    if (block.planes[0].length == 0) return 0;
    m_encoder.Push(block);
    if (HasMixer()) m_mixer.Send(block);
    return 0;
}

MediaFrame CAudioTransfer::TakeBlock() {
    MediaFrame block;
    std::lock_guard lock(m_mutex);
    if (!m_isStarted) return block;
    m_block.assign(BlockBytes(m_format), 0);
    const size_t present = std::min(m_pcm.size(), m_block.size());
    std::copy_n(m_pcm.begin(), present, m_block.begin());
    m_pcm.erase(m_pcm.begin(), m_pcm.begin() + std::ptrdiff_t(present));
    m_filled += m_block.size() - present;
    CatchUp();
    block.dts = block.pts = m_time;
    block.flags = kFrameTimed | kFrameFormat;
    block.format = m_format;
    block.planes[0] = {.data = m_block.data(), .length = int32_t(m_block.size())};
    m_time += kTick;
    return block;
}

// An application that was held up pushes what it missed. Silence has taken its place by then, and
// all that follows would stay late.
void CAudioTransfer::CatchUp() {
    m_leastWaiting = std::min(m_leastWaiting, m_pcm.size());
    if (++m_watched < kWatchedTicks) return;
    const size_t late = std::min(m_leastWaiting, m_filled);
    m_watched = 0;
    m_leastWaiting = SIZE_MAX;
    if (late <= kLateBlocks * m_block.size()) return;
    m_pcm.erase(m_pcm.begin(), m_pcm.begin() + std::ptrdiff_t(late));
    m_filled = 0;
}

}  // namespace AVE
