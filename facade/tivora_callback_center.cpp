#include "facade/tivora_callback_center.h"

namespace VUMO::TIVORA {
namespace {

constexpr char kTag[] = "tvcbc";

}  // namespace

// --- Room ---

void CallbackCenter::OnInitSDK(int error) {
    TV_LOG(ESYSLOG_NOTICE, "[CallbackCenter::OnInitSDK] error: %d", error);
    Slot<ICallback>().Run([&](auto& callback) { callback.OnInitSDK(error); });
}

void CallbackCenter::OnLoginRoom(int error, const char* roomID,
                                 const VUMO::ROOM::VumoStreamInfo* streams, unsigned count) {
    TV_LOG(ESYSLOG_NOTICE,
           "[CallbackCenter::OnLoginRoom] error: %d, room: %s, stream count: %u, streamID: %s",
           error, Shown(roomID), count, count ? streams->streamID : "");
    Slot<ICallback>().Run([&](auto& callback) { callback.OnLoginRoom(error, roomID); });
    if (count == 0) return;
    Slot<ICallback>().Run([&](auto& callback) {
        callback.OnStreamUpdate(VUMO::ROOM::kStreamAdded, streams, count, roomID);
    });
}

void CallbackCenter::OnLogoutRoom(int error, const char* roomID) {
    TV_LOG(ESYSLOG_NOTICE, "[CallbackCenter::OnLogoutRoom] error: %d, room: %s", error,
           Shown(roomID));
    Slot<ICallback>().Run([&](auto& callback) { callback.OnLogoutRoom(error, roomID); });
}

void CallbackCenter::OnDisconnect(int error, const char* roomID) {
    TV_LOG(ESYSLOG_NOTICE, "[CallbackCenter::OnDisconnect] error: %d, room: %s", error,
           Shown(roomID));
    Slot<ICallback>().Run([&](auto& callback) { callback.OnDisconnect(error, roomID); });
}

void CallbackCenter::OnKickOut(int reason, const char* roomID) {
    TV_LOG(ESYSLOG_NOTICE, "[CallbackCenter::OnKickOut] reason: %d, room: %s", reason,
           Shown(roomID));
    Slot<ICallback>().Run([&](auto& callback) { callback.OnKickOut(reason, roomID); });
}

void CallbackCenter::OnStreamUpdate(VUMO::ROOM::VumoStreamUpdateType type,
                                    const VUMO::ROOM::VumoStreamInfo* streams, unsigned count,
                                    const char* roomID) {
    TV_LOG(ESYSLOG_NOTICE,
           "[CallbackCenter::OnStreamUpdate] type: %d, stream count: %u, streamID: %s", type, count,
           count ? streams->streamID : "");
    Slot<ICallback>().Run(
        [&](auto& callback) { callback.OnStreamUpdate(type, streams, count, roomID); });
}

void CallbackCenter::OnUserUpdate(const VUMO::ROOM::VumoUserInfo* users, unsigned count,
                                  VUMO::ROOM::VumoUserUpdateType type) {
    TV_LOG(ESYSLOG_NOTICE, "[CallbackCenter::OnUserUpdate] type: %d, count: %u", type, count);
    Slot<IIMCallback>().Run([&](auto& callback) { callback.OnUserUpdate(users, count, type); });
}

void CallbackCenter::OnUpdateOnlineCount(int count, const char* roomID) {
    Slot<IIMCallback>().Run([&](auto& callback) { callback.OnUpdateOnlineCount(count, roomID); });
}

void CallbackCenter::OnReconnect(int error, const char* roomID) {
    TV_LOG(ESYSLOG_NOTICE, "[CallbackCenter::OnReconnect] error: %d, room: %s", error,
           Shown(roomID));
}

void CallbackCenter::OnTempBroken(int error, const char* roomID) {
    TV_LOG(ESYSLOG_NOTICE, "[CallbackCenter::OnTempBroken] error: %d, room: %s", error,
           Shown(roomID));
}

void CallbackCenter::OnStreamExtraInfoUpdated(unsigned count) {
    TV_LOG(ESYSLOG_NOTICE, "[CallbackCenter::OnStreamExtraInfoUpdated] stream count: %u", count);
}

// --- Plays and records ---

void CallbackCenter::OnPlayStateUpdate(int state, const char* streamID) {
    Slot<ILivePlayerCallback>().Run(
        [&](auto& callback) { callback.OnPlayStateUpdate(state, streamID); });
}

void CallbackCenter::OnPlayQualityUpdate(const char* streamID, const VUMO::AV::PlayQuality& q) {
    TV_LOG(ESYSLOG_NOTICE,
           "[CallbackCenter::OnPlayQualityUpdate] pszStreamID: %s, quality: %d, fps: %.2f kbps: "
           "%.2f, akbps: %.2f, m_pRoomCB: %p",
           ShownStream(streamID).c_str(), q.quality, q.fps, q.videoKbps, q.audioKbps,
           Slot<ICallback>().Get());
    Slot<ICallback>().Run([&](auto& callback) {
        callback.OnPlayQualityUpdate(streamID, q.quality, q.fps, q.videoKbps, q.audioKbps);
    });
    Slot<ICallback>().Run([&](auto& callback) {
        callback.OnPlayQualityUpdate(streamID, q.quality, q.fps, q.videoKbps);
    });
}

void CallbackCenter::OnRecordBegin(const char* streamID, const char* path) {
    TV_LOG(ESYSLOG_NOTICE,
           "[CallbackCenter::OnRecordBegin] pszStreamID: %s, pszPath: %s, m_pRoomCB: %p",
           ShownStream(streamID).c_str(), Shown(path), Slot<ICallback>().Get());
    Slot<ICallback>().Run([&](auto& callback) { callback.OnRecordBegin(streamID, path); });
}

void CallbackCenter::OnRecordEnd(const char* streamID, const char* path, int reason) {
    TV_LOG(ESYSLOG_NOTICE,
           "[CallbackCenter::OnRecordEnd] pszStreamID: %s, pszPath:%s, reason: %d, m_pRoomCB: %p",
           ShownStream(streamID).c_str(), Shown(path), reason, Slot<ICallback>().Get());
    Slot<ICallback>().Run([&](auto& callback) { callback.OnRecordEnd(streamID, path, reason); });
}

void CallbackCenter::OnRecordVideoSizeChanged(const char* streamID, int width, int height) {
    TV_LOG(ESYSLOG_NOTICE,
           "[CallbackCenter::OnRecordVideoSizeChanged] pszStreamID: %s, width: %d, height: %d, "
           "m_pRoomCB: %p",
           ShownStream(streamID).c_str(), width, height, Slot<ICallback>().Get());
    Slot<ICallback>().Run(
        [&](auto& callback) { callback.OnRecordVideoSizeChanged(streamID, width, height); });
}

void CallbackCenter::OnRecordRemoteMicOperation(const char* streamID, int operation, int reason) {
    TV_LOG(ESYSLOG_NOTICE,
           "[CallbackCenter::OnRecordRemoteMicOperation] pszStreamID: %s, operation: %d, reason: "
           "%d, m_pRoomCB: %p",
           ShownStream(streamID).c_str(), operation, reason, Slot<ICallback>().Get());
    Slot<ICallback>().Run(
        [&](auto& callback) { callback.OnRecordRemoteMicOperation(streamID, operation, reason); });
}

void CallbackCenter::OnRecordEvent(const char* streamID, int event) {
    TV_LOG(ESYSLOG_NOTICE,
           "[CallbackCenter::OnRecordEvent] pszStreamID: %s, event: %d, m_pRoomCB: %p",
           ShownStream(streamID).c_str(), event, Slot<ICallback>().Get());
    Slot<ICallback>().Run([&](auto& callback) { callback.OnRecordEvent(streamID, event); });
}

void CallbackCenter::OnRecordFilePath(const char* streamID, const char* path, int kind,
                                      unsigned beginMs, unsigned endMs) {
    const int type = kind == kMuxerAudio || kind == kMuxerVideo ? kind : kMuxerBoth;
    Slot<ICallback>().Run(
        [&](auto& callback) { callback.OnRecordFilePath(streamID, path, type, beginMs, endMs); });
}

void CallbackCenter::OnMixStreamRecordUpdate(const std::vector<std::string>& streamIDs) {
    std::vector<const char*> texts;
    TV_LOG(ESYSLOG_NOTICE,
           "[CallbackCenter::OnMixStreamRecordUpdate] nStreamCount: %zu, m_pRoomCB: %p",
           streamIDs.size(), Slot<ICallback>().Get());
    for (const std::string& streamID : streamIDs) {
        TV_LOG(ESYSLOG_NOTICE,
               "[CallbackCenter::OnMixStreamRecordUpdate] index: %zu, stream id: %s", texts.size(),
               ShownStream(streamID.c_str()).c_str());
        texts.push_back(streamID.c_str());
    }
    Slot<ICallback>().Run([&](auto& callback) {
        callback.OnMixStreamRecordUpdate(texts.empty() ? nullptr : texts.data(), int(texts.size()));
    });
}

void CallbackCenter::OnExternalMediaDataSource(const char* streamID,
                                               AVE::CExternalDataSource* source) {
    TV_LOG(ESYSLOG_NOTICE, "[CallbackCenter::OnExternalMediaDataSource] streamID %s, source %p",
           ShownStream(streamID).c_str(), static_cast<void*>(source));
    Slot<ICallback>().Run(
        [&](auto& callback) { callback.OnExternalMediaDataSource(streamID, source); });
    Slot<ICallback>().Run(
        [&](auto& callback) { callback.OnExternalMediaDataSource2(streamID, source); });
}

void CallbackCenter::OnStreamSnapshotFilePath(int code, const char* streamID, const char* path) {
    TV_LOG(ESYSLOG_NOTICE,
           "[CallbackCenter::OnStreamSnapshotFilePath] code:%d streamID:%s, filePath:%s", code,
           ShownStream(streamID).c_str(), Shown(path));
    Slot<ICallback>().Run(
        [&](auto& callback) { callback.OnStreamSnapshotFilePath(code, streamID, path); });
}

void CallbackCenter::OnAVEngineStop() {
    TV_LOG(ESYSLOG_NOTICE, "[CallbackCenter::OnAVEngineStop]");
    Slot<IAVEngineCallback>().Run([](auto& callback) { callback.OnAVEngineStop(); });
}

// --- Publishing ---

void CallbackCenter::OnPublishStateUpdate(int state, const char* streamID,
                                          const VumoPublishStreamInfo& info) {
    TV_LOG(ESYSLOG_NOTICE, "[CallbackCenter::OnPublishStateUpdate] stream: %s, state: %d",
           ShownStream(streamID).c_str(), state);
    Slot<ILivePublisherCallback>().Run(
        [&](auto& callback) { callback.OnPublishStateUpdate(state, streamID, info); });
}

void CallbackCenter::OnPublishQualityUpdate(const char* streamID,
                                            const VUMO::AV::PublishQuality& q) {
    auto& slot = Slot<ILivePublisherCallback>();
    slot.Run([&](auto& callback) { callback.OnPublishQualityUpdate(streamID, q); });
    slot.Run([&](auto& callback) {
        callback.OnPublishQualityUpdate(streamID, q.quality, q.fps, q.kbps);
    });
}

void CallbackCenter::OnCaptureVideoSizeChanged(VUMO::AV::PublishChannelIndex index, int width,
                                               int height) {
    auto& slot = Slot<ILivePublisherCallback>();
    slot.Run([&](auto& callback) { callback.OnCaptureVideoSizeChanged(width, height); });
    slot.Run([&](auto& callback) { callback.OnCaptureVideoSizeChanged(index, width, height); });
}

}  // namespace VUMO::TIVORA
