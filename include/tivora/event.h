#pragma once

#include "tivora/export.h"

struct vumoevent;

// An event that one thread waits for and another sets. It starts unset and stays set.
// Shared by std::shared_ptr, so that a waiter may give up before the event is set.
class TIVORA_API CVUMOEvent {
public:
    CVUMOEvent();
    CVUMOEvent(const CVUMOEvent&) = delete;
    CVUMOEvent& operator=(const CVUMOEvent&) = delete;
    virtual ~CVUMOEvent();

    void Set();
    // 0 once the event is set, 110 (ETIMEDOUT) when it is not set in time; -1 waits without limit.
    int Wait(int timeoutMs = -1);
    vumoevent* Handle() const { return m_event; }

private:
    vumoevent* m_event;
};
