#pragma once

class CVUMOICombineTCPSocket;

class CVUMOICombineTCPSocketSink {
public:
    virtual ~CVUMOICombineTCPSocketSink() = default;
    // One whole packet, head included; valid during the call.
    virtual void OnRecv(const void* data, unsigned length, CVUMOICombineTCPSocket* socket) = 0;
    virtual void OnSend(CVUMOICombineTCPSocket* socket) = 0;
    virtual void OnClose(CVUMOICombineTCPSocket* socket) = 0;
};

// Whole packets over a connected TCP socket. Each packet starts with a head of fixed length from
// which the user's function reads the total length. Belongs to the CVUMOTaskIO thread that it is
// created on and may be deleted inside its callbacks.
class CVUMOICombineTCPSocket {
public:
    // length is that of the head when receiving, of the whole packet when sending.
    using PacketLengthFunction = bool (*)(const void* data, unsigned length, unsigned* total);

    // The largest packet is one byte shorter.
    static constexpr unsigned MAX_PACKET_LEN = 0x100000;

    virtual ~CVUMOICombineTCPSocket() = default;

    virtual void SetSink(CVUMOICombineTCPSocketSink* sink) = 0;
    // maxSize is what the buffers start with; larger packets make them grow.
    virtual bool Init(unsigned headLength, PacketLengthFunction function, unsigned maxSize) = 0;
    virtual bool Attach(int fd) = 0;
    virtual int Detach() = 0;
    // length when the packet is on its way, 0 when it is refused: its length is wrong, or the rest
    // of the one before it still waits (try again in OnSend()).
    virtual unsigned Send(const void* data, unsigned length) = 0;
    virtual int GetRecvAvailable() = 0;
    virtual bool SetSendBufSize(int size) = 0;
    virtual bool SetRecvBufSize(int size) = 0;
    virtual bool SetNoDelay(bool on) = 0;
    virtual bool GetLocalPort(unsigned short* port) = 0;
    virtual bool GetPeerPort(unsigned short* port) = 0;
    virtual bool SelectEvent(int events, bool remove) = 0;
    virtual bool Close() = 0;
};

CVUMOICombineTCPSocket* vumonet_create_combine_tcp_socket();
// With a lock around what waits to be sent.
CVUMOICombineTCPSocket* vumonet_create_combine_tcp_socket_mt();
