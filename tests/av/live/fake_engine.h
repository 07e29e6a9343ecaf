// An engine that pulls nothing: it writes down what it is asked, answers as the test wants, and
// notifies when the test says so.
#pragma once

#include <array>
#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "engine/control/engine.h"

namespace test {

// Texts, the last play and the records are guarded by m_mutex and the single values are atomic, so
// the code under test may call from another thread while the test reads. Notifications run on the
// thread that triggers them.
class FakeEngine : public AVE::CEngine {
public:
    struct Play {
        std::string url;
        uint64_t seq = 0;
        std::string address;
        int channel = 0;
    };

    // What was asked since the last time, as "play a; stop; ": URLs by their last part.
    std::string TakeCalls() {
        std::lock_guard lock(m_mutex);
        // Reading and emptying happen under one lock, so a call noted meanwhile is neither lost
        // nor returned twice.
        return std::exchange(m_calls, "");
    }
    Play LastPlay() {
        std::lock_guard lock(m_mutex);
        return m_play;
    }
    std::string LastRecord() {
        std::lock_guard lock(m_mutex);
        return m_record;
    }

    // The notifications of the current play and of any record.
    void Begin(int channel = 0) { notify.load()->AVE_OnPlayBegin(channel, Url().c_str(), Seq()); }
    // The detail goes out as pointer and length, so it may contain zero bytes. The receiver can
    // use the pointers only during the call.
    void End(int reason, const std::string& detail = "", int channel = 0) {
        notify.load()->AVE_OnPlayEnd(channel, Url().c_str(), reason, Seq(),
                                     reinterpret_cast<const uint8_t*>(detail.data()),
                                     int(detail.size()));
    }
    // Channel and number are those that StartRecord got for this path; an unknown path throws
    // std::out_of_range.
    void BeginRecord(const std::string& path) {
        const auto [channel, number] = Record(path);
        notify.load()->AVE_OnRecordBegin(channel, number, path.c_str());
    }
    // The entry stays in m_records, so the same record can be ended again or begun after its end.
    void EndRecord(const std::string& path, AVE::RecordEnd reason = AVE::kRecordEndedWell) {
        const auto [channel, number] = Record(path);
        notify.load()->AVE_OnRecordEnd(channel, number, path.c_str(), reason);
    }

    // Begin, End and the record notifications use this unchecked, so SetStreamNotify has to come
    // first.
    std::atomic<IStreamNotify*> notify{nullptr};
    std::atomic<CRecordDataCallback*> recordData{nullptr};
    std::atomic<int> playAnswer{0};
    // With 0 the counter stands still, as for a stream that has stalled.
    std::atomic<double> bytesPerQuery{100000};  // what arrives between two looks
    // Only the reported value drops to 0; m_bytes goes on counting underneath and shows again once
    // this is false.
    std::atomic<bool> isClosed{false};          // the source, and its counters with it
    std::atomic<bool> mixes{true};
    std::atomic<bool> refusesRecords{false};
    std::atomic<bool> begins{false};  // every play at once
    // Room for twelve play channels and three external ones. Access goes through at(), so a
    // channel outside 0 to 14 throws instead of writing elsewhere.
    std::array<std::atomic<int>, 15> volumes{};
    std::array<std::atomic<bool>, 15> decodes{};
    std::array<std::atomic<bool>, 15> receivesSound{};
    std::array<std::atomic<bool>, 15> receivesPictures{};
    std::array<std::atomic<int>, 15> layers{};
    // This and the next two members have no lock: set them before another thread can use them.
    std::function<void(int channel, const AVE::MediaFrame&)> onPicture;
    std::function<void(int channel)> onSideInfo;
    std::shared_ptr<AVE::CExternalDataSource> externalSource;

