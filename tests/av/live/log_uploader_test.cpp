// Log files on their way to the service.

#include "av/live/log_uploader.h"

#include <filesystem>
#include <fstream>

#include "av/live/log_archive.h"
#include "av/settings/log_writer.h"
#include "av/settings/service_values.h"
#include "av/settings/task_runner.h"
#include "av_application.h"

using namespace std::chrono_literals;

namespace VUMO::AV {
namespace {

// What unzip gets out of one entry.
std::string Unpack(const std::string& archive, const std::string& entry) {
    // The archive is tested first, with its messages sent to stderr, so the pipe carries nothing
    // but the entry. A damaged archive fails the whole command. The paths are not quoted and must
    // contain no spaces.
    const std::string command =
        "unzip -tq " + archive + " >&2 && unzip -p " + archive + " " + entry;
    std::string text;
    FILE* const pipe = popen(command.c_str(), "r");
    char piece[4096];
    for (size_t n; (n = fread(piece, 1, sizeof piece, pipe)) > 0;) text.append(piece, n);
    // pclose waits for the command and returns its status, so it follows the reading to the end.
    EXPECT_EQ(pclose(pipe), 0) << command;
    return text;
}

TEST(LogArchive, HoldsTheLastPartOfLongFiles) {
    test::TempDir dir;
    const std::string line(99, 'x');
    {
        // The block closes this stream, so the whole file is on disk before it is archived.
        std::ofstream longFile(dir.File("1.txt"));
        longFile << "first\n";
        // Each round writes 99 characters and a line feed, 100 bytes, so the file exceeds the
        // limit by at least 5000 bytes.
        for (uint64_t size = 0; size < kMaxArchivedLog + 5000; size += 100)
            longFile << line << '\n';
        longFile << "last\n";
        std::ofstream(dir.File("2.txt"));
        std::ofstream(dir.File("3.txt")) << "short";
    }
    const std::string archive = dir.File("a.zip");
    // The empty file and the missing one must not make the archive fail.
    ASSERT_TRUE(CreateZipFile(archive, {dir.File("1.txt"), dir.File("2.txt"), dir.File("3.txt"),
                                        dir.File("missing.txt")}));
    const std::string text = Unpack(archive, "1.txt.txt");
    EXPECT_LE(text.size(), kMaxArchivedLog);
    // The text has to start with a whole line. Dropping one that was cut costs at most 100 bytes,
    // well within this margin of 200.
    EXPECT_GT(text.size(), kMaxArchivedLog - 200);
    EXPECT_TRUE(text.starts_with(line + "\n") && text.ends_with("\nlast\n"));
    EXPECT_EQ(Unpack(archive, "3.txt.txt"), "short");
    EXPECT_FALSE(CreateZipFile("/nowhere/a.zip", {}));
}

class LogUploaderTest : public testing::Test {
protected:
    std::string LogOf(const standin::Request& upload) {
        const std::string archive = app.dir.File("arrived.zip");
        // The temporary stream is closed at the end of the statement, so unzip finds a complete
        // file.
        std::ofstream(archive, std::ios::binary) << upload.files.at("logs");
        std::string log = Unpack(archive, "vumoavlog1.txt.txt");
        std::string text;
        for (size_t at = 0, end; (end = log.find('\n', at)) != log.npos; at = end + 1) {
            std::string line = log.substr(at, end - at);
            // Scrambling again with the same key gives back the readable line; it is done line by
            // line, without the line feed.
            ScrambleText(line, GetServiceValues().logScrambleKey);
            text += line + "\n";
        }
        return text;
    }

    test::AvApplication app;
};

TEST_F(LogUploaderTest, SendsWhatWasLoggedUntilNow) {
    app.Login();
    for (int i = 0; i < 400; ++i) VumoExternalLogWithNotice("one of many");
    VumoExternalLogWithNotice("the last line");
    EXPECT_TRUE(UploadLog());
    ASSERT_TRUE(app.service.http.WaitFor("/log/upload", 1, 10s));
    const standin::Request upload = app.service.report.LogUploads()[0];
    EXPECT_NE(LogOf(upload).find("the last line"), std::string::npos);
    // One comparison for two fields: the appid "107" followed by the uin "user".
    EXPECT_EQ(upload.files.at("appid") + upload.files.at("uin"), "107user");
    EXPECT_EQ(upload.files.at("signature").size(), 32u);
    // The request's arrival does not mean that the archive is deleted yet, so this allows up to
    // five seconds for it.
    for (int i = 0; i < 500 && std::filesystem::exists(app.dir.File("vumoavlog.zip")); ++i)
        std::this_thread::sleep_for(10ms);
    EXPECT_FALSE(std::filesystem::exists(app.dir.File("vumoavlog.zip")));
}

TEST_F(LogUploaderTest, AsksTheWhiteListWhetherTheServiceWantsThem) {
    auto uploader = std::make_unique<LogUploader>();
    uploader->checkDelayMs = 0;
    size_t asked = 0;
    // Each answer comes with the total of uploads expected after it. Neither 0, -1 nor the string
    // "1" leads to one; the number 3 does.
    const std::pair<const char*, size_t> answers[] = {{"0", 0}, {"\"1\"", 0}, {"-1", 0}, {"3", 1}};
    for (const auto& [type, uploads] : answers) {
        app.service.http.On(
            "GET", "/log/white-list",
            standin::Answer{.body = std::string(R"({"data":{"type":)") + type + "}}"});
        RunOnMainTaskAndWait([&] { uploader->UploadLogFile(false); });
        ASSERT_TRUE(app.service.http.WaitFor("/log/white-list", ++asked, 10s));
        ASSERT_TRUE(app.service.http.WaitFor("/log/upload", uploads, 10s));
        // Waiting for 0 uploads proves nothing, so an unwanted one gets this time to show up
        // before the count.
        std::this_thread::sleep_for(100ms);
        EXPECT_EQ(app.service.report.LogUploads().size(), uploads) << type;
    }
    // The uploader was used on the main task and is destroyed there as well.
    RunOnMainTaskAndWait([&] { uploader.reset(); });
}

}  // namespace
}  // namespace VUMO::AV
