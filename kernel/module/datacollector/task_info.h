// One statistics record before it becomes JSON: an operation with its start, end, result, messages
// and timed events. Plain values, copied between threads.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <variant>
#include <vector>

#include "tivora/strutf8.h"

namespace VUMO::AV {

// A key and its value: text, truth value, number or list of numbers. An empty key or an empty text
// leaves nothing in the record.
struct TaskMsg {
    using Value = std::variant<std::string, bool, int32_t, uint32_t, double, std::vector<uint32_t>>;

    TaskMsg(std::string_view key, const char* text) : key(key), value(std::string(text)) {}
    TaskMsg(std::string_view key, std::string_view text) : key(key), value(std::string(text)) {}
    TaskMsg(std::string_view key, const std::string& text) : key(key), value(text) {}
    TaskMsg(std::string_view key, const vumo::strutf8& text) : key(key), value(text.str()) {}
    TaskMsg(std::string_view key, std::vector<uint32_t> list) : key(key), value(std::move(list)) {}
    TaskMsg(std::string_view key, double number) : key(key), value(number) {}
    // Enumerations travel as their number. Values beyond 32 bits are cut.
    template <class T>
    requires(std::is_integral_v<T> || std::is_enum_v<T>) TaskMsg(std::string_view key, T number)
        : key(key) {
        if constexpr (std::is_same_v<T, bool>) {
            value = number;
        } else if constexpr (std::is_unsigned_v<T>) {
            value = uint32_t(number);
        } else {
            value = int32_t(number);
        }
    }
    template <class K, class V>
    TaskMsg(const std::pair<K, V>& pair) : TaskMsg(pair.first, pair.second) {}

    std::string key;
    Value value;
};

struct TaskEvent {
    std::string name;
    uint64_t timeMs = 0;  // since 1970
    std::vector<TaskMsg> msgs;
};

struct TaskInfo {
    uint32_t seq = 0;
    std::string type;
    uint64_t startMs = 0;  // since 1970
    uint64_t endMs = 0;
    int32_t error = 0;
    std::string result;
    int64_t startSec = 0;  // since 1970
    std::vector<TaskMsg> msgs;
    std::vector<TaskEvent> events;

    // Durations of the operations that this record stands for, in milliseconds.
    double totalMs = 0, minMs = 0, maxMs = 0;
    uint32_t count = 1;
    uint32_t failedCount = 0;
};

// Who reports: the members that every record begins with.
struct TaskReporter {
    std::string userId;
    uint32_t version = 0;
    std::string sdkVersion;
    std::string engineVersion;
};

// The compact JSON text of a finished task.
std::string TaskInfoToJson(const TaskInfo& task, const TaskReporter& reporter);

}  // namespace VUMO::AV
