// The certificate bundle that HTTPS requests to the service's domains trust.
#pragma once

#include <memory>
#include <string>

namespace VUMO::AV {

// Fetches it and stores it, on "mt"; not once the owner has ended.
void FetchCertData(const std::weak_ptr<char>& owner);

// PEM text of one or more certificates, all of them of authorities.
bool IsCABundle(const std::string& pem);

}  // namespace VUMO::AV
