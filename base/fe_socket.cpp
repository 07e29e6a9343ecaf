#include "base/fe_socket.h"

#include <limits>
#include <utility>

#include "base/ref_count.h"
#include "base/socket.h"

// Stands between the table and the socket, so that a socket may die while its registration is being
// served. Every registration holds a reference.
class CFEventProxy : public CRefCountSafe {
public:
    explicit CFEventProxy(CVUMOFESocket* socket) : m_socket(socket) {}

    void Forget() { m_socket = nullptr; }

    static void OnTableEvent(vumofe_table* table, int, int events, void* user) {
        const CRefPtr self(static_cast<CFEventProxy*>(user));
        if (!self->m_socket) return;
        const unsigned attachment = self->m_socket->m_attachment;
        // The sink may have destroyed the socket or taken the descriptor away. A new one may well
        // have the same number.
        const auto attached = [&] {
            return self->m_socket && self->m_socket->m_attachment == attachment;
        };
        if (events & VUMOFE_ERROR) {
            // Bytes that came just before a reset are still there, and no other event will tell.
            int unread = events & VUMOFE_READ ? std::numeric_limits<int>::max() : 0;
            while (attached()) {
                const int waiting = vumosocket_get_recv_available(self->m_socket->m_fd);
                if (waiting == 0 || waiting >= unread) break;  // the sink reads no more
                unread = waiting;
                self->m_socket->Deliver(table, VUMOFE_READ);
            }
            events = VUMOFE_ERROR;
        }
        for (const int event : {VUMOFE_ERROR, VUMOFE_READ, VUMOFE_WRITE, VUMOFE_TIMEOUT}) {
            if (!attached()) return;
            if (events & event) self->m_socket->Deliver(table, event);
        }
    }
    static void ReleaseProxy(vumofe_table*, int, void* user) {
        static_cast<CFEventProxy*>(user)->Release();
    }

private:
    CVUMOFESocket* m_socket;
};

CVUMOFESocket::CVUMOFESocket()
    : m_task(vumotask_get_current()),
      m_table(vumotask_get_current_fevent()),
      m_proxy(MakeRef<CFEventProxy>(this)) {}

CVUMOFESocket::~CVUMOFESocket() {
    m_proxy->Forget();
    Close();
}

void CVUMOFESocket::Attach(int fd) {
    Close();
    m_fd = fd;
}

int CVUMOFESocket::Detach() {
    ++m_attachment;
    if (vumosocket_isvalid(m_fd)) vumofe_unset(m_table, m_fd, VUMOFE_ALL);
    return std::exchange(m_fd, -1);
}

bool CVUMOFESocket::Close() {
    return vumosocket_close(Detach());
}

bool CVUMOFESocket::SelectEvent(int events, bool remove) {
    if (!vumosocket_isvalid(m_fd)) return false;
    if (events == kReadWithoutCloseTest) {
        m_readWithoutCloseTest = !remove;
        events = VUMOFE_READ;
    }
    if (remove) return vumofe_unset(m_table, m_fd, events) == 0;
    if (vumofe_exists(m_table, m_fd)) return vumofe_set(m_table, m_fd, events) == 0;

    m_proxy->AddRef();
    if (vumofe_add(m_table, m_fd, events, events & ~VUMOFE_WRITE, CFEventProxy::OnTableEvent,
                   m_proxy.get(), CFEventProxy::ReleaseProxy) == 0) {
        return true;
    }
    m_proxy->Release();
    return false;
}

bool CVUMOFESocket::SelectEventOnce(int events, unsigned timeoutMs) {
    if (!vumosocket_isvalid(m_fd)) return false;
    m_readWithoutCloseTest = events == kReadWithoutCloseTest;
    if (m_readWithoutCloseTest) events = VUMOFE_READ;

    vumofe_unset(m_table, m_fd, VUMOFE_ALL);
    m_proxy->AddRef();
    if (vumofe_addonce(m_table, m_fd, events, CFEventProxy::OnTableEvent, m_proxy.get(), timeoutMs,
                       CFEventProxy::ReleaseProxy) == 0) {
        return true;
    }
    m_proxy->Release();
    return false;
}

void CVUMOFESocket::Deliver(vumofe_table* table, int event) {
    if (!m_sink) return;
    const int fd = m_fd;
    const bool closed =
        event == VUMOFE_ERROR || (event == VUMOFE_READ && m_closeTest && !m_readWithoutCloseTest &&
                                  vumosocket_get_recv_available(fd) == 0);
    if (closed) {
        Close();
        m_sink->OnClose(table, fd, event);
    } else if (event == VUMOFE_READ) {
        m_sink->OnRead(table, fd, event);
    } else if (event == VUMOFE_WRITE) {
        m_sink->OnWrite(table, fd, event);
    } else {
        m_sink->OnTimeout(table, fd, event);
    }
}
