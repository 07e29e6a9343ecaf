/*
 * Joins the control connection of one stream to the receiver that turns its packets into video and
 * audio. m_control reports sessions, stream states, heartbeats and packets through the On...
 * methods; these feed m_receiver, send commands to the two pins and call the owner's callbacks.
 * What the caller wants to receive is kept in m_reception under m_mutex, and what the session was
 * last told in m_applied. OnSession brings the two together at the start, ApplyReception later, as
 * a task of the session. Reset returns the state to that before a session, but keeps the caller's
 * wishes.
 */
#include "engine/modules/net-src/avertp-src/avertp_src.h"

#include <chrono>
#include <future>
#include <utility>

#include "engine/framework/engine_context.h"
#include "engine/framework/event_tracer.h"
#include "engine/framework/log.h"
#include "engine/framework/tick_ms.h"
#include "engine/modules/net-src/avertp-src/connection_udp.h"

namespace AVE {
namespace {

// Heartbeats without media, a second apart, after which a server that answers has nothing to send.
constexpr int kPause = 5;

}  // namespace

CAveRtpSrc::CAveRtpSrc(NetSourceStatus& status, const CEngineContext* context)
    : CAveRtpSrc(status, context, std::make_unique<CUDPClientConn>(), true) {}

CAveRtpSrc::CAveRtpSrc(NetSourceStatus& status, const CEngineContext* context,
                       std::unique_ptr<CClientConn> connection, bool repeatCommands)
    : CNetSource(status, SourceType::kTransport),
      m_context(context),
      m_receiver(*this, status),
      m_control(*this, std::move(connection),
                {.repeatCommands = repeatCommands,
                 .clientType =
                     [context] {
                         // The context may be null, which counts as an ordinary client.
                         const bool cloud = context && context->IsCloudRecorder();
                         return std::string(cloud ? "cloud-recorder" : "record-client");
                     },
                 // What is lost must be missed soon.
                 .mayGather =
                     [this] {
                         // Gathering needs the owner's consent as well: without a framesMayWait
                         // callback the answer is no.
                         return !m_receiver.LacksPackets() && m_callbacks.framesMayWait &&
                                m_callbacks.framesMayWait();
                     }}) {}

void CAveRtpSrc::SetChannelIndex(int32_t index) {
    m_channel = index;
    m_control.SetChannelIndex(index);
}

int CAveRtpSrc::SetOutputPin(int index, const ModulePin& pin) {
    // 0 is video, 1 is audio. The pin is kept twice: here for commands, in the receiver for what
    // it makes of the packets.
    if (index != 0 && index != 1) return -1;
    (index == 0 ? m_video : m_audio) = pin;
    if (index == 0)
        m_receiver.SetVideoPin(pin);
    else
        m_receiver.SetAudioPin(pin);
    return 0;
}

int CAveRtpSrc::Start(const char* url, const char* address, uint64_t userValue) {
    Stop();
    // Both are stored before the control starts, because OnPlayBegin and OnPlayEnd hand them to
    // the callbacks.
    m_url = url ? url : "";
    m_userValue = userValue;
    return m_control.Start(m_url, address);
}

int CAveRtpSrc::Stop() {
    // The control goes first: Reset writes fields without a lock that the control's callbacks
    // change too.
    m_control.Stop();
    Reset();
    return 0;
}

void CAveRtpSrc::Reset() {
    const uint32_t now = GetTickMs();
    m_receiver.Reset(now);
    m_status.Reset(now);
    m_streamStatus = {};
    m_interrupted = false;
    m_emptyReplies = 0;
    m_lastQuality.reset();
    // m_reception is left alone, so a choice made before Start or between two sessions holds for
    // the next one. The camera counts as on until a status says otherwise.
    std::lock_guard lock(m_mutex);
    m_sessionReady = false;
    m_videoInfo = {.cameraOn = true};
}

int CAveRtpSrc::ActivateStream(Medium medium, bool active, int layer) {
    using T = TraceEvent;
    bool changed = false;
    bool ready = false;
    {
        std::lock_guard lock(m_mutex);
        const Reception old = m_reception;
        if (medium == kAudio) {
            m_reception.audio = active;
            changed = old.audio != active;
        } else {
            m_reception.video = active;
            // -1 and kAnyLayer both ask for any layer, 0 and 1 for that one. Another value leaves
            // the layer as it was, and only the switch for video takes effect.
            if (layer == -1 || layer == kAnyLayer) m_reception.layer = kAnyLayer;
            if (layer == 0 || layer == 1) m_reception.layer = static_cast<uint8_t>(layer);
            changed = old.video != active || old.layer != m_reception.layer;
        }
        // Read under the same lock as the change. OnSession copies m_reception and sets the flag
        // in one step, so a change is either in its copy or sees the flag and posts a task; none
        // falls between.
        ready = m_sessionReady;
    }
    if (!changed) return 0;
    if (ready) m_control.Session().Post([this] { ApplyReception(); });
    if (medium == kAudio)
        Trace(active ? T::kAudioActivated : T::kAudioDeactivated);
    else
        Trace(active ? T::kVideoActivated : T::kVideoDeactivated);
    return 0;
}

// Waits until the session has had a chance to receive between two tasks, so that what has already
// arrived is handed on. Called from a task of the session, it could only wait out its limit.
void CAveRtpSrc::DeliverNow() {
    constexpr std::chrono::milliseconds kLongest(200);  // when the session ends meanwhile
    {
        std::lock_guard lock(m_mutex);
        if (!m_sessionReady) return;
    }
    // The thread receives between two tasks.
    auto delivered = std::make_shared<std::promise<void>>();
    const auto done = delivered->get_future();
    CCSConn& session = m_control.Session();
    // The second task is posted from within the first, which puts a round of receiving between
    // them. The promise is shared because the wait may give up before they run. It is moved in, so
    // that only the tasks hold it: if they are dropped, its end wakes the waiter early.
    session.Post([&session, delivered = std::move(delivered)] {
        session.Post([delivered] { delivered->set_value(); });
    });
    done.wait_for(kLongest);
}

void CAveRtpSrc::ApplyReception() {
    Reception wanted;
    {
        std::lock_guard lock(m_mutex);
        wanted = m_reception;
    }
    // Works from the difference to what was applied last, not from the call that posted it. When
    // video goes off and on again before the first task runs, both tasks find nothing to do.
    const Reception old = std::exchange(m_applied, wanted);
    CCSConn& session = m_control.Session();
    if (wanted.video != old.video) {
        m_receiver.SetVideoActive(wanted.video);
        m_video.SendCommand(ModuleCommand::kEndOfStream);
    }
    // A new layer alone is only a command to the server: the receiver keeps going and the next
    // module gets no end of stream.
    if (wanted.video != old.video || wanted.layer != old.layer)
        session.SendCommand(ActiveVideoCommand(wanted.video, wanted.layer));
    if (wanted.audio != old.audio) {
        m_receiver.SetAudioActive(wanted.audio);
        m_audio.SendCommand(ModuleCommand::kEndOfStream);
        session.SendCommand(ActiveAudioCommand(wanted.audio));
    }
}

int CAveRtpSrc::GetPlayStatus(NetSourceReport& report, const DecodedVideoInfo& decoded) {
    report = m_status.Report(GetTickMs());
    std::lock_guard lock(m_mutex);
    // A copy, so that the caller's wishes and the receiver's codec are added for this report only.
    // Camera state and picture size come from the session's callbacks, hence the lock.
    TransportVideoInfo video = m_videoInfo;
    video.active = m_reception.video;
    video.layer = m_reception.layer;
    video.codec = m_receiver.VideoCodec();
    report.SetPictureSize(video, decoded);
    return 0;
}

int CAveRtpSrc::GetVideoCodec() {
    return CMediaReceiver::EngineCodec(m_receiver.VideoCodec());
}

void CAveRtpSrc::SendToBoth(ModuleCommand::Code code) const {
    m_audio.SendCommand(code);
    m_video.SendCommand(code);
}

void CAveRtpSrc::Trace(TraceEvent::Type type) const {
    if (CEventTracer* tracer = FindEventTracer(m_context)) tracer->Dispatch({type, m_channel});
}

void CAveRtpSrc::OnSession(const SessionInfo& info) {
    // The high four bits are the major version, the low four the minor one: 0x12 is logged as 1.2.
    Log("[Info] ave_rtp_src[%d]: protocol version[%d.%d]\n", m_channel, info.protocol >> 4,
        info.protocol & 15);
    m_externalAddress = AddressText(info.address);
    m_receiver.SetProtocol(info.protocol);
    {
        std::lock_guard lock(m_mutex);
        // From here on ActivateStream posts its changes; what it recorded earlier is in this copy.
        m_applied = m_reception;
        m_sessionReady = true;
    }
    m_receiver.SetVideoActive(m_applied.video);
    m_receiver.SetAudioActive(m_applied.audio);

    MediaFormat signal;
    signal.SetSignal(kSignalTransport);
    m_video.Send(signal);
    m_video.SendCommand(ModuleCommand::kBeginOfStream);
    m_audio.SendCommand(ModuleCommand::kBeginOfStream);

    // The server sends everything unless told otherwise.
    CCSConn& session = m_control.Session();
    // Only what differs from receiving everything is sent. With video on at any layer and audio
    // on, no command goes out.
    if (!m_applied.video || m_applied.layer != kAnyLayer)
        session.SendCommand(ActiveVideoCommand(m_applied.video, m_applied.layer));
    if (!m_applied.audio) session.SendCommand(ActiveAudioCommand(false));
}

void CAveRtpSrc::OnPlayBegin() {
    Trace(TraceEvent::kStreamBegin);
    if (m_callbacks.playStarted)
        m_callbacks.playStarted(m_url.c_str(), m_userValue, m_externalAddress.c_str(), m_type);
}

// Also comes for a stream that runs already, and then late: what the next modules hold of it must
// stay.
void CAveRtpSrc::OnStreamBegin() {
    Log("[INFO] avertp: stream begin Channel_Index:%d\n", m_channel);
    Trace(TraceEvent::kTransportOn);
    // Only after OnStreamEnd is this a resumption. The last quality number is forgotten with the
    // receiver's state, so that the first quality packet counts whatever its number.
    if (!std::exchange(m_interrupted, false)) return;
    m_receiver.Restart();
    m_lastQuality.reset();
    SendToBoth(ModuleCommand::kStreamResumed);
}

void CAveRtpSrc::OnStreamEnd() {
    Log("[INFO] avertp: stream end Channel_Index:%d\n", m_channel);
    Trace(TraceEvent::kTransportOff);
    // While this is set, OnHeartbeatReply and OnMedia leave pauses alone, and OnStreamBegin is
    // what announces the resumption.
    m_interrupted = true;
    m_receiver.Restart();
    m_lastQuality.reset();
    SendToBoth(ModuleCommand::kStreamInterrupted);
}

void CAveRtpSrc::OnStreamStatus(const StreamStatus& status, bool first) {
    using T = TraceEvent;
    const StreamStatus old = std::exchange(m_streamStatus, status);
    Log("[Info] avertp: recv stream status, camera:%d->|%d|%d|, mic:%d->|%d|%d|.\n", old.cameraOn,
        status.cameraOn, status.cameraDetail, old.microphoneOn, status.microphoneOn,
        status.microphoneDetail);
    // The first status is reported to the owner even when it equals the assumed state, so that the
    // owner learns where the stream stands. Both callbacks take true for "off", hence the
    // negation.
    if (first || status.cameraOn != old.cameraOn) {
        {
            std::lock_guard lock(m_mutex);
            m_videoInfo.cameraOn = status.cameraOn;
        }
        if (m_callbacks.remoteCameraOperation)
            m_callbacks.remoteCameraOperation(!status.cameraOn, status.cameraDetail);
        Trace(status.cameraOn ? T::kCameraOn : T::kCameraOff);
    }
    // A camera that was never off is no news; the next module would begin anew.
    if (status.cameraOn != old.cameraOn)
        m_video.SendCommand(status.cameraOn ? ModuleCommand::kCameraOn : ModuleCommand::kCameraOff);
    // Unlike the camera's, the first microphone status also reaches the next module when nothing
    // has changed.
    if (!first && status.microphoneOn == old.microphoneOn) return;
    if (m_callbacks.remoteMicOperation)
        m_callbacks.remoteMicOperation(!status.microphoneOn, status.microphoneDetail);
    Trace(status.microphoneOn ? T::kMicrophoneOn : T::kMicrophoneOff);
    m_audio.SendCommand(status.microphoneOn ? ModuleCommand::kMicrophoneOn
                                            : ModuleCommand::kMicrophoneOff);
}

void CAveRtpSrc::OnPictureSize(int width, int height) {
    std::lock_guard lock(m_mutex);
    m_videoInfo.width = width;
    m_videoInfo.height = height;
}

void CAveRtpSrc::OnMedia(std::span<uint8_t> packet) {
    const PacketHeader header = ReadPacketHeader(packet);
    // The raw callback comes before any sorting, so it also gets the quality packets that the
    // receiver doesn't see.
    if (m_callbacks.rawData) m_callbacks.rawData(packet, header.timeMs);
    if (header.cls == PacketClass::kQuality) return OnNetworkQuality(packet);
    if (header.cls == PacketClass::kAudio || header.cls == PacketClass::kVideo) {
        // Undoes the pause that OnHeartbeatReply announced. After four empty replies nothing was
        // announced, so media only sets the count back to 0; after five or more it also sends
        // kStreamResumed.
        const bool resumes = std::exchange(m_emptyReplies, 0) >= kPause;
        if (resumes && !m_interrupted) SendToBoth(ModuleCommand::kStreamResumed);
    }
    m_receiver.OnPacket(packet, GetTickMs(), m_control.Session().Arrival());
}

void CAveRtpSrc::OnNetworkQuality(std::span<const uint8_t> packet) {
    const auto quality = ReadNetworkQuality(packet);
    const uint16_t number = ReadPacketHeader(packet).number;
    if (!quality || quality->grade != 0 || !m_callbacks.networkQuality) return;
    // A step of 0 or less is a repeated or older number. The number is stored only for packets
    // that are reported, so one that was left out doesn't hold back others.
    if (m_lastQuality && NumberStep(*m_lastQuality, number) <= 0) return;
    m_lastQuality = number;
    m_callbacks.networkQuality(quality->first, quality->second);
}

void CAveRtpSrc::OnHeartbeatSent() {
    m_status.Update([](NetSourceReport& report) { ++report.heartbeatsSent; });
}

void CAveRtpSrc::OnHeartbeatReply(const HeartbeatReply& reply) {
    // Not every pause is announced.
    if (++m_emptyReplies == kPause && !m_interrupted) SendToBoth(ModuleCommand::kStreamInterrupted);
    m_status.Update([&](NetSourceReport& report) {
        ++report.heartbeatResults;
        report.SetNetwork(RoundTrip().LastMs(), Loss(), reply.extraMs, reply.extraLoss);
        report.rttHistogram = RoundTrip().Times();
        report.lossHistogram = RoundTrip().Losses();
    });
}

void CAveRtpSrc::OnPlayEnd(PlayEnd reason, std::span<const uint8_t> text) {
    m_video.SendCommand(ModuleCommand::kEndOfStream);
    m_audio.SendCommand(ModuleCommand::kEndOfStream);
    // Before the callback, so that the owner finds the session's state cleared and ActivateStream
    // merely records its changes. m_url and m_userValue survive Reset, and the callback can still
    // tell which stream ended.
    Reset();
    Trace(TraceEvent::kStreamEnd);
    if (m_callbacks.playEnded)
        m_callbacks.playEnded(m_url.c_str(), static_cast<int>(reason), m_userValue, text);
}

}  // namespace AVE
