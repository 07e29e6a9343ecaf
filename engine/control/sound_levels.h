#pragma once

#include <atomic>
#include <memory>
#include <string>
#include <vector>

#include "engine/framework/queue_thread.h"

namespace AVE {

// The side file of a mixed record that tells how loud each stream was: one JSON line at its begin
// and one each second, while any stream plays.
//
// Open and Close run on the engine's caller's thread, Tick on the clock's. The file is written on
// its own thread, so that a slow disk doesn't stop the clock.
class CSoundLevels {
public:
    struct Level {
        std::string streamId;
        float peak = 0;  // of the sound since the last line, 0 to 32767
    };

    ~CSoundLevels() { Close(); }

    // Beside the record: its path with ".sw" in the extension's place.
    void Open(const std::string& recordPath);
    // Nothing more is written.
    void Finish() { m_ticks = -1; }
    // Returns when the file is closed.
    void Close();

    // Once every 20 ms: whether a line is due, which Write() then gets.
    bool IsDue();
    void Write(const std::vector<Level>& levels);

private:
    struct File;

    CQueueThread m_thread{CQueueThread::kUnbounded};
    std::atomic<int> m_ticks{-1};  // since the begin of the file; -1: there is none
    std::atomic<bool> m_writeNow{false};
    std::atomic<int> m_waiting{0};
    std::shared_ptr<File> m_file;  // of the writing thread
};

}  // namespace AVE
