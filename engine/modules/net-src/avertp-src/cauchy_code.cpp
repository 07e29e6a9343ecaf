#include "engine/modules/net-src/avertp-src/cauchy_code.h"

#include <algorithm>
#include <array>
#include <bitset>
#include <cstring>
#include <vector>

#include "engine/modules/net-src/avertp-src/gf256.h"

namespace AVE {
namespace {

constexpr int kMaxBlocks = 256;

// What the peers in service use, as far as it is known. Behind these values the sequences go on
// with those of 1 to 255 that are left, in ascending order, which keeps every group decodable
// between two ends that share this file.
constexpr uint8_t kSecondRowOfTwo[] = {1, 195, 2, 4, 162, 81, 8, 194, 3, 97, 6, 163};
constexpr uint8_t kColumnsOfSeven[] = {1, 88, 49, 27, 7, 166, 118, 21, 45};
// With the first of its rows they give the factors 120, 3, 193, 22, 16, 87, 2 and 233.
constexpr uint8_t kColumnsOfSix[] = {1, 245, 210, 48, 4, 56, 196, 198};
constexpr uint8_t kRowsOfSix[] = {166};
constexpr uint8_t kRows[] = {194, 3, 163, 5, 9, 80, 130, 131};

// "count" different values: those of "first", then the lowest ones that aren't in "taken".
std::vector<uint8_t> Sequence(size_t count, std::span<const uint8_t> first,
                              std::span<const uint8_t> taken) {
    std::bitset<256> used;
    for (const uint8_t value : first) used.set(value);
    for (const uint8_t value : taken) used.set(value);
    std::vector<uint8_t> values(first.begin(), first.begin() + std::min(count, first.size()));
    for (int value = 1; values.size() < count && value < 256; ++value)
        if (!used[value]) values.push_back(static_cast<uint8_t>(value));
    return values;
}

// The factors by which data blocks go into recovery blocks.
class Generator {
public:
    Generator(int k, int m) {
        if (m == 2) {
            m_columns = Sequence(k, kSecondRowOfTwo, {});
            return;
        }
        constexpr uint8_t kFirstColumn[] = {1};
        std::span<const uint8_t> columns = kFirstColumn;
        if (m == 6) columns = kColumnsOfSix;
        if (m == 7) columns = kColumnsOfSeven;
        m_rows = m == 6 ? Sequence(m - 1, kRowsOfSix, columns) : Sequence(m - 1, kRows, columns);
        m_columns = Sequence(k, columns, m_rows);
    }

