/*
 * Tests the detection of flickering light on two levels. IntegrationTest feeds both versions of
 * the integration directly, with a ScriptedLibrary that gives the verdict and clock values passed
 * as arguments. The first version votes over fifteen pictures, the second tells each change of the
 * verdict. FlickerCall sends drawn scenes through a whole call and notes what the host hears,
 * "flicker 1" or "flicker 0".
 */
#include <gtest/gtest.h>

#include <cmath>

#include "CFlickerDetectionIntegrationV1.h"
#include "CFlickerDetectionIntegrationV2.h"
#include "CountReferences.h"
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
        // Notes what the integration passed in: the time since the last picture, and through the
        // destination the picture before, which is null when there is none to compare with.
        elapsed = source->elapsed;
        previous = destination ? destination->planes[0] : nullptr;
        return result;
    }
    int32_t Reserved4() override { return VP_RET_NOT_SUPPORTED; }
    int32_t SetOption(uint32_t, uint32_t option, const void*) override {
        // Counts only this option, so a test can see when the integration makes the library begin
        // anew.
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
        // A new sample each time, kept until the next call, so tests can compare its planes and
        // count who else holds it. Its content doesn't matter, as the library's verdict is
        // scripted.
        m_picture = MakeSample(*m_pool, Picture(64, 64), 0);
        m_result = integration.Process(m_picture.Get(), &flickering, &notify, time);
        // The verdict means something only if the integration also asks to notify the host.
        return !notify ? "" : flickering ? "yes" : "no";
    }
    // One picture a millisecond, with the verdicts as digits; what is heard stands behind its picture.
    std::string ShowAll(IFlickerDetectionIntegration& integration, uint64_t time, const std::string& verdicts) {
        std::string heard;
        // For example, "1yes1" says that the host heard of flicker after the first picture and
        // nothing after the second.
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
    // A second Init with the same size must not initialize the library again.
    ASSERT_EQ(integration.Init(1280, 720), ZEL_S_OK);
    EXPECT_EQ(m_library.inits, 1);
    // Ten of fifteen are too few. With eleven the word comes, but only at the fifteenth picture,
    // when the vote is complete.
    EXPECT_EQ(ShowAll(integration, 1000, "111111111100000"), "111111111100000");
    ASSERT_EQ(integration.Reset(), ZEL_S_OK);
    EXPECT_EQ(ShowAll(integration, 2000, "111111111110000"), "111111111110000yes");

    // The last picture that flickers is the one at 2014.
    EXPECT_EQ(Show(integration, 6014, false), "");
    // The picture at 6014 is 4000 ms after the last that flickers, which is still within the time;
    // 4001 ms is not. The end is told once.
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
        // The clock falls back by 1 ms here and by 50 seconds in the next line; neither counts as
        // a pause. Nor does the step from 50000 to 55000, as the pause has to be longer than 5000
        // ms.
        EXPECT_EQ(Show(*integration, 100013, true), "");
        EXPECT_EQ(Show(*integration, 50000, true), "");
        EXPECT_EQ(Show(*integration, 55000, true), "");
        EXPECT_EQ(m_library.resets, 0);
        // After 5001 ms all begins anew. The first version has no votes left and takes back its
        // word, while the second judges this picture at once and says yes again.
        EXPECT_EQ(Show(*integration, 60001, true), first ? "no" : "yes");
        EXPECT_EQ(m_library.resets, 1);
        // A picture from before the pause is no longer offered for comparison.
        EXPECT_EQ(m_library.previous, nullptr);
        // Fourteen more pictures complete the fifteen that began at 60001, so the first version
        // speaks again. The second has already spoken.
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
    // The last of the seven pictures was at 1006, so 1040 is 34 ms later.
    EXPECT_EQ(m_library.elapsed, 34u);
    EXPECT_EQ(m_library.previous, KivViewSample(before.Get()).planes[0]);
    // Only `before` still holds that picture: the integration let go of it when it took the next.
    EXPECT_EQ(CountReferences(*before), 1u);
    Show(integration, 1000, true);
    // A clock that falls back gives 0, not a huge unsigned difference.
    EXPECT_EQ(m_library.elapsed, 0u);

    ASSERT_EQ(integration.Uninit(), ZEL_S_OK);
    EXPECT_EQ(CountReferences(*m_picture), 1u);
}

