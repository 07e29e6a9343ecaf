// Requests to the live-stream service: fills in what is common to them, reads the answers and tells
// the statistics. On "mt"; answers come there too, and none after this object's end.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "av/settings/media_server.h"
#include "base/json.h"
#include "base/queue_runner.h"
#include "kernel/module/datacollector/task_info.h"

namespace VUMO::AV {

struct LiveAnswer {
    // An answer that isn't JSON, as from a proxy.
    static constexpr uint32_t kBadAnswer = 0x100001;
    // The same, for a request that takes it as the service's refusal.
    static constexpr uint32_t kNoResponse = 0xFFFFFFFF;

    uint32_t error = 0;          // of the transfer, or the service's code
    uint32_t transferError = 0;  // the former alone
    std::string message;
    CVumoJson data;  // only of an answer with a body
};

class LiveRequests {
public:
    // A member of a request, beside the common ones. Empty texts and lists are left out.
    struct Member {
        Member(const char* name, int64_t number) : name(name), number(number) {}
        Member(const char* name, std::string text) : name(name), text(std::move(text)) {}
        Member(const char* name, std::vector<PingServerResult> speedTest)
            : name(name), speedTest(std::move(speedTest)) {}

        const char* name;
        std::optional<int64_t> number;
        std::string text;
        std::vector<PingServerResult> speedTest;
    };
    using Handler = std::function<void(int seq, const LiveAnswer& answer)>;

    // The request's number; 0: nothing was sent and no answer comes. `task` names it in the
    // statistics; `errorWithoutCode` is the error of an answer that has no code.
    int Start(const char* path, std::vector<Member> members, const char* task,
              std::vector<TaskMsg> taskMsgs, Handler handler,
              uint32_t errorWithoutCode = LiveAnswer::kBadAnswer);

    // The next requests belong to another session.
    void NewSession() { m_session.clear(); }

private:
    std::string m_session;
    BASE::CVumoQueueRunner m_runner;
};

}  // namespace VUMO::AV
