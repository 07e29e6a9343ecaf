#pragma once

#include <string>
#include <string_view>

namespace standin {

// Whether a client's signature (0x10, r, s) fits its public key, a short-form point of secp128r1.
// Of the message, exactly 16 bytes count.
bool VerifySignature(const std::string& publicKey, const std::string& message,
                     std::string_view signature);

}  // namespace standin
