// Streams that the application feeds itself, by their index. Any thread.
// This build has none, so every operation refuses.
#pragma once

#include <string>

namespace VUMO::AV {

class ExternalSources {
public:
    bool StartExternalVideoPlay(int index, const std::string& streamID);
    bool StopExternalVideoPlay(int index);
    std::string GetExternalVideoStreamID(int engineChannel) const;
};

}  // namespace VUMO::AV
