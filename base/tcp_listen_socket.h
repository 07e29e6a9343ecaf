#pragma once

class CVUMOITCPListenSocket;

class CVUMOITCPListenSocketSink {
public:
    virtual ~CVUMOITCPListenSocketSink() = default;
    virtual void OnListen(unsigned short port, CVUMOITCPListenSocket* socket) = 0;
    // Fetch the connection with Accept().
    virtual void OnAccept(CVUMOITCPListenSocket* socket) = 0;
    // Broken, or no connection came within the accept time-out.
    virtual void OnClose(CVUMOITCPListenSocket* socket) = 0;
};

// Accepts TCP connections on the CVUMOTaskIO thread that it is created on.
class CVUMOITCPListenSocket {
public:
    static constexpr unsigned kNoTimeout = 0xFFFFFFFF;

    virtual ~CVUMOITCPListenSocket() = default;

    virtual void SetSink(CVUMOITCPListenSocketSink* sink) = 0;
    // Calls OnListen() before it returns true.
    virtual bool Listen(const char* ip, unsigned short port, unsigned acceptTimeoutMs,
                        int backlog) = 0;
    virtual bool GetLocalPort(unsigned short* port) = 0;
    // Takes over a descriptor that listens already.
    virtual bool Attach(int fd, unsigned acceptTimeoutMs) = 0;
    // A new descriptor, or -1.
    virtual int Accept() = 0;
    virtual bool Close() = 0;
};

CVUMOITCPListenSocket* vumonet_create_tcp_listen_socket();
