/*
 * Checks when counted objects are destroyed, with one thread and with several, and how a scope
 * holder turns late calls away. Counted sets a flag from its destructor, so the flag must outlive
 * the object.
 */
#include "base/ref_count.h"

#include <gtest/gtest.h>

#include <thread>

#include "base/call_task.h"

namespace {

template <class Base>
struct Counted : Base {
    explicit Counted(bool* gone) : gone(gone) {}
    ~Counted() override { *gone = true; }
    bool* gone;
};

template <class Base>
void CheckCounts() {
    bool gone = false;
    auto* object = new Counted<Base>(&gone);
    EXPECT_EQ(object->AddRef(), 2);
    // Release tells whether the object was destroyed, 1, or lives on, 0, and not the count that
    // remains.
    EXPECT_EQ(object->Release(), 0);
    EXPECT_FALSE(gone);
    EXPECT_EQ(object->Release(), 1);
    EXPECT_TRUE(gone);
}

}  // namespace

TEST(RefCount, LastReleaseDestroys) {
    CheckCounts<CRefCount>();
    CheckCounts<CRefCountSafe>();
}

TEST(RefCount, SafeCountsFromManyThreads) {
    bool gone = false;
    auto object = MakeRef<Counted<CRefCountSafe>>(&gone);
    {
        std::vector<std::jthread> threads;
        for (int i = 0; i < 4; ++i) {
            threads.emplace_back([object] {
                for (int n = 0; n < 10000; ++n) CRefPtr copy(object);
            });
        }
    }
    // The end of the block has joined the threads, so only object's own reference is left.
    EXPECT_FALSE(gone);
    object.reset();
    EXPECT_TRUE(gone);
}

TEST(ScopeHolder, CallIsDroppedOnceTheOwnerIsGone) {
    int owner = 0;
    auto holder = MakeRef<CScopeHolder<int>>(&owner);
    const tagCallTask task(holder.get(), [&owner] { return unsigned(++owner); });
    EXPECT_EQ(task.Invoke(), 1u);
    holder->Clear();
    holder.reset();
    // The test's own reference is gone, so the task needs one itself. 9 is what a dropped call
    // returns.
    EXPECT_EQ(task.Invoke(), 9u);
    EXPECT_EQ(owner, 1);
}
