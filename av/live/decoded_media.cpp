#include "av/live/decoded_media.h"

#include "av/live/missing.h"

namespace VUMO::AV {

void DecodedMedia::SetPlayVolume(int, int) {
    RefuseMissing("SetPlayVolume", "mixer");
}

void DecodedMedia::SetExternalRender(bool, int) {
    RefuseMissing("SetExternalRender", "video decoder");
}

bool DecodedMedia::EnableStreamVideoDecode(int, bool) {
    return RefuseMissing("EnableStreamVideoDecode", "video decoder");
}

void DecodedMedia::EnableExternalAudioData(bool, int, int) {
    RefuseMissing("EnableExternalAudioData", "mixer");
}

}  // namespace VUMO::AV
