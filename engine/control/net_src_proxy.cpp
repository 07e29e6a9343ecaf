/*
 * Picks a source by the beginning of a URL, holds at most one, and carries the channel's settings
 * from play to play. Pins, callbacks and switches are kept here, and Open hands them to each new
 * source before starting it. ActivateAudio and ActivateVideo also pass a change on to the present
 * source; without one they just store it and return 0.
 */
#include "engine/control/net_src_proxy.h"

#include "engine/framework/log.h"
#include "engine/modules/net-src/avertp-src/avertp_src.h"
#include "engine/modules/net-src/external-src/external_video_source.h"
#include "engine/modules/net-src/rtmp-src/rtmp_src.h"

namespace AVE {
namespace {

// Only the beginning counts: a query may hold another address.
SourceType TypeForUrl(std::string_view url) {
    for (const auto scheme : {"rtmp://", "RTMP://", "http://", "HTTP://"})
        if (url.starts_with(scheme)) return SourceType::kRtmp;
    for (const auto scheme : {"avertp://", "AVERTP://"})
        if (url.starts_with(scheme)) return SourceType::kTransport;
    return url.starts_with("vext://") ? SourceType::kExternal : SourceType::kNone;
}

}  // namespace

int CNetSrcProxy::SetContext(CEngineContext* context) {
    // Only kept: a source takes it when it is made, so the context has to be set before Open.
    m_context = context;
    return 0;
}

// Pins reach a source in Open alone, so one that is already there keeps those it was given.
int CNetSrcProxy::SetOutputPin(int index, const ModulePin& pin) {
    if (index != 0 && index != 1) return -1;
    (index == 0 ? m_video : m_audio) = pin;
    return 0;
}

int CNetSrcProxy::Stop() {
    // The source object stays, so its report can still be asked for; Uninit destroys it.
    return m_source ? m_source->Stop() : 0;
}

int CNetSrcProxy::Uninit() {
    return CloseSource();
}

// Does nothing without a source, so Open, Uninit and the destructor can each call it whatever went
// before.
int CNetSrcProxy::CloseSource() {
    if (m_source) m_source->Stop();
    m_source.reset();
    return 0;
}

bool CNetSrcProxy::CanOpen(std::string_view url) {
    const SourceType type = TypeForUrl(url);
    return type != SourceType::kNone && type != SourceType::kExternal;
}

std::shared_ptr<CExternalDataSource> CNetSrcProxy::GetDataSource() const {
    if (GetSourceType() != SourceType::kExternal) return nullptr;
    // The check of the type is what makes this cast valid. It also covers an empty m_source, for
    // which GetSourceType gives kNone.
    return static_cast<CExternalVideoSource&>(*m_source).GetDataSource();
}

std::unique_ptr<CNetSource> CNetSrcProxy::CreateSource(std::string_view url) {
    switch (TypeForUrl(url)) {
        case SourceType::kRtmp:
            return std::make_unique<CRtmpSrc>(m_status, m_context);
        case SourceType::kTransport: {
            auto source = std::make_unique<CAveRtpSrc>(m_status, m_context);
            source->SetKeyFrameRequest(m_requestsKeyFrame);
            return source;
        }
        case SourceType::kExternal:
            return std::make_unique<CExternalVideoSource>(m_status);
        default:
            return nullptr;
    }
}

int CNetSrcProxy::Open(const char* url, const char* address, uint64_t userValue,
                       const char* streamId, int /*playMode*/) {
    // Made before the old play is closed, so that a refused URL returns without touching it. A
    // null URL counts as empty and fits no scheme.
    std::unique_ptr<CNetSource> source = CreateSource(url ? url : "");
    if (!source) {
        Log("[ERROR] net-src -- unsupported protocol\n");
        return -1;
    }
    // In this order: the end of the old play clears the identifier.
    CloseSource();
    SetStreamId(streamId);

    NetSourceCallbacks callbacks = m_callbacks;
    // Only this callback is wrapped. The identifier is cleared before the receiver hears of the
    // end, so GetStreamId is already empty by then.
    callbacks.playEnded = [this](const char* endedUrl, int reason, uint64_t user,
                                 std::span<const uint8_t> detail) {
        SetStreamId(nullptr);
        if (m_callbacks.playEnded) m_callbacks.playEnded(endedUrl, reason, user, detail);
    };
    source->SetCallbacks(callbacks);
    source->SetChannelIndex(m_channel);
    source->SetOutputPin(1, m_audio);
    source->SetOutputPin(0, m_video);
    source->ActivateStream(CNetSource::kVideo, m_videoActive, m_videoLayer);
    source->ActivateStream(CNetSource::kAudio, m_audioActive, -1);
    // Stored before Start, with everything set, because the source's thread may send notifications
    // from then on. The source stays here even if Start fails, until CloseSource.
    m_source = std::move(source);
    return m_source->Start(url, address, userValue);
}

int CNetSrcProxy::ActivateAudio(bool active) {
    m_audioActive = active;
    return m_source ? m_source->ActivateStream(CNetSource::kAudio, active, -1) : 0;
}

int CNetSrcProxy::ActivateVideo(bool active, int layer) {
    m_videoActive = active;
    m_videoLayer = layer;
    return m_source ? m_source->ActivateStream(CNetSource::kVideo, active, layer) : 0;
}

// Leaves m_videoActive as it is, so the next Open goes by the stored switch again. Switching off
// is passed on in either case; only switching on depends on it.
int CNetSrcProxy::RequestVideo(bool active) {
    if (active && !m_videoActive) return 0;
    return m_source ? m_source->ActivateStream(CNetSource::kVideo, active, CNetSource::kSameLayer)
                    : -1;
}

int CNetSrcProxy::GetPlayStatus(NetSourceReport& report, const DecodedVideoInfo& decoded) {
    return m_source ? m_source->GetPlayStatus(report, decoded) : -1;
}

CBitrateCounter* CNetSrcProxy::GetBitrateCounter() {
    return m_source ? m_source->GetBitrateCounter() : nullptr;
}

int CNetSrcProxy::GetVideoCodec() {
    return m_source ? m_source->GetVideoCodec() : -1;
}

void CNetSrcProxy::SetStreamId(const char* id) {
    // Open writes the identifier on the caller's thread and the end of a play clears it on the
    // source's, while others may read. GetStreamId therefore returns a copy made under the same
    // lock.
    std::lock_guard lock(m_streamIdLock);
    m_streamId = id ? std::optional<std::string>(id) : std::nullopt;
}

std::optional<std::string> CNetSrcProxy::GetStreamId() const {
    std::lock_guard lock(m_streamIdLock);
    return m_streamId;
}

}  // namespace AVE
