// A stand-in of the service that the library talks to, for tests and the demo: one HTTP server on
// loopback with all the service's endpoints, and the push server beside it. Each group of endpoints
// is a class of its own; add a new one as a member here.
#pragma once

#include "service/cipher.h"
#include "service/config_service.h"
#include "service/dispatch_service.h"
#include "service/http_table.h"
#include "service/live_service.h"
#include "service/push_server.h"
#include "service/report_service.h"
#include "service/room_service.h"
#include "service/talk_service.h"

namespace standin {

class ServiceStandin {
public:
    explicit ServiceStandin(const Secrets& secrets)
        : config(http, secrets),
          dispatch(http),
          report(http, secrets),
          live(http, secrets),
          room(http, secrets, push),
          talk(room),
          m_appId(std::to_string(secrets.appId)) {}
    // The handlers use the services below the table, so the server ends first.
    ~ServiceStandin() { http.Stop(); }

    // Starts to answer, with initialisation data that lead back to this server unless the test
    // has set others. The same port again brings a stopped service back.
    bool Start(int port = 0) {
        if (!push.Start() || !http.Start(port)) return false;
        if (!config.HasInit()) config.SetInit(ConfigService::DefaultInit(http.Host()));
        return true;
    }
    // For programs that use the whole library, once started: the service's host names, which carry
    // the application's number, all lead here. With a port, this is the backup of a main server
    // there.
    void ServeHostNames(int mainPort = 0) {
        std::string maps, domains;
        const auto add = [&](const std::string& domain, int port) {
            for (const char* name : {"live%-api", "live%-hb", "live%-report", "room%-api"}) {
                std::string host = name;
                host.replace(host.find('%'), 1, m_appId);
                maps += (maps.empty() ? "" : ",") + (R"({"domain":")" + host) + "." + domain +
                        R"(","ips":["127.0.0.1"]})";
            }
            domains +=
                (domains.empty() ? "\"" : ",\"") + domain + ":" + std::to_string(port) + "\"";
        };
        if (mainPort) add("main.test", mainPort);
        add("service.test", http.Port());
        config.SetRoute(R"({"domain_maps":[)" + maps + "]}");
        config.SetInit(R"({"online":1,"init_timeout":3600,"default_http":1,"media_network":{},)"
                       R"("flexible_domain":")" +
                       http.Host() + R"(","domain":[)" + domains + "]}");
        config.AnswerInitAfterRoute();
    }

    // One half alone can be stopped too, and started again: push keeps its port by itself.
    void Stop() {
        http.Stop();
        push.Stop();
    }

    HttpTable http;
    PushServer push;
    ConfigService config;
    DispatchService dispatch;
    ReportService report;
    LiveService live;
    RoomService room;
    TalkService talk;

private:
    const std::string m_appId;
};

}  // namespace standin
