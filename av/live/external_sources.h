// Streams that the application feeds itself, by their index: opens the engine's external channels
// while something records them, and hands the application what it pushes its media into.
//
// Any thread may ask; everything else is on "mt".
#pragma once

#include <deque>
#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "av/live/engine_owner.h"

namespace VUMO::AV {

class AvRecords;
class CallbackCenter;
class MixContents;

class ExternalSources {
public:
    ExternalSources(EngineOwner& engine, const AvRecords& records, const MixContents& mix,
                    CallbackCenter& callbacks);

    // False: there is no such index. The source follows by OnExternalMediaDataSource, after the
    // caller's current job, which may still ask for the record.
    bool StartExternalVideoPlay(int index, const std::string& streamID);
    bool StopExternalVideoPlay(int index);
    std::string GetExternalVideoStreamID(int engineChannel) const;

    // The engine is about to stop, and closes the sources itself.
    void HandleEngineStop();

private:
    struct Open {
        std::string streamID;
        std::shared_ptr<AVE::CExternalDataSource> source;
    };

    void Start(int index, const std::string& streamID);
    std::shared_ptr<AVE::CExternalDataSource> OpenSource(int index, const std::string& streamID);
    void Close(int index);

    EngineOwner& m_engine;
    const AvRecords& m_records;
    const MixContents& m_mix;
    CallbackCenter& m_callbacks;

    mutable std::mutex m_mutex;  // for readers on other threads
    std::map<int, Open> m_open;  // by index
    // An application may still hold what it was told to let go. It is refused there, as long as the
    // object exists: the newest ones are kept.
    std::deque<std::shared_ptr<AVE::CExternalDataSource>> m_closed;
};

}  // namespace VUMO::AV
