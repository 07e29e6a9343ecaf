#pragma once

// Wakes a thread that polls sockets: poll GetReadFd for input. Signals given before the poll
// count, several are one. Any thread.
class CWakeEvent {
public:
    CWakeEvent();
    ~CWakeEvent();
    CWakeEvent(const CWakeEvent&) = delete;
    CWakeEvent& operator=(const CWakeEvent&) = delete;

    void Signal();
    void Drain();
    int GetReadFd() const { return m_fd; }

private:
    const int m_fd;
};
