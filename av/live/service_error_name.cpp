/*
 * Finds the text for a code of the service in a fixed table, for people to read.
 */
#include "av/live/service_error_name.h"

namespace VUMO::AV {

// The result is never null and points to a string literal: it stays valid and must not be freed.
const char* ServiceErrorName(uint32_t code) {
    // Texts aren't unique: 120 and 41001 are both "Live Save Failed", 121 and 41003 both "Live
    // don't Exist". Whoever needs to tell them apart must keep the code.
    static constexpr struct {
        uint32_t code;
        const char* name;
    } kNames[] = {
        {1, "Failure"},
        {2, "Input Arguments Error"},
        {3, "AppID/AppSign Error"},
        {101, "App don't Exist"},
        {102, "AppID Input Error"},
        {110, "Room Save Failed"},
        {111, "Room don't Exist"},
        {120, "Live Save Failed"},
        {121, "Live don't Exist"},
        {122, "StreamID Already Exist"},
        {123, "Live State Error"},
        {130, "Play Save Failed"},
        {131, "Online Numbers Save Failed"},
        {132, "Play Record don't Exist"},
        {140, "Stream Saved Failed"},
        {141, "Stream don't Exist"},
        {150, "MixStream Input StreamID don't Exist"},
        {151, "MixStream Failed"},
        {152, "Stop MixStream Failed"},
        {153, "MixStream Input Arguments Error"},
        {154, "MixStream Ouput Arguments Error"},
        {155, "MixStream Input Resolution Error"},
        {156, "MixStream Ouput Resolution Error"},
        {157, "MixStream is not Configured"},
        {401, "Speed Test Save Failed"},
        {402, "Speed Test Log Save Failed"},
        {501, "MixStream QPS OverLoad"},
        {40001, "Create Access Token Failed"},
        {40002, "Access Token Invalid"},
        {40003, "AppID is Empty"},
        {40004, "AppID Error"},
        {40005, "AppSecret Error"},
        {41001, "Live Save Failed"},
        {41002, "Live Channel don't Exist"},
        {41003, "Live don't Exist"},
        {41004, "Stream Already Exist"},
    };
    // Searched from the front, so a code entered twice would give its first text. 122 gives
    // "StreamID Already Exist"; 0 isn't listed and falls through to the default.
    for (const auto& entry : kNames)
        if (entry.code == code) return entry.name;
    return "Unknown Error";
}

}  // namespace VUMO::AV
