// Records every stream of a room, each into a file of its own, until the last one has left the room
// or Ctrl-C is pressed. A stream whose record breaks off goes on in a new file, and a room that is
// lost is entered again.
//     record_room [--room ID] [--user ID] [--output FOLDER] [--app-id N] [--sign TEXT]
//                 [--service HOST:PORT] [--mix] [--font FILE]
// With --mix there is one more file, of all streams together: a grid that follows them as they come
// and go, each under its user's name.

#include <algorithm>
#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <filesystem>
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "tivora/tivora.h"

using namespace VUMO;

namespace {

// Names of users and streams are other people's texts: none of them may lead out of a folder or
// steer a terminal.
std::string Harmless(const std::string& text) {
    std::string harmless = text;
    for (char& c : harmless)
        if (c == '/' || (c >= 0 && c < ' ') || c == 0x7f) c = '_';
    // So do the characters U+0080 to U+009F.
    for (size_t i = 0; (i = harmless.find('\xc2', i)) != std::string::npos; ++i)
        if (i + 1 < harmless.size() && (harmless[i + 1] & 0xe0) == 0x80)
            harmless[i] = harmless[i + 1] = '_';
    return harmless;
}

using Clock = std::chrono::steady_clock;
constexpr std::chrono::seconds kPause(3);     // between tries
constexpr std::chrono::minutes kLasting(15);  // a session that nobody contests
constexpr std::chrono::seconds kTail(5);      // media are behind the room's news

struct MixInput {
    std::string stream;
    std::string userName;
};

// The mixed record: its canvas, and the places on it.
class RoomMix {
public:
    // Before any other record: it ends those that run.
    static void Start(const std::string& path, const std::vector<MixInput>& inputs) {
        TIVORA::VumoMixStreamRecordConfig config;
        std::snprintf(config.outputPath, sizeof config.outputPath, "%s", path.c_str());
        config.width = kWidth;
        config.height = kHeight;
        config.backgroundColor = 0x20242800;
        std::vector<TIVORA::VumoStreamConfig> grid = Grid(inputs);
        config.inputs = grid.data();
        config.inputCount = int(grid.size());
        TIVORA::StartRecordMixStream(&config);
    }
    static void Update(const std::vector<MixInput>& inputs) {
        std::vector<TIVORA::VumoStreamConfig> grid = Grid(inputs);
        TIVORA::UpdateInputStreamConfig(grid.data(), int(grid.size()));
    }

private:
    static constexpr int kWidth = 1280;
    static constexpr int kHeight = 720;
    static constexpr int kGap = 4;

    // As many columns as rows, or one more. The last row stands in the middle.
    static std::vector<TIVORA::VumoStreamConfig> Grid(const std::vector<MixInput>& inputs) {
        const int count = int(inputs.size());
        int columns = 1;
        while (columns * columns < count) ++columns;
        const int rows = count ? (count + columns - 1) / columns : 1;
        const int width = kWidth / columns;
        const int height = kHeight / rows;
        std::vector<TIVORA::VumoStreamConfig> grid(inputs.size());
        for (int i = 0; i < count; ++i) {
            const int row = i / columns;
            const int inRow = row + 1 < rows ? columns : count - row * columns;
            TIVORA::VumoStreamConfig& cell = grid[size_t(i)];
            const MixInput& input = inputs[size_t(i)];
            std::snprintf(cell.streamID, sizeof cell.streamID, "%s", input.stream.c_str());
            cell.left = (kWidth - inRow * width) / 2 + i % columns * width + kGap;
            cell.top = row * height + kGap;
            cell.right = cell.left + width - 2 * kGap;
            cell.bottom = cell.top + height - 2 * kGap;
            cell.layoutMode = 1;  // the whole picture
            cell.label = input.userName.c_str();
            cell.labelLeft = cell.labelTop = 12;
            cell.labelWidth = std::min(width / 2, 30 + 18 * int(input.userName.size()));
            cell.labelHeight = 44;
            cell.labelColor = 0xFFFFFF00;
            cell.labelBackground = 0x00000090;
        }
        return grid;
    }
};

// The callbacks, which come on a thread of the library's, note what happens. Work() acts on it.
class RoomRecorder : public TIVORA::ICallback {
public:
    RoomRecorder(std::string room, std::string folder, bool isMixing)
        : m_room(std::move(room)), m_folder(std::move(folder)), m_isMixing(isMixing) {}

