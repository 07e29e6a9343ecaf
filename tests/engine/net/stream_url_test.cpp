/*
 * Checks how CStreamUrl splits a stream address into its parts, and which addresses it refuses. A
 * table takes accepted addresses through Parse and all getters, and a list holds the refused ones,
 * for which Parse returns 1 instead of 0.
 */
#include "engine/net/stream_url.h"

#include <gtest/gtest.h>

using AVE::CStreamUrl;

TEST(StreamUrl, TakesAddressesApart) {
    const struct {
        // Port 0 stands for none: "h:" and 70000, which is above 65535, both give it, and the
        // address is still accepted. The last slash before the query ends the application, so
        // "live/room/s" gives "live/room" and "s", but a stream with "mp4:" keeps its own slashes.
        const char *url, *host;
        int port;
        const char *app, *stream, *query, *path;
    } cases[] = {
        {"rtmp://h/live/s", "h", 0, "live", "s", "", "live/s"},
        {"rtmp://h:1935/live/s?token=x", "h", 1935, "live", "s", "token=x", "live/s"},
        {"rtmp://h/live/room/s", "h", 0, "live/room", "s", "", "live/room/s"},
        {"rtmp://h/live/mp4:a/b", "h", 0, "live", "mp4:a/b", "", "live/mp4:a/b"},
        {"http://h:8080/live/s.flv?x=y", "h", 8080, "live", "s.flv", "x=y", "live/s.flv"},
        {"rtmp://h/live/s?token=ab/cd", "h", 0, "live", "s", "token=ab/cd", "live/s"},
        {"rtmp://h/live/s?u=a:b/c/d?e", "h", 0, "live", "s", "u=a:b/c/d?e", "live/s"},
        {"rtmp://h:/a/s", "h", 0, "a", "s", "", "a/s"},
        {"rtmp://h:70000/a/s", "h", 0, "a", "s", "", "a/s"},
        {"rtmp://h/a/s?", "h", 0, "a", "s", "", "a/s"},
        {"rtmp:///app/s", "", 0, "app", "s", "", "app/s"},
        {"rtmp://[::1]:1935/app/s", "[", 0, "app", "s", "", "app/s"},
    };
    for (const auto& c : cases) {
        // All rows share the lines below, so a failure has to name its address.
        SCOPED_TRACE(c.url);
        CStreamUrl url;
        EXPECT_EQ(url.Parse(c.url), 0);
        EXPECT_EQ(url.GetHost(), c.host);
        EXPECT_EQ(url.GetPort(), c.port);
        EXPECT_EQ(url.GetApp(), c.app);
        EXPECT_EQ(url.GetStream(), c.stream);
        EXPECT_EQ(url.GetQuery(), c.query);
        EXPECT_EQ(url.GetPath(), c.path);
    }
}

TEST(StreamUrl, RefusesAddressesWithoutApplicationAndStream) {
    for (const char* text : {"", "h/app/s", "rtmp://", "rtmp://h", "rtmp://h:", "rtmp://h:1935",
                             "rtmp://h/app", "rtmp://h/app/", "rtmp://h//s", "rtmp://h?a/b"})
        EXPECT_EQ(CStreamUrl().Parse(text), 1) << text;

    CStreamUrl url("rtmp://h/app");
    EXPECT_EQ(url.GetApp(), "app") << "what was found stays readable";
}
