#include "base/fd_event.h"

#include <poll.h>

#include <algorithm>
#include <cerrno>
#include <cstdint>
#include <vector>

#include "base/log.h"
#include "base/system.h"

namespace {

constexpr size_t kMaxEntries = 64;

struct Entry {
    int fd;
    int mask;     // what the owner wants; 0 = leaves the table
    int persist;  // the part of it that stays wanted after it was reported
    vumofe_callback callback;
    vumofe_free_callback freeCallback;
    void* user;
    int64_t deadlineMs;  // steady clock, 0 = none
    uint64_t seq;        // tells a new registration of the same descriptor from the old one
};

struct Fired {
    Entry entry;
    int events;
};

int Fail(int error, const char* why) {
    vumolog_print_inner(ESYSLOG_ERROR, "fevent", __LINE__, "%s", why);
    return errno = error;
}

int EventsOf(const Entry& entry, short revents, int64_t now) {
    int events = 0;
    if (revents & POLLIN && entry.mask & VUMOFE_READ) events |= VUMOFE_READ;
    if (revents & POLLOUT && entry.mask & VUMOFE_WRITE) events |= VUMOFE_WRITE;
    if (revents & (POLLERR | POLLHUP | POLLNVAL)) events |= VUMOFE_ERROR;
    if (!events && entry.deadlineMs && now >= entry.deadlineMs) events = VUMOFE_TIMEOUT;
    return events;
}

}  // namespace

struct vumofe_table {
    std::vector<Entry> entries;  // by descriptor
    uint64_t lastSeq = 0;
    // Kept between passes for their memory.
    std::vector<pollfd> polled;
    std::vector<Fired> fired;

    std::vector<Entry>::iterator Place(int fd) {
        return std::lower_bound(entries.begin(), entries.end(), fd,
                                [](const Entry& e, int key) { return e.fd < key; });
    }
    Entry* Find(int fd) {
        const auto entry = Place(fd);
        return entry != entries.end() && entry->fd == fd ? &*entry : nullptr;
    }
    int Add(Entry entry) {
        const auto place = Place(entry.fd);
        if (place != entries.end() && place->fd == entry.fd) {
            return Fail(EEXIST, "file aready existed!");
        }
        if (entries.size() == kMaxEntries) return Fail(ENOMEM, "out of memory!");
        entry.seq = ++lastSeq;
        entries.insert(place, entry);
        return 0;
    }
    // The free callback may change the table.
    void Remove(int fd) {
        const auto place = Place(fd);
        const Entry entry = *place;
        entries.erase(place);
        if (entry.freeCallback) entry.freeCallback(this, fd, entry.user);
    }

    int WaitMs(int maxWaitMs, int64_t now) const;
    void Dispatch(const Fired& fired);
};

int vumofe_table::WaitMs(int maxWaitMs, int64_t now) const {
    int64_t wait = maxWaitMs;
    for (const Entry& entry : entries) {
        if (!entry.deadlineMs) continue;
        const int64_t left = std::max<int64_t>(entry.deadlineMs - now, 0);
        wait = wait < 0 ? left : std::min(wait, left);
    }
    return static_cast<int>(wait);
}

void vumofe_table::Dispatch(const Fired& fired) {
    const int fd = fired.entry.fd;
    Entry* live = Find(fd);
    // An earlier callback of this pass may have removed the descriptor, or registered it anew.
    if (!live || live->seq != fired.entry.seq) return;
    const int events = fired.events & (live->mask | VUMOFE_TIMEOUT | VUMOFE_ERROR);
    if (!events) return;
    if (events & (VUMOFE_TIMEOUT | VUMOFE_ERROR)) {
        live->mask = 0;
        live->deadlineMs = 0;
    } else {
        live->mask &= ~events | live->persist;
    }
    fired.entry.callback(this, fd, events, fired.entry.user);
    live = Find(fd);
    if (live && live->mask == 0) Remove(fd);
}

vumofe_table* vumofe_new() {
    return new vumofe_table;
}

void vumofe_free(vumofe_table* table) {
    delete table;
}

void vumofe_clear(vumofe_table* table) {
    while (!table->entries.empty()) table->Remove(table->entries.front().fd);
}

int vumofe_add(vumofe_table* table, int fd, int mask, int persist, vumofe_callback callback,
               void* user, vumofe_free_callback free_callback) {
    if (!table || !mask) return Fail(EINVAL, "add illegal argument!");
    return table->Add({.fd = fd,
                       .mask = mask,
                       .persist = persist,
                       .callback = callback,
                       .freeCallback = free_callback,
                       .user = user});
}

int vumofe_addonce(vumofe_table* table, int fd, int mask, vumofe_callback callback, void* user,
                   unsigned timeoutMs, vumofe_free_callback free_callback) {
    if (!table || !mask) return Fail(EINVAL, "addonce illegal argument!");
    return table->Add({.fd = fd,
                       .mask = mask,
                       .callback = callback,
                       .freeCallback = free_callback,
                       .user = user,
                       .deadlineMs = timeoutMs ? vumo_steady_ms() + timeoutMs : 0});
}

int vumofe_set(vumofe_table* table, int fd, int events) {
    Entry* entry = table ? table->Find(fd) : nullptr;
    if (!entry) return Fail(EBADF, "file not found!");
    entry->mask |= events;
    return 0;
}

int vumofe_unset(vumofe_table* table, int fd, int events) {
    Entry* entry = table ? table->Find(fd) : nullptr;
    if (!entry) return errno = EBADF;
    entry->mask &= ~events;
    if (entry->mask == 0) table->Remove(fd);
    return 0;
}

bool vumofe_exists(vumofe_table* table, int fd) {
    return table && table->Find(fd);
}

int vumofe_dispatch(vumofe_table* table, int maxWaitMs, int wakeFd) {
    if (table->entries.empty() && maxWaitMs == 0) return 0;
    auto& polled = table->polled;
    polled.clear();
    for (const Entry& entry : table->entries) {
        short wanted = 0;
        if (entry.mask & VUMOFE_READ) wanted |= POLLIN;
        if (entry.mask & VUMOFE_WRITE) wanted |= POLLOUT;
        polled.push_back({.fd = wanted ? entry.fd : -1, .events = wanted});  // -1: passed over
    }
    polled.push_back({.fd = wakeFd, .events = POLLIN});
    const int wait = table->WaitMs(maxWaitMs, vumo_steady_ms());
    if (poll(polled.data(), polled.size(), wait) < 0) {
        if (errno != EINTR) vumo_sleep_ms(10);
        return 0;
    }

    // Collected first: the callbacks change the table. The list is taken out of the table, so that
    // a callback may even dispatch.
    const int64_t now = vumo_steady_ms();
    std::vector<Fired> fired = std::move(table->fired);
    fired.clear();
    for (size_t i = 0; i < table->entries.size(); ++i) {
        const Entry& entry = table->entries[i];
        if (const int events = EventsOf(entry, polled[i].revents, now)) {
            fired.push_back({entry, events});
        }
    }
    for (const Fired& f : fired) table->Dispatch(f);
    const int count = static_cast<int>(fired.size());
    table->fired = std::move(fired);
    return count;
}
