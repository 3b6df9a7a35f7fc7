#include <algorithm>
#include <cstdlib>

#include "PortraitHost.h"
#include "ProcessingHost.h"

namespace kivtest {
namespace {

constexpr Yuv kPerson{200, 90, 160}, kWall{60, 140, 100};

bool IsNear(const Yuv& a, const Yuv& b, int distance = 2) {
    return std::abs(a.y - b.y) <= distance && std::abs(a.u - b.u) <= distance &&
           std::abs(a.v - b.v) <= distance;
}

class EffectsTest : public PortraitTest {
protected:
    EffectsTest() { EXPECT_EQ(m_filter->SetSyncProcess(1), ZEL_S_OK); }

    KivPtr<IKivVideoSample> Show(const KivPtr<IKivVideoSample>& picture) {
        EXPECT_EQ(m_filter->DeliverImage(picture.Get()), ZEL_S_OK);
        const auto finished = m_sink.Take();
        EXPECT_EQ(finished.size(), 1u);
        return finished.size() == 1 ? finished[0] : nullptr;
    }

    FinishedPictures m_sink;
    const KivPtr<CKivWinVideoPortraitFilter> m_filter = MakeFilter(&m_sink);
};

TEST_F(EffectsTest, ThePersonStandsBeforeTheBackground) {
    constexpr KivPictureSize kSizes[] = {{1280, 720}, {640, 360}, {640, 480}, {848, 360}, {360, 640},
                                         {720, 1280}, {320, 180}, {176, 144}, {1280, 720}};
    SetBackground(*m_filter, kWall);
    uint32_t time = 1000;
    for (const auto& [width, height] : kSizes) {
        SCOPED_TRACE(std::to_string(width) + "x" + std::to_string(height));
        for (const bool mirrored : {false, true}) {
            m_model->opacity[0] = mirrored ? 0 : 255;
            m_model->opacity[2] = mirrored ? 255 : 0;
            const auto finished = Show(MakePicture(width, height, time += 100, kPerson));
            ASSERT_TRUE(finished);
            const auto at = [&](uint32_t sixths) {
                return GetPixel(finished.Get(), width * sixths / 6, height / 2);
            };
            EXPECT_TRUE(IsNear(at(1), mirrored ? kWall : kPerson));
            EXPECT_TRUE(IsNear(at(3), {130, 115, 130}));
            EXPECT_TRUE(IsNear(at(5), mirrored ? kPerson : kWall));
        }
    }
    const uint8_t* mask = nullptr;
    uint32_t width = 0, height = 0;
    ASSERT_EQ(m_filter->GetMask(&mask, &width, &height), ZEL_S_OK);
    EXPECT_EQ(mask[width * height / 2], 0);
    EXPECT_EQ(mask[width * height / 2 - 1], 255);
}

TEST_F(EffectsTest, WithoutABackgroundItIsBlurred) {
    SetEffects(*m_filter, kBackground);
    for (const uint32_t width : {1280u, 640u}) {
        const uint32_t height = width * 9 / 16;
        const auto picture = MakePicture(width, height, 1000 + width, {50, 128, 128});
        const KivPictureView view = KivViewSample(picture.Get());
        const uint32_t stripe = width / 160;
        for (uint32_t y = 0; y < height; ++y) {
            for (uint32_t x = 0; x < width; ++x) {
                if (x / stripe % 2 != 0) view.planes[0][size_t{y} * view.strides[0] + x] = 200;
            }
        }
        const auto finished = Show(picture);
        ASSERT_TRUE(finished);
        const auto contrast = [&](uint32_t from) {
            int low = 255, high = 0;
            for (uint32_t x = from; x < from + width / 8; ++x) {
                const int luma = GetPixel(finished.Get(), x, height / 2).y;
                low = std::min(low, luma);
                high = std::max(high, luma);
            }
            return high - low;
        };
        EXPECT_GE(contrast(width / 8), 145) << "the person";
        EXPECT_LT(contrast(width * 13 / 16), 40) << "behind him";
    }
}

TEST_F(EffectsTest, EachPictureGoesOutOnceWhateverIsOn) {
    SetBackground(*m_filter, kWall);
    uint32_t time = 1000;
    for (int effects = 0; effects < kAll; ++effects) {
        SCOPED_TRACE(effects);
        SetEffects(*m_filter, effects);
        for (int i = 0; i < 4; ++i) {
            const auto picture = MakePicture(320, 180, time += 33, kPerson);
            const auto finished = Show(picture);
            ASSERT_TRUE(finished);
            EXPECT_EQ(KivGetFormat(finished.Get()).timestamp, time);
            if (effects & kBackground) {
                EXPECT_TRUE(IsNear(GetPixel(finished.Get(), 300, 50), kWall));
            } else if (effects & (kRelighting | kTouchup)) {
                EXPECT_TRUE(IsNear(GetPixel(finished.Get(), 300, 50), kPerson, 3)) << "nothing was dark";
            } else {
                EXPECT_EQ(finished, picture);
                EXPECT_EQ(GetPixel(finished.Get(), 300, 50), kPerson);
            }
        }
    }
    EXPECT_GT(m_model->asked, 0);
}

// Whoever only looks at pictures loses none.
TEST_F(EffectsTest, GesturesLeaveOtherFormatsAlone) {
    SetEffects(*m_filter, kGestures | kBrb);
    const KivVideoFormat format{.video_type = zel::ZelNV12, .width = 64, .height = 36, .timestamp = 1000};
    KivPtr<IKivVideoSample> picture;
    ASSERT_EQ(m_pool->GetSample(&format, picture.Out(), true), ZEL_S_OK);
    EXPECT_EQ(Show(picture), picture);
}

TEST_F(EffectsTest, AHostProcessThatHangsIsLeftAloneAndHidesTheRoom) {
    KivTesting::SetTime(100'000'000);
    SetBackground(*m_filter, kWall);
    uint32_t time = 1000;
    const auto show_for = [&](int seconds, const Yuv& seen) {
        const int before = m_model->asked;
        std::vector<KivPtr<IKivVideoSample>> finished;
        for (int i = 0; i < seconds * 30; ++i) {
            KivTesting::AdvanceTime(33'333);
            m_filter->DeliverImage(MakePicture(320, 180, time += 33, kPerson).Get());
            finished = m_sink.Take();
        }
        EXPECT_TRUE(finished.size() == 1 && IsNear(GetPixel(finished[0].Get(), 50, 90), seen));
        return m_model->asked - before;
    };
    EXPECT_GT(show_for(2, kPerson), 40);
    m_model->hangs = true;
    KivTesting::AdvanceTime(33'333);
    m_filter->DeliverImage(MakePicture(320, 180, time += 33, kPerson).Get());
    EXPECT_TRUE(m_sink.Take().empty()) << "nobody vanishes for one late answer";
    m_model->hangs = false;
    EXPECT_GT(show_for(1, kPerson), 10);

    m_model->hangs = true;
    const int asked = show_for(20, kWall);
    EXPECT_TRUE(asked >= 6 && asked <= 9) << asked;
    m_model->hangs = false;
    show_for(5, kPerson);
    EXPECT_GT(show_for(2, kPerson), 40);
}

// Every other picture is enough for the model, but not behind a pause or a change of size.
TEST_F(EffectsTest, AnOldMaskIsNoUse) {
    KivTesting::SetTime(100'000'000);
    SetBackground(*m_filter, kWall);
    KivVideoEffectOption option;
    option.bEnableIPC = 1;
    option.bEnablePEF = 0;
    option.modeType = 2;
    EXPECT_EQ(m_filter->SetOption(KIV_PORTRAIT_OPTION_EFFECTS, &option, sizeof(option)), ZEL_S_OK);
    uint32_t time = 1000;
    for (const bool pauses : {true, false}) {
        for (const bool is_left : {true, false, true, false}) {
            m_model->opacity[0] = is_left ? 255 : 0;
            KivTesting::AdvanceTime(pauses ? 1'000'000 : 33'333);
            const uint32_t width = pauses || is_left ? 320 : 640;
            const auto finished = Show(MakePicture(width, width * 9 / 16, time += 100, kPerson));
            EXPECT_TRUE(finished && IsNear(GetPixel(finished.Get(), 50, 90), is_left ? kPerson : kWall))
                << time;
        }
    }
}

// Two rates choose pictures, one for the models and one for analysis: they must meet.
TEST_F(EffectsTest, GesturesAreLookedForWhateverWasOnBefore) {
    SetBackground(*m_filter, kWall);
    uint32_t time = 1000;
    const auto show = [&](int effects, int count) {
        SetEffects(*m_filter, effects);
        const int before = m_model->analysed;
        for (int i = 0; i < count; ++i) Show(MakePicture(64, 36, time += 33 + i % 3 / 2, kPerson));
        return m_model->analysed - before;
    };
    for (int pictures = 1; pictures <= 24; pictures += 5) {
        show(kBackground | kGestures, pictures);
        EXPECT_GE(show(kRelighting | kGestures, 60), 8) << pictures;
    }
    EXPECT_GE(show(kTouchup, 60), 8) << "which needs the features of faces";
    EXPECT_EQ(show(kBackground, 60), 0);
}

TEST_F(EffectsTest, RelightingLearnsANewSceneFirst) {
    KivTesting::SetTime(100'000'000);
    SetEffects(*m_filter, kRelighting);
    uint32_t time = 1000;
    const auto is_relit = [&] {
        const auto picture = MakePicture(640, 360, time += 100, kPerson);
        return Show(picture) != picture;
    };
    for (int i = 0; i < 2000 && !is_relit(); ++i) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    EXPECT_TRUE(is_relit());
    m_filter->SetOption(KIV_PROCESSING_OPTION_RESET_FENWA, nullptr, 0);
    EXPECT_FALSE(is_relit());
    KivTesting::AdvanceTime(1'100'000);
    EXPECT_TRUE(is_relit());
}

TEST_F(EffectsTest, TheModelsProcessHearsWhatTheHostWants) {
    SetBackground(*m_filter, kWall);
    uint32_t time = 1000;
    const auto count_asked = [&] {
        const int before = m_model->asked;
        for (int i = 0; i < 60; ++i) Show(MakePicture(64, 36, time += 16, kPerson));
        return m_model->asked - before;
    };
    KivVideoEffectOption option;
    option.bEnableIPC = option.bEnablePEF = 1;
    option.modeType = 10;
    option.bEnableSkipVBG = 0;
    EXPECT_TRUE(m_model->skips);
    EXPECT_EQ(m_filter->SetOption(KIV_PORTRAIT_OPTION_EFFECTS, &option, sizeof(option)), ZEL_S_OK);
    EXPECT_FALSE(m_model->skips);
    EXPECT_LT(count_asked(), 40);
    m_filter->SetBypassInferFilter(1);
    EXPECT_EQ(count_asked(), 60);

    struct Listener final : IKivMLEngineSink {
        void OnModelVersion(const char* version) override { versions += version; }
        std::string versions;
    } listener;
    m_filter->SetMLEngineSink(&listener);
    m_filter->SetMLEngineSink(&listener);
    m_filter->SetMLEngineSink(nullptr);
    EXPECT_EQ(listener.versions, "1.2.3");

    // While one filter uses that runtime the others get no model without it.
    auto other = MakeFilter(nullptr);
    EXPECT_EQ(m_model->runtime_users, 1);
    other->SetOption(KIV_PORTRAIT_OPTION_EFFECTS, &option, sizeof(option));
    EXPECT_EQ(m_model->runtime_users, 2);
    other.Reset();
    EXPECT_EQ(m_model->runtime_users, 1);
}

TEST_F(EffectsTest, APipelineShowsWhatTheFilterMade) {
    const KivPtr consumer(new ProcessedPictures);
    KivPtr<IKivVideoProcessing> pipeline;
    ASSERT_EQ(CreateVideoProcessing(zel::ZelI420, m_pool.Get(), pipeline.Out()), ZEL_S_OK);
    KivQuery<IKivVideoProvider>(pipeline.Get())->AppendVideoDeliverer(consumer.Get());
    const KivVideoProcessParams params{.output = {.video_type = zel::ZelI420, .width = 640, .height = 360},
                                       .resize_method = KIV_RESIZE_NONE};
    ASSERT_EQ(pipeline->SetProcessParams(&params), ZEL_S_OK);
    ASSERT_EQ(pipeline->SetOption(KIV_PROCESSING_OPTION_PORTRAIT_FILTER, m_filter.Get(), 8), ZEL_S_OK);
    SetBackground(*m_filter, kWall);
    KivVideoEffectOption option;
    option.bEnableIPC = option.bMaskOutput = 1;
    option.modeType = 3;
    ASSERT_EQ(m_filter->SetOption(KIV_PORTRAIT_OPTION_EFFECTS, &option, sizeof(option)), ZEL_S_OK);

    const auto camera = MakePicture(640, 360, 1000, kPerson);
    EXPECT_EQ(pipeline->DeliverImage(camera.Get()), ZEL_S_OK);
    const KivPtr<IKivVideoSample> shown = consumer->Take();
    ASSERT_TRUE(shown);
    EXPECT_TRUE(IsNear(GetPixel(shown.Get(), 100, 180), kPerson));
    EXPECT_TRUE(IsNear(GetPixel(shown.Get(), 540, 180), kWall));
    EXPECT_EQ(GetPixel(camera.Get(), 540, 180), kPerson) << "the camera's own stays";
    uint32_t width = 0, height = 0;
    const uint8_t* const mask = shown->GetMask(&width, &height);
    ASSERT_TRUE(mask);
    EXPECT_EQ(mask[0], 255);
    EXPECT_EQ(mask[width - 1], 0);
}

TEST_F(EffectsTest, SettingsAreCheckedAndTold) {
    std::array<uint8_t, 128> record{};
    const uint32_t id_sizes[][2] = {{15, 35}, {27, 1}, {9, 1}, {41, 1}, {10, 2}};
    for (const auto& [id, size] : id_sizes) {
        EXPECT_EQ(m_filter->SetOption(id, record.data(), size), ZEL_E_INVALIDARG) << id;
    }
    EXPECT_EQ(m_filter->SetOption(KIV_PROCESSING_OPTION_GESTURE_FILTER, nullptr, 0), ZEL_S_OK);
    EXPECT_EQ(m_filter->SetOption(KIV_PROCESSING_OPTION_RESET_BRB, nullptr, 0), ZEL_S_OK);
    EXPECT_EQ(m_filter->DeliverImage(nullptr), ZEL_E_INVALIDARG);

    const uint8_t* mask = nullptr;
    uint32_t width = 0, height = 0;
    EXPECT_EQ(m_filter->GetMask(&mask, &width, &height), ZEL_E_PLATFORM);
    EXPECT_EQ(m_filter->GetMask(nullptr, &width, &height), ZEL_E_INVALIDARG);

    SetBackground(*m_filter, kWall);
    const uint32_t tag = 41;
    EXPECT_EQ(m_filter->SetOption(KIV_PORTRAIT_OPTION_TAG, &tag, sizeof(tag)), ZEL_S_OK);
    const auto finished = Show(MakePicture(640, 360, 5000, kPerson));
    ASSERT_TRUE(finished);
    uint32_t told = 0;
    finished->GetRectListTag(&told);
    EXPECT_EQ(told, tag + 1);

    KivProcessingStatistics statistics;
    std::memset(&statistics, 0xEE, sizeof(statistics));
    EXPECT_EQ(m_filter->GetParams(KIV_PORTRAIT_PARAM_STATISTICS, &statistics, 127), ZEL_E_INVALIDARG);
    EXPECT_EQ(m_filter->GetParams(KIV_PORTRAIT_PARAM_STATISTICS, &statistics, 128), ZEL_S_OK);
    EXPECT_EQ(statistics.brighten[0], 1u);
    EXPECT_EQ(statistics.model_load_ms, 7u);
    EXPECT_TRUE(statistics.be_right_back == 0 && statistics.relighting == 0 && statistics.unused62[0] == 0xEE);
    EXPECT_EQ(statistics.scene_changes, static_cast<int32_t>(0xEEEEEEEE)) << "the pipeline's own";
    char version[6];
    EXPECT_EQ(m_filter->GetParams(KIV_PORTRAIT_PARAM_MODEL_VERSION, version, 5), ZEL_E_INVALIDARG);
    EXPECT_EQ(m_filter->GetParams(KIV_PORTRAIT_PARAM_MODEL_VERSION, version, 6), ZEL_S_OK);
    EXPECT_STREQ(version, "1.2.3");
    uint32_t framework = 0;
    EXPECT_EQ(m_filter->GetParams(KIV_PORTRAIT_PARAM_FRAMEWORK, &framework, 4), ZEL_S_OK);
    EXPECT_EQ(framework, 4u);
}

}  // namespace
}  // namespace kivtest
