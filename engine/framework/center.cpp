/*
 * Drives the engine with a 20 ms clock and gives recorded sound and pictures their times. From
 * Start() to Stop() the timer loop occupies the thread that Init() started. m_clock moves with
 * every tick, m_recordClock only while a record runs, and m_recordMutex guards both against frames
 * that come in meanwhile.
 */
#include "engine/framework/center.h"

#include <sys/timerfd.h>
#include <unistd.h>

#include <algorithm>

#include "engine/framework/engine_context.h"
#include "engine/framework/log.h"
#include "engine/framework/media_frame.h"
#include "engine/framework/tick_ms.h"

namespace AVE {
namespace {

// In units of 100 ns.
constexpr int64_t kTick = 200000;  // 20 ms

}  // namespace

int CCenter::SetContext(CEngineContext* context) {
    m_context = context;
    return 0;
}

ModulePin CCenter::GetInputPin(int index) {
    if (index == 0)
        return {.data = Bind(this, &CCenter::OnAudio),
                .format = [this](const MediaFormat& f) { return m_audioOutput.Send(f); }};
    if (index == 1)
        return {.data = Bind(this, &CCenter::OnVideo),
                .format = [this](const MediaFormat& f) { return m_videoOutput.Send(f); }};
    return {};
}

int CCenter::SetOutputPin(int index, const ModulePin& pin) {
    if (index != 0 && index != 1) return -1;
    (index == 0 ? m_audioOutput : m_videoOutput) = pin;
    return 0;
}

int CCenter::Init() {
    Uninit();
    return m_thread.Start("audio_timer") ? 0 : -1;
}

int CCenter::Start() {
    // A periodic kernel timer, so that ticks don't drift: a late thread reads how many it missed.
    const int timer = timerfd_create(CLOCK_MONOTONIC, TFD_CLOEXEC);
    if (timer < 0) {
        Log("[Error] CCenter -- create audio timer fd failed.\n");
        return -1;
    }
    {
        std::lock_guard lock(m_recordMutex);
        m_clock = 0;
        m_lastVideoTime = 0;
    }
    m_stop = false;
    if (m_thread.Post([this, timer] { return TimerLoop(timer); })) return 0;
    // The loop closes the timer itself, so this is only for a loop that was never queued.
    close(timer);
    return -1;
}

int CCenter::Stop() {
    // Raised first, because the wait below ends only after the loop has.
    m_stop = true;
    m_thread.PostAndWait([] { return 0; });  // runs behind the timer loop
    return 0;
}

int CCenter::Uninit() {
    m_stop = true;
    m_thread.Stop();
    return 0;
}

void CCenter::SetRecordRunning(bool running) {
    std::lock_guard lock(m_recordMutex);
    // One tick ahead, so that a first picture at clock 0 is due after m_lastVideoTime, which is 0
    // too. Repeated calls with true don't move it.
    if (running && !m_recordRunning) m_recordClock += kTick;
    m_recordRunning = running;
}

int CCenter::SetTickDelegate(MemberDelegate<int()> delegate) {
    m_firstStep = std::move(delegate);
    return 0;
}

int CCenter::SetAudioOutput(MemberDelegate<int()> delegate) {
    m_lastStep = std::move(delegate);
    return 0;
}

int CCenter::TimerLoop(int timer) {
    // The first tick comes after 1 ms; a first value of zero would leave the timer disarmed.
    const itimerspec schedule{.it_interval = {.tv_nsec = 20000000},
                              .it_value = {.tv_nsec = 1000000}};
    timerfd_settime(timer, 0, &schedule, nullptr);
    uint32_t countedSince = GetTickMs();
    int count = 0;
    while (!m_stop) {
        uint64_t expirations = 0;
        if (read(timer, &expirations, sizeof expirations) != sizeof expirations) continue;
        // If the thread was held up for three periods, three ticks run in a row and the clocks
        // catch up.
        for (; expirations > 0 && !m_stop; --expirations) {
            Tick();
            ++count;
            const int32_t elapsed = ElapsedMs(countedSince, GetTickMs());
            if (elapsed < 10000) continue;
            Log("center -- %.2f\n", count * 1000.0 / elapsed);
            // Adding the span, instead of reading the time again, loses nothing between two
            // reports. 500 ticks in 10000 ms are logged as 50.00.
            countedSince += elapsed;
            count = 0;
        }
    }
    close(timer);
    return 0;
}

void CCenter::Tick() {
    if (m_firstStep) m_firstStep();
    if (m_context) {
        m_context->VideoTick(m_clock);
        m_context->AudioTick();
    }
    if (m_lastStep) m_lastStep();
    // Locked only after the steps, since OnAudio() and OnVideo() take the same mutex and may be
    // reached from them.
    std::lock_guard lock(m_recordMutex);
    m_clock += kTick;
    if (m_recordRunning) m_recordClock += kTick;
}

int CCenter::OnAudio(MediaFrame& frame) {
    {
        std::lock_guard lock(m_recordMutex);
        if (!m_recordRunning) return 0;
        frame.dts = frame.pts = m_recordClock;
    }
    frame.flags |= kFrameTimed;
    m_audioOutput.Send(frame);
    return 0;
}

int CCenter::OnVideo(MediaFrame& frame) {
    {
        std::lock_guard lock(m_recordMutex);
        if (!m_recordRunning) return 0;
        // A picture that comes late belongs where it was due.
        const int64_t late = frame.flags & kFrameTimed ? m_clock - frame.dts : 0;
        // A picture stamped 400000 that comes when m_clock is 1000000 is 60 ms late and goes that
        // far back on the record's clock.
        const int64_t due = m_recordClock - late;
        if (due > m_lastVideoTime) {
            frame.flags |= kFrameTimed;
            // On the grid of the frame rate, and whole milliseconds for the container.
            const int64_t period = m_videoPeriod;
            // With a period of 400000, a due time of 1300000 falls to 1200000. If the last picture
            // already had 1200000, this one gets 1600000.
            const int64_t time = std::max(due / period * period, m_lastVideoTime + period);
            frame.dts = time / kMs * kMs;
        } else {
            // Too early for a place of its own, it follows the last one by a millisecond, so times
            // still rise.
            frame.dts = m_lastVideoTime + kMs;
        }
        frame.pts = m_lastVideoTime = frame.dts;
    }
    m_videoOutput.Send(frame);
    return 0;
}

}  // namespace AVE
