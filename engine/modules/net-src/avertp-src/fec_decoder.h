#pragma once

#include <array>
#include <cstdint>
#include <list>
#include <optional>
#include <span>
#include <vector>

#include "engine/framework/log_limit.h"
#include "engine/modules/net-src/avertp-src/fec_blocks.h"

namespace AVE {

// Rebuilds lost packets of one medium. The server cuts the medium's packets into groups of k and
// sends m packets of error correction for each; any k of the k + m give back the group.
// Used by the thread that receives. Holds at most 65 groups, of some 8 MB, and 256 packets without
// a group; the oldest are dropped.
class FECDecoder {
public:
    using Kind = FecKind;
    using Packets = std::vector<PacketBytes>;

    explicit FECDecoder(Kind kind) : m_layout(kind) {}

    // Give it every media packet, in the order of arrival, but no rebuilt ones. Both return the
    // packets that could be rebuilt now, complete with their header, mostly none. Their header has
    // the repair flag, session 0, and the time of the group.
    Packets AddMediaPacket(std::span<const uint8_t> packet);
    Packets AddFecPacket(std::span<const uint8_t> packet);
    // Forgets all packets, for a stream that begins anew.
    void Reset();

private:
    struct Group {
        uint16_t base = 0;  // number of its first media packet
        int k = 0;
        int m = 0;
        size_t body = 0;  // length of both blocks together
        uint32_t timeMs = 0;
        std::optional<bool> enciphered;  // known from its first media packet
        bool done = false;               // complete, or nothing more can be rebuilt
        Packets packets;                 // by row: k of media, m of error correction; or empty
        int media = 0;
        int fec = 0;
        size_t bytes = 0;  // of the packets
        // Repair takes time with the square of what is missing, or more, and is not tried beyond
        // this. After a failure only when half of that has come: the sender may code otherwise, and
        // each packet that follows would cost another try.
        int mostMissing = 64;
    };
    using Groups = std::list<Group>;

    // Media packets that no group asked for yet.
    class Waiting {
    public:
        void Advance(uint16_t number);  // forgets what is 256 or more behind
        void Add(uint16_t number, std::span<const uint8_t> packet);
        PacketBytes Take(uint16_t number);
        void Clear();

    private:
        std::array<PacketBytes, 256> m_packets;
        std::optional<uint16_t> m_newest;
        static constexpr int kMaxRefused = 5;
        int m_refused = 0;  // too far behind, in a row
    };

    void DropOldGroups();
    Groups::iterator FindGroup(uint16_t number);
    Packets AddToGroup(Groups::iterator group, uint16_t number, PacketBytes packet);
    bool Store(Group& group, uint16_t number, PacketBytes packet) const;
    Packets Decide(Group& group);
    Packets Repair(const Group& group);
    bool WriteBlocks(const Group& group, int row, uint8_t* out) const;
    std::optional<PacketBytes> Rebuild(const Group& group, int row, std::span<const uint8_t> body);

    const FecLayout m_layout;
    Groups m_groups;  // by base, oldest first
    Waiting m_waiting;
    mutable CLogLimit m_log;
};

}  // namespace AVE
