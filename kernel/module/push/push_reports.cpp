// The connection's own notices. Each says in the log whether somebody heard it.
#include "base/log.h"
#include "kernel/module/push/push_client.h"

namespace VUMO::ROOM {

static constexpr char kTag[] = "VumoPush";

void VumoPushClient::SafeCallbackOnTcpLogin(bool ok) {
    TV_LOG(ESYSLOG_NOTICE, "[SafeCallbackOnTcpLogin] login %s", ok ? "ok" : "failed");
    if (m_callback) return m_callback->OnPushLogin(ok);
    TV_LOG(ESYSLOG_ERROR, "[SafeCallbackOnTcpLogin] no callback");
}

void VumoPushClient::SafeCallbackOnTcpLogout() {
    TV_LOG(ESYSLOG_NOTICE, "[SafeCallbackOnTcpLogout]");
    if (m_callback) return m_callback->OnPushLogout(true);
    TV_LOG(ESYSLOG_ERROR, "[SafeCallbackOnTcpLogout] no callback");
}

void VumoPushClient::SafeCallbackOnTcpReconnecting() {
    TV_LOG(ESYSLOG_NOTICE, "[SafeCallbackOnTcpReconnecting]");
    if (m_callback) return m_callback->OnPushReconnecting();
    TV_LOG(ESYSLOG_ERROR, "[SafeCallbackOnTcpReconnecting] no callback");
}

void VumoPushClient::SafeCallbackOnTcpRelogin() {
    TV_LOG(ESYSLOG_NOTICE, "[SafeCallbackOnTcpRelogin]");
    if (m_callback) return m_callback->OnPushReloginSuccess();
    TV_LOG(ESYSLOG_ERROR, "[SafeCallbackOnTcpRelogin] no callback");
}

void VumoPushClient::SafeCallbackOnTcpDisconnect() {
    TV_LOG(ESYSLOG_NOTICE, "[SafeCallbackOnTcpDisconnect]");
    if (m_callback) return m_callback->OnPushDisconnect();
    TV_LOG(ESYSLOG_ERROR, "[SafeCallbackOnTcpDisconnect] no callback");
}

}  // namespace VUMO::ROOM
