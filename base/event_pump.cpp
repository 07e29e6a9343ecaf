#include "base/event_pump.h"

#include <memory>
#include <utility>

#include "base/ref_ptr.h"

namespace {

struct Registration {
    CFEventPump::Delegate delegate;
    CRefPtr<CRefCount> receiver;
};

void Call(vumofe_table* table, int fd, int events, void* user) {
    static_cast<Registration*>(user)->delegate(table, fd, events);
}

void Free(vumofe_table*, int, void* user) {
    delete static_cast<Registration*>(user);
}

}  // namespace

CFEventPump::CFEventPump() : m_table(vumofe_new()) {}

CFEventPump::~CFEventPump() {
    vumofe_clear(m_table);
    vumofe_free(m_table);
}

bool CFEventPump::Add(int fd, int mask, int persist, Delegate delegate, CRefCount* receiver) {
    auto entry = std::make_unique<Registration>(std::move(delegate), CRefPtr(receiver));
    if (vumofe_add(m_table, fd, mask, persist, Call, entry.get(), Free) != 0) return false;
    entry.release();
    return true;
}

bool CFEventPump::AddOnce(int fd, int mask, Delegate delegate, CRefCount* receiver,
                          unsigned timeoutMs) {
    auto entry = std::make_unique<Registration>(std::move(delegate), CRefPtr(receiver));
    if (vumofe_addonce(m_table, fd, mask, Call, entry.get(), timeoutMs, Free) != 0) return false;
    entry.release();
    return true;
}

bool CFEventPump::Set(int fd, int events) {
    return vumofe_set(m_table, fd, events) == 0;
}

bool CFEventPump::Unset(int fd, int events) {
    return vumofe_unset(m_table, fd, events) == 0;
}

int CFEventPump::Dispatch(int maxWaitMs) {
    return vumofe_dispatch(m_table, maxWaitMs);
}
