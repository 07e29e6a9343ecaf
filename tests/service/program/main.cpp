// Runs the stand-in of the service until it is interrupted.
//     service-standin [--port N] [--app-id N] [--sign TEXT] [--init FILE] [--route FILE]
// Prints its address. Port 0 takes a free one. Point the library at it with
// SetConfig("init_domain_name=127.0.0.1:PORT") before InitSDK.
//
// Reads what happens in its rooms from the standard input:
//     add ROOM STREAM RTMP-URL
//     remove ROOM STREAM

#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <fstream>
#include <iostream>
#include <iterator>
#include <map>
#include <sstream>
#include <string>
#include <thread>
#include <vector>

#include "service/library_secrets.h"
#include "service/service_standin.h"

namespace {

std::string ReadFile(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    if (!file) fprintf(stderr, "cannot read %s\n", path.c_str());
    return {std::istreambuf_iterator<char>(file), {}};
}

// Until the input ends.
void ReadCommands(standin::ServiceStandin& service) {
    std::map<std::string, std::string> urls;  // by stream
    const auto showStreams = [&] {
        std::vector<standin::LiveStream> streams;
        for (const auto& [id, url] : urls) streams.push_back({.alias = id, .rtmpUrls = {url}});
        service.live.SetStreams(streams);
    };
    for (std::string line; std::getline(std::cin, line);) {
        std::istringstream words(line);
        std::string command, room, stream, url;
        words >> command >> room >> stream >> url;
        if (command == "add" && !url.empty()) {
            urls[stream] = url;
            showStreams();
            service.room.AddStream(room, {.userId = "user-of-" + stream, .streamId = stream});
        } else if (command == "remove" && !stream.empty()) {
            urls.erase(stream);
            showStreams();
            service.room.RemoveStream(room, stream);
        } else {
            fprintf(stderr, "not understood: %s\n", line.c_str());
        }
    }
}

}  // namespace

int main(int argc, char** argv) {
    std::map<std::string, std::string> options{
        {"--port", "8800"}, {"--app-id", "1"}, {"--sign", "0123456789abcdef0123456789abcdef"},
        {"--init", ""},     {"--route", ""},
    };
    for (int i = 1; i < argc; i += 2) {
        if (!options.count(argv[i]) || i + 1 == argc) {
            fprintf(stderr, "unknown option or missing value: %s\n", argv[i]);
            return 2;
        }
        options[argv[i]] = argv[i + 1];
    }

    // Blocked in every thread, so that only sigwait() below takes them.
    sigset_t signals;
    sigemptyset(&signals);
    sigaddset(&signals, SIGINT);
    sigaddset(&signals, SIGTERM);
    pthread_sigmask(SIG_BLOCK, &signals, nullptr);

    standin::ServiceStandin service(
        standin::SecretsOfLibrary(uint32_t(std::stoul(options["--app-id"])), options["--sign"]));
    if (!options["--init"].empty()) service.config.SetInit(ReadFile(options["--init"]));
    if (!options["--route"].empty()) service.config.SetRoute(ReadFile(options["--route"]));
    if (!service.Start(std::stoi(options["--port"]))) {
        fprintf(stderr, "port %s is taken\n", options["--port"].c_str());
        return 1;
    }
    if (options["--init"].empty()) service.ServeHostNames();
    printf("%s\n", service.http.Url().c_str());
    fflush(stdout);

    std::thread([&service] { ReadCommands(service); }).detach();
    int signal = 0;
    sigwait(&signals, &signal);
    _exit(0);  // the reader still waits for its input
}
