#pragma once

#include "tivora/socket_sink.h"

// A connected TCP socket. Belongs to the CVUMOTaskIO thread that it is created on; the owner
// deletes it there, also inside its callbacks. Without a descriptor every operation fails.
class CVUMOITCPSocket {
public:
    virtual ~CVUMOITCPSocket() = default;

    virtual void SetSink(CVUMOITCPSocketSink* sink) = 0;
    // Takes over a connected descriptor and selects read and write events.
    virtual bool Attach(int fd) = 0;
    virtual int Detach() = 0;
    virtual int GetHandle() = 0;
    // Bytes that the system took, -1 when none. The rest is the caller's to send again. Every call,
    // whatever it sent, brings one more OnSend().
    virtual int Send(const void* data, unsigned length) = 0;
    virtual int Recv(void* buffer, int size) = 0;
    virtual int GetRecvAvailable() = 0;
    virtual bool SetSendBufSize(int size) = 0;
    virtual bool GetSendBufSize(int* size) = 0;
    virtual bool SetRecvBufSize(int size) = 0;
    virtual bool GetRecvBufSize(int* size) = 0;
    virtual bool SetNoDelay(bool on) = 0;
    virtual bool GetLocalPort(unsigned short* port) = 0;
    virtual bool GetPeerPort(unsigned short* port) = 0;
    // Events as in base/fe_socket.h: 2 read, 4 write, 16 read without the close test.
    virtual bool SelectEvent(int events, bool remove) = 0;
    virtual bool Close() = 0;
};

CVUMOITCPSocket* vumonet_create_tcp_socket();
