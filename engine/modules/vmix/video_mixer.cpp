/*
 * Paces the mixed picture on the ticking thread and composes it on a worker. A tick updates the
 * clock, decides whether a frame is due and queues its times. The worker takes the whole queue
 * and, for each entry, draws a picture from the current layout or sends the last one again when it
 * is behind. The queue has a mutex of its own, and the display mutex covers starting and stopping.
 * There are as many inputs as the layout has, so one channel number serves as index into both.
 */
#include "engine/modules/vmix/video_mixer.h"

#include <algorithm>
#include <ctime>

#include "engine/framework/engine_config.h"
#include "engine/framework/engine_context.h"
#include "engine/video/picture.h"

namespace AVE {
namespace {

constexpr int64_t kEarly = 100000;  // half a tick before its time a frame counts as due
constexpr int kTimecodeMargin = 20;
constexpr size_t kMaxWaiting = 5;  // more would keep an overloaded machine from new pictures
constexpr size_t kMaxDrawnLate = 2;

int InputCount() {
    return std::max(GetEngineConfig().Get(config::kMaxChannels), 0) + 4;
}

void DrawTimecode(CTimecode& timecode, CCanvas& canvas) {
    const Overlay* image = timecode.At(time(nullptr));
    // A timecode that fits only without its margin moves to the left edge: 350 wide on a canvas of
    // 360 would start at -10, and starts at 0.
    if (!image || image->Width() > canvas.Width()) return;
    canvas.Blend(*image, std::max(canvas.Width() - image->Width() - kTimecodeMargin, 0),
                 kTimecodeMargin, canvas.Area());
}

}  // namespace

CVMix::CVMix()
    : CModuleBase("vmix"),
      m_layout(InputCount()),
      m_composeTask(m_worker.AddTask("video_mix", [this] { ComposeDue(); })) {
    const int count = static_cast<int>(m_layout.Current()->inputs.size());
    for (int i = 0; i < count; ++i)
        m_inputs.push_back(std::make_unique<CMixInput>(i, m_layout, m_clock));
}

int CVMix::SetFps(int fps) {
    fps = std::clamp(fps, kMinFps, kMaxFps);
    m_framePeriod = 10000000 / fps;
    return fps;
}

void CVMix::SetLayoutInfoSink(MemberDelegate<void(const std::vector<uint8_t>&)> sink) {
    m_layoutInfoSink = std::move(sink);
}

int CVMix::SetContext(CEngineContext* context) {
    context->SetVideoMixDelegate(Bind(this, &CVMix::OnVideoTick));
    return 0;
}

ModulePin CVMix::GetInputPin(int index) {
    // The configuration may have more channels by now.
    if (index < 0 || index >= static_cast<int>(m_inputs.size())) return {};
    return m_inputs[index]->Pin();
}

int CVMix::SetOutputPin(int /*index*/, const ModulePin& pin) {
    m_output = pin;
    return 0;
}

int CVMix::Start() {
    m_lastTick = m_lastFrame = m_carry = 0;
    for (const auto& input : m_inputs) input->Clear();
    return 0;
}

int CVMix::Stop() {
    StopDisplay();
    return 0;
}

void CVMix::StartDisplay() {
    std::lock_guard lock(m_displayMutex);
    // Set even when the display runs already, so a repeated call sends the format again ahead of
    // the next picture.
    m_sendFormat = true;
    if (m_displaying) return;
    // The worker isn't running at this point, so its picture can be touched here. With none left
    // over, ComposeDue can't repeat a picture of the previous display.
    m_picture = {};
    {
        std::lock_guard dueLock(m_dueMutex);
        m_due.clear();
    }
    m_worker.Start("video_mix_disp");
    m_displaying = true;
}

void CVMix::StopDisplay() {
    std::lock_guard lock(m_displayMutex);
    // Cleared before the worker stops, so that later ticks queue nothing more.
    m_displaying = false;
    m_worker.Stop();
}

int CVMix::OnVideoTick(int64_t clock) {
    // Ahead of the test, because inputs stamp their pictures with this clock whether or not the
    // display runs.
    m_clock.Tick(clock);
    if (!m_displaying || !IsDue(clock)) return 0;
    {
        std::lock_guard lock(m_dueMutex);
        if (m_due.size() == kMaxWaiting) m_due.erase(m_due.begin());
        m_due.push_back({clock, clock - m_carry});
    }
    m_worker.Notify(m_composeTask);
    return 0;
}

bool CVMix::IsDue(int64_t clock) {
    // When the clock jumps far back, that tick isn't due. The next one brings the last frame down
    // to it here, and pacing goes on without waiting for the old value to be reached again.
    m_lastFrame = std::min(m_lastFrame, m_lastTick);
    m_lastTick = clock;
    // At 30 frames a second the period is 333333. After a frame at 0, the ticks at 400000, 600000
    // and 1000000 are due, with a carry of 66667, -66666 and 1. Less the carry, their times are
    // 333333, 666666 and 999999, which are evenly spaced.
    const int64_t elapsed = clock - m_lastFrame + m_carry;
    if (elapsed < m_framePeriod - kEarly) return false;
    m_carry = elapsed - m_framePeriod;
    // After a long gap the carry would make tick after tick due until the lost frames were made
    // up.
    if (std::abs(m_carry) > 2 * m_framePeriod) m_carry = 0;
    m_lastFrame = clock;
    return true;
}

void CVMix::ComposeDue() {
    std::vector<Due> due;
    {
        std::lock_guard lock(m_dueMutex);
        due.swap(m_due);
    }
    // The encoder works on this thread, and an old picture costs it little.
    for (size_t left = due.size(); const auto& [clock, time] : due) {
        // The count includes this entry: of five waiting, the first three see 5, 4 and 3 and
        // repeat the last picture, and the other two are drawn.
        const bool isFarBehind = left-- > kMaxDrawnLate;
        if (isFarBehind && m_picture.planes[0].data)
            Send(clock);
        else
            Compose(clock, time);
    }
}

void CVMix::Compose(int64_t clock, int64_t time) {
    const auto layout = m_layout.Current();
    MediaFrame picture(m_pool.Blocks());
    // This frame is then left out. The last picture stays, and so does a format that has yet to be
    // sent.
    if (AllocPicture(picture, kPictureI420, layout->width, layout->height) != 0) return;
    Draw(*layout, time, picture);
    m_picture = std::move(picture);

    const bool isNewSize =
        m_sentFormat.width != layout->width || m_sentFormat.height != layout->height;
    // The exchange stands first so that it runs in either case. Behind the size test, a new size
    // would leave the flag set and the format would go out twice.
    if (m_sendFormat.exchange(false) || isNewSize) {
        m_sentFormat = m_picture.format;
        m_output.Send(m_sentFormat);
    }
    // Compares pointers, not bytes. Null is remembered but not passed on.
    if (layout->info != m_sentInfo) {
        m_sentInfo = layout->info;
        if (m_sentInfo && m_layoutInfoSink) m_layoutInfoSink(*m_sentInfo);
    }
    Send(clock);
}

void CVMix::Send(int64_t clock) {
    m_picture.flags |= kFrameTimed;
    m_picture.dts = m_picture.pts = clock;
    m_output.Send(m_picture);
}

void CVMix::Draw(const MixLayout& layout, int64_t time, MediaFrame& picture) {
    CCanvas canvas(picture);
    if (layout.background)
        canvas.Draw(layout.background->picture, canvas.Area(), canvas.Area());
    else
        canvas.Fill(canvas.Area(), layout.color);
    for (const int input : layout.order) m_inputs[input]->Draw(time, layout.inputs[input], canvas);
    if (layout.waterMark)
        canvas.Blend(*layout.waterMark, layout.waterMarkLeft, layout.waterMarkTop, canvas.Area());
    if (layout.timecode) DrawTimecode(*layout.timecode, canvas);
}

}  // namespace AVE
