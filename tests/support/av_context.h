// The AV implementation object's small parts, for tests of the layers below it.
#pragma once

#include <filesystem>
#include <string>

#include "av/settings/av_callback_center.h"
#include "av/settings/av_context.h"
#include "av/settings/av_setting.h"
#include "av/settings/av_signals.h"
#include "av/settings/comp_center.h"
#include "av/settings/dns_task_pool.h"
#include "av/settings/local_pattern.h"
#include "av/settings/task_runner.h"
#include "base/ref_count.h"
#include "base/ref_ptr.h"
#include "base/task_io.h"

namespace test {

// Runs "mt" and "log", with a log folder of its own. One at a time.
class AVFixture {
public:
    AVFixture()
        : folder(std::filesystem::temp_directory_path() /
                 ("tivora-" + std::to_string(getpid()) + "-" + std::to_string(++Count()))) {
        std::filesystem::create_directories(folder);
        VUMO::AV::Setting::SetLogFilePaths(folder / "1.txt", folder / "2.txt", folder / "3.txt");
        VUMO::AV::InstallAVContext(&context);
        mt->Start();
        log->Start();
    }
    ~AVFixture() {
        scope->Clear();
        mt->Stop();
        log->Stop();
        VUMO::AV::InstallAVContext(nullptr);
        std::filesystem::remove_all(folder);
    }
    AVFixture(const AVFixture&) = delete;
    AVFixture& operator=(const AVFixture&) = delete;

    // Returns when what was posted there before has run.
    static void Drain(CVUMOTaskBase* task) {
        VUMO::AV::RunOnTaskAndWait([] {}, task);
    }

    const std::filesystem::path folder;
    const CRefPtr<CVUMOTaskIO> mt = MakeRef<CVUMOTaskIO>("mt", 10, 1);
    const CRefPtr<CVUMOTaskBase> log = MakeRef<CVUMOTaskBase>("log", 10, 1);
    VUMO::AV::Setting setting;
    VUMO::AV::CallbackCenter callbacks;
    VUMO::AV::CVumoLocalPattern patterns;
    VUMO::AV::CompCenter components;
    VUMO::AV::DnsTaskPool dnsTasks;
    VUMO::AV::AVSignals signals;
    const CRefPtr<CScopeHolder<AVFixture>> scope = MakeRef<CScopeHolder<AVFixture>>(this);
    // Tests of the layers above add what those have.
    VUMO::AV::AVContext context{mt.get(),  log.get(),   scope.get(), &setting, &callbacks,
                                &patterns, &components, &dnsTasks,   &signals};

private:
    static int& Count() {
        static int count = 0;
        return count;
    }
};

}  // namespace test
