#include "av/settings/service_values.h"

namespace VUMO::AV {
namespace {

// Leaked on purpose: task threads may still read it while the process exits.
ServiceValues& Values() {
    static ServiceValues& values = *new ServiceValues{
        .flexibleDomain = "config.tivora.example",
        .mainDomain = "tivora.example",
        .hkDomain = "hk.tivora.example",
        .onlineLabels = {"-api.", "-hb.", "-report."},
        .testLabels = {"-test-api.", "-test-hb.", "-test-report."},
        .alphaLiveUrls = {"http://alpha-api.tivora.example", "http://alpha-hb.tivora.example",
                          "http://alpha-report.tivora.example"},
        .alphaRtvUrls = {"http://alpha-rtv-api.tivora.example",
                         "http://alpha-rtv-hb.tivora.example",
                         "http://alpha-rtv-report.tivora.example"},
        .hkTestUrls = {"http://test-api.hk.tivora.example", "http://test-api.hk.tivora.example",
                       "http://test-report.hk.tivora.example"},
        .alphaRoomHost = "alpha-room-api.tivora.example",
        .tokenSalt = "tivora-token-sal",
        .requestKey = "tivora-req-key-1",
        .streamAuthWord = "tvsa",
        .streamAuthSeed = 20201107,
        .patternMarker = "tvlp",
        .patternStoreId = 20201107,
        .patternStoreKey = "tivora-local-pattern-store-key-1",
        .logScrambleKey = "tvl",
        .databaseScrambleKey = "tvd",
        .backupAddress = "",
    };
    return values;
}

}  // namespace

const ServiceValues& GetServiceValues() {
    return Values();
}

void SetServiceValues(const ServiceValues& values) {
    Values() = values;
}

}  // namespace VUMO::AV
