// The configuration endpoints: initialisation data and route data.
#pragma once

#include <atomic>
#include <mutex>
#include <string>

#include "service/cipher.h"
#include "service/http_table.h"

namespace standin {

class ConfigService {
public:
    // Adds its paths to the table for the application of the secrets.
    ConfigService(HttpTable& http, const Secrets& secrets);

    // Plain texts; they are enciphered for every answer.
    void SetInit(const std::string& json);
    bool HasInit();
    void SetRoute(const std::string& json);

    // The library asks for both at once. Where the route data hold the addresses of the service's
    // host names, they have to be there first.
    void AnswerInitAfterRoute() { m_isRouteFirst = true; }

    // Answers the initialisation and route queries as given, without enciphering.
    void SetRawInit(const std::string& body);

    // Initialisation data that send every request to the given server, over plain HTTP.
    static std::string DefaultInit(const std::string& host);

    std::string InitPath(bool test = false) const;
    std::string RoutePath(bool test = false) const;

private:
    std::string Path(bool test, const std::string& business, const std::string& name) const;
    Answer Serve(const std::string& text);

    const Secrets m_secrets;
    std::atomic<bool> m_isRouteFirst{false};
    std::atomic<bool> m_wasRouteAsked{false};
    std::mutex m_mutex;
    std::string m_init;
    std::string m_rawInit;
    std::string m_route = "{}";
};

}  // namespace standin
