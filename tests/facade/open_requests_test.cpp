/*
 * Checks a table of pending requests that is searched by sequence number or by peer. A new request
 * of a peer displaces the former one under both keys, and the table as a whole is bounded.
 */
#include "facade/open_requests.h"

#include <gtest/gtest.h>

namespace VUMO::TIVORA {
namespace {

TEST(OpenRequests, APeerWhoStartsAnewReplacesHisOldRequest) {
    OpenRequests<std::string> requests;
    requests.Add(1, "bob-1", "old");
    requests.Add(2, "eve-1", "other");
    requests.Add(3, "bob-1", "new");
    EXPECT_EQ(requests.Find(1), nullptr);
    ASSERT_NE(requests.Find("bob-1"), nullptr);
    EXPECT_EQ(requests.Find("bob-1")->seq, 3);
    EXPECT_EQ(requests.Find(3)->details, "new");
    requests.Erase(requests.Find("bob-1"));
    EXPECT_EQ(requests.Find(3), nullptr);
    EXPECT_NE(requests.Find(2), nullptr);
}

TEST(OpenRequests, TheOldestGoesWhenNobodyAnswers) {
    OpenRequests<int> requests;
    for (int i = 0; i < 5000; ++i) requests.Add(i, std::to_string(i), i);
    EXPECT_EQ(requests.Find(0), nullptr);
    EXPECT_NE(requests.Find(4999), nullptr);
    // Asks for each number again: of the 5000 added, at most 1000 may be left.
    int count = 0;
    for (int i = 0; i < 5000; ++i) count += requests.Find(i) != nullptr;
    EXPECT_LE(count, 1000);
}

}  // namespace
}  // namespace VUMO::TIVORA
