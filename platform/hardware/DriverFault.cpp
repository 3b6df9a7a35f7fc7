/*
 * Carries out the faults that tests order for runtime calls: it throws, aborts, hangs or answers a
 * status. Both public functions end in TakeFault and differ in how long a hang may last.
 */
#include "DriverFault.h"

#include <cstdlib>
#include <stdexcept>

#include "KivFaults.h"
#include "KivHardware.h"
#include "KoTimedWait.h"

namespace {

constexpr uint64_t kForever = UINT64_MAX;

// False: the time is over.
bool Hang(uint64_t microseconds) {
    KivHangs& hangs = KivGetHangs();
    std::unique_lock lock(hangs.lock);
    ++hangs.waiting;
    // Compares with the count at the start, so an end ordered earlier doesn't release this hang.
    const bool ended = KoTimedWait(hangs.changed, lock, microseconds,
                                   [&hangs, before = hangs.ended] { return hangs.ended != before; });
    --hangs.waiting;
    // Wakes those who wait for `waiting` to change.
    hangs.changed.notify_all();
    return ended;
}

std::optional<int32_t> TakeFault(const char* call, uint64_t limit, int32_t expired) {
    const uint32_t fault = KivTakeFault(call);
    switch (fault) {
        case 0:
            return {};
        case KivTesting::kRuntimeThrows:
            throw std::runtime_error(call);
        case KivTesting::kRuntimeAborts:
            std::abort();
        case KivTesting::kRuntimeHangs:
            // A hang that was ended gives nothing, so the caller goes on as if there had been no
            // fault.
            return Hang(limit) ? std::nullopt : std::optional(expired);
        case KivTesting::kRuntimeOnlyAnswers:
            return 0;
        default:
            return static_cast<int32_t>(fault);
    }
}

}  // namespace

std::optional<int32_t> TakeDriverFault(const char* call) {
    return TakeFault(call, kForever, 0);
}

std::optional<int32_t> TakeDriverFault(const char* call, uint32_t limit_ms, int32_t expired) {
    // Widened before multiplying, since limits above 4294967 ms would overflow 32 bits.
    return TakeFault(call, uint64_t{limit_ms} * 1000, expired);
}
