/*
 * Plays video that the application pushes in itself. Each external index has an engine channel
 * behind the play channels, and the application gets the data source of that channel through
 * OnExternalVideoSource(), or null when there is none. Requests check the index at once and do the
 * rest on the main task, where Start() first closes what the index had open. m_open, guarded by
 * m_mutex, ties an open index to its stream ID and source.
 */
#include "av/live/external_sources.h"

#include "av/live/av_records.h"
#include "av/live/live_log.h"
#include "av/live/mix_contents.h"
#include "av/settings/av_callback_center.h"
#include "av/settings/task_runner.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "Impl";
constexpr size_t kMaxClosed = 100;

bool IsIndex(const char* caller, int index) {
    const int count = AVE::GetExternalChannelCount();
    if (index >= 0 && index < count) return true;
    TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::%s] index %d is not right, maxcount %d", caller, index,
           count);
    return false;
}

// With 10 play channels, index 2 is engine channel 12. GetExternalVideoStreamID() reckons the
// other way round.
int EngineChannel(int index) {
    return index + AVE::GetMaxChannels();
}

}  // namespace

ExternalSources::ExternalSources(EngineOwner& engine, const AvRecords& records,
                                 const MixContents& mix, CallbackCenter& callbacks)
    : m_engine(engine), m_records(records), m_mix(mix), m_callbacks(callbacks) {}

bool ExternalSources::StartExternalVideoPlay(int index, const std::string& streamID) {
    // False means only a wrong index. True doesn't promise a play: Start() may still ignore the
    // request or report a null source.
    if (!IsIndex("StartExternalVideoPlay", index)) return false;
    PostToMainTask([this, index, streamID] { Start(index, streamID); });
    return true;
}

void ExternalSources::Start(int index, const std::string& streamID) {
    const int channel = EngineChannel(index);
    // The channel is needed either as an input of a mix that is being recorded or for a record of
    // its own. Both may have ended before this task got its turn.
    const bool isMixed = m_mix.HasInput(channel) && m_records.HasRecord(AVE::kMixedChannel);
    if (!isMixed && !m_records.HasRecord(channel)) {
        TV_LOG(ESYSLOG_NOTICE,
               "[VumoAVApiImpl::StartExternalVideoPlay] index %d has been stopped, ignore",
               channel);
        return;
    }
    TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::StartExternalVideoPlay] index %d", channel);
    Close(index);  // what was pushed into it so far
    auto source = OpenSource(index, streamID);
    TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::StartExternalVideoPlay] source %p",
           static_cast<void*>(source.get()));
    // Taken before the move below, which leaves `source` empty.
    AVE::CExternalDataSource* const handed = source.get();
    if (source) {
        std::lock_guard lock(m_mutex);
        m_open[index] = {streamID, std::move(source)};
    }
    // Called without m_mutex, which isn't recursive: a callback that led back to Close() or
    // GetExternalVideoStreamID() would block on it. The entry is made before, so the stream ID can
    // already be looked up.
    m_callbacks.OnExternalVideoSource(index, handed);
}

std::shared_ptr<AVE::CExternalDataSource> ExternalSources::OpenSource(int index,
                                                                      const std::string& streamID) {
    std::shared_ptr<AVE::CExternalDataSource> source;
    m_engine.Use("VumoAVApiImpl::StartExternalVideoPlay", [&](auto& engine) {
        const int channel = EngineChannel(index);
        const std::string url = "vext://_vext" + std::to_string(index);
        const int result = engine.StartPlay(url.c_str(), channel, nullptr, 0, streamID.c_str());
        // Asked for only after a successful start, so a null source covers both failures, and
        // `result` tells them apart for the log.
        if (result == 0) source = engine.GetExternalDataSource(channel);
        if (source) return 0;
        if (result != 0)
            TV_LOG(ESYSLOG_ERROR, "[VumoAVApiImpl::StartExternalVideoPlay] start recv error %d",
                   result);
        else
            TV_LOG(ESYSLOG_ERROR,
                   "[VumoAVApiImpl::StartExternalVideoPlay] get data source error %d", -1);
        // Done after either failure, so a channel that started but gave no source doesn't go on
        // playing.
        return engine.StopPlay(channel);
    });
    return source;
}

bool ExternalSources::StopExternalVideoPlay(int index) {
    if (!IsIndex("StopExternalVideoPlay", index)) return false;
    RunOnMainTask([this, index] {
        TV_LOG(ESYSLOG_NOTICE, "[VumoAVApiImpl::StopExternalVideoPlay] index %d",
               EngineChannel(index));
        Close(index);
    });
    return true;
}

// The application hears of it first; what it pushes afterwards is refused.
void ExternalSources::Close(int index) {
    {
        std::lock_guard lock(m_mutex);
        const auto open = m_open.find(index);
        // An index that isn't open ends here without a callback or an engine call, so Start() and
        // HandleEngineStop() can call this without checking.
        if (open == m_open.end()) return;
        // The application was given a bare pointer and may still push into it from another thread,
        // so the source is kept alive here. Beyond kMaxClosed the oldest is let go.
        m_closed.push_back(std::move(open->second.source));
        m_open.erase(open);
    }
    if (m_closed.size() > kMaxClosed) m_closed.pop_front();
    m_callbacks.OnExternalVideoSource(index, nullptr);
    m_engine.Use("VumoAVApiImpl::StopExternalVideoPlay",
                 [&](auto& engine) { return engine.StopPlay(EngineChannel(index)); });
}

void ExternalSources::HandleEngineStop() {
    for (int index = 0; index < AVE::GetExternalChannelCount(); ++index) Close(index);
}

std::string ExternalSources::GetExternalVideoStreamID(int engineChannel) const {
    std::lock_guard lock(m_mutex);
    // A play channel gives a negative index, which m_open doesn't hold, so the answer is empty.
    const auto open = m_open.find(engineChannel - AVE::GetMaxChannels());
    return open != m_open.end() ? open->second.streamID : "";
}

}  // namespace VUMO::AV
