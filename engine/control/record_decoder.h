#pragma once

#include <atomic>
#include <mutex>
#include <vector>

#include "engine/codec/video/video_dec_proxy.h"
#include "engine/framework/module_base.h"

namespace AVE {

// Decodes video on its way into a record, for an application that wants to see what it records.
// Input and output 0: length-prefixed frames, or VP8. Off, it only passes them on.
class CRecordDecoder : public CModuleBase {
public:
    CRecordDecoder() : CModuleBase("recdec") {}
    ~CRecordDecoder() override { Enable(false); }

    // Called on the decoder's own thread. Before Start.
    void SetPictures(int channel, CVideoDecProxy::PictureHook hook);

    ModulePin GetInputPin(int index) override;
    int SetOutputPin(int index, const ModulePin& pin) override;
    int Uninit() override;

    // On the thread that drives the engine. Off: returns when no picture comes any more.
    void Enable(bool on);
    bool IsOn() const { return m_isOn; }

private:
    int OnFrame(MediaFrame& frame);
    void Decode(const MediaFrame& frame);

    ModulePin m_output;
    CVideoDecProxy m_decoder;
    std::atomic<bool> m_isOn{false};
    std::mutex m_mutex;  // held while a frame goes to the decoder
    MediaFrame m_frame;  // with start codes
};

}  // namespace AVE
