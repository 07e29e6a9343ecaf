// The room interface without the layers that usually stand around it.
#include <gmock/gmock.h>
#include <sys/socket.h>

#include <ctime>

#include "av/dispatch/vumo_dns.h"
#include "room/pending_logouts.h"
#include "room/room_fixture.h"
#include "support/media_server.h"
#include "support/test_certificates.h"

namespace VUMO::ROOM {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;

// The rooms of a process that has nothing else, with the service at this host.
class RoomsOfService {
public:
    explicit RoomsOfService(const std::string& host) {
        AV::ServiceValues values = m_before;
        // Takes effect through SetUseAlphaEnv(true) below, which selects this host.
        values.alphaRoomHost = host;
        AV::SetServiceValues(values);
        InitPlatform(nullptr);
        // InitSDK takes a pointer to writable bytes, so it gets a copy.
        std::string sign = kSign;
        InitSDK(kAppID, reinterpret_cast<unsigned char*>(sign.data()), int(sign.size()));
        SetUseAlphaEnv(true);
    }
    ~RoomsOfService() {
        DestroyPlatform();
        AV::SetServiceValues(m_before);
    }

private:
    // Read before the constructor's body changes the values, so the destructor can put the old
    // ones back for the next test.
    const AV::ServiceValues m_before = AV::GetServiceValues();
};

// Only what an application calls: no AV layer was ever made.
TEST(RoomAlone, MakesWhatItNeeds) {
    StartedService service;
    const RoomsOfService rooms(service.http.Host());
    // Declared last and so destroyed first, before the platform it depends on.
    TestRoom me;
    me.Login("r");
    EXPECT_THAT(me.recorder.Until("login 4131 r"), ElementsAre("login 4131 r")) << "no https";
    // The false ends the demand for https, which the service here does not speak.
    UpdateDomainName("", "", false);
    me.Login("r");
    EXPECT_THAT(me.recorder.Until("login 0 r"), ElementsAre("login 0 r"));
    me.room->LogoutRoom();
    UninitSDK();
    // Checked without waiting: UninitSDK must not return before the logout has reached the
    // service.
    EXPECT_THAT(service.room.Users("r"), testing::IsEmpty()) << "the logout was sent";
    EXPECT_THAT(me.recorder.Until("logout 0 r"), ElementsAre("logout 0 r"));
}

TEST(RoomAlone, TrustsTheRootsThatItIsGiven) {
    const test::TempDir dir;
    const test::TestAuthority authority("Own");
    const std::string pem = dir.Path() + "/server.pem";
    // Valid from an hour ago until an hour ahead, so the present lies well inside.
    authority.Issue("room.example", time(nullptr) - 3600, time(nullptr) + 3600, pem);
    StartedService service;
    service.http.UseTls(pem);
    ASSERT_TRUE(service.http.Start());
    // The certificate is made out to a name, so the client has to connect by that name; the
    // resolver leads it to this machine.
    AV::GetVumoDNS().GetCache().SetResolver([](const std::string&) {
        return HostAddresses{{"127.0.0.1", AF_INET}};
    });
    const RoomsOfService rooms("room.example:" + std::to_string(service.http.Port()));
    TestRoom me;
    me.Login("r");
    // Fails because the authority is unknown. The second login differs just in the added root, so
    // that alone makes it succeed.
    EXPECT_THAT(me.recorder.Until("login 4156 r"), ElementsAre("login 4156 r")) << "a stranger";
    UpdateRootCert(authority.Pem().c_str());
    me.Login("r");
    EXPECT_THAT(me.recorder.Until("login 0 r"), ElementsAre("login 0 r"));
}

TEST(RoomAlone, ALoginWithoutAServiceIsAnswered) {
    InitPlatform(nullptr);
    InitSDK(0, nullptr, 0);
    {
        // The scope ends the room before the platform is destroyed.
        TestRoom me;
        me.Login("r");
        EXPECT_THAT(me.recorder.Until("login -1 r"), ElementsAre("login -1 r"));
    }
    DestroyPlatform();
}

TEST(RoomAlone, TheEndWaitsForALogoutButNotForLong) {
    PendingLogouts pending;
    EXPECT_TRUE(pending.Wait(0ms));
    auto token = pending.Begin();
    // The copy keeps the logout pending after the first token is gone, so the wait runs out and
    // returns false.
    const auto other = token;
    token.reset();
    EXPECT_FALSE(pending.Wait(1ms));
}

}  // namespace
}  // namespace VUMO::ROOM
