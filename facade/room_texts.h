// Checks of what the application gives for the users of a room.
#pragma once

#include <cstring>
#include <string>
#include <vector>

#include "tivora/room_types.h"

namespace VUMO::TIVORA {

// Of room messages; what else is too long the room refuses.
constexpr size_t kMaxMessageLength = 512;

// A text that fills its field has no end.
template <size_t size>
bool IsGiven(const char (&field)[size]) {
    const size_t length = strnlen(field, size);
    return length > 0 && length < size;
}

// Empty when a user has no valid ID, or there is none.
inline std::vector<std::string> UserIDs(const ROOM::VumoUser* users, unsigned count) {
    std::vector<std::string> ids;
    for (unsigned i = 0; users && i < count; ++i) {
        if (!IsGiven(users[i].userID)) return {};
        ids.emplace_back(users[i].userID);
    }
    return ids;
}

// For the room's interface; valid as long as the texts.
inline std::vector<const char*> Pointers(const std::vector<std::string>& texts) {
    std::vector<const char*> pointers;
    for (const std::string& text : texts) pointers.push_back(text.c_str());
    return pointers;
}

}  // namespace VUMO::TIVORA
