#pragma once

#include <cstdint>
#include <mutex>

namespace torva {

// How many pictures get an effect, and how long that takes. For any thread.
class CPortraitStatistics {
public:
    struct Times {  // ms
        uint64_t mask = 0;
        uint64_t blur = 0;
        uint64_t blend = 0;
    };
    struct Report {
        uint32_t pictures = 0;  // since the last Clear
        uint32_t mean_ms = 0;   // both of the last ten seconds that were full
        float rate = 0;
    };

    void Count(uint64_t started, const Times& times);  // ms, by KivNowMs
    void EndWindow();                                  // no picture gets an effect now
    void Clear();
    Report Get() const;

private:
    struct Window {
        uint64_t began = 0;  // ms; 0: not yet
        uint32_t pictures = 0;
        uint64_t sum = 0;
        uint64_t longest = 0;
        Times times;
    };

    void Finish(uint64_t elapsed);

    mutable std::mutex m_mutex;  // guards the rest
    Window m_window;
    Report m_report;
};

}  // namespace torva
