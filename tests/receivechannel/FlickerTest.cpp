#include <gtest/gtest.h>

#include <cmath>

#include "CFlickerDetectionIntegrationV1.h"
#include "CFlickerDetectionIntegrationV2.h"
#include "LoopCall.h"

namespace kivtest {
namespace {

// A library whose words are the test's.
class ScriptedLibrary final : public IVideoProcess {
public:
    int32_t Reserved0() override { return VP_RET_NOT_SUPPORTED; }
    int32_t Init(uint32_t, const void*, uint32_t) override {
        ++inits;
        return VP_RET_SUCCESS;
    }
    int32_t Uninit(uint32_t) override { return VP_RET_SUCCESS; }
    int32_t Process(uint32_t, const VPPictureInfo* source, VPPictureInfo* destination, uint32_t) override {
        elapsed = source->elapsed;
        previous = destination ? destination->planes[0] : nullptr;
        return result;
    }
    int32_t Reserved4() override { return VP_RET_NOT_SUPPORTED; }
    int32_t SetOption(uint32_t, uint32_t option, const void*) override {
        resets += option == VP_OPTION_FLICKER_PARAMETERS;
        return VP_RET_SUCCESS;
    }
    int32_t GetOption(uint32_t, uint32_t, void* value) override {
        *static_cast<uint8_t*>(value) = verdict;
        return VP_RET_SUCCESS;
    }

    int32_t result = VP_RET_SUCCESS;
    uint8_t verdict = 0;
    int inits = 0;
    int resets = 0;
    uint32_t elapsed = 0;
    const uint8_t* previous = nullptr;
};

class IntegrationTest : public testing::Test {
protected:
    // What the host hears after a picture at `time`: "yes", "no" or nothing.
    std::string Show(IFlickerDetectionIntegration& integration, uint64_t time, bool verdict) {
        m_library.verdict = verdict;
        uint8_t flickering = 0;
        uint8_t notify = 0;
        m_picture = MakeSample(*m_pool, Picture(64, 64), 0);
        m_result = integration.Process(m_picture.Get(), &flickering, &notify, time);
        return !notify ? "" : flickering ? "yes" : "no";
    }
    // One picture a millisecond, with the verdicts as digits; what is heard stands behind its picture.
    std::string ShowAll(IFlickerDetectionIntegration& integration, uint64_t time, const std::string& verdicts) {
        std::string heard;
        for (const char verdict : verdicts) heard += verdict + Show(integration, time++, verdict == '1');
        return heard;
    }

