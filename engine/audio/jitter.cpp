/*
 * Joins two threads. OnData() stores a packet, updates the wanted delay and decodes what is in
 * order into m_timeScale. OnTick() sets the speed from the buffered amount, takes a block and
 * sends it on; FillGap() is its way back to packets and decoder when decoded sound runs short.
 * Both sides share packets, decoder, estimator and break detector under m_mutex, while atomics
 * such as m_state, m_buffering and m_restartLevel tell the tick what the other side did.
 */
#include "engine/audio/jitter.h"

#include <algorithm>
#include <cstdlib>

#include "base/system.h"
#include "engine/framework/engine_config.h"
#include "engine/framework/engine_context.h"
#include "engine/framework/log.h"
#include "engine/framework/media_frame.h"

namespace AVE {
namespace {

constexpr int kMaxLevelMs = 4000;
// Frames made up in a row with no packet there; after that FillGap() gives up and the tick goes to
// Rebuffer().
constexpr int kMaxConceal = 4;
constexpr int kTickMs = 20;
constexpr uint32_t kLogEvery = 100;

CTimeScaleBuffer::Mode ModeFor(PlayoutDecision decision) {
    switch (decision) {
        case PlayoutDecision::FarTooFull:
            return CTimeScaleBuffer::Mode::Fastest;
        case PlayoutDecision::TooFull:
            return CTimeScaleBuffer::Mode::Faster;
        case PlayoutDecision::TooEmpty:
            return CTimeScaleBuffer::Mode::Slower;
        default:
            return CTimeScaleBuffer::Mode::Normal;
    }
}

}  // namespace

CJitter::CJitter(MemberDelegate<int64_t()> clock)
    : CModuleBase("jitter"), m_clock(clock ? std::move(clock) : vumo_steady_ms) {
    m_decoder.output = Bind(&m_timeScale, &CTimeScaleBuffer::PushDecoded);
    // FillGap() takes m_mutex, which does not nest, so TakeBlock() has to be called without the
    // lock.
    m_timeScale.underrun = Bind(this, &CJitter::FillGap);
}

int CJitter::SetContext(CEngineContext* context) {
    // Stored before the tick is registered, because Steer() uses the context without a check.
    m_context = context;
    context->AddTickSink(Bind(this, &CJitter::OnTick));
    return 0;
}

ModulePin CJitter::GetInputPin(int /*index*/) {
    return {Bind(this, &CJitter::OnData), Bind(this, &CJitter::OnFormat),
            Bind(this, &CJitter::OnCommand)};
}

int CJitter::SetOutputPin(int /*index*/, const ModulePin& pin) {
    m_output = pin;
    return 0;
}

int CJitter::Start() {
    m_hasOutput = false;
    m_lastOutTime = 0;
    // No real format matches -1, so Play() sends the format ahead of the first block.
    m_lastOutRate = m_lastOutChannels = -1;
    std::lock_guard lock(m_mutex);
    Reset(false);
    m_decoder.LoadConfig();
    m_breaks.SetThreshold(GetEngineConfig().Get(config::kAudioBreakThresholdMs));
    return 0;
}

int CJitter::Configure(int mode, int level) {
    if (mode == 0 || mode == 1) m_timeScale.SetGentle(mode == 1);
    if (level == m_configuredLevel) return 0;
    // The level is kept as asked for, not as bounded. With a lower bound of 200 a level of 100
    // gives 200, and if the bound later falls to 50, SetLevelBounds() comes back to 100.
    m_configuredLevel = level;
    SetLevelLimit(std::max(m_lowerBound, level), m_upperBound);
    return 0;
}

void CJitter::SetLevelBounds(int lower, int upper, bool clearLevel) {
    if (clearLevel) m_configuredLevel = 0;
    m_lowerBound = lower;
    m_upperBound = upper;
    SetLevelLimit(std::max(lower, m_configuredLevel), upper);
}

void CJitter::SetLevelLimit(int min, int max) {
    min = std::clamp(min, 0, kMaxLevelMs);
    // `min` is clamped first and wins over a smaller `max`: 300 and 200 become 300 and 300, while
    // 0 and 5 become 0 and 10.
    max = max <= 0 ? kMaxLevelMs : std::clamp(std::max(max, min), 10, kMaxLevelMs);
    std::lock_guard lock(m_mutex);
    if (min == m_estimator.MinMs() && max == m_estimator.MaxMs()) return;
    m_estimator.SetBounds(min, max);
    m_timeScale.SetHighMinimum(min >= 500);
    Log("[Info] jitter -- channel %d level limit[%d-%d]\n", m_channel, min, max);
}

void CJitter::CollectLevel() {
    // A channel that waits for packets does not raise the shared delay, so it holds no other
    // channel back. Steer() plays to the greater of the shared delay and its own.
    if (m_state == State::Running && !m_buffering) m_context->RaiseSharedDelay(m_rawTargetMs);
}

bool CJitter::GetPlayPosition(int64_t* time, int* mode) const {
    *time = m_lastOutTime;
    *mode = int(m_timeScale.GetMode());
    return m_hasOutput;
}

float CJitter::TakeSoundLevel() {
    // Only the hold is emptied. m_decayedPeak goes on, so the next reading starts from the fading
    // peak and not from silence.
    return std::exchange(m_peakHold, 0.f);
}

PlayoutStatistics CJitter::GetPlayOutStat() {
    return m_counters.Get(m_clock(), m_state == State::Running);
}

// Goes further than ResetBuffers(): the decoder is destroyed and the state becomes Idle, in which
// OnTick() sends nothing until a packet or an end command changes it.
void CJitter::Reset(bool purge) {
    ResetBuffers(purge);
    m_decoder.DestroyDecoder();
    m_counters.ClearQuality();
    m_state = State::Idle;
}

void CJitter::ResetBuffers(bool purge) {
    m_buffering = true;
    m_ultraLowLatency = GetEngineConfig().Get(config::kUltraLowLatency);
    // m_level belongs to the clock's thread, so it is only marked here and Steer() restarts it at
    // its next turn.
    m_restartLevel = true;
    m_estimator.Reset();
    // Read again after the reset, as the tick and CollectLevel() see only this copy of the target.
    m_rawTargetMs = m_estimator.RawTargetMs();
    m_packets.Reset(purge);
    m_timeScale.Reset(purge, m_ultraLowLatency);
    m_concealBudget = 0;
    m_sourceTag = nullptr;
    m_breaks.ForgetRun();
    // A break still open is reported as ended, so that each begin that was traced gets its end.
    if (m_breaks.End()) OnBreakEnds();
}

int CJitter::OnFormat(const MediaFormat& format) {
    if (format.codec < kCodecPcm || format.codec > kCodecMp3) return -1;
    std::lock_guard lock(m_mutex);
    // Packets and decoder state of the old format go before the new one is set. The frame length
    // comes from m_packets, so its SetFormat() has to precede the calls that pass FrameMs() on.
    Reset(false);
    m_packets.SetFormat(format.sampleRate, format.samplesPerFrame);
    m_estimator.SetFrameMs(m_packets.FrameMs());
    m_rawTargetMs = m_estimator.RawTargetMs();
    m_breaks.SetFrameMs(m_packets.FrameMs());
    m_decoder.SetFormat(format);
    return 0;
}

int CJitter::OnData(MediaFrame& frame) {
    std::optional<int> networkDelay;
    {
        std::lock_guard lock(m_mutex);
        // Delays of another source can't be compared with those learned so far, so the estimator
        // starts again. The packets already buffered stay.
        if (frame.sourceTag != m_sourceTag) {
            m_sourceTag = frame.sourceTag;
            m_estimator.Restart();
            m_breaks.ForgetRun();
        }
        // Also calls off an end that is still pending; EndStream() looks at the state again for
        // this reason.
        m_state = State::Running;
        const auto result = m_packets.Push(frame);
        // This packet is neither learned from nor decoded. The state stays Running but m_buffering
        // is true again, so the ticks send empty frames until the next packet.
        if (result == CAudioPacketBuffer::PushResult::Resync) {
            Log("[Info] jitter -- channel %d Reset.\n", m_channel);
            ResetBuffers(false);
            m_decoder.ResetDecoder();
            return 0;
        }
        networkDelay = Learn(frame, result);
        DecodeReady();
        // Cleared last, so that a tick which sees it finds the sound of this packet decoded
        // already, if it was in order.
        m_buffering = false;
    }
    // Called with the lock released: a delegate that calls SetLevelLimit(), which takes the lock,
    // would otherwise block itself.
    if (networkDelay && m_networkChanged) m_networkChanged(*networkDelay);
    return 0;
}

std::optional<int> CJitter::Learn(const MediaFrame& frame, CAudioPacketBuffer::PushResult result) {
    using Push = CAudioPacketBuffer::PushResult;
    std::optional<int> networkDelay;
    if (result == Push::Stored || result == Push::PlayedAsLost) {
        // Refused packets don't count: a stream whose time went back would be silent until it has
        // caught up, instead of running dry and beginning anew.
        m_concealBudget = kMaxConceal;
        // The arrival is measured in played time, which Steer() advances by 20 ms a tick. It
        // stands still while the channel waits, so a pause of the stream does not pass for delay.
        networkDelay = m_estimator.Update(frame.dts / kMs, m_playedMs);
    }
    m_rawTargetMs = m_estimator.RawTargetMs();
    const int targetMs = m_estimator.TargetMs();
    m_counters.CountTargetLevel(targetMs);
    if (++m_packetCount % kLogEvery == 0)
        Log("[Info] jitter -- channel_index %d TargetLevel: %d ms, ActualBuffer: %d ms\n",
            m_channel, targetMs, m_packets.GetDurationMs() + m_timeScale.GetBufferedMs());
    return networkDelay;
}

void CJitter::DecodeReady() {
    // Two for each packet that arrives, so that a backlog shrinks: if 5 comes late while 6 to 8
    // wait, 5 and 6 are decoded now, 7 and 8 with the next packet.
    for (int i = 0; i < 2; ++i)
        if (MediaFrame* frame = m_packets.Pop(false)) DecodeFrame(*frame);
}

void CJitter::DecodeFrame(MediaFrame& frame) {
    m_decoder.Decode(frame);
    // The frame still belongs to m_packets; its content is let go only after the decoder has read
    // it.
    frame.Reset();
    if (m_counters.CountDecodedFrame()) Trace(TraceEvent::kFirstAudio);
    if (m_breaks.OnFrame()) OnBreakEnds();
}

int CJitter::OnCommand(const ModuleCommand& command) {
    using Code = ModuleCommand::Code;
    const int32_t code = command.code;
    const bool begins = code == Code::kBeginOfStream || code == Code::kStreamResumed;
    const bool ends = code == Code::kEndOfStream || code == Code::kStreamInterrupted;
    // Commands that begin a stream leave the state alone. It is the first packet that makes it
    // Running.
    if (!begins && !ends) return 0;
    Log("[Info] jitter -- command %d %s.\n", code, begins ? "BOS" : "EOS");
    if (code == Code::kBeginOfStream || code == Code::kEndOfStream) m_counters.Restart(m_clock());

    std::lock_guard lock(m_mutex);
    if (code == Code::kBeginOfStream) m_decoder.DestroyDecoder();
    if (code == Code::kEndOfStream) Reset(true);
    // Has to follow Reset(), which sets Idle; in the other order the tick would never pass the end
    // on to the output.
    if (ends) m_state = State::EndPending;
    return 0;
}

void CJitter::Trace(TraceEvent::Type type) {
    if (CEventTracer* tracer = FindEventTracer(m_context)) tracer->Dispatch({type, m_channel});
}

void CJitter::OnBreakBegins() {
    m_counters.BeginBreak(m_breaks.BeginMs(), m_clock());
    Trace(TraceEvent::kAudioBreakBegin);
}

void CJitter::OnBreakEnds() {
    m_counters.EndBreak(m_breaks.BeginMs(), m_clock());
    Trace(TraceEvent::kAudioBreakEnd);
}

int CJitter::OnTick() {
    if (m_state == State::Idle) return 0;
    if (m_state == State::EndPending) EndStream();
    if (m_buffering) {
        Wait();
        return 0;
    }
    // The speed is set before the block is taken, so it holds for this very tick.
    Steer();
    PcmBlock block;
    if (m_timeScale.TakeBlock(&block))
        Play(block);
    else
        Rebuffer();
    return 0;
}

void CJitter::EndStream() {
    {
        std::lock_guard lock(m_mutex);
        // A packet may have come between the look in OnTick() and the lock. Its Running must not
        // be overwritten with Idle.
        if (m_state != State::EndPending) return;  // it goes on
        m_state = State::Idle;
        if (m_breaks.End()) OnBreakEnds();
        m_counters.ClearQuality();
    }
    m_hasOutput = false;
    // Sent without the lock, so that the source's thread need not wait for the receivers.
    m_output.SendCommand(ModuleCommand::kEndOfStream);
}

void CJitter::Wait() {
    m_hasOutput = false;
    {
        std::lock_guard lock(m_mutex);
        if (m_breaks.OnWaiting(m_clock())) OnBreakBegins();
    }
    SendNothing();
}

// Compares what is buffered with the delay wanted, and sets the speed accordingly.
void CJitter::Steer() {
    m_playedMs += kTickMs;
    // The exchange takes the request and clears it in one step, so one made meanwhile on the
    // source's thread is not lost.
    if (m_restartLevel.exchange(false)) m_level.Restart(m_ultraLowLatency);
    m_level.SetTarget(std::max<int>(m_rawTargetMs, m_context->SharedDelayMs()));
    // Packets not decoded yet and sound decoded but not played both count as delay.
    const int levelMs = m_packets.GetDurationMs() + m_timeScale.GetBufferedMs();
    const PlayoutDecision decision = m_level.Decide(levelMs);
    m_counters.CountTick(levelMs, decision);
    m_timeScale.SetMode(ModeFor(decision));
}

// The decoded sound is used up. False: nothing can be put in its place any more.
bool CJitter::FillGap() {
    std::lock_guard lock(m_mutex);
    // Gives the next frame even if it is only marked as lost, and null when no packets are left. A
    // good frame is simply decoded; the other two cases need a substitute.
    MediaFrame* frame = m_packets.Pop(true);
    if (frame && !(frame->flags & kFrameLost)) {
        DecodeFrame(*frame);
        return true;
    }
    if (!frame) {
        // Only an empty buffer uses up the budget, a single lost frame does not. After the last
        // packet four frames are made up, then the fifth call returns false; Learn() refills the
        // budget.
        if (m_concealBudget <= 0) return false;
        // True only for the first of the four, so a dry spell is logged once.
        if (m_concealBudget-- == kMaxConceal)
            Log("[INFO] Jitter -- channel %d jitter empty.\n", m_channel);
    } else if (const MediaFrame* next = m_packets.Peek();
               next && m_decoder.RecoverLostPacket(*next) == 0) {
        Log("[INFO] Jitter -- channel %d RecoverLostPacket success: %d.\n", m_channel, 1);
        // A recovered packet counts as a loss in the statistics, but m_breaks hears only of frames
        // that ConcealFrame() makes up.
        m_counters.RecordLoss(m_clock());
        return true;
    }
    ConcealFrame();
    return true;
}

void CJitter::ConcealFrame() {
    const int64_t now = m_clock();
    m_decoder.Conceal();
    m_counters.RecordLoss(now);
    if (m_breaks.OnLoss(now)) OnBreakBegins();
}

// The stream has run dry. What comes next is held back as long as the network needs.
void CJitter::Rebuffer() {
    {
        std::lock_guard lock(m_mutex);
        // Between the failed TakeBlock() and the lock OnData() may have decoded a packet. Then
        // nothing is reset, and the next tick plays it.
        if (m_timeScale.GetBufferedMs() < kTickMs) {  // else it came this moment
            Log("[INFO] Jitter -- channel %d EOS[%d].\n", m_channel, m_concealBudget);
            m_buffering = true;
            m_estimator.Restart();
            m_decoder.ResetDecoder();
            m_packets.Reset(false);
            // No block is taken while m_buffering is true, so the silence lies there until the
            // next packet and plays ahead of it. A target of 80 ms gives four ticks of silence at
            // normal speed.
            m_timeScale.FillSilence(m_estimator.TargetMs());
        }
    }
    m_decayedPeak = m_peakHold = 0;
    m_hasOutput = false;
    m_lastOutTime = 0;
    SendNothing();
}

void CJitter::Play(const PcmBlock& block) {
    m_hasOutput = true;
    m_lastOutTime = block.pts;
    const int samples = int(block.samples.size());
    MediaFrame frame;
    frame.dts = frame.pts = block.pts;
    frame.flags = kFrameFormat;
    frame.format.SetAudio(kCodecPcm, block.sampleRate, block.channels, samples / block.channels);
    // The frame only points at the block's samples, which are valid during this call; a receiver
    // that keeps the sound has to copy it.
    frame.planes[0] = {
        .data = reinterpret_cast<uint8_t*>(const_cast<int16_t*>(block.samples.data())),
        .length = int32_t(block.samples.size_bytes())};
    // The format goes ahead of the first block that has it, and again only when rate or channels
    // change.
    if (block.sampleRate != m_lastOutRate || block.channels != m_lastOutChannels) {
        m_lastOutRate = block.sampleRate;
        m_lastOutChannels = block.channels;
        m_output.Send(frame.format);
    }

    int peak = 0;
    // Taken as int, since -32768 has no positive counterpart in 16 bits; the next line cuts its
    // 32768 down to 32767.
    for (const int16_t sample : block.samples) peak = std::max(peak, std::abs(int{sample}));
    // Fades by 6 percent a tick: a peak of 10000 is 9400 one tick later and about 5390 after ten,
    // unless a louder block comes.
    m_decayedPeak = std::max(float(std::min(peak, 32767)), 0.94f * m_decayedPeak);
    m_peakHold = std::max(m_peakHold, m_decayedPeak);

    m_output.Send(frame);
    m_counters.CountBlock(m_clock());
}

void CJitter::SendNothing() {
    MediaFrame nothing;
    m_output.Send(nothing);
}

}  // namespace AVE
