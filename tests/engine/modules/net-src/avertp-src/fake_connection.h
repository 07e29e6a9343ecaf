/*
 * Stands in for the network in tests of the transport: one class is a connection that records what
 * is sent, the other builds the server's answers and delivers them through it. Calls run straight
 * into the delegates, so a reaction is complete when the call returns, and its packets are in the
 * sent list. The server echoes the nonce and time of the client's hello, so it has to read that
 * hello before it answers.
 */
#pragma once

#include <deque>
#include <string>
#include <utility>
#include <vector>

#include "engine/framework/cs_timers.h"
#include "engine/modules/net-src/avertp-src/commands.h"
#include "engine/modules/net-src/avertp-src/connection.h"

namespace AVE {

// A connection whose peer is the test. Everything happens on the test's thread.
class CFakeConnection final : public CClientConn {
public:
    // Calls connected before it returns, so the delegates must be set by then, and what they send
    // is already recorded.
    int Open(const std::string&) override {
        open = true;
        closing = false;
        m_delegates.connected();
        return 0;
    }
    void Close() override {
        // Clearing the flag before the callback means closed is reported once per Open, even if
        // the callback calls Close again.
        if (!std::exchange(open, false)) return;
        m_delegates.closed();
    }
    // Only leaves a mark; the close itself happens in the next RunTimers, after the timers.
    void MarkClosing() override { closing = true; }
    void WakeUp() override {}
    int Send(std::span<const uint8_t> packet) override {
        sent.emplace_back(packet.begin(), packet.end());
        return static_cast<int>(packet.size());
    }

    void Deliver(PacketBytes packet) { m_delegates.received({.bytes = packet, .port = m_port}); }
    // What the connection's thread does between two packets.
    void RunTimers() {
        m_delegates.pollTimeout();
        if (closing) Close();
    }

    // The commands sent since the last call, oldest first.
    std::vector<uint32_t> TakeCommands() {
        std::vector<uint32_t> commands;
        for (const PacketBytes& packet : sent)
            if (packet[0] == 0x10) commands.push_back(ReadCommandHeader(packet).command);
        // Keeps the newest packet of whatever class, for tests that look at its content; it is
        // empty if nothing was sent since the last call.
        last = sent.empty() ? PacketBytes() : sent.back();
        sent.clear();
        return commands;
    }

    bool open = false;
    bool closing = false;
    std::vector<PacketBytes> sent;
    PacketBytes last;
    const std::string& Host() const { return m_host; }
    uint16_t Port() const { return m_port; }
};

// The server's side of a session, as far as tests need it.
class CFakeServer {
public:
    explicit CFakeServer(CFakeConnection& connection) : m_connection(connection) {}

    static constexpr uint32_t kSession = 0x123456;

    // Body fields are appended to what this returns.
    CPacketWriter Command(uint32_t command, int type = 2) {
        CPacketWriter packet(PacketClass::kControl);
        packet.U8(static_cast<uint8_t>(type)).U24(command).U32(++m_number).U16(10000).U16(8);
        return packet;
    }
    void Send(CPacketWriter packet, uint32_t session = kSession) { Send(packet.Take(), session); }
    // Writes the session over bytes 5 to 7, high byte first, so the packet needs at least 8 bytes.
    // 0x123456 becomes 0x12, 0x34, 0x56.
    void Send(PacketBytes bytes, uint32_t session = kSession) {
        bytes[5] = static_cast<uint8_t>(session >> 16);
        bytes[6] = static_cast<uint8_t>(session >> 8);
        bytes[7] = static_cast<uint8_t>(session);
        m_connection.Deliver(std::move(bytes));
    }

    // For the hello that was sent last.
    void ReadHello(const PacketBytes& hello) {
        CPacketReader body = CommandBody(hello);
        body.U64();
        m_helloTime = body.U32();
        m_nonce = body.U64();
    }
    // An error other than 0 spoils the echoed nonce, for tests of answers that don't belong to the
    // hello.
    void SendHello(uint64_t nonceError = 0) {
        Send(Command(21)
                 .U64(0)
                 .U64(0xA1A2A3A4A5A6A7A8)
                 .U32(0xC1C2C3C4)
                 .U32(0xD1D2D3D4)
                 .U64(m_nonce + nonceError)
                 .U32(m_helloTime)
                 .Text("test"));
    }
    // Protocol 2.1: without version and checksum.
    void SendSession(uint64_t nonceError = 0) {
        Send(Command(42).U64(m_nonce + nonceError).U32(0x0100007F).U16(4000));
    }
    void Acknowledge(uint32_t number, uint32_t result = 0) {
        PacketBytes packet = AcknowledgementCommand(number);
        packet[27] = static_cast<uint8_t>(result);
        Send(std::move(packet));
    }

    void Establish() {
        // Takes the first packet still recorded as the hello, so call this before TakeCommands
        // empties the list.
        ReadHello(m_connection.sent.at(0));
        SendHello();
        SendSession();
    }

private:
    CFakeConnection& m_connection;
    uint32_t m_number = 0;
    uint32_t m_helloTime = 0;
    uint64_t m_nonce = 0;
};

}  // namespace AVE
