// A real media server and its feeds: nginx (RTMP and plain files over HTTP) and ffmpeg.
//
//   test::MediaServer server;                       // own free ports, own temporary folder
//   ASSERT_TRUE(server.Start());
//   const auto clip = server.MakeClip("a.flv", {.seconds = 2});
//   play(server.RtmpUrl("a"));                      // a player may wait for its stream
//   auto feed = server.Publish(clip, "a");          // ends with the clip
//   play(server.HttpUrl("a.flv"));                  // the same file as one HTTP answer
//   test::ProbePackets(clip)                        // what a player should have received
#pragma once

#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>
#include <vector>

#include "support/child_process.h"

namespace test {

// A folder that goes away with the object.
class TempDir {
public:
    TempDir() {
        std::string name = (std::filesystem::temp_directory_path() / "tivora-XXXXXX").string();
        if (mkdtemp(name.data())) m_path = name;
    }
    ~TempDir() {
        std::error_code ignored;
        if (!m_path.empty()) std::filesystem::remove_all(m_path, ignored);
    }
    TempDir(const TempDir&) = delete;
    TempDir& operator=(const TempDir&) = delete;
    const std::string& Path() const { return m_path; }
    std::string File(const std::string& name) const { return m_path + "/" + name; }

private:
    std::string m_path;
};

// A port that nobody listened on a moment ago.
inline int FreePort() {
    const int fd = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_in addr{.sin_family = AF_INET, .sin_port = 0, .sin_addr = {htonl(INADDR_LOOPBACK)}};
    socklen_t len = sizeof addr;
    bind(fd, reinterpret_cast<sockaddr*>(&addr), sizeof addr);
    getsockname(fd, reinterpret_cast<sockaddr*>(&addr), &len);
    close(fd);
    return ntohs(addr.sin_port);
}

// True as soon as something accepts on the port.
inline bool WaitForPort(int port, std::chrono::milliseconds timeout = std::chrono::seconds(5)) {
    const auto end = std::chrono::steady_clock::now() + timeout;
    do {
        const int fd = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
        sockaddr_in addr{.sin_family = AF_INET,
                         .sin_port = htons(static_cast<uint16_t>(port)),
                         .sin_addr = {htonl(INADDR_LOOPBACK)}};
        const bool up = connect(fd, reinterpret_cast<sockaddr*>(&addr), sizeof addr) == 0;
        close(fd);
        if (up) return true;
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    } while (std::chrono::steady_clock::now() < end);
    return false;
}

// The same without connecting, for servers that serve one connection only.
inline bool WaitForListener(int port, std::chrono::milliseconds timeout = std::chrono::seconds(5)) {
    char want[16];
    snprintf(want, sizeof want, ":%04X ", port);
    const auto end = std::chrono::steady_clock::now() + timeout;
    do {
        std::ifstream table("/proc/net/tcp");
        for (std::string line; std::getline(table, line);) {
            // "sl: local:port remote:port state"; 0A is listening.
            if (line.find(want) < 20 && line.find(":0000 0A ") != std::string::npos) return true;
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    } while (std::chrono::steady_clock::now() < end);
    return false;
}

struct Packet {
    bool video = false;
    int64_t ptsMs = 0;
    int64_t dtsMs = 0;
    int size = 0;
    bool key = false;
    bool operator==(const Packet&) const = default;
};

// The packets of a file in file order, as ffprobe reads them.
inline std::vector<Packet> ProbePackets(const std::string& file) {
    std::vector<Packet> out;
    const std::string cmd =
        "ffprobe -v error -show_entries packet=codec_type,pts_time,dts_time,size,flags "
        "-of compact=p=0:nk=0 '" +
        file + "'";
    FILE* pipe = popen(cmd.c_str(), "r");
    if (!pipe) return out;
    char line[512];
    while (fgets(line, sizeof line, pipe)) {
        Packet p;
        std::stringstream fields(line);
        for (std::string f; std::getline(fields, f, '|');) {
            const auto eq = f.find('=');
            const std::string key = f.substr(0, eq), value = f.substr(eq + 1);
            const auto ms = [&] { return std::llround(std::atof(value.c_str()) * 1000); };
            if (key == "codec_type") p.video = value.starts_with("video");
            if (key == "pts_time") p.ptsMs = ms();
            if (key == "dts_time") p.dtsMs = ms();
            if (key == "size") p.size = std::atoi(value.c_str());
            if (key == "flags") p.key = value[0] == 'K';
        }
        out.push_back(p);
    }
    pclose(pipe);
    return out;
}

struct ClipOptions {
    double seconds = 2;
    int width = 320, height = 180, fps = 25, gop = 25, bFrames = 0;
    int sampleRate = 44100, channels = 2;
    std::string videoCodec = "libx264";  // "" for none
    std::string audioCodec = "aac";      // "libmp3lame", "" for none
    std::vector<std::string> extra;      // further output options
};

class MediaServer {
public:
    // Starts nginx. False: it did not come up; Log() tells why.
    bool Start() {
        // Another test may take a free port first.
        for (int attempt = 0; attempt < 3; ++attempt)
            if (StartOnce()) return true;
        return false;
    }
    // The same server again after Stop(), on its old ports.
    bool Restart() {
        m_nginx = ChildProcess(
            {"/usr/sbin/nginx", "-p", m_dir.Path(), "-c", m_dir.File("nginx.conf"), "-e", "stderr"},
            m_dir.File("nginx.log"));
        return WaitForPort(m_rtmpPort) && WaitForPort(m_httpPort) && m_nginx.Running();
    }
    void Stop() { m_nginx.Stop(); }
    void Signal(int signal) { m_nginx.Signal(signal); }

    int RtmpPort() const { return m_rtmpPort; }
    int HttpPort() const { return m_httpPort; }
    std::string RtmpUrl(const std::string& stream) const {
        return "rtmp://127.0.0.1:" + std::to_string(m_rtmpPort) + "/live/" + stream;
    }
    // For files in www/, where MakeClip puts its clips.
    std::string HttpUrl(const std::string& file) const {
        return "http://127.0.0.1:" + std::to_string(m_httpPort) + "/live/" + file;
    }
    const TempDir& Dir() const { return m_dir; }
    std::string Log(const std::string& name = "nginx.log") const {
        std::ifstream in(m_dir.File(name));
        return {std::istreambuf_iterator<char>(in), {}};
    }

    // Encodes a moving test picture with a tone. Returns the file's path, "" when it failed.
    std::string MakeClip(const std::string& name, const ClipOptions& o = {}) const {
        std::filesystem::create_directories(m_dir.File("www"));
        const std::string path = m_dir.File("www/" + name), time = std::to_string(o.seconds);
        std::vector<std::string> args{"ffmpeg", "-y", "-v", "error"};
        const auto add = [&](std::vector<std::string> more) {
            args.insert(args.end(), more.begin(), more.end());
        };
        if (!o.videoCodec.empty())
            add({"-f", "lavfi", "-i",
                 "testsrc2=s=" + std::to_string(o.width) + "x" + std::to_string(o.height) +
                     ":r=" + std::to_string(o.fps) + ":d=" + time});
        if (!o.audioCodec.empty())
            add({"-f", "lavfi", "-i",
                 "sine=f=440:r=" + std::to_string(o.sampleRate) + ":d=" + time});
        if (!o.videoCodec.empty())
            add({"-c:v", o.videoCodec, "-preset", "ultrafast", "-pix_fmt", "yuv420p", "-g",
                 std::to_string(o.gop), "-bf", std::to_string(o.bFrames)});
        if (!o.audioCodec.empty())
            add({"-c:a", o.audioCodec, "-b:a", "64k", "-ac", std::to_string(o.channels)});
        add(o.extra);
        add({path});
        ChildProcess ffmpeg(args, m_dir.File(name + ".encode.log"));
        return ffmpeg.Wait() == 0 ? path : "";
    }

    // Feeds a file to RtmpUrl(stream), at `speed` times its own pace, and ends with the file.
    ChildProcess Publish(const std::string& file, const std::string& stream, double speed = 1,
                         const std::vector<std::string>& outputOptions = {}) const {
        std::vector<std::string> args{"ffmpeg", "-v", "warning", "-readrate", std::to_string(speed),
                                      "-i",     file, "-c",      "copy"};
        args.insert(args.end(), outputOptions.begin(), outputOptions.end());
        for (const std::string& a : {std::string("-f"), std::string("flv"), RtmpUrl(stream)})
            args.push_back(a);
        return ChildProcess(args, m_dir.File(stream + ".publish.log"));
    }

    // ffmpeg as an HTTP server that sends the file once, chunked, to the first who connects.
    // The URL is http://127.0.0.1:PORT/live/s.flv.
    ChildProcess ServeOnce(const std::string& file, int port, double speed = 1) const {
        ChildProcess ffmpeg({"ffmpeg", "-v", "warning", "-readrate", std::to_string(speed), "-i",
                             file, "-c", "copy", "-listen", "1", "-f", "flv",
                             "http://127.0.0.1:" + std::to_string(port) + "/live/s.flv"},
                            m_dir.File("serve.log"));
        WaitForListener(port);
        return ffmpeg;
    }

private:
    bool StartOnce() {
        m_rtmpPort = FreePort();
        do m_httpPort = FreePort();
        while (m_httpPort == m_rtmpPort);
        std::filesystem::create_directories(m_dir.File("www"));
        std::ofstream(m_dir.File("nginx.conf"))
            << "load_module /usr/lib/nginx/modules/ngx_rtmp_module.so;\n"
               "daemon off;\nmaster_process off;\npid nginx.pid;\nerror_log stderr notice;\n"
               "events { worker_connections 256; }\n"
               "rtmp { server { listen 127.0.0.1:"
            << m_rtmpPort
            << "; chunk_size 4096;\n"
               "  application live { live on; allow play all; allow publish all; } } }\n"
               "http { access_log off;\n"
               "  client_body_temp_path tmp; proxy_temp_path tmp; fastcgi_temp_path tmp;\n"
               "  uwsgi_temp_path tmp; scgi_temp_path tmp;\n"
               "  server { listen 127.0.0.1:"
            << m_httpPort << "; location /live/ { alias " << m_dir.File("www") << "/; } } }\n";
        return Restart();
    }
    TempDir m_dir;
    ChildProcess m_nginx;
    int m_rtmpPort = 0;
    int m_httpPort = 0;
};

}  // namespace test
