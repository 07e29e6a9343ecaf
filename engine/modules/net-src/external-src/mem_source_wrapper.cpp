/*
 * Passes the application's pushes to the source under one mutex, which also guards the pointer to
 * the source. Close takes the same mutex, so it waits for a running push before it clears the
 * pointer, and later pushes get -1. The mutex is held through the whole push and is not recursive,
 * so nothing that runs within a push may push again or call Close.
 */
#include "engine/modules/net-src/external-src/mem_source_wrapper.h"

#include "engine/modules/net-src/external-src/external_video_source.h"

namespace AVE {

int MemSourceWrapper::PushVideoFrame(const ExternalVideoPlanes& planes, int /*reserved*/, int width,
                                     int height, const ExternalVideoStrides& strides, int format,
                                     int64_t referenceTime, int32_t referenceTimeScale) {
    std::lock_guard lock(m_mutex);
    if (!m_source) return -1;
    return m_source->PushVideo({.planes = planes,
                                .strides = strides,
                                .width = width,
                                .height = height,
                                .format = format,
                                .referenceTime = referenceTime,
                                .referenceTimeScale = referenceTimeScale});
}

int MemSourceWrapper::PushAudioFrame(const ExternalAudioFrame& frame) {
    std::lock_guard lock(m_mutex);
    return m_source ? m_source->PushAudio(frame) : -1;
}

void MemSourceWrapper::Close() {
    std::lock_guard lock(m_mutex);
    m_source = nullptr;
}

}  // namespace AVE
