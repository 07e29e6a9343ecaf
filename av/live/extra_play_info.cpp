/*
 * Creates, fills and frees a plain record of play parameters and of RTMP and FLV addresses,
 * through free functions on a raw pointer. The caller owns what the create function returns until
 * it hands it to the destroy function. A setter that gets a null record or a null text logs the
 * call and changes nothing.
 */
#include "av/live/extra_play_info.h"

#include "av/net/log_url.h"
#include "base/log.h"

static constexpr char kTag[] = "unnamed";

// Parameters and URLs may carry access tokens, so the log names only what comes before the "?".

VumoStreamExtraPlayInfo* vumo_stream_extra_info_create(void) {
    auto* info = new VumoStreamExtraPlayInfo;
    TV_LOG(ESYSLOG_NOTICE, "[vumo_stream_extra_info_create] %p", static_cast<void*>(info));
    return info;
}

void vumo_stream_extra_info_destroy(VumoStreamExtraPlayInfo* info) {
    TV_LOG(ESYSLOG_NOTICE, "[vumo_stream_extra_info_destroy] %p", static_cast<void*>(info));
    delete info;
}

void vumo_stream_extra_info_set_params(VumoStreamExtraPlayInfo* info, const char* params) {
    TV_LOG(ESYSLOG_NOTICE, "[vumo_stream_extra_info_set_params] %p, %s", static_cast<void*>(info),
           LogParams(params ? params : ""));
    // A second call replaces the text, while the two URL functions append: their entries keep the
    // order of the calls, and duplicates stay.
    if (info && params) info->params = params;
}

void vumo_stream_extra_info_add_rtmp_url(VumoStreamExtraPlayInfo* info, const char* url) {
    TV_LOG(ESYSLOG_NOTICE, "[vumo_stream_extra_info_add_rtmp_url] %p, %s", static_cast<void*>(info),
           LogUrl(url ? url : "").c_str());
    if (info && url) info->rtmpUrls.emplace_back(url);
}

void vumo_stream_extra_info_add_flv_url(VumoStreamExtraPlayInfo* info, const char* url) {
    TV_LOG(ESYSLOG_NOTICE, "[vumo_stream_extra_info_add_flv_url] %p, %s", static_cast<void*>(info),
           LogUrl(url ? url : "").c_str());
    if (info && url) info->flvUrls.emplace_back(url);
}
