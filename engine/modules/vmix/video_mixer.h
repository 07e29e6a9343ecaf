#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <vector>

#include "engine/framework/data_buffer_pool.h"
#include "engine/framework/module_base.h"
#include "engine/framework/worker_loop.h"
#include "engine/modules/vmix/layout.h"
#include "engine/modules/vmix/mix_input.h"

namespace AVE {

// The video mixer: composes the pictures of all channels into one, as its layout says.
// Input i takes the pictures of channel i, each with its format; output 0 gives I420 pictures
// with the time of the tick at which they were due, and their format ahead of the first and
// whenever their size changes.
//
// The engine's clock paces it. It composes and sends on its own thread "video_mix_disp", between
// StartDisplay and StopDisplay, whether inputs have pictures or not. When that thread falls behind,
// the last picture stands in for those that it missed, up to a few: the rate stays.
class CVMix : public CModuleBase {
public:
    static constexpr int kMinFps = 2;
    static constexpr int kMaxFps = 50;  // a picture every tick

    // An input for each play channel ("max_channels" of the configuration) and four more.
    CVMix();
    ~CVMix() override { StopDisplay(); }

    // What the pictures look like. May be changed at any time, on any thread.
    CLayout& Layout() { return m_layout; }

    // While the engine stands. Returns the rate that holds, between the limits above: encoder and
    // clock centre need the same.
    int SetFps(int fps);
    // Gets what CLayout::SetLayoutInfo was given, once, ahead of the next picture and on the same
    // thread. Before StartDisplay.
    void SetLayoutInfoSink(MemberDelegate<void(const std::vector<uint8_t>&)> sink);

    int SetContext(CEngineContext* context) override;
    ModulePin GetInputPin(int index) override;
    int SetOutputPin(int index, const ModulePin& pin) override;
    int Start() override;
    int Stop() override;

    // Begins and ends with the mixed record. Not from the output pin.
    void StartDisplay();
    // Returns when no picture goes out any more.
    void StopDisplay();

private:
    int OnVideoTick(int64_t clock);
    bool IsDue(int64_t clock);
    void ComposeDue();
    void Compose(int64_t clock, int64_t time);
    void Send(int64_t clock);
    void Draw(const MixLayout& layout, int64_t time, MediaFrame& picture);

    CLayout m_layout;
    CMixClock m_clock;
    std::vector<std::unique_ptr<CMixInput>> m_inputs;
    ModulePin m_output;
    MemberDelegate<void(const std::vector<uint8_t>&)> m_layoutInfoSink;

    // Of the thread that ticks. Units of 100 ns.
    int64_t m_framePeriod = 10000000 / 15;
    int64_t m_lastTick = 0;
    int64_t m_lastFrame = 0;
    int64_t m_carry = 0;  // how late the frames so far have become

    std::mutex m_displayMutex;  // while the thread starts or stops
    std::atomic<bool> m_displaying{false};
    CWorkerLoop m_worker;
    int m_composeTask;

    struct Due {
        int64_t clock;  // of the tick
        int64_t time;   // without the tick's distance from the frame rate
    };
    std::mutex m_dueMutex;
    std::vector<Due> m_due;  // pictures that have not been sent

    // Of "video_mix_disp".
    CDataBufferPool m_pool;
    MediaFrame m_picture;  // the last one
    MediaFormat m_sentFormat;
    std::shared_ptr<const std::vector<uint8_t>> m_sentInfo;
    std::atomic<bool> m_sendFormat{true};
};

}  // namespace AVE
