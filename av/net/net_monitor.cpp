/*
 * Reports the network type to a delegate and passes detection requests on to a NetDetectorTcp. The
 * monitor created here watches nothing: Start reports a wired line once, the other life-cycle
 * calls only log. Work on the detector is sent to the main task with its own shared pointer and
 * copied arguments, so it doesn't depend on the monitor or the caller's data.
 */
#include "av/net/net_monitor.h"

#include "av/settings/av_context.h"
#include "av/settings/task_runner.h"
#include "base/log.h"

namespace VUMO::BASE {
namespace {

constexpr char kTag[] = "NetMonitor";

class NetMonitorLINUX : public NetMonitor {
public:
    int Init() override { return Log("Init"); }
    int Uninit() override { return Log("Uninit"); }
    int Stop() override { return Log("Stop"); }
    int Start() override {
        Log("Start");
        // Called directly on Start's thread. A delegate set later gets no report until Start is
        // called again.
        if (m_netChanged) m_netChanged(VUMO::AV::kNetLine);
        return 0;
    }

private:
    static int Log(const char* name) {
        TV_LOG(ESYSLOG_NOTICE, "[NetMonitorLINUX::%s] empty impl", name);
        return 0;
    }
};

}  // namespace

std::shared_ptr<NetMonitor> NetMonitor::Create() {
    vumolog_print(1, ESYSLOG_WARNING, "Impl", __LINE__, "[NetMonitor::Create] NetMonitorLINUX");
    return std::make_shared<NetMonitorLINUX>();
}

// Has to be a shared_ptr, because the detector takes weak_from_this for its look-ups.
NetMonitor::NetMonitor() : m_detector(std::make_shared<NetDetectorTcp>()) {}

// The detector's sockets belong to "mt" and have to end there.
NetMonitor::~NetMonitor() {
    VUMO::AV::RunOnMainTask([detector = std::move(m_detector)]() mutable { detector.reset(); });
}

void NetMonitor::SetNetChangedDelegate(std::function<void(VUMO::AV::VUMONetType)> delegate) {
    TV_LOG(ESYSLOG_NOTICE, "[NetMonitor::SetNetChangedDelegate] %p", static_cast<void*>(&delegate));
    m_netChanged = std::move(delegate);
}

void NetMonitor::SetNetDetectServer(const std::vector<NetDetectServer>& servers) {
    VUMO::AV::RunOnMainTask(
        [detector = m_detector, servers] { detector->SetNetDetectServer(servers); });
}

bool NetMonitor::StartDetect(const NetDetectRequest* request, const NetDetectHandler& done) {
    VUMO::AV::RunOnMainTask([detector = m_detector,
                             request = request ? *request : NetDetectRequest{},
                             done] { detector->StartDetect(request, done); });
    // Says nothing about the server; the outcome comes through the handler.
    return true;
}

NetMonitor* GetNetMonitor() {
    return VUMO::AV::GetAVContext().netMonitor;
}

}  // namespace VUMO::BASE
