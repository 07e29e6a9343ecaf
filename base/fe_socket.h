#pragma once

#include "base/fd_event.h"
#include "base/ref_ptr.h"
#include "base/task_base.h"

class CFEventProxy;

// Read interest whose read events come also when no byte waits (a listening or datagram socket, or
// an owner who sees the peer's closing by himself).
inline constexpr int kReadWithoutCloseTest = 16;

class CVUMOFESocketSink {
public:
    virtual ~CVUMOFESocketSink() = default;
    virtual void OnRead(vumofe_table* table, int fd, int events) = 0;
    virtual void OnWrite(vumofe_table* table, int fd, int events) = 0;
    // The peer closed or the descriptor broke; it is closed already.
    virtual void OnClose(vumofe_table* table, int fd, int events) = 0;
    virtual void OnTimeout(vumofe_table*, int /*fd*/, int /*events*/) {}
};

// Binds a descriptor to the task thread that it is created on, and owns it. Everything, destruction
// included, belongs to that thread. The sink may do anything inside its calls, also destroy the
// socket. On a thread whose task watches no descriptors every selection fails.
class CVUMOFESocket {
public:
    CVUMOFESocket();
    CVUMOFESocket(const CVUMOFESocket&) = delete;
    CVUMOFESocket& operator=(const CVUMOFESocket&) = delete;
    virtual ~CVUMOFESocket();

    void SetSink(CVUMOFESocketSink* sink) { m_sink = sink; }
    // Off: a read event without a waiting byte does not mean that the peer closed.
    void SetCloseTest(bool on) { m_closeTest = on; }

    // Takes the descriptor over; the one before is closed. Select events next.
    void Attach(int fd);
    // Gives the descriptor back, open and no longer watched; -1 when there is none.
    int Detach();
    bool Close();
    int GetHandle() const { return m_fd; }

    // Read interest stays, write interest ends with the write event. To get this for both, select
    // them together first: what the first selection made lasting stays so.
    bool SelectEvent(int events, bool remove);
    // Every event once, or OnTimeout after timeoutMs; replaces an earlier selection.
    bool SelectEventOnce(int events, unsigned timeoutMs);

private:
    friend class CFEventProxy;
    void Deliver(vumofe_table* table, int event);

    bool m_closeTest = true;
    bool m_readWithoutCloseTest = false;
    int m_fd = -1;
    unsigned m_attachment = 0;      // changes whenever a descriptor leaves
    CRefPtr<CVUMOTaskBase> m_task;  // keeps m_table alive
    vumofe_table* m_table = nullptr;
    CVUMOFESocketSink* m_sink = nullptr;
    CRefPtr<CFEventProxy> m_proxy;
};
