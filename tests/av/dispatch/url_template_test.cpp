/*
 * Pins down the string functions that turn templates and configured URLs into the ones that are
 * requested, and the reading of HTTP-DNS answers. The functions work on their arguments alone, so
 * the tests have no fixture and compare whole results. Several functions signal unusable input by
 * returning false or something empty, and the tests also check what is left in the output
 * arguments then.
 */
#include "av/dispatch/url_template.h"

#include <gtest/gtest.h>

#include "av/dispatch/http_dns.h"

namespace VUMO::AV {
namespace {

// One call fills the first placeholder and leaves the second. With the last argument true, the
// name s1 becomes vumotest-7-s1, the 7 being the third argument. A template that starts with the
// placeholder, or has none, is refused and left unchanged.
TEST(UrlTemplate, FillsStreamNamesOnceAndNeverAtTheStart) {
    std::string url = "rtmp://h/live/{STREAM_NAME}?n={STREAM_NAME}";
    EXPECT_TRUE(FormatUrl(url, "s1", 7, true));
    EXPECT_EQ(url, "rtmp://h/live/vumotest-7-s1?n={STREAM_NAME}");
    for (const char* bad : {"{STREAM_NAME}/x", "rtmp://h/live"}) {
        url = bad;
        EXPECT_FALSE(FormatUrl(url, "s1", 7, false)) << bad;
        EXPECT_EQ(url, bad);
    }
}

TEST(UrlTemplate, DispatchUrlsCarryNamesSafelyAndFallBackToAddresses) {
    const std::string form = "https://d.test/q/{APPNAME}?u={ID_NAME}&s={STREAM_NAME}&t={TYPE}";
    // The URL with the host name comes first, then one for each address that isn't empty. Those
    // with addresses use http even though the template says https.
    EXPECT_EQ(MakeDispatchUrlList(form, {"10.0.0.1", "", "10.0.0.2"}, "ann", "live", "s-1_a.b~%41",
                                  "pull"),
              (std::vector<std::string>{"https://d.test/q/live?u=ann&s=s-1_a.b~%41&t=pull",
                                        "http://10.0.0.1/q/live?u=ann&s=s-1_a.b~%41&t=pull",
                                        "http://10.0.0.2/q/live?u=ann&s=s-1_a.b~%41&t=pull"}));
    // A space, line breaks, quotes and non-ASCII bytes are percent-encoded, so a name can't break
    // up the request. The percent sign of %41 above is kept, as encoding it again would change a
    // name that is already encoded.
    EXPECT_EQ(MakeDispatchUrlList(form, {}, "a b\r\n\"", "", "\xC3\xA4", "push"),
              std::vector<std::string>{"https://d.test/q/?u=a%20b%0D%0A%22&s=%C3%A4&t=push"});
    EXPECT_TRUE(MakeDispatchUrlList(form, {}, "", "live", "s", "pull").empty()) << "no user";
    // A template without placeholders needs no user. Having no path either, it yields one URL in
    // spite of the address given.
    EXPECT_EQ(MakeDispatchUrlList("http://d.test", {"10.0.0.1"}, "", "", "", "").size(), 1u);
}

TEST(UrlTemplate, ChangesUrls) {
    const struct {
        const char *url, *port, *changed;
    } ports[] = {
        {"rtmp://h/app/s", "1935", "rtmp://h:1935/app/s"},
        {"rtmp://h:80/app", "1935", "rtmp://h:1935/app"},
        {"rtmp://h/", "1935", "rtmp://h:1935"},
        {"rtmp://h", "", "rtmp://h"},
        {"h/app", "1935", "h/app"},
        {"rtmp://h/app/s?t=12:30", "1935", "rtmp://h:1935/app/s?t=12:30"},
        {"http://[::1]:80/a", "81", "http://[::1]:81/a"},
        {"http://[::1]/a", "81", "http://[::1]:81/a"},
    };
    // The table covers a port that is added or replaced, a lone slash that is dropped, and a URL
    // without a scheme that stays as it is. The colon in t=12:30 or inside the brackets of an IPv6
    // host must not be taken for the start of a port.
    for (const auto& c : ports) EXPECT_EQ(SetUrlPort(c.url, c.port), c.changed) << c.url;

    EXPECT_EQ(AppendUrlParams("u", "b=2"), "u?b=2");
    EXPECT_EQ(AppendUrlParams("u?", "b=2"), "u?b=2");
    EXPECT_EQ(AppendUrlParams("u?a=1", "b=2"), "u?a=1&b=2");
    EXPECT_EQ(AppendUrlParams("u?a=1", ""), "u?a=1");

    // The application name is what stands between the slash after the host and the next one, so it
    // needs a slash behind it and at least one character.
    EXPECT_EQ(GetAppNameFromUrl("rtmp://h/live/s"), "live");
    EXPECT_EQ(GetAppNameFromUrl("rtmp://h/live"), "");
    EXPECT_EQ(GetAppNameFromUrl("rtmp://h//s"), "");

    std::string name = "s?x=1?y", params;
    // The same string is input and output here, so the function mustn't read the input after
    // writing the name. It splits at the first question mark; the second stays in the parameters.
    EXPECT_TRUE(SplitStreamParams(name, name, params));
    EXPECT_EQ(name + "|" + params, "s|x=1?y");
    // False means that one of the two parts is empty. Both outputs are written all the same.
    EXPECT_FALSE(SplitStreamParams("?x=1", name, params));
    EXPECT_EQ(name + "|" + params, "|x=1");
    EXPECT_FALSE(SplitStreamParams("s", name, params));
    EXPECT_EQ(name + "|" + params, "s|");
}

TEST(HttpDns, BuildsQueriesAndReadsAnswers) {
    // Here a space becomes a plus sign, unlike in the dispatch URLs, where it is %20.
    EXPECT_EQ(UrlEncode("a b/c:d"), "a+b%2Fc%3Ad");
    EXPECT_EQ(HttpDns::MakeQueryUrl("http://q/?u={STREAM_URL}", "rtmp://h/s"),
              "http://q/?u=rtmp%3A%2F%2Fh%2Fs");
    // Nothing to put into the placeholder means no query at all. A template without one doesn't
    // need the URL.
    EXPECT_EQ(HttpDns::MakeQueryUrl("http://q/?u={STREAM_URL}", ""), "");
    EXPECT_EQ(HttpDns::MakeQueryUrl("http://q/", ""), "http://q/");

    std::vector<std::string> ips;
    // An item without an address is skipped without spoiling the rest, and the order of the others
    // is kept.
    EXPECT_TRUE(
        HttpDns::ParseAnswer("qiniu", R"({"items":[{"ip":"1.1.1.1"},{},{"ip":"::1"}]})", ips));
    EXPECT_EQ(ips, (std::vector<std::string>{"1.1.1.1", "::1"}));
    for (const char* bad : {"{}", "<html>", "[]"})
        EXPECT_FALSE(HttpDns::ParseAnswer("qiniu", bad, ips));
    // An answer of another type counts as read, whatever its text.
    EXPECT_TRUE(HttpDns::ParseAnswer("other", "anything", ips));
}

}  // namespace
}  // namespace VUMO::AV
