// The client's side of the plain RTMP handshake, version 3.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace AVE {

class CRtmpHandshake {
public:
    static constexpr size_t kBlock = 1536;
    enum class State { WaitS0, WaitS1, WaitS2, Done, Failed };

    // Begins anew. Returns the client's first bytes, C0 and C1.
    std::vector<uint8_t> Start(uint32_t nowMs);

    // Returns the bytes used; `reply` is what to send. Look at GetState afterwards.
    int Read(std::span<const uint8_t> in, uint32_t nowMs, std::vector<uint8_t>& reply);

    State GetState() const { return m_state; }

private:
    State m_state = State::WaitS0;
};

}  // namespace AVE
