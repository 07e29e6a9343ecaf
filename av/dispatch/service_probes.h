#pragma once

namespace VUMO::AV {

// Asks the endpoints that the configuration had switched off whether they work again, and switches
// them on if so. After good initialisation data, on "mt".
void VerifyCoreFunctions();

}  // namespace VUMO::AV
