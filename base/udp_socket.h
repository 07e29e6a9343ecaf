#pragma once

class CVUMOIUDPSocket;

class CVUMOIUDPSocketSink {
public:
    virtual ~CVUMOIUDPSocketSink() = default;
    virtual void OnCreate(bool ok, unsigned short port, CVUMOIUDPSocket* socket) = 0;
    virtual void OnRecvFrom(const void* data, unsigned length, const char* ip, unsigned short port,
                            CVUMOIUDPSocket* socket) = 0;
};

// Datagrams on the CVUMOTaskIO thread that it is created on; each arrives through OnRecvFrom().
class CVUMOIUDPSocket {
public:
    virtual ~CVUMOIUDPSocket() = default;

    // Makes an unbound IPv6 socket, which also reaches IPv4. Only the port is used, and only told
    // to OnCreate().
    virtual bool Create(const char* ip, unsigned flags, unsigned short port) = 0;
    virtual void SetSink(CVUMOIUDPSocketSink* sink) = 0;
    virtual bool Attach(int fd, int family) = 0;
    virtual int Detach() = 0;
    virtual int GetHandle() = 0;
    virtual int SendTo(const char* ipv4, unsigned short port, const void* data, int length) = 0;
    virtual int SendTo6(const char* ip, int family, unsigned short port, const void* data,
                        unsigned length) = 0;
    // ip receives up to 46 bytes.
    virtual int RecvFrom(void* buffer, int size, char* ip, unsigned short* port) = 0;
    virtual bool SetSendBufSize(int size) = 0;
    virtual bool SetRecvBufSize(int size) = 0;
    virtual bool GetLocalPort(unsigned short* port) = 0;
    virtual bool SelectEvent(int events, bool remove) = 0;
    virtual bool Close() = 0;
};

CVUMOIUDPSocket* vumonet_create_udp_socket();
