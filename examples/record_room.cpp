// Records every stream of a room, each into a file of its own, until the last one has left the room
// or Ctrl-C is pressed.
//     record_room [--room ID] [--user ID] [--output FOLDER] [--app-id N] [--sign TEXT]
//                 [--service HOST:PORT]

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <map>
#include <mutex>
#include <set>
#include <string>

#include "tivora/tivora.h"

using namespace VUMO;

namespace {

// The callbacks come one at a time, on a thread of the library's.
class RoomRecorder : public TIVORA::ICallback {
public:
    explicit RoomRecorder(std::string folder) : m_folder(std::move(folder)) {}

    // Login failed, the room was lost, or all its streams have left and their files are closed.
    bool IsDone() {
        std::lock_guard<std::mutex> lock(m_mutex);
        return m_isDone;
    }
    bool HasFailed() const { return m_hasFailed; }

private:
    void OnLoginRoom(int error, const char* roomID) override {
        if (error != 0) return Fail("login to", roomID, error);
        std::printf("logged into room %s\n", roomID);
    }
    void OnKickOut(int reason, const char* roomID) override {
        Fail("kicked out of", roomID, reason);
    }
    void OnDisconnect(int error, const char* roomID) override { Fail("lost", roomID, error); }

    void OnStreamUpdate(ROOM::VumoStreamUpdateType type, const ROOM::VumoStreamInfo* streams,
                        unsigned count, const char*) override {
        for (unsigned i = 0; i < count; ++i) {
            const std::string id = streams[i].streamID;
            if (type == ROOM::kStreamAdded) {
                std::printf("stream %s of user %s came\n", id.c_str(), streams[i].userID);
                Record(id);
            } else {
                std::printf("stream %s left\n", id.c_str());
                TIVORA::StopRecordSingleStream(id.c_str());
            }
        }
    }

    void Record(const std::string& id) {
        // Stream IDs are other people's texts: none of them may lead out of the folder.
        std::string name = id;
        for (char& c : name)
            if (c == '/') c = '_';
        const std::string path = m_folder + "/" + name + "-" + std::to_string(std::time(nullptr)) +
                                 "-" + std::to_string(++m_fileCount) + ".flv";
        if (TIVORA::StartRecordSingleStream(id.c_str(), path.c_str(), TIVORA::kMuxerBoth, 0,
                                            nullptr))
            m_paths.insert(path);
    }

    void OnRecordBegin(const char* streamID, const char* path) override {
        std::printf("recording %s into %s\n", streamID, path);
    }
    void OnRecordEvent(const char* streamID, int event) override {
        std::printf("stream %s %s\n", streamID, event ? "is back" : "broke off, trying again");
    }
    void OnRecordEnd(const char* streamID, const char* path, int reason) override {
        std::printf("record of %s ended: %s, reason %d\n", streamID, path, reason);
        m_paths.erase(path);
        if (m_paths.empty()) Finish();
    }

    void Fail(const char* what, const char* roomID, int error) {
        std::printf("%s room %s: error %d\n", what, roomID, error);
        m_hasFailed = true;
        Finish();
    }
    void Finish() {
        std::lock_guard<std::mutex> lock(m_mutex);
        m_isDone = true;
    }

    const std::string m_folder;
    std::set<std::string> m_paths;  // files being written
    int m_fileCount = 0;
    bool m_hasFailed = false;
    std::mutex m_mutex;
    bool m_isDone = false;
};

}  // namespace

int main(int argc, char** argv) {
    std::map<std::string, std::string> options{
        {"--room", "demo"},
        {"--user", "recorder"},
        {"--output", "records"},
        {"--app-id", "1"},
        {"--sign", "0123456789abcdef0123456789abcdef"},
        {"--service", ""},
    };
    for (int i = 1; i < argc; i += 2) {
        if (!options.count(argv[i]) || i + 1 == argc) {
            std::fprintf(stderr, "unknown option or missing value: %s\n", argv[i]);
            return 2;
        }
        options[argv[i]] = argv[i + 1];
    }
    const auto appID = unsigned(std::strtoul(options["--app-id"].c_str(), nullptr, 10));
    if (appID == 0) {
        std::fprintf(stderr, "--app-id takes a number above 0\n");
        return 2;
    }
    std::setvbuf(stdout, nullptr, _IOLBF, 0);

    // Blocked before the library starts its threads, so that only the wait below takes them.
    sigset_t signals;
    sigemptyset(&signals);
    sigaddset(&signals, SIGINT);
    sigaddset(&signals, SIGTERM);
    pthread_sigmask(SIG_BLOCK, &signals, nullptr);

    RoomRecorder recorder(options["--output"]);
    TIVORA::SetLogDir((options["--output"] + "/log").c_str());
    TIVORA::SetCallback(&recorder);
    if (!TIVORA::SetUser(options["--user"].c_str(), options["--user"].c_str())) return 2;
    if (!options["--service"].empty())
        TIVORA::SetConfig(("init_domain_name=" + options["--service"]).c_str());
    std::string& sign = options["--sign"];
    TIVORA::InitSDK(appID, reinterpret_cast<unsigned char*>(&sign[0]), int(sign.size()));
    TIVORA::LoginRoom(options["--room"].c_str());

    const timespec quarter{0, 250000000};
    while (!recorder.IsDone() && sigtimedwait(&signals, nullptr, &quarter) < 0) {
    }

    TIVORA::LogoutRoom();
    TIVORA::UnInitSDK();  // returns when the files are closed
    TIVORA::SetCallback(nullptr);
    return recorder.HasFailed() ? 1 : 0;
}
