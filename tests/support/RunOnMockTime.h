#pragma once

#include <atomic>

#include "KivTesting.h"

namespace kivtest {

// Makes a call on a thread that the mock time waits for, and tells how many milliseconds the call waited
// itself.
template <class Call>
uint32_t RunOnMockTime(Call call) {
    struct Run {
        Call& call;
        std::atomic<bool> ended{false};
    } run{call};
    const auto thread_proc = [](void* context) -> unsigned {
        Run& run = *static_cast<Run*>(context);
        run.call();
        run.ended = true;
        return 0;
    };
    const auto thread = reinterpret_cast<HANDLE>(_beginthreadex(nullptr, 0, thread_proc, &run, 0, nullptr));
    constexpr uint32_t kStep = 10;
    uint32_t waited = 0;
    for (KivTesting::AdvanceTime(0); !run.ended && waited < 60000; waited += kStep)
        KivTesting::AdvanceTime(kStep * 1000);
    WaitForSingleObject(thread, INFINITE);
    CloseHandle(thread);
    return waited;
}

}  // namespace kivtest