    int Init() override { return 0; }
    int Uninit() override { return 0; }
    int SetStreamNotify(IStreamNotify* receiver) override {
        notify = receiver;
        return 0;
    }
    int SetRecordDataCallback(CRecordDataCallback* receiver) override {
        recordData = receiver;
        return 0;
    }
    int SetRecordPathCallback(CRecordPathCallback*) override { return 0; }
    int SetMediaSideCallback(MediaSideFunction function, void* user) override {
        // Function and user are copied into the lambda, so the test can fire it long after this
        // call. It passes null and length 0, which means there is no side information to read.
        onSideInfo = [=](int channel) { function(user, channel, nullptr, 0); };
        return 0;
    }
    void SetCloudRecorderMode(int) override {}
    int Start(AVE::EngineMode) override { return 0; }
    int Stop() override { return 0; }
    int StartPlay(const char* url, int channel, const char* address, uint64_t seq,
                  const char*) override {
        const std::string text = url;
        // An URL ending in "/mine" is noted as "play mine; ". Without a slash rfind gives npos,
        // npos + 1 wraps to 0 and the whole text stays.
        Note("play " + text.substr(text.rfind('/') + 1) + (address ? "" : " without address"));
        {
            std::lock_guard lock(m_mutex);
            m_play = {text, seq, address ? address : "", channel};
        }
        // A new play counts from zero, so its first query reports exactly bytesPerQuery.
        m_bytes = 0;
        // m_mutex is free again here: a receiver that answers with StopPlay gets to Note, which
        // locks it. The notification comes before StartPlay has returned.
        if (begins) notify.load()->AVE_OnPlayBegin(channel, url, seq);
        return playAnswer;
    }
    int StopPlay(int) override {
        Note("stop");
        return 0;
    }
    int ActivateAudioPlayStream(int channel, bool active) override {
        receivesSound.at(size_t(channel)) = active;
        return 0;
    }
    int ActivateVideoPlayStream(int channel, bool active, int layer) override {
        receivesPictures.at(size_t(channel)) = active;
        layers.at(size_t(channel)) = layer;
        return 0;
    }
    int GetPlayOutStatus(int, AVE::PlayOutStatus* status) override {
        // All channels share this counter. With the default, successive queries after StartPlay
        // report 100000, 200000 and so on.
        m_bytes = m_bytes + bytesPerQuery;
        status->videoBytes = isClosed ? 0 : m_bytes.load();
        status->totalCount = mixes;
        return 0;
    }
    int StartRecord(int channel, const AVE::RecordSettings& settings) override {
        {
            std::lock_guard lock(m_mutex);
            m_record = settings.path;
            // Noted before any refusal, so Record finds the path either way. A second record with
            // the same path replaces the first.
            m_records[settings.path] = {channel, settings.number};
        }
        if (!refusesRecords) return 0;
        // The caller hears of the refusal twice: first through this notification, on its own
        // thread, then through the -1.
        notify.load()->AVE_OnRecordEnd(channel, settings.number, settings.path.c_str(),
                                       AVE::kRecordRefused);
        return -1;
    }
    int FinishRecord(int) override { return 0; }
    int StopRecord(int) override { return 0; }
    AVE::CLayout& Layout() override { return m_layout; }
    int SetPlayVolume(int volume, int channel) override {
        // A negative channel changes nothing here; the fake does not spread the volume over all
        // channels.
        if (channel >= 0) volumes.at(size_t(channel)) = volume;
        return 0;
    }
    int PauseRecord() override { return 0; }
    int SetVideoFrameCallback(VideoFrameFunction function, void* user) override {
        onPicture = [=](int channel, const AVE::MediaFrame& frame) {
            function(user, channel, frame);
        };
        return 0;
    }
    int EnableVideoDecodeInFeatureRecord(int channel, bool enable) override {
        decodes.at(size_t(channel)) = enable;
        return 0;
    }
    std::shared_ptr<AVE::CExternalDataSource> GetExternalDataSource(int) override {
        return externalSource;
    }
    int GetMuxerStatus(AVE::MuxerStatus*, int) override { return -1; }
    uint32_t GetMuxerLastSideInfoTime(int) override { return 0; }

private:
    // Locks m_mutex itself, so a caller must not hold it already.
    void Note(const std::string& call) {
        std::lock_guard lock(m_mutex);
        m_calls += call + "; ";
    }
    std::pair<int, uint64_t> Record(const std::string& path) {
        std::lock_guard lock(m_mutex);
        return m_records.at(path);
    }
    // Returns a copy, which as a temporary lives until the notification it is passed to has
    // returned.
    std::string Url() { return LastPlay().url; }
    uint64_t Seq() { return LastPlay().seq; }

    // A real layout rather than a list of calls, so tests can read the outcome through Current().
    AVE::CLayout m_layout{15};
    std::mutex m_mutex;
    std::string m_calls;
    Play m_play;
    std::string m_record;
    std::map<std::string, std::pair<int, uint64_t>> m_records;  // channels and numbers, by path
    std::atomic<double> m_bytes{0};
};

}  // namespace test
