/*
 * Gives tests both ends of a module: a pin that records what is sent to it, and a frame that owns
 * the samples it offers. The pin's callbacks append to the sink's vectors in the order of the
 * calls and answer 0, so that a test can compare them afterwards.
 */
#pragma once

#include <algorithm>
#include <vector>

#include "engine/framework/module_base.h"

namespace test {

// Keeps what a module sends. `pcm` holds the sound since the last format.
struct PcmSink {
    struct Block {
        int64_t pts;
        int bytes;  // 0: "nothing this tick"
    };
    std::vector<AVE::MediaFormat> formats;
    std::vector<Block> blocks;
    std::vector<int> commands;
    std::vector<int16_t> pcm;

    // The callbacks hold `this`: the sink has to stay in place until the pin's last call.
    AVE::ModulePin Pin() {
        return {.data =
                    [this](AVE::MediaFrame& frame) {
                        const auto* samples =
                            reinterpret_cast<const int16_t*>(frame.planes[0].data);
                        blocks.push_back({frame.pts, frame.planes[0].length});
                        pcm.insert(pcm.end(), samples, samples + frame.planes[0].length / 2);
                        return 0;
                    },
                .format =
                    [this](const AVE::MediaFormat& format) {
                        formats.push_back(format);
                        // Blocks, formats and commands stay, so blocks may list more bytes than
                        // pcm holds.
                        pcm.clear();
                        return 0;
                    },
                .command =
                    [this](const AVE::ModuleCommand& command) {
                        commands.push_back(command.code);
                        return 0;
                    }};
    }
};

// One block of PCM, as a module upstream sends it.
struct PcmFrame : AVE::MediaFrame {
    PcmFrame(std::vector<int16_t> samples, int64_t time, int sampleRate, int channels)
        : m_samples(std::move(samples)) {
        dts = pts = time;
        flags = AVE::kFrameTimed | AVE::kFrameFormat;
        format.SetAudio(AVE::kCodecPcm, sampleRate, channels, int(m_samples.size()) / channels);
        // Points into m_samples, so the data lasts as long as this frame. 960 stereo samples make
        // 1920 bytes here and 480 per channel in the format.
        planes[0] = {.data = reinterpret_cast<uint8_t*>(m_samples.data()),
                     .length = int32_t(m_samples.size() * 2)};
    }

private:
    std::vector<int16_t> m_samples;
};

}  // namespace test
