// What the engine does with a camera's picture before its consumers have it, beside a plain copy of the picture
// or the JPEG library alone. The camera paints on the thread that delivers, and every second picture is for the
// comparison.

#include <benchmark/benchmark.h>
#include <time.h>
#include <turbojpeg.h>

#include <algorithm>
#include <cstring>
#include <functional>
#include <vector>

#include "AllocationCount.h"
#include "MediaFoundationHost.h"
#include "TraceControl.h"

namespace {

using namespace kivtest;
using Bytes = std::vector<uint8_t>;

// A simulated camera paints a picture, and Meter starts its clock at the end of the painting. For
// one picture it stops when the engine delivers; for the next it runs the comparison on the spot.
// Measure sets up the camera and the engine for one of three delivery ways, moves simulated time
// forward and reports medians and allocations per picture. Painting and delivery must share a
// thread, because the clock counts that thread's CPU time.
constexpr uint32_t kWidth = 1280, kHeight = 720;

// Time in which the thread is suspended doesn't count. Only differences between readings on the
// same thread mean anything.
uint64_t GetThreadTime() {  // ns
    timespec time;
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return time.tv_sec * 1000000000ull + time.tv_nsec;
}

double GetMedian(std::vector<uint64_t> times) {
    if (times.empty()) return 0;
    const auto middle = times.begin() + times.size() / 2;
    std::ranges::nth_element(times, middle);
    return static_cast<double>(*middle);
}

// Keeps two sets of figures, one for the engine and one for the comparison, and fills them in
// turn.
class Meter final : public torva::CPnUnknown<torva::IKivVideoDeliverer> {
public:
    explicit Meter(std::function<void(std::span<const uint8_t>)> alone) : m_alone(std::move(alone)) {}

    void OnPainted(std::span<const uint8_t> picture) {
        // Starts as false, so the first picture goes to the engine's figures and the second to the
        // comparison's.
        m_on_its_way = !m_on_its_way;
        // The allocation count is read before the clock, and at the end after it, so reading the
        // count isn't part of the measured time.
        m_allocations_before = GetAllocationCount();
        m_begin = GetThreadTime();
        // The clock keeps running; OnDelivered stops it.
        if (m_on_its_way) return;
        m_alone(picture);
        const uint64_t end = GetThreadTime();
        // Taken before push_back, whose own growth of the vector would otherwise be counted.
        allocations_alone += GetAllocationCount() - m_allocations_before;
        alone.push_back(end - m_begin);
    }
    KivResult DeliverRawImage(const VideoRawDataPack*) override { return OnDelivered(); }
    KivResult DeliverImage(torva::IKivVideoSample*) override { return OnDelivered(); }

    // Leaves m_on_its_way alone, so the alternation goes on undisturbed.
    void Forget() {
        alone.clear();
        engine.clear();
        allocations = allocations_alone = 0;
    }

    std::vector<uint64_t> alone, engine;  // ns
    uint64_t allocations = 0, allocations_alone = 0;

private:
    KivResult OnDelivered() {
        // Pictures used for the comparison are delivered too, but their clock reading has already
        // been used.
        if (!m_on_its_way) return ZEL_S_OK;
        const uint64_t end = GetThreadTime();
        allocations += GetAllocationCount() - m_allocations_before;
        engine.push_back(end - m_begin);
        return ZEL_S_OK;
    }

