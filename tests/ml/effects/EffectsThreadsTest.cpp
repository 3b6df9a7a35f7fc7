#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "CKivFenwaPostNode.h"
#include "KivTesting.h"

namespace kivtest {
namespace {

using namespace torva;

// A host with one lock for all it does.
class LockedHost final : public IKivFenwaFilterSink {
public:
    void ReportGesture(int32_t) override { Hear(); }
    void ReportBrbState(uint8_t) override { Hear(); }
    std::recursive_mutex mutex;
    std::atomic<int> heard{0};

private:
    void Hear() {
        const std::lock_guard lock(mutex);
        ++heard;
    }
};

TEST(EffectsThreadsTest, SettingsChangeWhilePicturesRun) {
    const KivTestScope scope;
    AKoThread* filter = nullptr;
    ASSERT_EQ(CreateUserTaskThread("filter", &filter), ZEL_S_OK);
    {
        LockedHost host;
        CKivFenwaPostNode node([&](std::function<void()> call) { KoPostInvoke(filter, std::move(call)); });
        const auto output = std::make_unique<KivFenwaModelOutput>();
        std::vector<uint8_t> in(16 * 16 * 4), out(in.size());
        output->video_type = zel::ZelBGRA32;
        output->width = output->height = 16;
        output->planes[0] = in.data();
        output->strides[0] = 64;
        const KivPictureView picture{zel::ZelBGRA32, 16, 16, {out.data()}, {64}};
        std::atomic<bool> done{false};
        std::atomic<int> relit{0};

        const auto show = [&] {
            output->timestamp += 33;
            output->gestureScores[output->timestamp / 999 % 9] += 1;
            output->sceneConfidence = output->timestamp / 300 % 2;
            node.Process(*output);
            if (node.ProcessPAR(*output, picture) == ZEL_S_OK && out[3] == in[3]) ++relit;
        };
        std::thread pictures([&] {
            while (!done) {
                KoPostInvoke(filter, show);
                std::this_thread::sleep_for(std::chrono::microseconds(200));
            }
        });
        const auto change = [&](uint32_t i) {
            const std::lock_guard lock(host.mutex);
            const KivBrbParam brb{uint8_t(i % 3 != 0), 0, i % 5, i % 2};
            const KivTouchupParam touchup{i % 4, 0.5f};
            node.SetSink(i % 7 ? &host : nullptr);
            node.SetReportAll(i % 2);
            node.SetGestureMode(i % 5);
            node.SetBrbMode(&brb);
            node.SetRelightingMode(i % 6);
            node.SetRelightingDetectorMode(i % 4);
            node.SetTouchupMode(&touchup);
            if (i % 8 == 0) node.ResetBrbStatus();
            if (i % 9 == 0) node.ResetRelighting();
            node.GetStatistics();
        };
        uint32_t i = 0;
        while (i < 300 || ((host.heard < 100 || relit < 10) && i < 30000)) {
            change(++i);
            std::this_thread::sleep_for(std::chrono::microseconds(100));
        }
        EXPECT_GE(host.heard, 100);
        EXPECT_GE(relit, 10);
        done = true;
        pictures.join();
        filter->Stop();
        filter->Join();
    }
    filter->Destory();
}

}  // namespace
}  // namespace kivtest
