#include <gtest/gtest.h>

#include <algorithm>
#include <thread>

#include "CPictureStages.h"
#include "HostPools.h"
#include "KivProcessState.h"
#include "KivTesting.h"
#include "KivVideoProcess.h"
#include "MakeAllocator.h"
#include "MovingPicture.h"
#include "RecordingLibrary.h"

using namespace torva;

namespace {

constexpr KivStageSettings kSceneAndNoise{.denoise = true, .detect_scene_change = true};

// The stages, and who looks at what they ask of the library.
class PictureStages : public testing::Test {
protected:
    KivPtr<IKivVideoSample> MakePicture(uint32_t timestamp, uint32_t width = 320, uint32_t height = 180,
                                        uint32_t type = zel::ZelI420) {
        const KivVideoFormat format{
            .video_type = type, .width = width, .height = height, .timestamp = timestamp};
        KivPtr<IKivVideoSample> picture;
        EXPECT_EQ(m_pool->GetSample(&format, picture.Out(), true), ZEL_S_OK);
        return picture;
    }

    // The calls, and what the host would hear.
    std::string Run(const KivStageSettings& settings, KivPtr<IKivVideoSample> picture) {
        const auto told = m_stages.Process(picture, settings, m_find_mask);
        return m_library.TakeCalls() + (told ? " -> " + std::to_string(*told) : "");
    }
    std::string Run(const KivStageSettings& settings) { return Run(settings, MakePicture(m_time += 33)); }

    KivTestScope m_scope;
    uint32_t m_time = 1000;
    kivtest::RecordingLibrary m_library;
    const KivPtr<IKivVideoSampleAllocator> m_pool = kivtest::MakeAllocator();
    std::function<KivPersonMask()> m_find_mask;
    CPictureStages m_stages{m_pool, &m_library, this};
};

TEST_F(PictureStages, StartAnewAfterACut) {
    const KivStageSettings all{.denoise = true, .detect_scene_change = true, .boosting_mode = 1};
    EXPECT_EQ(Run(all), "2 process,2 get5,3 process");
    EXPECT_EQ(m_stages.GetSceneChanges(), 0);
    for (const int scene_class : {0, 1, 2, 3, 3, 0}) {
        m_library.scene_class = scene_class;
        const bool cut = scene_class == 3;
        EXPECT_EQ(Run(all), "6 process,6 get56," + std::string(cut ? "2 set4," : "") + "2 process,2 get5," +
                                (cut ? "3 set20," : "") + "3 process -> " + std::to_string(scene_class));
    }
    EXPECT_EQ(m_stages.GetSceneChanges(), 2);

    // A failed comparison says nothing new, but the picture is the next one's reference all the same.
    m_library.failing = "6 process";
    EXPECT_EQ(Run(kSceneAndNoise), "6 process,2 process,2 get5");
    m_library.failing = "6 get56";
    EXPECT_EQ(Run(kSceneAndNoise), "6 process,6 get56,2 process,2 get5");
    EXPECT_EQ(Run(kSceneAndNoise), "6 process,6 get56,2 process,2 get5 -> 0");

    // Nothing can be said of a new size.
    for (const auto& [width, height] : {std::pair{640u, 180u}, {640u, 360u}}) {
        EXPECT_EQ(Run(kSceneAndNoise, MakePicture(9000, width, height)), "2 process,2 get5");
        EXPECT_EQ(Run(kSceneAndNoise, MakePicture(9033, width, height)),
                  "6 process,6 get56,2 process,2 get5 -> 0");
    }
    EXPECT_EQ(m_stages.GetSceneChanges(), 2);
}

TEST_F(PictureStages, WatchTheSceneOnlyForOthers) {
    EXPECT_EQ(Run({}), "");
    EXPECT_EQ(Run({.detect_scene_change = true}), "");
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(Run({.detect_scene_change = true, .boosting_mode = 2}),
                  "22 set46=50,22 set47=50,22 set48=50,22 process");
        EXPECT_EQ(Run({.denoise = true}), "2 process,2 get5");
    }
    Run({.detect_scene_change = true, .boosting_mode = 1});
    m_library.scene_class = 3;
    EXPECT_EQ(Run(kSceneAndNoise), "6 process,6 get56,2 set4,2 process,2 get5 -> 3");

    // Nothing is known any more, not even the cut.
    EXPECT_EQ(Run({.denoise = true}), "2 process,2 get5 -> -1");
    EXPECT_EQ(m_stages.GetSceneChanges(), -1);
    EXPECT_EQ(Run({.denoise = true}), "2 process,2 get5");
    EXPECT_EQ(Run(kSceneAndNoise), "2 process,2 get5");
    EXPECT_EQ(m_stages.GetSceneChanges(), 0);
}

