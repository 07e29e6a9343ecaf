#pragma once

#include <mutex>
#include <vector>

#include "engine/framework/timer_thread.h"
#include "engine/modules/net-src/external-src/transfer.h"

namespace AVE {

// The sound of an external channel: whatever pieces the application pushes, and whenever, mixer and
// encoder get a block of 20 ms every tick of the engine's clock; silence fills what is missing.
// Where nothing is mixed the engine has no clock, and a record brings a timer of its own.
class CAudioTransfer final : public CTransfer {
public:
    CAudioTransfer() : CTransfer("atran", "ext_aenc", 50) {}
    ~CAudioTransfer() override { EnableEncoder(false); }

    void EnableEncoder(bool on) override;
    int SetContext(CEngineContext* context) override;

private:
    int OnData(MediaFrame& frame) override;
    void Clear() override;
    int OnTick();
    // A frame without payload while there is no stream.
    MediaFrame TakeBlock();
    void CatchUp();

    CTimerThread m_timer;
    std::vector<uint8_t> m_block;  // of the tick

    std::mutex m_mutex;  // guards what follows
    bool m_isStarted = false;
    MediaFormat m_format;
    int64_t m_time = 0;  // of the next block
    std::vector<uint8_t> m_pcm;
    size_t m_filled = 0;  // bytes of silence that stood in for sound
    size_t m_leastWaiting = SIZE_MAX;
    int m_watched = 0;  // ticks since that began
};

}  // namespace AVE
