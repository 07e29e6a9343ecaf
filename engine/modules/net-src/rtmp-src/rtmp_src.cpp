/*
 * Plays a stream over RTMP or HTTP-FLV and shows its owner the same callbacks for both. Start
 * chooses the client by the beginning of the URL, and either client hands its audio and video tags
 * to the one demuxer, which owns the output pins. Events of the connection become log lines, owner
 * callbacks, trace events and begin or end signals on the pins. Both clients are stopped before
 * the URL, user value and demuxer that they share are set for the next play.
 */
#include "engine/modules/net-src/rtmp-src/rtmp_src.h"

#include <cstring>

#include "engine/framework/event_tracer.h"
#include "engine/framework/log.h"
#include "engine/framework/tick_ms.h"

namespace AVE {

CRtmpSrc::CRtmpSrc(NetSourceStatus& status, const CEngineContext* context)
    : CNetSource(status, SourceType::kRtmp),
      m_context(context),
      m_demuxer(status, m_callbacks),
      m_rtmp("rtmp-src"),
      m_httpFlv([this](uint8_t* d, int n, uint32_t t) { m_demuxer.OnAudioTag(d, n, t); },
                [this](uint8_t* d, int n, uint32_t t) { m_demuxer.OnVideoTag(d, n, t); },
                [this](HttpFlvState s, HttpFlvError e) { OnHttpFlvEvent(s, e); },
                [this](std::string_view location) { OnRedirect(location); }) {
    // An RTMP media message holds the body of an FLV tag, so the demuxer's entry points serve both
    // clients.
    m_rtmp.SetAudioDelegate(
        [this](uint8_t* d, int n, uint32_t t) { m_demuxer.OnAudioTag(d, n, t); });
    m_rtmp.SetVideoDelegate(
        [this](uint8_t* d, int n, uint32_t t) { m_demuxer.OnVideoTag(d, n, t); });
    // Not the answers that lead to a play: a record that goes on misses what comes by then.
    const auto mayWait = [this] {
        // Without a framesMayWait callback nothing is held back for a batch.
        return m_demuxer.IsPlaying() && m_callbacks.framesMayWait && m_callbacks.framesMayWait();
    };
    m_rtmp.SetBatchDelegate(mayWait);
    m_httpFlv.SetBatchDelegate(mayWait);
    m_rtmp.SetEventDelegate([this](RtmpState s, RtmpError e) { OnRtmpEvent(s, e); });
}

void CRtmpSrc::SetChannelIndex(int32_t index) {
    m_channel = index;
    m_demuxer.SetChannelIndex(index);
    m_rtmp.SetChannelIndex(index);
    m_httpFlv.SetChannelIndex(index);
}

int CRtmpSrc::SetOutputPin(int index, const ModulePin& pin) {
    return m_demuxer.SetOutputPin(index, pin);
}

int CRtmpSrc::Start(const char* url, const char* address, uint64_t userValue) {
    // Comes first because the end of a running RTMP play is reported before Stop returns, and that
    // report must still carry the old URL and user value.
    Stop();
    m_url = url ? url : "";
    m_userValue = userValue;
    m_demuxer.Reset();
    m_status.Reset(GetTickMs());
    // Just these two spellings choose HTTP-FLV. Everything else goes to the RTMP client, which
    // returns -1 for what it cannot parse.
    if (m_url.starts_with("http://") || m_url.starts_with("HTTP://"))
        return m_httpFlv.Start(url, address);
    return m_rtmp.Play(url, address);
}

// Which client runs is not recorded, so both are stopped.
int CRtmpSrc::Stop() {
    m_httpFlv.Stop();
    m_rtmp.Stop();
    return 0;
}

int CRtmpSrc::ActivateStream(Medium medium, bool active, int /*layer*/) {
    // The demuxer's answer decides whether a trace event is sent; the caller gets 0 either way.
    if (!m_demuxer.SetActive(medium, active)) return 0;
    if (medium == kAudio)
        Trace(active ? TraceEvent::kAudioActivated : TraceEvent::kAudioDeactivated);
    else
        Trace(active ? TraceEvent::kVideoActivated : TraceEvent::kVideoDeactivated);
    return 0;
}

void CRtmpSrc::DeliverNow() {
    m_rtmp.ReadNow();
    m_httpFlv.ReadNow();
}

int CRtmpSrc::GetPlayStatus(NetSourceReport& report, const DecodedVideoInfo& /*decoded*/) {
    report = m_status.Report(GetTickMs());
    // What waits in a batch counts for the next period. Batches that begin with the period keep
    // that from being more in one than in another.
    m_rtmp.WakeUp();
    m_httpFlv.WakeUp();
    return 0;
}

// Without a tracer for the context the event is dropped.
void CRtmpSrc::Trace(TraceEvent::Type type) {
    if (CEventTracer* tracer = FindEventTracer(m_context)) tracer->Dispatch({type, m_channel});
}

// The pins come first and the owner last, so playStarted finds the modules told and the demuxer
// playing. Audio learns of the start by a command, video by a format in which only the signal is
// set; the signal differs between RTMP and HTTP-FLV.
void CRtmpSrc::BeginPlay(int32_t signal) {
    m_demuxer.AudioPin().SendCommand(ModuleCommand::kBeginOfStream);
    MediaFormat format;
    format.SetSignal(signal);
    m_demuxer.VideoPin().Send(format);
    m_demuxer.OnPlayStarted();
    if (m_callbacks.playStarted) m_callbacks.playStarted(m_url.c_str(), m_userValue, "", m_type);
}

// Used for the end of the stream and for the end of the play. An RTMP stream that ends before its
// connection does therefore sends these commands twice, and receivers must bear that.
void CRtmpSrc::EndStream() {
    m_demuxer.VideoPin().SendCommand(ModuleCommand::kEndOfStream);
    m_demuxer.AudioPin().SendCommand(ModuleCommand::kEndOfStream);
}

// Runs for each Disconnected event, also when the connection failed before a play began, so
// playEnded may come without a playStarted. `reason` is the number of the client's own error enum,
// 0 for an ordinary end.
void CRtmpSrc::EndPlay(int reason) {
    m_demuxer.OnPlayEnded();
    EndStream();
    if (m_callbacks.playEnded) m_callbacks.playEnded(m_url.c_str(), reason, m_userValue, {});
}

void CRtmpSrc::OnRtmpEvent(RtmpState state, RtmpError error) {
    // Indexed by the value of RtmpState, as kErrors is by RtmpError: a new enumerator needs its
    // line at the same place in the table.
    static constexpr const char* kStates[] = {
        "[INFO] rtmp-src: state none ??\n",
        "[INFO] rtmp-src: server connected Channel_Index:%d\n",
        "[INFO] rtmp-src: handshake done Channel_Index:%d\n",
        "[INFO] rtmp-src: connected to app Channel_Index:%d\n",
        "[INFO] rtmp-src: stream created Channel_Index:%d\n",
        "[INFO] rtmp-src: play started Channel_Index:%d\n",
        "[INFO] rtmp-src: publish started Channel_Index:%d\n",
        "[INFO] rtmp-src: internal error Channel_Index:%d\n",
        "[INFO] rtmp-src: stream begin Channel_Index:%d\n",
        "[INFO] rtmp-src: stream end Channel_Index:%d\n",
        "[INFO] rtmp-src: disconnected Channel_Index:%d\n",
    };
    static constexpr const char* kErrors[] = {
        nullptr,
        "[ERROR] rtmp-src: error connect to server Channel_Index:%d\n",
        "[ERROR] rtmp-src: error handshake with server Channel_Index:%d\n",
        "[ERROR] rtmp-src: error connect to app Channel_Index:%d\n",
        "[ERROR] rtmp-src: error create stream\n",
        "[ERROR] rtmp-src: internal error\n",
        "[ERROR] rtmp-src: error -- server disconnect Channel_Index:%d\n",
    };
    const int reason = static_cast<int>(error);
    // The null at kErrors[0] is not reached, since reason 0 takes the state's text. A disconnect
    // with RtmpError::Handshake, 2, logs the handshake line instead of the disconnect line.
    Log(reason ? kErrors[reason] : kStates[static_cast<int>(state)], m_channel);

    switch (state) {
        case RtmpState::PlayStarted:
            BeginPlay(kSignalRtmp);
            break;
        case RtmpState::StreamBegin:
            if (m_callbacks.streamBegin) m_callbacks.streamBegin(m_url.c_str(), m_userValue);
            Trace(TraceEvent::kStreamBegin);
            break;
        case RtmpState::StreamEnd:
            if (m_callbacks.streamEnd) m_callbacks.streamEnd(m_url.c_str(), m_userValue);
            Trace(TraceEvent::kStreamEnd);
            // The connection stays, so only the pins are told; playEnded waits for Disconnected.
            EndStream();
            break;
        case RtmpState::Disconnected:
            EndPlay(reason);
            break;
        default:
            break;
    }
}

void CRtmpSrc::OnHttpFlvEvent(HttpFlvState state, HttpFlvError error) {
    // The error chooses only the log line. What happens to the play depends on the state, tested
    // after the switch.
    switch (error) {
        case HttpFlvError::None:
            if (state == HttpFlvState::RequestSent)
                Log("[INFO] rtmp-src: http flv server connected\n");
            if (state == HttpFlvState::Response)
                Log("[INFO] rtmp-src: http flv http header parsed\n");
            if (state == HttpFlvState::Body) Log("[INFO] rtmp-src: http flv flv header parsed\n");
            if (state == HttpFlvState::Playing) Log("[INFO] rtmp-src: http flv play started\n");
            if (state == HttpFlvState::Disconnected)
                Log("[INFO] rtmp-src: http flv disconnected from server\n");
            break;
        case HttpFlvError::Protocol:
            Log("[ERROR] rtmp-src: http flv protocol error\n");
            break;
        case HttpFlvError::Response:
            Log("[ERROR] rtmp-src: http flv response error\n");
            break;
        case HttpFlvError::FlvHeader:
            Log("[ERROR] rtmp-src: http flv flv header error\n");
            break;
        case HttpFlvError::ServerDisconnect:
            Log("[ERROR] rtmp-src: http flv server disconnect\n");
            break;
        case HttpFlvError::Chunk:
            break;  // the decoder told what is wrong
    }
    if (state == HttpFlvState::Disconnected) EndPlay(static_cast<int>(error));
    if (state == HttpFlvState::Playing) BeginPlay(kSignalHttpFlv);
}

// The redirect is not followed here but handed to the owner, who gets the whole address. The log
// shows it without its query, which may carry a token.
void CRtmpSrc::OnRedirect(std::string_view location) {
    const std::string_view shown = WithoutQuery(location);
    Log("[WARNING] rtmp-src: http redirect => [%.*s]\n", static_cast<int>(shown.size()),
        shown.data());
    // A string_view need not end in a zero, which the callback's C string must.
    const std::string newUrl(location);
    if (m_callbacks.redirect) m_callbacks.redirect(m_url.c_str(), newUrl.c_str(), m_userValue);
}

}  // namespace AVE
