/*
 * Received frames or packets go into m_frames on the source's thread, and the clock's ticks pump
 * them out to the decoder once they are due. The input side learns delays and leaves its flags
 * under m_mutex. TakePending collects these first in a tick, so that WatchBreak and ReleaseDue
 * work on a state that is already restarted. Pictures are timed by m_timeline, side information by
 * the pictures, the sound or its own predecessor.
 */
#include "engine/video/video_dejitter.h"

#include <algorithm>
#include <utility>

#include "engine/framework/engine_config.h"
#include "engine/framework/engine_context.h"
#include "engine/framework/log.h"
#include "engine/framework/media_frame.h"

namespace AVE {
namespace {

constexpr int64_t kSecond = 1000 * kMs;
// Patience for missing pieces until a first picture is ready after a restart; it also caps the
// doubled limit in ReleasePicture.
constexpr int64_t kFirstWait = 2 * kSecond;
constexpr int64_t kWait = 500 * kMs;
constexpr int64_t kTooLate = kSecond;

}  // namespace

CVideoDeJitter::CVideoDeJitter()
    : CModuleBase("vdj"),
      m_breakThreshold(GetEngineConfig().Get(config::kVideoBreakThresholdMs) * kMs) {}

int CVideoDeJitter::SetContext(CEngineContext* context) {
    m_context = context;
    context->AddVideoTickSink(Bind(this, &CVideoDeJitter::OnTick));
    return 0;
}

ModulePin CVideoDeJitter::GetInputPin(int /*index*/) {
    return {Bind(this, &CVideoDeJitter::OnData), Bind(this, &CVideoDeJitter::OnFormat),
            Bind(this, &CVideoDeJitter::OnCommand)};
}

int CVideoDeJitter::SetOutputPin(int /*index*/, const ModulePin& pin) {
    m_output = pin;
    return 0;
}

void CVideoDeJitter::SetChannelIndex(int index) {
    m_channel = index;
    m_frames.SetChannelIndex(index);
}

int CVideoDeJitter::Start() {
    std::lock_guard lock(m_mutex);
    Reset();
    // With no clock, Learn ignores arrivals until the first tick, so none is measured against the
    // time of an earlier run.
    m_clock.reset();
    m_lastRelease.reset();
    m_flow.Clear();
    return 0;
}

int CVideoDeJitter::Uninit() {
    std::lock_guard lock(m_mutex);
    Reset();
    return 0;
}

void CVideoDeJitter::PresetDelay(int delayMs) {
    std::lock_guard lock(m_mutex);
    m_delay.Preset(delayMs * kMs);
}

// Under the lock.
void CVideoDeJitter::Reset() {
    m_frames.Clear();
    m_delay.Restart();
    m_frameDuration.Restart();
    m_takesPosters = true;
    // The timeline and the last times belong to the clock's thread, so a flag is left here and
    // TakePending restarts them in the next tick.
    m_restart = true;
}

int CVideoDeJitter::OnFormat(const MediaFormat& format) {
    if (format.kind != MediaFormat::kSignal) return 0;
    m_packetMode = format.codec == kSignalTransport;
    m_output.Send(format);
    MediaFormat video;
    video.SetVideo(kCodecH264, 0, 0);
    m_output.Send(video);
    return 0;
}

int CVideoDeJitter::OnCommand(const ModuleCommand& command) {
    std::lock_guard lock(m_mutex);
    switch (command.code) {
        case ModuleCommand::kBeginOfStream:
            m_beganSilent = true;
            break;
        case ModuleCommand::kEndOfStream:
            Reset();
            // The command goes out with the next tick; data that comes before it takes the end
            // back.
            m_endPending = true;
            break;
        case ModuleCommand::kCameraOn:
            m_cameraOff = false;
            break;
        case ModuleCommand::kCameraOff:
            // Only noted here: TakePending passes it on once the video is in a break or began
            // without frames, and a camera-on before that withdraws it.
            m_cameraOff = true;
            break;
    }
    return 0;
}

int CVideoDeJitter::OnData(MediaFrame& frame) {
    if (frame.planes[0].length <= 0) return 0;
    {
        std::lock_guard lock(m_mutex);
        m_endPending = m_beganSilent = false;
    }
    if (m_packetMode) return OnPacket(frame);
    m_frames.PushFrame(frame);
    Learn(frame.dts, true);
    std::lock_guard lock(m_mutex);
    m_frameDuration.Update(frame.dts);
    return 0;
}

int CVideoDeJitter::OnPacket(const MediaFrame& packet) {
    const auto piece = ReadVideoPacket(packet.Payload());
    if (!piece) return -1;
    {
        std::lock_guard lock(m_mutex);
        if (piece->poster && !m_takesPosters) return 0;
        // The first packet of the stream itself throws out the posters and restarts the timeline.
        // Reset sets m_takesPosters again, so the assignment below has to come after it.
        if (!piece->poster && m_takesPosters) Reset();
        m_takesPosters = piece->poster;
        // On a network that mixes up the order, a wider range of times is in line.
        const int64_t depth = m_delay.ReorderDepth();
        // Twice the depth, but from 4 s to 8 s: a depth of 1 s gives 4 s, 3 s gives 6 s, 5 s gives
        // 8 s.
        m_frames.SetWindow(depth >= 4 * kSecond ? 8 * kSecond : std::max(2 * depth, 4 * kSecond));
    }
    using Insertion = CEncodedFragRing::Insertion;
    const auto result = m_frames.PushPacket(*piece, packet.dts);
    if (result == Insertion::Restarted) {
        std::lock_guard lock(m_mutex);
        m_delay.Restart();
    } else if (result != Insertion::Known) {
        Learn(packet.dts, piece->first);
    }
    return 0;
}

void CVideoDeJitter::Learn(int64_t time, bool peakFades) {
    std::lock_guard lock(m_mutex);
    // The last tick's clock serves as the arrival time, so lateness is only as fine as the ticks.
    if (m_clock) m_delay.Update(time, *m_clock, peakFades);
}

int CVideoDeJitter::OnTick(double seconds) {
    const auto now = int64_t(seconds * double(kSecond) + 0.5);
    TakePending(now);
    WatchBreak(now);
    ReleaseDue(now);
    return 0;
}

// What the source's thread left for the clock's.
void CVideoDeJitter::TakePending(int64_t now) {
    std::unique_lock lock(m_mutex);
    m_clock = now;
    const bool ends = std::exchange(m_endPending, false);
    const bool cameraOff = m_cameraOff && (m_inBreak || m_beganSilent);
    if (cameraOff) m_cameraOff = m_beganSilent = false;
    const bool restart = std::exchange(m_restart, false);
    // Flags are taken and cleared under the lock, but commands are sent without it: a receiver
    // that called back into this module would lock the mutex twice on one thread.
    lock.unlock();

    if (restart) {
        m_timeline.Restart();
        m_waitLimit = kFirstWait;
        m_lastPicture.reset();
        m_lastSideInfo.reset();
        m_flow.Restart();
    }
    if (ends) {
        SetBreak(false);
        m_flow.Clear();
        // Without a last release, WatchBreak can't begin a new break until some frame has left
        // again.
        m_lastRelease.reset();
        m_output.SendCommand(ModuleCommand::kEndOfStream);
    }
    if (cameraOff) m_output.SendCommand(ModuleCommand::kCameraOff);
}

void CVideoDeJitter::WatchBreak(int64_t now) {
    // This runs before ReleaseDue, so a break ends in the tick after the frame that ended it.
    if (m_lastRelease) SetBreak(now - *m_lastRelease >= m_breakThreshold);
}

void CVideoDeJitter::SetBreak(bool broken) {
    if (m_inBreak == broken) return;
    m_inBreak = broken;
    Log("[INFO] vdj -- idx:%d break %s\n", m_channel, broken ? "begin" : "end");
    if (CEventTracer* tracer = FindEventTracer(m_context))
        tracer->Dispatch(
            {broken ? TraceEvent::kVideoBreakBegin : TraceEvent::kVideoBreakEnd, m_channel});
}

void CVideoDeJitter::ReleaseDue(int64_t now) {
    for (;;) {
        const auto waiting = m_frames.GetWaiting();
        if (!waiting.any) {
            if (m_lastPicture && now - *m_lastPicture > 10 * kSecond) m_timeline.Restart();
            return;
        }
        const bool released = waiting.nextIsSideInfo ? ReleaseSideInfo(waiting.next, now)
                                                     : ReleasePicture(waiting, now);
        if (!released) return;
    }
}

bool CVideoDeJitter::ReleasePicture(const CEncodedFrameAssembler::Waiting& waiting, int64_t now) {
    CVideoTimeline::Network network;
    {
        std::lock_guard lock(m_mutex);
        // Copied, so that the lock isn't held during the audio query and the output.
        network = {.peakDelay = m_delay.Peak(), .reorderDepth = m_delay.ReorderDepth()};
    }
    const auto audio = m_audioQuery ? m_audioQuery() : std::nullopt;
    const int64_t time = waiting.next;
    m_timeline.Check(time, now);
    const bool isNewLine = !m_timeline.IsAnchored();
    // Anchored to the sound, the picture may be due later than now; it then waits like the others.
    if (isNewLine) m_timeline.Anchor(time, now, audio);

    const int64_t due = m_timeline.DueAt(time);
    // Measured before the early return, so that ticks in which the picture still waits count as
    // well.
    m_timeline.MeasureLevel(due, now, waiting.span);
    if (due > now) return false;
    // The worst delay less what is held back already, doubled above 500 ms up to 2 s, and never
    // below m_waitLimit. A peak of 900 ms and a level of 200 ms give 700 ms, doubled to 1400 ms; a
    // peak of 400 ms gives 200 ms, raised to 500 ms in normal running.
    int64_t limit = network.peakDelay - m_timeline.Level();
    if (limit > kWait) limit = std::min(2 * limit, kFirstWait);
    const int64_t lateBy = isNewLine ? 0 : now - due;
    limit = std::max(limit, m_waitLimit);
    const auto result = Release(lateBy, limit, now);
    if (result != CEncodedFrameAssembler::Release::NothingReady)
        m_waitLimit = kWait;
    else if (lateBy >= limit)
        m_flow.OnMissing(now);
    // A decoder that can't keep up shows fewer pictures, but those in their time.
    if (result == CEncodedFrameAssembler::Release::Refused && now - due > kTooLate)
        m_frames.SkipToNewestKeyFrame();
    if (result != CEncodedFrameAssembler::Release::Done) return false;
    m_lastPicture = now;
    m_flow.OnReleased(now);
    m_timeline.Released(time, now, audio, network, waiting.queueSpan);
    return true;
}

// It has no picture that would have to wait: it may come while the camera is off.
bool CVideoDeJitter::ReleaseSideInfo(int64_t time, int64_t now) {
    int64_t due = now;
    // One second is more than kWait, so without a line of pictures to go by, no further time is
    // granted for missing pieces.
    int64_t lateBy = kSecond;
    const auto audio = m_audioQuery ? m_audioQuery() : std::nullopt;
    if (m_lastPicture && now - *m_lastPicture <= kSecond && m_timeline.IsAnchored()) {
        due = m_timeline.DueAt(time);
        lateBy = now - due;
    } else if (audio) {
        due = time - audio->time + now;
    } else if (m_lastSideInfo) {
        due = time - m_lastSideInfo->time + m_lastSideInfo->clock;
    }
    // An item that seems 10 s or more ahead isn't waited for and goes at once.
    if (due - now >= 10 * kSecond)
        lateBy = kSecond;
    else if (due > now)
        return false;
    // Noted even if Release fails: measured from itself, the item is due at this clock, which has
    // passed by the next try.
    m_lastSideInfo = {time, now};
    return Release(lateBy, kWait, now) == CEncodedFrameAssembler::Release::Done;
}

CEncodedFrameAssembler::Release CVideoDeJitter::Release(int64_t lateBy, int64_t limit,
                                                        int64_t now) {
    const auto result = m_frames.Pump(m_output.data, lateBy, limit);
    // Pictures and side information both count, so either keeps a break from beginning.
    if (result == CEncodedFrameAssembler::Release::Done) m_lastRelease = now;
    return result;
}

}  // namespace AVE