    const std::function<void(std::span<const uint8_t>)> m_alone;
    bool m_on_its_way = false;
    uint64_t m_allocations_before = 0;
    uint64_t m_begin = 0;
};

// The values must stay consecutive, as BesideCopy registers them as a range.
enum Way { kPacks, kSamples, kMF };  // the first two are DirectShow's

// The toggle and the camera are set before the engine is made. `paint` and `meter` are captured by
// reference and must live until the engine has stopped.
void Measure(benchmark::State& state, uint32_t subtype, const std::function<void(std::span<uint8_t>)>& paint,
             Meter& meter) {
    const MediaFoundationScope scope;
    KoSetTraceMask(-1);
    KivTesting::SetTime(1'000'000'000);
    KivTesting::SetFeatureToggle(zelStore::DeliverOwnCameraSamples, state.range(0) == kSamples);
    KivTesting::SetCameras({{.formats = {{.subtype = subtype, .width = kWidth, .height = kHeight}},
                             .paint = [&](const KivTesting::CameraPicture&, std::span<uint8_t> room) {
                                 // Painting comes first, so its cost stays outside both
                                 // measurements.
                                 paint(room);
                                 meter.OnPainted(room);
                             }}});
    const Framework& framework = state.range(0) == kMF ? kMediaFoundation : kDirectShow;
    // The same size as the camera's only format, so no scaling is asked for.
    const KivVideoFormat wanted{.width = kWidth, .height = kHeight, .frame_rate = 30};
    const Engine engine = MakeEngine(framework, ListCameras(framework).at(0), &wanted);
    engine->AppendVideoDeliverer(&meter);
    engine->Start(false);
    KivTesting::AdvanceTime(2'000'000);  // pools fill, and the start is judged
    meter.Forget();
    for (auto _ : state) KivTesting::AdvanceTime(10'000'000);
    engine->Stop();

    state.counters["engine_us"] = GetMedian(meter.engine) / 1000;
    state.counters["alone_us"] = GetMedian(meter.alone) / 1000;
    state.counters["ratio"] = GetMedian(meter.engine) / GetMedian(meter.alone);
    // The mean per delivered picture less the mean per comparison: 600 allocations in 150 pictures
    // against 450 in 150 give 4 - 3 = 1.
    state.counters["allocations"] =
        static_cast<double>(meter.allocations) / static_cast<double>(meter.engine.size()) -
        static_cast<double>(meter.allocations_alone) / static_cast<double>(meter.alone.size());
}

// Wanted: a ratio near 0 by DirectShow, near 1 by Media Foundation, and no allocations. Media Foundation's
// stand-in makes two objects for each picture.
void BesideCopy(benchmark::State& state) {
    // YUY2 takes two bytes a pixel, 1843200 in all. The copy reads as many from the camera's
    // picture, which must not be shorter.
    Bytes copy(kWidth * kHeight * 2);
    const KivPtr meter(new Meter([&](std::span<const uint8_t> picture) {
        std::memcpy(copy.data(), picture.data(), copy.size());
        // Keeps the compiler from dropping a copy whose result nobody reads.
        benchmark::ClobberMemory();
    }));
    uint8_t shade = 0;
    Measure(
        state, Letters("YUY2"),
        [&](std::span<uint8_t> room) { std::memset(room.data(), ++shade, room.size()); }, *meter);
}

Bytes MakeJpegPicture() {
    Bytes pixels(kWidth * kHeight * 3);
    for (size_t i = 0; i < pixels.size(); ++i) {
        const size_t x = i / 3 % kWidth, y = i / 3 / kWidth;
        // Blocks of 24x16 pixels with a little fine detail. At x = 24, y = 16 and channel 1 it is
        // (37 + 61 + 50) % 200 + 384 % 7 = 148 + 6 = 154. The most possible is 199 + 6, so the
        // cast loses nothing.
        pixels[i] = static_cast<uint8_t>((x / 24 * 37 + y / 16 * 61 + i % 3 * 50) % 200 + (x * y) % 7);
    }
    // A null pointer lets the library allocate the output. That buffer goes back through tjFree
    // after its bytes are copied.
    uint8_t* jpeg = nullptr;
    unsigned long size = 0;
    const tjhandle coder = tjInitCompress();
    tjCompress2(coder, pixels.data(), kWidth, 0, kHeight, TJPF_RGB, &jpeg, &size, TJSAMP_420, 85, 0);
    const Bytes made(jpeg, jpeg + size);
    tjFree(jpeg);
    tjDestroy(coder);
    return made;
}

// Wanted: at most 1.05. The JPEG library allocates whenever it reads a header, which the decoder does twice
// more.
void BesideJpegLibrary(benchmark::State& state) {
    const Bytes jpeg = MakeJpegPicture();
    Bytes i420(kWidth * kHeight * 3 / 2);
    const tjhandle decoder = tjInitDecompress();
    const KivPtr meter(new Meter([&](std::span<const uint8_t>) {
        // I420: full luma, then U and V with a quarter of its size each.
        uint8_t* const u = i420.data() + kWidth * kHeight;
        uint8_t* planes[] = {i420.data(), u, u + kWidth * kHeight / 4};
        // The zeros for width and height mean no scaling, and null strides mean planes without
        // padding. It decodes the original JPEG, not the camera's buffer.
        tjDecompressToYUVPlanes(decoder, jpeg.data(), jpeg.size(), planes, 0, nullptr, 0, 0);
    }));
    Measure(
        state, Letters("MJPG"),
        [&](std::span<uint8_t> room) {
            // The buffer must have room for the whole JPEG; what lies behind it keeps its old
            // content.
            std::ranges::copy(jpeg, room.begin());
            room.back() = 1;  // or the camera would look for the picture's end
        },
        *meter);
    // Only after Measure, as the comparison uses this handle while the camera runs.
    tjDestroy(decoder);
}

BENCHMARK(BesideCopy)->ArgName("way")->DenseRange(kPacks, kMF)->Iterations(3)->Unit(benchmark::kMillisecond);
BENCHMARK(BesideJpegLibrary)
    ->ArgName("way")
    ->Arg(kPacks)
    ->Arg(kMF)
    ->Iterations(3)
    ->Unit(benchmark::kMillisecond);

}  // namespace
