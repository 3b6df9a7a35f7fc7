/*
 * Measures how long a simulcast encode controller takes to react to news from either side of a
 * call. Both benchmarks feed it the same six subscriptions, from 160x90 up to 1920x1080. One sets
 * them once and then changes the uplink's bandwidth in the timed loop, while the other hands in
 * the unchanged subscriptions again and again.
 */
#include <benchmark/benchmark.h>

#include "IKivEncodeController.h"
#include "KivSourceInfo.h"
#include "KivSubscribedStreams.h"
#include "KivUplinkStat.h"
#include "TraceControl.h"

using namespace torva;

namespace {

KivSubscribedStreams SixReceivers() {
    constexpr struct {
        uint32_t width, height;
    } kSizes[] = {{160, 90}, {320, 180}, {640, 360}, {960, 540}, {1280, 720}, {1920, 1080}};
    KivSubscribedStreams streams{};
    for (const auto& [width, height] : kSizes) {
        // uNumStreams is still the old count here, so it is the index of the next free entry. The
        // increment below then makes the video ids 1 to 6 for entries 0 to 5.
        KivVideoEncCapability& receiver = streams.stStream[streams.uNumStreams];
        receiver.uProfileLevelID = 0x640C28;
        receiver.uMaxFPS = 30;
        receiver.uMaxBitRate = 12000000;
        receiver.uMaxWidth = width;
        receiver.uMaxHeight = height;
        receiver.uNumVids = 1;
        receiver.aVids[0] = static_cast<uint8_t>(++streams.uNumStreams);
    }
    return streams;
}

KivPtr<IKivEncodeController> SilentController() {
    KoSetTraceMask(-1);
    return KivAdopt(CreateEncodeController(KIV_ENCODE_CONTROLLER_SIMULCAST));
}

// One regeneration from the network's side: the subscriptions stay, the uplink changes.
void BM_UplinkChange(benchmark::State& state) {
    const auto controller = SilentController();
    controller->SetSourceType(static_cast<uint32_t>(state.range(0)));
    KivSubscribedStreams streams = SixReceivers();
    controller->SetSubscribedStreams(&streams);
    KivUplinkStat statistics{};
    for (auto _ : state) {
        // Starting from 0, the bandwidth becomes 8000000, then 2000000, and so on, so no call
        // repeats the value before it.
        statistics.bandwidth = statistics.bandwidth == 8000000 ? 2000000 : 8000000;
        controller->UpdateUpLinkStat(&statistics, 1);
    }
}
BENCHMARK(BM_UplinkChange)->Arg(KIV_SOURCE_VIDEO)->Arg(KIV_SOURCE_SHARE)->Arg(KIV_SOURCE_SHARE_HIGH_FPS);

// And from the receivers' side, which validates them too.
void BM_SixSubscriptions(benchmark::State& state) {
    const auto controller = SilentController();
    KivSubscribedStreams streams = SixReceivers();
    for (auto _ : state) controller->SetSubscribedStreams(&streams);
}
BENCHMARK(BM_SixSubscriptions);

}  // namespace
