#include "engine/control/engine_impl.h"

#include "engine/control/record_container.h"
#include "engine/framework/engine_config.h"
#include "engine/framework/event_tracer.h"
#include "engine/framework/log.h"
#include "engine/framework/retired_threads.h"

namespace AVE {
namespace {

const char* TextOr(const char* text, const char* fallback) {
    return text ? text : fallback;
}

const char* ModeName(EngineMode mode) {
    switch (mode) {
        case EngineMode::RecordOnly:
            return "RecordOnly";
        case EngineMode::MixAndRecord:
            return "MixAndRecord";
        case EngineMode::MixAndSingle:
            return "MixAndSingle";
        case EngineMode::MixAndRecordAttachMp3:
            return "MixAndRecordAttachMp3";
    }
    return "unknown mode";
}

}  // namespace

CEngineImpl::CEngineImpl() {
    auto tracer = MakeRef<CEventTracer>();
    tracer->SetNotify(Bind(&m_receivers, &CEngineReceivers::OnBreak));
    m_context.AddService(tracer);
    m_mixed.Audio().SetInputDelegate(Bind(&m_channelAudio, &CChannelAudio::OnSound));
}

CEngineImpl::~CEngineImpl() {
    if (m_started) Stop();
    JoinRetiredThreads();
}

int CEngineImpl::Init() {
    if (m_initialised) LogWithLevel(1, "[WARNING] engine -- already initialized\n");
    m_initialised = true;
    return 0;
}

int CEngineImpl::Uninit() {
    Log("[INFO] engine -- uninit\n");
    if (m_started || !m_initialised) {
        LogWithLevel(1, "[WARNING] engine -- %s\n", m_started ? "started" : "not initialized");
        return -1;
    }
    JoinRetiredThreads();
    m_initialised = false;
    return 0;
}

int CEngineImpl::SetStreamNotify(IStreamNotify* notify) {
    m_receivers.notify = notify;
    return 0;
}

int CEngineImpl::SetRecordDataCallback(CRecordDataCallback* callback) {
    m_receivers.recordData = callback;
    return 0;
}

int CEngineImpl::SetRecordPathCallback(CRecordPathCallback* callback) {
    Log("[Info] engine -- SetRecordPathCallback %p\n", static_cast<void*>(callback));
    m_receivers.recordPath = callback;
    return 0;
}

int CEngineImpl::SetMediaSideCallback(MediaSideFunction function, void* user) {
    Log("[Info] SideInfo -- SetMediaSideCallback: 0x%p\n", reinterpret_cast<void*>(function));
    m_receivers.SetMediaSide(function, user);
    return 0;
}

int CEngineImpl::SetVideoFrameCallback(VideoFrameFunction function, void* user) {
    m_receivers.SetVideoFrame(function, user);
    return 0;
}

int CEngineImpl::SetChannelAudioCallback(ChannelAudioFunction function, void* user, int sampleRate,
                                         int channels) {
    m_channelAudio.Set(function, user, sampleRate, channels);
    return 0;
}

int CEngineImpl::Start(EngineMode mode) {
    Log("[INFO] engine -- starting engine\n");
    if (m_started) {
        LogWithLevel(1, "[WARNING] engine -- already started\n");
        return 0;
    }
    if (!m_initialised) {
        LogWithLevel(1, "[WARNING] engine -- not initialized\n");
        return -1;
    }
    Log("[INFO] engine -- create[%s]\n", ModeName(mode));
    m_mode = mode;
    GetEngineConfig().SetConfig("video_jitter_break_threshold_ms=1200");
    const int count = GetMaxChannels();
    // Modules that have a default of their own for this setting have to see the engine's.
    GetEngineConfig().SetConfig(("max_channels=" + std::to_string(count)).c_str());
    Log("[INFO] engine -- create max channels:%d\n", count);
    for (int i = 0; i < count; ++i) {
        m_channels.push_back(std::make_unique<CStreamChannel>(i, mode, m_receivers, m_mixed));
        m_channels.back()->AddTo(m_graph);
    }
    for (int i = 0; i < GetExternalChannelCount(); ++i) {
        m_externals.push_back(
            std::make_unique<CExternalChannel>(count + i, mode, m_receivers, m_mixed));
        m_externals.back()->AddTo(m_graph);
    }
    if (IsMixing(mode)) m_mixed.AddTo(m_graph, Bind(this, &CEngineImpl::OnTick));
    if (!m_graph.Start()) {
        TakeDown();
        return -1;
    }
    for (auto& channel : m_channels) channel->Prepare();
    Log("[INFO] engine -- started\n");
    m_started = true;
    return 0;
}

int CEngineImpl::Stop() {
    Log("[INFO] engine -- stopping\n");
    if (!m_started) {
        LogWithLevel(1, "[WARNING] engine -- not started\n");
        return -1;
    }
    // What has arrived goes into the records before their sources stop.
    m_mixed.Target().Finish();
    for (auto& channel : m_channels)
        if (auto* record = channel->Record()) record->Target().Finish();
    for (auto& channel : m_externals)
        if (auto* record = channel->Record()) record->Finish();
    TakeDown();
    m_started = false;
    return 0;
}

void CEngineImpl::TakeDown() {
    m_graph.Stop();
    m_mixed.OnStopped();
    m_receivers.ForgetPlayingChannels();
    SetCloudRecorderMode(0);
    Log("[INFO] engine -- stopped\n");
    Log("[INFO] engine -- destroy\n");
    m_channels.clear();
    m_externals.clear();
    Log("[INFO] engine -- destroy: done\n");
}

CStreamChannel* CEngineImpl::Channel(int index) const {
    return index >= 0 && size_t(index) < m_channels.size() ? m_channels[index].get() : nullptr;
}

CExternalChannel* CEngineImpl::External(int index) const {
    const int i = index - int(m_channels.size());
    return i >= 0 && size_t(i) < m_externals.size() ? m_externals[size_t(i)].get() : nullptr;
}

CNetSrcProxy* CEngineImpl::Source(int channel) const {
    if (!m_started) LogWithLevel(1, "[WARNING] engine -- not started\n");
    if (auto* play = Channel(channel)) return &play->Source();
    auto* external = External(channel);
    return external ? &external->Source() : nullptr;
}

int CEngineImpl::StartPlay(const char* url, int channel, const char* address, uint64_t userValue,
                           const char* streamId) {
    // A URL's query may hold the stream's access token.
    const std::string_view whole = TextOr(url, "null");
    const std::string shown(whole.substr(0, whole.find('?')));
    Log("[INFO] engine -- start play[%d][%s][%s]\n", channel, shown.c_str(),
        TextOr(address, "null"));
    auto* source = Source(channel);
    if (!source || !url) return -1;
    source->CloseSource();
    constexpr int kPlayMode = 1;
    return source->Open(url, address, userValue, streamId, kPlayMode);
}

int CEngineImpl::StopPlay(int channel) {
    Log("[INFO] engine -- chdIdx:%d stop receiving from server\n", channel);
    auto* source = Source(channel);
    return source ? source->CloseSource() : -1;
}

int CEngineImpl::ActivateAudioPlayStream(int channel, bool active) {
    auto* target = Channel(channel);
    if (!target) {
        LogError("[Error] engine -- ActivateAudioPlayStream, play channels >= maxchannels(%d).\n",
                 channel);
        return -1;
    }
    Log("[Info] engine -- ActivateAudioPlayStream, channel[%d], active:%d.\n", channel, active);
    return target->Source().ActivateAudio(active);
}

int CEngineImpl::ActivateVideoPlayStream(int channel, bool active, int layer) {
    auto* target = Channel(channel);
    if (!target) {
        LogError("[Error] engine -- ActivateVideoPlayStream, play channels >= maxchannels(%d).\n",
                 channel);
        return -1;
    }
    Log("[Info] engine -- ActivateVideoPlayStream, channel[%d], active:%d, layer:%d.\n", channel,
        active, layer);
    constexpr int kAnyLayer = 255;
    return target->Source().ActivateVideo(active, layer == 0 || layer == 1 ? layer : kAnyLayer);
}

int CEngineImpl::GetPlayOutStatus(int channel, PlayOutStatus* status) {
    auto* target = Channel(channel);
    if (!target) {
        LogError("[Error] engine -- get play out status error, index error \n");
        return -1;
    }
    target->GetPlayOutStatus(*status);
    return 0;
}

int CEngineImpl::EnableVideoDecodeInFeatureRecord(int channel, bool enable) {
    if (m_mode != EngineMode::RecordOnly) {
        LogError("[Error] engine -- EnableVideoDecodeInFeatureRecord not record feature\n");
        return -1;
    }
    auto* target = Channel(channel);
    if (!target) {
        LogError("[Error] engine -- EnableVideoDecodeInFeatureRecord error channel [%d]\n",
                 channel);
        return -1;
    }
    Log("[Info] engine -- EnableVideoDecodeInFeatureRecord, channel[%d], enable:%d\n", channel,
        enable);
    if (enable && !m_receivers.TakesPictures()) {
        LogError("[Error] engine -- EnableVideoDecodeInFeatureRecord no video data callback\n");
        return -1;
    }
    target->Record()->EnableVideoDecode(enable);
    return 0;
}

CRecordTarget* CEngineImpl::RecordTarget(int channel) {
    if (channel == kMixedChannel) {
        const bool mixes = m_mode == EngineMode::MixAndRecord || m_mode == EngineMode::MixAndSingle;
        return m_started && mixes ? &m_mixed.Target() : nullptr;
    }
    if (auto* external = External(channel)) return external->Record();
    auto* play = Channel(channel);
    return play && play->Record() ? &play->Record()->Target() : nullptr;
}

std::shared_ptr<CExternalDataSource> CEngineImpl::GetExternalDataSource(int channel) {
    auto* external = External(channel);
    return external ? external->Source().GetDataSource() : nullptr;
}

int CEngineImpl::SetExternalVideoBitrate(int bitsPerSecond, int channel) {
    auto* external = External(channel);
    if (external) external->SetVideoBitrate(bitsPerSecond);
    return external ? 0 : -1;
}

int CEngineImpl::RefuseRecord(int channel, const RecordSettings& record, RecordEnd reason) {
    m_receivers.OnRecordEnd(channel, record, reason);
    return -1;
}

int CEngineImpl::StartRecord(int channel, const RecordSettings& wanted) {
    const std::string& path = wanted.path;
    Log("[INFO] engine -- start record[%d], %s, [%d], [%d], [%d], [%d], [%d]\n", channel,
        path.c_str(), wanted.streams, wanted.seconds, wanted.toSink ? 2 : 1, wanted.attachMp3,
        int(wanted.separateAudio));
    auto* target = RecordTarget(channel);
    if (!target) {
        LogError("[ERROR] engine -- start record failed: %d\n", channel);
        return RefuseRecord(channel, wanted, kRecordRefused);
    }
    const bool isMixed = channel == kMixedChannel;
    const auto container = isMixed ? ContainerOfMixedPath(path) : ContainerOfPath(path);
    if (!container) {
        LogError(isMixed ? "[ERROR] engine -- mix record not support format.\n"
                         : "[ERROR] engine -- single stream record only support mp4, flv, mp3, "
                           "aac, mkv, ts, m3u8\n");
        return RefuseRecord(channel, wanted, kRecordUnknownContainer);
    }
    RecordSettings settings = wanted;
    settings.type = *container;
    settings.toSink = wanted.toSink && CanGoToSink(channel, wanted);
    settings.writeMetadata = m_context.IsCloudRecorder();
    return target->Start(settings);
}

int CEngineImpl::FinishRecord(int channel) {
    auto* target = RecordTarget(channel);
    if (target) target->Finish();
    return target ? 0 : -1;
}

int CEngineImpl::StopRecord(int channel) {
    Log("[INFO] engine -- stop record[%d]\n", channel);
    auto* target = RecordTarget(channel);
    if (!target) {
        LogError("[ERROR] engine -- stop record failed: %d\n", channel);
        return -1;
    }
    return target->Stop();
}

int CEngineImpl::GetMuxerStatus(MuxerStatus* status, int channel) {
    auto* target = RecordTarget(channel);
    if (!target) {
        LogError("[Error] engine -- get muxer status error, index error\n");
        return -1;
    }
    Log("[Info] engine -- GetMuxerStatus index:%d.\n", channel);
    *status = target->GetStatus();
    Log("[Info] engine -- muxer status Time:%dms, FileSize:%d, path:%s.\n", int(status->timeMs),
        int(status->fileBytes), status->path.c_str());
    return 0;
}

uint32_t CEngineImpl::GetMuxerLastSideInfoTime(int channel) {
    auto* target = RecordTarget(channel);
    if (!target) {
        LogError("[Error] engine -- get muxer sideinfo error, index error\n");
        return 0;
    }
    Log("[Info] engine -- GetMuxerLastSideInfoTime index:%d.\n", channel);
    return target->GetLastSideInfoTime();
}

int CEngineImpl::SetVideoFps(int fps) {
    if (m_started) return -1;
    m_mixed.SetVideoFps(fps);
    return 0;
}

int CEngineImpl::SetPlayVolume(int volume, int channel) {
    Log("[Info] engine -- set play volume[%d]: %d\n", channel, volume);
    return m_mixed.Audio().SetVolume(volume, channel);
}

int CEngineImpl::PauseRecord() {
    Log("[Info] engine -- pause record\n");
    return m_mixed.SetRecordRunning(false);
}

int CEngineImpl::ResumeRecord() {
    Log("[Info] engine -- resume record\n");
    return m_mixed.SetRecordRunning(true);
}

// On the clock's thread, when all channels have played their 20 ms.
int CEngineImpl::OnTick() {
    m_context.ClearSharedDelay();
    for (const auto& channel : m_channels) channel->Mix()->Sound().CollectLevel();
    if (m_mixed.SoundLevels().IsDue()) WriteSoundLevels();
    return 0;
}

void CEngineImpl::WriteSoundLevels() {
    std::vector<CSoundLevels::Level> levels;
    for (const int index : m_receivers.PlayingChannels()) {
        CStreamChannel* channel = Channel(index);
        if (!channel) continue;
        levels.push_back({.streamId = channel->Source().GetStreamId().value_or("null"),
                          .peak = channel->Mix()->Sound().TakeSoundLevel()});
    }
    m_mixed.SoundLevels().Write(levels);
}

}  // namespace AVE
