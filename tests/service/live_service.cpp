/*
 * Answers the calls of a live-stream service with one kind of JSON reply, whatever the path. The
 * constructor enters a handler for each path in the HTTP table; a request then goes through Serve
 * to Make, which deciphers the body, echoes some members and lists the current streams. Handlers
 * run on the server's threads, so the list and its version are guarded by a mutex, and the other
 * settings are atomics.
 */
#include "service/live_service.h"

#include <rapidjson/document.h>
#include <rapidjson/stringbuffer.h>
#include <rapidjson/writer.h>

#include <chrono>
#include <thread>
#include <utility>

namespace standin {

LiveService::LiveService(HttpTable& http, const Secrets& secrets)
    : m_http(http), m_secrets(secrets) {
    // The handlers keep this, so the service must outlive the last request that the table answers.
    for (const char* path :
         {"/hb/get", "/anchor/hb", "/anchor/login", "/anchor/logout", "/stream/stop"})
        http.On("POST", path, [this](const Request& request) { return Serve(request); });
}

void LiveService::SetStreams(std::vector<LiveStream> streams) {
    // List and version change under one lock, so no answer pairs a new list with an old number.
    // The version rises even when the list is the same.
    std::lock_guard lock(m_mutex);
    m_streams = std::move(streams);
    ++m_version;
}

std::vector<std::string> LiveService::Requests(const std::string& path) const {
    // A body that can't be deciphered gives an empty text, so the positions still match those of
    // the table's requests.
    std::vector<std::string> texts;
    for (const Request& request : m_http.Requests(path))
        texts.push_back(DecipherBody(request.body, m_secrets).value_or(""));
    return texts;
}

Answer LiveService::Serve(const Request& request) {
    Answer answer = Make(request);
    // The wait comes after Make has released the lock, so a slow answer holds up neither
    // SetStreams nor other requests.
    std::this_thread::sleep_for(std::chrono::milliseconds(m_delayMs));
    return answer;
}

Answer LiveService::Make(const Request& request) {
    const auto text = DecipherBody(request.body, m_secrets);
    rapidjson::Document call;
    if (!text || call.Parse(text->c_str()).HasParseError() || !call.IsObject())
        return {.status = 400, .body = R"({"code":2,"message":"not readable"})"};
    // A member that is missing or no string reads as empty, so the writers below always get a
    // valid text.
    const auto member = [&](const char* name) {
        return call.HasMember(name) && call[name].IsString() ? call[name].GetString() : "";
    };

    std::lock_guard lock(m_mutex);
    rapidjson::StringBuffer buffer;
    rapidjson::Writer<rapidjson::StringBuffer> json(buffer);
    const auto addUrls = [&](const char* name, const std::vector<std::string>& urls) {
        json.Key(name);
        json.StartArray();
        for (const auto& url : urls) json.String(url.c_str());
        json.EndArray();
    };
    json.StartObject();
    json.Key("code");
    json.Int(m_code);
    json.Key("message");
    json.String(m_code == 0 ? "success" : "refused");
    json.Key("data");
    json.StartObject();
    for (const char* echoed : {"id_name", "live_channel", "stream_id"}) {
        json.Key(echoed);
        json.String(member(echoed));
    }
    if (request.path == "/anchor/login") {
        json.Key("stream_alias");
        json.String(member("stream_id"));
        json.Key("publish_url");
        json.String((std::string("rtmp://127.0.0.1/live/") + member("stream_id")).c_str());
        addUrls("publish_ips", {"127.0.0.2"});
        json.Key("hb_type");  // the anchor shall keep alive, at his own pace
        // 23 is the exact length of this text and must change with it, as RawValue copies that
        // many characters.
        json.RawValue(R"({"type":1,"interval":0})", 23, rapidjson::kObjectType);
    }
    json.Key("live_id");
    json.Int(request.path == "/anchor/login" ? 7 : m_streams.empty() ? 0 : m_listedLive.load());
    json.Key("tid");
    json.Int(m_version);
    json.Key("play_tid");
    json.Int(m_version);
    json.Key("play");
    json.StartArray();
    for (const LiveStream& stream : m_streams) {
        json.StartObject();
        json.Key("stream_alias");
        json.String(stream.alias.c_str());
        addUrls("rtmp_url", stream.rtmpUrls);
        addUrls("hdl_url", stream.flvUrls);
        addUrls("lm_pull_url", stream.ultraUrls);
        json.EndObject();
    }
    json.EndArray();
    json.EndObject();
    json.EndObject();
    return {.body = buffer.GetString()};
}

}  // namespace standin
