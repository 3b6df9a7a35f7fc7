#pragma once

#include <ctime>
#include <optional>

#include "AllocationCount.h"
#include "KivHardware.h"

namespace kivtest {

// Measures what the calling thread does for the engine, and what those do that work for it with a graphics
// adapter's runtime, but not the runtime itself. One at a time.
class EngineMeter {
public:
    struct Work {
        double microseconds;  // of the processor's time
        double runtime_microseconds;
        uint64_t allocations;
    };

    // The runtimes stay watched, so that the next meter knows what their threads have done before.
    EngineMeter() {
        s_runtime = s_between = {};
        KivTesting::WatchRuntimes([](bool begins) {
            thread_local std::optional<Point> last;  // where the thread's last call began or ended
            const Point now = Point::Now();
            Point& work = begins ? s_between : s_runtime;
            if (last) work = work + (now - *last);
            last = now;
        });
    }

    // Since the start.
    Work Get() const {
        const Point engine = Point::Now() - m_start + s_between;
        return {engine.microseconds, s_runtime.microseconds, engine.allocations};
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

    // Of the runtimes' threads: in their calls, and between them.
    static inline Point s_runtime{};
    static inline Point s_between{};
    const Point m_start = Point::Now();
};

}  // namespace kivtest
