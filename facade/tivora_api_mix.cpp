// The exported functions for mixed records and snapshots.

#include "av/live/av_api_impl.h"
#include "facade/log.h"
#include "facade/tivora_impl.h"
#include "tivora/av.h"
#include "tivora/tivora.h"

namespace VUMO::TIVORA {
namespace {

constexpr char kTag[] = "TVAPI";

VumoTivoraImpl& Impl() {
    return VumoTivoraImpl::Get();
}

}  // namespace

bool StartRecordMixStream(VumoMixStreamRecordConfig* config) {
    TV_LOG(ESYSLOG_NOTICE, "[StartRecordMixStream] pConfig:%p", static_cast<void*>(config));
    return Impl().GetMix().Start(config);
}

bool UpdateInputStreamConfig(VumoStreamConfig* inputs, int count) {
    TV_LOG(ESYSLOG_NOTICE, "[UpdateMixStreamConfig] nInputStreamCount:%d", count);
    return Impl().GetMix().SetInputs(inputs, count);
}

bool UpdateImageWaterMarkConfig(VumoImageWaterMarkConfig* config) {
    TV_LOG(ESYSLOG_NOTICE, "[UpdateImageWaterMarkConfig] %p", static_cast<void*>(config));
    return Impl().GetMix().SetWatermark(config);
}

bool StopRecordMixStream() {
    TV_LOG(ESYSLOG_NOTICE, "[StopRecordMixStream]");
    Impl().GetMain().Post([] { Impl().GetPlays().StopAll(); });
    return true;
}

// Pausing and resuming are one setting of the mix object, SetPaused, with true here and false in
// ResumeRecordMixStream. The answer is the mix object's own.
bool PauseRecordMixStream() {
    TV_LOG(ESYSLOG_NOTICE, "[PauseRecordMixStream]");
    return Impl().GetMix().SetPaused(true);
}

bool ResumeRecordMixStream() {
    TV_LOG(ESYSLOG_NOTICE, "[ResumeRecordMixStream]");
    return Impl().GetMix().SetPaused(false);
}

// The call is logged before the check, so a refused path shows up too. Null is tested first, as
// reading the first character of a null pointer would crash.
bool SetFontFile(const char* path) {
    TV_LOG(ESYSLOG_NOTICE, "[SetFontFile] path: %s", Shown(path));
    if (!path || !*path) return false;
    // The path is copied for the task, which may run after the caller has freed its text. The true
    // below means only that the task was posted, not that the font was found or loaded.
    Impl().GetMain().Post(
        [path = std::string(path)] { AV::GetAVApiImpl()->Mix().SetFontFile(path); });
    return true;
}

// Take waits for "mt", so the calling thread stands still until the request is accepted or
// refused. The picture comes later: after true, wait for OnStreamSnapshotFilePath before reading
// the file.
bool TakeStreamSnapshot(const char* streamID, const char* path) {
    TV_LOG(ESYSLOG_NOTICE, "[TakeStreamSnapshot] stream: %s, %s", ShownStream(streamID).c_str(),
           Shown(path));
    return Impl().GetSnapshots().Take(streamID, path);
}

}  // namespace VUMO::TIVORA
