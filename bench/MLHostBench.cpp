// What it costs to ask another process about a picture.

#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <cstring>
#include <vector>

#include "KivMLClient.h"
#include "KivTesting.h"

namespace {

using Clock = std::chrono::steady_clock;

double GetMedian(std::vector<double>& times) {
    std::nth_element(times.begin(), times.begin() + times.size() / 2, times.end());
    return times[times.size() / 2];
}

template <class Function>
double GetMicroseconds(Function function) {
    const auto begin = Clock::now();
    function();
    return std::chrono::duration<double, std::micro>(Clock::now() - begin).count();
}

// A picture there and its mask back, against plain copies of the same bytes. The host thinks of nothing but
// picks the mask's bytes from the picture. Wanted: a ratio of at most 10.
void AskForMask(benchmark::State& state) {
    constexpr uint32_t kWidth = 640, kHeight = 360, kPixels = kWidth * kHeight;
    const KivTestScope scope;
    torva::KivMLClient* const client = torva::KivMLClient::Instance();
    client->start();
    uint32_t mode;
    client->getModeType(&mode);  // waits for the start

    std::vector<uint8_t> picture(kPixels * 3), mask(kPixels), copy(kPixels * 3);
    const torva::KivModelPicture asked{kWidth, kHeight, picture.data(), kPixels * 3};
    std::vector<double> requests, copies;
    uint8_t color = 0;
    for (auto _ : state) {
        std::fill(picture.begin() + 12, picture.end(), ++color);  // the first bytes are the host's orders
        requests.push_back(GetMicroseconds([&] { client->requestMask(asked, mask.data(), kPixels); }));
        if (mask[kPixels - 1] != color) state.SkipWithError("no answer");
        copies.push_back(GetMicroseconds([&] {
            std::memcpy(copy.data(), picture.data(), copy.size());
            benchmark::DoNotOptimize(copy.data());
            std::memcpy(copy.data(), mask.data(), mask.size());
            benchmark::DoNotOptimize(copy.data());
        }));
    }
    state.counters["request_us"] = GetMedian(requests);
    state.counters["copies_us"] = GetMedian(copies);
    state.counters["ratio"] = GetMedian(requests) / GetMedian(copies);
    KoCleanUp();
}
BENCHMARK(AskForMask)->Iterations(2000)->Unit(benchmark::kMicrosecond);

}  // namespace
