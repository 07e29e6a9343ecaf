#pragma once

#include <string>

#include "base/tcp_cnn_socket.h"
#include "base/tcp_listen_socket.h"
#include "base/udp_socket.h"

// Proxy settings for sockets. No proxy protocol is spoken: with a type other than 0 these factories
// return null, so that nobody goes round a proxy that was asked for.

struct vumonet_proxy_settings {
    int type = 0;  // 0 = none
    std::string host;
    unsigned short port = 0;
    std::string user;
    std::string password;
};

CVUMOITCPCnnSocket* vumonet_create_tcp_cnn_socket_proxy(const vumonet_proxy_settings& proxy);
CVUMOITCPListenSocket* vumonet_create_tcp_listen_socket_proxy(const vumonet_proxy_settings& proxy);
CVUMOIUDPSocket* vumonet_create_udp_socket_proxy(const vumonet_proxy_settings& proxy);

// The program-wide settings. Empty texts leave what was set before.
void vumonet_set_proxy(const vumonet_proxy_settings& proxy);
vumonet_proxy_settings vumonet_get_proxy();

CVUMOITCPCnnSocket* vumonet_create_tcp_cnn_socket_global_proxy();
CVUMOITCPListenSocket* vumonet_create_tcp_listen_socket_global_proxy();
CVUMOIUDPSocket* vumonet_create_udp_socket_global_proxy();
