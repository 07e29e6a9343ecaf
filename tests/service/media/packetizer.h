// Cuts frames into the packets of the transport, and makes the packets of error correction for
// them. Session and clock are written into a packet when it is sent.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "service/media/clip.h"

namespace standin {

enum PacketClass : int { kControl = 1, kAudio = 2, kVideo = 3 };

class Packetizer {
public:
    struct Options {
        bool isOldProtocol = false;  // 2.1: one count for all packets, no error correction
        int fecMedia = 0;            // packets a group; 0: no error correction
        int fecRepair = 0;
        uint16_t firstNumber = 10;
        int payload = 1100;
    };

    Packetizer(const Clip& clip, const Options& options);

    // The packets of a frame, and of the error correction of a group that it completes.
    std::vector<std::string> Pack(const ClipFrame& frame, uint32_t ms);
    // What a client asks for again; empty when it is too old.
    std::string Find(int packetClass, uint16_t number) const;
    // The next packets count from here, as after a restart of the sender.
    void Renumber(uint16_t number);

private:
    struct Medium {
        uint16_t number = 0;       // of the packet header
        uint16_t mediaNumber = 0;  // of the medium's header
        uint16_t frameNumber = 0;
        std::vector<std::string> group;
        std::map<uint16_t, std::string> sent;  // by the number that requests name
    };

    std::string Header(int packetClass, uint16_t number) const;
    void PackVideo(const ClipFrame& frame, uint32_t ms, std::vector<std::string>& out);
    void PackAudio(const ClipFrame& frame, uint32_t ms, std::vector<std::string>& out);
    void Add(Medium& medium, int packetClass, uint16_t key, std::string packet,
             std::vector<std::string>& out);
    void AddRepair(Medium& medium, int packetClass, std::vector<std::string>& out) const;
    uint16_t NextNumber(Medium& medium);

    const Clip& m_clip;
    const Options m_options;
    Medium m_audio;
    Medium m_video;
    uint16_t m_common = 0;
};

}  // namespace standin
