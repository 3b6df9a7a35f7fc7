#pragma once

#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <cstring>
#include <functional>
#include <vector>

#include "IKivVP.h"

struct Framework {
    Framework() { CreateVpInterface(&handle, kVpObjectFlags); }
    ~Framework() { DestroyVpInterface(handle, kVpObjectFlags); }
    kivvp::IKivVP* operator->() const { return static_cast<kivvp::IKivVP*>(handle); }
    void* handle = nullptr;
};

using Work = std::function<void()>;

// Times the pixel framework's work against libyuv doing the same, where it can, and against a plain copy of so
// many bytes. They take turns, the first two in changing order because the second finds the pictures in the
// cache, and the best time of each counts, so that other load on the machine matters little.
inline void Compare(benchmark::State& state, size_t bytes, const Work& ours, const Work& libyuv) {
    std::vector<uint8_t> copied(bytes, 1), copy(bytes);
    const Work memory = [&] {
        std::memcpy(copy.data(), copied.data(), bytes);
        benchmark::ClobberMemory();
    };
    const Work* work[] = {&ours, &libyuv, &memory};
    double best[] = {1e9, 1e9, 1e9};
    bool swapped = false;
    for (auto _ : state) {
        swapped = !swapped;
        for (const int i : {swapped ? 1 : 0, swapped ? 0 : 1, 2}) {
            if (!*work[i]) continue;
            const auto start = std::chrono::steady_clock::now();
            (*work[i])();
            const std::chrono::duration<double, std::micro> took = std::chrono::steady_clock::now() - start;
            best[i] = std::min(best[i], took.count());
        }
    }
    state.counters["kivvp_us"] = best[0];
    state.counters["memcpy_us"] = best[2];
    state.counters["copies"] = best[0] / best[2];
    if (libyuv) {
        state.counters["libyuv_us"] = best[1];
        state.counters["ratio"] = best[0] / best[1];
    }
}
