// Fills the records that the application's callbacks get.
#pragma once

#include <cstring>
#include <string>
#include <vector>

#include "base/json.h"

namespace VUMO::ROOM {

// The user IDs that the application's records can hold.
constexpr size_t kMaxUserID = 63;

// Of longer texts no more is kept: no field of a record can hold them, so that they are left empty
// as if they were whole.
inline std::string ReadText(const AV::CVumoJson& json) {
    constexpr size_t kTooLong = 514;
    std::string text = json.GetStdString();
    if (text.size() > kTooLong) text = text.substr(0, kTooLong);
    return text;
}

// False, and the field stays empty: the text is empty, or too long for it.
template <size_t size>
bool CopyText(char (&to)[size], const std::string& text) {
    if (text.empty() || text.size() >= size) return false;
    std::memcpy(to, text.data(), text.size());
    return true;
}

// Elements whose user ID doesn't fit are passed over, and as many empty records stand at the end:
// the count stays the list's. fill(to, from) copies what is beyond the user.
template <typename Public, typename Record, typename Fill>
std::vector<Public> MakeArray(const std::vector<Record>& records, Fill fill) {
    std::vector<Public> array(records.size());
    auto to = array.begin();
    for (const Record& record : records) {
        if (!CopyText(to->userID, record.userID)) continue;
        CopyText(to->userName, record.userName);
        fill(*to++, record);
    }
    return array;
}

}  // namespace VUMO::ROOM
