// Exported functions whose work this build doesn't do. Each says so in the log and answers as for a
// refused request. Whoever builds one moves it out of here.

#include "facade/log.h"
#include "tivora/tivora.h"

namespace VUMO::TIVORA {
namespace {

constexpr char kTag[] = "TVAPI";

// False for functions that answer bool, -1 for those that answer a sequence number.
struct Refusal {
    operator bool() const { return false; }
    operator int() const { return -1; }
};

Refusal Refuse(const char* function, const char* what) {
    TV_LOG(ESYSLOG_ERROR, "[%s] refused: this build has no %s", function, what);
    return {};
}

}  // namespace

#define MISSING(Result, function, parameters, what) \
    Result function parameters {                    \
        return Refuse(#function, what);             \
    }

MISSING(bool, StartRecordMixStream, (VumoMixStreamRecordConfig*), "mixed records")
MISSING(bool, UpdateInputStreamConfig, (VumoStreamConfig*, int), "mixed records")
MISSING(bool, UpdateImageWaterMarkConfig, (VumoImageWaterMarkConfig*), "mixed records")
MISSING(bool, StopRecordMixStream, (), "mixed records")
MISSING(bool, PauseRecordMixStream, (), "mixed records")
MISSING(bool, ResumeRecordMixStream, (), "mixed records")
MISSING(bool, SetFontFile, (const char*), "mixed records")

MISSING(bool, TakeStreamSnapshot, (const char*, const char*), "snapshots")

}  // namespace VUMO::TIVORA
