/*
 * Checks the memory behind media frames. A block keeps or replaces its memory depending on what is
 * asked of it, and the pools keep released objects for the next Alloc. They count what is
 * allocated and what is free; where both are equal, nothing is in use. The tests also hold a
 * buffer longer than its pool and share a pool between threads.
 */
#include "engine/framework/data_buffer_pool.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

namespace AVE {
namespace {

TEST(DataBlock, HoldsWhatIsAskedAndNotMuchMore) {
    auto block = MakeRef<CDataBlock>();
    EXPECT_EQ(block->Reserve(0), 0);
    EXPECT_EQ(block->Data(), nullptr);
    ASSERT_EQ(block->Reserve(100), 0);
    const uint8_t* memory = block->Data();
    EXPECT_EQ(block->Reserve(50), 0);
    EXPECT_EQ(block->Data(), memory);
    EXPECT_EQ(block->Capacity(), 100);
    EXPECT_EQ(block->Reserve(200), 0);
    EXPECT_EQ(block->Capacity(), 200);
    ASSERT_EQ(block->Reserve(1000000), 0);
    ASSERT_EQ(block->Reserve(300000), 0);
    EXPECT_EQ(block->Capacity(), 1000000);
    // 300000 bytes were still served from the block of 1000000, but for 3000 it is given up.
    ASSERT_EQ(block->Reserve(3000), 0);
    EXPECT_EQ(block->Capacity(), 3000) << "a rare large frame doesn't stay in every block";
}

TEST(DataBufferPool, HandsOutTheObjectReturnedLast) {
    CDataBufferPool pool;
    auto first = pool.Alloc();
    auto second = pool.Alloc();
    first->flags = kFrameKey;
    ASSERT_EQ(first->AllocBuffer(10), 0);
    const CRefDataBuffer* returned = first.get();
    // The second buffer is still held, so only this one can come back. It is also the only one
    // with a block, so all blocks are free now.
    first = nullptr;
    EXPECT_EQ(pool.Blocks()->FreeCount(), pool.Blocks()->AllocatedCount());
    auto again = pool.Alloc();
    EXPECT_EQ(again.get(), returned);
    EXPECT_EQ(again->flags, 0u);
    EXPECT_EQ(again->RefCount(), 1);
}

TEST(DataBufferPool, GivesBackWhatOnlyABurstNeeded) {
    const auto pool = CDataBlockPool::Create();
    std::vector<Ref<CDataBlock>> burst(500);
    for (auto& block : burst) block = pool->Alloc();
    burst.clear();
    EXPECT_EQ(pool->AllocatedCount(), 500);
    for (int i = 0; i < 3000; ++i) {
        const auto one = pool->Alloc();
        const auto two = pool->Alloc();
    }
    // Each round needs two blocks at a time, so nearly all of the 500 must have been released.
    EXPECT_LE(pool->AllocatedCount(), 3);
    EXPECT_EQ(pool->FreeCount(), pool->AllocatedCount());
}

TEST(DataBufferPool, BuffersOutliveTheirPool) {
    Ref<CRefDataBuffer> buffer;
    {
        CDataBufferPool pool;
        buffer = pool.Alloc();
    }
    EXPECT_EQ(buffer->AllocBuffer(1000), 0);
    // Writes the last byte asked for, with the pool object already gone.
    buffer->planes[0].data[999] = 1;
}

// One thread releases an object while another takes it from the free list.
TEST(DataBufferPool, ObjectsTravelBetweenThreads) {
    CDataBufferPool pool;
    std::vector<std::thread> threads;
    for (int t = 0; t < 4; ++t)
        threads.emplace_back([&] {
            for (int i = 0; i < 3000; ++i) {
                auto buffer = pool.Alloc();
                ASSERT_EQ(buffer->AllocBuffer(64), 0);
                MediaFrame copy(pool.Blocks());
                copy.CopyFrom(buffer.get());
            }
        });
    for (auto& thread : threads) thread.join();
    // Four threads with a buffer and a copy each, at most one block apiece, make 8.
    EXPECT_LE(pool.Blocks()->AllocatedCount(), 8);
    EXPECT_EQ(pool.Blocks()->FreeCount(), pool.Blocks()->AllocatedCount());
}

}  // namespace
}  // namespace AVE
