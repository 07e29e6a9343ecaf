// The connection's own notices. Each says in the log whether somebody heard it.
#include "kernel/module/push/push_client.h"
#include "kernel/module/push/push_log.h"

namespace VUMO::ROOM {

void VumoPushClient::SafeCallbackOnTcpLogin(bool ok) {
    PUSH_LOG(ESYSLOG_NOTICE, "[SafeCallbackOnTcpLogin] login %s", ok ? "ok" : "failed");
    if (m_callback) return m_callback->OnPushLogin(ok);
    PUSH_LOG(ESYSLOG_ERROR, "[SafeCallbackOnTcpLogin] no callback");
}

void VumoPushClient::SafeCallbackOnTcpLogout() {
    PUSH_LOG(ESYSLOG_NOTICE, "[SafeCallbackOnTcpLogout]");
    if (m_callback) return m_callback->OnPushLogout(true);
    PUSH_LOG(ESYSLOG_ERROR, "[SafeCallbackOnTcpLogout] no callback");
}

void VumoPushClient::SafeCallbackOnTcpReconnecting() {
    PUSH_LOG(ESYSLOG_NOTICE, "[SafeCallbackOnTcpReconnecting]");
    if (m_callback) return m_callback->OnPushReconnecting();
    PUSH_LOG(ESYSLOG_ERROR, "[SafeCallbackOnTcpReconnecting] no callback");
}

void VumoPushClient::SafeCallbackOnTcpRelogin() {
    PUSH_LOG(ESYSLOG_NOTICE, "[SafeCallbackOnTcpRelogin]");
    if (m_callback) return m_callback->OnPushReloginSuccess();
    PUSH_LOG(ESYSLOG_ERROR, "[SafeCallbackOnTcpRelogin] no callback");
}

void VumoPushClient::SafeCallbackOnTcpDisconnect() {
    PUSH_LOG(ESYSLOG_NOTICE, "[SafeCallbackOnTcpDisconnect]");
    if (m_callback) return m_callback->OnPushDisconnect();
    PUSH_LOG(ESYSLOG_ERROR, "[SafeCallbackOnTcpDisconnect] no callback");
}

}  // namespace VUMO::ROOM
