// The layers of an HTTP-FLV answer: header, chunks, tags.
#include <gtest/gtest.h>

#include "engine/modules/net-src/rtmp-src/chunked_decoder.h"
#include "engine/modules/net-src/rtmp-src/flv_parser.h"
#include "engine/modules/net-src/rtmp-src/http_flv_client.h"
#include "engine/modules/net-src/rtmp-src/http_response.h"

namespace AVE {
namespace {

using namespace std::string_literals;
using State = HttpResponse::State;

// Each complete header is parsed with a body behind it and then cut at every shorter length. The
// status of a broken header line stays 200, because the status line before it was already read.
TEST(HttpResponse, ReadsTheHeader) {
    const struct {
        const char* text;
        State state;
        int status;
        // Expected only for HTTP/1.1: the same header line under HTTP/1.0 leaves it false. Neither
        // the case of the letters nor blanks around the value matter.
        bool chunked;
        const char* location;
    } cases[] = {
        {"HTTP/1.1 200 OK\r\n\r\n", State::Complete, 200, false, ""},
        {"HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n", State::Complete, 200, true, ""},
        {"HTTP/1.1 200 OK\r\ntransfer-encoding:Chunked \r\n\r\n", State::Complete, 200, true, ""},
        {"HTTP/1.0 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n", State::Complete, 200, false, ""},
        {"HTTP/1.1 302\r\nLOCATION: \thttp://b/a/s\r\n\r\n", State::Complete, 302, false,
         "http://b/a/s"},
        {"HTTP/1.1 200 OK\r\nA: b\nC: d\r\n\r\n", State::Complete, 200, false, ""},
        {"HTTP/2.0 200 OK\r\n\r\n", State::ProtocolError, 0, false, ""},
        {"ICY 200 OK\r\n\r\n", State::ProtocolError, 0, false, ""},
        {"HTTP/1.1 200 OK\rX", State::HeaderError, 200, false, ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.text);
        const std::string body = "FLV";
        const std::string text = c.text + body;
        const HttpResponse r = HttpResponse::Parse(text);
        EXPECT_EQ(r.state, c.state);
        EXPECT_EQ(r.status, c.status);
        EXPECT_EQ(r.chunked, c.chunked);
        EXPECT_EQ(r.location, c.location);
        // Only a complete header has a size worth checking, and a broken one may be refused before
        // its end, so the cuts below would not apply.
        if (c.state != State::Complete) continue;
        // The size includes the blank line, so what follows it is exactly the body.
        EXPECT_EQ(text.substr(r.headerSize), body);
        for (size_t cut = 0; cut < r.headerSize; ++cut)
            EXPECT_EQ(HttpResponse::Parse(text.substr(0, cut)).state, State::Incomplete) << cut;
    }
    // A line that goes on for 70000 bytes without an end is an error and not Incomplete; otherwise
    // a caller would go on collecting bytes for as long as the peer sends them.
    EXPECT_EQ(HttpResponse::Parse("HTTP/1.1 200 OK\r\n" + std::string(70000, 'x')).state,
              State::HeaderError);
}

TEST(HttpFlvRequest, CarriesTheWholeAddressAndNothingElse) {
    // The slash near the end belongs to the query and must not be taken for one that divides the
    // path.
    const std::string longQuery = "token=" + std::string(5000, 'a') + "/b";
    // The address names no port, yet the Host line is expected to carry 80.
    const std::string request = MakeHttpFlvRequest(CStreamUrl("http://h/live/s.flv?" + longQuery));
    EXPECT_TRUE(
        request.starts_with("GET /live/s.flv?" + longQuery + " HTTP/1.1\r\nHost: h:80\r\n"));
    EXPECT_TRUE(request.ends_with("\r\n\r\n"));
    // A blank or a line break would end the address early and turn its rest into header lines of
    // the sender's choosing. The answer is an empty request, whether it stands in the host, the
    // path or the query.
    for (const char* bad :
         {"http://h/a/s?x=1 HTTP/1.1\r\nX: y", "http://h/a/s b", "http://h\n/a/s"})
        EXPECT_EQ(MakeHttpFlvRequest(CStreamUrl(bad)), "") << bad;
}

// Decodes with the unused rest coming again, `step` bytes at a time; nothing when refused.
std::optional<std::string> Decode(const std::string& wire, size_t step) {
    std::string out, pending;
    // The return value tells the decoder how much was taken. Of "abc" only "ab" is, and when the
    // whole wire comes in one call, "c" has to wait within the decoder until "d" from the next
    // chunk joins it.
    CChunkedDecoder decoder([&](uint8_t* data, int count) {
        const int used = count - count % 2;  // a consumer of pairs leaves a rest
        out.append(reinterpret_cast<char*>(data), used);
        return used;
    });
    // Feeding goes on after the last chunk. For "more" to be left over at one byte a time, a
    // finished decoder must report 0 bytes used.
    for (size_t at = 0; at < wire.size(); at += step) {
        pending += wire.substr(at, step);
        const int used = decoder.Feed(reinterpret_cast<const uint8_t*>(pending.data()),
                                      static_cast<int>(pending.size()));
        if (used < 0) return std::nullopt;
        // Only used bytes go; the rest stands in front of the next piece.
        pending.erase(0, used);
    }
    return out + (decoder.IsFinished() ? "|" + pending : "");
}

TEST(ChunkedDecoder, JoinsChunksAndRefusesBrokenOnes) {
    // The case "digits" has no closing chunk of size 0, so its result lacks the "|". Its size 1a
    // is 26, with a blank before the line end.
    const struct {
        const char* what;
        std::string wire;
        std::optional<std::string> body;  // "|" marks the end, with what stands behind it
    } cases[] = {
        {"chunks", "3\r\nabc\r\n1;ext=1\r\nd\r\n0\r\n\r\n", "abcd|"},
        {"digits", "1a \r\n" + std::string(26, 'x') + "\r\n", std::string(26, 'x')},
        {"trailer", "2\r\nab\r\n0\r\nName: x\r\n\r\nmore", "ab|more"},
        {"line feeds alone", "2\nab\n0\n\n", "ab|"},
        {"letter beyond F", "1g\r\n", std::nullopt},
        {"sign", "-1\r\n", std::nullopt},
        {"no size", "\r\n", std::nullopt},
        {"too large for any number", "fffffffffffffffff\r\n", std::nullopt},
        {"negative as a 64-bit number", "ffffffffffffffff\r\n", std::nullopt},
        {"data longer than its size", "1\r\nabc\r\n", std::nullopt},
        {"endless size line", std::string(5000, '1'), std::nullopt},
    };
    // One byte at a time cuts inside size lines and between \r and \n, three cuts at shifting
    // places, and the full length needs a single call.
    for (const auto& c : cases)
        for (const size_t step : {size_t{1}, size_t{3}, c.wire.size()})
            EXPECT_EQ(Decode(c.wire, step), c.body) << c.what << ", " << step << " at a time";
}

TEST(ChunkedDecoder, PassesDataOnBeforeTheChunkIsWhole) {
    // The size is the largest signed 64-bit number, so the chunk can't ever be complete; the four
    // bytes that came must still get out.
    EXPECT_EQ(Decode("7fffffffffffffff\r\nabcd", 100), "abcd");
}

// Writes each tag as kind, data and time, such as "axy@5 ", so that one string comparison checks
// content and order. The callbacks hold a pointer to this object, so it must stay where it was
// built.
struct FlvReading {
    std::string tags;
    std::vector<CFlvParser::Event> events;
    CFlvParser parser{[this](uint8_t* d, int n, uint32_t t) { Add('a', d, n, t); },
                      [this](uint8_t* d, int n, uint32_t t) { Add('v', d, n, t); },
                      [this](CFlvParser::Event e) { events.push_back(e); }};

