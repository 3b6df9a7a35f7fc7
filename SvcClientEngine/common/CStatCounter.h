#pragma once

#include <atomic>
#include <cstdint>

namespace torva {

// Turns counted events into a rate. One thread adds, another computes, any may read the rates.
class CStatCounter {
public:
    // Back to the start; only the interval stays.
    void Reset();
    void Start() { m_counting = true; }
    void Stop() { m_counting = false; }
    // From events per millisecond to the unit of the rates.
    void SetScale(float scale) { m_scale = scale; }
    // The rates are computed anew when more than this has passed.
    void SetInterval(uint32_t milliseconds) { m_interval = milliseconds; }

    void Add(int32_t count);
    // True when there are new rates.
    bool Update();
    float GetCurrentRate() const { return m_current_rate; }  // over the last interval
    float GetAverageRate() const { return m_average_rate; }  // since the first event
    uint64_t GetTotal() const { return m_total; }

private:
    std::atomic<uint32_t> m_interval{0};
    std::atomic<bool> m_counting{false};
    std::atomic<bool> m_started{false};  // set behind the times of the first event
    std::atomic<float> m_scale{1.0f};
    std::atomic<float> m_current_rate{0};
    std::atomic<float> m_average_rate{0};
    std::atomic<uint32_t> m_start_time{0};  // milliseconds
    std::atomic<uint32_t> m_last_time{0};
    std::atomic<uint64_t> m_last_total{0};
    std::atomic<uint64_t> m_total{0};
};

}  // namespace torva
