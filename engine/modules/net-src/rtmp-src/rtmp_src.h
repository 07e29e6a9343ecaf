// The source for RTMP and HTTP-FLV addresses.
#pragma once

#include <string>
#include <string_view>

#include "engine/framework/break_trace_processor.h"
#include "engine/framework/net_source.h"
#include "engine/modules/net-src/rtmp-src/flv_demuxer.h"
#include "engine/modules/net-src/rtmp-src/http_flv_client.h"
#include "engine/modules/net-src/rtmp-src/rtmp_client.h"

namespace AVE {

class CEngineContext;

// Plays one stream at a time. Never retries: a refused or lost connection ends the play, with an
// RtmpError or HttpFlvError as the reason, and the engine's user decides what follows.
class CRtmpSrc final : public CNetSource {
public:
    // The context may be null; with one, stream events are traced.
    CRtmpSrc(NetSourceStatus& status, const CEngineContext* context);
    ~CRtmpSrc() override { Stop(); }

    void SetChannelIndex(int32_t index) override;
    int SetOutputPin(int index, const ModulePin& pin) override;
    int Start(const char* url, const char* address, uint64_t userValue) override;
    int Stop() override;
    int ActivateStream(Medium medium, bool active, int layer) override;
    void DeliverNow() override;
    int GetPlayStatus(NetSourceReport& report, const DecodedVideoInfo& decoded) override;

private:
    void OnRtmpEvent(RtmpState state, RtmpError error);
    void OnHttpFlvEvent(HttpFlvState state, HttpFlvError error);
    void OnRedirect(std::string_view location);
    void BeginPlay(int32_t signal);
    void EndPlay(int reason);
    void EndStream();
    void Trace(TraceEvent::Type type);

    const CEngineContext* m_context;
    std::string m_url;
    uint64_t m_userValue = 0;

    CFlvDemuxer m_demuxer;
    CRtmpClient m_rtmp;  // the clients last: their threads use the rest
    CHttpFlvClient m_httpFlv;
};

}  // namespace AVE
