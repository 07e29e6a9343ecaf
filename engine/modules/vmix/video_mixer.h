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
// Input i takes channel i's pictures; output 0 gives I420 pictures without time stamps, and their
// format first and whenever their size changes. The clock centre stamps them.
//
// The engine's video tick paces it. It composes and sends on its own thread "video_mix_disp",
// between StartDisplay and StopDisplay: from the first picture of any input on, or at once with
// SetAlwaysOutput or a timecode.
class CVMix : public CModuleBase {
public:
    static constexpr int kMinFps = 2;
    static constexpr int kMaxFps = 50;  // one composition a tick

    // Has an input for each play channel ("max_channels" of the configuration) and four more.
    CVMix();
    ~CVMix() override { StopDisplay(); }

    // At any time.
    CLayout& Layout() { return m_layout; }

    // While the engine stands. Returns the rate that holds, kMinFps to kMaxFps: the encoder and
    // the clock centre need the same.
    int SetFps(int fps);
    void SetAlwaysOutput(bool always) { m_alwaysOutput = always; }
    // Takes what SetLayoutInfo was given, once, ahead of the next picture. Before Start.
    void SetLayoutInfoSink(MemberDelegate<void(const std::vector<uint8_t>&)> sink);

    int SetContext(CEngineContext* context) override;
    ModulePin GetInputPin(int index) override;
    int SetOutputPin(int index, const ModulePin& pin) override;
    int Start() override;
    int Stop() override;

    // With the mixed record. Not from the output pin.
    void StartDisplay();
    // Returns when no picture goes out any more.
    void StopDisplay();

    // "clock" in units of 100 ns.
    int OnVideoTick(int64_t clock);

private:
    bool IsDue(int64_t clock);
    bool HasOutput() const;
    void ComposeFrame();

    CLayout m_layout;
    std::vector<std::unique_ptr<CMixInput>> m_inputs;
    ModulePin m_output;
    MemberDelegate<void(const std::vector<uint8_t>&)> m_layoutInfoSink;
    std::atomic<bool> m_alwaysOutput;

    // Of the thread that ticks, in units of 100 ns.
    int64_t m_framePeriod;
    int64_t m_lastTick = 0;
    int64_t m_lastFrame = 0;
    int64_t m_carry = 0;  // by how much the frames so far came late

    std::mutex m_displayMutex;  // held while the thread starts or stops
    std::atomic<bool> m_displaying{false};
    std::atomic<bool> m_composed{false};  // since StartDisplay
    std::atomic<bool> m_sendFormat{true};
    CWorkerLoop m_worker;
    int m_composeTask;

    // Of "video_mix_disp".
    CDataBufferPool m_pool;
    MediaFormat m_sentFormat;
    std::shared_ptr<const std::vector<uint8_t>> m_sentInfo;
    CCanvas m_canvas;
};

}  // namespace AVE
