// TLS against OpenSSL's own server program.
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <regex>

#include "av/net/ca_bundle.h"
#include "av/net/http_fixture.h"
#include "av/net/tls_context.h"
#include "support/child_process.h"
#include "support/test_certificates.h"

namespace VUMO::BASE {
namespace {

// The two global hooks read this fixture's members, so a test changes trusted or serverTime
// between two calls of Ask and the next request sees the new value.
class HttpsTest : public testing::Test, protected HttpFixture {
protected:
    void SetUp() override {
        m_folder = testing::TempDir() + "https" + std::to_string(getpid());
        std::filesystem::create_directories(m_folder);
        RootCertLoader = [this](std::string& pem) {
            pem = trusted;
            return true;
        };
        ServerTimeGetter = [this] { return serverTime; };
    }
    // The hooks hold this, so they are emptied before the fixture's members are destroyed.
    void TearDown() override {
        RootCertLoader = nullptr;
        ServerTimeGetter = nullptr;
        std::filesystem::remove_all(m_folder);
    }

    // Serves a page with that certificate and asks for it as https://host. The client trusts the
    // roots in the file as well, if there is one.
    int Ask(const test::TestAuthority& authority, time_t from, time_t until,
            const std::string& host, const std::string& ownRoots = "") {
        const std::string pem = m_folder + "/server.pem", log = m_folder + "/log";
        // A log left by the former call would still hold that server's ACCEPT line, and the loop
        // below would pick up a dead port.
        std::filesystem::remove(log);
        // The certificate names media.example whatever host is asked for, so another host gives a
        // name mismatch.
        authority.Issue("media.example", from, until, pem);
        // Port 0 lets the system choose a free port, which then has to be read from what the
        // server prints.
        test::ChildProcess server(
            {"openssl", "s_server", "-accept", "127.0.0.1:0", "-www", "-cert", pem}, log);
        std::smatch port;
        std::string output;
        // Polls for up to about five seconds, 500 times 10 ms, and rereads the whole log each
        // time. The pattern ends in a white space so that a half-written port, such as 401 of
        // 40123, doesn't match. The matches in port point into output, so output must not change
        // after the break.
        for (int i = 0; i < 500; ++i) {
            std::ifstream in(log);
            output.assign(std::istreambuf_iterator<char>(in), {});
            if (std::regex_search(output, port, std::regex("ACCEPT [0-9.]+:([0-9]+)\\s"))) break;
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        }
        if (port.empty()) ADD_FAILURE() << "no server: " << output;
        const std::string url = "https://" + host + ":" + port.str(1) + "/";
        // References are enough here, unlike in StartGet, because get() holds this function until
        // the answer is in.
        return Start([&](int, const HttpClientPtr& client) {
                   client->SetCAInfo(ownRoots);
                   return HttpClientGet(client, url, {{"127.0.0.1", 2}}) == kHttpSetupOk;
               })
            .get()
            .error;
    }

    const time_t now = time(nullptr);
    // The order of declaration matters: trusted is built from known, and serverTime from now.
    const test::TestAuthority known{"Known"}, stranger{"Stranger"};
    std::string trusted = known.Pem();
    uint64_t serverTime = now;
    std::string m_folder;
};

TEST_F(HttpsTest, TrustsOnlyValidCertificatesOfKnownAuthorities) {
    const time_t hour = 3600;
    EXPECT_EQ(Ask(known, now - hour, now + hour, "media.example"), 0);
    EXPECT_EQ(Ask(known, now - 2 * hour, now - hour, "media.example"),
              CURLE_PEER_FAILED_VERIFICATION)
        << "expired";
    EXPECT_EQ(Ask(known, now - hour, now + hour, "other.example"), CURLE_PEER_FAILED_VERIFICATION)
        << "another host's";
    EXPECT_EQ(Ask(stranger, now - hour, now + hour, "media.example"),
              CURLE_PEER_FAILED_VERIFICATION)
        << "unknown authority";

    // 90 minutes ago lies between the certificate's start two hours ago and its end one hour ago.
    // The same dates failed above, when the service's clock agreed with the local one.
    serverTime = now - 90 * 60;
    EXPECT_EQ(Ask(known, now - 2 * hour, now - hour, "media.example"), 0)
        << "still valid by the service's clock";
    serverTime = 0;
    EXPECT_EQ(Ask(known, now - 2 * hour, now - hour, "media.example"), 0)
        << "dates don't count before the service's time is known";
    serverTime = now;
    // The loader still returns true, but its text holds no certificate, so even the known
    // authority is refused.
    trusted = "<html>no certificate</html>";
    EXPECT_EQ(Ask(known, now - hour, now + hour, "media.example"), CURLE_PEER_FAILED_VERIFICATION)
        << "the built-in authorities don't know the test's";
}

TEST_F(HttpsTest, RootsOfOneClientAreNotTrustedByTheOthers) {
    const std::string roots = m_folder + "/roots.pem";
    // The temporary stream closes at the end of this statement, so the file is complete before the
    // client reads it.
    std::ofstream(roots) << stranger.Pem();
    const auto askStranger = [&](const std::string& ownRoots) {
        return Ask(stranger, now - 60, now + 60, "media.example", ownRoots);
    };
    EXPECT_EQ(askStranger(roots), 0);
    // Asked after the request that succeeded, so trust that leaked from the first client would
    // show here.
    EXPECT_EQ(askStranger(""), CURLE_PEER_FAILED_VERIFICATION);
    EXPECT_EQ(Ask(known, now - 60, now + 60, "media.example", roots), 0)
        << "beside the common ones";
}

TEST(CABundle, HoldsReadableCertificates) {
    // The small set is pinned to exactly three, so a root added to it or dropped must change this
    // number too. The full set has just a lower bound.
    EXPECT_EQ(CountCertificates(GetBuiltInCACerts(CABundle::Service)), 3);
    EXPECT_GT(CountCertificates(GetBuiltInCACerts(CABundle::Full)), 100);
}

}  // namespace
}  // namespace VUMO::BASE
