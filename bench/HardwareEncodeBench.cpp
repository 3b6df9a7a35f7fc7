// What the engine adds to the time of a graphics adapter's encoder, picture by picture.

#include <benchmark/benchmark.h>

#include "CKivPictureFitter.h"
#include "CodecSession.h"
#include "EngineMeter.h"
#include "HardwareVendor.h"

namespace {

using namespace kivtest;

// A camera at 1280x720, as it is coded on a machine with such graphics. Streams of its own size are only
// converted; NV12 in whole blocks isn't even that.
void EncodeOnHardware(benchmark::State& state, const HardwareVendor& vendor, uint32_t video_type,
                      Stream stream) {
    constexpr int kPictures = 30;
    const KivTestScope scope;
    // Declared before the encoder, so that the machine and the owner outlive it: locals are
    // destroyed in reverse order.
    const HardwareMachine machine(vendor);
    EncoderOwner owner;
    const KivEncodeParam record = MakeRecord({stream});
    uint32_t ware_type = KIV_ENCODER_HARDWARE;
    const KivPtr<IKivEncoder> encoder = KivAdopt(
        KivVideoEncoderFactory::GetInstance()->CreateVideoEncoder(&record, &ware_type, &owner, nullptr));
    const KivPtr<IKivVideoSampleAllocator> pool = MakeAllocator();
    CKivPictureFitter fitter(pool);
    std::vector<KivPtr<IKivVideoSample>> samples(kPictures);
    // The pictures are made and converted to the wanted format up front, so neither counts as the
    // encoder's work. Each is drawn with its own index.
    for (int i = 0; i < kPictures; ++i) {
        const KivPtr<IKivVideoSample> i420 = MakeSample(*pool, MakePicture(1280, 720, i), 0);
        fitter.Convert(i420.Get(), video_type, samples[i].Out());
    }
    uint32_t time = 0;
    const auto encode = [&] {
        IKivVideoSample* const sample = samples[time % kPictures].Get();
        KivVideoFormat format = KivGetFormat(sample);
        // The samples repeat but the time stamps go on rising. The 31st call takes sample 0 again,
        // now stamped 100 + 30 * 34 = 1120 instead of 100.
        format.timestamp = 100 + time++ * 34;
        sample->SetVideoFormat(&format);
        if (encoder->EncodeFrame(sample) != ZEL_S_OK) state.SkipWithError("no picture");
    };
    // One round beforehand keeps the encoder's start out of the meter, which is created only after
    // it.
    for (int i = 0; i < kPictures; ++i) encode();
    const EngineMeter meter;
    for (auto _ : state) encode();
    const EngineMeter::Work work = meter.Get();
    using benchmark::Counter;
    // Both times are averages per picture, whereas allocations is the total over all iterations.
    state.counters["engine_us"] = Counter(work.microseconds, Counter::kAvgIterations);
    state.counters["runtime_us"] = Counter(work.runtime_microseconds, Counter::kAvgIterations);
    state.counters["allocations"] = static_cast<double>(work.allocations);
}

// The macro is variadic because braces don't shield commas from the preprocessor: Stream{1280,
// 720, 1500000} arrives as three arguments and is joined again by __VA_ARGS__.
#define KIV_BENCH_ENCODE(name, ...) \
    BENCHMARK_CAPTURE(EncodeOnHardware, name, __VA_ARGS__)->Unit(benchmark::kMillisecond)->Iterations(300)
KIV_BENCH_ENCODE(intel_nv12, kIntelGraphics, zel::ZelNV12, Stream{1280, 720, 1500000});
KIV_BENCH_ENCODE(intel_i420, kIntelGraphics, zel::ZelI420, Stream{1280, 720, 1500000});
// This stream has a quarter of the camera's pixels, so the picture must be scaled as well as
// converted.
KIV_BENCH_ENCODE(intel_yuy2_scaled, kIntelGraphics, zel::ZelYUY2, Stream{640, 360, 700000});
KIV_BENCH_ENCODE(amd_nv12, kAmdGraphics, zel::ZelNV12, Stream{1280, 720, 1500000});
KIV_BENCH_ENCODE(amd_i420, kAmdGraphics, zel::ZelI420, Stream{1280, 720, 1500000});
KIV_BENCH_ENCODE(amd_yuy2_scaled, kAmdGraphics, zel::ZelYUY2, Stream{640, 360, 700000});

}  // namespace
