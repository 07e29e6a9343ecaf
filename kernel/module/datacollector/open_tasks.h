// The operations that reporters have begun and not yet finished. Any thread; never waits.
// Bounded: the oldest task, and the oldest event of a task, make room for a new one.
#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "kernel/module/datacollector/task_info.h"

namespace VUMO::AV {

class OpenTasks {
public:
    static constexpr size_t kMaxTasks = 100;
    static constexpr size_t kMaxEvents = 100;

    // Replaces an open task of the same number.
    void Start(uint32_t seq, std::string_view type, std::vector<TaskMsg> msgs);
    // These do nothing when no task of that number is open.
    // A message replaces a former one of its key: each try of a request tells the same again.
    void AddMsgs(uint32_t seq, std::vector<TaskMsg> msgs);
    void AddEvent(uint32_t seq, std::string_view name, std::vector<TaskMsg> msgs);
    std::optional<TaskInfo> Finish(uint32_t seq, int32_t error, std::string_view result);
    void Clear();

private:
    std::mutex m_mutex;
    std::map<uint32_t, TaskInfo> m_tasks;
};

}  // namespace VUMO::AV
