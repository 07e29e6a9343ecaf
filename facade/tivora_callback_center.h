// The application's callbacks, and the only road to them. It is called with copies of the
// arguments, once the current job of "mt" is done and before the next: it hears of no change that
// is half made, and may ask for anything. Only media come at once, on their own threads; see
// facade/media_relay.h.
//
// Every relay with a log line writes it also when nobody is registered. Any thread.
#pragma once

#include <functional>
#include <string>
#include <tuple>
#include <vector>

#include "base/callback_slot.h"
#include "facade/kept.h"
#include "facade/log.h"
#include "facade/main_task.h"
#include "facade/publish_addresses.h"
#include "tivora/tivora_callbacks.h"

namespace VUMO::TIVORA {

using BASE::CallbackSlot;

class CallbackCenter {
public:
    explicit CallbackCenter(MainTask& main) : m_main(main) {}

    template <class Interface>
    CallbackSlot<Interface>& Slot() {
        return std::get<CallbackSlot<Interface>>(m_slots);
    }

    template <class Interface, class... Parameters, class... Arguments>
    void Tell(void (Interface::*method)(Parameters...), const Arguments&... arguments) {
        Tell<Interface>([method, kept = std::make_tuple(Keep(arguments)...)](Interface& callback) {
            CallWith([&](const auto&... each) { (callback.*method)(each...); }, kept);
        });
    }
    // For calls that hold their arguments themselves.
    template <class Interface>
    void Tell(std::function<void(Interface&)> call) {
        m_main.PostNotice([&slot = Slot<Interface>(), call = std::move(call)] { slot.Run(call); });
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

    void OnPublishStateUpdate(int state, const std::string& streamID,
                              const PublishAddresses& addresses);
    void OnPublishQualityUpdate(const char* streamID, const VUMO::AV::PublishQuality& quality);
    void OnCaptureVideoSizeChanged(VUMO::AV::PublishChannelIndex index, int width, int height);

private:
    MainTask& m_main;
    std::tuple<CallbackSlot<ICallback>, CallbackSlot<ILivePlayerCallback>,
               CallbackSlot<ILivePublisherCallback>, CallbackSlot<IIMCallback>,
               CallbackSlot<IRelayCallback>, CallbackSlot<IVumoVideoRenderCallback>,
               CallbackSlot<IChatRoomCallback>, CallbackSlot<IAVEngineCallback>,
               CallbackSlot<IMediaSideCallback>, CallbackSlot<IReliableMessageCallback>>
        m_slots;
};

}  // namespace VUMO::TIVORA
