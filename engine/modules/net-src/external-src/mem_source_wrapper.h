#pragma once

#include <mutex>

#include "tivora/external_media.h"

namespace AVE {

class CExternalVideoSource;

// What the application pushes its media into. Holds one push at a time and outlives the source, so
// that a push that comes late is refused instead of meeting a source that is gone.
class MemSourceWrapper final : public CExternalDataSource {
public:
    explicit MemSourceWrapper(CExternalVideoSource& source) : m_source(&source) {}

    int PushVideoFrame(const ExternalVideoPlanes& planes, int reserved, int width, int height,
                       const ExternalVideoStrides& strides, int format, int64_t referenceTime,
                       int32_t referenceTimeScale) override;
    int PushAudioFrame(const ExternalAudioFrame& frame) override;

    // Returns when no push runs any more. Those that follow are refused.
    void Close();

private:
    std::mutex m_mutex;
    CExternalVideoSource* m_source;
};

}  // namespace AVE
