#include <algorithm>
#include <map>
#include <optional>
#include <random>

#include "EffectsSession.h"

namespace kivtest {
namespace {

// The rules of the vote once more, on whole lists.
class VoteModel {
public:
    explicit VoteModel(double now) : m_second(now) {}

    std::optional<int> Add(int best, double now, bool all) {
        if (now - m_second >= 1) {
            m_window = std::max(int(m_in_second * 0.667f), 1);
            m_in_second = 0;
            m_second = now;
        }
        ++m_in_second;
        const int vote = Vote(best);
        const std::map<int, int> codes{{0, 0}, {1, 1},  {2, 5}, {3, 6}, {4, 8},
                                       {5, 9}, {6, 10}, {7, 1}, {8, 11}};
        if (all) return codes.at(vote);
        m_same = vote == m_before ? m_same + 1 : 0;
        m_before = vote;
        if (vote == m_shown) return {};
        if (m_same >= int(m_window * (vote == 4 || vote == 8 ? 1.75f : 1.0f))) return codes.at(m_shown = vote);
        if (m_shown == 1) return {};
        return codes.at(m_shown = 1);
    }

private:
    int Count(int gesture) const { return std::ranges::count(m_list, gesture); }
    int Vote(int best) {
        while (int(m_list.size()) >= m_window) {
            const int gone = m_list[0];
            m_list.erase(m_list.begin());
            if (gone == m_leader) m_leader_count = Count(gone);
        }
        m_list.push_back(best);
        if (Count(best) > m_leader_count) m_leader = best, m_leader_count = Count(best);
        const float enough = m_window * 0.33f;
        const int zero = Count(0), six = Count(6), seven = Count(7);
        if (six > enough && (six + 1.0f) / (zero + 1.0f) > 2) return 6;
        const float ratio = (six + seven + 1.0f) / (zero + 1.0f);
        if (zero && six + seven && zero + six + seven > enough && ratio > 0.05f && ratio < 8) return 0;
        if (m_leader == 0 || m_leader == 6 || m_leader == 7) return 1;
        return Count(m_leader) > enough ? m_leader : 1;
    }

    int m_window = 20, m_in_second = 0;
    double m_second;
    std::vector<int> m_list;
    int m_leader = 1, m_leader_count = 0, m_shown = 1, m_before = 1, m_same = 0;
};

class GestureVoteTest : public EffectsSession {
protected:
    void Score(int gesture) {
        std::ranges::fill(m_output->gestureScores, 0.1f);
        m_output->gestureScores[gesture] = 0.9f;
    }
};

TEST_F(GestureVoteTest, ReportsFollowTheRulesAtEveryRate) {
    std::minstd_rand random(3);
    for (const int rate : {6, 15, 30}) {
        for (const bool all : {false, true}) {
            SCOPED_TRACE(std::to_string(rate) + (all ? " all" : ""));
            m_node = std::make_unique<CKivFenwaPostNode>(
                [this](std::function<void()> call) { m_posted.push_back(std::move(call)); });
            m_node->SetSink(this);
            m_node->SetReportAll(all);
            m_node->SetGestureMode(true);
            VoteModel model(m_now / 1e6);
            std::vector<std::string> expected, reports;
            int gesture = 1;
            for (int i = 0; i < 90 * rate; ++i) {
                if (random() % (3 * rate) == 0) gesture = random() % 9;  // held for three seconds or so
                const int seen = random() % 4 ? gesture : random() % 9;
                Score(seen);
                const auto code = model.Add(seen, m_now / 1e6, all);
                if (code) expected.push_back("gesture " + std::to_string(*code));
                EXPECT_EQ(m_node->Process(*m_output), ZEL_S_OK);
                std::ranges::copy(TakeReports(), std::back_inserter(reports));
                ASSERT_EQ(reports, expected) << "picture " << i;
                Advance(1000 / rate);
            }
            EXPECT_GT(reports.size(), 20u);
        }
    }
}

TEST_F(GestureVoteTest, AGestureIsReportedOnceItHasHeld) {
    const struct { int gesture, code, pictures; } held[]{{2, 5, 27}, {8, 11, 42}};
    for (const auto& [gesture, code, pictures] : held) {
        m_node->SetGestureMode(true);
        Advance(1000);
        Score(1);
        for (int i = 0; i < 61; ++i) m_node->Process(*m_output), Advance(33);
        m_node->SetGestureMode(false);  // forgets what it has seen, but not how fast pictures come
        m_node->Process(*m_output);
        m_node->SetGestureMode(true);
        EXPECT_EQ(TakeReports(), std::vector<std::string>());
        Score(gesture);
        int shown = 0;
        while (m_posted.empty() && shown < 100) m_node->Process(*m_output), Advance(33), ++shown;
        EXPECT_NEAR(shown, pictures, 1);
        Score(1);
        for (int i = 0; i < 60; ++i) m_node->Process(*m_output), Advance(33);
        EXPECT_EQ(TakeReports(), (std::vector<std::string>{"gesture " + std::to_string(code), "gesture 1"}));
    }
    m_node->SetSink(nullptr);
    EXPECT_EQ(m_node->Process(*m_output), ZEL_E_FAIL);
}

TEST_F(GestureVoteTest, NothingIsReportedAfterTheEnd) {
    m_node->SetGestureMode(true);
    m_node->SetReportAll(true);
    m_node->Process(*m_output);
    EXPECT_EQ(m_posted.size(), 1u);
    m_node.reset();
    EXPECT_EQ(TakeReports(), std::vector<std::string>());
}

}  // namespace
}  // namespace kivtest
