// The first module of a play channel: puts the source for an address behind the channel's outputs.
#pragma once

#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "engine/framework/module_base.h"
#include "engine/framework/net_source.h"
#include "tivora/external_media.h"

namespace AVE {

// Output 0 is video, output 1 audio. Has no source or one; Open ends the previous play.
// Everything but GetStreamId is called on the thread that drives the engine, and none of it from a
// notification, which would wait for itself.
class CNetSrcProxy final : public CModuleBase {
public:
    CNetSrcProxy() : CModuleBase("NetSrcProxy") {}
    ~CNetSrcProxy() override { CloseSource(); }

    int SetContext(CEngineContext* context) override;
    int SetOutputPin(int index, const ModulePin& pin) override;
    int Stop() override;
    int Uninit() override;

    // For all later plays.
    void SetCallbacks(const NetSourceCallbacks& callbacks) { m_callbacks = callbacks; }
    void SetChannelIndex(int32_t index) { m_channel = index; }
    // Whether plays over the own transport ask for a key frame first. For all later plays.
    void SetKeyFrameRequest(bool on) { m_requestsKeyFrame = on; }

    // Whether there is a source for the URL's scheme that pulls from the network.
    static bool CanOpen(std::string_view url);
    // Begins a play; its notifications follow on the source's thread. `address` is the server to
    // connect to, or null for the URL's host. Negative: nothing plays; for a scheme that no source
    // serves the running play goes on.
    int Open(const char* url, const char* address, uint64_t userValue, const char* streamId,
             int playMode);
    // Returns when the frames that have arrived until now were handed on, or soon when they take
    // long.
    void DeliverNow() {
        if (m_source) m_source->DeliverNow();
    }
    // Returns after the play's last notification.
    int CloseSource();

    // Kept for later plays too.
    int ActivateAudio(bool active);
    int ActivateVideo(bool active, int layer);

    // The same for the current play alone, whose layer stays. Does nothing when video is wanted but
    // switched off here. -1 without a source.
    int RequestVideo(bool active);

    // -1 without a source.
    int GetPlayStatus(NetSourceReport& report, const DecodedVideoInfo& decoded);
    SourceType GetSourceType() const { return m_source ? m_source->Type() : SourceType::kNone; }
    CBitrateCounter* GetBitrateCounter();
    int GetVideoCodec();

    // Where the application pushes its media; null unless an external source is open.
    std::shared_ptr<CExternalDataSource> GetDataSource() const;

    // The stream that plays; empty before a play and after its end. Any thread.
    std::optional<std::string> GetStreamId() const;

private:
    std::unique_ptr<CNetSource> CreateSource(std::string_view url);
    void SetStreamId(const char* id);

    CEngineContext* m_context = nullptr;
    ModulePin m_video;
    ModulePin m_audio;
    NetSourceCallbacks m_callbacks;
    int32_t m_channel = -1;
    bool m_requestsKeyFrame = true;
    bool m_audioActive = true;
    bool m_videoActive = true;
    int m_videoLayer = -1;

    mutable std::mutex m_streamIdLock;
    std::optional<std::string> m_streamId;

    NetSourceStatus m_status;              // lent to the source
    std::unique_ptr<CNetSource> m_source;  // last: its thread uses the rest
};

}  // namespace AVE
