#pragma once

#include <gtest/gtest.h>

#include <array>
#include <atomic>
#include <functional>
#include <mutex>
#include <thread>
#include <utility>
#include <vector>

#include "CKivWinVideoPortraitFilter.h"
#include "IKivVideoProcessing.h"
#include "KivFenwaParam.h"
#include "KivMLClient.h"
#include "KivTesting.h"
#include "KoThread.h"
#include "MakeAllocator.h"

namespace kivtest {

using namespace torva;

// Sees the person where it is told.
class DrawnMask : public IPersonModel {
public:
    bool Start() override { return true; }
    bool Ask(const KivModelPicture& picture, KivFenwaModelOutput* output, bool skip_analysis) override {
        ++asked;
        if (!skip_analysis) ++analysed;
        if (hangs) return true;
        for (uint32_t i = 0; i < picture.width * picture.height; ++i) {
            output->mask[i] = opacity[i % picture.width * 3 / picture.width];
        }
        output->answered = output->has_mask = true;
        return true;
    }
    void SetFolder(const std::string&, Folder) override {}
    void SetMode(uint32_t new_mode, bool) override { mode = new_mode; }
    void SetSkipping(bool on) override {
        skips = on;
        ++orders;
    }
    void UseRuntime(bool in_use) override { runtime_users += in_use ? 1 : -1; }
    uint32_t GetMode() override { return mode; }
    uint32_t GetLoadTime() override { return 7; }
    std::string GetVersion() override { return "1.2.3"; }

    std::array<std::atomic<uint8_t>, 3> opacity{255, 128, 0};  // of the left, the middle and the right third
    std::atomic<bool> hangs{false};
    std::atomic<int> asked{0};
    std::atomic<int> analysed{0};  // of them
    std::atomic<bool> skips{true};
    std::atomic<int> orders{0};  // to skip or not
    std::atomic<uint32_t> mode{0};
    std::atomic<int> runtime_users{0};
};

// Where finished pictures come.
class FinishedPictures final : public IKivBgSubSink {
public:
    KivResult Process(IKivVideoSample* sample) override {
        if (on_picture) on_picture();
        const std::lock_guard guard(m_lock);
        m_pictures.push_back(KivPtr(sample));
        return ZEL_S_OK;
    }
    std::vector<KivPtr<IKivVideoSample>> Take() {
        const std::lock_guard guard(m_lock);
        return std::exchange(m_pictures, {});
    }

    std::function<void()> on_picture;  // to be set before pictures come

private:
    std::mutex m_lock;
    std::vector<KivPtr<IKivVideoSample>> m_pictures;
};

struct Yuv {
    uint8_t y, u, v;
    bool operator==(const Yuv&) const = default;
};

class PortraitTest : public testing::Test {
protected:
    explicit PortraitTest(KivPtr<IKivVideoSampleAllocator> pool = MakeAllocator()) : m_pool(std::move(pool)) {}

    KivPtr<CKivWinVideoPortraitFilter> MakeFilter(IKivBgSubSink* sink,
                                                  std::shared_ptr<IPersonModel> model = nullptr) {
        KivPtr filter(new CKivWinVideoPortraitFilter(model ? std::move(model) : m_model));
        EXPECT_EQ(filter->Start(m_pool), ZEL_S_OK);
        EXPECT_EQ(filter->SetBgSubSink(sink), ZEL_S_OK);
        KivVideoEffectOption option;
        option.bEnableIPC = 1;
        option.modeType = 2;
        EXPECT_EQ(filter->SetOption(KIV_PORTRAIT_OPTION_EFFECTS, &option, sizeof(option)), ZEL_S_OK);
        return filter;
    }

    KivPtr<IKivVideoSample> MakePicture(uint32_t width, uint32_t height, uint32_t time, const Yuv& color) {
        const KivVideoFormat format{
            .video_type = zel::ZelI420, .width = width, .height = height, .timestamp = time};
        KivPtr<IKivVideoSample> sample;
        EXPECT_EQ(m_pool->GetSample(&format, sample.Out(), true), ZEL_S_OK);
        const KivPictureView view = KivViewSample(sample.Get());
        std::fill_n(view.planes[0], size_t{view.strides[0]} * height, color.y);
        std::fill_n(view.planes[1], size_t{view.strides[1]} * height / 2, color.u);
        std::fill_n(view.planes[2], size_t{view.strides[2]} * height / 2, color.v);
        return sample;
    }
    static Yuv GetPixel(IKivVideoSample* sample, uint32_t x, uint32_t y) {
        const KivPictureView view = KivViewSample(sample);
        const auto get = [&](int plane, uint32_t column, uint32_t row) {
            return view.planes[plane][size_t{row} * view.strides[plane] + column];
        };
        return {get(0, x, y), get(1, x / 2, y / 2), get(2, x / 2, y / 2)};
    }

    // A plain picture behind the person.
    static void SetBackground(IKivPortraitFilter& filter, const Yuv& color) {
        constexpr uint32_t kPixels = 320 * 180;
        std::vector<uint8_t> picture(kPixels, color.y);
        picture.insert(picture.end(), kPixels / 4, color.u);
        picture.insert(picture.end(), kPixels / 4, color.v);
        KivVideoFormatEx format{};
        format.format.video_type = zel::ZelI420;
        format.format.width = 320;
        format.format.height = 180;
        EXPECT_EQ(filter.SetBgImg(&format, picture.data(), static_cast<uint32_t>(picture.size()), 0), ZEL_S_OK);
    }

    enum Effect { kBackground = 1, kGestures = 2, kBrb = 4, kRelighting = 8, kTouchup = 16, kAll = 32 };
    static void SetEffects(IKivPortraitFilter& filter, int effects) {
        const auto set = [&](uint32_t option, int effect) {
            const uint8_t on = (effects & effect) != 0;
            filter.SetOption(option, &on, 1);
        };
        set(KIV_PROCESSING_OPTION_VBG, kBackground);
        set(KIV_PROCESSING_OPTION_GESTURE_FILTER, kGestures);
        const KivBrbParam brb{(effects & kBrb) != 0, 0, 5000, 1000};
        filter.SetOption(KIV_PROCESSING_OPTION_BRB, &brb, sizeof(brb));
        set(KIV_PROCESSING_OPTION_RELIGHTING, kRelighting);
        const KivTouchupParam touchup{(effects & kTouchup) != 0, 0.5f};
        filter.SetOption(KIV_PROCESSING_OPTION_TOUCHUP, &touchup, sizeof(touchup));
    }

    // A release waits for nobody: a sink may still be in its last call. On return it isn't.
    static void WaitForTheThread() {
        constexpr char kThread[] = "video_portraitfilter";
        AKoThread* const thread = AKoThreadSingletonFactory::GetSingletonThread(kThread);
        thread->GetEventQueue()->SendEvent(new CKoInvokeEvent([] {}));
        AKoThreadSingletonFactory::ResleseSingletonThread(kThread);
    }

    const KivTestScope m_scope;
    const KivPtr<IKivVideoSampleAllocator> m_pool;
    const std::shared_ptr<DrawnMask> m_model = std::make_shared<DrawnMask>();
};

}  // namespace kivtest
