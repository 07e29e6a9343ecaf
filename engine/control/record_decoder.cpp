/*
 * Passes a record's video on unchanged and, while switched on, gives a copy of each frame to a
 * video decoder. Enable() and Decode() share a flag and a lock, so that no frame reaches the
 * decoder while it is being shut down.
 */
#include "engine/control/record_decoder.h"

#include <algorithm>

#include "engine/video/nal_units.h"

namespace AVE {

void CRecordDecoder::SetPictures(int channel, CVideoDecProxy::PictureHook hook) {
    m_decoder.SetChannelIndex(channel);
    m_decoder.SetDecodedFrameCallback(std::move(hook));
}

ModulePin CRecordDecoder::GetInputPin(int /*index*/) {
    return {.data = Bind(this, &CRecordDecoder::OnFrame),
            .format = [this](const MediaFormat& format) { return m_output.Send(format); },
            .command = [this](const ModuleCommand& command) { return m_output.Send(command); }};
}

int CRecordDecoder::SetOutputPin(int /*index*/, const ModulePin& pin) {
    m_output = pin;
    return 0;
}

int CRecordDecoder::Uninit() {
    Enable(false);
    return 0;
}

void CRecordDecoder::Enable(bool on) {
    // This also makes the destructor's Enable(false) harmless after Uninit().
    if (m_isOn == on) return;
    if (on) {
        m_decoder.Init();
        m_decoder.Start();
    }
    {
        // Taking the lock waits for a frame that is just being handed over; once the flag is down,
        // Uninit() can't meet a Send().
        std::lock_guard lock(m_mutex);
        m_isOn = on;
    }
    if (!on) m_decoder.Uninit();
}

int CRecordDecoder::OnFrame(MediaFrame& frame) {
    if (m_isOn) Decode(frame);
    return m_output.Send(frame);
}

// The record gets the frame as it is, so the decoder has a copy.
void CRecordDecoder::Decode(const MediaFrame& frame) {
    std::lock_guard lock(m_mutex);
    // Enable(false) may have come between the check in OnFrame() and the lock.
    if (!m_isOn) return;
    static_cast<MediaFrameHeader&>(m_frame) = frame;
    m_frame.format = frame.format;
    const auto payload = frame.Payload();
    uint8_t* out = m_frame.AllocOwnBuffer(int32_t(payload.size()));
    std::ranges::copy(payload, out);
    if (frame.format.codec != kCodecVp8) {
        m_frame.format.codec = frame.format.codec == kCodecH265Length ? kCodecH265 : kCodecH264;
        // The four length bytes before each unit become a start code of the same size, so nothing
        // has to move.
        for (const auto unit : WritableNalUnits(out, payload.size())) WriteU32(unit.data() - 4, 1);
    }
    m_frame.flags |= kFrameFormat;
    m_decoder.GetInputPin(0).Send(m_frame);
}

}  // namespace AVE
