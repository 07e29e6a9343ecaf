#pragma once

#include <atomic>
#include <mutex>

#include "engine/modules/net-src/external-src/encoder_feed.h"

namespace AVE {

// Takes the media of an external channel from the application's threads to the engine's: output 0
// goes to the mixer, at the pace of the engine's clock, output 1 to the encoder of the channel's
// record.
class CTransfer : public CModuleBase {
public:
    CTransfer(const char* name, const char* encoderThread, int maxWaiting)
        : CModuleBase(name), m_encoder(encoderThread, maxWaiting) {}

    // The channel's record begins or ends.
    virtual void EnableEncoder(bool on) { on ? m_encoder.Start() : m_encoder.Stop(); }

    ModulePin GetInputPin(int index) override;
    int SetOutputPin(int index, const ModulePin& pin) override;
    int Stop() override;
    int Uninit() override;

protected:
    virtual int OnData(MediaFrame& frame) = 0;
    // Drops what waits for the mixer.
    virtual void Clear() = 0;

    bool HasMixer() const { return m_hasMixer; }

    CEncoderFeed m_encoder;
    std::mutex m_mixerMutex;  // one call to the mixer at a time, and a command behind all frames
    CFormatPin m_mixer;

private:
    int OnCommand(const ModuleCommand& command);

    std::atomic<bool> m_hasMixer{false};
};

}  // namespace AVE
