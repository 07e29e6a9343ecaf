#include "service/http_table.h"

#include <httplib.h>

#include <algorithm>
#include <ctime>

namespace standin {

namespace {

std::string DateHeader(int offset) {
    const time_t now = time(nullptr) + offset;
    tm utc{};
    gmtime_r(&now, &utc);
    char text[64];
    strftime(text, sizeof text, "%a, %d %b %Y %H:%M:%S GMT", &utc);
    return text;
}

// Read piece by piece, since the server library itself refuses form bodies above 8 KiB.
std::string ReadBody(const httplib::ContentReader& reader) {
    std::string body;
    reader([&](const char* data, size_t size) { return body.append(data, size), true; });
    return body;
}

void ReadParts(const httplib::ContentReader& reader, httplib::MultipartFormDataMap& files) {
    auto part = files.end();
    reader(
        [&](const httplib::MultipartFormData& head) {
            part = files.emplace(head.name, head);
            return true;
        },
        [&](const char* data, size_t size) {
            part->second.content.append(data, size);
            return true;
        });
}

Request Convert(const httplib::Request& from) {
    Request to{.method = from.method, .path = from.path, .body = from.body};
    to.params.insert(from.params.begin(), from.params.end());
    for (const auto& [name, value] : from.headers) {
        std::string lower = name;
        std::transform(lower.begin(), lower.end(), lower.begin(), ::tolower);
        to.headers[lower] = value;
    }
    for (const auto& [name, part] : from.files) to.files[name] = part.content;
    return to;
}

}  // namespace

HttpTable::HttpTable() = default;

HttpTable::~HttpTable() {
    Stop();
}

void HttpTable::On(const std::string& method, const std::string& path, Handler handler) {
    std::lock_guard lock(m_mutex);
    m_table[{method, path}] = std::move(handler);
}

void HttpTable::On(const std::string& method, const std::string& path, Answer answer) {
    On(method, path, [answer = std::move(answer)](const Request&) { return answer; });
}

bool HttpTable::Start(int port) {
    Stop();
    if (m_pemFile.empty()) {
        m_server = std::make_unique<httplib::Server>();
    } else {
        m_server = std::make_unique<httplib::SSLServer>(m_pemFile.c_str(), m_pemFile.c_str());
    }
    // Without SO_REUSEPORT, so that a taken port is an error and not a second listener.
    m_server->set_socket_options([](int fd) {
        const int yes = 1;
        setsockopt(fd, SOL_SOCKET, SO_REUSEADDR, &yes, sizeof yes);
    });
    // Stop() waits for clients that are connected and idle.
    m_server->set_keep_alive_max_count(m_requestsPerConnection);
    m_server->set_keep_alive_timeout(1);
    m_server->set_read_timeout(1);

    const auto handle = [this](const httplib::Request& from, httplib::Response& to) {
        const Request request = Convert(from);
        const Answer answer = Find(request);
        to.status = answer.status;
        to.set_content(answer.body, answer.type.c_str());
        {
            std::lock_guard lock(m_mutex);
            to.set_header("Date", DateHeader(m_clockOffset));
            m_requests.push_back(request);
        }
        m_arrived.notify_all();
    };
    m_server->Get(".*", handle);
    m_server->Post(".*", [handle](const httplib::Request& from, httplib::Response& to,
                                  const httplib::ContentReader& reader) {
        httplib::Request whole = from;
        if (from.is_multipart_form_data()) {
            ReadParts(reader, whole.files);
        } else {
            whole.body = ReadBody(reader);
        }
        handle(whole, to);
    });

    if (port == 0) {
        m_port = m_server->bind_to_any_port("127.0.0.1");
        if (m_port <= 0) return false;
    } else {
        if (!m_server->bind_to_port("127.0.0.1", port)) return false;
        m_port = port;
    }
    m_thread = std::thread([server = m_server.get()] { server->listen_after_bind(); });
    while (!m_server->is_running()) std::this_thread::yield();
    return true;
}

void HttpTable::Stop() {
    if (m_server) m_server->stop();
    if (m_thread.joinable()) m_thread.join();
    m_server.reset();
}

std::string HttpTable::Host() const {
    return "127.0.0.1:" + std::to_string(m_port);
}
std::string HttpTable::Url() const {
    return "http://" + Host();
}

void HttpTable::SetClockOffset(int seconds) {
    std::lock_guard lock(m_mutex);
    m_clockOffset = seconds;
}

Answer HttpTable::Find(const Request& request) {
    Handler handler;
    {
        std::lock_guard lock(m_mutex);
        const auto found = m_table.find({request.method, request.path});
        if (found == m_table.end()) return {.status = 404, .body = "{\"code\":404}"};
        handler = found->second;
    }
    return handler(request);
}

std::vector<Request> HttpTable::Requests(const std::string& path) const {
    std::lock_guard lock(m_mutex);
    if (path.empty()) return m_requests;
    std::vector<Request> matching;
    std::copy_if(m_requests.begin(), m_requests.end(), std::back_inserter(matching),
                 [&](const Request& request) { return request.path == path; });
    return matching;
}

bool HttpTable::WaitFor(const std::string& path, size_t count,
                        std::chrono::milliseconds timeout) const {
    std::unique_lock lock(m_mutex);
    return m_arrived.wait_for(lock, timeout, [&] {
        return size_t(std::count_if(m_requests.begin(), m_requests.end(),
                                    [&](const Request& r) { return r.path == path; })) >= count;
    });
}

void HttpTable::Forget() {
    std::lock_guard lock(m_mutex);
    m_requests.clear();
}

SilentServer::SilentServer() {
    // The kernel completes the connections of the backlog; nobody ever reads them.
    m_fd = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t length = sizeof address;
    bind(m_fd, reinterpret_cast<sockaddr*>(&address), length);
    listen(m_fd, 64);
    getsockname(m_fd, reinterpret_cast<sockaddr*>(&address), &length);
    m_port = ntohs(address.sin_port);
}

SilentServer::~SilentServer() {
    close(m_fd);
}

}  // namespace standin
