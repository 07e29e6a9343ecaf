#pragma once

#include <cstdint>
#include <span>

#include "engine/framework/module_base.h"
#include "engine/framework/net_source_status.h"

namespace AVE {

class CBitrateCounter;

enum class SourceType : int32_t { kNone = -1, kRtmp = 1, kTransport = 2, kExternal = 4 };

// What a source tells the engine about its play. Called on the source's network thread; texts and
// bytes are valid during the call. A source calls an entry only when it is set. The receiver never
// stops or starts the source from inside a call.
struct NetSourceCallbacks {
    MemberDelegate<void(const char* url, uint64_t userValue, const char* text, SourceType)>
        playStarted;
    // "reason" is 0 after an ordinary stop.
    MemberDelegate<void(const char* url, int reason, uint64_t userValue,
                        std::span<const uint8_t> detail)>
        playEnded;
    MemberDelegate<void(int operation, int reason)> remoteMicOperation;
    // Asked all the time: nobody looks at when frames arrive, so that the source may hand them on
    // in batches.
    MemberDelegate<bool()> framesMayWait;

    // Installed by tests and tools; the engine leaves them empty.
    MemberDelegate<void(const char* url, uint64_t userValue)> streamBegin;
    MemberDelegate<void(const char* url, uint64_t userValue)> streamEnd;
    MemberDelegate<void(const char* url, const char* newUrl, uint64_t userValue)> redirect;
    // Every tag, and every data packet of the own transport, as it arrived and before all else.
    MemberDelegate<void(std::span<const uint8_t> data, uint32_t timeMs)> rawData;
    MemberDelegate<void(int decoder, int channel)> decoderMissing;
    // The own transport's only: the publisher's camera, as the microphone above, and what the
    // server says of the network.
    MemberDelegate<void(int operation, int reason)> remoteCameraOperation;
    MemberDelegate<void(int first, int second)> networkQuality;
};

// A network source of one play channel: pulls one stream and sends its frames to the two output
// pins. Created and driven by the channel's source proxy, on the thread that drives the engine.
class CNetSource {
public:
    enum Medium : int { kAudio = 0, kVideo = 1 };

    // "status" belongs to the proxy and outlives the source.
    CNetSource(NetSourceStatus& status, SourceType type) : m_status(status), m_type(type) {}
    virtual ~CNetSource() = default;
    CNetSource(const CNetSource&) = delete;
    CNetSource& operator=(const CNetSource&) = delete;

    // Before Start.
    void SetCallbacks(const NetSourceCallbacks& callbacks) { m_callbacks = callbacks; }
    virtual void SetChannelIndex(int32_t index) { m_channel = index; }
    // 0 video, 1 audio; -1 for another index. Before Start.
    virtual int SetOutputPin(int index, const ModulePin& pin) = 0;

    // "address" is the server to connect to, or null for the URL's host. "userValue" comes back
    // with every notification. Negative: the URL can't be played, and nothing was started.
    virtual int Start(const char* url, const char* address, uint64_t userValue) = 0;
    // Returns when the source makes no more calls.
    virtual int Stop() = 0;

    // Switches reception of a medium. "layer" is -1 for audio and when any will do.
    static constexpr int kSameLayer = -2;
    virtual int ActivateStream(Medium /*medium*/, bool /*active*/, int /*layer*/) { return 0; }
    // Returns when the frames that have arrived until now were handed on, or soon when they take
    // long.
    virtual void DeliverNow() {}
    virtual int GetPlayStatus(NetSourceReport& /*report*/, const DecodedVideoInfo& /*decoded*/) {
        return -1;
    }
    virtual CBitrateCounter* GetBitrateCounter() { return nullptr; }
    virtual int GetVideoCodec() { return -1; }  // a value of Codec, -1 when unknown

    SourceType Type() const { return m_type; }

protected:
    NetSourceStatus& m_status;
    const SourceType m_type;
    int32_t m_channel = -1;
    NetSourceCallbacks m_callbacks;
};

}  // namespace AVE
