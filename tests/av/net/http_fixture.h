// A request centre with an owner's task, and requests that wait for their answer.
#pragma once

#include <future>
#include <memory>
#include <string>

#include "av/net/http_center.h"
#include "service/http_table.h"

namespace VUMO::BASE {

struct HttpOutcome {
    std::shared_ptr<std::string> body;
    int error = -12345;
    int retryCount = 0;
};

class HttpFixture {
public:
    // The task object starts before the centre exists, since Init hands the centre a raw pointer
    // to it.
    HttpFixture() : mt(MakeRef<CVUMOTaskIO>("mt", 10, 1)) {
        mt->Start();
        center = std::make_unique<CVumoHttpCenter>();
        center->Init(nullptr, mt.get());
    }
    // The centre goes first because it was given that raw pointer, so the task still runs while
    // the centre is torn down.
    ~HttpFixture() {
        center.reset();
        mt->Stop();
    }

    std::future<HttpOutcome> Start(const HttpRequestBuilder& builder) {
        // The promise is shared with the callback so that it outlives this call. It takes one
        // value; a second answer to the same request would make set_value throw.
        auto outcome = std::make_shared<std::promise<HttpOutcome>>();
        center->StartRequest(
            builder, [outcome](int, std::shared_ptr<std::string> body, int error, int retryCount) {
                outcome->set_value({std::move(body), error, retryCount});
            });
        return outcome->get_future();
    }
    std::future<HttpOutcome> StartGet(const std::string& url,
                                      const HostAddresses& addresses = {{"127.0.0.1", 2}}) {
        // Copies are captured because StartGet returns before the answer is in, so the caller's
        // url may be gone when the builder runs.
        return Start([=](int, const HttpClientPtr& client) {
            return HttpClientGet(client, url, addresses) == 0;
        });
    }
    HttpOutcome Get(const std::string& url, const HostAddresses& addresses = {{"127.0.0.1", 2}}) {
        return StartGet(url, addresses).get();
    }

    CRefPtr<CVUMOTaskIO> mt;
    std::unique_ptr<CVumoHttpCenter> center;
};

}  // namespace VUMO::BASE
