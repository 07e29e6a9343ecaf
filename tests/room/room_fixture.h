// The exported room functions, set up against a stand-in of the service.
#pragma once

#include <memory>
#include <string>

#include "av/net/http_center.h"
#include "av/settings/service_values.h"
#include "room/room_recorder.h"
#include "service/library_secrets.h"
#include "service/service_standin.h"
#include "support/av_context.h"
#include "tivora/room.h"

namespace VUMO::ROOM {

constexpr unsigned kAppID = 4711;
constexpr char kSign[] = "0123456789abcdefSECRETPART";

// The room module of this process, with the parts of the AV layer that it uses.
class ModuleFixture {
public:
    enum class Task { Main, Own };

    explicit ModuleFixture(const std::string& serviceHost, Task task = Task::Main) {
        AV::ServiceValues values = m_before;
        values.alphaRoomHost = serviceHost;
        AV::SetServiceValues(values);
        m_center = std::make_unique<BASE::CVumoHttpCenter>();
        m_center->Init(nullptr, av.mt.get());
        m_center->FrequencyThresholdGetter = [] { return 0; };
        av.context.http = m_center.get();

        InitPlatform(task == Task::Main ? av.mt.get() : nullptr);
        std::string sign = kSign;
        InitSDK(kAppID, reinterpret_cast<unsigned char*>(sign.data()), int(sign.size()));
        SetUseAlphaEnv(true);
        UpdateDomainName("", "", false);
    }
    ~ModuleFixture() {
        DestroyPlatform();
        av.context.http = nullptr;
        m_center.reset();
        AV::SetServiceValues(m_before);
    }

    test::AVFixture av;

private:
    const AV::ServiceValues m_before = AV::GetServiceValues();
    std::unique_ptr<BASE::CVumoHttpCenter> m_center;
};

struct StartedService : standin::ServiceStandin {
    StartedService() : ServiceStandin(standin::SecretsOfLibrary(kAppID, kSign)) {
        EXPECT_TRUE(Start());
    }
};

class RoomFixture {
public:
    using Task = ModuleFixture::Task;
    explicit RoomFixture(Task task = Task::Main) : m_module(service.http.Host(), task) {}

    StartedService service;

private:
    ModuleFixture m_module;

public:
    test::AVFixture& av = m_module.av;
};

// One room with its callback, released at its end.
class TestRoom {
public:
    TestRoom() : room(CreateInstance()) { room->SetCallback(&recorder); }
    ~TestRoom() {
        room->SetCallback(nullptr);
        ReleaseInstance(room);
    }
    bool Login(const char* roomID, const char* userID = "me") {
        return room->LoginRoom(userID, "My Name", kRoleAudience, roomID, "a name");
    }

    RoomRecorder recorder;
    IVumoRoom* const room;
};

}  // namespace VUMO::ROOM
