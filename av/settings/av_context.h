// What the AV implementation object owns and the layers below it use. The object installs its
// members here once they exist, and withdraws them after it has stopped the threads that read them.
#pragma once

class CVUMOTaskBase;
class CVUMOTaskIO;
class CRefCount;

namespace VUMO::AV {

class CallbackCenter;
class CompCenter;
class CVumoLocalPattern;
class DnsTaskPool;
class EngineSetting;
class Setting;
struct AVSignals;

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
};

// Keeps the pointer: the context must live until it is withdrawn with null.
void InstallAVContext(const AVContext* context);

// Tasks and scope are null without an AV object. Any thread.
CVUMOTaskIO* GetMainTask();
CVUMOTaskBase* GetLogTask();
CRefCount* GetAVScope();

// Never null: without an AV object these answer empty stand-ins, so that a late reader finds
// defaults instead of nothing. Any thread.
Setting& GetSetting();
CallbackCenter& GetCallbackCenter();
CVumoLocalPattern& GetLocalPattern();
EngineSetting& GetEngineSetting();
DnsTaskPool& GetDnsTasks();
AVSignals& GetAVSignals();

}  // namespace VUMO::AV
