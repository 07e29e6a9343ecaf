#pragma once

#include "tivora/export.h"

class CVUMOITCPCnnSocket;
class CVUMOITCPSocket;

// Learns how a connection attempt ended. Called on the task thread that created the socket, which
// may be deleted inside the call.
class TIVORA_API CVUMOITCPCnnSocketSink {
public:
    virtual ~CVUMOITCPCnnSocketSink() = default;

    // success: connected; take the descriptor with Detach() inside this call.
    // closed (without success): refused or broken. Neither: the time-out passed.
    virtual void OnConnected(bool success, CVUMOITCPCnnSocket* socket, bool closed) = 0;
    virtual void SetIpAndPort2Bind(const char* /*ip*/, unsigned short /*port*/) {}
};

// Receives the events of a connected socket, on the task thread that created it. The socket may be
// closed or deleted inside every call.
class TIVORA_API CVUMOITCPSocketSink {
public:
    virtual ~CVUMOITCPSocketSink() = default;

    // Bytes are waiting: read them with Recv().
    virtual void OnRecv(CVUMOITCPSocket* socket) = 0;
    // The socket takes bytes again. Comes once after Attach() and after every Send().
    virtual void OnSend(CVUMOITCPSocket* socket) = 0;
    // The peer closed or the connection broke; the descriptor is closed already.
    virtual void OnClose(CVUMOITCPSocket* socket) = 0;
};
