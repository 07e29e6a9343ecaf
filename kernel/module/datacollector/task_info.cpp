/*
 * Turns a finished statistics record into one compact JSON object. Who reports comes first, then
 * the operation with its messages, duration and result, and last its timed events. The text goes
 * straight through a streaming writer, so each key must be followed at once by its value, and the
 * order of the calls is the order of the members. Nothing is kept between two records.
 */
#include "kernel/module/datacollector/task_info.h"

#include <rapidjson/stringbuffer.h>
#include <rapidjson/writer.h>

#include <cmath>
#include <cstdio>

namespace VUMO::AV {

namespace {

// Texts of the application and of peers may hold anything; the writer must not end up with a
// half-written record because of them, so it doesn't validate.
using Writer = rapidjson::Writer<rapidjson::StringBuffer>;

// The test must come before Key(), as a key without a value would break the object. Passing the
// length keeps zero bytes inside the text.
void WriteText(Writer& writer, const char* key, const std::string& text) {
    if (text.empty()) return;
    writer.Key(key);
    writer.String(text.data(), rapidjson::SizeType(text.size()));
}

// One overload for each alternative of TaskMsg::Value, picked by std::visit. A new alternative
// needs its own, or it is converted to one of these or doesn't compile.
struct ValueWriter {
    Writer& writer;
    void operator()(const std::string& text) const {
        writer.String(text.data(), rapidjson::SizeType(text.size()));
    }
    void operator()(bool value) const { writer.Bool(value); }
    void operator()(int32_t value) const { writer.Int(value); }
    void operator()(uint32_t value) const { writer.Uint(value); }
    void operator()(double value) const {
        // JSON has no number for infinities.
        if (std::isfinite(value)) {
            writer.Double(value);
        } else {
            // Double() would refuse the value when its key is already written. NaN ends up here
            // too.
            writer.Null();
        }
    }
    void operator()(const std::vector<uint32_t>& list) const {
        writer.StartArray();
        for (const uint32_t value : list) writer.Uint(value);
        writer.EndArray();
    }
};

void WriteMsgs(Writer& writer, const std::vector<TaskMsg>& msgs) {
    if (msgs.empty()) return;
    writer.Key("msg_ext");
    writer.StartObject();
    for (const TaskMsg& msg : msgs) {
        // For other types `text` is null, so false, 0 and an empty list are still written. If
        // every message is skipped, an empty "msg_ext" object remains.
        const auto* text = std::get_if<std::string>(&msg.value);
        if (msg.key.empty() || (text && text->empty())) continue;
        writer.Key(msg.key.data(), rapidjson::SizeType(msg.key.size()));
        std::visit(ValueWriter{writer}, msg.value);
    }
    writer.EndObject();
}

// Operations that run again and again say in their result how long they took.
std::string ResultText(const TaskInfo& task) {
    if (task.type != "/anchor/hb" && task.type != "/hb/get" && task.type != "LocalDNS")
        return task.result;
    // A count of 0 must not divide. 30 ms over 4 runs give 7.50.
    const double average = task.count ? task.totalMs / task.count : task.totalMs;
    char times[256];
    snprintf(times, sizeof times,
             ", avgtime: %.2f, mintime: %.2f, maxtime: %.2f, count: %u, "
             "failed: %u",
             average, task.minMs, task.maxMs, task.count, task.failedCount);
    return task.result + times;
}

}  // namespace

std::string TaskInfoToJson(const TaskInfo& task, const TaskReporter& reporter) {
    rapidjson::StringBuffer buffer;
    Writer writer(buffer);
    writer.StartObject();
    writer.Key("id_name");
    writer.String(reporter.userId.data(), rapidjson::SizeType(reporter.userId.size()));
    writer.Key("version");
    writer.Uint(reporter.version);
    writer.Key("sdk_version");
    writer.String(reporter.sdkVersion.c_str());
    writer.Key("ve_version");
    writer.String(reporter.engineVersion.c_str());
    writer.Key("seq");
    writer.Uint(task.seq);
    WriteText(writer, "type", task.type);
    writer.Key("abs_time");
    writer.Int64(task.startSec);
    WriteMsgs(writer, task.msgs);
    writer.Key("time_consumed");
    // The unsigned difference becomes signed again, so a clock that was set back from 1500 to 1000
    // gives -500 and not a huge number.
    writer.Int64(int64_t(task.endMs - task.startMs));
    writer.Key("error");
    writer.Int(task.error);
    WriteText(writer, "result", ResultText(task));
    if (!task.events.empty()) {
        writer.Key("events");
        writer.StartArray();
        // Each event tells the time since the one before it, the first since the start: a start at
        // 1000 with events at 1200 and 1500 gives 200 and 300.
        uint64_t previousMs = task.startMs;
        for (const TaskEvent& event : task.events) {
            writer.StartObject();
            WriteText(writer, "event", event.name);
            writer.Key("time_consumed");
            writer.Int64(int64_t(event.timeMs - previousMs));
            WriteMsgs(writer, event.msgs);
            writer.EndObject();
            previousMs = event.timeMs;
        }
        writer.EndArray();
    }
    writer.EndObject();
    return {buffer.GetString(), buffer.GetSize()};
}

}  // namespace VUMO::AV
