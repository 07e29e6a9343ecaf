#include "av/settings/dns_task_pool.h"

#include <algorithm>
#include <atomic>
#include <string>

#include "base/log.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "Impl";
constexpr size_t kMaxTasks = 5;

}  // namespace

void DnsTaskPool::Stop() {
    std::map<CVUMOTaskIO*, Entry> ending;  // outside the lock, which their last jobs may want
    std::lock_guard lock(m_mutex);
    ending.swap(m_tasks);
}

CVUMOTaskIO* DnsTaskPool::GetDNSTask() {
    static std::atomic<unsigned> nextName{0};
    std::lock_guard lock(m_mutex);
    const auto best = std::ranges::min_element(
        m_tasks, {}, [](const auto& entry) { return entry.second.timeouts; });
    CVUMOTaskIO* task = best == m_tasks.end() ? nullptr : best->first;
    const uint32_t timeouts = task ? best->second.timeouts : UINT32_MAX;
    TV_LOG(ESYSLOG_NOTICE, "[GetDNSTask] get dns task, task pointer:%p, minimal timeout count:%u",
           static_cast<void*>(task), timeouts);
    if (task && (timeouts == 0 || m_tasks.size() >= kMaxTasks)) return task;

    const std::string name = "dns-" + std::to_string(nextName++);
    auto added = MakeRef<CVUMOTaskIO>(name.c_str(), 10, 1);
    added->Start();
    task = added.get();
    m_tasks[task] = {std::move(added), 0};
    TV_LOG(ESYSLOG_NOTICE,
           "[GetDNSTask] no task or all tasks are timeout. create new task, task name:%s, "
           "task pointer:%p",
           name.c_str(), static_cast<void*>(task));
    return task;
}

void DnsTaskPool::IncDNSTaskTimeoutCount(CVUMOTaskIO* task) {
    TV_LOG(ESYSLOG_NOTICE,
           "[IncDNSTaskTimeoutCount] increase dns task timeout count, task pointer:%p",
           static_cast<void*>(task));
    std::lock_guard lock(m_mutex);
    const auto found = m_tasks.find(task);
    if (found != m_tasks.end()) ++found->second.timeouts;
}

void DnsTaskPool::ResetDNSTaskTimeoutCount(CVUMOTaskIO* task) {
    TV_LOG(ESYSLOG_NOTICE,
           "[ResetDNSTaskTimeoutCount] reset dns task timeout count, task pointer:%p",
           static_cast<void*>(task));
    std::lock_guard lock(m_mutex);
    const auto found = m_tasks.find(task);
    if (found != m_tasks.end()) found->second.timeouts = 0;
}

}  // namespace VUMO::AV
