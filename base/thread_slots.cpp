#include "base/thread_slots.h"

#include <algorithm>
#include <cerrno>
#include <vector>

namespace {

constexpr size_t kMaxSlots = 1024;

struct Slot {
    uint32_t key;
    void* value;
};

// A thread may still log while its thread-local objects are destroyed. The pointer and the flag
// need no destructor, so they can be read until the very end.
using Table = std::vector<Slot>;
thread_local Table* t_table = nullptr;
thread_local bool t_ended = false;

struct TableOwner {
    ~TableOwner() {
        t_ended = true;
        delete t_table;
        t_table = nullptr;
    }
    void Touch() {}
};
thread_local TableOwner t_owner;

Table::iterator Find(Table& table, uint32_t key) {
    return std::lower_bound(table.begin(), table.end(), key,
                            [](const Slot& slot, uint32_t k) { return slot.key < k; });
}

}  // namespace

int vumotls_set(uint32_t key, void* value) {
    if (t_ended) return errno = ENOMEM;
    if (!t_table) {
        t_owner.Touch();
        t_table = new Table;
    }
    const auto slot = Find(*t_table, key);
    if (slot != t_table->end() && slot->key == key) {
        slot->value = value;
        return 0;
    }
    if (t_table->size() == kMaxSlots) return errno = ENOMEM;
    t_table->insert(slot, {key, value});
    return 0;
}

void* vumotls_get(uint32_t key) {
    if (!t_table) return nullptr;
    const auto slot = Find(*t_table, key);
    return slot != t_table->end() && slot->key == key ? slot->value : nullptr;
}

int vumotls_set_user(uint32_t key, void* value) {
    if (key >= kThreadNameSlot) return errno = ERANGE;
    return vumotls_set(key, value);
}
