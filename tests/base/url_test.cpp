/*
 * Checks two small parsers against tables: host and port out of a URL, and Unix seconds out of an
 * HTTP Date header. What is missing or malformed comes back as an empty string or 0, not as an
 * error.
 */
#include "base/url.h"

#include <gtest/gtest.h>

#include "base/time_util.h"

TEST(Url, HostAndPort) {
    // A colon after the path begins is no port, and without a scheme there is neither host nor
    // port.
    const struct {
        const char *url, *host, *port;
    } cases[] = {
        {"rtmp://live.example.com:1935/app/s", "live.example.com", "1935"},
        {"http://live.example.com/a:b/c", "live.example.com", ""},
        {"https://live.example.com", "live.example.com", ""},
        {"http:///x", "", ""},
        {"live.example.com:80", "", ""},
        {"", "", ""},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(GetBaseUrl(c.url), c.host) << c.url;
        EXPECT_EQ(GetUrlPort(c.url), c.port) << c.url;
    }
}

TEST(TimeUtil, ReadsTheDateOfHttpHeaders) {
    constexpr uint64_t kTime = 784111777;
    // The name matches in either case but not inside X-Date, and the line must end in CRLF and say
    // GMT.
    const struct {
        const char* header;
        uint64_t seconds;
    } cases[] = {
        {"HTTP/1.1 200 OK\r\nDate: Sun, 06 Nov 1994 08:49:37 GMT\r\n\r\n", kTime},
        {"HTTP/2 200\r\ndate: Sun, 06 Nov 1994 08:49:37 GMT\r\n", kTime},
        {"X-Date: Mon, 07 Nov 1994 08:49:37 GMT\r\nDate: Sun, 06 Nov 1994 08:49:37 GMT\r\n", kTime},
        {"Date: Sun, 06 Nov 1994 08:49:37 GMT", 0},
        {"Date: Sun, 06 Nov 1994 08:49:37 CET\r\n", 0},
        {"Date: yesterday\r\n", 0},
        {"Date: \r\n", 0},
        {"Server: nginx\r\n", 0},
        {"", 0},
    };
    for (const auto& c : cases) EXPECT_EQ(GetTimeFromHttpHeader(c.header), c.seconds) << c.header;
}
