/*
 * Assigns the streams that the application feeds to a fixed set of channels, made once in the
 * constructor. Begin() takes a channel and starts it, OnSource() passes the push source on to the
 * application and then tells the listener, and Release() frees the channel once no record uses it.
 * A channel is free while its stream ID is empty.
 */
#include "facade/external_streams.h"

#include <algorithm>

#include "facade/log.h"
#include "tivora/av.h"

namespace VUMO::TIVORA {

static constexpr char kTag[] = "TVImpl";

ExternalStreams::ExternalStreams(CallbackCenter& callbacks) : m_callbacks(callbacks) {
    const int count = AV::GetMaxExternalVideoSourceCount();
    m_streams.reserve(size_t(count));
    for (int i = 0; i < count; ++i) m_streams.push_back({.index = i});
}

ExternalStream* ExternalStreams::Find(const std::string& streamID) {
    const auto found = std::ranges::find(m_streams, streamID, &ExternalStream::streamID);
    // Free channels have an empty ID, so a search for "" would otherwise hand one out as an open
    // stream.
    return streamID.empty() || found == m_streams.end() ? nullptr : &*found;
}

ExternalStream* ExternalStreams::Begin(const std::string& streamID) {
    if (ExternalStream* const open = Find(streamID)) {
        TV_LOG(ESYSLOG_NOTICE,
               "[VumoTivoraImpl::StartPlayingExternalVideoStreamInner] stream: %s already started",
               ShownStream(streamID.c_str()).c_str());
        return open;
    }
    const auto free = std::ranges::find(m_streams, "", &ExternalStream::streamID);
    if (free == m_streams.end()) {
        TV_LOG(ESYSLOG_ERROR,
               "[VumoTivoraImpl::StartPlayingExternalVideoStreamInner] stram: %s cannot assign "
               "channel",
               ShownStream(streamID.c_str()).c_str());
        return nullptr;
    }
    TV_LOG(ESYSLOG_NOTICE,
           "[VumoTivoraImpl::AssignExternalPlayChn] found available channel %d for %s", free->index,
           ShownStream(streamID.c_str()).c_str());
    // The ID has to stand before the start: OnSource() drops what is reported for a channel
    // without one.
    free->streamID = streamID;
    AV::StartExternalVideoPlay(free->index, streamID.c_str());
    return &*free;
}

void ExternalStreams::Release(ExternalStream& stream) {
    if (stream.IsRecorded() || stream.isMixed) return;
    // The ID is cleared only after the stop: without it OnSource() would return early, hasSource
    // would stay true and the application wouldn't hear that its source is gone.
    AV::StopExternalVideoPlay(stream.index);  // which takes the source back
    stream.streamID.clear();
}

void ExternalStreams::OnSource(int index, AVE::CExternalDataSource* source) {
    if (index < 0 || size_t(index) >= m_streams.size()) return;
    ExternalStream& stream = m_streams[size_t(index)];
    if (stream.streamID.empty()) return;
    stream.hasSource = source != nullptr;
    TV_LOG(ESYSLOG_NOTICE,
           "KEY_RECORD [VumoTivoraImpl::OnExternalMediaDataSource] stream: %s, source: %p",
           ShownStream(stream.streamID.c_str()).c_str(), static_cast<void*>(source));
    m_callbacks.OnExternalMediaDataSource(stream.streamID.c_str(), source);
    if (m_listener) m_listener();
}

}  // namespace VUMO::TIVORA
