// Snapshots: the next picture of a stream, as a JPEG file. Each that was accepted ends with one
// OnStreamSnapshotFilePath, and what only it needed, such as the stream's play, ends with it.
#pragma once

#include <atomic>
#include <chrono>
#include <mutex>
#include <string>
#include <vector>

#include "base/timer.h"
#include "facade/jpeg_file.h"
#include "facade/mixed_record.h"
#include "facade/plays.h"
#include "facade/tivora_callback_center.h"

namespace VUMO::TIVORA {

class Snapshots final : public IPlayUser, private CVUMOTimer {
public:
    Snapshots(MainTask& main, CallbackCenter& callbacks, Plays& plays, MixedRecord& mix);

    // What the application asks for, from any thread; waits for "mt". False: there will be none.
    bool Take(const char* streamID, const char* path);

    // The engine's thread, which waits for the file: every decoded picture.
    void OnPicture(int channel, const I420View& picture);

    // On "mt".
    void OnStreamDeleted(const std::string& streamID);
    void OnPlayEnding(PlayState& play, int error) override;

private:
    struct Request {
        int channel = -1;
        unsigned play = 0;     // PlayState::request
        std::string streamID;  // as the application gave it
        std::string path;
        std::chrono::steady_clock::time_point time;
        bool isWriting = false;  // its end is on its way
    };

    bool DoTake(const std::string& streamID, const std::string& path);
    void Remove(unsigned play);  // its request
    void Report(const Request& request, int code);
    // Reports that no picture came, unless one is being written.
    void GiveUp(PlayState& play);
    void StopDecoding(PlayState& play);
    void OnTimer(unsigned id) override;

    MainTask& m_main;
    CallbackCenter& m_callbacks;
    Plays& m_plays;
    MixedRecord& m_mix;

    std::atomic<int> m_count{0};  // of requests: pictures of no interest take no lock
    std::mutex m_mutex;
    std::vector<Request> m_requests;
};

}  // namespace VUMO::TIVORA