    void Add(char kind, const uint8_t* data, int length, uint32_t time) {
        tags += kind + std::string(data, data + length) + "@" + std::to_string(time) + " ";
    }
    // Takes a copy because the parser wants writable bytes. The result is the number of bytes
    // used; unlike Decode(), this keeps no rest, so a test has to send the unused bytes again
    // itself.
    int Parse(std::string bytes) {
        return parser.Parse(reinterpret_cast<uint8_t*>(bytes.data()),
                            static_cast<int>(bytes.size()));
    }
};

TEST(FlvParser, SkipsTagsThatAreTooLong) {
    FlvReading in;
    // Four bytes of previous tag size, then type 9, length 0xFFFFFF and time 6: 15 bytes ahead of
    // the data.
    const std::string tooLong = "\0\0\0\0\11\377\377\377\0\0\6\0\0\0\0"s;
    // The data comes in two calls, 0x7FFFFF + 0x800000 = 0xFFFFFF bytes, so the parser must
    // remember between them how much is left to skip. One byte off, and the small tag behind it
    // would be lost.
    in.Parse("FLV\1\5\0\0\0\11"s + tooLong + std::string(0x7FFFFF, 'x'));
    in.Parse(std::string(0x800000, 'x') + "\0\0\0\0\11\0\0\1\0\0\7\0\0\0\0z"s);
    EXPECT_EQ(in.tags, "vz@7 ");
}

TEST(FlvParser, CutsTagsOut) {
    const std::string header = "FLV\1\5\0\0\0\11"s;
    const std::string audio = "\0\0\0\0\10\0\0\2\0\0\5\0\0\0\0xy"s;
    const std::string script = "\0\0\0\0\22\0\0\1\0\0\5\0\0\0\0?"s;
    // The byte after the three time bytes holds the top eight bits: 0x01000006 is 16777222.
    const std::string video = "\0\0\0\0\11\0\0\1\0\0\6\1\0\0\0z"s;

    FlvReading in;
    // One byte short of the 9-byte header, so nothing is used and all of it comes again below.
    EXPECT_EQ(in.Parse("FLV\1\5\0\0\0"s), 0);
    // The script tag counts as used, 16 bytes, though neither callback gets it. The 14 bytes of
    // the video tag are left, one short of its 15-byte head.
    EXPECT_EQ(in.Parse(header + audio + script + video.substr(0, 14)), 9 + 17 + 16);
    // With its head whole, the tag is taken although no data has come. The "z" that opens the next
    // call completes it.
    EXPECT_EQ(in.Parse(video.substr(0, 15)), 15);
    EXPECT_EQ(in.Parse("z" + audio.substr(0, 16)), 1 + 16) << "the begin of a tag is kept";
    EXPECT_EQ(in.Parse("y" + video), 1 + 16);
    EXPECT_EQ(in.tags, "axy@5 vz@16777222 axy@5 vz@16777222 ");
    // One event for the whole stream, however many calls it took.
    EXPECT_EQ(in.events, std::vector{CFlvParser::Event::HeaderRead});

    EXPECT_EQ(FlvReading().Parse("FLV\1\5\0\0\0\1"s + audio), 9 + 17) << "header size too small";
    // The second one has the right letters but a header size of 0xFF000000, and is refused with
    // the same event.
    for (const auto& bad : {"FLX\1\5\0\0\0\11"s, "FLV\1\5\xFF\0\0\0"s}) {
        FlvReading refused;
        EXPECT_EQ(refused.Parse(bad), -1);
        EXPECT_EQ(refused.events, std::vector{CFlvParser::Event::BadSignature});
    }
}

}  // namespace
}  // namespace AVE
