#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <span>
#include <string>
#include <vector>

#include "engine/control/engine.h"

namespace AVE {

// Who gets the engine's notifications, and the calls to them. Set by the engine's caller, called
// on the engine's threads. A missing receiver is skipped.
class CEngineReceivers {
public:
    std::atomic<CEngine::IStreamNotify*> notify{nullptr};
    std::atomic<CEngine::CRecordDataCallback*> recordData{nullptr};
    std::atomic<CEngine::CRecordPathCallback*> recordPath{nullptr};

    // Null switches it off.
    void SetMediaSide(CEngine::MediaSideFunction function, void* user);

    void OnPlayBegin(int channel, const char* url, uint64_t userValue);
    void OnPlayEnd(int channel, const char* url, int reason, uint64_t userValue,
                   std::span<const uint8_t> detail);
    void OnRecordBegin(int channel, const std::string& path);
    // `code` is a RecordEvent; the receiver gets its own numbering.
    void OnRecordEnd(int channel, const std::string& path, int code);
    // The number of bytes taken; 0 without a receiver.
    int OnRecordData(int channel, const uint8_t* data, int size);
    int OnRecordSeek(int channel, int64_t offset, int whence);
    void OnRecordFile(int channel, const std::string& path, int kind, uint32_t first,
                      uint32_t second);
    void OnMediaSide(int channel, const uint8_t* data, int size);

    // The channels that play, in the order in which they began.
    std::vector<int> PlayingChannels() const;
    void ForgetPlayingChannels();

private:
    // One may begin or end twice.
    void SetPlaying(int channel, bool playing);

    mutable std::mutex m_playingMutex;
    std::vector<int> m_playing;   // in the order in which they began
    std::mutex m_mediaSideMutex;  // a function is only called with its own pointer
    CEngine::MediaSideFunction m_mediaSide = nullptr;
    void* m_mediaSideUser = nullptr;
};

}  // namespace AVE
