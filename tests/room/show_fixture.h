// One session without a network: the test answers its requests and pushes what the service would.
#pragma once

#include <gmock/gmock.h>

#include <functional>
#include <list>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "base/task_thread.h"
#include "room/room_recorder.h"
#include "room/room_show.h"

namespace VUMO::ROOM {

// Keeps the requests of a room until the test answers them.
class FakeRequests : public IRoomRequests {
public:
    void SetRoomInfo(const RoomInfo*) override {}
    void Send(RoomRequest request, AnswerHandler handler) override {
        m_open.push_back({request.path, JsonText(request.members), std::move(handler)});
        if (request.room) ended.push_back(request.room->session);
    }

    // What waits for an answer: the members of each request to the path.
    std::vector<std::string> Open(const std::string& path) const {
        std::vector<std::string> bodies;
        for (const Sent& sent : m_open)
            if (sent.path == path) bodies.push_back(sent.body);
        return bodies;
    }
    // Answers the oldest one.
    void Answer(const std::string& path, int result, const std::string& data = "{}") {
        const auto found = std::find_if(m_open.begin(), m_open.end(),
                                        [&](const Sent& sent) { return sent.path == path; });
        ASSERT_NE(found, m_open.end()) << "nobody asked for " << path;
        const AnswerHandler handler = std::move(found->handler);
        m_open.erase(found);
        RoomAnswer answer{.result = result, .data = AV::CVumoJson(data.c_str())};
        handler(answer);
    }
    // The same, with the contents as most answers carry them.
    void AnswerContents(const std::string& path, const std::string& contents) {
        Answer(path, 0, JsonText({{"push_message", contents}}));
    }
    // All of them fail.
    void Forget() {
        while (!m_open.empty()) Answer(std::string(m_open.front().path), 0x1007);
    }

    std::vector<RoomSession> ended;  // logouts of other sessions than the current one

private:
    struct Sent {
        std::string path;
        std::string body;
        AnswerHandler handler;
    };
    std::list<Sent> m_open;
};

class ShowTest : public testing::Test, public IVumoRoomShowCallback {
protected:
    static constexpr const char* kLogin = "/tivora/login";
    static constexpr const char* kHeartBeat = "/tivora/hb";
    static constexpr const char* kStreams = "/tivora/stream";
    static constexpr const char* kUsers = "/tivora/userlist";
    static constexpr const char* kMessages = "/tivora/im";

    ShowTest() {
        Run([this] {
            show = std::make_unique<VumoRoomShow>(setting, requests, [this] { return ++sendSeq; });
            Init();
            show->SetCallback(this);
            setting.SetUserID("me");
            setting.SetUserName("My Name");
        });
    }
    ~ShowTest() override {
        Run([this] { show.reset(); });
    }
    void Run(std::function<void()> job) { m_thread.Run(std::move(job)); }
    // Outside the room task: until timers have sent so many requests to the path. False: time-out.
    bool WaitForRequests(const char* path, size_t count) {
        for (int i = 0; i < 1000; ++i, std::this_thread::sleep_for(std::chrono::milliseconds(10))) {
            size_t open = 0;
            Run([&] { open = requests->Open(path).size(); });
            if (open >= count) return true;
        }
        return false;
    }

    // On the room task from here on.
    void Init() {
        show->Init();
        show->GetCallbackCenter().SetCallbackInner(&recorder, 1);
    }
    void AskLogin(const char* roomID = "r") { show->LoginRoom("me", kRoleAudience, roomID, ""); }
    // Members beside those that every login has.
    void AnswerLogin(const std::string& members = R"("stream_seq":10)") {
        requests->Answer(kLogin, 0,
                         R"({"push_servers":[{"push_ip":"h","push_port":1}],"token_key":"key",)"
                         R"("session_id":5,)" +
                             members + "}");
    }
    void Login(const std::string& members = R"("stream_seq":10)") {
        AskLogin();
        AnswerLogin(members);
        show->OnPushLogin(true);
        recorder.Take();
    }
    void HeartBeat(int code, const std::string& data = "{}") {
        show->heartBeat.Send();
        requests->Answer(kHeartBeat, code, data);
    }
    void Push(uint32_t command, const std::string& json) {
        show->OnPush(command, AV::CVumoJson(json.c_str()));
    }

    bool OnLoginRoomShowResult(uint64_t, const std::vector<PushServer>&, const std::string&,
                               const std::string&, const std::string&) override {
        ++pushLogins;
        return true;
    }
    bool OnHeartBeatError(int, const std::string& roomID) override { return OnLogoutRoom(roomID); }
    bool OnSessionError(const std::string&, uint64_t sessionID,
                        const std::string& userID) override {
        return show->OnRecvKickoutMsg(userID, sessionID, kKickoutSessionRejected);
    }
    bool OnLogoutRoom(const std::string& roomID) override {
        left.push_back(roomID);
        return true;
    }

    Setting setting;
    RoomRecorder recorder;
    const std::shared_ptr<FakeRequests> requests = std::make_shared<FakeRequests>();
    std::unique_ptr<VumoRoomShow> show;
    uint32_t sendSeq = 100;
    int pushLogins = 0;
    std::vector<std::string> left;  // rooms that the owner was told to forget

private:
    CTaskThread m_thread;
};

}  // namespace VUMO::ROOM
