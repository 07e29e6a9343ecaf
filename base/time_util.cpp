#include "base/time_util.h"

#include <strings.h>

#include <chrono>
#include <ctime>

#include "base/log.h"

namespace {

constexpr char kTag[] = "util";

// Where the value of the date line begins: the name may be in any case, as HTTP/2 has it in lower.
size_t FindDateValue(const std::string& header) {
    static constexpr char kName[] = "Date: ";
    constexpr size_t kLength = sizeof kName - 1;
    for (size_t line = 0; line < header.size();) {
        if (strncasecmp(header.c_str() + line, kName, kLength) == 0) return line + kLength;
        const size_t end = header.find('\n', line);
        if (end == std::string::npos) break;
        line = end + 1;
    }
    return std::string::npos;
}

uint64_t Fail(int line, const char* reason) {
    vumolog_print(1, ESYSLOG_NOTICE, kTag, line, "[GetTimeFromHttpHeader] %s", reason);
    return 0;
}

}  // namespace

uint64_t GetCurrentTimeMs() {
    using namespace std::chrono;
    return static_cast<uint64_t>(
        duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count());
}

uint32_t GetCurrentTimeSec() {
    return static_cast<uint32_t>(GetCurrentTimeMs() / 1000);
}

uint64_t GetTimeFromHttpHeader(const std::string& header) {
    const size_t begin = FindDateValue(header);
    if (begin == std::string::npos) return Fail(__LINE__, "can not find key date");
    const size_t end = header.find("\r\n", begin);
    if (end == std::string::npos) return Fail(__LINE__, "can not find date's end");
    const std::string date = header.substr(begin, end - begin);
    if (date.empty()) return Fail(__LINE__, "get date error");
    TV_LOG(ESYSLOG_NOTICE, "[GetTimeFromHttpHeader] date from http header %s", date.c_str());

    tm parts{};
    const char* rest = strptime(date.c_str(), "%a, %d %b %Y %H:%M:%S ", &parts);
    if (!rest) return Fail(__LINE__, "strptime is nullptr");
    if (std::string(rest) != "GMT") return Fail(__LINE__, "don't have GMT");
    const time_t seconds = timegm(&parts);
    return seconds == -1 ? Fail(__LINE__, "mktime error") : static_cast<uint64_t>(seconds);
}
