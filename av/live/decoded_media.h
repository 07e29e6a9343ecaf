// Decoded pictures and sound of played streams, for the application. Any thread may ask.
#pragma once

#include <atomic>
#include <cstdint>

#include "av/live/engine_owner.h"

namespace VUMO::AV {

class CallbackCenter;

class DecodedMedia {
public:
    DecodedMedia(EngineOwner& engine, CallbackCenter& callbacks);

    // The pictures of all streams that the engine decodes: those that it mixes.
    void SetExternalRender(bool external, int type);
    // Those of one play channel, whatever the engine does with it. Waits for "mt". False: they will
    // not come.
    bool EnableStreamVideoDecode(int channel, bool enable);
    // The sound of every stream that is mixed.
    void EnableExternalAudioData(bool enable, int sampleRate, int channels);

    // On "mt".
    void ConfigureNewEngine();
    void HandleEngineStart(AVE::EngineMode mode);
    void HandleEngineStop() { m_mixes = false; }

private:
    // On the engine's threads.
    void OnPicture(int channel, const AVE::MediaFrame& decoded);

    bool Decode(int channel, bool enable);
    void ConnectSound();

    EngineOwner& m_engine;
    CallbackCenter& m_callbacks;

    const AVE::Ref<AVE::CDataBlockPool> m_pool = AVE::CDataBlockPool::Create();
    std::atomic<bool> m_showsAll{false};
    std::atomic<uint64_t> m_shown{0};  // a bit for each channel that was asked for

    // On "mt".
    bool m_mixes = false;
    bool m_hasSound = false;
    int m_sampleRate = 0;
    int m_channels = 0;
};

}  // namespace VUMO::AV
