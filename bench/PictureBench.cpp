// What a picture costs on its way, without its pixels.

#include <benchmark/benchmark.h>

#include "AllocationCount.h"
#include "CDelivererMgr.h"
#include "CPnUnknown.h"
#include "IKivVideoSample.h"
#include "MakeAllocator.h"

using namespace torva;

namespace {

// Counts the time and heap allocations of passing pictures around, with no work on their pixels.
// One benchmark keeps taking a sample from a pool while giving the previous one back; the other
// hands a single sample to a list of consumers that do nothing with it. Both read the allocation
// count after their set-up, so the counter covers the loop alone.
constexpr KivVideoFormat kFormat{.video_type = zel::ZelI420, .width = 1280, .height = 720};

void GetAndReturnSample(benchmark::State& state) {
    // Static, so that the four threads of the second registration draw on one pool and compete for
    // it.
    static const KivPtr<IKivVideoSampleAllocator> pool = kivtest::MakeAllocator();
    KivPtr<IKivVideoSample> sample;
    // Taken before counting starts, so that the pool's first sample stays out of the result.
    pool->GetSample(&kFormat, sample.Out(), true);
    const uint64_t before = GetAllocationCount();
    for (auto _ : state) pool->GetSample(&kFormat, sample.Out(), true);  // the last one goes back
    state.counters["allocations"] = static_cast<double>(GetAllocationCount() - before);
}
BENCHMARK(GetAndReturnSample);
BENCHMARK(GetAndReturnSample)->Threads(4)->UseRealTime();

class Consumer : public CPnUnknown<IKivVideoDeliverer> {
public:
    KivResult DeliverRawImage(const VideoRawDataPack*) override { return ZEL_S_OK; }
    KivResult DeliverImage(IKivVideoSample* sample) override {
        benchmark::DoNotOptimize(sample);
        return ZEL_S_OK;
    }
};

void Deliver(benchmark::State& state) {
    CDelivererMgr consumers;
    for (int64_t i = 0; i < state.range(0); ++i) consumers.AppendVideoDeliverer(KivPtr(new Consumer).Get());
    KivPtr<IKivVideoSample> sample;
    kivtest::MakeAllocator()->GetSample(&kFormat, sample.Out(), true);
    const uint64_t before = GetAllocationCount();
    for (auto _ : state) consumers.DoDeliverImage(sample.Get());
    state.counters["allocations"] = static_cast<double>(GetAllocationCount() - before);
}
BENCHMARK(Deliver)->Arg(1)->Arg(8)->Arg(64);

}  // namespace
