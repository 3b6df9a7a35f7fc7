// What the background costs for each of the camera's pictures: standing, moving and blurred.

#include <benchmark/benchmark.h>

#include <vector>

#include "AllocationCount.h"
#include "CBackground.h"
#include "CPersonMask.h"
#include "ColorPicture.h"

using namespace torva;

namespace {

// Measures what one camera picture costs when its background is replaced: the background is fitted
// or blurred, the person mask is enlarged from model size to frame size, and both go into the
// blend. The benchmark's argument picks a still background, one that changes with each picture, or
// a blurred one.
constexpr KivPictureSize kFrame{1280, 720}, kModel{256, 144};

KivPictureView View(const PictureAccess& picture) {
    return KivViewPlanes(picture.type, picture.width, picture.height, picture.planes, picture.strides);
}

void BlendPictures(benchmark::State& state) {
    enum { kStill, kMoving, kBlur };
    const auto pool = kivtest::MakeAllocator();
    // A mask of 128 throughout lies between the extremes, so no pixel is wholly person or wholly
    // background.
    const std::vector<uint8_t> bytes(1920 * 1080 * 3 / 2, 90), person(kModel.width * kModel.height, 128);
    KivVideoFormatEx format{.format = {.video_type = zel::ZelI420, .width = 1920, .height = 1080}};
    BackgroundSourcePtr sources[2];
    for (BackgroundSourcePtr& source : sources)
        LoadBackground(pool, &format, bytes.data(), bytes.size(), 0, false, &source);
    const OwnedPicture frame(zel::ZelI420, kFrame.width, kFrame.height);
    const OwnedPicture small(zel::ZelI420, kModel.width, kModel.height);
    CBackground background(pool);
    CPersonMask mask;
    size_t pictures = 0;
    const auto blend = [&] {
        if (state.range(0) == kBlur) {
            background.Blur(View(small), 3, kFrame);
        } else {
            // Moving alternates between the two sources, 0, 1, 0, 1, so that Fit meets a new
            // picture each time; still stays with source 0.
            background.Use(sources[state.range(0) == kMoving ? pictures++ % 2 : 0]);
            background.Fit(kFrame);
        }
        mask.Fit(person.data(), kModel, kFrame);
        if (mask.Blend(View(frame), background.GetView()) != ZEL_S_OK) state.SkipWithError("not blended");
    };
    // One picture goes ahead, so that what is set up on first use stays out of the time and the
    // count.
    blend();
    const uint64_t before = GetAllocationCount();
    for (auto _ : state) blend();
    state.counters["allocations"] = static_cast<double>(GetAllocationCount() - before) / state.iterations();
}
BENCHMARK(BlendPictures)->ArgName("still, moving, blurred")->DenseRange(0, 2)->Unit(benchmark::kMicrosecond);

}  // namespace
