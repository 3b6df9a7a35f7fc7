#include <atomic>
#include <chrono>
#include <thread>

#include "KoTime.h"
#include "ostra.h"

namespace {

std::atomic<uint64_t> g_mock_time{~0ull};

uint64_t SystemMicroseconds() {
    using namespace std::chrono;
    return duration_cast<microseconds>(steady_clock::now().time_since_epoch()).count();
}

}  // namespace

uint64_t get_mock_time() { return g_mock_time.load(std::memory_order_relaxed); }
void set_mock_time(uint64_t microseconds) { g_mock_time.store(microseconds, std::memory_order_relaxed); }

bool checkIsTimeValid(int64_t wrap, int64_t) { return wrap >= 0; }
void setThreadAffinity() {}
void SleepMs(uint32_t milliseconds) { std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds)); }

uint64_t tick_policy::now() { return SystemMicroseconds(); }
uint64_t low_tick_policy::now() { return SystemMicroseconds(); }
uint64_t timer_policy::now() { return SystemMicroseconds(); }
