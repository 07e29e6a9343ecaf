#pragma once

#include <mutex>
#include <optional>

#include "engine/framework/module_base.h"
#include "engine/modules/vmix/canvas.h"
#include "engine/modules/vmix/layout.h"

namespace AVE {

// One input of the video mixer: keeps the latest picture of its stream, and draws it where the
// layout says. Its pin runs on the decoder's thread, Draw on the composition's.
class CMixInput {
public:
    CMixInput(int channel, const CLayout& layout) : m_channel(channel), m_layout(layout) {}

    ModulePin Pin();
    bool HasPicture() const;
    // Shows nothing, or its background, until the next picture.
    void Clear();
    void Draw(const InputLayout& layout, CCanvas& canvas);

private:
    int OnFrame(MediaFrame& frame);
    int OnCommand(const ModuleCommand& command);
    void OnCameraOff();

    const int m_channel;
    const CLayout& m_layout;

    mutable std::mutex m_mutex;           // guards what follows
    MediaFrame m_picture;                 // without payload: none
    std::optional<YuvColor> m_fillColor;  // shown in the picture's place
};

}  // namespace AVE
