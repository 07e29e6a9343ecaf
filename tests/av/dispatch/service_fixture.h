// An AV layer whose requests all go to a stand-in of the service.
#pragma once

#include <gtest/gtest.h>

#include <memory>

#include "av/dispatch/av_world.h"
#include "av/settings/service_values.h"
#include "service/library_secrets.h"
#include "service/service_standin.h"
#include "support/temp_folder.h"

namespace VUMO::AV {

class ServiceFixture : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_TRUE(service.Start());
        ServiceValues values = m_values;
        values.alphaLiveUrls = {service.http.Url(), service.http.Url(), service.http.Url()};
        SetServiceValues(values);
    }
    void TearDown() override { SetServiceValues(m_values); }

    std::unique_ptr<AVWorld> NewWorld() {
        auto world = std::make_unique<AVWorld>(folder.Path(), service.http.Host());
        world->setting.SetUseAlphaEnv(true);
        // Short times, so that several uploads and retries fit into a test's wait.
        world->collector.uploadIntervalMs = 100;
        CSpeedLogger& logger = world->collector.GetSpeedLogger();
        world->collector.speedLogParams.timeoutMs = logger.failedRetryMs = 50;
        world->Init();
        return world;
    }

    test::TempFolder folder;
    standin::ServiceStandin service{standin::SecretsOfLibrary(AVWorld::kAppId, AVWorld::kSign)};

private:
    // Read at construction, before SetUp() overrides the values, so that TearDown() gives later
    // tests the originals.
    const ServiceValues m_values = GetServiceValues();
};

}  // namespace VUMO::AV
