/*
 * Passes the engine's decoded pictures and sound on to the application through the callback
 * centre. Requests set m_showsAll, m_shown and the sound settings, and the engine's callbacks,
 * which get this object as `self`, work by them on the engine's threads. ConfigureNewEngine() must
 * run for a new engine to register the callbacks; HandleEngineStart() then switches decoding on
 * again for the channels still marked in m_shown.
 */
#include "av/live/decoded_media.h"

#include "av/live/live_log.h"
#include "av/settings/av_callback_center.h"
#include "av/settings/task_runner.h"
#include "engine/codec/video/color_space_converter.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "Impl";
constexpr int kRenderPictures = 1;
constexpr int kFormatI420 = 1;

// A channel outside 0 to 63 gives 0 and so matches nothing in m_shown; it also keeps out shifts by
// 64 or more, which are undefined. Channel 3 gives 8.
uint64_t Bit(int channel) {
    return channel >= 0 && channel < 64 ? uint64_t{1} << channel : 0;
}

}  // namespace

DecodedMedia::DecodedMedia(EngineOwner& engine, CallbackCenter& callbacks)
    : m_engine(engine), m_callbacks(callbacks) {}

void DecodedMedia::ConfigureNewEngine() {
    // Requests for single channels end with the engine they were made on. The sound settings
    // outlive it and are applied again below.
    m_shown = 0;
    m_engine.Use("SetVideoFrameCallback", [this](auto& engine) {
        return engine.SetVideoFrameCallback(
            [](void* self, int channel, const AVE::MediaFrame& picture) {
                static_cast<DecodedMedia*>(self)->OnPicture(channel, picture);
            },
            this);
    });
    if (m_hasSound) ConnectSound();
}

// A new start of the engine decodes only what it is told to.
void DecodedMedia::HandleEngineStart(AVE::EngineMode mode) {
    // Set before the loop because Decode() reads it: when the engine mixes, the loop makes no
    // engine calls.
    m_mixes = AVE::IsMixing(mode);
    for (int channel = 0; channel < AVE::GetMaxChannels(); ++channel)
        if (m_shown & Bit(channel)) Decode(channel, true);
}

// --- Pictures ---

void DecodedMedia::SetExternalRender(bool external, int type) {
    constexpr bool isDecoding = true;  // the application never gets encoded pictures
    TV_LOG(ESYSLOG_NOTICE,
           "[VumoAVApiImpl::SetExternalRender], bExternalRender: %d, type: %d, bDecoding: %d",
           external, type, isDecoding);
    // Switching on counts only for kRenderPictures, switching off for any type: (true, 2) changes
    // nothing, (false, 2) clears the flag.
    if (!external || type == kRenderPictures) m_showsAll = external;
}

bool DecodedMedia::EnableStreamVideoDecode(int channel, bool enable) {
    bool isDone = false;
    // The lambda writes to isDone in this stack frame, which is valid only because this call waits
    // for it.
    RunOnMainTaskAndWait([&] {
        // Bit() is tested first, so a channel without a bit, such as 64, doesn't reach the engine.
        // A failed request to enable clears the bit, just as disabling does.
        isDone = Bit(channel) != 0 && Decode(channel, enable);
        if (isDone && enable)
            m_shown |= Bit(channel);
        else
            m_shown &= ~Bit(channel);
    });
    return isDone;
}

bool DecodedMedia::Decode(int channel, bool enable) {
    if (m_mixes) return true;  // every stream is decoded
    return m_engine.Use("EnableStreamVideoDecode", [&](auto& engine) {
        return engine.EnableVideoDecodeInFeatureRecord(channel, enable);
    }) == 0;
}

void DecodedMedia::OnPicture(int channel, const AVE::MediaFrame& decoded) {
    if (!m_showsAll && !(m_shown & Bit(channel))) return;
    // The application can't see which colour matrix a stream has.
    AVE::MediaFrame converted(m_pool);
    // The conversion runs only for another matrix. If it returns anything but 0, the picture is
    // passed on as it was decoded instead of being dropped.
    const bool isUsual = decoded.format.matrix == AVE::ColorMatrix::kBt601 ||
                         AVE::ConvertToBt601(decoded, converted) != 0;
    const AVE::MediaFrame& picture = isUsual ? decoded : converted;
    // These arrays live on the stack, so the receiver can use them only during the call.
    uint8_t* planes[4];
    int lengths[4];
    int strides[4];
    for (int i = 0; i < 4; ++i) {
        planes[i] = picture.planes[i].data;
        lengths[i] = picture.planes[i].length;
        strides[i] = picture.format.strides[i];
    }
    m_callbacks.OnVideoDataCallback2(planes, lengths, channel, picture.format.width,
                                     picture.format.height, strides, kFormatI420);
}

// --- Sound ---

void DecodedMedia::EnableExternalAudioData(bool enable, int sampleRate, int channels) {
    RunOnMainTask([=, this] {
        TV_LOG(ESYSLOG_NOTICE,
               "KEY_RECORD [VumoAVApiImpl::EnableExternalAudioData] enable %d, sampleRate %d, "
               "channesl %d",
               enable, sampleRate, channels);
        // Kept even without an engine, so that ConfigureNewEngine() can connect the sound once
        // there is one.
        m_hasSound = enable;
        m_sampleRate = sampleRate;
        m_channels = channels;
        if (m_engine.Exists())
            ConnectSound();
        else
            TV_LOG(ESYSLOG_NOTICE,
                   "KEY_RECORD [VumoAVApiImpl::EnableExternalAudioData] VE is nullptr");
    });
}

void DecodedMedia::ConnectSound() {
    m_engine.Use("VumoAVApiImpl::EnableExternalAudioData", [this](auto& engine) {
        if (!m_hasSound) return engine.SetChannelAudioCallback(nullptr, nullptr, 0, 0);
        return engine.SetChannelAudioCallback(
            [](void* self, int channel, const AVE::ChannelAudioFrame& sound) {
                static_cast<DecodedMedia*>(self)->m_callbacks.OnChannelAudioData(channel, &sound);
            },
            this, m_sampleRate, m_channels);
    });
}

}  // namespace VUMO::AV
