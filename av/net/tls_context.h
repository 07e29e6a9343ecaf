// Trusted roots and verification time of a new TLS connection.
#pragma once

#include <openssl/ssl.h>

#include <cstdint>
#include <string_view>

namespace VUMO::BASE {

// Certificates in a PEM text that could be read.
int CountCertificates(std::string_view pem);

// Makes the context trust the text's certificates and no others; answers their number.
int SetTrustedCerts(SSL_CTX* context, std::string_view pem);

// Checks validity periods against this time. 0: it is unknown, periods aren't checked.
void SetVerifyTime(SSL_CTX* context, uint64_t seconds);

}  // namespace VUMO::BASE
