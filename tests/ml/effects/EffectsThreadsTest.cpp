#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "CKivFenwaPostNode.h"
#include "KivTesting.h"

namespace kivtest {
namespace {

using namespace torva;

// A filter with its thread and pictures, and its host, which has one lock for all it does.
class RunningFilter final : IKivFenwaFilterSink {
public:
    // Its pictures show one gesture and none, in turn.
    RunningFilter(uint32_t gesture, int32_t code) : m_gesture(gesture), m_code(code) {
        EXPECT_EQ(CreateUserTaskThread("filter", &m_thread), ZEL_S_OK);
        m_output->video_type = zel::ZelBGRA32;
        m_output->width = m_output->height = 16;
        m_output->planes[0] = m_in.data();
        m_output->strides[0] = 64;
        m_camera = std::thread([this] {
            while (!m_done) {
                KoPostInvoke(m_thread, [this] { Show(); });
                std::this_thread::sleep_for(std::chrono::microseconds(200));
            }
        });
    }
    ~RunningFilter() {
        m_done = true;
        m_camera.join();
        m_thread->Stop();
        m_thread->Join();
        m_node.reset();
        m_thread->Destory();
    }

    void Change(uint32_t i) {
        m_node->SetSink(i % 7 ? this : nullptr);
        const std::lock_guard lock(m_mutex);
        const KivBrbParam brb{uint8_t(i % 3 != 0), 0, i % 5, i % 2};
        const KivTouchupParam touchup{i % 4, 0.5f};
        m_node->SetReportAll(i % 2);
        m_node->SetGestureMode(i % 60);
        m_node->SetBrbMode(&brb);
        m_node->SetRelightingMode(i % 6);
        m_node->SetRelightingDetectorMode(i % 4);
        m_node->SetTouchupMode(&touchup);
        if (i % 8 == 0) m_node->ResetBrbStatus();
        if (i % 9 == 0) m_node->ResetRelighting();
        m_node->GetStatistics();
    }

    std::atomic<int> gestures{0}, states{0}, relit{0};

private:
    void ReportGesture(int32_t code) override {
        const std::lock_guard lock(m_mutex);
        EXPECT_TRUE(code == m_code || code == 1) << code;
        gestures += code == m_code;
    }
    void ReportBrbState(uint8_t) override {
        const std::lock_guard lock(m_mutex);
        ++states;
    }

    void Show() {
        m_output->timestamp += 33;
        const bool shown = m_output->timestamp / 999 % 2;
        m_output->gestureScores[m_gesture] = shown;
        m_output->gestureScores[1] = !shown;
        m_output->sceneConfidence = m_output->timestamp / 300 % 2;
        m_node->Process(*m_output);
        const KivPictureView picture{zel::ZelBGRA32, 16, 16, {m_out.data()}, {64}};
        relit += m_node->ProcessPAR(*m_output, picture) == ZEL_S_OK && m_out == m_in;
    }

    const uint32_t m_gesture;
    const int32_t m_code;
    std::recursive_mutex m_mutex;
    AKoThread* m_thread = nullptr;
    const std::unique_ptr<KivFenwaModelOutput> m_output = std::make_unique<KivFenwaModelOutput>();
    std::vector<uint8_t> m_in = std::vector<uint8_t>(16 * 64, 90), m_out = std::vector<uint8_t>(16 * 64);
    std::unique_ptr<CKivFenwaPostNode> m_node = std::make_unique<CKivFenwaPostNode>(
        [this](std::function<void()> call) { KoPostInvoke(m_thread, std::move(call)); });
    std::atomic<bool> m_done{false};
    std::thread m_camera;
};

TEST(EffectsThreadsTest, TwoFiltersChangeWhilePicturesRun) {
    const KivTestScope scope;
    KivTesting::SetTime(5000000);  // else gestures would have to hold for thousands of these pictures
    RunningFilter filters[]{{2, 5}, {8, 11}};
    const auto settle = [](RunningFilter& filter) {
        uint32_t i = 0;
        const auto heard = [&] { return filter.gestures >= 50 && filter.states >= 50 && filter.relit >= 10; };
        while (i < 300 || (!heard() && i < 300'000)) {
            filter.Change(++i);
            std::this_thread::sleep_for(std::chrono::microseconds(100));
        }
        EXPECT_TRUE(heard()) << filter.gestures << ' ' << filter.states << ' ' << filter.relit;
    };
    std::thread other(settle, std::ref(filters[1]));
    settle(filters[0]);
    other.join();
}

}  // namespace
}  // namespace kivtest
