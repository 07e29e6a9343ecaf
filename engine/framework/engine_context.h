#pragma once

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <string_view>
#include <vector>

#include "engine/framework/member_delegate.h"
#include "engine/framework/ref_obj.h"

namespace AVE {

// What the modules of one engine share: the sinks that the clock centre calls every 20 ms, and
// services found by name. Modules register in their SetContext, at every engine start, while the
// clock stands. Lives as long as the engine.
class CEngineContext {
public:
    static constexpr size_t kMaxServices = 3;

    // Called on every tick, in the order they were added: first the video sinks, with the
    // clock in seconds, and the video mix; then the audio sinks and the audio mix.
    void AddTickSink(MemberDelegate<int()> sink) { m_sinks.push_back(std::move(sink)); }
    void AddVideoTickSink(MemberDelegate<int(double clockSeconds)> sink) {
        m_videoSinks.push_back(std::move(sink));
    }
    void SetMixDelegate(MemberDelegate<int()> mix) { m_mix = std::move(mix); }
    void SetVideoMixDelegate(MemberDelegate<int(int64_t clock)> mix) {
        m_videoMix = std::move(mix);
    }

    // "clock" is in units of 100 ns.
    void VideoTick(int64_t clock);
    void AudioTick();

    // The delay that the worst of the playing streams needs. The others take it too, which keeps
    // people who talk to each other in step. The engine collects it anew after every audio tick.
    void ClearSharedDelay() { m_sharedDelayMs = 0; }
    void RaiseSharedDelay(int ms) { m_sharedDelayMs = std::max(m_sharedDelayMs, ms); }
    int SharedDelayMs() const { return m_sharedDelayMs; }

    // At most three; a further one is ignored.
    void AddService(Ref<IService> service);
    // Null when there is none. The service stays as long as the context.
    IService* FindService(std::string_view name) const;

    // Sources introduce themselves to media servers as a cloud recorder. Any thread.
    void SetCloudRecorder(bool on) { m_cloudRecorder = on; }
    bool IsCloudRecorder() const { return m_cloudRecorder; }

    int Start() {
        ClearSharedDelay();
        return 0;
    }
    // Forgets all sinks and mix delegates: the modules behind them may go now, and the next start
    // registers anew. Call it after every module has stopped. Services stay.
    int Stop();

private:
    std::vector<MemberDelegate<int()>> m_sinks;
    std::vector<MemberDelegate<int(double)>> m_videoSinks;
    MemberDelegate<int()> m_mix;
    MemberDelegate<int(int64_t)> m_videoMix;
    int m_sharedDelayMs = 0;
    std::vector<Ref<IService>> m_services;
    std::atomic<bool> m_cloudRecorder{false};
};

}  // namespace AVE
