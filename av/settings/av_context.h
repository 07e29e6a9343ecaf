// What the AV implementation object owns and the layers below it use. The object installs its
// members here once they exist, and withdraws them after it has stopped the threads that read them.
#pragma once

class CVUMOTaskBase;
class CVUMOTaskIO;
class CRefCount;

namespace VUMO::BASE {
class CVumoHttpCenter;
class NetMonitor;
}  // namespace VUMO::BASE

namespace VUMO::AV {

class CallbackCenter;
class CompCenter;
class CVumoDNS;
class CVumoLocalPattern;
class DataCollector;
class DnsTaskPool;
class EngineSetting;
class Setting;
struct AVSignals;

// The few engine functions that the layers without an engine need.
struct EngineAccess {
    void (*setConfig)(const char* keyAndValue) = nullptr;
    int (*getMaxChannels)() = nullptr;
};

struct AVContext {
    CVUMOTaskIO* mainTask = nullptr;   // "mt"
    CVUMOTaskBase* logTask = nullptr;  // "log"
    CRefCount* scope = nullptr;        // guards every job posted for the object
    Setting* setting = nullptr;
    CallbackCenter* callbackCenter = nullptr;
    CVumoLocalPattern* localPattern = nullptr;  // the service's data
    CompCenter* compCenter = nullptr;
    DnsTaskPool* dnsTasks = nullptr;
    AVSignals* signals = nullptr;
    DataCollector* collector = nullptr;
    CVumoDNS* dns = nullptr;
    BASE::CVumoHttpCenter* http = nullptr;
    BASE::NetMonitor* netMonitor = nullptr;
    EngineAccess engine;
};

// Keeps the pointer: the context must live until it is withdrawn with null.
void InstallAVContext(const AVContext* context);

// All members are null without an AV object. Other code takes one of them from the functions below
// or from one beside the member's class, as GetHttpCenter(). Any thread.
const AVContext& GetAVContext();

// The object, or without one an empty stand-in, so that a late reader finds defaults instead of
// nothing. It is leaked: a task thread may still use it while the process exits.
template <typename T>
T& OrStandIn(T* object) {
    if (object) return *object;
    static T& standIn = *new T;
    return standIn;
}

// Tasks and scope are null without an AV object. Any thread.
CVUMOTaskIO* GetMainTask();
CVUMOTaskBase* GetLogTask();
CRefCount* GetAVScope();

// Or their stand-ins. Any thread.
Setting& GetSetting();
CallbackCenter& GetCallbackCenter();
CVumoLocalPattern& GetLocalPattern();
EngineSetting& GetEngineSetting();
DnsTaskPool& GetDnsTasks();
AVSignals& GetAVSignals();

}  // namespace VUMO::AV