    // To be called every moment. False: there is nothing left to do.
    bool Work() {
        std::lock_guard<std::mutex> lock(m_mutex);
        const auto now = Clock::now();
        if (now >= m_loginTime) {
            m_loginTime = Clock::time_point::max();  // until it fails
            TIVORA::LoginRoom(m_room.c_str());
        }
        if (m_isMixing) Mix(now);
        for (auto next = m_streams.begin(); next != m_streams.end();) {
            const auto current = next++;
            const std::string& id = current->first;
            Stream& stream = current->second;
            if (now < stream.time) continue;
            if (stream.isInRoom && !stream.isRecorded) {
                Record(id);
                stream.isRecorded = true;
                stream.begin = now;
                m_hasNewInputs = true;  // a play that failed is out of the mix too
            } else if (!stream.isInRoom && stream.isRecorded) {
                TIVORA::StopRecordSingleStream(id.c_str());
                stream.time = Clock::time_point::max();  // until its end
            } else if (!stream.isInRoom) {
                m_streams.erase(current);
                m_isDone = m_streams.empty();
            }
        }
        return !m_isDone;
    }
    bool HasFailed() const { return m_hasFailed; }

private:
    struct Stream {
        bool isInRoom = false;
        bool isRecorded = false;
        std::string userName;
        Clock::time_point time;   // when to start or stop its record, if need be
        Clock::time_point begin;  // of its newest record
        int unfit = 0;            // records in a row that no file could go on with
    };

    // Streams stay until their own record ends, as media are behind the room's news.
    void Mix(Clock::time_point now) {
        std::vector<MixInput> inputs;
        for (const auto& entry : m_streams)
            if (entry.second.isInRoom || entry.second.isRecorded)
                inputs.push_back({entry.first, entry.second.userName});
        if (!m_isMixed && !inputs.empty() && now >= m_mixTime) {
            m_isMixed = true;
            m_hasNewInputs = false;
            RoomMix::Start(NewPath("mix"), inputs);
        } else if (m_isMixed && m_hasNewInputs) {
            m_hasNewInputs = false;
            RoomMix::Update(inputs);
        }
    }

    void Record(const std::string& id) {
        const std::string path = NewPath(Harmless(id.substr(0, 200)));
        TIVORA::StartRecordSingleStream(id.c_str(), path.c_str(), TIVORA::kMuxerBoth, 0, nullptr);
    }
    std::string NewPath(const std::string& name) {
        return m_folder + "/" + name + "-" + std::to_string(std::time(nullptr)) + "-" +
               std::to_string(++m_fileCount) + ".flv";
    }

    void OnLoginRoom(int error, const char* roomID) override {
        std::lock_guard<std::mutex> lock(m_mutex);
        if (error != 0) return LoginAgain("no login to", roomID, error);
        std::printf("logged into room %s\n", roomID);
        m_loginTime = Clock::time_point::max();
        m_sessionBegin = Clock::now();
        // The room's list follows: streams that it lacks have left while nobody listened.
        for (auto& entry : m_streams) Leave(entry.second);
    }
    void OnDisconnect(int error, const char* roomID) override {
        std::lock_guard<std::mutex> lock(m_mutex);
        LoginAgain("lost", roomID, error);
    }
    void OnKickOut(int reason, const char* roomID) override {
        std::lock_guard<std::mutex> lock(m_mutex);
        if (reason == TIVORA::kErrorSessionRejected) {
            // Most likely the user has logged in elsewhere. Two who both come back at once would
            // throw each other out for ever.
            if (Clock::now() - m_sessionBegin > kLasting) m_rejections = 0;
            const auto pause = kPause * (1 << std::min(m_rejections++, 7));
            std::printf("the service ended the session: is this user logged in elsewhere?\n");
            return LoginAgain("lost", roomID, reason, pause);
        }
        std::printf("kicked out of room %s: reason %d\n", roomID, reason);
        m_hasFailed = m_isDone = true;
    }
    void LoginAgain(const char* what, const char* roomID, int error,
                    std::chrono::seconds pause = kPause) {
        std::printf("%s room %s: error %d, trying again in %d s\n", what, roomID, error,
                    int(pause.count()));
        m_loginTime = Clock::now() + pause;
    }

