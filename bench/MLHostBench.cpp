// What it costs to ask another process about a picture, and to read a page of text.

#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <cstring>
#include <vector>

#include "CKivOCRWrapper.h"
#include "KivMLClient.h"
#include "KivTesting.h"
#include "PrintedPage.h"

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

// A camera's picture there and its mask back. The host thinks of nothing but picks the mask's bytes from the
// picture.
class MaskRequests {
public:
    MaskRequests() {
        m_client->start();
        uint32_t mode;
        m_client->getModeType(&mode);  // waits for the start
    }
    ~MaskRequests() { KoCleanUp(); }

    // Microseconds, negative without an answer.
    double Ask() {
        std::fill(picture.begin() + 12, picture.end(), ++m_color);  // the first bytes are the host's orders
        const torva::KivModelPicture asked{kWidth, kHeight, picture.data(), kPixels * 3};
        const double time = GetMicroseconds([&] { m_client->requestMask(asked, mask.data(), kPixels); });
        return mask[kPixels - 1] == m_color ? time : -1;
    }

    static constexpr uint32_t kWidth = 640, kHeight = 360, kPixels = kWidth * kHeight;
    std::vector<uint8_t> picture = std::vector<uint8_t>(kPixels * 3), mask = std::vector<uint8_t>(kPixels);

private:
    const KivTestScope m_scope;
    torva::KivMLClient* const m_client = torva::KivMLClient::Instance();
    uint8_t m_color = 0;
};

// Against plain copies of the same bytes. Wanted: a ratio of at most 10.
void AskForMask(benchmark::State& state) {
    MaskRequests host;
    std::vector<uint8_t> copy(host.picture.size());
    std::vector<double> requests, copies;
    for (auto _ : state) {
        requests.push_back(host.Ask());
        if (requests.back() < 0) state.SkipWithError("no answer");
        copies.push_back(GetMicroseconds([&] {
            std::memcpy(copy.data(), host.picture.data(), host.picture.size());
            benchmark::DoNotOptimize(copy.data());
            std::memcpy(copy.data(), host.mask.data(), host.mask.size());
            benchmark::DoNotOptimize(copy.data());
        }));
    }
    state.counters["request_us"] = GetMedian(requests);
    state.counters["copies_us"] = GetMedian(copies);
    state.counters["ratio"] = GetMedian(requests) / GetMedian(copies);
}
BENCHMARK(AskForMask)->Iterations(2000)->Unit(benchmark::kMicrosecond);

// A shared page full of text, against mask requests: how many pictures' effects the reading of one page costs.
void ReadPage(benchmark::State& state) {
    constexpr uint32_t kWidth = 1280, kHeight = 720;
    const std::vector<std::string> lines(
        24,
        "The budget for next quarter was agreed; please send your comments to the whole team before Friday.");
    MaskRequests host;
    // The library lies beside the engine's programs, this one beside the tests' own host.
    torva::CKivOCRWrapper reader(KivGetModuleFolder(nullptr) + KIV_W("..\\bin\\"));
    if (reader.Init() != ZEL_S_OK) return state.SkipWithError("no text recognition");
    const KivPtr<torva::IKivVideoSample> page = SampleSource().Get(zel::ZelI420, kWidth, kHeight);
    kivtest::PrintedPage(kWidth, kHeight, lines)
        .DrawOn(PictureAccess(page.Get()), {20, 20, 20}, {235, 235, 235});

    reader.Process(page.Get(), 0);  // the first one loads the models
    std::vector<double> pages, requests;
    for (auto _ : state) {
        size_t found = 0;
        pages.push_back(GetMicroseconds([&] { found = reader.Process(page.Get(), 0).size(); }));
        if (found != lines.size()) state.SkipWithError("lines are missing");
        for (int i = 0; i < 100; ++i) requests.push_back(host.Ask());
    }
    state.counters["page_us"] = GetMedian(pages);
    state.counters["request_us"] = GetMedian(requests);
    state.counters["ratio"] = GetMedian(pages) / GetMedian(requests);
}
BENCHMARK(ReadPage)->Iterations(5)->Unit(benchmark::kMillisecond);

}  // namespace
