/*
 * Drives CSendQueue with a send function whose errno the test picks, and checks which datagrams
 * are kept for later, in what order they leave and which are lost.
 */
#include "engine/modules/net-src/avertp-src/send_queue.h"

#include <gtest/gtest.h>

#include <cerrno>

namespace AVE {
namespace {

TEST(SendQueue, WhatFindsNoRoomGoesAheadOfTheNext) {
    int error = EAGAIN;  // 0: there is room
    std::vector<int> sent;
    const auto send = [&](std::span<const uint8_t> datagram) {
        errno = error;
        if (error != 0) return -1;
        sent.push_back(datagram[0] << 8 | datagram[1]);
        return 2;
    };
    CSendQueue queue;
    const auto sendNumber = [&](int number) {
        return queue.Send(std::vector<uint8_t>{uint8_t(number >> 8), uint8_t(number)}, send);
    };
    for (int i = 0; i < 300; ++i) EXPECT_EQ(sendNumber(i), -1);
    EXPECT_EQ(errno, EAGAIN);
    error = EMSGSIZE;  // costs the oldest, which never fits
    EXPECT_EQ(sendNumber(300), -1);
    error = 0;
    EXPECT_EQ(sendNumber(301), 2);

    // Of the first 300 the queue took 0 to 255 and dropped the rest. EMSGSIZE then cost it 0, and
    // 300 got the free place, so 1 leads.
    std::vector<int> expected;
    for (int i = 1; i < 256; ++i) expected.push_back(i);
    expected.insert(expected.end(), {300, 301});
    EXPECT_EQ(sent, expected);

    sent.clear();
    error = EMSGSIZE;
    EXPECT_EQ(sendNumber(1), -1);
    error = 0;
    EXPECT_EQ(sendNumber(2), 2);
    EXPECT_EQ(sent, std::vector{2}) << "nothing was kept";
}

}  // namespace
}  // namespace AVE
