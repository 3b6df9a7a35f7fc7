#include "CGestureVote.h"

#include <algorithm>
#include <limits>

namespace torva {

CGestureVote::CGestureVote(uint64_t now) : m_second(now) {}

void CGestureVote::Reset() {
    m_recent.clear();
    m_counts.fill(0);
    m_most = m_reported = m_last_vote = kNone;
    m_most_count = m_repeated = 0;
}

int32_t CGestureVote::GetCode(uint32_t gesture) {
    static constexpr int32_t kCodes[] = {0, 1, 5, 6, 8, 9, 10, 1, 11, 1};
    return kCodes[gesture];
}

uint32_t CGestureVote::Vote(const float (&scores)[KivFenwaModelOutput::kGestures], uint64_t now) {
    CountPicture(now);
    uint8_t best = kNoNews;
    float score = -std::numeric_limits<float>::infinity();
    for (uint8_t i = 0; i < KivFenwaModelOutput::kGestures; ++i) {
        if (scores[i] > score) score = scores[i], best = i;
    }
    Remember(best);
    return GetMajority();
}

uint32_t CGestureVote::Decide(const float (&scores)[KivFenwaModelOutput::kGestures], uint64_t now) {
    const uint32_t vote = Vote(scores, now);
    m_repeated = vote == m_last_vote ? m_repeated + 1 : 0;
    m_last_vote = vote;
    if (vote == m_reported) return kNoNews;
    const float factor = vote == 4 || vote == 8 ? 1.75f : 1.0f;  // which are taken for others more often
    if (m_repeated >= static_cast<int32_t>(m_window * factor)) return m_reported = vote;
    if (m_reported == kNone) return kNoNews;
    return m_reported = kNone;
}

void CGestureVote::CountPicture(uint64_t now) {
    if (now - m_second >= 1000000) {
        m_window = std::max(static_cast<int32_t>(m_pictures * 0.667f), 1);
        m_pictures = 0;
        m_second = now;
    }
    ++m_pictures;
}

void CGestureVote::Remember(uint8_t gesture) {
    while (std::ssize(m_recent) >= m_window) {
        const uint8_t oldest = m_recent.front();
        m_recent.pop_front();
        --m_counts[oldest];
        if (oldest == m_most) m_most_count = m_counts[oldest];
    }
    m_recent.push_back(gesture);
    if (++m_counts[gesture] > m_most_count) {
        m_most = gesture;
        m_most_count = m_counts[gesture];
    }
}

uint32_t CGestureVote::GetMajority() const {
    const float enough = m_window * 0.33f;
    const auto ratio = [&](int32_t count) {
        return static_cast<float>(count + 1) / static_cast<float>(m_counts[0] + 1);
    };
    if (m_counts[6] > enough && ratio(m_counts[6]) > 2.0f) return 6;
    const int32_t others = m_counts[6] + m_counts[7];
    if (m_counts[0] > 0 && others > 0 && m_counts[0] + others > enough && ratio(others) > 0.05f &&
        ratio(others) < 8.0f) {
        return 0;
    }
    const bool undecided = m_most == 0 || m_most == 6 || m_most == 7;
    return !undecided && m_counts[m_most] > enough ? m_most : kNone;
}

}  // namespace torva
