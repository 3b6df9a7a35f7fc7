#pragma once

#include <array>
#include <cstdint>
#include <deque>

#include "KivFenwaModelOutput.h"

namespace torva {

// Turns the scores of single pictures into gestures that begin and end. Classes 0 and 6 look alike at times, so
// how often each is seen decides between them.
class CGestureVote {
public:
    static constexpr uint32_t kNone = 1;
    static constexpr uint32_t kNoNews = 9;

    explicit CGestureVote(uint64_t now);  // microseconds, as below
    void Reset();

    // Both count a picture. The first gives what most of the last pictures show; the second a gesture that has
    // held for long enough, kNone when it is over, and else kNoNews.
    uint32_t Vote(const float (&scores)[KivFenwaModelOutput::kGestures], uint64_t now);
    uint32_t Decide(const float (&scores)[KivFenwaModelOutput::kGestures], uint64_t now);

    static int32_t GetCode(uint32_t gesture);  // what hosts hear
    static bool IsReportable(uint32_t gesture) { return gesture != 7 && gesture != kNoNews; }

private:
    void CountPicture(uint64_t now);
    void Remember(uint8_t gesture);
    uint32_t GetMajority() const;

    // The window is two thirds of a second, as long as the last one was.
    int32_t m_window = 20;
    int32_t m_pictures = 0;  // in this second
    uint64_t m_second;

    std::deque<uint8_t> m_recent;
    std::array<int32_t, kNoNews + 1> m_counts{};  // in m_recent
    uint32_t m_most = kNone;
    int32_t m_most_count = 0;

    uint32_t m_reported = kNone;
    uint32_t m_last_vote = kNone;
    int32_t m_repeated = 0;
};

}  // namespace torva
