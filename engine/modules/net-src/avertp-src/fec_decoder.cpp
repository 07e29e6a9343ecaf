/*
 * Collects the packets of each group and rebuilds missing media packets once enough have come. A
 * media packet joins its group or waits in m_waiting; the first packet of error correction creates
 * the group and fetches the waiting ones. Whatever is new to an open group leads to Decide, which
 * calls Repair if media packets are missing and closes the group when it is finished. A packet
 * that contradicts its group makes the whole group go. Searching relies on m_groups being sorted
 * by base, across the wrap of the 16-bit numbers.
 */
#include "engine/modules/net-src/avertp-src/fec_decoder.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <utility>

#include "engine/framework/log.h"
#include "engine/framework/tick_ms.h"
#include "engine/modules/net-src/avertp-src/cauchy_code.h"
#include "engine/net/byte_order.h"

namespace AVE {
namespace {

constexpr size_t kMaxGroups = 64;
constexpr size_t kMaxBytes = 8 << 20;
constexpr int kMaxGroupAgeMs = 10000;

}  // namespace

void FECDecoder::Reset() {
    m_groups.clear();
    m_waiting.Clear();
    if (m_log.Allows()) Log("[Info] FECDecoder RESET!!!!!\n");
}

void FECDecoder::DropOldGroups() {
    size_t bytes = 0;
    for (const Group& group : m_groups) bytes += group.bytes;
    // Runs before a packet is added, so that the newcomer may exceed the limits until the next one
    // comes.
    while (m_groups.size() > kMaxGroups || bytes > kMaxBytes) {
        bytes -= m_groups.front().bytes;
        m_groups.pop_front();
    }
}

// The newest group that begins at or before the number, when it reaches that far.
FECDecoder::Groups::iterator FECDecoder::FindGroup(uint16_t number) {
    const auto found = std::find_if(m_groups.rbegin(), m_groups.rend(), [&](const Group& group) {
        return NumberStep(group.base, number) >= 0;
    });
    // With base 65530 and k 10, number 3 is 9 steps on and belongs to the group, while number 4
    // does not.
    if (found == m_groups.rend() || NumberStep(found->base, number) >= found->k)
        return m_groups.end();
    return std::prev(found.base());
}

FECDecoder::Packets FECDecoder::AddMediaPacket(std::span<const uint8_t> packet) {
    if (packet.size() < std::max(m_layout.payloadAt, kPacketHeaderSize)) return {};
    const PacketHeader header = ReadPacketHeader(packet);
    // Has to come before Add, which needs m_newest to be set. It also runs for packets that have a
    // group, so that the window of waiting numbers keeps up.
    m_waiting.Advance(header.number);
    // Age is the difference between times written in packets, not a matter of the local clock. One
    // old group at most goes with each packet.
    if (!m_groups.empty() && ElapsedMs(m_groups.front().timeMs, header.timeMs) > kMaxGroupAgeMs)
        m_groups.pop_front();
    const auto group = FindGroup(header.number);
    if (group == m_groups.end()) {
        m_waiting.Add(header.number, packet);
        return {};
    }
    if (group->done) return {};
    return AddToGroup(group, header.number, {packet.begin(), packet.end()});
}

FECDecoder::Packets FECDecoder::AddToGroup(Groups::iterator group, uint16_t number,
                                           PacketBytes packet) {
    if (Store(*group, number, std::move(packet))) return Decide(*group);
    // The iterator is invalid from here on, so callers must not use the group after this.
    m_groups.erase(group);
    return {};
}

// False: the packet contradicts the group.
bool FECDecoder::Store(Group& group, uint16_t number, PacketBytes packet) const {
    const bool enciphered = packet[0] & 1;
    // The first media packet is compared with itself and so settles the matter for the group.
    if (group.enciphered.value_or(enciphered) != enciphered) {
        if (m_log.Allows()) Log("[Error] fec dec -- EncryptType error.\n");
        return false;
    }
    group.enciphered = enciphered;
    // The cast keeps the row right across the wrap: base 65535 and number 1 give row 2.
    PacketBytes& slot = group.packets[static_cast<uint16_t>(number - group.base)];
    // A duplicate is no contradiction, but must not be counted, or Decide would believe that k
    // different packets are there.
    if (!slot.empty()) return true;
    slot = std::move(packet);
    group.bytes += slot.size();
    ++group.media;
    return true;
}

FECDecoder::Packets FECDecoder::AddFecPacket(std::span<const uint8_t> packet) {
    DropOldGroups();
    if (packet.size() < std::max(kFecFields, m_layout.fecHeader)) {
        if (m_log.Allows()) Log("[WARN] fec dec -- header err! len:%zu\n", packet.size());
        return {};
    }
    const auto base = static_cast<uint16_t>(ReadU16(&packet[13]));
    const int k = packet[15];
    const int m = packet[16];
    const int index = packet[17];
    // Block A and block B together. By the limit on k below, a video group has at most 1536 / 24 =
    // 64 media packets, an audio group 1536 / 8 = 192.
    const size_t body = packet.size() - m_layout.fecHeader;
    // More than the two ends agree on could not be decoded.
    if (k < 1 || m < 1 || k + m > 256 || index >= m || k * m_layout.blockB > kMaxFecBlocksB ||
        body <= m_layout.blockB || (m > 1 && (body - m_layout.blockB) % 8 != 0))
        return {};

    auto group = FindGroup(base);
    if (group != m_groups.end()) {
        // FindGroup also finds a group that merely covers this number. Groups that overlap cannot
        // both be right, so the old one goes, together with this packet.
        if (group->base != base || group->k != k || group->m != m || group->body != body) {
            if (m_log.Allows())
                Log("[Error] fec dec -- packet len error[%zu|%zu|%zu].\n", packet.size(),
                    m_layout.fecHeader, group->body);
            m_groups.erase(group);
            return {};
        }
        if (group->done || !group->packets[k + index].empty()) return {};
        group->packets[k + index].assign(packet.begin(), packet.end());
        group->bytes += packet.size();
        ++group->fec;
        return Decide(*group);
    }

    // The first group that begins later; inserting before it keeps the list sorted.
    const auto place = std::find_if(m_groups.begin(), m_groups.end(), [&](const Group& other) {
        return NumberStep(base, other.base) > 0;
    });
    group = m_groups.insert(place, {.base = base,
                                    .k = k,
                                    .m = m,
                                    .body = body,
                                    .timeMs = ReadPacketHeader(packet).timeMs,
                                    .packets = Packets(k + m),
                                    .fec = 1,
                                    .bytes = packet.size()});
    group->packets[k + index].assign(packet.begin(), packet.end());
    for (int i = 0; i < k; ++i) {
        const auto number = static_cast<uint16_t>(base + i);
        // Take empties the place, so a packet is held either by the waiting ones or by a group.
        PacketBytes waiting = m_waiting.Take(number);
        if (waiting.empty() || Store(*group, number, std::move(waiting))) continue;
        m_groups.erase(group);
        return {};
    }
    return Decide(*group);
}

FECDecoder::Packets FECDecoder::Decide(Group& group) {
    // Any k different rows are enough, whichever kind they are.
    if (group.media + group.fec < group.k) return {};
    Packets rebuilt;
    if (const int missing = group.k - group.media; missing > 0) {
        // Only the first packet of error correction is coded alike by all servers. It mends one
        // loss, so a group stays open until it is there and no more than one packet is missing.
        const bool last = missing == 1 && !group.packets[group.k].empty();
        if (missing > group.mostMissing && !last) return {};
        rebuilt = Repair(group);
        if (rebuilt.empty() && !last) {
            // After a failure with 40 missing, the next try waits until 20 are. A failure with one
            // missing leaves only the case of "last".
            group.mostMissing = missing / 2;
            return {};
        }
    }
    // The group stays in the list without its packets, so that late ones are recognised and
    // dropped instead of waiting for a group again.
    group.done = true;
    group.packets = Packets();
    group.bytes = 0;
    return rebuilt;
}

// All packets that the group lacks, or none.
FECDecoder::Packets FECDecoder::Repair(const Group& group) {
    const size_t blockA = group.body - m_layout.blockB;
    PacketBytes memory(group.k * group.body);
    std::vector<CauchyBlock> blocksA;
    std::vector<CauchyBlock> blocksB;
    // Media rows come first, so error correction only fills the gaps. Decide has made sure that k
    // rows are there.
    for (int row = 0; row < group.k + group.m && blocksA.size() < size_t(group.k); ++row) {
        if (group.packets[row].empty()) continue;
        uint8_t* blocks = &memory[blocksA.size() * group.body];
        if (!WriteBlocks(group, row, blocks)) return {};
        blocksA.push_back({blocks, row});
        blocksB.push_back({blocks + blockA, row});
    }
    if (!CauchyDecode(group.m, blocksA, blockA) || !CauchyDecode(group.m, blocksB, m_layout.blockB))
        return {};

    Packets rebuilt;
    for (const CauchyBlock& block : blocksA) {
        // After decoding, "row" tells which media packet the bytes now hold. Blocks A and B of one
        // packet lie side by side in memory, so they can be read as one body.
        if (!group.packets[block.row].empty()) continue;
        auto packet = Rebuild(group, block.row, {block.bytes, group.body});
        // All come from the same decoding, so one bad packet discards the others too, and Decide
        // sees a failure.
        if (!packet) return {};
        rebuilt.push_back(std::move(*packet));
    }
    return rebuilt;
}

bool FECDecoder::WriteBlocks(const Group& group, int row, uint8_t* out) const {
    const PacketBytes& packet = group.packets[row];
    if (row >= group.k) {
        // A packet of error correction already carries both coded blocks behind its header.
        std::memcpy(out, &packet[m_layout.fecHeader], group.body);
        return true;
    }
    if (WriteFecBlocks(m_layout, packet, {out, group.body})) return true;
    if (m_log.Allows())
        Log("[WARN] fec dec [%d] -- invalid payloadChunkSize:[%d,%zu,%zu-%zu]\n",
            m_layout.cls == PacketClass::kVideo ? 0 : 1, row, packet.size() - m_layout.payloadAt,
            group.body, m_layout.blockB);
    return false;
}

std::optional<PacketBytes> FECDecoder::Rebuild(const Group& group, int row,
                                               std::span<const uint8_t> body) {
    const uint8_t* trailer = &body[body.size() - kFecTrailer];
    const uint32_t checksum = ReadU16(trailer);
    const uint32_t number = ReadU16(trailer + 2);
    const size_t filling = ReadU16(trailer + 4);
    // 17 for video and 6 for audio. With less, the payload would reach into the bytes that stand
    // before the trailer.
    const size_t leastFilling = kFecTrailer + m_layout.Extra();
    if (filling < leastFilling || filling > body.size()) return {};

    // Without a media packet, one of error correction tells whether the group is enciphered.
    const bool enciphered = group.enciphered.value_or(
        (*std::ranges::find_if(group.packets, [](const auto& p) { return !p.empty(); }))[0] & 1);
    PacketBytes packet(kPacketHeaderSize);
    packet[0] = static_cast<uint8_t>(static_cast<int>(m_layout.cls) << 4 | 8 | enciphered);
    packet[1] = kPacketVersion;
    packet[2] = static_cast<uint8_t>(number >> 8);
    packet[3] = static_cast<uint8_t>(number);
    WriteU32(&packet[8], group.timeMs);
    // In the body these bytes stand behind the payload, in the packet before it. The checksum
    // below depends on this order.
    packet.insert(packet.end(), trailer - m_layout.Extra(), trailer);
    packet.insert(packet.end(), body.begin(), body.end() - filling);

    const uint16_t computed = FecChecksum(std::span(packet).subspan(kPacketHeaderSize));
    // The number must fit the row as well, since a decoding that went wrong gives arbitrary bytes.
    if (computed == checksum && number == static_cast<uint16_t>(group.base + row)) return packet;
    if (m_log.Allows()) Log("fec -- invalid hash val! [%u,%u,%u]\n", computed, checksum, number);
    return {};
}

void FECDecoder::Waiting::Advance(uint16_t number) {
    const int step = m_newest ? NumberStep(*m_newest, number) : 0;
    if (step < 0) return;
    // These places still hold packets 256 numbers older. A step from 300 to 303 clears places 45
    // to 47; a jump of 256 or more clears all.
    for (int i = 0; i < std::min<int>(step, m_packets.size()); ++i)
        m_packets[static_cast<uint8_t>(number - i)].clear();
    m_newest = number;
}

void FECDecoder::Waiting::Add(uint16_t number, std::span<const uint8_t> packet) {
    if (-NumberStep(*m_newest, number) >= int(m_packets.size())) {
        // The sixth refusal in a row clears everything. That packet is lost, and the next one sets
        // m_newest afresh.
        if (++m_refused > kMaxRefused) Clear();  // the sender has begun to count anew
        return;
    }
    m_refused = 0;
    PacketBytes& slot = m_packets[static_cast<uint8_t>(number)];
    if (slot.empty()) slot.assign(packet.begin(), packet.end());
}

PacketBytes FECDecoder::Waiting::Take(uint16_t number) {
    // Numbers outside the last 256 share their place with others.
    const int behind = m_newest ? -NumberStep(*m_newest, number) : -1;
    // Negative also for a number newer than all seen, whose place may hold an older packet.
    if (behind < 0 || behind >= int(m_packets.size())) return {};
    return std::exchange(m_packets[static_cast<uint8_t>(number)], {});
}

void FECDecoder::Waiting::Clear() {
    for (PacketBytes& packet : m_packets) packet.clear();
    m_newest.reset();
    m_refused = 0;
}

}  // namespace AVE
