#pragma once

#include <chrono>
#include <cstdint>

// The clock of the library's statistics.
inline int64_t GetMicroseconds() {
    using namespace std::chrono;
    return duration_cast<microseconds>(steady_clock::now().time_since_epoch()).count();
}
