// Plays: which stream runs on which channel of the AV layer, and what that layer says of them.
// Whatever plays streams for its own ends, such as records, works through this class and learns by
// IPlayUser when a play ends. On "mt", but for the application's operations and the names.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "av/live/extra_play_info.h"
#include "av/live/fragile_resource_setter.h"
#include "facade/main_task.h"
#include "facade/play_table.h"
#include "facade/tivora_callback_center.h"

namespace VUMO::TIVORA {

class IPlayUser {
public:
    virtual void OnPlayStarted(const PlayState& /*play*/) {}
    // Every play and record is about to stop.
    virtual void OnStoppingAll() {}
    // The stream is about to stop; `error` is the AV layer's state when it failed, else 0.
    virtual void OnPlayEnding(PlayState& play, int error) = 0;

protected:
    ~IPlayUser() = default;
};

class Plays {
public:
    Plays(MainTask& main, CallbackCenter& callbacks);

    void AddUser(IPlayUser* user) { m_users.push_back(user); }

    // What the application asks for, from any thread. False: no stream ID.
    // Takes the contents out of `extra`, which may be null.
    bool Start(const char* streamID, void* view, VumoStreamExtraPlayInfo* extra);
    bool Stop(const char* streamID);
    bool UpdateView(void* view, const char* streamID);
    bool SetVolume(int volume, const char* streamID);
    // These hold until they are called again, the play ends or its first record begins.
    bool SwitchAudio(const char* streamID, bool active);
    bool SwitchVideo(const char* streamID, bool active, int layer);
    // Runs the job with the stream's channel, if it has one by then. `function` is for the log.
    bool WithChannel(const char* function, const char* streamID,
                     std::function<void(int channel)> job);

    // The SDK begins and ends: plays, and with them records, are refused outside.
    void Open() { m_isOpen = true; }
    void Close() { m_isOpen = false; }
    bool IsOpen() const { return m_isOpen; }
    // A callback asks for something after the end, and couldn't be told of the outcome any more.
    // Any thread. `function` is for the log.
    bool IsTooLate(const char* function) const;

    void StopAll();
    PlayState* Find(const std::string& streamID) { return m_table.Find(streamID); }
    // Takes a channel and plays. Null, after logging why, when that was refused.
    PlayState* Begin(const std::string& streamID, VumoStreamExtraPlayInfo extra);
    void Stop(PlayState& play) { End(play, 0); }
    // Stops it unless something still records it.
    void Release(PlayState& play);
    // After a change of what it is used for: receives only the media that this needs, and what the
    // application wants.
    void Activate(const PlayState& play);
    std::vector<PlayState>& All() { return m_table.All(); }
    void Rename(PlayState& play, const std::string& streamID) { m_table.Rename(play, streamID); }

    // What the AV layer reports.
    void OnState(AV::VumoAVAPIState state, const std::string& streamID);

    // The names of streams; see PlayTable.
    std::string StreamIDOf(int channel) const { return m_table.StreamIDOf(channel); }
    std::string GivenID(const std::string& avStreamID) const { return m_table.GivenID(avStreamID); }

private:
    void DoStart(const std::string& streamID, void* view, VumoStreamExtraPlayInfo extra);
    void SetView(void* view, int channel);
    void End(PlayState& play, int error);

    MainTask& m_main;
    CallbackCenter& m_callbacks;
    bool m_isOpen = false;
    PlayTable m_table;
    PRIVATE::FragileResourceSetter m_views;
    std::vector<IPlayUser*> m_users;
};

}  // namespace VUMO::TIVORA
