#include "base/socket_proxy.h"

#include <mutex>

namespace {

struct Global {
    std::mutex mutex;
    vumonet_proxy_settings settings;
};

// Never destroyed: threads may still connect while the process exits.
Global& GlobalProxy() {
    static auto* global = new Global;
    return *global;
}

}  // namespace

CVUMOITCPCnnSocket* vumonet_create_tcp_cnn_socket_proxy(const vumonet_proxy_settings& proxy) {
    return proxy.type == 0 ? vumonet_create_tcp_cnn_socket() : nullptr;
}

CVUMOITCPListenSocket* vumonet_create_tcp_listen_socket_proxy(const vumonet_proxy_settings& proxy) {
    return proxy.type == 0 ? vumonet_create_tcp_listen_socket() : nullptr;
}

CVUMOIUDPSocket* vumonet_create_udp_socket_proxy(const vumonet_proxy_settings& proxy) {
    return proxy.type == 0 ? vumonet_create_udp_socket() : nullptr;
}

void vumonet_set_proxy(const vumonet_proxy_settings& proxy) {
    Global& global = GlobalProxy();
    std::lock_guard lock(global.mutex);
    global.settings.type = proxy.type;
    global.settings.port = proxy.port;
    if (!proxy.host.empty()) global.settings.host = proxy.host;
    if (!proxy.user.empty()) global.settings.user = proxy.user;
    if (!proxy.password.empty()) global.settings.password = proxy.password;
}

vumonet_proxy_settings vumonet_get_proxy() {
    Global& global = GlobalProxy();
    std::lock_guard lock(global.mutex);
    return global.settings;
}

CVUMOITCPCnnSocket* vumonet_create_tcp_cnn_socket_global_proxy() {
    return vumonet_create_tcp_cnn_socket_proxy(vumonet_get_proxy());
}

CVUMOITCPListenSocket* vumonet_create_tcp_listen_socket_global_proxy() {
    return vumonet_create_tcp_listen_socket_proxy(vumonet_get_proxy());
}

CVUMOIUDPSocket* vumonet_create_udp_socket_global_proxy() {
    return vumonet_create_udp_socket_proxy(vumonet_get_proxy());
}
