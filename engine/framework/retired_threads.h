#pragma once

#include <memory>

#include "engine/framework/queue_thread.h"

namespace AVE {

// Takes threads that still have something to do which nobody can break off or wants to wait for: a
// huge picture to decode, files to close. Their tasks own what they use, but for the engine's
// receivers. Any thread.
void RetireThread(std::shared_ptr<CQueueThread> thread);
// Ends those that are done, as RetireThread() does too. Takes no time.
void JoinIdleThreads();
// Returns when all of them have ended. The engine's end waits here; a process that exits without it
// takes them along, like all other threads. Not from one of their tasks.
void JoinRetiredThreads();

}  // namespace AVE
