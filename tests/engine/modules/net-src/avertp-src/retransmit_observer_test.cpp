/*
 * Checks when lost packets are asked for again, and when they are not. A test feeds packet numbers
 * and times through Receive, moves m_now by hand and reads the due requests with Due, so no real
 * time passes. Reading the requests changes the observer: what was returned counts as asked for
 * and is due again only after a wait. That makes the order of Due calls and clock steps part of
 * each test.
 */
#include "engine/modules/net-src/avertp-src/retransmit_observer.h"

#include <gmock/gmock.h>

namespace AVE {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using Observer = CRetransmitObserver;
using Result = Observer::Result;

// Packets of 10 ms each, from a clock that wraps soon.
class RetransmitObserver : public testing::Test {
protected:
    // The clock wraps after 64 ms, in the middle of the first test's packets.
    static constexpr uint32_t kBegin = 0xFFFFFFC0;

    Result Receive(uint16_t number, int mediaMs, bool resent = false) {
        // The number after the braces is where the packet's frame begins; here each packet is a
        // frame of its own.
        return m_observer.Update({.number = number,
                                  .mediaMs = kBegin + mediaMs,
                                  .sentMs = kBegin + mediaMs,
                                  .now = m_now,
                                  .resent = resent},
                                 number);
    }
    Result Receive(uint16_t number) { return Receive(number, number * 10); }
    std::vector<uint16_t> Due(const Observer::Link& link = {}) {
        std::vector<uint16_t> numbers;
        m_extra.clear();
        for (const auto& request : m_observer.DueRequests(m_now, link)) {
            numbers.push_back(request.number);
            m_extra.push_back(request.extra);
        }
        return numbers;
    }

    uint32_t m_now = kBegin;
    std::vector<int> m_extra;
    Observer m_observer{256};
};

TEST_F(RetransmitObserver, AsksForGapsUntilTheyAreFilledOrTooOld) {
    for (const uint16_t number : {1, 2, 5}) Receive(number);
    EXPECT_THAT(Due(), ElementsAre(3, 4));
    EXPECT_THAT(Due(), IsEmpty());  // not again at once
    m_now += 50;
    EXPECT_THAT(Due(), ElementsAre(3, 4));
    EXPECT_EQ(m_observer.Complete(), 2);
    Receive(3, 30, true);
    EXPECT_EQ(m_observer.Complete(), 3);
    m_now += 50;
    EXPECT_THAT(Due(), ElementsAre(4));
    Receive(4, 40, true);
    // Filling the last gap moves the mark past 5, which had arrived long before.
    EXPECT_EQ(m_observer.Complete(), 5);

    Receive(7);
    // Number 6 is missing now, but after four seconds it is given up without a single request.
    m_now += 4000;
    EXPECT_THAT(Due(), IsEmpty());
}

TEST_F(RetransmitObserver, WaitsForARoundTripAndAsksMoreOftenOnBadLinks) {
    Receive(1);
    Receive(3);
    Observer::Link link{.rttMs = 250, .loss = 4};
    EXPECT_THAT(Due(link), ElementsAre(2));
    EXPECT_THAT(m_extra, ElementsAre(0));
    // One millisecond short of the round trip, so the answer to the first request may still be
    // under way.
    m_now += 249;
    EXPECT_THAT(Due(link), IsEmpty());

    // One step above the loss at which no extra request was made.
    link.loss = 5;
    Receive(5);
    EXPECT_THAT(Due(link), ElementsAre(4));
    EXPECT_THAT(m_extra, ElementsAre(1));
    m_now += 50;  // the extra one, and the first gap's next
    // Number 2 is due because 299 ms have passed since its first request, more than the round
    // trip; 4 is due after only 50 ms because of its extra request.
    EXPECT_THAT(Due(link), ElementsAre(2, 4));
    // On an overused link the extra requests stop, though the loss is the same.
    link.overused = true;
    m_now += 250;
    EXPECT_THAT(Due(link), ElementsAre(2, 4));
    EXPECT_THAT(m_extra, ElementsAre(0, 0));
}

TEST_F(RetransmitObserver, WaitsForPacketsThatAreOnlyLate) {
    // Every other packet is overtaken by 60 ms; one sent again with its old time tells nothing.
    for (uint16_t i = 0; i < 400; i += 2) {
        m_now += 10;
        Receive(i + 1, i * 10 + 65);
        Receive(i, i * 10);
        Receive(0, 0, true);
    }
    Receive(402, 4200);
    EXPECT_THAT(Due(), IsEmpty());
    // A gap is normally asked for at once, as in the first test. After so many late packets the
    // observer first gives 400 and 401 time to arrive, but no more than 79 ms.
    m_now += 79;
    EXPECT_THAT(Due(), ElementsAre(400, 401));
}

TEST_F(RetransmitObserver, StartsAnewWhereTheSenderDoes) {
    struct {
        const char* what;
        uint16_t number;
        int mediaMs;
        int packets;  // until it follows the new numbers
        Result result;
    } cases[] = {
        {"away for a while", 10100, 5000, 1, Result::kNothing},
        {"a gap too large to fill", 10400, 500, 1, Result::kNothing},
        {"counts from 0, time goes on", 0, 100, 5, Result::kRestarted},
        {"counts from 0, as does time", 0, -100000, 21, Result::kRestarted},
    };
    for (const auto& c : cases) {
        m_observer.Reset();
        Receive(10000, 0);
        Result result = Result::kAsk;
        // The result that counts is that of the last packet; the earlier ones are overwritten.
        for (int i = 0; i < c.packets; ++i) result = Receive(c.number + i, c.mediaMs + i);
        EXPECT_EQ(result, c.result) << c.what;
        const auto next = static_cast<uint16_t>(c.number + c.packets);
        // Leaves out one number to show what the observer follows now. After 0 to 4 it receives 6
        // and must ask for 5 alone, with nothing left over from before the jump.
        EXPECT_EQ(Receive(next + 1, c.mediaMs + c.packets), Result::kAsk) << c.what;
        EXPECT_THAT(Due(), ElementsAre(next)) << c.what;
    }
}

TEST_F(RetransmitObserver, AsksForTheBeginningOfAStream) {
    // Without a known first number the stream would begin with packet 3 and nothing before it
    // would be missed.
    m_observer.SetFirstNumber(0, true);
    Receive(3);
    Receive(4);
    EXPECT_THAT(Due(), ElementsAre(0, 1, 2));

    // The first frame's beginning was lost or overtaken.
    Observer middle(256);
    // The frame begins at 10, so 10 to 12 are missing when 13 arrives first; 11 then comes late
    // and leaves two.
    middle.Update({.number = 13, .now = m_now}, 10);
    middle.Update({.number = 11, .now = m_now}, 10);
    const auto missing = middle.DueRequests(m_now, {});
    ASSERT_EQ(missing.size(), 2u);
    EXPECT_EQ(missing[0].number, 10);
    EXPECT_EQ(missing[1].number, 12);

    // Protocol 2.1 asks from the beginning of the first frame, which no packet sent again opens.
    Observer old(256);
    old.UpdateOld({.number = 9, .now = m_now, .resent = true}, 5, true);
    // This packet opens the stream at 5, so 5 and 6 are missing; 8 follows without a gap.
    old.UpdateOld({.number = 7, .now = m_now}, 5, true);
    old.UpdateOld({.number = 8, .now = m_now}, 5, true);
    const auto requests = old.DueRequests(m_now, {});
    ASSERT_EQ(requests.size(), 2u);
    EXPECT_EQ(requests[0].number, 5);
}

}  // namespace
}  // namespace AVE
