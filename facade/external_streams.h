// Streams that the application feeds itself, while something records them. On "mt".
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "facade/tivora_callback_center.h"

namespace VUMO::TIVORA {

struct ExternalStream {
    const int index;
    std::string streamID;    // empty: free
    std::string recordPath;  // empty: no record of its own
    bool isMixed = false;    // an input of the mixed record
    bool hasSource = false;  // the application can push

    bool IsRecorded() const { return !recordPath.empty(); }
};

class ExternalStreams {
public:
    explicit ExternalStreams(CallbackCenter& callbacks);

    // Hears when a stream can be fed, and when it can't any longer.
    void SetListener(std::function<void()> listener) { m_listener = std::move(listener); }

    std::vector<ExternalStream>& All() { return m_streams; }
    ExternalStream* Find(const std::string& streamID);
    // The stream, opened if need be. What records it has to be asked for in the same job. Null,
    // after logging: all are in use.
    ExternalStream* Begin(const std::string& streamID);
    // Closes it unless something still records it.
    void Release(ExternalStream& stream);

    // The AV layer hands over what to push into, or takes it back.
    void OnSource(int index, AVE::CExternalDataSource* source);

private:
    CallbackCenter& m_callbacks;
    std::function<void()> m_listener;
    std::vector<ExternalStream> m_streams;
};

}  // namespace VUMO::TIVORA
