// How a publish lives through a loss of the network: it waits, and is sent again when the network
// is back. On "mt".
#pragma once

#include "base/signal.h"

namespace VUMO::AV {

class CPublishRetryStrategy : public has_slots {
public:
    class IPublishDelegate {
    public:
        virtual bool IsSending() const = 0;  // or would, but for the network
        virtual void HandleNetworkLost() = 0;
        virtual void Resend() = 0;

    protected:
        ~IPublishDelegate() = default;
    };

    // The delegate owns the strategy.
    explicit CPublishRetryStrategy(IPublishDelegate& delegate);

private:
    void HandleNetTypeDidChange(int netType);

    IPublishDelegate& m_delegate;
};

}  // namespace VUMO::AV
