#pragma once

#include <ctime>

#include "AllocationCount.h"
#include "KivHardware.h"

namespace kivtest {

// Measures what the calling thread does for the engine, without what a graphics adapter's runtime does in
// between. One at a time.
class EngineMeter {
public:
    struct Work {
        double microseconds;  // of the processor's time
        double runtime_microseconds;
        uint64_t allocations;
    };

    EngineMeter() {
        s_runtime = {};
        KivTesting::WatchRuntimes([](bool begins) {
            const Point now = Point::Now();
            s_runtime = begins ? s_runtime - now : s_runtime + now;
        });
    }
    ~EngineMeter() { KivTesting::WatchRuntimes(nullptr); }

    // Since the start.
    Work Get() const {
        const Point runtime = s_runtime;
        const Point engine = Point::Now() - m_start - runtime;
        return {engine.microseconds, runtime.microseconds, engine.allocations};
    }

private:
    struct Point {
        double microseconds;
        uint64_t allocations;

        static Point Now() {
            timespec time{};
            clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
            return {static_cast<double>(time.tv_sec) * 1e6 + static_cast<double>(time.tv_nsec) / 1e3,
                    GetAllocationCount()};
        }
        Point operator+(const Point& other) const {
            return {microseconds + other.microseconds, allocations + other.allocations};
        }
        Point operator-(const Point& other) const {
            return {microseconds - other.microseconds, allocations - other.allocations};
        }
    };

    static inline thread_local Point s_runtime{};
    const Point m_start = Point::Now();
};

}  // namespace kivtest
