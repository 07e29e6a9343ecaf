// Everything that belongs to the vendor's service rather than to this library: host names, keys and
// markers. The values are placeholders: a deployment puts its own into service_values.cpp.
#pragma once

#include <cstdint>
#include <string>

namespace VUMO::AV {

// The three endpoints of the service: requests, heartbeats, reports.
struct ServiceUrls {
    std::string base;
    std::string heartbeat;
    std::string report;
};

struct ServiceValues {
    // Hosts. A URL's host is a word for environment and application, the label and a domain.
    std::string flexibleDomain;  // configuration service
    std::string mainDomain;
    std::string hkDomain;  // service domain of the region "hk"
    ServiceUrls onlineLabels;
    ServiceUrls testLabels;
    ServiceUrls alphaLiveUrls;  // whole URLs
    ServiceUrls alphaRtvUrls;
    ServiceUrls hkTestUrls;
    std::string alphaRoomHost;  // the rooms' own API; its other hosts follow the labels above

    // Stands for the signature of applications that have none, in their tokens and in what is
    // enciphered for them. 16 characters.
    std::string tokenSalt;

    // Request bodies: AES-128 key, also the initialisation vector. 16 characters.
    std::string requestKey;

    // Proof of the low-latency publish URLs: a word of 4 letters and the seed of the hash.
    std::string streamAuthWord;
    uint32_t streamAuthSeed = 0;

    // Local pattern files and the service's enciphered answers.
    std::string patternMarker;    // 4 characters
    uint32_t patternStoreId = 0;  // not 0
    std::string patternStoreKey;  // 32 bytes

    // Scrambling of files at rest. Not a protection, only a veil.
    std::string logScrambleKey;  // 3 characters; scripts/read-log has it too
    std::string databaseScrambleKey;

    // Asked when no configured name resolves.
    std::string backupAddress;
};

// Any thread. The reference stays valid for the life of the process.
const ServiceValues& GetServiceValues();

// For tests, which link the layers themselves: the library doesn't export it. Before
// CreateAVApiImpl(), or while no SDK thread runs.
void SetServiceValues(const ServiceValues& values);

}  // namespace VUMO::AV
