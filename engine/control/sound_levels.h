#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

namespace AVE {

// The side file of a mixed record that tells how loud each stream was: one JSON line at its begin
// and one each second, while any stream plays.
//
// Open and Finish run on the engine's caller's thread, the rest on the clock's. The file is written
// on its own thread, so that a slow disk stops neither.
class CSoundLevels {
public:
    struct Level {
        std::string streamId;
        float peak = 0;  // of the sound since the last line, 0 to 32767
    };

    ~CSoundLevels() { Finish(); }

    // Beside the record: its path with ".sw" in the extension's place. The answer closes the file
    // and waits for that; any thread may call it.
    std::function<void()> Open(const std::string& recordPath);
    // Closes the file without waiting for it.
    void Finish();

    // Once every 20 ms: whether a line is due, which Write() then gets.
    bool IsDue();
    void Write(const std::vector<Level>& levels);

private:
    struct File;

    std::atomic<int> m_ticks{-1};  // since the begin of the file; -1: there is none
    std::atomic<bool> m_writeNow{false};
    std::mutex m_mutex;
    std::shared_ptr<File> m_file;
};

}  // namespace AVE
