// What the processing stages take of a picture of 1280x720, in plain copies of one.

#include "CKivVideoBrightenFilter.h"
#include "CKivVideoRetouchFilter.h"
#include "CPictureStages.h"
#include "KivVideoProcess.h"
#include "MakeAllocator.h"
#include "MovingPicture.h"
#include "PixelComparison.h"

namespace {

using namespace torva;

// Bytes of one I420 picture: full-size luma and two chroma planes of a quarter each, so 921600 * 3
// / 2 = 1382400.
constexpr uint32_t kWidth = 1280, kHeight = 720, kBytes = kWidth * kHeight * 3 / 2;

// Pictures of a camera, one after the other, each in a sample of its own.
class Camera {
public:
    // Drawing and noise are done here, ahead of Compare, so neither counts in a measured pass.
    Camera() {
        for (int time = 0; time < 8; ++time) {
            m_pictures.push_back(Put(kivtest::AddNoise(kivtest::MakePicture(kWidth, kHeight, time), 3, time)));
        }
    }

    const KivPtr<IKivVideoSampleAllocator>& Pool() const { return m_pool; }
    // Starts over after the eighth picture. The pointer is borrowed: m_pictures keeps the sample
    // alive.
    IKivVideoSample* Next() { return m_pictures[m_next++ % m_pictures.size()].Get(); }
    // Gives each pass a sample of its own, so stages that write into it leave the camera's
    // pictures as they were.
    KivPtr<IKivVideoSample> Copy() {
        KivPtr<IKivVideoSample> copy = GetSample();
        KivCopyPicture(KivViewSample(Next()), KivViewSample(copy.Get()));
        return copy;
    }

private:
    KivPtr<IKivVideoSample> GetSample() {
        // The addition comes first, so the eight stored pictures carry 33 to 264 and the first
        // copy 297.
        const KivVideoFormat format{
            .video_type = zel::ZelI420, .width = kWidth, .height = kHeight, .timestamp = m_time += 33};
        KivPtr<IKivVideoSample> sample;
        m_pool->GetSample(&format, sample.Out(), true);
        return sample;
    }
    KivPtr<IKivVideoSample> Put(const kivtest::Picture& picture) {
        KivPtr<IKivVideoSample> sample = GetSample();
        const uint8_t* const planes[] = {picture.Plane(0), picture.Plane(1), picture.Plane(2)};
        const uint32_t strides[] = {kWidth, kWidth / 2, kWidth / 2};
        KivCopyPicture(KivViewPlanes(zel::ZelI420, kWidth, kHeight, planes, strides),
                       KivViewSample(sample.Get()));
        return sample;
    }

    uint32_t m_time = 0;
    // Declared before m_pictures, so the samples are let go before this hold on the pool is.
    const KivPtr<IKivVideoSampleAllocator> m_pool = kivtest::MakeAllocator();
    std::vector<KivPtr<IKivVideoSample>> m_pictures;
    size_t m_next = 0;
};

// The baseline: RunStages pays for the same copy, so its stages cost what it takes beyond this.
void Copy(benchmark::State& state) {
    Camera camera;
    Compare(state, kBytes, [&] { camera.Copy(); }, {});
}

// With the copy that the stages write into.
void RunStages(benchmark::State& state, const KivStageSettings& settings) {
    Camera camera;
    const KivVideoProcessPtr library = KivCreateVideoProcess(nullptr);
    CPictureStages stages(camera.Pool(), library.get(), nullptr);
    const Work process = [&] {
        KivPtr<IKivVideoSample> picture = camera.Copy();
        stages.Process(picture, settings, nullptr);
    };
    Compare(state, kBytes, process, {});
}

// Hands over the camera's own samples without a copy, so Copy's figure isn't to be taken off this
// one.
void Retouch(benchmark::State& state) {
    Camera camera;
    CKivVideoRetouchFilter filter(camera.Pool());
    filter.Init();
    Compare(state, kBytes, [&] { filter.Process(camera.Next()); }, {});
}

BENCHMARK(Copy);
BENCHMARK_CAPTURE(RunStages, Denoise, KivStageSettings{.denoise = true});
// Differs from Denoise by one flag, so the two results together tell what the scene detection
// adds.
BENCHMARK_CAPTURE(RunStages, DenoiseAndSceneChange,
                  KivStageSettings{.denoise = true, .detect_scene_change = true});
BENCHMARK_CAPTURE(RunStages, AutomaticBoosting, KivStageSettings{.boosting_mode = 1});
BENCHMARK_CAPTURE(RunStages, AdjustContrast, KivStageSettings{.adjust_contrast = true});
BENCHMARK(Retouch);

}  // namespace