    void OnStreamUpdate(ROOM::VumoStreamUpdateType type, const ROOM::VumoStreamInfo* streams,
                        unsigned count, const char*) override {
        std::lock_guard<std::mutex> lock(m_mutex);
        for (unsigned i = 0; i < count; ++i) {
            const char* const id = streams[i].streamID;
            const bool isAdded = type == ROOM::kStreamAdded;
            std::printf("stream %s of user %s %s\n", Harmless(id).c_str(),
                        Harmless(streams[i].userID).c_str(), isAdded ? "is there" : "left");
            Stream& stream = m_streams[id];
            if (!isAdded) {
                Leave(stream);
                continue;
            }
            stream.isInRoom = true;
            stream.userName = streams[i].userName;
            m_hasNewInputs = true;
            stream.time = Clock::now();
        }
    }
    static void Leave(Stream& stream) {
        stream.isInRoom = false;
        stream.time = Clock::now() + kTail;
    }

    void OnRecordBegin(const char* streamID, const char* path) override {
        std::printf("recording %s into %s\n", streamID ? Harmless(streamID).c_str() : "the mix",
                    path);
    }
    void OnRecordEvent(const char* streamID, int event) override {
        std::printf("stream %s %s\n", Harmless(streamID).c_str(),
                    event ? "is back" : "broke off, trying again");
    }
    void OnRecordEnd(const char* streamID, const char* path, int reason) override {
        std::printf("record of %s ended: %s, reason %d\n",
                    streamID ? Harmless(streamID).c_str() : "the mix", path, reason);
        std::error_code error;  // a stream that sends nothing leaves nothing
        if (std::filesystem::is_empty(path, error)) std::filesystem::remove(path, error);
        std::lock_guard<std::mutex> lock(m_mutex);
        m_hasNewInputs = true;
        if (!streamID) {
            m_isMixed = false;
            m_mixTime = Clock::now() + kPause;
            return;
        }
        Stream& stream = m_streams[streamID];
        stream.isRecorded = false;
        stream.time = Clock::now() + (reason == 0 ? Clock::duration(0) : kPause);
        if (reason != TIVORA::kRecordContainerFailed || !stream.isInRoom) return;
        // A stream that changes all the time would fill the folder with files.
        if (Clock::now() - stream.begin > kLasting) stream.unfit = 0;
        stream.time = Clock::now() + kPause * (1 << std::min(stream.unfit++, 9));
    }

    const std::string m_room;
    const std::string m_folder;
    const bool m_isMixing;
    std::mutex m_mutex;
    std::map<std::string, Stream> m_streams;
    Clock::time_point m_loginTime;
    Clock::time_point m_sessionBegin;
    int m_rejections = 0;  // in a row
    Clock::time_point m_mixTime;
    bool m_isMixed = false;
    bool m_hasNewInputs = false;
    int m_fileCount = 0;
    bool m_isDone = false;
    bool m_hasFailed = false;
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
        {"--font", "/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf"},
    };
    bool isMixing = false;
    for (int i = 1; i < argc; i += 2) {
        if (std::string(argv[i]) == "--mix") {
            isMixing = true;
            --i;
            continue;
        }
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

    RoomRecorder recorder(options["--room"], options["--output"], isMixing);
    TIVORA::SetLogDir((options["--output"] + "/log").c_str());
    TIVORA::SetCallback(&recorder);
    if (!TIVORA::SetUser(options["--user"].c_str(), options["--user"].c_str())) return 2;
    TIVORA::SetConfig("play_loop_retry=true");  // a media server that is away ends no record
    if (!options["--service"].empty())
        TIVORA::SetConfig(("init_domain_name=" + options["--service"]).c_str());
    TIVORA::SetFontFile(options["--font"].c_str());  // of the names in the mix
    TIVORA::EnableSingleAndMixRecordMode(isMixing);
    std::string& sign = options["--sign"];
    TIVORA::InitSDK(appID, reinterpret_cast<unsigned char*>(&sign[0]), int(sign.size()));

    const timespec moment{0, 50000000};
    while (recorder.Work() && sigtimedwait(&signals, nullptr, &moment) < 0) {
    }

    TIVORA::LogoutRoom();
    TIVORA::UnInitSDK();  // returns when the files are closed
    TIVORA::SetCallback(nullptr);
    return recorder.HasFailed() ? 1 : 0;
}
