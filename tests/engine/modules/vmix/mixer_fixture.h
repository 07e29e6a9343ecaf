// The video mixer between sources of plain colours and a sink, with the clock ticked by hand.
#pragma once

#include <gtest/gtest.h>

#include <condition_variable>
#include <deque>

#include "engine/framework/engine_config.h"
#include "engine/framework/engine_context.h"
#include "engine/modules/vmix/video_mixer.h"
#include "support/pictures.h"

namespace test {

// The sink appends pictures to a queue and Next() takes them from its front. A picture that a test
// doesn't fetch therefore stays and is what the next Compose() returns.
class Mixer : public testing::Test {
protected:
    Mixer() {
        mixer.SetContext(&context);
        mixer.SetOutputPin(0, {.data =
                                   [this](AVE::MediaFrame& frame) {
                                       std::lock_guard lock(m_mutex);
                                       // The frame comes by reference, so a copy is kept for use
                                       // after the call has returned.
                                       m_pictures.emplace_back().CopyFrom(&frame);
                                       m_arrived.notify_one();
                                       return 0;
                                   },
                               .format =
                                   [this](const AVE::MediaFormat& format) {
                                       formats.push_back(format);
                                       return 0;
                                   }});
        mixer.Start();
        mixer.StartDisplay();
        layout.LockMix();
        layout.SetCanvasSize(320, 240);
        layout.SetCanvasColor(0, 0, 0);
        layout.UnlockMix();
    }
    // The queue and its mutex are declared after the mixer and so destroyed before it. The mixer
    // has to stop first, as its sink uses both.
    ~Mixer() override { mixer.Stop(); }

    // The clock counts units of 100 ns, 10000 to the millisecond: the first Tick(100) passes on
    // 1000000.
    void Tick(int64_t milliseconds) { context.VideoTick(clock += milliseconds * 10000); }
    // A tick at which a picture is due, and that picture.
    AVE::MediaFrame Compose() {
        Tick(100);
        return Next();
    }
    AVE::MediaFrame Next() {
        std::unique_lock lock(m_mutex);
        AVE::MediaFrame picture;
        if (!m_arrived.wait_for(lock, std::chrono::seconds(20),
                                [&] { return !m_pictures.empty(); })) {
            ADD_FAILURE() << "no picture";
            // Large enough for the coordinates that the tests read, so a missing picture ends in
            // failed checks and not in reads beyond a frame.
            return MakePicture(2000, 2000, {});
        }
        picture = std::move(m_pictures.front());
        m_pictures.pop_front();
        return picture;
    }

    void Show(int channel, const Yuv& color, int width = 640, int height = 480) {
        AVE::MediaFrame picture = MakePicture(width, height, color);
        mixer.GetInputPin(channel).Send(picture);
    }
    // A batch of its own for one call, so the rectangle counts from the next Compose() on.
    void Place(int channel, const AVE::LayoutRect& rect, int layer = 0, int mode = 0) {
        layout.LockMix();
        EXPECT_EQ(layout.SetLayout(channel, layer, rect, mode), 0);
        layout.UnlockMix();
    }

    AVE::CEngineContext context;
    AVE::CVMix mixer;
    AVE::CLayout& layout = mixer.Layout();
    std::vector<AVE::MediaFormat> formats;
    int64_t clock = 0;

private:
    std::mutex m_mutex;
    std::condition_variable m_arrived;
    std::deque<AVE::MediaFrame> m_pictures;
};

}  // namespace test
