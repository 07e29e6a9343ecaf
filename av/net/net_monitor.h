// The AV layer's view of the network: its type, and whether servers can be reached. A server is
// always on a wired network, so the type is reported once, by Start(). Any thread may ask for a
// detection; its result comes on "mt".
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "av/net/net_detector.h"
#include "tivora/av_types.h"

namespace VUMO::BASE {

class NetMonitor {
public:
    static std::shared_ptr<NetMonitor> Create();

    NetMonitor();
    virtual ~NetMonitor();
    virtual int Init() = 0;
    virtual int Uninit() = 0;
    virtual int Start() = 0;
    virtual int Stop() = 0;

    void SetNetChangedDelegate(std::function<void(VUMO::AV::VUMONetType)> delegate);
    void SetNetDetectServer(const std::vector<NetDetectServer>& servers);
    // Null request: the next configured server.
    bool StartDetect(const NetDetectRequest* request, const NetDetectHandler& done);

protected:
    std::function<void(VUMO::AV::VUMONetType)> m_netChanged;

private:
    std::shared_ptr<NetDetectorTcp> m_detector;
};

// The monitor of the AV implementation object. Null without one. Any thread.
NetMonitor* GetNetMonitor();

}  // namespace VUMO::BASE
