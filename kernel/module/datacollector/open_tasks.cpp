/*
 * Keeps each begun operation in a map under its number until Finish takes it out as a complete
 * record. Start creates the entry; AddMsgs and AddEvent fill it and ignore numbers that are not in
 * the map. One mutex guards the map and its contents, so a task may be touched without the lock
 * only before it is inserted or after it is extracted.
 */
#include "kernel/module/datacollector/open_tasks.h"

#include <algorithm>
#include <ctime>
#include <iterator>
#include <utility>

#include "av/settings/av_context.h"
#include "av/settings/av_setting.h"
#include "av/settings/version.h"
#include "base/log.h"
#include "base/names.h"
#include "base/time_util.h"

namespace VUMO::AV {
namespace {

constexpr char kTag[] = "DC";

}  // namespace

void OpenTasks::Start(uint32_t seq, std::string_view type, std::vector<TaskMsg> msgs) {
    TaskInfo task;
    task.seq = seq;
    task.type = type;
    task.startMs = GetCurrentTimeMs();
    task.startSec = time(nullptr);
    task.msgs = {{"OSType", GetOSName()},
                 {"s_net_type", NetTypeName(int(GetSetting().netType.Get()))}};
    std::move(msgs.begin(), msgs.end(), std::back_inserter(task.msgs));
    TV_LOG(ESYSLOG_NOTICE, "[DataCollector::SetTaskStarted], seq: %u, type: %s, time: %llu", seq,
           task.type.c_str(), static_cast<unsigned long long>(task.startMs));

    std::lock_guard lock(m_mutex);
    m_tasks[seq] = std::move(task);
    // Checked after the insertion, so replacing a task evicts nothing, while a 101st number
    // removes one. The map is sorted by number, so the lowest number counts as the oldest.
    if (m_tasks.size() <= kMaxTasks) return;
    const TaskInfo& oldest = m_tasks.begin()->second;
    TV_LOG(ESYSLOG_WARNING,
           "[DataCollector::SetTaskStarted], task overflow, remove: seq: %u, type: %s, time: %llu",
           oldest.seq, oldest.type.c_str(), static_cast<unsigned long long>(oldest.startMs));
    m_tasks.erase(m_tasks.begin());
}

void OpenTasks::AddMsgs(uint32_t seq, std::vector<TaskMsg> msgs) {
    std::lock_guard lock(m_mutex);
    const auto task = m_tasks.find(seq);
    if (task == m_tasks.end()) return;
    std::vector<TaskMsg>& known = task->second.msgs;
    for (TaskMsg& msg : msgs) {
        // The search covers messages appended by this same call too: a key given twice keeps its
        // first place and its last value.
        const auto former = std::ranges::find(known, msg.key, &TaskMsg::key);
        if (former == known.end()) {
            known.push_back(std::move(msg));
        } else {
            *former = std::move(msg);
        }
    }
}

void OpenTasks::AddEvent(uint32_t seq, std::string_view name, std::vector<TaskMsg> msgs) {
    std::lock_guard lock(m_mutex);
    const auto task = m_tasks.find(seq);
    if (task == m_tasks.end()) return;
    auto& events = task->second.events;
    events.push_back({std::string(name), GetCurrentTimeMs(), std::move(msgs)});
    if (events.size() <= kMaxEvents) return;
    const TaskEvent& oldest = events.front();
    TV_LOG(ESYSLOG_WARNING,
           "[DataCollector::SetTaskEvent], event overflow, remove: seq: %u, event: %s, time: %llu",
           seq, oldest.name.c_str(), static_cast<unsigned long long>(oldest.timeMs));
    events.erase(events.begin());
}

std::optional<TaskInfo> OpenTasks::Finish(uint32_t seq, int32_t error, std::string_view result) {
    std::unique_lock lock(m_mutex);
    // The node leaves the map without a copy, so the rest needs no lock. A second Finish of the
    // same number gets an empty node.
    auto found = m_tasks.extract(seq);
    lock.unlock();
    if (!found) return std::nullopt;
    TaskInfo& task = found.mapped();
    task.endMs = GetCurrentTimeMs();
    task.error = error;
    task.result = result;
    // The signed cast keeps an end before the start meaningful: 1000 to 900 gives -100, not a huge
    // number.
    task.totalMs = task.minMs = task.maxMs = double(int64_t(task.endMs - task.startMs));
    return std::move(task);
}

void OpenTasks::Clear() {
    std::lock_guard lock(m_mutex);
    m_tasks.clear();
}

}  // namespace VUMO::AV
