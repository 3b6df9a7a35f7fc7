#include "KivGestureDetector.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numeric>
#include <random>
#include <vector>

#include "KivTesting.h"

namespace kivtest {
namespace {

using namespace torva;

using Scores = std::vector<float>;

// The rules once more.
struct DetectorModel {
    std::vector<uint32_t> reports;
    std::vector<uint32_t> history;
    int64_t last = 0;
    uint32_t accepted = 0;
    bool seen = false;

    void None() { reports.push_back(1); }
    void NoneIfLate() {
        if (accepted >= 3) None(), accepted = 0;
    }
    void Add(const Scores& scores, int64_t ms) {
        if (ms - last < 500) return;
        last = ms;
        ++accepted;
        const uint32_t best = std::ranges::max_element(scores) - scores.begin();
        double sum = 0;
        for (const float score : scores) sum += std::exp(score);
        const bool gesture = best == 0 || best == 5 || best == 6 || best == 8;
        if (gesture && std::exp(scores[best]) / sum > 0.7) {
            seen = true;
            Confirm(best);
        } else if (accepted >= 3) {
            if (seen) None();
            seen = false;
            accepted = 0;
        }
    }
    void Confirm(uint32_t gesture) {
        if (history.empty()) {
            history.push_back(gesture);
            NoneIfLate();
        } else if (history.size() < 2) {
            NoneIfLate();
            if (gesture == history[0])
                history.push_back(gesture);
            else
                history.clear();
        } else {
            const bool same = gesture == history[0];
            history.clear();
            if (same)
                reports.push_back(gesture), accepted = 0;
            else
                NoneIfLate();
        }
    }
};

class GestureDetectorTest : public testing::Test {
protected:
    GestureDetectorTest() { KivTesting::SetTime(m_ms * 1000); }

    KivGestureDetector MakeDetector(uint32_t interval) {
        return KivGestureDetector(
            interval,
            [this](const uint8_t* picture, float(&scores)[kKivGestures]) {
                EXPECT_EQ(picture, &m_picture);
                ++m_inferences;
                if (m_scores.empty()) return false;
                std::ranges::copy(m_scores, scores);
                return true;
            },
            [this](uint32_t gesture) { m_reports.push_back(gesture); });
    }
    void Advance(uint32_t ms) {
        m_ms += ms;
        KivTesting::AdvanceTime(ms * 1000);
    }
    void Score(int gesture, float score = 6) {
        m_scores.assign(9, 0);
        m_scores[gesture] = score;
    }

    const KivTestScope m_scope;
    int64_t m_ms = 10000;
    const uint8_t m_picture = 0;
    Scores m_scores;
    int m_inferences = 0;
    std::vector<uint32_t> m_reports;
};

TEST_F(GestureDetectorTest, ReportsFollowTheRulesAtEveryRate) {
    std::minstd_rand random(5);
    for (const int rate : {6, 15, 30}) {
        SCOPED_TRACE(rate);
        KivGestureDetector detector = MakeDetector(1);
        DetectorModel model;
        m_reports.clear();
        int gesture = 1;
        for (int i = 0; i < 300 * rate; ++i) {
            if (random() % (4 * rate) == 0) gesture = random() % 9;
            Score(random() % 6 ? gesture : random() % 9, 1 + random() % 40 / 10.0f);
            model.Add(m_scores, m_ms);
            detector.Detect(&m_picture);
            ASSERT_EQ(m_reports, model.reports) << "picture " << i;
            Advance(1000 / rate);
        }
        EXPECT_GT(std::ranges::count_if(m_reports, [](uint32_t report) { return report != 1; }), 10);
    }
}

TEST_F(GestureDetectorTest, AFailingModelIsAskedAgain) {
    KivGestureDetector detector = MakeDetector(1);
    for (int i = 0; i < 3; ++i) detector.Detect(&m_picture), Advance(500);
    Score(5);
    for (int i = 0; i < 3; ++i) detector.Detect(&m_picture), Advance(i ? 500 : 499);  // the second is too early
    EXPECT_EQ(m_reports, std::vector<uint32_t>());
    detector.Detect(&m_picture);
    EXPECT_EQ(m_reports, std::vector<uint32_t>{5});
    EXPECT_EQ(m_inferences, 7);
}

TEST_F(GestureDetectorTest, EverythingIsReportedOnRequest) {
    KivGestureDetector detector = MakeDetector(5);
    detector.SetReportAll(true);
    for (int i = 0; i < 15; ++i) {
        Score(i < 9 ? 7 : 1, 0.1f);
        detector.Detect(&m_picture);
    }
    EXPECT_EQ(m_inferences, 3);
    EXPECT_EQ(m_reports, (std::vector<uint32_t>{7, 1, 1}));
}

}  // namespace
}  // namespace kivtest
