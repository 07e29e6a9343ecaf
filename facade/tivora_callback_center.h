// The application's callbacks, and the only road to them. Every relay with a log line writes it
// also when nobody is registered. Any thread.
#pragma once

#include <string>
#include <tuple>
#include <vector>

#include "base/callback_slot.h"
#include "facade/log.h"
#include "tivora/tivora_callbacks.h"

namespace VUMO::TIVORA {

using BASE::CallbackSlot;

class CallbackCenter {
public:
    template <class Interface>
    CallbackSlot<Interface>& Slot() {
        return std::get<CallbackSlot<Interface>>(m_slots);
    }

    void OnInitSDK(int error);
    // Also reports the room's streams, when it has any.
    void OnLoginRoom(int error, const char* roomID, const VUMO::ROOM::VumoStreamInfo* streams,
                     unsigned count);
    void OnLogoutRoom(int error, const char* roomID);
    void OnDisconnect(int error, const char* roomID);
    void OnKickOut(int reason, const char* roomID);
    void OnStreamUpdate(VUMO::ROOM::VumoStreamUpdateType type,
                        const VUMO::ROOM::VumoStreamInfo* streams, unsigned count,
                        const char* roomID);
    void OnUserUpdate(const VUMO::ROOM::VumoUserInfo* users, unsigned count,
                      VUMO::ROOM::VumoUserUpdateType type);
    void OnUpdateOnlineCount(int count, const char* roomID);
    // These only log: the application is not told.
    void OnReconnect(int error, const char* roomID);
    void OnTempBroken(int error, const char* roomID);
    void OnStreamExtraInfoUpdated(unsigned count);

    void OnPlayStateUpdate(int state, const char* streamID);
    void OnPlayQualityUpdate(const char* streamID, const VUMO::AV::PlayQuality& quality);

    void OnRecordBegin(const char* streamID, const char* path);
    void OnRecordEnd(const char* streamID, const char* path, int reason);
    void OnRecordVideoSizeChanged(const char* streamID, int width, int height);
    void OnRecordRemoteMicOperation(const char* streamID, int operation, int reason);
    void OnRecordEvent(const char* streamID, int event);
    void OnRecordFilePath(const char* streamID, const char* path, int kind, unsigned beginMs,
                          unsigned endMs);
    void OnMixStreamRecordUpdate(const std::vector<std::string>& streamIDs);
    void OnExternalMediaDataSource(const char* streamID, AVE::CExternalDataSource* source);
    void OnStreamSnapshotFilePath(int code, const char* streamID, const char* path);
    void OnAVEngineStop();

    void OnPublishStateUpdate(int state, const char* streamID, const VumoPublishStreamInfo& info);
    void OnPublishQualityUpdate(const char* streamID, const VUMO::AV::PublishQuality& quality);
    void OnCaptureVideoSizeChanged(VUMO::AV::PublishChannelIndex index, int width, int height);

private:
    std::tuple<CallbackSlot<ICallback>, CallbackSlot<ILivePlayerCallback>,
               CallbackSlot<ILivePublisherCallback>, CallbackSlot<IIMCallback>,
               CallbackSlot<IRelayCallback>, CallbackSlot<IVumoVideoRenderCallback>,
               CallbackSlot<IChatRoomCallback>, CallbackSlot<IAVEngineCallback>,
               CallbackSlot<IMediaSideCallback>, CallbackSlot<IReliableMessageCallback>>
        m_slots;
};

}  // namespace VUMO::TIVORA
