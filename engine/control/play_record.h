#pragma once

#include <functional>

#include "engine/control/engine_receivers.h"
#include "engine/control/module_graph.h"
#include "engine/control/record_decoder.h"
#include "engine/control/record_target.h"
#include "engine/record/record_input.h"

namespace AVE {

// The part of a play channel that records its stream as it arrives.
// Driven by the engine's caller; its modules call the receivers on their own threads.
class CPlayRecord final : private CRecordTarget::IFeed {
public:
    // Who tells the picture's size and the side information that the stream carries: one part of
    // the channel has to, and only one.
    enum class Notices { Mine, OfAnother };

    // `deliver` hands on the frames that have arrived and wait.
    CPlayRecord(int channel, CEngineReceivers& receivers, Notices notices,
                std::function<void()> deliver);

    void AddTo(CModuleGraph& graph);
    // Where the source's frames go in.
    CModuleBase& Parser() { return m_parser; }
    static constexpr int kAudioInput = 0;
    static constexpr int kVideoInput = 1;

    CRecordTarget& Target() { return m_target; }
    // Shows the application what is, or would be, recorded.
    void EnableVideoDecode(bool on);
    // While they go into a file and nowhere else. Any thread.
    bool FramesMayWait();
    void GetVideoSize(int* width, int* height) const { m_parser.GetVideoSize(width, height); }

private:
    void CompleteSettings(RecordSettings& settings) override;
    void StartFeed(const RecordSettings& settings) override;
    void StopFeed() override;
    void OnRecordFinished() override;

    const std::function<void()> m_deliver;
    CRecordTarget m_target;
    CRecordDecoder m_decoder;
    CRtpParser m_parser;
};

}  // namespace AVE
