/*
 * Checks address lookup and conversions. Lookup fills a list and reports through a flag whether a
 * literal was enough or a name had to be looked up.
 */
#include "base/net_address.h"

#include <gtest/gtest.h>

#include "base/system.h"

TEST(NetAddress, LiteralsAreNotLookedUp) {
    ResolvedAddressList list;
    bool lookedUp = false;
    ASSERT_TRUE(vumonet_getaddrinfo("10.1.2.3", list, lookedUp));
    ASSERT_EQ(list.count, 1);
    EXPECT_EQ(list.entries[0].text, "10.1.2.3");
    // 2 is AF_INET and the 10 below is AF_INET6 on Linux.
    EXPECT_EQ(list.entries[0].family, 2u);
    ASSERT_TRUE(vumonet_getaddrinfo("::1", list, lookedUp));
    EXPECT_EQ(list.entries[0].family, 10u);
    EXPECT_FALSE(lookedUp);
}

TEST(NetAddress, NamesAre) {
    ResolvedAddressList list;
    bool lookedUp = false;
    ASSERT_TRUE(vumonet_getaddrinfo("localhost", list, lookedUp));
    EXPECT_TRUE(lookedUp);
    EXPECT_GE(list.count, 1);
    lookedUp = false;
    EXPECT_FALSE(vumonet_getaddrinfo("no such host", list, lookedUp));
    EXPECT_TRUE(lookedUp);
    // The failed lookup must also clear what localhost left in the list.
    EXPECT_EQ(list.count, 0);
    EXPECT_FALSE(vumonet_getaddrinfo(nullptr, list, lookedUp));
}

TEST(NetAddress, Converts) {
    EXPECT_FALSE(vumonet_inet_pton4("10.1.2"));
    EXPECT_EQ(vumonet_inet_pton4("10.1.2.3")->at(3), 3);
    EXPECT_EQ(vumonet_inet_ntop6(vumonet_inet_pton6("FE80::0:1")->data()), "fe80::1");
    // The digits are taken in pairs, c0 a8 01 01, so leading zeros are required and a00:1 gives an
    // empty text.
    EXPECT_EQ(vumonet_nat64_to_ipv4("c0a8:0101"), "192.168.1.1");
    EXPECT_EQ(vumonet_nat64_to_ipv4("a00:1"), "");
    EXPECT_EQ(vumonet_htonl(0x01020304), vumo_inet_addr("1.2.3.4"));
    EXPECT_EQ(vumonet_hton64(1), 0x0100000000000000u);
}
