/*
 * Receives the AV layer's reports and passes them on by direct calls, with no queue or lock here,
 * so a receiver runs on the thread that brought the report. Stream IDs arrive as the AV layer
 * knows them. What goes to m_callbacks or m_media under a stream's name is first translated by
 * NameOf, while m_plays, m_records, m_mix and m_publisher get the AV layer's own ID. Reports that
 * lack a pointer they cannot do without end here. The AV layer does not know this object until
 * Register() is called.
 */
#include "facade/av_reports.h"

#include <algorithm>
#include <iterator>
#include <string_view>

#include "facade/log.h"
#include "tivora/av.h"

namespace VUMO::TIVORA {

static constexpr char kTag[] = "TVImpl";

// Each of the four interfaces has a setter of its own, and reports of a kind can come as soon as
// its setter is called. The AV layer is given this very object, so it must live as long as reports
// may come.
void AVReports::Register() {
    AV::SetExternalRenderCallback(this);
    AV::SetCallback2(this);
    AV::SetLiveEventCallback(this);
    AV::SetAudioRecordCallback(this);
}

void AVReports::OnInitSDK(int error) {
    m_callbacks.OnInitSDK(error);
}

void AVReports::OnAVEngineStop() {
    m_callbacks.OnAVEngineStop();
}

// Null is answered without asking m_plays, so the receiver can still tell a record without a
// stream, such as the mix, from a named one.
KeptText AVReports::NameOf(const char* avStreamID) const {
    return avStreamID ? KeptText(m_plays.GivenID(avStreamID)) : std::nullopt;
}

// --- Plays ---

void AVReports::OnPlayStateUpdate(const char*, const char*, AV::VumoAVAPIState state,
                                  const char* streamID) {
    // The state goes by the AV layer's stream ID alone, and user and channel are dropped. Without
    // an ID there is no play to find.
    if (streamID) m_plays.OnState(state, streamID);
}

// The spelling is that of the virtual function it overrides, so changing it here alone would not
// compile.
void AVReports::OnPlayQulityUpdate(const char* streamID, AV::PlayQuality quality) {
    // The temporary from NameOf lives until the whole statement ends, thus through the call. Split
    // in two, the line would need a variable to hold it.
    if (streamID) m_callbacks.OnPlayQualityUpdate(TextOf(NameOf(streamID)), quality);
}

void AVReports::OnOrbexEvent(int event, AV::EventInfo* info) {
    if (!info) return;
    std::string streamID;
    // The count is the sender's word, so the size of the array limits it: with 10 places and a
    // count of 12, the loop stops after 10. If "StreamID" occurs twice, the later one wins.
    for (uint32_t i = 0; i < std::min<uint32_t>(info->count, std::size(info->keys)); ++i)
        if (info->keys[i] && info->values[i] && std::string_view(info->keys[i]) == "StreamID")
            streamID = info->values[i];
    // A missing key and an empty value end alike: the event belongs to no stream.
    if (streamID.empty()) return;
    m_mix.OnPlayEvent(event, streamID);
    m_records.OnPlayEvent(event, streamID);
}

// --- Records ---

void AVReports::OnRecordBegin(const char* streamID, const char* path) {
    TV_LOG(ESYSLOG_NOTICE,
           "KEY_RECORD [VumoTivoraImpl::OnRecordBegin], pszStreamID = %s, pszPath = %s",
           ShownStream(streamID).c_str(), Shown(path));
    m_callbacks.OnRecordBegin(TextOf(NameOf(streamID)), path);
}

void AVReports::OnRecordEnd(const char* streamID, const char* path, int reason) {
    TV_LOG(ESYSLOG_NOTICE,
           "KEY_RECORD [VumoTivoraImpl::OnRecordEnd], pszStreamID = %s, pszPath = %s",
           ShownStream(streamID).c_str(), Shown(path));
    // Unlike the begin, the end does not go straight to m_callbacks: m_records gets it first,
    // under the AV layer's ID.
    m_records.OnEnd(streamID, path, reason);
}

void AVReports::OnRecordVideoSizeChanged(const char* streamID, int width, int height) {
    TV_LOG(ESYSLOG_NOTICE,
           "KEY_RECORD [VumoTivoraImpl::OnRecordVideoSizeChanged], pszStreamID = %s, width = %d, "
           "height = %d",
           ShownStream(streamID).c_str(), width, height);
    m_callbacks.OnRecordVideoSizeChanged(TextOf(NameOf(streamID)), width, height);
}

void AVReports::OnRecordRemoteMicOperation(const char* streamID, int operation, int reason) {
    TV_LOG(ESYSLOG_NOTICE,
           "KEY_RECORD [VumoTivoraImpl::OnRecordRemoteMicOperation], pszStreamID = %s, operation = "
           "%d, reason = %d",
           ShownStream(streamID).c_str(), operation, reason);
    m_callbacks.OnRecordRemoteMicOperation(TextOf(NameOf(streamID)), operation, reason);
}

void AVReports::OnRecordFilePath(const char* streamID, const char* path, int kind, unsigned first,
                                 unsigned second) {
    m_callbacks.OnRecordFilePath(TextOf(NameOf(streamID)), path, kind, first, second);
}

void AVReports::OnExternalRecordEnd(int channel, const char* path, int reason) {
    TV_LOG(ESYSLOG_NOTICE, "KEY_RECORD [VumoTivoraImpl::OnExternalRecordEnd] channel: %d, path: %s",
           channel, Shown(path));
    // An external record is known by its channel, so there is no name to translate.
    m_records.OnExternalEnd(channel, path, reason);
}

void AVReports::OnExternalMediaDataSource(int index, AVE::CExternalDataSource* source) {
    m_external.OnSource(index, source);
}

// --- Media ---

void AVReports::OnRecordData(const char* streamID, const void* data, unsigned length) {
    // NameOf runs for every piece of data, on a media thread, so whatever slows the lookup slows
    // the writing too.
    m_media.OnRecordData(TextOf(NameOf(streamID)), data, length);
}

void AVReports::OnRecordSeek(const char* streamID, long long offset, int whence) {
    // Takes the same direct way as the data, so a seek keeps its place between the pieces before
    // and after it.
    m_media.OnRecordSeek(TextOf(NameOf(streamID)), offset, whence);
}

void AVReports::OnVideoDataCallback(const uint8_t* data, int length, int channel, int width,
                                    int height, int format) {
    m_media.OnPicture(data, length, channel, width, height, format);
}

void AVReports::OnVideoDataCallback2(uint8_t** planes, int* lengths, int channel, int width,
                                     int height, int* strides, int format) {
    m_media.OnPicture(planes, lengths, channel, width, height, strides, format);
}

void AVReports::OnChannelAudioData(int channel, const AVE::ChannelAudioFrame* frame) {
    // The receiver takes a reference, so a null frame has to be stopped before it is dereferenced.
    if (frame) m_media.OnSound(channel, *frame);
}

// --- Publishing ---

void AVReports::OnPublishStateUpdate(AV::VumoAVAPIState state, const char* streamID, int seq,
                                     const AV::VumoStreamInfo& info,
                                     AV::PublishChannelIndex index) {
    m_publisher.OnState(state, streamID, seq, info, index);
}

void AVReports::OnPublishQualityUpdate(const char* streamID, AV::PublishQuality quality, int,
                                       AV::PublishChannelIndex) {
    // Sequence number and channel are dropped, which leaves the stream ID as the only key.
    m_publisher.OnQuality(streamID, quality);
}

void AVReports::OnCaptureVideoSizeChanged(int width, int height, AV::PublishChannelIndex index) {
    // The index moves to the front here, ahead of width and height.
    m_publisher.OnCaptureSize(index, width, height);
}

void AVReports::OnMixStream(const AV::VumoMixStreamResult& result, const char* mixStreamID,
                            int seq) {
    m_publisher.OnMixStream(result, mixStreamID, seq);
}

void AVReports::OnChannelNotify(void* value, AV::PublishChannelIndex index) {
    m_publisher.OnChannelNotify(value, index);
}

void AVReports::OnPassThroughNotify(void* a, void* b, void* c, void* d) {
    m_publisher.OnPassThroughNotify(a, b, c, d);
}

}  // namespace VUMO::TIVORA
