/*
 * Keeps the recent pictures of one stream and draws the one that is due into the mix. Frames and
 * commands come in through the pin and change the queue and the fill colour under the mutex. Draw
 * takes its choice out under the same mutex but scales and blends without it, so a long
 * composition doesn't hold up the decoder. A fill colour covers the picture's place until a new
 * picture or Clear removes it.
 */
#include "engine/modules/vmix/mix_input.h"

#include <algorithm>

#include "engine/framework/log.h"

namespace AVE {
namespace {

void DrawLabel(const InputLayout& layout, CCanvas& canvas) {
    const Overlay& label = *layout.label;
    const int width = layout.rect.Width();
    const int height = layout.rect.Height();
    int left = 0;
    // An input 180 high with a label 40 high gives 139, which leaves one row free below the label.
    int top = height - label.Height() - 1;
    if (layout.labelLeft != -1 && layout.labelTop != -1) {
        left = std::min(layout.labelLeft, width - label.Width() - 1);
        top = std::min(layout.labelTop, top);
    }
    canvas.Blend(label, layout.rect.left + std::max(left, 0), layout.rect.top + std::max(top, 0),
                 layout.rect);
}

}  // namespace

ModulePin CMixInput::Pin() {
    return {.data = Bind(this, &CMixInput::OnFrame), .command = Bind(this, &CMixInput::OnCommand)};
}

int CMixInput::OnFrame(MediaFrame& frame) {
    const bool isPicture = (frame.flags & kFrameFormat) && frame.format.codec == kPictureI420;
    if (!isPicture || frame.planes[0].length < 1) return 0;
    std::lock_guard lock(m_mutex);
    m_fillColor.reset();
    return m_pictures.Push(frame, m_clock.Now());
}

int CMixInput::OnCommand(const ModuleCommand& command) {
    if (command.code == ModuleCommand::kEndOfStream) Clear();
    if (command.code == ModuleCommand::kCameraOff) OnCameraOff();
    return 0;
}

void CMixInput::OnCameraOff() {
    Log("[Info] vmix -- stream %d remote camera stop\n", m_channel);
    const auto layout = m_layout.Current();
    const InputLayout& input = layout->inputs[m_channel];
    // Clear locks the mutex itself, and a std::mutex can't be locked twice by one thread, so the
    // lock below has to come after this call.
    if (input.cameraOff == CameraOff::kNoPicture) Clear();
    if (input.cameraOff != CameraOff::kFillColor) return;
    std::lock_guard lock(m_mutex);
    m_fillColor = input.fillColor;
}

void CMixInput::Clear() {
    std::lock_guard lock(m_mutex);
    m_pictures.Clear();
    m_fillColor.reset();
}

void CMixInput::Draw(int64_t time, const InputLayout& layout, CCanvas& canvas) {
    if (layout.rect.IsEmpty()) return;
    MediaFrame latest;
    std::optional<YuvColor> fillColor;
    {
        std::lock_guard lock(m_mutex);
        // Copied inside the lock: the queue's pointer holds only until its next call, and the
        // pin's thread may make one as soon as the mutex is free.
        if (MediaFrame* chosen = m_pictures.Choose(time)) latest.CopyFrom(chosen);
        fillColor = m_fillColor;
    }
    const bool hasPicture = latest.planes[0].data != nullptr;
    if (!hasPicture && !layout.background) return;
    const MediaFrame& picture = hasPicture ? latest : layout.background->picture;

    const LayoutRect& rect = layout.rect;
    const PictureFit fit = FitPicture(layout.fit, picture.format.width, picture.format.height,
                                      rect.Width(), rect.Height());
    const LayoutRect target{rect.top + fit.target.top, rect.left + fit.target.left,
                            rect.top + fit.target.bottom, rect.left + fit.target.right};
    // Where the picture leaves part of the rectangle free, the default colour goes there first, or
    // the canvas and lower layers would show through.
    if (target != rect) canvas.Fill(rect, YuvColor{});
    if (fillColor)
        canvas.Fill(target, *fillColor);
    else
        canvas.Draw(picture, fit.source, target);
    if (layout.label) DrawLabel(layout, canvas);
}

}  // namespace AVE
