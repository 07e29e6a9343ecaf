// Decoded pictures and sound of played streams: volume, and what goes to the application. Any
// thread. This build's engine decodes nothing, so every operation refuses.
#pragma once

namespace VUMO::AV {

class DecodedMedia {
public:
    void SetPlayVolume(int volume, int channel);
    void SetExternalRender(bool external, int type);
    bool EnableStreamVideoDecode(int channel, bool enable);
    void EnableExternalAudioData(bool enable, int sampleRate, int channels);
};

}  // namespace VUMO::AV
