// The mixed record as far as it isn't a record like others: its clock and its sound. Any thread.
// This build's engine has no mixer, so every operation refuses.
#pragma once

namespace VUMO::AV {

class MixedRecord {
public:
    // Both wait for "mt".
    void PauseRecord();
    void ResumeRecord();

    bool SetAudioBitrate(int bitrate);
};

}  // namespace VUMO::AV
