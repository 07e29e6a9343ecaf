/*
 * Feeds clips to a real muxer and keeps what its sinks report, so that a test can wait for an
 * event and then look at the files. Record() announces the formats, starts the muxer and pushes
 * the frames. Sinks may run on the muxer's thread, so they share one mutex with the readers, which
 * get copies.
 */
#pragma once

#include <algorithm>
#include <condition_variable>
#include <functional>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "engine/record/clip.h"
#include "engine/record/muxer.h"

namespace test {

// A muxer fed from clips, and what it told.
class TestRecord {
public:
    TestRecord() {
        muxer.SetInstance(0);
        muxer.Sinks().accepted = [this](const auto&) { Note(kAccepted); };
        muxer.Sinks().begun = [this](const auto&) { Note(kBegun); };
        muxer.Sinks().ended = [this](const auto&, AVE::RecordEnd reason) { Note(reason); };
        // Stores the file but wakes nobody: WaitFor() watches events alone, so a test waits for
        // one of those before it calls Files().
        muxer.Sinks().path = [this](const auto&, const std::string& path, int kind, uint32_t begin,
                                    uint32_t end) {
            std::lock_guard lock(m_mutex);
            m_files.push_back({path, kind, begin, end});
        };
    }

    ~TestRecord() { muxer.Stop(); }  // it may still tell something

    // What it told: one of these, or the reason of an end.
    static constexpr int kAccepted = -2;
    static constexpr int kBegun = -1;

    AVE::RecordSettings settings;  // what Record() doesn't set, for the next record

    struct File {
        std::string path;
        int kind;
        uint32_t beginMs, endMs;
    };

    // A kind of 0 means that the clip lacks that medium, whose format is then left out.
    void Announce(const Clip& clip) {
        if (clip.video.kind != 0) muxer.OnVideoFormat(clip.video);
        if (clip.audio.kind != 0) muxer.OnAudioFormat(clip.audio);
    }
    void Push(const Clip::Frame& source) {
        AVE::MediaFrame frame;
        frame.dts = source.dts;
        frame.pts = source.pts;
        // A key mark on audio is dropped. The plane below points into the clip's own bytes, so the
        // clip must live through the call.
        frame.flags = source.isKey && source.isVideo ? uint32_t{AVE::kFrameKey} : 0;
        frame.planes[0] = {const_cast<uint8_t*>(source.data.data()), int(source.data.size()), 0};
        source.isVideo ? muxer.PushVideoFrame(frame) : muxer.PushAudioFrame(frame);
    }
    void Push(const Clip& clip) {
        for (const Clip::Frame& frame : clip.frames) Push(frame);
    }
    // False when it didn't happen in time.
    bool WaitFor(int event) {
        // Searches the whole list, so an event from before the call counts at once. One left by an
        // earlier record does too: a second wait for the same event returns immediately.
        std::unique_lock lock(m_mutex);
        return m_changed.wait_for(lock, std::chrono::seconds(10), [&] {
            return std::ranges::find(m_events, event) != m_events.end();
        });
    }
    // Starts a record and pushes the clip at once.
    void Record(const Clip& clip, AVE::MuxType type, const std::string& path,
                int streams = AVE::kStreamBoth, int seconds = 0, int separateAudio = 0) {
        Announce(clip);
        settings.path = path;
        settings.streams = uint8_t(streams);
        settings.seconds = seconds;
        settings.separateAudio = AVE::SeparateAudio(separateAudio);
        settings.type = type;
        muxer.Start(settings);
        Push(clip);
    }
    std::vector<int> Events() {
        std::lock_guard lock(m_mutex);
        return m_events;
    }
    std::vector<File> Files() {
        std::lock_guard lock(m_mutex);
        return m_files;
    }

private:
    void Note(int event) {
        std::lock_guard lock(m_mutex);
        m_events.push_back(event);
        m_changed.notify_all();
    }

    std::mutex m_mutex;
    std::condition_variable m_changed;
    std::vector<int> m_events;
    std::vector<File> m_files;

public:
    AVE::CMuxer muxer;  // last: its thread uses the others
};

}  // namespace test