TEST_F(PictureStages, LeaveOtherTypesAlone) {
    const KivStageSettings all{.denoise = true, .detect_scene_change = true, .boosting_mode = 1};
    for (const uint32_t type : {zel::ZelNV12, zel::ZelBGRA32, zel::ZelRGBPlanar}) {
        EXPECT_EQ(Run(all, MakePicture(1000, 320, 180, type)), "") << type;
    }
    CPictureStages without_library(m_pool, nullptr, this);
    KivPtr<IKivVideoSample> picture = MakePicture(0);
    EXPECT_EQ(without_library.Process(picture, all, nullptr), std::nullopt);
    EXPECT_EQ(without_library.TakeDenoiseMilliseconds(), -1);
}

TEST_F(PictureStages, AdjustLightAsSet) {
    KivStageSettings settings{.brightness = 40, .contrast = 60, .saturation = 70};
    const std::string fixed = "22 set46=50,22 set47=65,22 set48=50,22 process";
    const std::string manual = "22 set46=40,22 set47=60,22 set48=70,22 process";
    const struct {
        uint32_t mode;
        bool adjust_contrast;
        std::string calls;
    } cases[] = {{0, false, ""},          {0, true, fixed},       {3, false, ""},     {3, true, fixed},
                 {1, false, "3 process"}, {1, true, "3 process"}, {2, false, manual}, {2, true, manual}};
    for (const auto& [mode, adjust_contrast, calls] : cases) {
        settings.boosting_mode = mode;
        settings.adjust_contrast = adjust_contrast;
        EXPECT_EQ(Run(settings), calls) << mode << adjust_contrast;
    }
    // Cameras of Media Foundation have done it themselves.
    for (const auto& [framework, type, calls] : {std::tuple{1u, zel::ZelNV12, fixed},
                                                 {2u, zel::ZelNV12, ""},
                                                 {3u, zel::ZelNV21, ""},
                                                 {2u, zel::ZelYUY2, fixed}}) {
        KivGetProcessState().init_cap_framework = framework;
        EXPECT_EQ(Run({.adjust_contrast = true, .source_type = type}), calls) << framework << " " << type;
    }
    KivGetProcessState().init_cap_framework = 0;
}

TEST_F(PictureStages, TellStatisticsOnce) {
    EXPECT_EQ(m_stages.TakeNoiseLevel(), -1);
    for (const int level : {3, 7, 5}) {
        m_library.noise_level = level;
        Run({.denoise = true});
    }
    EXPECT_EQ(m_stages.TakeNoiseLevel(), 7);
    EXPECT_EQ(m_stages.TakeNoiseLevel(), -1);

    EXPECT_EQ(m_stages.TakeDenoiseMilliseconds(), 2);
    EXPECT_EQ(m_stages.TakeDenoiseMilliseconds(), -1);
    EXPECT_EQ(m_stages.TakeBoostingMilliseconds(), -1);
    Run({.boosting_mode = 2});
    EXPECT_EQ(m_stages.TakeBoostingMilliseconds(), 22);
    Run({.boosting_mode = 1});
    EXPECT_EQ(m_stages.TakeBoostingMilliseconds(), -1);
}

TEST_F(PictureStages, ReportScenesEveryFiveSeconds) {
    const auto run = [&](uint32_t time, int scene_class) {
        m_library.scene_class = scene_class;
        KivTesting::KeepLog(2);
        Run(kSceneAndNoise, MakePicture(time));
        const std::string log = KivTesting::TakeLog();
        const size_t begin = log.find("SceneChangeDetection(IKivVideoSample), LargeSceneChange = ");
        return begin == std::string::npos ? "" : log.substr(begin, log.find(" [this=", begin) - begin);
    };
    const std::string line = "SceneChangeDetection(IKivVideoSample), LargeSceneChange = ";
    for (const auto& [time, scene_class] : {std::pair{500, 0}, {1000, 0}, {3000, 1}, {6000, 2}}) {
        EXPECT_EQ(run(time, scene_class), "") << time;
    }
    EXPECT_EQ(run(6001, 2), line + "0, MediumSceneChange = 2, SmallSceneChange = 1, StaticScene = 1");
    EXPECT_EQ(run(11001, 3), "");
    EXPECT_EQ(run(11002, 0), line + "1, MediumSceneChange = 0, SmallSceneChange = 0, StaticScene = 1");
}

TEST_F(PictureStages, GiveTheMaskInThePicturesSize) {
    int asked = 0;
    const std::vector<uint8_t> bytes(1920 * 1080, 200);
    KivPersonMask mask{bytes.data(), 160, 90};
    m_find_mask = [&] {
        ++asked;
        return mask;
    };
    const KivStageSettings manual{.boosting_mode = 2};
    for (const auto& [width, height] : {std::pair{160, 90}, {320, 180}, {1920, 1080}, {1920, 100}, {64, 360}}) {
        mask.width = width;
        mask.height = height;
        Run(manual);
        EXPECT_EQ(m_library.mask, "320x180 200 200") << width << "x" << height;
    }
    mask = {};
    Run(manual);
    EXPECT_EQ(m_library.mask, "");
    EXPECT_EQ(asked, 6);

    KivPtr<IKivVideoSample> with_mask = MakePicture(0);
    const std::vector<uint8_t> own(320 * 180, 90);
    with_mask->SaveMask(own.data(), 320, 180);
    Run(manual, with_mask);
    EXPECT_EQ(m_library.mask, "320x180 90 90");
    Run({.denoise = true, .detect_scene_change = true});
    EXPECT_EQ(asked, 6);
}

