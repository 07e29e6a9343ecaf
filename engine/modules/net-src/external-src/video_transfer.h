#pragma once

#include <deque>
#include <mutex>

#include "engine/modules/net-src/external-src/transfer.h"

namespace AVE {

// The pictures of an external channel: the mixer gets one a tick, the encoder each as it comes.
class CVideoTransfer final : public CTransfer {
public:
    CVideoTransfer() : CTransfer("vtran", "ext_venc", 15) {}

    int SetContext(CEngineContext* context) override;

private:
    int OnData(MediaFrame& frame) override;
    void Clear() override;
    int OnTick();

    CDataBufferPool m_pool;
    std::mutex m_mutex;
    std::deque<Ref<CRefDataBuffer>> m_queue;  // for the mixer; the oldest goes when it is full
};

}  // namespace AVE
