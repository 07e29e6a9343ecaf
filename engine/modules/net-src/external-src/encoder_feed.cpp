/*
 * Copies frames into pooled buffers and posts them to a queue thread, which sends them to the
 * output pin and announces a format whenever it differs from the last one sent. Commands take the
 * same queue and so keep their place among the frames. Start and Stop bracket a record, and
 * m_waiting counts the posted frames that have not been sent yet, which bounds the backlog.
 */
#include "engine/modules/net-src/external-src/encoder_feed.h"

#include "engine/framework/log.h"

namespace AVE {
namespace {

bool IsSame(const MediaFormat& a, const MediaFormat& b) {
    return a.kind == b.kind && a.codec == b.codec && a.width == b.width && a.height == b.height &&
           a.sampleRate == b.sampleRate && a.channels == b.channels;
}

}  // namespace

void CFormatPin::Send(MediaFrame& frame) {
    if ((frame.flags & kFrameFormat) && !IsSame(frame.format, m_sent)) {
        m_sent = frame.format;
        m_pin.Send(frame.format);
    }
    m_pin.Send(frame);
}

void CFormatPin::Send(const ModuleCommand& command) {
    if (command.code == ModuleCommand::kEndOfStream) Forget();
    m_pin.Send(command);
}

void CEncoderFeed::Start() {
    if (m_isOn) return;
    m_output.Forget();
    m_thread.Start(m_threadName.c_str());
    m_isOn = true;
}

void CEncoderFeed::Stop() {
    m_isOn = false;
    m_thread.Stop();
}

void CEncoderFeed::Push(MediaFrame& frame) {
    if (!m_isOn) return;
    if (m_waiting >= m_maxWaiting) {
        // Logged once per jam: the flag falls only when the backlog has drained to zero.
        if (!m_isLosing.exchange(true))
            LogWithLevel(1, "[WARNING] external src -- %s: encoder is too slow, frames are lost\n",
                         m_threadName.c_str());
        return;
    }
    Ref<CRefDataBuffer> copy = m_pool.Alloc();
    if (!copy || copy->CopyFrom(&frame) != 0) return;
    ++m_waiting;
    const bool isPosted = m_thread.Post([this, copy] {
        m_output.Send(*copy);
        if (--m_waiting == 0) m_isLosing = false;
        return 0;
    });
    // The task that would have counted down will not run.
    if (!isPosted) --m_waiting;
}

void CEncoderFeed::Push(const ModuleCommand& command) {
    const bool isPosted = m_thread.Post([this, command] {
        m_output.Send(command);
        return 0;
    });
    if (!isPosted) m_output.Send(command);
}

}  // namespace AVE
