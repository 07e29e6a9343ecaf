// How a publish recovers: it waits while the network is away, and is sent again when it is back or
// when a media server has refused it. On "mt".
#pragma once

#include <functional>

#include "base/signal.h"

namespace VUMO::AV {

class CPublishRetryStrategy : public has_slots {
public:
    class IPublishDelegate {
    public:
        virtual int GetChannelIndex() const = 0;
        virtual const char* GetStateName() const = 0;
        virtual bool IsSending() const = 0;  // or would, but for the network
        virtual void HandleNetworkLost() = 0;
        virtual void HandleNetworkRecovered() = 0;
        // Asks the service to drop what a low-latency server still knows of the stream, and waits
        // for the answer. False: nothing is asked.
        virtual bool CleanPublishState() = 0;
        virtual void Resend(bool currentLine) = 0;

    protected:
        ~IPublishDelegate() = default;
    };

    // The delegate owns the strategy.
    CPublishRetryStrategy(IPublishDelegate& delegate, std::function<bool()> canSwitchLine);

    void HandlePublishError();

private:
    void HandleNetTypeDidChange(int netType);
    void RetryPublish(bool currentLine);

    IPublishDelegate& m_delegate;
    const std::function<bool()> m_canSwitchLine;
};

}  // namespace VUMO::AV
