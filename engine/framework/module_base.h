#pragma once

#include <cstdint>
#include <string>

#include "engine/framework/media_format.h"
#include "engine/framework/media_frame.h"
#include "engine/framework/member_delegate.h"

namespace AVE {

class CEngineContext;

// Travels along a pin between frames. A module ignores codes it doesn't know; modules between a
// source and a recorder pass the microphone codes on.
struct ModuleCommand {
    enum Code : int32_t {
        kBeginOfStream = 1,      // receivers reset their state
        kEndOfStream = 2,        // receivers flush what they hold
        kStreamResumed = 5,      // like begin, without a reset
        kStreamInterrupted = 6,  // like end, without a flush
        kCameraOn = 7,           // remote camera, on the video pin
        kCameraOff = 8,
        kMicrophoneOn = 9,  // remote microphone, on the audio pin
        kMicrophoneOff = 10,
    };
    int32_t code = 0;
    int64_t value = 0;
};

// One input of a module, stored by the module upstream as its output. Calls are synchronous on
// the caller's thread; what they pass belongs to the caller and is valid during the call only.
// The receiver may change the frame's header. Use the Send functions: they skip unset delegates.
struct ModulePin {
    // 0 accepted, -1 refused. A frame without payload (plane 0 empty) says "nothing this tick":
    // an input of a mixer that is waiting for its stream sends it, so that it keeps its place.
    MemberDelegate<int(MediaFrame&)> data;
    MemberDelegate<int(const MediaFormat&)> format;
    MemberDelegate<int(const ModuleCommand&)> command;

    int Send(MediaFrame& frame) const { return data ? data(frame) : 0; }
    int Send(const MediaFormat& f) const { return format ? format(f) : 0; }
    int Send(const ModuleCommand& c) const { return command ? command(c) : 0; }
    int SendCommand(ModuleCommand::Code code) const { return Send(ModuleCommand{.code = code}); }
};

// A stage of the engine: source, de-jitter buffer, decoder, mixer, encoder, recorder.
// The engine calls, for all modules in the order of the graph: Prepare and SetContext, then joins
// the pins, then Init, then Start; later Stop, then Uninit. All but the destructor may come again,
// SetContext at every start. 0 is success.
class CModuleBase {
public:
    explicit CModuleBase(const char* name = nullptr) : m_name(name ? name : "<module>") {}
    virtual ~CModuleBase() = default;
    CModuleBase(const CModuleBase&) = delete;
    CModuleBase& operator=(const CModuleBase&) = delete;

    virtual int Prepare() { return 0; }
    // Modules register their tick sinks here; the context forgets them when the engine stops.
    virtual int SetContext(CEngineContext* /*context*/) { return 0; }
    // An unconnected pin for an index that the module doesn't have.
    virtual ModulePin GetInputPin(int /*index*/) { return {}; }
    // -1 for an index that the module doesn't have.
    virtual int SetOutputPin(int /*index*/, const ModulePin& /*pin*/) { return -1; }
    virtual int Init() { return 0; }
    virtual int Start() { return 0; }
    virtual int Stop() { return 0; }
    virtual int Uninit() { return 0; }
    const char* GetName() const { return m_name.c_str(); }

private:
    const std::string m_name;
};

// Joins output "output" of one module to input "input" of another.
inline int Join(CModuleBase& from, int output, CModuleBase& to, int input) {
    return from.SetOutputPin(output, to.GetInputPin(input));
}

}  // namespace AVE
