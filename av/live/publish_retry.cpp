#include "av/live/publish_retry.h"

#include "av/settings/av_context.h"
#include "av/settings/av_signals.h"
#include "base/log.h"
#include "base/names.h"
#include "tivora/av_types.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "RetryStrategy";

}  // namespace

CPublishRetryStrategy::CPublishRetryStrategy(IPublishDelegate& delegate) : m_delegate(delegate) {
    GetAVSignals().NetTypeDidChange.connect(this, &CPublishRetryStrategy::HandleNetTypeDidChange);
}

void CPublishRetryStrategy::HandleNetTypeDidChange(int netType) {
    if (!m_delegate.IsSending()) return;
    TV_LOG(ESYSLOG_NOTICE, "[CPublishRetryStrategy::HandleNetTypeDidChange] current type: %s",
           NetTypeName(netType));
    if (netType == kNetNone)
        m_delegate.HandleNetworkLost();
    else
        m_delegate.Resend();
}

}  // namespace VUMO::AV
