/*
 * Mixes the blocks of all inputs into one block of 20 ms a tick. OnData adds each block to the
 * group of its rate and channel count, resampled first when no group has that rate. MixStep then
 * settles the output format, brings the filled groups to it, adds them and clips the result to 16
 * bits. It empties the groups it reads, so the inputs of a tick have to come before it. Prepare
 * makes the inputs and Init the groups, both before the first data.
 */
#include "engine/audio/audio_mixer.h"

#include <algorithm>

#include "engine/framework/engine_config.h"
#include "engine/framework/engine_context.h"
#include "engine/framework/log.h"

namespace AVE {
namespace {

constexpr int kExternalChannels = 3;
constexpr int kMaxPlayChannels = 1000;
// Add leaves samples at this gain unscaled, because 8191/8192 would shave them: 16384 would come
// out as 16382.
constexpr int kUnityGain = 8191;
constexpr int kLowestRate = 16000;
constexpr int kGroupRates[] = {48000, 44100, 32000, 16000, 8000};

int BlockSamples(int sampleRate, int channels) {
    // A second has 50 blocks: 44100 mono gives 882 samples, 48000 stereo 1920, which is
    // kMaxSamples.
    return sampleRate / 50 * channels;
}

int16_t Saturate(int32_t sample) {
    // A plain cast would wrap a loud sum: 40000 would turn into -25536.
    return int16_t(std::clamp(sample, -32768, 32767));
}

// The rate to which a block of any other rate is brought before it is added.
int GroupRate(int sampleRate) {
    if (std::ranges::find(kGroupRates, sampleRate) != std::end(kGroupRates)) return sampleRate;
    // Keeps the ratios simple: 22050 goes to 44100, 24000 to 48000.
    return sampleRate % 11025 == 0 ? 44100 : 48000;
}

}  // namespace

int CMix::Prepare() {
    const int wanted = std::clamp(GetEngineConfig().Get(config::kMaxChannels), 0, kMaxPlayChannels);
    const size_t count = wanted + kExternalChannels + 1;
    Log("[INFO] CMix --  create channels:%d\n", int(count));
    if (m_inputs.size() == count) return 0;
    // An Input holds an atomic and cannot be moved, so the vector is replaced as a whole instead
    // of resized.
    m_inputs = std::vector<Input>(count);
    for (Input& input : m_inputs) input.format.samplesPerFrame = 320;
    return 0;
}

int CMix::SetContext(CEngineContext* context) {
    context->SetMixDelegate(Bind(this, &CMix::MixStep));
    return 0;
}

ModulePin CMix::GetInputPin(int index) {
    if (index < 0 || index >= int(m_inputs.size())) return {};
    // Captures the index, because an address would dangle once Prepare replaces the vector.
    return {.data = [this, index](MediaFrame& frame) { return OnData(index, frame); },
            .format =
                [this, index](const MediaFormat& format) {
                    m_inputs[index].format = format;
                    return 0;
                }};
}

int CMix::SetOutputPin(int /*index*/, const ModulePin& pin) {
    m_output = pin;
    return 0;
}

int CMix::Init() {
    size_t i = 0;
    // Five rates by two channel counts fill the ten places of m_groups; another rate needs a
    // larger array.
    for (int rate : kGroupRates) {
        for (int channels : {1, 2}) {
            Group& group = m_groups[i++];
            group.sampleRate = rate;
            group.channels = channels;
            group.hasData = false;
            group.sum.fill(0);
        }
    }
    // MixStep only raises these two, so Init is what brings them down again.
    m_sampleRate = kLowestRate;
    m_channels = 1;
    m_formatPending = true;
    return 0;
}

int CMix::SetVolume(int volume, int index) {
    const int count = int(m_inputs.size());
    if (index < -1 || index >= count) {
        LogError("[ERROR] Mix set volume error index:%d in [-1, %d]", index, count);
        return -1;
    }
    const int gain = VolumeToGain(volume);
    for (int i = 0; i < count; ++i)
        if (index == -1 || index == i) m_inputs[i].gain = gain;
    return 0;
}

int CMix::SetInputDelegate(const InputDelegate& delegate) {
    m_inputDelegate = delegate;
    return 0;
}

int CMix::OnData(int index, const MediaFrame& frame) {
    Input& input = m_inputs[index];
    const MediaFormat& format = frame.flags & kFrameFormat ? frame.format : input.format;
    const auto* pcm = reinterpret_cast<const int16_t*>(frame.planes[0].data);
    size_t samples = frame.planes[0].length / sizeof(int16_t);
    if (!pcm) {
        static constexpr Samples kSilence{};
        pcm = kSilence.data();
        samples = std::clamp(format.samplesPerFrame * format.channels, 0, kMaxSamples);
    }
    // The delegate gets the samples as they came, before volume and resampling.
    if (m_inputDelegate && index + 1 < int(m_inputs.size()))
        m_inputDelegate(index, pcm, int(samples * sizeof(int16_t)), format.sampleRate,
                        format.channels);
    if (frame.planes[0].data) Add(input, {pcm, samples}, format.sampleRate, format.channels);
    return 0;
}

void CMix::Add(Input& input, std::span<const int16_t> pcm, int sampleRate, int channels) {
    // Groups exist for one and two channels only, and the search below is dereferenced unchecked,
    // so other counts must stop here.
    if (sampleRate < 50 || (channels != 1 && channels != 2)) return;
    const int groupRate = GroupRate(sampleRate);
    if (groupRate != sampleRate) {
        // What comes is 20 ms, also where a rate does not divide by 50: the rate that its number of
        // samples stands for fills the group's block to the end.
        int bytes = int(sizeof m_work);
        // At 11025 Hz mono, 220 samples pass as 11000 Hz, and 220 * 44100 / 11000 gives the full
        // 882.
        if (PcmConvert(input.converter, pcm.data(), int(pcm.size_bytes()),
                       int(pcm.size()) / channels * 50, channels, m_work.data(), &bytes, groupRate,
                       channels) != 0)
            return;
        pcm = {m_work.data(), bytes / sizeof(int16_t)};
    }

    Group& group = *std::ranges::find_if(m_groups, [&](const Group& g) {
        return g.sampleRate == groupRate && g.channels == channels;
    });
    // A longer block is cut, since the group's sum is read and cleared only up to here; a shorter
    // one adds nothing to the rest.
    const size_t count = std::min<size_t>(pcm.size(), BlockSamples(groupRate, channels));
    const int volume = input.gain;
    // Above unity the gain loses one part in 8192: 16384 becomes 16382, still almost twofold.
    const int gain = volume <= kUnityGain ? volume : (volume * kUnityGain) >> 13;
    if (gain == kUnityGain)
        for (size_t i = 0; i < count; ++i) group.sum[i] += pcm[i];
    else
        for (size_t i = 0; i < count; ++i) group.sum[i] += (gain * pcm[i]) >> 13;
    group.hasData = true;
}

int CMix::MixStep() {
    const int lastRate = m_sampleRate;
    const int lastChannels = m_channels;
    for (const Group& group : m_groups) {
        if (!group.hasData) continue;
        // Rate and channels rise apart: 48000 mono and 16000 stereo give 48000 stereo, and both
        // groups are converted. The format has to be final before the first AddGroup.
        m_sampleRate = std::max(m_sampleRate, group.sampleRate);
        m_channels = std::max(m_channels, group.channels);
    }
    const int samples = BlockSamples(m_sampleRate, m_channels);
    std::fill_n(m_sum.begin(), samples, 0);
    for (Group& group : m_groups)
        if (group.hasData) AddGroup(group);
    // AddGroup uses m_block as scratch, so the result may go there only after the last group.
    std::transform(m_sum.begin(), m_sum.begin() + samples, m_block.begin(), Saturate);

    // The format goes ahead of the first block that has it. The pending flag announces 16000 mono
    // too, which is no change.
    if (m_formatPending || m_sampleRate != lastRate || m_channels != lastChannels) {
        m_formatPending = false;
        MediaFormat format;
        format.SetAudio(kCodecPcm, m_sampleRate, m_channels, m_sampleRate / 50);
        m_output.Send(format);
    }
    MediaFrame frame;  // the clock centre stamps it
    // Points into m_block, which the next tick overwrites.
    frame.planes[0] = {.data = reinterpret_cast<uint8_t*>(m_block.data()),
                       .length = int32_t(samples * sizeof(int16_t))};
    m_output.Send(frame);
    return 0;
}

void CMix::AddGroup(Group& group) {
    const int samples = BlockSamples(group.sampleRate, group.channels);
    if (group.sampleRate == m_sampleRate && group.channels == m_channels) {
        for (int i = 0; i < samples; ++i) m_sum[i] += group.sum[i];
    } else {
        // The converter takes 16-bit samples, so the group's sum is clipped before it.
        std::transform(group.sum.begin(), group.sum.begin() + samples, m_block.begin(), Saturate);
        int bytes = int(sizeof m_work);
        PcmConvert(group.converter, m_block.data(), int(samples * sizeof(int16_t)),
                   group.sampleRate, group.channels, m_work.data(), &bytes, m_sampleRate,
                   m_channels);
        for (size_t i = 0; i < bytes / sizeof(int16_t); ++i) m_sum[i] += m_work[i];
    }
    // Clears as much as Add can have written, so the next tick starts from zero.
    std::fill_n(group.sum.begin(), samples, 0);
    group.hasData = false;
}

}  // namespace AVE
