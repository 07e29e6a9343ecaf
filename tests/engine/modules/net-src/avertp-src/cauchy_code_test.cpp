/*
 * Checks the erasure code that adds m recovery blocks to k data blocks, so that k of the k + m
 * blocks are enough to give the data back. A Group makes random data, encodes it and can decode
 * from a choice of rows, where 0 to k - 1 are data and k and above recovery. The other tests pin
 * down the factors, on which both ends have to agree, and the sizes and rows that are refused.
 */
#include "engine/modules/net-src/avertp-src/cauchy_code.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <numeric>
#include <random>
#include <vector>

#include "engine/modules/net-src/avertp-src/gf256.h"

namespace AVE {
namespace {

using Bytes = std::vector<uint8_t>;

struct Group {
    Group(int k, int m, size_t length) : k(k), m(m), length(length), recovery(m * length) {
        // Seeded with the sizes, so a group has the same data in every run.
        std::mt19937 random(k * 256 + m);
        for (int i = 0; i < k; ++i) {
            data.emplace_back(length);
            for (uint8_t& byte : data.back()) byte = static_cast<uint8_t>(random());
        }
        std::vector<const uint8_t*> pointers;
        for (const Bytes& block : data) pointers.push_back(block.data());
        encoded = CauchyEncode(pointers, m, length, recovery.data());
    }

    // Decodes from the blocks with the given rows and compares all data.
    bool Restores(const std::vector<int>& rows) const {
        // Decoding writes into the blocks it is given, so it gets copies and the group can be
        // decoded again with other rows.
        std::vector<Bytes> memory;
        for (const int row : rows) {
            const auto* from = row < k ? data[row].data() : &recovery[(row - k) * length];
            memory.emplace_back(from, from + length);
        }
        std::vector<CauchyBlock> blocks;
        for (size_t i = 0; i < rows.size(); ++i) blocks.push_back({memory[i].data(), rows[i]});
        if (!CauchyDecode(m, blocks, length)) return false;
        // No recovery row may be left afterwards: each block has to name a data row and hold the
        // bytes of that row.
        return std::ranges::all_of(blocks, [&](const CauchyBlock& block) {
            return block.row < k &&
                   std::equal(data[block.row].begin(), data[block.row].end(), block.bytes);
        });
    }

    int k, m;
    size_t length;
    std::vector<Bytes> data;
    Bytes recovery;
    bool encoded = false;
};

TEST(CauchyCode, AnyBlocksThatAreEnoughGiveBackAllData) {
    // Several sums reach the limit of 256, such as 250 + 6 and 128 + 128. The lengths 5 and 61, no
    // multiples of 8, stand only with a single data or a single recovery block.
    struct {
        int k, m;
        size_t length;
    } cases[] = {{1, 3, 5},    {4, 1, 61},  {5, 2, 16},  {40, 2, 8},   {10, 3, 64},
                 {8, 6, 24},   {250, 6, 8}, {9, 7, 8},   {20, 7, 8},   {12, 12, 16},
                 {64, 20, 32}, {3, 253, 8}, {253, 3, 8}, {128, 128, 8}};
    std::mt19937 random(1);
    for (const auto& c : cases) {
        const Group group(c.k, c.m, c.length);
        ASSERT_TRUE(group.encoded) << c.k << "+" << c.m;
        std::vector<int> rows(c.k + c.m);
        std::iota(rows.begin(), rows.end(), 0);
        for (int i = 0; i < 40; ++i) {
            std::ranges::shuffle(rows, random);
            // The first k of the shuffled rows are a random choice in a random order, so data and
            // recovery blocks come mixed.
            EXPECT_TRUE(group.Restores({rows.begin(), rows.begin() + c.k})) << c.k << "+" << c.m;
        }
    }
}

// One byte of 1 in column c makes a recovery block whose parts spell the factor of that column.
TEST(CauchyCode, UsesTheFactorsThatPeersUse) {
    const auto factor = [](int k, int m, int row, int column) {
        std::vector<Bytes> data(k, Bytes(8));
        // Part j of the data carries bit j, so part 0 of the result adds up the factor's bits.
        for (int j = 0; j < 8; ++j) data[column][j] = static_cast<uint8_t>(1 << j);
        std::vector<const uint8_t*> pointers;
        for (const Bytes& block : data) pointers.push_back(block.data());
        Bytes recovery(m * 8);
        EXPECT_TRUE(CauchyEncode(pointers, m, 8, recovery.data()));
        return recovery[row * 8];
    };
    const uint8_t two[] = {1, 195, 2, 4, 162, 81, 8, 194, 3, 97, 6, 163};
    for (int c = 0; c < 12; ++c) EXPECT_EQ(factor(12, 2, 1, c), two[c]);
    const uint8_t six[] = {120, 3, 193, 22, 16, 87, 2, 233};  // of the first row that has factors
    for (int c = 0; c < 8; ++c) EXPECT_EQ(factor(8, 6, 1, c), six[c]);
    const uint8_t columns[] = {1, 88, 49, 27, 7, 166, 118, 21, 45};
    const uint8_t rows[] = {194, 3, 163, 5, 9, 80};
    // With seven recovery blocks a factor is column / (column ^ row). The check multiplies by the
    // divisor instead of dividing: for r = 0 and c = 0 the factor times 1 ^ 194 = 195 has to give
    // 1.
    for (int r = 0; r < 6; ++r)
        for (int c = 0; c < 9; ++c)
            EXPECT_EQ(gf256::Multiply(factor(9, 7, r + 1, c), columns[c] ^ rows[r]), columns[c]);
    // Row 0 keeps the factor 1 however many recovery blocks there are.
    for (const int m : {1, 2, 5, 7, 30}) EXPECT_EQ(factor(4, m, 0, 3), 1) << m;
}

TEST(CauchyCode, RefusesWrongSizesAndRows) {
    // 200 + 57 = 257 is one row more than the code has room for, and 60 is no multiple of 8.
    EXPECT_FALSE(Group(200, 57, 8).encoded);
    EXPECT_FALSE(Group(10, 3, 60).encoded);
    uint8_t memory[8] = {};
    // The number of blocks handed in is k, here 3, so with m = 2 the rows run from 0 to 4.
    for (const int row : {5, 3, -1}) {  // beyond the last, twice, before the first
        CauchyBlock blocks[] = {{memory, 0}, {memory, 3}, {memory, row}};
        EXPECT_FALSE(CauchyDecode(2, blocks, 8)) << row;
    }
}

}  // namespace
}  // namespace AVE
