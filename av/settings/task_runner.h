// Runs jobs on the main task thread "mt" or on another one. Jobs are guarded by the AV object's
// scope: one whose object is gone is dropped, which also ends the wait for it.
#pragma once

#include <functional>

class CVUMOTaskBase;

namespace VUMO::AV {

using Job = std::function<void()>;

// At once when called on "mt" or when there is no "mt", else posted.
void RunOnMainTask(Job job);
// The same, and returns after the job ran or was dropped.
// False, and nothing runs, inside a MediaThreadScope: "mt" may be waiting for that thread.
bool RunOnMainTaskAndWait(Job job);
// Always posted, never run inside the call.
void PostToMainTask(Job job);

// The same for any thread. Without one, null, the first two run the job at once.
void RunOnTask(Job job, CVUMOTaskBase* task);
void RunOnTaskAndWait(Job job, CVUMOTaskBase* task);
void PostToTask(Job job, CVUMOTaskBase* task);

bool IsOnTask(CVUMOTaskBase* task);

// Marks the calling thread while it runs an application callback that media wait for.
class MediaThreadScope {
public:
    MediaThreadScope() { ++Depth(); }
    ~MediaThreadScope() { --Depth(); }
    MediaThreadScope(const MediaThreadScope&) = delete;
    MediaThreadScope& operator=(const MediaThreadScope&) = delete;
    static bool IsActive() { return Depth() > 0; }

private:
    static int& Depth();
};

}  // namespace VUMO::AV
