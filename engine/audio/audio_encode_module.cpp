/*
 * Turns PCM into encoded frames and hands encoded input straight on. The setters only swap the
 * atomic settings; the input thread compares them with the applied ones on the next active frame
 * and then builds, retunes or keeps the encoder. PCM that differs from the encoder in rate or
 * channels is converted first. What the encoder gives out comes back through its callbacks and
 * goes to the output pin.
 */
#include "engine/audio/audio_encode_module.h"

#include "engine/framework/engine_config.h"
#include "engine/framework/log.h"

namespace AVE {

CEnc::CEnc() : CModuleBase("enc") {
    const CEngineConfig& engine = GetEngineConfig();
    const std::string profile = engine.Get(config::kAudioProfile);
    Settings settings;
    settings.bitrate = profile == "low"       ? 20000
                       : profile == "verylow" ? 11000
                                              : engine.Get(config::kAudioEncoderBitrate);
    // Comes last and so beats the profile: with "low" the bitrate is 80000 here, not 20000, while
    // ReadSampleRate still chooses 16000.
    if (engine.Get(config::kAppName) == "pelmo") settings.bitrate = 80000;
    m_settings = settings;
    m_bitrate = settings.bitrate;
    ReadSampleRate();
}

// Runs at construction and in Uninit only, so a changed setting leaves the encoders created in
// between at the old rate.
void CEnc::ReadSampleRate() {
    const CEngineConfig& engine = GetEngineConfig();
    const std::string profile = engine.Get(config::kAudioProfile);
    const bool low = profile == "low" || profile == "verylow";
    m_sampleRate = low ? 16000 : engine.Get(config::kAudioEncoderSampleRate);
}

ModulePin CEnc::GetInputPin(int /*index*/) {
    return {.data = Bind(this, &CEnc::OnData),
            .format = Bind(this, &CEnc::OnFormat),
            .command = Bind(this, &CEnc::OnCommand)};
}

int CEnc::SetOutputPin(int index, const ModulePin& pin) {
    if (index == 0) m_output = pin;
    return 0;
}

int CEnc::Uninit() {
    m_encoder.reset();
    m_recordStarts = true;
    ReadSampleRate();
    return 0;
}

int CEnc::SetCodecId(int codecId, int channels) {
    // Changed as a copy and stored whole, so the input thread sees codec and channels change
    // together. Load and store are two steps, which is why the setters must share one thread.
    Settings settings = m_settings;
    Log("[Info] enc -- SetCodecId:%d--->%d  Channel:%d----%d\n", settings.codecId, codecId,
        settings.channels, channels);
    settings.codecId = int16_t(codecId);
    settings.channels = int16_t(channels);
    m_settings = settings;
    return 0;
}

int CEnc::SetBitrate(int bitrate) {
    Settings settings = m_settings;
    if (settings.bitrate == bitrate) return 0;
    settings.bitrate = bitrate;
    // Shows the request until EnsureEncoder puts in what the encoder reports.
    m_bitrate = bitrate;
    m_settings = settings;
    return 0;
}

int CEnc::ActiveStream(bool on) {
    Log("[INFO] enc -- ActiveStream:%d--->%d channel index:%d.\n", m_active.load(), on, 0);
    // Goes up before m_active, so the first frame let through finds it set and gets a fresh
    // encoder.
    if (on) m_recordStarts = true;
    m_active = on;
    return 0;
}

int CEnc::OnFormat(const MediaFormat& format) {
    m_inCodec = format.codec;
    m_inRate = format.sampleRate;
    m_inChannels = format.channels;
    // A PCM format goes no further: downstream hears the encoder's own through OnEncodedFormat.
    if (m_inCodec != kCodecPcm) return m_output.Send(format);
    Log("[INFO] device -- enc Input format SR:%d, CHNL:%d, Duration:%d\n", format.sampleRate,
        format.channels, format.samplesPerFrame);
    if (m_encoder) m_encoder->HandleCommand(0);
    return 0;
}

// What the encoder still holds belongs to the stream that ends: with the next one's first frames
// it would come too late.
int CEnc::OnCommand(const ModuleCommand& command) {
    if (command.code == ModuleCommand::kEndOfStream && m_encoder) {
        // OnEncodedFormat reads m_encoder, so the reset has to wait until Finish is done. The
        // command goes out last, behind any frame that Finish sends.
        m_encoder->Finish();
        m_encoder.reset();
        m_recordStarts = true;
    }
    return m_output.Send(command);
}

int CEnc::OnData(MediaFrame& frame) {
    if (m_inCodec != kCodecPcm) return m_output.Send(frame);
    if (!m_active) return 0;
    return EnsureEncoder() ? Encode(frame) : -1;
}

bool CEnc::EnsureEncoder() {
    const Settings wanted = m_settings;
    // Read and cleared in one step, so a record that starts meanwhile is not lost.
    const bool recordStarts = m_recordStarts.exchange(false);
    if (recordStarts || wanted.codecId != m_applied.codecId ||
        wanted.channels != m_applied.channels) {
        // Kept even when creation fails: the frames after it then find nothing changed and answer
        // -1 without a new attempt each time.
        m_applied = wanted;
        if (!CreateEncoder()) m_encoder.reset();
        if (m_encoder && recordStarts) Log("[Info] enc -- push audio config done.\n");
    } else if (wanted.bitrate != m_applied.bitrate) {
        // A new bitrate alone keeps the running encoder and what it holds.
        m_applied = wanted;
        if (m_encoder && m_encoder->GetBitrate() != wanted.bitrate)
            m_encoder->SetBitrate(wanted.bitrate);
    } else {
        return m_encoder != nullptr;
    }
    if (m_encoder) m_bitrate = m_encoder->GetBitrate();
    return m_encoder != nullptr;
}

bool CEnc::CreateEncoder() {
    m_encoder = CAudioEncoder::Create(m_applied.codecId);
    if (!m_encoder) return false;
    m_encoder->output = {.data = [this](MediaFrame& frame) { return m_output.Send(frame); },
                         .format = Bind(this, &CEnc::OnEncodedFormat)};
    if (!m_encoder->Init(m_sampleRate, m_applied.channels, m_applied.bitrate)) {
        LogError("[ERROR] enc -- encoder refuses [%d|%d|%d|%d].\n", m_applied.codecId, m_sampleRate,
                 m_applied.channels, m_applied.bitrate);
        return false;
    }
    Log("[INFO] enc -- create encoder [%d|%d|%d].\n", m_applied.codecId, m_encoder->GetSampleRate(),
        m_encoder->GetChannels());
    return true;
}

int CEnc::OnEncodedFormat(const MediaFormat& format) {
    Log("[INFO] device -- enc Output format SR:%d, CHNL:%d, Duration:%d CodeId:%d Bitrate:%d\n",
        format.sampleRate, format.channels, format.samplesPerFrame, m_applied.codecId,
        m_encoder->GetBitrate());
    return m_output.Send(format);
}

int CEnc::Encode(const MediaFrame& frame) {
    const int rate = m_encoder->GetSampleRate();
    const int channels = m_encoder->GetChannels();
    if (m_inRate == rate && m_inChannels == channels) {
        m_encoder->Encode(frame, false);
        return 0;
    }
    const auto* pcm = reinterpret_cast<const int16_t*>(frame.planes[0].data);
    const int pcmBytes = frame.planes[0].length;
    int bytes = PcmConvertedBytes(pcmBytes, m_inRate, m_inChannels, rate, channels);
    m_converted.resize(bytes / sizeof(int16_t));
    // `bytes` goes in as the room in m_converted and comes back as the length written.
    if (PcmConvert(m_converter, pcm, pcmBytes, m_inRate, m_inChannels, m_converted.data(), &bytes,
                   rate, channels) != 0)
        return -1;
    MediaFrame converted;
    // The header is taken over as it is; the payload points into m_converted, which the next
    // conversion overwrites.
    static_cast<MediaFrameHeader&>(converted) = frame;
    converted.format = frame.format;
    converted.sideTable = frame.sideTable;
    converted.planes[0] = {.data = reinterpret_cast<uint8_t*>(m_converted.data()), .length = bytes};
    m_encoder->Encode(converted, false);
    return 0;
}

}  // namespace AVE
