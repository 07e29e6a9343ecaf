// What recording costs, in CPU time:
//
//     record_streams_bench [STREAMS] [MBIT] [avertp]
//
// Takes 12 streams of 3 Mbit/s unless told otherwise, over RTMP or the service's own transport.
// Records the streams for 20 s in this process while as many "ffmpeg -c copy" record the same, and
// then lets a plain program read them and write what it reads. Takes two minutes.
#include <arpa/inet.h>
#include <fcntl.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/wait.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <functional>
#include <thread>

#include "engine/control/engine.h"
#include "engine/framework/engine_config.h"
#include "engine/framework/log.h"
#include "engine/modules/net-src/rtmp-src/flv_parser.h"
#include "service/media/transport_server.h"
#include "support/media_server.h"

namespace {

constexpr int kSeconds = 20;

// Totals so far, with voluntary and forced context switches added up. The cost of a stretch of
// work is the difference of two of these; what wait4 reports is one child's whole life and needs
// no subtraction.
struct Usage {
    explicit Usage(const rusage& u)
        : cpuSeconds(Seconds(u.ru_utime) + Seconds(u.ru_stime)),
          switches(u.ru_nvcsw + u.ru_nivcsw) {}
    explicit Usage(int who) : Usage(Get(who)) {}

    static double Seconds(const timeval& t) { return double(t.tv_sec) + double(t.tv_usec) / 1e6; }
    static rusage Get(int who) {
        rusage usage{};
        getrusage(who, &usage);
        return usage;
    }
    double cpuSeconds;
    long switches;
};

// From a line such as "VmRSS:  2048 kB", stod skips the blanks and stops at the unit, and 2048 /
// 1024 gives 2 MB. 0 when there is no such line.
double ResidentMb() {
    std::ifstream status("/proc/self/status");
    for (std::string line; std::getline(status, line);)
        if (line.starts_with("VmRSS:")) return std::stod(line.substr(6)) / 1024;
    return 0;
}

// In a process of its own, whose time doesn't count here. It ends with this one. Empty: it failed.
std::string ServeOverTransport(const std::string& clip) {
    int ports[2];
    if (pipe2(ports, O_CLOEXEC) != 0) return "";
    if (fork() == 0) {
        // The child never returns from here: it sends its port through the pipe and sleeps until
        // it is killed. _exit keeps it from running the exit handlers and flushing the output
        // buffers it got from the parent.
        prctl(PR_SET_PDEATHSIG, SIGKILL);
        standin::TransportServer server;
        server.Start(standin::ReadClip(clip), {.isEndless = true});
        const int port = server.Port();
        if (write(ports[1], &port, sizeof port) == sizeof port) pause();
        _exit(1);
    }
    // While the parent held this end open, read would wait forever if the child died before
    // writing. Now it returns 0, and the result is empty.
    close(ports[1]);
    int port = 0;
    const bool serves = read(ports[0], &port, sizeof port) == sizeof port;
    close(ports[0]);
    return serves ? "avertp://127.0.0.1:" + std::to_string(port) + "/live/s" : "";
}

void Record(AVE::CEngine& engine, const test::MediaServer& server, const std::string& url,
            int channel) {
    const auto file = server.Dir().File("ours" + std::to_string(channel) + ".flv");
    // Asked for before the stream is played, so that the record doesn't miss its beginning.
    engine.StartRecord(channel, {.path = file});
    engine.StartPlay(url.c_str(), channel, nullptr, 0, nullptr);
}

// A listener passes port 0: the system picks a free one, and getsockname brings it back through
// address. A client passes the port to connect to. The queue of 64 has room for the 56 streams
// that main allows, which may all connect before the first accept. -1 when a step fails.
int Connection(bool listens, uint16_t* port) {
    const int fd = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_in address{
        .sin_family = AF_INET, .sin_port = htons(*port), .sin_addr = {htonl(INADDR_LOOPBACK)}};
    auto* any = reinterpret_cast<sockaddr*>(&address);
    socklen_t size = sizeof address;
    const bool ok = listens ? bind(fd, any, size) == 0 && listen(fd, 64) == 0 &&
                                  getsockname(fd, any, &size) == 0
                            : connect(fd, any, size) == 0;
    *port = ntohs(address.sin_port);
    return ok ? fd : -1;
}

// The tags of the clip at their time, to every connection.
void Send(const std::string& clip, const std::vector<int>& connections) {
    std::ifstream in(clip, std::ios::binary);
    std::vector<uint8_t> flv{std::istreambuf_iterator<char>(in), {}};
    const auto begin = std::chrono::steady_clock::now();
    // Serves as both data callbacks of the parser. Times are counted from begin and not from the
    // tag before, so delays don't add up. Tags after the first 20 s of the clip are passed over,
    // and MSG_NOSIGNAL makes a closed connection an error instead of a signal that ends the
    // process.
    const auto send = [&](const uint8_t* data, int size, uint32_t timeMs) {
        if (timeMs > kSeconds * 1000) return;
        std::this_thread::sleep_until(begin + std::chrono::milliseconds(timeMs));
        for (const int fd : connections) ::send(fd, data, size_t(size), MSG_NOSIGNAL);
    };
    AVE::CFlvParser(send, send, [](AVE::CFlvParser::Event) {}).Parse(flv.data(), int(flv.size()));
}

// A thread for each stream that reads what arrives, writes it, and knows nothing of it.
Usage RunPlainProgram(const test::MediaServer& server, const std::string& clip, int streams) {
    uint16_t port = 0;
    const int listener = Connection(true, &port);
    // The reading gets a process of its own so that wait4 can report its CPU time without that of
    // the sending, which stays here. The listener is open already, so the child can connect before
    // anything is accepted.
    const pid_t child = fork();
    if (child == 0) {
        std::vector<std::thread> threads;
        for (int i = 0; i < streams; ++i)
            threads.emplace_back([&server, i, port]() mutable {
                const int in = Connection(false, &port);
                const auto path = server.Dir().File("plain" + std::to_string(i));
                const int out = open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600);
                std::vector<char> buffer(64 << 10);
                ssize_t got;
                // recv returns 0 once the parent has closed the connection, which ends the thread.
                while ((got = recv(in, buffer.data(), buffer.size(), 0)) > 0)
                    if (write(out, buffer.data(), size_t(got)) != got) break;
            });
        for (auto& thread : threads) thread.join();
        _exit(0);
    }
    std::vector<int> connections;
    for (int i = 0; i < streams; ++i) {
        connections.push_back(accept4(listener, nullptr, nullptr, SOCK_CLOEXEC));
        const int on = 1;
        // Without this, small tags could be held back and gathered, and the readers would wake
        // less often.
        setsockopt(connections.back(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    }
    Send(clip, connections);
    // Has to come before wait4, as the readers go on until their connections close. These were
    // accepted after the fork, so the child has no copies that would keep them open.
    for (const int fd : connections) close(fd);
    close(listener);
    rusage usage{};
    wait4(child, nullptr, 0, &usage);
    return Usage(usage);
}

}  // namespace

int main(int argc, char** argv) {
    const int streams = argc > 1 ? std::atoi(argv[1]) : 12;
    const std::string rate = std::string(argc > 2 ? argv[2] : "3") + "M";
    // atof reads the 3 of "3M" and gives 0 for text without a number, which is refused.
    if (streams < 1 || streams > 56 || std::atof(rate.c_str()) <= 0) {
        std::fprintf(stderr, "usage: %s [STREAMS] [MBIT] [avertp]\n", argv[0]);
        return 2;
    }
    test::MediaServer server;
    if (!server.Start()) return 1;
    std::puts("encoding the stream");
    // One value for minimum, maximum and buffer, with nal-hrd=cbr, makes x264 fill up easy
    // pictures, so the stream really has the rate asked for. The 40 s leave room for the 8 s of
    // the first channel alone and the 20 s of all.
    const auto clip =
        server.MakeClip("clip.flv", {.seconds = kSeconds + 20,
                                     .width = 1280,
                                     .height = 720,
                                     .extra = {"-b:v", rate, "-minrate", rate, "-maxrate", rate,
                                               "-bufsize", rate, "-x264-params", "nal-hrd=cbr"}});
    if (clip.empty()) return 1;

    // Before there are other threads: it forks.
    std::printf("%d streams of %sbit/s for %d s\n", streams, rate.c_str(), kSeconds);
    const Usage plain = RunPlainProgram(server, clip, streams);
    const bool ownTransport = argc > 3 && argv[3] == std::string("avertp");
    const std::string url = ownTransport ? ServeOverTransport(clip) : server.RtmpUrl("s");
    if (url.empty()) return 1;

    AVE::SetLogCallback([](int, const char*) {});
    AVE::GetEngineConfig().SetConfig(("max_channels=" + std::to_string(streams)).c_str());
    AVE::CEngine* engine = AVE::CreateEngine();
    engine->Init();
    engine->Start(AVE::EngineMode::RecordOnly);
    // Needed with the other transport too, as ffmpeg reads over RTMP in both cases.
    auto feed = server.Publish(clip, "s");

    Record(*engine, server, url, 0);
    std::this_thread::sleep_for(std::chrono::seconds(8));
    // Holds what the engine needs once plus one stream. The later reading less this one, divided
    // by streams - 1, is the memory of a further stream.
    const double oneStreamMb = ResidentMb();

    const Usage childrenBefore(RUSAGE_CHILDREN);
    std::vector<test::ChildProcess> others;
    for (int i = 0; i < streams; ++i)
        others.emplace_back(
            std::vector<std::string>{"ffmpeg", "-v", "error", "-i", server.RtmpUrl("s"), "-t",
                                     std::to_string(kSeconds), "-c", "copy",
                                     server.Dir().File("ffmpeg" + std::to_string(i) + ".flv")},
            server.Dir().File("ffmpeg" + std::to_string(i) + ".log"));
    const Usage before(RUSAGE_SELF);  // forking them isn't part of a record
    for (int i = 1; i < streams; ++i) Record(*engine, server, url, i);
    std::this_thread::sleep_for(std::chrono::seconds(kSeconds));
    const Usage after(RUSAGE_SELF);
    const double allStreamsMb = ResidentMb();
    // Their time appears in RUSAGE_CHILDREN only after this; childrenBefore takes out the plain
    // program, which ended earlier.
    for (auto& ffmpeg : others) ffmpeg.Wait();
    const double ffmpegCpu = Usage(RUSAGE_CHILDREN).cpuSeconds - childrenBefore.cpuSeconds;

    engine->Stop();
    AVE::DestroyEngine(engine);
    const double cpu = after.cpuSeconds - before.cpuSeconds;
    std::printf("this library:   %5.2f s of CPU, %4.1f %% of ffmpeg's, %ld context switches/s", cpu,
                100 * cpu / ffmpegCpu, (after.switches - before.switches) / kSeconds);
    if (streams > 1)
        std::printf(", %.1f MB for each further stream",
                    (allStreamsMb - oneStreamMb) / (streams - 1));
    std::printf("\nplain program:  %5.2f s of CPU\nffmpeg:         %5.2f s of CPU\n",
                plain.cpuSeconds, ffmpegCpu);
}
