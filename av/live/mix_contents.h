// What the mixed record is made of: the picture with its inputs, labels and watermark, their
// volumes and its clock. The engine draws and mixes; this class keeps it from showing or playing
// anything that was not asked for, such as streams that are only recorded beside the mix, or what a
// former mixed record has left behind.
//
// On "mt", but for what is marked otherwise. The record itself is one of AvRecords, on channel -1.
#pragma once

#include <functional>
#include <map>
#include <set>
#include <string>
#include <vector>

#include "av/live/engine_owner.h"
#include "av/live/mix_config.h"

namespace VUMO::AV {

class MixContents {
public:
    MixContents(EngineOwner& engine, std::function<void()> stopEngine);

    static bool CanBeCanvas(int width, int height) {
        return AVE::CLayout::CanBeCanvas(width, height);
    }
    // A new output stops the engine: start it again in a mode that mixes.
    void SetOutput(const MixOutputConfig& output, const ImageWatermarkConfig& watermark);
    // At any time, also while the record runs. An empty path removes it.
    void SetWatermark(const ImageWatermarkConfig& watermark);
    // The inputs that there are from now on, once the engine runs.
    void SetInputs(const std::vector<MixInputStreamConfig>& inputs);
    bool HasInput(int engineChannel) const { return m_inputs.count(engineChannel) > 0; }

    void ConfigureNewEngine();
    void HandleEngineStop();

    // Any thread. These two wait for "mt"; false: nothing is mixed.
    bool PauseRecord();
    bool ResumeRecord();
    // Any thread. Of an input, or of all with channel -1.
    void SetPlayVolume(int volume, int channel);
    bool SetAudioBitrate(int bitrate);
    void SetFontFile(const std::string& path);

private:
    void Place(int channel, const MixInputStreamConfig& input);
    void Hide(int channel);
    void DrawWatermark();

    EngineOwner& m_engine;
    const std::function<void()> m_stopEngine;

    MixOutputConfig m_output;
    ImageWatermarkConfig m_watermark;
    std::map<int, MixInputStreamConfig> m_inputs;  // by engine channel, as the engine has them
    std::set<int> m_hidden;                        // channels that are neither seen nor heard
    std::string m_fontFile;
};

}  // namespace VUMO::AV
