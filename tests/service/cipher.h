// The ciphers that the service and the library share, written a second time with libcrypto only:
// what the library sends is checked against this, not against its own code.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

namespace standin {

// What both sides must know. The marker word and the store's key belong to the service, the
// application's identity to whoever runs the test.
struct Secrets {
    std::string requestKey;       // 16 characters, key and initialisation vector of request bodies
    std::string marker;           // 4 characters around every enciphered answer
    std::string unsignedKeyText;  // stands for the signature of an application without one
    uint32_t storeId = 0;
    std::string storeKey;  // 32 bytes
    uint32_t appId = 0;
    std::string appSign;
};

// Enciphers an answer for one application (its number and signature), or for the store.
std::string EncipherForApp(const std::string& content, const Secrets& secrets);
std::string EncipherForStore(const std::string& content, const Secrets& secrets);

// The JSON text of a request body "s=HEX" or {"s":"HEX"}. Nothing when it isn't one.
std::optional<std::string> DecipherBody(const std::string& body, const Secrets& secrets);

std::string Md5(const std::string& bytes);
std::string Hex(const std::string& bytes);

}  // namespace standin
