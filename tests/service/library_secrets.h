// The stand-in's secrets for an application, as the library under test has them.
#pragma once

#include <string>

#include "av/settings/service_values.h"
#include "service/cipher.h"

namespace standin {

inline Secrets SecretsOfLibrary(uint32_t appId, const std::string& appSign) {
    const auto& values = VUMO::AV::GetServiceValues();
    return {.requestKey = values.requestKey,
            .marker = values.patternMarker,
            .unsignedKeyText = values.tokenSalt,
            .storeId = values.patternStoreId,
            .storeKey = values.patternStoreKey,
            .appId = appId,
            .appSign = appSign};
}

}  // namespace standin