// Pictures as hosts' pools may bring them: rows far apart, and nothing behind the last one.
class PaddedPool final : public kivtest::HostPool {
public:
    PaddedPool() : HostPool(1), m_guarded(new kivtest::GuardedPool(1)) {}

    KivResult GetSampleEx(const KivVideoFormatEx* format, IKivVideoSample** out, bool unused) override {
        KivVideoFormatEx padded = *format;
        std::ranges::fill(padded.strides, 0);
        padded.strides[0] = format->format.width + 24;
        padded.strides[1] = padded.strides[2] = format->format.width / 2 + 8;
        return m_guarded->GetSampleEx(&padded, out, unused);
    }

private:
    KivPtr<kivtest::GuardedPool> m_guarded;
};

void Fill(IKivVideoSample* sample, const kivtest::Picture& picture) {
    const KivPictureView to = KivViewSample(sample);
    const uint32_t half = to.width / 2;
    const uint8_t* const planes[] = {picture.Plane(0), picture.Plane(1), picture.Plane(2)};
    const uint32_t strides[] = {to.width, half, half};
    KivCopyPicture(KivViewPlanes(zel::ZelI420, to.width, to.height, planes, strides), to);
}

kivtest::Picture Read(IKivVideoSample* sample) {
    const KivPictureView from = KivViewSample(sample);
    kivtest::Picture picture(static_cast<int>(from.width), static_cast<int>(from.height));
    picture.CopyFrom(from.planes, static_cast<int>(from.strides[0]), static_cast<int>(from.strides[1]));
    return picture;
}

TEST(PictureStagesAtWork, ClearAndLightenPicturesOfAnyLayout) {
    KivTestScope scope;
    constexpr int kWidth = 322, kHeight = 182;
    kivtest::Picture results[2];
    const KivPtr<IKivVideoSampleAllocator> pools[] = {kivtest::MakeAllocator(), KivPtr(new PaddedPool)};
    for (int i = 0; i < 2; ++i) {
        const KivVideoProcessPtr library = KivCreateVideoProcess(&scope);
        CPictureStages stages(pools[i], library.get(), &scope);
        const std::jthread host([&](std::stop_token end) {
            while (!end.stop_requested()) {
                stages.GetSceneChanges();
                stages.TakeDenoiseMilliseconds();
                stages.TakeBoostingMilliseconds();
            }
        });
        kivtest::Picture scene = kivtest::Dim(kivtest::MakePicture(kWidth, kHeight, 0), 0.6);
        KivPtr<IKivVideoSample> picture;
        for (int time = 0; time < 10; ++time) {
            if (time == 5) scene = kivtest::MakePicture(kWidth, kHeight, 300);
            const kivtest::Picture noisy = kivtest::AddNoise(scene, 4, time);
            const KivVideoFormat format{.video_type = zel::ZelI420, .width = kWidth, .height = kHeight};
            ASSERT_EQ(pools[i]->GetSample(&format, picture.Out(), true), ZEL_S_OK);
            Fill(picture.Get(), noisy);
            const auto told = stages.Process(picture, kSceneAndNoise, nullptr);
            EXPECT_EQ(told.value_or(-1), time == 0 ? -1 : time == 5 ? 3 : 0) << time;
            const double gain =
                kivtest::GetLumaPsnr(Read(picture.Get()), scene) - kivtest::GetLumaPsnr(noisy, scene);
            EXPECT_GE(gain, time % 5 > 2 ? 3 : 0) << time;
        }
        EXPECT_EQ(stages.TakeNoiseLevel(), 4);

        // What lies in the picture goes on with the lighter one.
        Fill(picture.Get(), kivtest::Dim(scene, 0.3));
        const KivRect face{100, 20, 40, 60};
        picture->SetRectListA(&face, 1, 7);
        const KivPtr<IKivVideoSample> dark = picture;
        stages.Process(picture, {.boosting_mode = 1}, nullptr);
        EXPECT_FALSE(picture == dark);
        KivRect rects[kKivMaxSampleRects];
        uint32_t count = kKivMaxSampleRects, tag = 0;
        EXPECT_EQ(picture->GetRectListA(rects, &count, &tag), ZEL_S_OK);
        EXPECT_TRUE(count == 1 && tag == 7 && rects[0] == face);
        results[i] = Read(picture.Get());
        EXPECT_GT(results[i].data[5000], Read(dark.Get()).data[5000] + 20);
    }
    EXPECT_EQ(results[0], results[1]);
}

}  // namespace
