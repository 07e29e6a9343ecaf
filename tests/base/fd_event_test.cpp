#include "base/fd_event.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <vector>

#include "base/event_pump.h"
#include "base/ref_count.h"
#include "base/ref_ptr.h"
#include "base/system.h"

namespace {

struct Pair {
    Pair() { socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, fds); }
    ~Pair() {
        close(fds[0]);
        close(fds[1]);
    }
    int fds[2];
};

struct Watch {
    static void OnEvent(vumofe_table*, int, int events, void* self) {
        static_cast<Watch*>(self)->events.push_back(events);
    }
    static void OnFree(vumofe_table*, int, void* self) { ++static_cast<Watch*>(self)->freed; }
    std::vector<int> events;
    int freed = 0;
};

}  // namespace

class FdEvent : public testing::Test {
protected:
    ~FdEvent() override { vumofe_free(m_table); }
    int Add(int fd, int mask, int persist) {
        return vumofe_add(m_table, fd, mask, persist, Watch::OnEvent, &m_watch, Watch::OnFree);
    }

    vumofe_table* m_table = vumofe_new();
    Pair m_pair;
    Watch m_watch;
};

TEST_F(FdEvent, ReadStaysAndWriteEnds) {
    ASSERT_EQ(Add(m_pair.fds[0], VUMOFE_READ | VUMOFE_WRITE, VUMOFE_READ), 0);
    EXPECT_EQ(write(m_pair.fds[1], "x", 1), 1);
    EXPECT_EQ(vumofe_dispatch(m_table), 1);
    EXPECT_EQ(vumofe_dispatch(m_table), 1);
    EXPECT_EQ(vumofe_set(m_table, m_pair.fds[0], VUMOFE_WRITE), 0);
    EXPECT_EQ(vumofe_dispatch(m_table), 1);
    EXPECT_EQ(m_watch.events, (std::vector{6, 2, 6}));
    EXPECT_EQ(vumofe_unset(m_table, m_pair.fds[0], VUMOFE_ALL), 0);
    EXPECT_EQ(m_watch.freed, 1);
    EXPECT_EQ(vumofe_dispatch(m_table), 0);
}

TEST_F(FdEvent, RegistrationErrors) {
    EXPECT_EQ(Add(5, 0, 0), EINVAL);
    EXPECT_EQ(vumofe_set(m_table, 5, VUMOFE_READ), EBADF);
    EXPECT_EQ(vumofe_unset(m_table, 5, VUMOFE_READ), EBADF);
    for (int fd = 1000; fd < 1064; ++fd) ASSERT_EQ(Add(fd, VUMOFE_READ, 0), 0);
    EXPECT_EQ(Add(1000, VUMOFE_READ, 0), EEXIST);
    EXPECT_EQ(Add(2000, VUMOFE_READ, 0), ENOMEM);
    vumofe_unset(m_table, 1001, VUMOFE_ALL);
    EXPECT_EQ(Add(2000, VUMOFE_READ, 0), 0);
}

TEST_F(FdEvent, DeadlineFiresOnceAndRemovesTheEntry) {
    const int64_t start = vumo_steady_ms();
    ASSERT_EQ(vumofe_addonce(m_table, m_pair.fds[0], VUMOFE_READ, Watch::OnEvent, &m_watch, 20,
                             Watch::OnFree),
              0);
    EXPECT_EQ(vumofe_dispatch(m_table, 0), 0);
    while (vumofe_dispatch(m_table, 10000) == 0) {
    }
    EXPECT_GE(vumo_steady_ms() - start, 20);
    EXPECT_LT(vumo_steady_ms() - start, 5000);
    EXPECT_EQ(m_watch.events, std::vector{1});
    EXPECT_EQ(m_watch.freed, 1);
    EXPECT_FALSE(vumofe_exists(m_table, m_pair.fds[0]));
}

TEST_F(FdEvent, BrokenDescriptorFailsAloneEvenAbove1024) {
    rlimit limit;
    getrlimit(RLIMIT_NOFILE, &limit);
    if (limit.rlim_cur < 1600 && limit.rlim_max >= 1600) {
        limit.rlim_cur = 1600;
        setrlimit(RLIMIT_NOFILE, &limit);
    }
    const int high = fcntl(m_pair.fds[0], F_DUPFD, 1500);
    ASSERT_GE(high, 1500);
    Watch other;
    ASSERT_EQ(Add(high, VUMOFE_READ, VUMOFE_READ), 0);
    ASSERT_EQ(vumofe_add(m_table, m_pair.fds[0], VUMOFE_WRITE, 0, Watch::OnEvent, &other, nullptr),
              0);
    close(high);
    EXPECT_EQ(vumofe_dispatch(m_table), 2);
    EXPECT_EQ(m_watch.events, std::vector{8});
    EXPECT_EQ(other.events, std::vector{4});
}

TEST_F(FdEvent, EventOfAnEarlierRegistrationIsNotDelivered) {
    // The lower descriptor's callback registers the higher one anew.
    static Watch* s_watch;
    static int s_high;
    s_watch = &m_watch;
    s_high = std::max(m_pair.fds[0], m_pair.fds[1]);
    ASSERT_EQ(Add(s_high, VUMOFE_WRITE, 0), 0);
    const auto renew = [](vumofe_table* table, int, int, void*) {
        vumofe_unset(table, s_high, VUMOFE_ALL);
        vumofe_add(table, s_high, VUMOFE_READ, 0, Watch::OnEvent, s_watch, Watch::OnFree);
    };
    ASSERT_EQ(vumofe_add(m_table, std::min(m_pair.fds[0], m_pair.fds[1]), VUMOFE_WRITE, 0, renew,
                         nullptr, nullptr),
              0);
    EXPECT_EQ(vumofe_dispatch(m_table), 2);
    EXPECT_TRUE(m_watch.events.empty());
    EXPECT_TRUE(vumofe_exists(m_table, s_high));
}

TEST(EventPump, KeepsReceiversOnlyWhileRegistered) {
    struct Receiver : CRefCountSafe {
        explicit Receiver(int& alive) : alive(++alive) {}
        ~Receiver() override { --alive; }
        int& alive;
    };
    Pair pair;
    int alive = 0;
    int events = 0;
    {
        CFEventPump pump;
        const auto count = [&](vumofe_table*, int, int e) { events += e; };
        EXPECT_TRUE(
            pump.Add(pair.fds[0], VUMOFE_READ, VUMOFE_READ, count, MakeRef<Receiver>(alive).get()));
        EXPECT_TRUE(
            pump.AddOnce(pair.fds[1], VUMOFE_WRITE, count, MakeRef<Receiver>(alive).get(), 0));
        EXPECT_FALSE(pump.Add(pair.fds[0], VUMOFE_READ, 0, count, MakeRef<Receiver>(alive).get()));
        EXPECT_EQ(alive, 2);
        EXPECT_EQ(pump.Dispatch(), 1);
        EXPECT_EQ(events, VUMOFE_WRITE);
        EXPECT_EQ(alive, 1);
    }
    EXPECT_EQ(alive, 0);
}
