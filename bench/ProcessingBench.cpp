// What the processing pipeline does to a camera picture of 1280x720, step by step, in plain copies of one.

#include "AllocationCount.h"
#include "CKivVideoProcessing.h"
#include "IKivVideoSample.h"
#include "MakeAllocator.h"
#include "PixelComparison.h"

using namespace torva;

namespace {

// Sends one synthetic 1280x720 picture through a processing pipeline over and over, and reports
// its time against a plain copy along with the allocations. A Step holds the input type, the
// output type and size, the resize method and one option. From it Process builds the pool, the
// sample and the pipeline, delivers some pictures to warm up, and then has Compare time further
// deliveries. The consumer at the end of the pipeline discards what it gets.
class Consumer final : public CPnUnknown<IKivVideoDeliverer> {
public:
    KivResult DeliverRawImage(const VideoRawDataPack*) override { return ZEL_S_OK; }
    KivResult DeliverImage(IKivVideoSample* sample) override {
        benchmark::DoNotOptimize(sample);
        return ZEL_S_OK;
    }
};

struct Step {
    uint32_t input = zel::ZelNV12;
    uint32_t output = zel::ZelI420;
    uint32_t method = KIV_RESIZE_CROP;
    // Gives the size alone; its video type is replaced by output.
    KivVideoFormat aspect{.width = 1280, .height = 720};
    int32_t option = 0;  // switched on by the value
    uint32_t value = 0;
    // How many bytes of value SetOption is told to read: 1 for switches, 4 for numbers. With 1 it
    // sees the lowest byte on a little-endian machine.
    int32_t size = 1;
};

void Process(benchmark::State& state, const Step& step) {
    const auto pool = kivtest::MakeAllocator();
    const KivVideoFormat format{.video_type = step.input, .width = 1280, .height = 720};
    KivPtr<IKivVideoSample> sample;
    pool->GetSample(&format, sample.Out(), true);
    uint8_t* pixels = nullptr;
    uint32_t length = 0;
    sample->GetDataPointer(&pixels);
    sample->GetDataLength(&length);
    // A ramp that rises by one every 7 bytes and starts over after 630, with 0 to 8 of noise on
    // top. Bytes so lie between 60 and 157; byte 700 gets 60 + 10 and its noise.
    for (uint32_t i = 0; i < length; ++i)
        pixels[i] = static_cast<uint8_t>(60 + i / 7 % 90 + i * 2654435761u % 9);

    KivPtr<IKivVideoProcessing> pipeline;
    CreateVideoProcessing(zel::ZelI420, pool.Get(), pipeline.Out());
    KivQuery<IKivVideoProvider>(pipeline.Get())->AppendVideoDeliverer(KivPtr(new Consumer).Get());
    KivVideoProcessParams params{.output = step.aspect, .resize_method = step.method};
    params.output.video_type = step.output;
    pipeline->SetProcessParams(&params);
    pipeline->SetOption(step.option, &step.value, step.size);
    // Three pictures go ahead, so that set-up on the first ones is not measured.
    for (int i = 0; i < 3; ++i) pipeline->DeliverImage(sample.Get());

    uint64_t allocations = 0;
    // The copy has the size of a 1280x720 I420 picture whatever the step's formats are, so the
    // copies counter can be compared between steps.
    Compare(state, 1280 * 720 * 3 / 2,
            [&] {
                // Counted closely around the delivery, which keeps Compare's own allocations out.
                const uint64_t before = GetAllocationCount();
                pipeline->DeliverImage(sample.Get());
                allocations += GetAllocationCount() - before;
            },
            {});
    // A total over all timed deliveries, not a figure for one picture.
    state.counters["allocations"] = static_cast<double>(allocations);
}

BENCHMARK_CAPTURE(Process, AllOff, Step{});
BENCHMARK_CAPTURE(Process, AllOffToNV12, Step{.output = zel::ZelNV12});
BENCHMARK_CAPTURE(Process, FromI420, Step{.input = zel::ZelI420});
BENCHMARK_CAPTURE(Process, FromYUY2, Step{.input = zel::ZelYUY2});
BENCHMARK_CAPTURE(Process, FromBGRA32, Step{.input = zel::ZelBGRA32});
// 640x480 is 4:3 and the picture 16:9, so here the resize method matters.
BENCHMARK_CAPTURE(Process, Cut, Step{.aspect = {.width = 640, .height = 480}});
BENCHMARK_CAPTURE(Process, BetweenBars,
                  Step{.method = KIV_RESIZE_FIT, .aspect = {.width = 640, .height = 480}});
BENCHMARK_CAPTURE(Process, SmallerBetweenBars,
                  Step{.method = KIV_RESIZE_FIT, .aspect = {.width = 1280, .height = 360}});
BENCHMARK_CAPTURE(Process, Turned,
                  Step{.option = KIV_PROCESSING_OPTION_VIDEO_ROTATION, .value = 90, .size = 4});
BENCHMARK_CAPTURE(Process, Retouched, Step{.option = KIV_PROCESSING_OPTION_RETOUCH, .value = 1});
// The option disables denoising, so its value of 0 is what turns denoising on.
BENCHMARK_CAPTURE(Process, Denoised, Step{.option = KIV_PROCESSING_OPTION_DISABLE_DENOISE});
BENCHMARK_CAPTURE(Process, BoostedAutomatically,
                  Step{.option = KIV_PROCESSING_OPTION_VIDEOBOOSTING_MODE, .value = 1, .size = 4});
BENCHMARK_CAPTURE(Process, BoostedManually,
                  Step{.option = KIV_PROCESSING_OPTION_VIDEOBOOSTING_MODE, .value = 2, .size = 4});
BENCHMARK_CAPTURE(Process, AdjustedContrast,
                  Step{.option = KIV_PROCESSING_OPTION_ENABLE_ADJUST_CONTRAST, .value = 1});
BENCHMARK_CAPTURE(Process, Converted, Step{.option = KIV_PROCESSING_OPTION_EXTERNAL_VP, .value = 1});

}  // namespace
