#pragma once

#include "tivora/socket_sink.h"

// Makes one TCP connection. Belongs to the CVUMOTaskIO thread that it is created on; the owner
// deletes it there, also inside OnConnected().
class CVUMOITCPCnnSocket {
public:
    virtual ~CVUMOITCPCnnSocket() = default;

    // The local address to connect from.
    virtual void SetIpAndPort2Bind(const char* /*ip*/, unsigned short /*port*/) {}
    virtual void SetSink(CVUMOITCPCnnSocketSink* sink) = 0;
    // ip is an address literal. True: OnConnected() follows. False: nothing does.
    virtual bool Connect(const char* ip, unsigned short port, unsigned timeoutMs) = 0;
    // The connected descriptor, now the caller's.
    virtual int Detach() = 0;
};

CVUMOITCPCnnSocket* vumonet_create_tcp_cnn_socket();
