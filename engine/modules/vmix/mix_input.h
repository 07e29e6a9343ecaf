#pragma once

#include <mutex>
#include <optional>

#include "engine/framework/module_base.h"
#include "engine/modules/vmix/canvas.h"
#include "engine/modules/vmix/layout.h"
#include "engine/modules/vmix/mix_clock.h"
#include "engine/modules/vmix/picture_queue.h"

namespace AVE {

// One input of the video mixer: takes the pictures of its stream, and draws the one whose turn it
// is where the layout says. Its pin runs on the decoder's thread, Draw on the composition's.
class CMixInput {
public:
    CMixInput(int channel, const CLayout& layout, const CMixClock& clock)
        : m_channel(channel), m_layout(layout), m_clock(clock) {}

    ModulePin Pin();
    // Shows nothing, or its background, until the next picture.
    void Clear();
    // Into the mix's picture for that time of its clock.
    void Draw(int64_t time, const InputLayout& layout, CCanvas& canvas);

private:
    int OnFrame(MediaFrame& frame);
    int OnCommand(const ModuleCommand& command);
    void OnCameraOff();

    const int m_channel;
    const CLayout& m_layout;
    const CMixClock& m_clock;

    std::mutex m_mutex;  // guards what follows
    CPictureQueue m_pictures;
    std::optional<YuvColor> m_fillColor;  // shown in the picture's place
};

}  // namespace AVE
