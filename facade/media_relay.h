// Hands media from the AV layer's channels to the application, under their stream IDs.
// On media threads, which wait for the call: no log lines and no waits here.
#pragma once

#include <optional>
#include <string>

#include "facade/plays.h"
#include "facade/snapshots.h"
#include "facade/tivora_callback_center.h"

namespace VUMO::TIVORA {

class MediaRelay {
public:
    MediaRelay(CallbackCenter& callbacks, const Plays& plays, Snapshots& snapshots)
        : m_callbacks(callbacks), m_plays(plays), m_snapshots(snapshots) {}

    // The bytes of a record.
    void OnRecordData(const char* streamID, const void* data, unsigned length);
    void OnRecordSeek(const char* streamID, long long offset, int whence);
    // Decoded pictures and sound.
    void OnPicture(const uint8_t* data, int length, int channel, int width, int height, int format);
    void OnPicture(uint8_t** planes, int* lengths, int channel, int width, int height, int* strides,
                   int format);
    void OnSound(int channel, const AVE::ChannelAudioFrame& frame);
    void OnSideInfo(int channel, const unsigned char* data, int length);

private:
    // The stream ID for the application; nothing for a channel that plays none.
    std::optional<std::string> PictureSource(int channel) const;

    CallbackCenter& m_callbacks;
    const Plays& m_plays;
    Snapshots& m_snapshots;
};

}  // namespace VUMO::TIVORA
