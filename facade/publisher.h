// Publishing: hands the application's streams to the AV layer, announces in the room those that it
// sends, and withdraws them when they end.
// On "mt", but for the operations of the application and the reports marked so.
#pragma once

#include <string>

#include "av/live/fragile_resource_setter.h"
#include "facade/main_task.h"
#include "facade/room_login.h"
#include "facade/room_object.h"
#include "facade/tivora_callback_center.h"

namespace VUMO::TIVORA {

class Publisher {
public:
    Publisher(MainTask& main, CallbackCenter& callbacks, RoomObject& room, const RoomLogin& login);

    // What the application asks for, from any thread. False: a stream ID with a blank, or a text
    // that is missing.
    // Without an index the main channel publishes, mixed by the service when the flag says so.
    bool Start(const char* title, const char* streamID, int flag, const char* params);
    bool Start(const char* title, const char* streamID, int flag, const char* params,
               AV::PublishChannelIndex index);
    void Stop(int flag, const char* msg, AV::PublishChannelIndex index);
    void SetExtraInfo(const char* info, AV::PublishChannelIndex index);
    void SetCustomTarget(const char* url, AV::PublishChannelIndex index);
    bool SetMixStreamConfig(const char* mixStreamID, int width, int height);
    bool SetPreviewView(void* view, AV::PublishChannelIndex index);

    // The room's login came after a publish had begun.
    void OnRoomLoggedIn();
    // The room was left: nothing is published in it any more.
    void Forget();
    // The room's answer to an announcement.
    void OnAnnounced(int error, unsigned roomSeq, const char* streamID);

    // What the AV layer reports, on any thread.
    void OnState(AV::VumoAVAPIState state, const char* name, int seq,
                 const AV::VumoStreamInfo& info, AV::PublishChannelIndex index);
    void OnQuality(const char* streamID, const AV::PublishQuality& quality);
    void OnCaptureSize(AV::PublishChannelIndex index, int width, int height);
    void OnMixStream(const AV::VumoMixStreamResult& result, const char* mixStreamID, int seq);
    void OnChannelNotify(void* value, AV::PublishChannelIndex index);
    void OnPassThroughNotify(void* a, void* b, void* c, void* d);

private:
    enum class Phase {
        Idle,
        Requested,     // the AV layer is to begin
        WaitingLogin,  // it has begun, and the room's login is under way
        Adding,        // the room is to answer the announcement
        Published,
    };
    struct Channel {
        const AV::PublishChannelIndex index;
        Phase phase = Phase::Idle;
        std::string streamID;  // as the room and the application know it
        std::string name;      // at the AV layer: with parameters, or made by the service
        std::string title;
        std::string extraInfo;
        PublishAddresses addresses;
        int seq = 0;           // of the publish at the AV layer
        unsigned roomSeq = 0;  // of the announcement that waits for its answer

        void Reset();
        bool IsInRoom() const { return phase == Phase::Adding || phase == Phase::Published; }
    };
    struct Request {
        std::string title;
        std::string streamID;
        std::string name;
        int flag = 0;
    };
    struct MixConfig {
        std::string streamID;
        int width = 0;
        int height = 0;
    };

    // Null, after a log line, for an index that there is not.
    Channel* Find(const char* function, AV::PublishChannelIndex index);
    template <class Publish>
    bool DoStart(const char* function, const char* title, const char* streamID, int flag,
                 const char* params, AV::PublishChannelIndex index, Publish publish);
    static bool IsOfPublish(const Channel& channel, const std::string& name, int seq);
    void HandleState(AV::VumoAVAPIState state, const std::string& name, int seq,
                     const PublishAddresses& addresses, AV::PublishChannelIndex index);
    // False: it can't be announced, and the application was told.
    bool Begin(Channel& channel, const PublishAddresses& addresses);
    bool Announce(Channel& channel);
    void Withdraw(const Channel& channel);
    void End(Channel& channel, int state);

    MainTask& m_main;
    CallbackCenter& m_callbacks;
    RoomObject& m_room;
    const RoomLogin& m_login;
    Channel m_channels[2] = {{AV::kPublishMain}, {AV::kPublishAux}};
    MixConfig m_mix;
    PRIVATE::FragileResourceSetter m_previews;
};

}  // namespace VUMO::TIVORA
