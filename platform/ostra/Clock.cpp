#include <chrono>
#include <thread>

#include "KoTime.h"
#include "KoTimedWait.h"

namespace {

template <class Clock>
uint64_t Count() {
    return std::chrono::duration_cast<std::chrono::microseconds>(Clock::now().time_since_epoch()).count();
}

}  // namespace

uint64_t tick_policy::now() {
    return Count<std::chrono::steady_clock>();
}
uint64_t low_tick_policy::now() {
    return Count<std::chrono::steady_clock>();
}
uint64_t timer_policy::now() {
    return Count<std::chrono::steady_clock>();
}

CKoTimeValue CKoTimeValue::GetTimeOfDay() {
    const uint64_t mock = get_mock_time();
    return FromMicroseconds(mock != UINT64_MAX ? mock : Count<std::chrono::system_clock>());
}

// A clock that wrapped was close to its end before; one that was not has been set back.
bool checkIsTimeValid(int64_t wrap, int64_t units_per_second) {
    constexpr int64_t kDay = 86400;
    return wrap >= 0 && wrap / units_per_second < kDay;
}
void setThreadAffinity() {}

// Runs by the real clock always: callers look again after it and must get on while a test holds the time.
void SleepMs(uint32_t milliseconds) {
    std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
}
