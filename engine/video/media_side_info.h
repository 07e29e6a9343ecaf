#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace AVE {

// Kinds of media side information: application data that travels inside the video.
enum SideInfoKind {
    kSideInfoNone = 992,
    kSideInfoNalu = 1000,          // a whole NAL unit, unparsed
    kSideInfoUser = 1001,          // SEI payload types 243 and 245, and custom units
    kSideInfoInternal = 1002,      // SEI payload type 244; never reaches the application
    kSideInfoEncoder = 1003,       // SEI payload type 100
    kSideInfoUnregistered = 1004,  // SEI payload type 5
    kSideInfoExtended = 1007,      // SEI payload type 246
};

inline constexpr int kSeiUnregistered = 5;
inline constexpr int kSeiEncoder = 100;
inline constexpr int kSeiUserEvent = 243;
inline constexpr int kSeiInternal = 244;
inline constexpr int kSeiUser = 245;
inline constexpr int kSeiExtended = 246;

inline constexpr int kH264NaluSei = 6;
inline constexpr int kH264NaluCustom = 24;
inline constexpr int kH265NaluPrefixSei = 39;

// How side information stands in H.264 and H.265 video: one message a NAL unit, in an SEI unit
// (H.264 type 6, H.265 type 39) or in a unit of H.264's unused type 24.
//
// The writers put the unit's 4-byte big-endian length in front of it, and return -1, with a count
// of 0, when it does not fit the room given in `size`.
class CMediaSideInfo {
public:
    struct Message {
        int kind = kSideInfoNone;
        int subKind = 0;
        std::span<const uint8_t> payload;  // inside the unit that was read
    };

    static constexpr int kQueueLimit = 20;

    static int BuildSeiNalu(const uint8_t* payload, int length, int payloadType, bool h265,
                            uint8_t* out, int* size);
    static int BuildCustomNalu(const uint8_t* payload, int length, int kind, uint8_t* out,
                               int* size);

    // 00 00 0x (x below 4) becomes 00 00 03 0x, and back.
    static std::vector<uint8_t> InsertEmulationPrevention(std::span<const uint8_t> in);
    static std::vector<uint8_t> RemoveEmulationPrevention(std::span<const uint8_t> in);

    // The message of an SEI unit, header included. False when it is cut short, of an unknown
    // type or longer than 64 KB.
    static bool ParseSeiPayload(std::span<const uint8_t> nalu, bool h265, Message* out);

    // Whether the unit holds a message that has its meaning in a mixed stream too. Most SEI units
    // are about the pictures that they stand beside.
    static bool HoldsMessage(std::span<const uint8_t> nalu, bool h265);

    // A custom or unparsed H.264 unit as it is handed to the application: the kind as a 32-bit
    // big-endian number, then the data. The kind is kSideInfoNone, and nothing is read, for a
    // custom unit of unknown kind and for more than 64 KB.
    static bool ReadSideInfoNalu(std::span<const uint8_t> nalu, int* kind,
                                 std::vector<uint8_t>* out);

protected:
    // The 1st, 201st, 401st ... received message.
    static void LogEvery200th(uint32_t count, const char* what, int channelIndex);
};

// Bytes of the parameter sets that a length-prefixed frame begins with, lengths included.
int GetH264ParamSetsLength(const uint8_t* frame, int length);
int GetH265ParamSetsLength(const uint8_t* frame, int length);

}  // namespace AVE
