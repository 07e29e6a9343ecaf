#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <span>
#include <string>
#include <vector>

#include "engine/control/engine.h"
#include "engine/control/function_slot.h"
#include "engine/framework/media_frame.h"

namespace AVE {

// Who gets the engine's notifications, and the calls to them. Set by the engine's caller, called
// on the engine's threads. A missing receiver is skipped.
class CEngineReceivers {
public:
    std::atomic<CEngine::IStreamNotify*> notify{nullptr};
    std::atomic<CEngine::CRecordDataCallback*> recordData{nullptr};
    std::atomic<CEngine::CRecordPathCallback*> recordPath{nullptr};

    // Null switches these off.
    void SetVideoFrame(CEngine::VideoFrameFunction function, void* user) {
        m_videoFrame.Set(function, user);
    }
    bool TakesPictures() const { return m_videoFrame.IsSet(); }
    void SetMediaSide(CEngine::MediaSideFunction function, void* user) {
        m_mediaSide.Set(function, user);
    }
    bool TakesMediaSide() const { return m_mediaSide.IsSet(); }

    void OnPlayBegin(int channel, const char* url, uint64_t userValue);
    void OnPlayEnd(int channel, const char* url, int reason, uint64_t userValue,
                   std::span<const uint8_t> detail);
    // As the event tracer tells it; what the receiver has no number for is dropped.
    void OnBreak(int kind, int code, int channel);
    void OnRecordBegin(int channel, const RecordSettings& record);
    void OnRecordEnd(int channel, const RecordSettings& record, RecordEnd reason);
    // The number of bytes taken; 0 without a receiver.
    int OnRecordData(int channel, const RecordSettings& record, const uint8_t* data, int size);
    int OnRecordSeek(int channel, const RecordSettings& record, int64_t offset, int whence);
    void OnRecordFile(int channel, const RecordSettings& record, const std::string& path, int kind,
                      uint32_t first, uint32_t second);
    void OnVideoSize(int channel, int width, int height);
    void OnMediaSide(int channel, const uint8_t* data, int size);
    void OnPicture(int channel, const MediaFrame& picture);

    // The channels that play, in the order in which they began.
    std::vector<int> PlayingChannels() const;
    void ForgetPlayingChannels();

private:
    // One may begin or end twice.
    void SetPlaying(int channel, bool playing);

    mutable std::mutex m_playingMutex;
    std::vector<int> m_playing;  // in the order in which they began
    CFunctionSlot<CEngine::MediaSideFunction> m_mediaSide;
    CFunctionSlot<CEngine::VideoFrameFunction> m_videoFrame;
};

}  // namespace AVE
