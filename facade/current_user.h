// Who the application logs in as. Any thread.
#pragma once

#include <mutex>
#include <string>

namespace VUMO::TIVORA {

class CurrentUser {
public:
    struct Names {
        std::string id;
        std::string name;
    };

    // False, and the former user stays: a text is missing, too long, or the ID has a blank.
    bool Set(const char* userID, const char* userName);
    std::string GetID();
    // Makes a user up for good when the application gave none.
    Names GetOrMakeUp(unsigned appID);

private:
    std::mutex m_mutex;
    Names m_names;
};

}  // namespace VUMO::TIVORA
