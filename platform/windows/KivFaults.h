#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <mutex>

// Failures that tests order from the stand-ins. A stand-in asks at the head of a call:
//     if (const uint32_t fault = KivTakeFault("zel_load_library_s")) ...
// and then fails as the real call would; the code is its result or last error where it has one.
uint32_t KivTakeFault(const char* call);  // 0: none is ordered

void KivOrderFault(const char* call, uint32_t code, uint32_t count);
void KivClearFaults();

// Calls that hang, as a test ordered, wait here. Clearing the faults ends them too.
struct KivHangs {
    std::mutex lock;
    std::condition_variable changed;
    uint32_t ended = 0;    // how often; guarded by the lock
    uint32_t waiting = 0;  // calls; guarded by the lock
};
KivHangs& KivGetHangs();
void KivEndHangs();  // returns when all have left

// Who measures the engine hears when a thread begins to work for an adapter's runtime, and when it ends. Null:
// nobody.
using KivRuntimeWatch = void (*)(bool begins);
std::atomic<KivRuntimeWatch>& KivGetRuntimeWatch();
