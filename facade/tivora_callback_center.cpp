/*
 * Turns what happens in the room, in plays, in records and in publishing into calls on the
 * interfaces that the application has registered. An event arrives as one method call, is in most
 * cases logged, and goes on through Tell, which is given either a method of the interface with its
 * arguments or a lambda that makes the call. Lambdas serve where the interface has several methods
 * of one name or where an argument must be built first, and they carry their own copies of the
 * data. Some events are told twice, in two forms, and a few room events end in the log.
 */
#include "facade/tivora_callback_center.h"

namespace VUMO::TIVORA {
namespace {

constexpr char kTag[] = "tvcbc";

}  // namespace

// --- Room ---

void CallbackCenter::OnInitSDK(int error) {
    TV_LOG(ESYSLOG_NOTICE, "[CallbackCenter::OnInitSDK] error: %d", error);
    Tell(&ICallback::OnInitSDK, error);
}

void CallbackCenter::OnLoginRoom(int error, const char* roomID,
                                 const VUMO::ROOM::VumoStreamInfo* streams, unsigned count) {
    // The streams are read only if count isn't 0, so the pointer may be null for an empty room.
    // The log names just the first stream.
    TV_LOG(ESYSLOG_NOTICE,
           "[CallbackCenter::OnLoginRoom] error: %d, room: %s, stream count: %u, streamID: %s",
           error, Shown(roomID), count, count ? streams->streamID : "");
    // The login is told before the streams, so that the application knows which room it is in when
    // they arrive.
    Tell(&ICallback::OnLoginRoom, error, roomID);
    // An empty room gives no stream update at all, rather than one with an empty list.
    if (count == 0) return;
    // The streams that were there before the login are told as added, so the application needs one
    // piece of code for these and for later ones.
    Tell(&ICallback::OnStreamUpdate, VUMO::ROOM::kStreamAdded, List(streams, count), roomID);
}

void CallbackCenter::OnLogoutRoom(int error, const char* roomID) {
    TV_LOG(ESYSLOG_NOTICE, "[CallbackCenter::OnLogoutRoom] error: %d, room: %s", error,
           Shown(roomID));
    Tell(&ICallback::OnLogoutRoom, error, roomID);
}

void CallbackCenter::OnDisconnect(int error, const char* roomID) {
    TV_LOG(ESYSLOG_NOTICE, "[CallbackCenter::OnDisconnect] error: %d, room: %s", error,
           Shown(roomID));
    Tell(&ICallback::OnDisconnect, error, roomID);
}

void CallbackCenter::OnKickOut(int reason, const char* roomID) {
    TV_LOG(ESYSLOG_NOTICE, "[CallbackCenter::OnKickOut] reason: %d, room: %s", reason,
           Shown(roomID));
    Tell(&ICallback::OnKickOut, reason, roomID);
}

void CallbackCenter::OnStreamUpdate(VUMO::ROOM::VumoStreamUpdateType type,
                                    const VUMO::ROOM::VumoStreamInfo* streams, unsigned count,
                                    const char* roomID) {
    TV_LOG(ESYSLOG_NOTICE,
           "[CallbackCenter::OnStreamUpdate] type: %d, stream count: %u, streamID: %s", type, count,
           count ? streams->streamID : "");
    // Unlike after a login, an update with a count of 0 is passed on too, as an empty list.
    Tell(&ICallback::OnStreamUpdate, type, List(streams, count), roomID);
}

void CallbackCenter::OnUserUpdate(const VUMO::ROOM::VumoUserInfo* users, unsigned count,
                                  VUMO::ROOM::VumoUserUpdateType type) {
    TV_LOG(ESYSLOG_NOTICE, "[CallbackCenter::OnUserUpdate] type: %d, count: %u", type, count);
    // Users and their number are told to IIMCallback, not to ICallback, which gets the other room
    // events. An application that sets only ICallback doesn't hear of them.
    Tell(&IIMCallback::OnUserUpdate, List(users, count), type);
}

void CallbackCenter::OnUpdateOnlineCount(int count, const char* roomID) {
    Tell(&IIMCallback::OnUpdateOnlineCount, count, roomID);
}

// Ends in the log: the application isn't told of a reconnect, nor of the break in OnTempBroken.
void CallbackCenter::OnReconnect(int error, const char* roomID) {
    TV_LOG(ESYSLOG_NOTICE, "[CallbackCenter::OnReconnect] error: %d, room: %s", error,
           Shown(roomID));
}

void CallbackCenter::OnTempBroken(int error, const char* roomID) {
    TV_LOG(ESYSLOG_NOTICE, "[CallbackCenter::OnTempBroken] error: %d, room: %s", error,
           Shown(roomID));
}

// Only the number of streams is passed in, so the log can't show which ones changed.
void CallbackCenter::OnStreamExtraInfoUpdated(unsigned count) {
    TV_LOG(ESYSLOG_NOTICE, "[CallbackCenter::OnStreamExtraInfoUpdated] stream count: %u", count);
}

// --- Plays and records ---

void CallbackCenter::OnPlayStateUpdate(int state, const char* streamID) {
    Tell(&ILivePlayerCallback::OnPlayStateUpdate, state, streamID);
}

// ICallback has two methods of this name, one with the audio bitrate and one without. Both are
// called, the fuller one first, so an application may override either; one that overrides both
// gets two calls for each update.
void CallbackCenter::OnPlayQualityUpdate(const char* streamID, const VUMO::AV::PlayQuality& q) {
    TV_LOG(ESYSLOG_NOTICE,
           "[CallbackCenter::OnPlayQualityUpdate] pszStreamID: %s, quality: %d, fps: %.2f kbps: "
           "%.2f, akbps: %.2f, m_pRoomCB: %p",
           ShownStream(streamID).c_str(), q.quality, q.fps, q.videoKbps, q.audioKbps,
           Slot<ICallback>().Get());
    // The ID is copied once for both lambdas, which then don't depend on the caller's pointer. It
    // must not be null, as a std::string can't be built from that.
    const std::string id = streamID;
    // The lambda lets the compiler choose the overload by the arguments. The bare name of an
    // overloaded method wouldn't say which one is meant.
    Tell<ICallback>([id, q](auto& callback) {
        callback.OnPlayQualityUpdate(id.c_str(), q.quality, q.fps, q.videoKbps, q.audioKbps);
    });
    Tell<ICallback>([id, q](auto& callback) {
        callback.OnPlayQualityUpdate(id.c_str(), q.quality, q.fps, q.videoKbps);
    });
}

void CallbackCenter::OnRecordBegin(const char* streamID, const char* path) {
    // The pointer logged as m_pRoomCB is the ICallback set at this moment. It shows whether the
    // application had a receiver when the event came, here and in the record events below.
    TV_LOG(ESYSLOG_NOTICE,
           "[CallbackCenter::OnRecordBegin] pszStreamID: %s, pszPath: %s, m_pRoomCB: %p",
           ShownStream(streamID).c_str(), Shown(path), Slot<ICallback>().Get());
    Tell(&ICallback::OnRecordBegin, streamID, path);
}

void CallbackCenter::OnRecordEnd(const char* streamID, const char* path, int reason) {
    TV_LOG(ESYSLOG_NOTICE,
           "[CallbackCenter::OnRecordEnd] pszStreamID: %s, pszPath:%s, reason: %d, m_pRoomCB: %p",
           ShownStream(streamID).c_str(), Shown(path), reason, Slot<ICallback>().Get());
    Tell(&ICallback::OnRecordEnd, streamID, path, reason);
}

void CallbackCenter::OnRecordVideoSizeChanged(const char* streamID, int width, int height) {
    TV_LOG(ESYSLOG_NOTICE,
           "[CallbackCenter::OnRecordVideoSizeChanged] pszStreamID: %s, width: %d, height: %d, "
           "m_pRoomCB: %p",
           ShownStream(streamID).c_str(), width, height, Slot<ICallback>().Get());
    Tell(&ICallback::OnRecordVideoSizeChanged, streamID, width, height);
}

void CallbackCenter::OnRecordRemoteMicOperation(const char* streamID, int operation, int reason) {
    TV_LOG(ESYSLOG_NOTICE,
           "[CallbackCenter::OnRecordRemoteMicOperation] pszStreamID: %s, operation: %d, reason: "
           "%d, m_pRoomCB: %p",
           ShownStream(streamID).c_str(), operation, reason, Slot<ICallback>().Get());
    Tell(&ICallback::OnRecordRemoteMicOperation, streamID, operation, reason);
}

void CallbackCenter::OnRecordEvent(const char* streamID, int event) {
    TV_LOG(ESYSLOG_NOTICE,
           "[CallbackCenter::OnRecordEvent] pszStreamID: %s, event: %d, m_pRoomCB: %p",
           ShownStream(streamID).c_str(), event, Slot<ICallback>().Get());
    Tell(&ICallback::OnRecordEvent, streamID, event);
}

void CallbackCenter::OnRecordFilePath(const char* streamID, const char* path, int kind,
                                      unsigned beginMs, unsigned endMs) {
    // Audio alone and video alone keep their kind; whatever else comes in is reported as both, so
    // the application sees just these three values.
    const int type = kind == kMuxerAudio || kind == kMuxerVideo ? kind : kMuxerBoth;
    Tell(&ICallback::OnRecordFilePath, streamID, path, type, beginMs, endMs);
}

void CallbackCenter::OnMixStreamRecordUpdate(const std::vector<std::string>& streamIDs) {
    TV_LOG(ESYSLOG_NOTICE,
           "[CallbackCenter::OnMixStreamRecordUpdate] nStreamCount: %zu, m_pRoomCB: %p",
           streamIDs.size(), Slot<ICallback>().Get());
    // One line for each stream. The index matches the position in the array that the application
    // gets.
    for (size_t i = 0; i < streamIDs.size(); ++i)
        TV_LOG(ESYSLOG_NOTICE,
               "[CallbackCenter::OnMixStreamRecordUpdate] index: %zu, stream id: %s", i,
               ShownStream(streamIDs[i].c_str()).c_str());
    // The strings are copied into the lambda and the array of pointers is built inside it, so the
    // pointers lead to the lambda's own copies and not to the caller's vector. They are valid only
    // during the callback; an application that wants to keep the IDs has to copy them.
    Tell<ICallback>([streamIDs](auto& callback) {
        std::vector<const char*> texts;
        for (const std::string& streamID : streamIDs) texts.push_back(streamID.c_str());
        // An empty list is passed as null with count 0, because data() of an empty vector needn't
        // be null.
        callback.OnMixStreamRecordUpdate(texts.empty() ? nullptr : texts.data(), int(texts.size()));
    });
}

void CallbackCenter::OnExternalMediaDataSource(const char* streamID,
                                               AVE::CExternalDataSource* source) {
    TV_LOG(ESYSLOG_NOTICE, "[CallbackCenter::OnExternalMediaDataSource] streamID %s, source %p",
           ShownStream(streamID).c_str(), static_cast<void*>(source));
    // The same source goes to both methods, one after the other, so an application that handles
    // both will see it twice. Only the pointer is passed on; nothing is released here.
    Tell(&ICallback::OnExternalMediaDataSource, streamID, source);
    Tell(&ICallback::OnExternalMediaDataSource2, streamID, source);
}

void CallbackCenter::OnStreamSnapshotFilePath(int code, const char* streamID, const char* path) {
    TV_LOG(ESYSLOG_NOTICE,
           "[CallbackCenter::OnStreamSnapshotFilePath] code:%d streamID:%s, filePath:%s", code,
           ShownStream(streamID).c_str(), Shown(path));
    Tell(&ICallback::OnStreamSnapshotFilePath, code, streamID, path);
}

void CallbackCenter::OnAVEngineStop() {
    TV_LOG(ESYSLOG_NOTICE, "[CallbackCenter::OnAVEngineStop]");
    Tell(&IAVEngineCallback::OnAVEngineStop);
}

// --- Publishing ---

void CallbackCenter::OnPublishStateUpdate(int state, const std::string& streamID,
                                          const PublishAddresses& addresses) {
    TV_LOG(ESYSLOG_NOTICE, "[CallbackCenter::OnPublishStateUpdate] stream: %s, state: %d",
           ShownStream(streamID.c_str()).c_str(), state);
    Tell(&ILivePublisherCallback::OnPublishStateUpdate, state, streamID.c_str(), addresses);
}

// Told in two forms: first the whole quality structure, then the quality, frame rate and bitrate
// as separate values. An application needs to override only one of them.
void CallbackCenter::OnPublishQualityUpdate(const char* streamID,
                                            const VUMO::AV::PublishQuality& q) {
    const std::string id = streamID;
    Tell<ILivePublisherCallback>(
        [id, q](auto& callback) { callback.OnPublishQualityUpdate(id.c_str(), q); });
    Tell<ILivePublisherCallback>([id, q](auto& callback) {
        callback.OnPublishQualityUpdate(id.c_str(), q.quality, q.fps, q.kbps);
    });
}

// The first form names no channel, so an application that publishes on more than one should use
// the second, which gets the index as well. Both are called for each change.
void CallbackCenter::OnCaptureVideoSizeChanged(VUMO::AV::PublishChannelIndex index, int width,
                                               int height) {
    Tell<ILivePublisherCallback>(
        [=](auto& callback) { callback.OnCaptureVideoSizeChanged(width, height); });
    Tell<ILivePublisherCallback>(
        [=](auto& callback) { callback.OnCaptureVideoSizeChanged(index, width, height); });
}

}  // namespace VUMO::TIVORA
