// What the speed logger asks before it wants samples. Any thread, until it is withdrawn.
#pragma once

#include <cstdint>

namespace VUMO::AV {

class IVumoLiveState {
public:
    virtual bool IsPublishing() const = 0;
    virtual uint32_t GetPlayingChannelCount() const = 0;
    virtual uint32_t GetUserCount() const = 0;
    virtual uint32_t GetStreamCount() const = 0;

protected:
    ~IVumoLiveState() = default;
};

}  // namespace VUMO::AV
