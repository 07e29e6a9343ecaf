/*
 * Turns numeric states and types into fixed words for logs and reports. Each function except
 * BoolToString() passes its own list of pairs to Find(), together with the word for values outside
 * the list. The results are string literals, so callers may keep the pointers and must not free
 * them. The numbers are written out here and have to match those that callers pass.
 */
#include "base/names.h"

#include <initializer_list>

namespace {

struct Word {
    int value;
    const char* text;
};

// Searches from the front, so the first of two equal values would win. The list lives only until
// the call ends, but the texts it points to are literals and outlast it.
const char* Find(std::initializer_list<Word> words, int value, const char* unknown) {
    for (const Word& word : words)
        if (word.value == value) return word.text;
    return unknown;
}

}  // namespace

const char* BoolToString(bool value) {
    return value ? "true" : "false";
}

// 32 is a listed value with the word UNKNOWN; the gap from 6 to 31 gives INVALID, as does
// everything else outside the list.
const char* NetTypeName(int type) {
    return Find(
        {{0, "NONE"}, {1, "LINE"}, {2, "WIFI"}, {3, "2G"}, {4, "3G"}, {5, "4G"}, {32, "UNKNOWN"}},
        type, "INVALID");
}

// The values have wide gaps: 11 to 104, for instance, give the empty text, so a log line shows
// nothing in that place.
const char* LiveStateName(int state) {
    return Find({{0, "BEGIN"},
                 {1, "END"},
                 {2, "TEMP_BROKEN"},
                 {3, "FATAL_ERROR"},
                 {4, "CREATE_STREAM_ERROR"},
                 {5, "FETCH_STREAM_ERROR"},
                 {6, "NO_STREAM_ERROR"},
                 {7, "MEDIA_SERVER_NETWORK_ERROR"},
                 {8, "DNS_RESOLVE_ERROR"},
                 {9, "NOT_LOGIN_ERROR"},
                 {10, "LOGIC_SERVER_NETWORK_ERROR"},
                 {105, "PUBLISH_BAD_NAME_ERROR"},
                 {106, "HTTP_DNS_RESOLVE_ERROR"},
                 {66547, "PUBLISH_FORBID_ERROR"},
                 {66550, "PUBLISH_MANAGER_STOP_ERROR"},
                 {131073, "PUBLISH_DENIED_ERROR"},
                 {197612, "PLAY_STREAM_NOT_EXIST_ERROR"},
                 {197619, "PLAY_FORBID_ERROR"},
                 {262145, "PLAY_DENIED_ERROR"}},
                state, "");
}

// Numbered differently from ProtocolTypeName(), where 0 is udp and 1 is rtmp; the two can't stand
// in for each other.
const char* SourceProtocolName(int protocol) {
    return Find({{0, "RTMP"}, {1, "FVL"}}, protocol, "");
}

// A zeroed state reads as Logined, not as the fallback.
const char* LoginStateName(int state) {
    return Find({{0, "Logined"}, {1, "Logouted"}}, state, "Invalid State");
}

const char* PlayStateName(int state) {
    return Find({{0, "Ended"},
                 {1, "Waiting Network Recover"},
                 {2, "Waiting Dns Query"},
                 {3, "Starting Engine"},
                 {4, "Started"},
                 {5, "Waiting Stream List"}},
                state, "Invalid Play State");
}

// Not the play numbering: 3 is the DNS query here but Starting Engine in PlayStateName(), and
// Started is 5 instead of 4.
const char* PublishStateName(int state) {
    return Find({{0, "Ended"},
                 {1, "Waiting Clean State"},
                 {2, "Waiting Network Recover"},
                 {3, "Waiting Dns Query"},
                 {4, "Starting Engine"},
                 {5, "Started"}},
                state, "Invalid Publish State");
}

const char* PrePlayStateName(int state) {
    return Find({{0, "Ended"}, {1, "Starting Connection"}, {2, "Started"}, {3, "Error"}}, state,
                "Invalid PrePlay State");
}

// The additional state 1 moves the later ones up by one against PrePlayStateName(): Error is 4
// here and 3 there.
const char* PrePublishStateName(int state) {
    return Find({{0, "Ended"},
                 {1, "Waiting Speed Test"},
                 {2, "Starting Connection"},
                 {3, "Started"},
                 {4, "Error"}},
                state, "Invalid PrePublish State");
}

// The list starts at 1, so 0 gives the fallback.
const char* InfoStrategyName(int strategy) {
    return Find({{1, "Login"}, {2, "Template"}}, strategy, "Invalid Strategy");
}

const char* DomainTypeName(int type) {
    return Find({{0, "Read"}, {1, "Write"}, {2, "Report"}}, type, "Invalid Type");
}

// 3, 4 and 6 lie inside the range but are unlisted and give the fallback.
const char* LiveEventName(int event) {
    return Find({{1, "Play_BeginRetry"},
                 {2, "Play_RetrySuccess"},
                 {5, "Play_TempDisconnected"},
                 {7, "Play_VideoBreak"}},
                event, "Invalid Live Event");
}

const char* StreamTypeName(int type) {
    return Find({{0, "Single"}, {1, "Mix"}, {2, "LocalFile"}, {3, "Extra"}}, type, "INVALID");
}

const char* ResolveTypeName(int type) {
    return Find({{0, "Deprecated"}, {1, "Dispatch"}, {2, "LocalDNS"}}, type, "INVALID");
}

const char* ResourceStrategyName(int strategy) {
    return Find({{0, "cdn prefer"}, {1, "rtc prefer"}, {2, "cdn only"}, {3, "rtc only"}}, strategy,
                "INVALID");
}

const char* ResourceTypeName(int type) {
    return Find({{0, "cdn"}, {1, "rtc"}}, type, "INVALID");
}

const char* ProtocolTypeName(int type) {
    return Find({{0, "udp"}, {1, "rtmp"}, {2, "flv"}, {3, "hls"}, {4, "webrtc"}}, type, "INVALID");
}

const char* PublishErrorKindName(int kind) {
    return Find({{0, "NetworkDown"}, {1, "PublishDenied"}, {2, "PublishError"}}, kind, "Unknow");
}

// -1 has a word of its own; the fallback marks a value outside -1 to 6.
const char* ServerErrorStageName(int stage) {
    return Find({{-1, "UNKNOWN"},
                 {0, "NOERROR"},
                 {1, "SERVER"},
                 {2, "HANDSHAKE"},
                 {3, "APP"},
                 {4, "CREATE_STREAM"},
                 {5, "PUBLISH_BADNAME"},
                 {6, "SERVER_DISCONNECT"}},
                stage, "WTF");
}