TEST_F(IntegrationTest, AFailureIsNoFlicker) {
    CFlickerDetectionIntegrationV2 integration(m_library);
    ASSERT_EQ(integration.Init(1280, 720), ZEL_S_OK);
    // The library's error codes and what Process returns for each; 7, a code outside the list of
    // errors, counts as a plain failure.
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
    // Failures leave the integration usable without another Init.
    EXPECT_EQ(Show(integration, 1000, true), "yes");
}

struct Scene {
    const char* name;
    double cycles = 0;  // of a lamp from one picture to the next; 0: daylight
    int pan = 0;        // pixels a picture
    bool shakes = false;
    double loss = 0;
};

// What a camera in that scene sees: a wall with rows of bricks, lit by a lamp that swings by 2 %.
Picture Draw(const Scene& scene, int width, int height, int time) {
    static const Bytes texture = MakeTexture(512);
    static const Bytes noise = [] {  // takes most of the bits
        // Seeded with a constant, so each run draws the same pictures.
        std::minstd_rand random(1);
        Bytes values(1 << 16);
        for (uint8_t& value : values) value = random() >> 8 & 3;
        return values;
    }();
    Picture picture(width, height);
    std::ranges::fill(picture.data, 128);
    for (int y = 0; y < height; ++y) {
        // The camera reads its rows one after the other.
        const double phase = 2 * M_PI * scene.cycles * (time + 0.8 * y / height);
        // Between 0.99 and 1.01, and exactly 1 in daylight, where `cycles` is 0. At 100 Hz and 30
        // pictures a second, reading the rows takes 0.8 * 3.33 = 2.67 swings, which show as bands,
        // and the next picture begins a third of a swing further on.
        const double light = 1 + 0.01 * std::sin(phase);
        const int row = y + (scene.shakes ? time % 3 : 0);
        const double wall = row % 14 < 3 ? 60 : 40;
        const uint8_t* details = texture.data() + (row & 511) * 512;
        // The start is at most 32767, so adding x stays within the 65536 values for pictures up to
        // 32769 wide.
        const uint8_t* grain = noise.data() + ((time * 7919 + y * 613) & 0x7FFF);
        uint8_t* pixels = picture.data.data() + y * width;
        for (int x = 0; x < width; ++x) {
            const int detail = details[(x + scene.pan * time) & 511];
            pixels[x] = static_cast<uint8_t>(16 + (wall + detail * 0.8) * light + grain[x]);
        }
    }
    return picture;
}

class FlickerCall : public LoopCall {
public:
    FlickerCall() : LoopCall(KIV_SOURCE_VIDEO, 320, 180) {
        shown->keeps = false;
        Enable(true);
        heard.OnNote([this](const std::string& note) {
            if (!note.starts_with("flicker")) return;
            last_word = note;
            // Keeps the count at the first word only, since Show stops by it and the tests measure
            // by it.
            if (note == "flicker 1" && told_after == 0) told_after = shown->Count();
        });
        Start(500000);
    }
    // The handler above writes to members that are destroyed before the base class, so the
    // receiver has to end first.
    ~FlickerCall() { receiver.Reset(); }  // which may still call
    void Enable(bool on) {
        const uint32_t value = on;
        ASSERT_EQ(receiver->SetParams(KIV_ENABLE_FLICKER_DETECTION, &value, nullptr, 0), ZEL_S_OK);
    }
    // Until a word comes.
    void Show(const Scene& scene, int most) {
        for (int time = 0; time < most && told_after == 0; ++time) {
            Step(MakeSample(*pool, Draw(scene, width, height, time), static_cast<uint32_t>(now)));
        }
    }

