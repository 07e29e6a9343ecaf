#pragma once

#include <memory>

#include "engine/framework/queue_thread.h"

namespace AVE {

// Takes threads whose owner goes while a task runs that can't be broken off, such as the decoding
// of a huge picture. Their tasks own what they use and call nobody back. Any thread.
void RetireThread(std::shared_ptr<CQueueThread> thread);
// Returns when all of them have ended. The SDK's end waits here; a process that exits without it
// takes them along, like all other threads.
void JoinRetiredThreads();

}  // namespace AVE
