/*
 * Start makes the version byte and the client's block and sets the state back, so it comes before
 * Read. Read takes the server's version byte and first block, which it echoes as the reply, then
 * waits for a second block. That one is counted but not compared with what was sent.
 */
#include "engine/modules/net-src/rtmp-src/rtmp_handshake.h"

#include <algorithm>
#include <random>

#include "engine/video/nal_units.h"

namespace AVE {
namespace {

constexpr uint8_t kVersion = 3;

}  // namespace

std::vector<uint8_t> CRtmpHandshake::Start(uint32_t nowMs) {
    m_state = State::WaitS0;
    // Version, time, four zeros, then noise.
    std::vector<uint8_t> out(1 + kBlock);
    out[0] = kVersion;
    WriteU32(&out[1], nowMs);
    std::minstd_rand random(std::random_device{}());
    // Noise starts at 9: one version byte, four of time, four zeros.
    std::generate(out.begin() + 9, out.end(), [&] { return static_cast<uint8_t>(random() >> 8); });
    return out;
}

int CRtmpHandshake::Read(std::span<const uint8_t> in, uint32_t nowMs, std::vector<uint8_t>& reply) {
    size_t used = 0;
    if (m_state == State::WaitS0 && !in.empty()) {
        if (in[0] != kVersion) {
            m_state = State::Failed;
            return static_cast<int>(in.size());
        }
        m_state = State::WaitS1;
        used = 1;
    }
    // A block is used only when whole: of 1000 bytes none are used, and they must come again with
    // more behind them. A read of 3073 bytes passes through all three steps.
    if (m_state == State::WaitS1 && in.size() - used >= kBlock) {
        // The server's block goes back with the time at which it was read.
        const auto block = in.subspan(used, kBlock);
        reply.assign(block.begin(), block.end());
        WriteU32(&reply[4], nowMs);
        m_state = State::WaitS2;
        used += kBlock;
    }
    if (m_state == State::WaitS2 && in.size() - used >= kBlock) {
        m_state = State::Done;
        used += kBlock;
    }
    return static_cast<int>(used);
}

}  // namespace AVE