    const KivTestScope m_scope;
    const KivPtr<IKivVideoSampleAllocator> m_pool = MakeAllocator();
    ScriptedLibrary m_library;
    KivPtr<IKivVideoSample> m_picture;
    KivResult m_result = ZEL_S_OK;
};

TEST_F(IntegrationTest, ElevenOfFifteenPicturesMakeAStreamFlickerForFourSeconds) {
    CFlickerDetectionIntegrationV1 integration(m_library);
    ASSERT_EQ(integration.Init(1280, 720), ZEL_S_OK);
    ASSERT_EQ(integration.Init(1280, 720), ZEL_S_OK);
    EXPECT_EQ(m_library.inits, 1);
    EXPECT_EQ(ShowAll(integration, 1000, "111111111100000"), "111111111100000");
    ASSERT_EQ(integration.Reset(), ZEL_S_OK);
    EXPECT_EQ(ShowAll(integration, 2000, "111111111110000"), "111111111110000yes");

    // The last picture that flickers is the one at 2014.
    EXPECT_EQ(Show(integration, 6014, false), "");
    EXPECT_EQ(Show(integration, 6015, false), "no");
    EXPECT_EQ(Show(integration, 6016, false), "");
}

TEST_F(IntegrationTest, ALongPauseBeginsAnewAndAClockThatFallsBackDoesNot) {
    CFlickerDetectionIntegrationV1 votes(m_library);
    CFlickerDetectionIntegrationV2 direct(m_library);
    for (IFlickerDetectionIntegration* integration :
         std::initializer_list<IFlickerDetectionIntegration*>{&votes, &direct}) {
        SCOPED_TRACE(integration->GetVersion());
        const bool first = integration == &votes;
        ASSERT_EQ(integration->Init(1280, 720), ZEL_S_OK);
        m_library.resets = 0;
        EXPECT_EQ(ShowAll(*integration, 100000, "111111111111111"),
                  first ? "111111111111111yes" : "1yes11111111111111");
        EXPECT_EQ(Show(*integration, 100013, true), "");
        EXPECT_EQ(Show(*integration, 50000, true), "");
        EXPECT_EQ(Show(*integration, 55000, true), "");
        EXPECT_EQ(m_library.resets, 0);
        EXPECT_EQ(Show(*integration, 60001, true), first ? "no" : "yes");
        EXPECT_EQ(m_library.resets, 1);
        EXPECT_EQ(m_library.previous, nullptr);
        EXPECT_EQ(ShowAll(*integration, 60002, "11111111111111"),
                  first ? "11111111111111yes" : "11111111111111");
    }
}

TEST_F(IntegrationTest, TheSecondVersionHandsOverThePictureBeforeAndTellsEachChange) {
    CFlickerDetectionIntegrationV2 integration(m_library);
    ASSERT_EQ(integration.Init(1280, 720), ZEL_S_OK);
    EXPECT_EQ(ShowAll(integration, 1000, "0011101"), "001yes110no1yes");

    const KivPtr<IKivVideoSample> before = m_picture;
    EXPECT_EQ(Show(integration, 1040, true), "");
    EXPECT_EQ(m_library.elapsed, 34u);
    EXPECT_EQ(m_library.previous, KivViewSample(before.Get()).planes[0]);
    EXPECT_EQ(HoldersOf(before.Get()), 1u);
    Show(integration, 1000, true);
    EXPECT_EQ(m_library.elapsed, 0u);

    ASSERT_EQ(integration.Uninit(), ZEL_S_OK);
    EXPECT_EQ(HoldersOf(m_picture.Get()), 1u);
}

TEST_F(IntegrationTest, AFailureIsNoFlicker) {
    CFlickerDetectionIntegrationV2 integration(m_library);
    ASSERT_EQ(integration.Init(1280, 720), ZEL_S_OK);
    const std::pair<int32_t, KivResult> kResults[] = {
        {-1, ZEL_E_FAIL},        {-2, ZEL_E_INVALIDARG},  {-3, ZEL_E_OUTOFMEMORY}, {-4, ZEL_E_NOTIMPL},
        {-5, ZEL_E_NO_ANALYSIS}, {-6, ZEL_E_NO_ANALYSIS}, {-7, ZEL_E_NO_ANALYSIS}, {-8, ZEL_E_INVALIDARG},
        {-9, ZEL_E_FAIL},        {-10, ZEL_E_FAIL},       {7, ZEL_E_FAIL}};
    for (const auto& [result, expected] : kResults) {
        m_library.result = result;
        EXPECT_EQ(Show(integration, 1000, true), "") << result;
        EXPECT_EQ(m_result, expected) << result;
    }
    m_library.result = VP_RET_SUCCESS;
    EXPECT_EQ(Show(integration, 1000, true), "yes");
}

struct Scene {
    const char* name;
    double cycles;  // of a lamp from one picture to the next; 0: daylight
    int pan;        // pixels a picture
    double loss;
};
const Scene kScenes[] = {{"100 Hz at 24 pictures a second", 100.0 / 24, 0, 0},
                         {"100 Hz at 30", 100.0 / 30, 0, 0},
                         {"pan", 0, 6, 0},
                         {"lost units", 0, 3, 0.05}};

// With either version of the analysis.
class FlickerCallTest : public testing::TestWithParam<bool> {};

TEST_P(FlickerCallTest, TellsLampsWithinTwentyPicturesAndNothingElse) {
    constexpr int kWidth = 640, kHeight = 360;
    const Bytes texture = MakeTexture(512);
    for (const Scene& scene : kScenes) {
        SCOPED_TRACE(scene.name);
        const KivTestScope scope;
        KivTesting::SetTime(33 * 1000 * 1000);
        KivTesting::SetFeatureToggle(zelStore::FlickerDetectionV2, ConfigData(GetParam()));
        size_t told_after = 0;  // pictures
        LoopCall call(KIV_SOURCE_VIDEO, kWidth, kHeight);
        uint32_t on = 1;
        ASSERT_EQ(call.receiver->SetParams(KIV_ENABLE_FLICKER_DETECTION, &on, nullptr, 0), ZEL_S_OK);
        call.heard.OnNote([&](const std::string& note) {
            if (note == "flicker 1" && told_after == 0) told_after = call.shown->Count();
        });
        call.Start(500000);
        call.loss = scene.loss;
        for (int time = 0; time < 60; ++time) {
            std::minstd_rand random(time + 1);  // the camera's noise takes most of the bits
            Picture picture(kWidth, kHeight);
            std::ranges::fill(picture.data, 128);
            for (int y = 0; y < kHeight; ++y) {
                // The camera reads its rows one after the other.
                const double phase = 2 * M_PI * scene.cycles * (time + 0.8 * y / kHeight);
                const double light = 1 + 0.01 * std::sin(phase);
                for (int x = 0; x < kWidth; ++x) {
                    const int detail = texture[(y & 511) * 512 + ((x + scene.pan * time) & 511)];
                    picture.data[y * kWidth + x] =
                        static_cast<uint8_t>(16 + (40 + detail * 0.8) * light + (random() >> 8 & 3));
                }
            }
            call.Step(MakeSample(*call.pool, picture, static_cast<uint32_t>(call.now)));
        }
        EXPECT_GT(call.shown->Count(), 50u);
        if (scene.cycles > 0) {
            EXPECT_GT(told_after, 0u);
            EXPECT_LE(told_after, 21u);  // the timer that tells runs every 50 ms
        } else {
            EXPECT_EQ(told_after, 0u);
        }
        on = 0;
        ASSERT_EQ(call.receiver->SetParams(KIV_ENABLE_FLICKER_DETECTION, &on, nullptr, 0), ZEL_S_OK);
        KivTesting::AdvanceTime(50000);
        std::string last;
        for (const std::string& note : call.heard.Take()) {
            if (note.starts_with("flicker")) last = note;
        }
        EXPECT_EQ(last, "flicker 0");
    }
}

INSTANTIATE_TEST_SUITE_P(Versions, FlickerCallTest, testing::Bool());

}  // namespace
}  // namespace kivtest
