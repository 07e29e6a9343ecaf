// Publishing: what the AV layer reports of it goes to the application. Any thread.
#pragma once

#include "facade/callback_center.h"
#include "facade/main_task.h"

namespace VUMO::TIVORA {

class Publisher {
public:
    Publisher(MainTask& main, CallbackCenter& callbacks) : m_main(main), m_callbacks(callbacks) {}

    void OnQuality(const char* streamID, const AV::PublishQuality& quality);
    void OnCaptureSize(AV::PublishChannelIndex index, int width, int height);
    void OnMixStream(const AV::VumoMixStreamResult& result, const char* mixStreamID, int seq);
    void OnChannelNotify(void* value, AV::PublishChannelIndex index);
    void OnPassThroughNotify(void* a, void* b, void* c, void* d);

private:
    MainTask& m_main;
    CallbackCenter& m_callbacks;
};

}  // namespace VUMO::TIVORA
