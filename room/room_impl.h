// The room module: settings, rooms, and the task thread on which all of them work, the
// application's or the module's own.
//
// The exported functions reach it through GetRoomImpl(). They only queue work.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "av/net/http_center.h"
#include "base/queue_runner.h"
#include "base/ref_ptr.h"
#include "base/signal.h"
#include "base/task_io.h"
#include "room/room_sessions.h"
#include "room/room_setting.h"
#include "tivora/room.h"

namespace VUMO::ROOM {

class CVumoRoom;

class VumoRoomImpl : public has_slots {
public:
    // Null makes an own task, started by the first InitSDK().
    explicit VumoRoomImpl(CVUMOTaskIO* task);
    // On the room task, unless that doesn't run.
    ~VumoRoomImpl();
    // Destroys the module there and waits for it. Called from there or inside a callback, it stops
    // everything that the application hears of, and the objects go when the caller's work has
    // ended.
    static void Destroy(std::unique_ptr<VumoRoomImpl> module);

    bool InitSDK(unsigned appID, vumo::stream sign);
    // Waits a little for logouts that are still on their way, unless on the room task.
    bool UninitSDK();
    IVumoRoom* CreateInstance();
    void ReleaseInstance(IVumoRoom* room);

    void SetScene(VumoRoomScene scene);
    void SetUseTestEnv(bool test);
    void SetUseAlphaEnv(bool alpha);
    void SetToken(const std::string& token);
    void SetNetType(VUMONetType type);
    void UpdateDomainName(const std::string& main, const std::string& backup, bool useHttps);
    void UpdateRootCert(const std::string& cert);

    CVUMOTaskIO* GetTask() const { return m_task.get(); }
    Setting& GetSetting() { return m_setting; }
    RoomSessions& GetSessions() { return m_sessions; }
    // The AV layer's; without one an own.
    BASE::CVumoHttpCenter* GetHttpCenter();

    // Numbers of requests that the application learns. Any thread.
    uint32_t NextSeq() { return ++m_seq; }
    std::string MakeRequestID();

private:
    bool Post(std::function<void()> job);
    void Stop();
    void PreResolveBaseUrls() const;
    void HandleNetTypeDidChange(int type) { m_sessions.HandleNetTypeDidChange(type); }

    const bool m_ownsTask;
    const CRefPtr<CVUMOTaskIO> m_task;
    std::atomic<uint32_t> m_seq{0};
    Setting m_setting;
    std::unique_ptr<BASE::CVumoHttpCenter> m_http;
    RoomSessions m_sessions;
    bool m_inited = false;

    std::mutex m_roomsMutex;
    std::vector<std::unique_ptr<CVumoRoom>> m_rooms;  // the application's objects

    BASE::CVumoQueueRunner m_runner;
};

// Null outside InitPlatform() and DestroyPlatform().
VumoRoomImpl* GetRoomImpl();

}  // namespace VUMO::ROOM
