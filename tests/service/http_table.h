// An HTTP server on loopback that answers from a table of paths and keeps every request.
// The handlers run on the server's threads; everything else may be called from any thread.
#pragma once

#include <chrono>
#include <condition_variable>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

namespace httplib {
class Server;
}

namespace standin {

struct Request {
    std::string method;
    std::string path;
    std::map<std::string, std::string> params;   // of the query
    std::map<std::string, std::string> headers;  // names in lower case
    std::map<std::string, std::string> files;    // parts of a multipart form, by field name
    std::string body;
};

struct Answer {
    int status = 200;
    std::string body;
    std::string type = "application/json";
};

class HttpTable {
public:
    using Handler = std::function<Answer(const Request&)>;

    HttpTable();
    ~HttpTable();

    // Replaces the entry of the same method and path. Paths not in the table get a 404.
    void On(const std::string& method, const std::string& path, Handler handler);
    void On(const std::string& method, const std::string& path, Answer answer);

    // From the next start on: serves https with the certificate and key in this file.
    void UseTls(const std::string& pemFile) { m_pemFile = pemFile; }
    // From the next start on: a connection stays open for a second after its answer.
    void KeepConnections() { m_requestsPerConnection = 100; }

    // False when the port is taken. 0 takes a free one; a stopped table can be started again.
    bool Start(int port = 0);
    void Stop();
    int Port() const { return m_port; }
    std::string Url() const;   // "http://127.0.0.1:PORT"
    std::string Host() const;  // "127.0.0.1:PORT"

    // Seconds that the "Date" header runs ahead of the local clock.
    void SetClockOffset(int seconds);

    std::vector<Request> Requests(const std::string& path = "") const;
    // Waits until the path was asked for that often. False on time-out.
    bool WaitFor(const std::string& path, size_t count,
                 std::chrono::milliseconds timeout = std::chrono::seconds(5)) const;
    void Forget();

private:
    Answer Find(const Request& request);

    std::unique_ptr<httplib::Server> m_server;
    std::thread m_thread;
    int m_port = 0;
    std::string m_pemFile;
    size_t m_requestsPerConnection = 1;

    mutable std::mutex m_mutex;
    mutable std::condition_variable m_arrived;
    std::map<std::pair<std::string, std::string>, Handler> m_table;
    std::vector<Request> m_requests;
    int m_clockOffset = 0;
};

// A server that accepts connections and never answers.
class SilentServer {
public:
    SilentServer();
    ~SilentServer();
    int Port() const { return m_port; }

private:
    int m_fd = -1;
    int m_port = 0;
};

}  // namespace standin
