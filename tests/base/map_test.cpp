/*
 * Checks the project's own map, set and vector. Keys and Depth see the tree only through its
 * iterators, which walk in key order, parents first or parents last. A long random run compares
 * the map with std::map, and a one-sided erase checks the balance.
 */
#include "tivora/map.h"

#include <gtest/gtest.h>

#include <map>
#include <random>
#include <string>
#include <vector>

#include "base/set.h"
#include "base/vector.h"
#include "tivora/strutf8.h"

using IntMap = vumostl::map<int, unsigned int>;

namespace {

template <class Walk>
std::vector<int> Keys(Walk walk) {
    std::vector<int> keys;
    for (; !walk.atEnd(); ++walk) keys.push_back(walk->first);
    return keys;
}

int Depth(const IntMap& map) {
    int deepest = 0;
    for (const auto& item : map) {
        // The way down to a key is as long as its search.
        int depth = 0;
        int low = -1, high = 1 << 30;
        // Parents come before their children, so of the keys met, those still between low and high
        // lie on the search path. With root 2 and the children 1 and 3, looking for 3 counts 2,
        // raises low to 2, skips 1 and counts 3: depth 2. Keys must lie above -1 and below 2 to
        // the power of 30.
        for (auto walk = map.getParentFirstiterator(); !walk.atEnd(); ++walk) {
            if (walk->first <= low || walk->first >= high) continue;
            ++depth;
            if (walk->first == item.first) break;
            (walk->first < item.first ? low : high) = walk->first;
        }
        deepest = std::max(deepest, depth);
    }
    return deepest;
}

}  // namespace

TEST(Map, InsertNeverOverwritesAndSetDoes) {
    IntMap map;
    EXPECT_TRUE(map.insert(5, 1));
    EXPECT_FALSE(map.insert(5, 2));
    EXPECT_EQ(map[5], 1u);
    map.set(5, 2);
    EXPECT_EQ(map[5], 2u);
    EXPECT_EQ(map[7], 0u);
    IntMap::AccessClass(map, 7) = 9;
    EXPECT_EQ(map[7], 9u);
    EXPECT_EQ(map.size(), 2u);

    const IntMap copy = map;
    map.clear();
    EXPECT_TRUE(map.empty());
    EXPECT_EQ(Keys(copy.begin()), (std::vector{5, 7}));
}

TEST(Map, WalksInThreeOrders) {
    IntMap map;
    for (int key : {1, 2, 3}) map.insert(key, 0);
    EXPECT_EQ(Keys(map.begin()), (std::vector{1, 2, 3}));
    // Without rebalancing, rising inserts would make a chain 1, 2, 3; here 2 has become the root.
    EXPECT_EQ(Keys(map.getParentFirstiterator()), (std::vector{2, 1, 3}));
    EXPECT_EQ(Keys(map.getParentLastiterator()), (std::vector{1, 3, 2}));

    auto back = map.end();
    EXPECT_EQ((--back)->first, 3);
    EXPECT_EQ((--back)->first, 2);
    EXPECT_EQ(map.lower_bound(2)->first, 2);
    EXPECT_EQ(map.upper_bound(2)->first, 3);
    EXPECT_EQ(map.upper_bound(3), map.end());
}

TEST(Map, InsertsAfterTheRootWasErased) {
    IntMap map;
    for (int key : {2, 1}) map.insert(key, 0);
    EXPECT_TRUE(map.erase(2));
    EXPECT_FALSE(map.erase(2));
    // 1 is the root by now, so this would fail if the map still started from the erased node.
    map.insert(0, 0);
    EXPECT_EQ(Keys(map.begin()), (std::vector{0, 1}));
}

TEST(Map, StaysFlatAndAgreesWithAnotherMap) {
    IntMap map;
    std::map<int, unsigned int> expected;
    // The fixed seed makes a failure repeatable, and 20000 steps over 500 keys give many duplicate
    // inserts and erases of absent keys.
    std::mt19937 random(1);
    for (unsigned int step = 0; step < 20000; ++step) {
        const int key = static_cast<int>(random() % 500);
        if (random() % 2) {
            EXPECT_EQ(map.insert(key, step), expected.emplace(key, step).second);
        } else {
            EXPECT_EQ(map.erase(key), expected.erase(key) == 1);
        }
    }
    ASSERT_EQ(map.size(), expected.size());
    auto at = map.begin();
    for (const auto& item : expected) EXPECT_EQ(*at++, (std::pair<const int, unsigned>(item)));

    for (int key = 0; key < 1024; ++key) map.insert(key, 0);
    // Erasing from one side only is what tilts a tree that does not rebalance on erase; 768 to
    // 1023 remain.
    for (int key = 0; key < 768; ++key) map.erase(key);
    EXPECT_EQ(map.size(), 256u);
    EXPECT_LE(Depth(map), 16) << "twice the depth of a full tree";

    // delink hands the node over without destroying it, and moving it into insert gives it back to
    // the map.
    auto node = map.delink(800);
    ASSERT_TRUE(node);
    EXPECT_EQ(map.findnode(800), nullptr);
    EXPECT_TRUE(map.insert(std::move(node)));
    EXPECT_NE(map.findnode(800), nullptr);
}

TEST(Set, OrdersTexts) {
    vumostl::set<vumo::strutf8> set;
    EXPECT_TRUE(set.insert("a"));
    EXPECT_TRUE(set.insert(""));
    EXPECT_FALSE(set.insert(vumo::strutf8()));
    EXPECT_EQ(*set.begin(), "");
    EXPECT_NE(set.find("a"), nullptr);
    EXPECT_EQ(set.find("b"), nullptr);
}

TEST(Vector, GrowsFromFiveByDoubling) {
    vumostl::vector<std::string> items;
    std::vector<size_t> capacities;
    for (int i = 0; i < 11; ++i) {
        items.push_back(std::to_string(i));
        if (capacities.empty() || capacities.back() != items.capacity())
            capacities.push_back(items.capacity());
    }
    EXPECT_EQ(capacities, (std::vector<size_t>{5, 10, 20}));

    // Starting from 5, reserve takes the larger of the request and the doubled size: 12 stays 12,
    // 6 becomes 10. A request that fits changes nothing.
    const struct { size_t wanted, capacity; } cases[] = {{12, 12}, {6, 10}, {5, 5}};
    for (const auto& c : cases) {
        vumostl::vector<int> five;
        five.reserve(1);
        EXPECT_EQ(five.reserve(c.wanted), 0);
        EXPECT_EQ(five.capacity(), c.capacity);
    }
    // Times the four bytes of an int this is 2 to the power of 64, which wraps to 0, so the size
    // must be checked before multiplying.
    EXPECT_EQ(vumostl::vector<int>().reserve(size_t{1} << 62), -1);
}
