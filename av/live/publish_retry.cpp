/*
 * Turns a refused publish or a change of the network into calls of the delegate, which does the
 * work and knows the state. A refusal arrives through HandlePublishError(), the network through a
 * signal connected in the constructor.
 */
#include "av/live/publish_retry.h"

#include <utility>

#include "av/settings/av_context.h"
#include "av/settings/av_signals.h"
#include "base/log.h"
#include "base/names.h"
#include "tivora/av_types.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "RetryStrategy";

}  // namespace

CPublishRetryStrategy::CPublishRetryStrategy(IPublishDelegate& delegate,
                                             std::function<bool()> canSwitchLine)
    : m_delegate(delegate), m_canSwitchLine(std::move(canSwitchLine)) {
    GetAVSignals().NetTypeDidChange.connect(this, &CPublishRetryStrategy::HandleNetTypeDidChange);
}

void CPublishRetryStrategy::HandlePublishError() {
    // While the service is being asked to clean up, nothing is resent. Otherwise a line that may
    // be switched gives Resend(false), one that may not Resend(true).
    if (!m_delegate.CleanPublishState()) RetryPublish(!m_canSwitchLine());
}

void CPublishRetryStrategy::RetryPublish(bool currentLine) {
    TV_LOG(ESYSLOG_NOTICE, "[CPublishRetryStrategy::RetryPublish] bRetryCurrentLine:%s",
           BoolToString(currentLine));
    m_delegate.Resend(currentLine);
}

void CPublishRetryStrategy::HandleNetTypeDidChange(int netType) {
    if (!m_delegate.IsSending()) return;
    TV_LOG(
        ESYSLOG_NOTICE,
        "[CPublishRetryStrategy::HandleNetTypeDidChange], chnIdx: %d, publish state: %s, current "
        "type: %s",
        m_delegate.GetChannelIndex(), m_delegate.GetStateName(), NetTypeName(netType));
    if (netType == kNetNone) {
        TV_LOG(ESYSLOG_WARNING,
               "[CPublishRetryStrategy::HandleNetTypeDidChange] network is down, stop ve send");
        return m_delegate.HandleNetworkLost();
    }
    TV_LOG(ESYSLOG_NOTICE,
           "[CPublishRetryStrategy::HandleNetTypeDidChange] network is recovered, retry send");
    m_delegate.HandleNetworkRecovered();
    // Any type but kNetNone counts as recovered, so a change from Wi-Fi to mobile also resends, on
    // the same line.
    RetryPublish(true);
}

}  // namespace VUMO::AV