    uint8_t At(int row, int column) const {
        if (row == 0) return 1;
        const uint8_t x = m_columns[column];
        return m_rows.empty() ? x : gf256::Divide(x, x ^ m_rows[row - 1]);
    }

private:
    std::vector<uint8_t> m_columns;
    std::vector<uint8_t> m_rows;  // empty for m = 2, whose factors are the columns themselves
};

// In words, which the compiler can't do by itself: the blocks might overlap.
void Xor(uint8_t* target, const uint8_t* source, size_t length) {
    size_t i = 0;
    for (uint64_t word, other; i + sizeof word <= length; i += sizeof word) {
        std::memcpy(&word, target + i, sizeof word);
        std::memcpy(&other, source + i, sizeof other);
        word ^= other;
        std::memcpy(target + i, &word, sizeof word);
    }
    for (; i < length; ++i) target[i] ^= source[i];
}

// target += factor * source. A block is eight parts; part n of the product is the sum of those
// parts of the source whose bits are set in factor * 2^n.
void MultiplyAdd(uint8_t* target, const uint8_t* source, uint8_t factor, size_t length) {
    if (factor == 1) {
        Xor(target, source, length);
        return;
    }
    const size_t part = length / 8;
    for (int n = 0; n < 8; ++n, factor = gf256::Double(factor))
        for (int j = 0; j < 8; ++j)
            if (factor >> j & 1) Xor(target + n * part, source + j * part, part);
}

bool SizesFit(int k, int m, size_t length) {
    if (k < 1 || m < 1 || k + m > kMaxBlocks || length < 1) return false;
    return k == 1 || m == 1 || length % 8 == 0;
}

// Turns the square matrix into its inverse. Every square part of the generator has one.
void Invert(std::vector<uint8_t>& matrix, size_t size) {
    std::vector<uint8_t> inverse(size * size);
    for (size_t i = 0; i < size; ++i) inverse[i * size + i] = 1;
    const auto addRow = [size](std::vector<uint8_t>& m, size_t to, size_t from, uint8_t factor) {
        for (size_t c = 0; c < size; ++c)
            m[to * size + c] ^= gf256::Multiply(m[from * size + c], factor);
    };
    for (size_t i = 0; i < size; ++i) {
        size_t pivot = i;
        while (matrix[pivot * size + i] == 0) ++pivot;
        if (pivot != i) {
            addRow(matrix, i, pivot, 1);
            addRow(inverse, i, pivot, 1);
        }
        const uint8_t divisor = matrix[i * size + i];
        for (size_t c = 0; c < size; ++c) {
            matrix[i * size + c] = gf256::Divide(matrix[i * size + c], divisor);
            inverse[i * size + c] = gf256::Divide(inverse[i * size + c], divisor);
        }
        for (size_t row = 0; row < size; ++row) {
            const uint8_t factor = matrix[row * size + i];
            if (row == i || factor == 0) continue;
            addRow(matrix, row, i, factor);
            addRow(inverse, row, i, factor);
        }
    }
    matrix = std::move(inverse);
}

}  // namespace

bool CauchyEncode(std::span<const uint8_t* const> data, int m, size_t length, uint8_t* recovery) {
    const int k = static_cast<int>(std::min<size_t>(data.size(), kMaxBlocks));
    if (!SizesFit(k, m, length)) return false;
    if (k == 1) {
        for (int row = 0; row < m; ++row) std::memcpy(recovery + row * length, data[0], length);
        return true;
    }
    std::memset(recovery, 0, m * length);
    const Generator generator(k, m);
    for (int row = 0; row < m; ++row)
        for (int column = 0; column < k; ++column)
            MultiplyAdd(recovery + row * length, data[column], generator.At(row, column), length);
    return true;
}

bool CauchyDecode(int m, std::span<CauchyBlock> blocks, size_t length) {
    const int k = static_cast<int>(std::min<size_t>(blocks.size(), kMaxBlocks));
    if (!SizesFit(k, m, length)) return false;
    std::bitset<kMaxBlocks> present;
    std::vector<CauchyBlock*> recovery;
    for (CauchyBlock& block : blocks) {
        if (block.row < 0 || block.row >= k + m || present[block.row]) return false;
        present.set(block.row);
        if (block.row >= k) recovery.push_back(&block);
    }
    if (recovery.empty()) return true;
    if (k == 1) {
        blocks[0].row = 0;
        return true;
    }

    const Generator generator(k, m);
    const size_t size = recovery.size();
    std::vector<int> missing;
    for (int row = 0; row < k; ++row)
        if (!present[row]) missing.push_back(row);

    // What remains in the recovery blocks is made of the missing ones alone.
    for (const CauchyBlock* target : recovery)
        for (const CauchyBlock& block : blocks)
            if (block.row < k)
                MultiplyAdd(target->bytes, block.bytes, generator.At(target->row - k, block.row),
                            length);

    std::vector<uint8_t> matrix(size * size);
    for (size_t r = 0; r < size; ++r)
        for (size_t c = 0; c < size; ++c)
            matrix[r * size + c] = generator.At(recovery[r]->row - k, missing[c]);
    Invert(matrix, size);

    std::vector<uint8_t> solved(size * length);
    for (size_t r = 0; r < size; ++r)
        for (size_t c = 0; c < size; ++c)
            MultiplyAdd(&solved[r * length], recovery[c]->bytes, matrix[r * size + c], length);
    for (size_t r = 0; r < size; ++r) {
        std::memcpy(recovery[r]->bytes, &solved[r * length], length);
        recovery[r]->row = missing[r];
    }
    return true;
}

}  // namespace AVE