    size_t told_after = 0;  // pictures; 0: nothing flickers
    std::string last_word;
};

// Only the fraction of `cycles` moves the bands from picture to picture: 4.17 swings at 24
// pictures a second shift them by a sixth, 3.33 at 30 by a third.
const Scene kLamps[] = {{.name = "100 Hz at 24 pictures a second", .cycles = 100.0 / 24},
                        {.name = "100 Hz at 30", .cycles = 100.0 / 30}};
const Scene kDaylight[] = {{.name = "pan with lost units", .pan = 6, .loss = 0.05},
                           {.name = "shaking camera", .shakes = true}};

// With either version of the analysis.
class FlickerCallTest : public testing::TestWithParam<bool> {
protected:
    FlickerCallTest() {
        KivTesting::SetTime(33 * 1000 * 1000);
        // Set before a test makes its FlickerCall, so that the channel finds the choice of version
        // from the beginning.
        KivTesting::SetFeatureToggle(zelStore::FlickerDetectionV2, ConfigData(GetParam()));
    }
    const KivTestScope m_scope;
};

class FlickerScenesTest : public FlickerCallTest {};

TEST_P(FlickerScenesTest, TellsLampsWithinTwentyPicturesAndNothingElse) {
    for (const Scene& scene : kLamps) {
        FlickerCall call;
        call.Show(scene, 30);
        EXPECT_GT(call.told_after, 0u) << scene.name;
        EXPECT_LE(call.told_after, 21u) << scene.name;  // the timer that tells runs every 50 ms
    }
    for (const Scene& scene : kDaylight) {
        FlickerCall call;
        call.loss = scene.loss;
        call.Show(scene, 45);
        // Without this, silence could simply mean that no pictures arrived.
        EXPECT_GT(call.shown->Count(), 30u);
        EXPECT_EQ(call.told_after, 0u) << scene.name;
    }
}

TEST_P(FlickerCallTest, WhateverEndsItTheHostHearsOfTheEnd) {
    const std::pair<const char*, std::function<void(FlickerCall&)>> kEnds[] = {
        {"switched off", [](FlickerCall& call) { call.Enable(false); }},
        {"switched off when it isn't allowed any more",
         [](FlickerCall& call) {
             KivTesting::SetFeatureToggle(zelStore::EnableFDForVideo, ConfigData(false));
             call.Enable(false);
         }},
        {"switched off after the channel",
         [](FlickerCall& call) {
             call.receiver->Stop();
             KivTesting::AdvanceTime(50000);
             call.Enable(false);
         }},
        {"a failure after a long pause", [](FlickerCall& call) {
             // Moves the call's milliseconds and the test clock's microseconds by the same six
             // seconds, longer than the 5000 ms after which the analysis begins anew. The failure
             // thus comes before any new verdict.
             call.now += 6000;
             KivTesting::AdvanceTime(6000000);
             call.Step();
             KivTesting::FailNext("IVideoProcess::Process", static_cast<uint32_t>(VP_RET_FAILED));
             KivTesting::AdvanceTime(33000);
         }}};
    for (const auto& [name, end] : kEnds) {
        // One of the cases turns this off, so it's set again for each.
        KivTesting::SetFeatureToggle(zelStore::EnableFDForVideo, ConfigData(true));
        FlickerCall call;
        ASSERT_EQ(call.receiver->InitZelConfig(1, zel::ZelSessionV, 2), ZEL_S_OK);
        call.Show(kLamps[1], 30);
        ASSERT_EQ(call.last_word, "flicker 1");
        end(call);
        // Time for the 50 ms timer that tells the host.
        KivTesting::AdvanceTime(50000);
        EXPECT_EQ(call.last_word, "flicker 0") << name;
    }
}

INSTANTIATE_TEST_SUITE_P(Versions, FlickerScenesTest, testing::Bool());
INSTANTIATE_TEST_SUITE_P(Versions, FlickerCallTest, testing::Bool());

}  // namespace
}  // namespace kivtest
