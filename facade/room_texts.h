// Checks of what the application gives for the users of a room.
#pragma once

#include <cstring>
#include <optional>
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

// Nothing when a user has no valid ID. No users at all are an empty list.
inline std::optional<std::vector<std::string>> UserIDs(const ROOM::VumoUser* users,
                                                       unsigned count) {
    if (!users && count) return std::nullopt;
    std::vector<std::string> ids;
    for (unsigned i = 0; i < count; ++i) {
        if (!IsGiven(users[i].userID)) return std::nullopt;
        ids.emplace_back(users[i].userID);
    }
    return ids;
}

// For the room's interface; valid as long as the texts. A null ends it: the list of nobody is a
// list too.
inline std::vector<const char*> Pointers(const std::vector<std::string>& texts) {
    std::vector<const char*> pointers;
    for (const std::string& text : texts) pointers.push_back(text.c_str());
    pointers.push_back(nullptr);
    return pointers;
}

}  // namespace VUMO::TIVORA
