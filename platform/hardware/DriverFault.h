#pragma once

#include <cstdint>
#include <optional>

#include "KivFaults.h"

// What a test ordered for this call of an adapter's runtime: the status that it answers without doing anything.
// A runtime that is to throw, abort or hang does so in here.
std::optional<int32_t> TakeDriverFault(const char* call);
// The same for a wait, which doesn't hang for longer than its limit: then it answers `expired`.
std::optional<int32_t> TakeDriverFault(const char* call, uint32_t limit_ms, int32_t expired);

// Surrounds a call, for those who measure the engine without its runtimes.
class CDriverWork {
public:
    CDriverWork() { Tell(true); }
    CDriverWork(const CDriverWork&) = delete;
    CDriverWork& operator=(const CDriverWork&) = delete;
    ~CDriverWork() { Tell(false); }

private:
    static void Tell(bool begins) {
        if (const KivRuntimeWatch watch = KivGetRuntimeWatch()) watch(begins);
    }
};
