/*
 * Refuses pause, resume and bitrate changes through RefuseMissing, the first two on the main task
 * while the caller waits, the last directly.
 */
#include "av/live/mixed_record.h"

#include "av/live/missing.h"
#include "av/settings/task_runner.h"

namespace VUMO::AV {

void MixedRecord::PauseRecord() {
    RunOnMainTaskAndWait([] { RefuseMissing("PauseRecord", "mixer"); });
}

void MixedRecord::ResumeRecord() {
    RunOnMainTaskAndWait([] { RefuseMissing("ResumeRecord", "mixer"); });
}

bool MixedRecord::SetAudioBitrate(int) {
    return RefuseMissing("SetAudioBitrate", "mixer");
}

}  // namespace VUMO::AV
