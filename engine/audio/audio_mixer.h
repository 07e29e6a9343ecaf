#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <vector>

#include "engine/audio/pcm_utils.h"
#include "engine/framework/module_base.h"

namespace AVE {

// Adds the sound of all channels into one stream. Every input gives one block of 20 ms a tick, or
// a frame without payload when its channel has nothing to say; then the mix step sends one block,
// silence included, so that the mixed record never has a hole.
//
// Input i is play channel i; the external channels follow, and one spare input. Inputs and the mix
// step run on the clock centre's thread, the setters on any other.
class CMix : public CModuleBase {
public:
    using InputDelegate = MemberDelegate<void(int input, const int16_t* pcm, int bytes,
                                              int sampleRate, int channels)>;

    CMix() : CModuleBase("mix") {}

    // Makes as many inputs as the setting "max_channels" asks for. They keep their volumes while
    // that number stays.
    int Prepare() override;
    int SetContext(CEngineContext* context) override;
    ModulePin GetInputPin(int index) override;
    int SetOutputPin(int index, const ModulePin& pin) override;
    int Init() override;

    // Percent, 0 to 200. Index -1 sets every input. -1 for an index that is not there.
    int SetVolume(int volume, int index);
    // Hears every input but the spare one, each tick: its block, or silence when it has none.
    // Set it while the clock stands.
    int SetInputDelegate(const InputDelegate& delegate);

private:
    static constexpr int kMaxRate = 48000;
    static constexpr int kMaxSamples = kMaxRate / 50 * 2;  // of a block, both channels
    using Samples = std::array<int16_t, kMaxSamples>;

    struct Input {
        std::atomic<int> gain{8191};  // in 1/8192
        MediaFormat format;
        ResamplerPair converter;  // for rates that no group has
    };
    // Inputs of one format are added up first and converted together.
    struct Group {
        int sampleRate = 0;
        int channels = 0;
        bool hasData = false;
        std::array<int32_t, kMaxSamples> sum{};
        ResamplerPair converter;
    };

    int OnData(int index, const MediaFrame& frame);
    void Add(Input& input, std::span<const int16_t> pcm, int sampleRate, int channels);
    int MixStep();
    void AddGroup(Group& group);

    std::vector<Input> m_inputs;
    std::array<Group, 10> m_groups;
    InputDelegate m_inputDelegate;
    ModulePin m_output;

    int m_sampleRate = 0;  // of the output; only rises, because each change is a click in the mix
    int m_channels = 0;
    bool m_formatPending = true;
    std::array<int32_t, kMaxSamples> m_sum;
    Samples m_work;
    Samples m_block;
};

}  // namespace AVE
