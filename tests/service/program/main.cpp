// Runs the stand-in of the service until it is interrupted.
//     service-standin [--port N] [--app-id N] [--sign TEXT] [--init FILE] [--route FILE]
//                     [--certificates FILE]
// Point the library at it with SetConfig("init_domain_name=127.0.0.1:PORT") before InitSDK.

#include <csignal>
#include <cstdio>
#include <fstream>
#include <iterator>
#include <map>
#include <string>

#include "service/library_secrets.h"
#include "service/service_standin.h"

namespace {

std::string ReadFile(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    if (!file) fprintf(stderr, "cannot read %s\n", path.c_str());
    return {std::istreambuf_iterator<char>(file), {}};
}

}  // namespace

int main(int argc, char** argv) {
    std::map<std::string, std::string> options{
        {"--port", "8800"},
        {"--app-id", "1"},
        {"--sign", "0123456789abcdef0123456789abcdef"},
        {"--init", ""},
        {"--route", ""},
        {"--certificates", ""},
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

    standin::ServiceStandin service(standin::SecretsOfLibrary(
        uint32_t(std::stoul(options["--app-id"])), options["--sign"]));
    if (!options["--init"].empty()) service.config.SetInit(ReadFile(options["--init"]));
    if (!options["--route"].empty()) service.config.SetRoute(ReadFile(options["--route"]));
    if (!options["--certificates"].empty())
        service.config.SetCertificates(ReadFile(options["--certificates"]));
    if (!service.Start(std::stoi(options["--port"]))) {
        fprintf(stderr, "port %s is taken\n", options["--port"].c_str());
        return 1;
    }
    printf("%s\n", service.http.Url().c_str());
    fflush(stdout);

    int signal = 0;
    sigwait(&signals, &signal);
    return 0;
}
