// Hands what the AV layer reports to the part of the top-level interface that it concerns: one line
// for each report. On "mt" unless marked; see tivora/av_callbacks.h.
#pragma once

#include "facade/media_relay.h"
#include "facade/plays.h"
#include "facade/publisher.h"
#include "facade/records.h"
#include "tivora/av_callbacks.h"

namespace VUMO::TIVORA {

// Holds nothing but references to its seven receivers, so they must be built before it and outlive
// it. The overrides are private: the AV layer reaches them through the four interfaces, and nobody
// else can fake a report by calling them on this class.
class AVReports final : public AV::IVumoLiveCallback2,
                        public AV::IVumoLiveEventCallback,
                        public AV::IVumoVideoRenderCallback,
                        public AV::IVumoAudioRecordCallback {
public:
    // Only binds the references. No report can come before Register(), which leaves time to finish
    // setting up the receivers.
    AVReports(CallbackCenter& callbacks, Plays& plays, Records& records, MixedRecord& mix,
              ExternalStreams& external, Publisher& publisher, MediaRelay& media)
        : m_callbacks(callbacks),
          m_plays(plays),
          m_records(records),
          m_mix(mix),
          m_external(external),
          m_publisher(publisher),
          m_media(media) {}

    // To be called once all seven receivers are ready, as reports may follow at once.
    void Register();  // with the AV layer

private:
    void OnInitSDK(int error) override;
    void OnAVEngineStop() override;

    void OnPlayStateUpdate(const char* userID, const char* channelID, AV::VumoAVAPIState state,
                           const char* streamID) override;
    void OnPlayQulityUpdate(const char* streamID, AV::PlayQuality quality) override;
    // Goes to the mix first and then to the records, and only if the event names a stream.
    void OnOrbexEvent(int event, AV::EventInfo* info) override;

    void OnRecordBegin(const char* streamID, const char* path) override;
    void OnRecordEnd(const char* streamID, const char* path, int reason) override;
    void OnRecordVideoSizeChanged(const char* streamID, int width, int height) override;
    void OnRecordRemoteMicOperation(const char* streamID, int operation, int reason) override;
    void OnRecordFilePath(const char* streamID, const char* path, int kind, unsigned first,
                          unsigned second) override;
    // The index is the channel of the external record, as the definition calls it.
    void OnExternalRecordEnd(int index, const char* path, int reason) override;
    void OnExternalMediaDataSource(int index, AVE::CExternalDataSource* source) override;

    // On media threads.
    void OnRecordData(const char* streamID, const void* data, unsigned length) override;
    // Same thread rule as for the data: the name is looked up during the call, so the lookup must
    // bear several threads.
    void OnRecordSeek(const char* streamID, long long offset, int whence) override;
    void OnVideoDataCallback(const uint8_t* data, int length, int channel, int width, int height,
                             int format) override;
    void OnVideoDataCallback2(uint8_t** planes, int* lengths, int channel, int width, int height,
                              int* strides, int format) override;
    void OnChannelAudioData(int channel, const AVE::ChannelAudioFrame* frame) override;

    // Of publishing. Any thread.
    using IVumoLiveCallback2::OnPublishStateUpdate;
    // Declaring this overload would hide others of the same name in the base class. The using line
    // above keeps them visible.
    void OnPublishStateUpdate(AV::VumoAVAPIState state, const char* streamID, int seq,
                              const AV::VumoStreamInfo& info,
                              AV::PublishChannelIndex index) override;
    void OnPublishQualityUpdate(const char* streamID, AV::PublishQuality quality, int seq,
                                AV::PublishChannelIndex index) override;
    void OnCaptureVideoSizeChanged(int width, int height, AV::PublishChannelIndex index) override;
    void OnMixStream(const AV::VumoMixStreamResult& result, const char* mixStreamID,
                     int seq) override;
    void OnChannelNotify(void* value, AV::PublishChannelIndex index) override;
    void OnPassThroughNotify(void* a, void* b, void* c, void* d) override;

    // A stream as the application names it. Null stays null. Any thread.
    KeptText NameOf(const char* avStreamID) const;

    CallbackCenter& m_callbacks;
    // Also holds the translation from the AV layer's IDs to the application's. NameOf asks it on
    // any thread, media threads included.
    Plays& m_plays;
    Records& m_records;
    // Hears of play events only. Begin and end of the mixed record take the same way as those of
    // other records.
    MixedRecord& m_mix;
    ExternalStreams& m_external;
    Publisher& m_publisher;
    // Called on media threads, so its work there delays the AV layer.
    MediaRelay& m_media;
};

}  // namespace VUMO::TIVORA
