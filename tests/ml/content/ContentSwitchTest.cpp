/*
 * Tests CContentSwitch, which is given the content type seen in each picture and answers with the
 * type to change to, or 0 for no wish. Type 1 is text and 2 is motion. The channel reports what it
 * really did through OnInitialType and OnSwitched, and those reports affect later wishes. Times
 * are passed in as milliseconds, so no test has to wait. One test compares the class with a plain
 * model on random input; the others pin single rules with worked times.
 */
#include <gtest/gtest.h>

#include <optional>
#include <random>

#include "CContentSwitch.h"
#include "KivTesting.h"

namespace kivtest {
namespace {

using namespace torva;

// The rules told once more: from a list of all that ever happened, looked through from its begin each time.
struct SwitchModel {
    struct Happened {
        uint64_t time;
        uint32_t type;
        bool by_channel;
    };

    // Records the detection and then works everything out again from the start, so no state is
    // carried over that could go wrong in the same way as in the class.
    bool Wants(uint32_t type, uint64_t now) {
        happened.push_back({now, type, false});
        uint64_t run_begin = now;  // of equal detections
        uint32_t run = 0;
        uint32_t coded = 0;
        uint32_t last_said = 0;
        // Only whether an entry is set is used: it tells whether the channel has ever changed to
        // that type from another one.
        std::optional<uint32_t> changes[3]{};
        uint32_t reports = 0;
        uint32_t before = 0;
        for (const Happened& it : happened) {
            if (it.by_channel) {
                if (it.type != coded) changes[it.type] = changes[it.type].value_or(0) + 1;
                coded = last_said = it.type;
                if (it.type != 0) ++reports;
                // Channel reports leave the run alone, so equal detections before and after one
                // still count together.
                continue;
            }
            if (it.type != before) run_begin = it.time, run = 0;
            before = it.type;
            ++run;
        }
        // Without thresholds two equal detections in a row are enough, even for the type that is
        // already in use.
        if (!config.has_thresholds) return run >= 2;
        if (type == last_said) return false;
        const uint32_t later = type == 1 ? config.motion_to_text : config.text_to_motion;
        // A type the channel has never changed to waits 3 s for text or 1 s for motion; after that
        // its configured threshold applies.
        if (config.alternates) return now - run_begin >= 1000 * (changes[type] ? later : type == 1 ? 3 : 1);
        const bool first = reports == (initial ? 1 : 0);  // the initial type is no change
        const uint32_t needed = first && type == 2 ? 1 : later;
        // One detection is not enough here, and a run older than 70 s no longer counts.
        return run > 1 && now - run_begin <= 70000 && now - run_begin >= 1000 * needed;
    }

    ContentSwitchConfig config;
    std::vector<Happened> happened;
    bool initial = false;
};

TEST(ContentSwitch, DecidesAsItsRulesSay) {
    for (const bool thresholds : {true, false}) {
        for (const bool alternates : {true, false}) {
            uint32_t wishes = 0;
            for (uint32_t seed = 0; seed < 40; ++seed) {
                SCOPED_TRACE(testing::Message() << thresholds << alternates << ", seed " << seed);
                std::mt19937 random(seed);
                const ContentSwitchConfig config{.has_thresholds = thresholds,
                                                 .alternates = alternates,
                                                 .motion_to_text = 1 + static_cast<uint32_t>(random() % 12),
                                                 .text_to_motion = 1 + static_cast<uint32_t>(random() % 6)};
                uint64_t now = 100000;
                CContentSwitch rules(config, now);
                // The model gets the same configuration as the class, and below the same reports
                // in the same order, so a difference can only come from the rules.
                SwitchModel model{.config = config, .happened = {}};
                uint32_t type = 1;
                uint32_t coded = 0;
                uint64_t late = 0;  // when the channel will say what it changed to; 0: it has
                uint32_t to_say = 0;
                for (int i = 0; i < 1500; ++i) {
                    // Pictures come 50 to 349 ms apart.
                    now += 50 + random() % 300;
                    if (i == 20) {
                        EXPECT_TRUE(rules.OnInitialType(1, now));
                        EXPECT_FALSE(rules.OnInitialType(2, now));  // it has begun
                        model.happened.push_back({now, 1, true});
                        model.initial = true;
                    }
                    if (late != 0 && now >= late) {
                        coded = to_say;
                        rules.OnSwitched(coded, now);
                        model.happened.push_back({now, coded, true});
                        late = 0;
                    }
                    // The true type flips between 1 and 2 about every thirty pictures, and about
                    // one detection in forty names the wrong one.
                    if (random() % 30 == 0) type = 3 - type;
                    const uint32_t seen = random() % 40 == 0 ? 3 - type : type;
                    const uint32_t wanted = rules.OnDetected(seen, now);
                    ASSERT_EQ(wanted, model.Wants(seen, now) ? seen : 0) << "detection " << i;
                    if (wanted == 0) continue;
                    ++wishes;
                    // No new reply is planned while one is on its way or when the type is already
                    // in use. One wish in four is ignored as well, so the rules also have to cope
                    // with a channel that does not follow.
                    if (late != 0 || wanted == coded || random() % 4 == 0) continue;
                    // The reply takes up to 4 s, so detections go on in the meantime and wishes
                    // can repeat.
                    late = now + random() % 4000;
                    to_say = wanted;
                }
            }
            // Without this, a class and a model that never wished for anything would agree and
            // pass.
            EXPECT_GT(wishes, 1000u);
        }
    }
}

// The first wish, in milliseconds after the first picture that showed the type. One comes every 100 ms.
TEST(ContentSwitch, WaitsAsLongAsItsThresholds) {
    // With alternates and nothing said, text waits 3 s. After {1, 2} the channel has already
    // changed to text once, so the next time takes the full 8 s.
    const struct {
        bool alternates;
        std::vector<uint32_t> said;  // by the channel before
        uint32_t seen;
        uint64_t first_wish;
    } cases[] = {
        {true, {}, 2, 1000},        {true, {}, 1, 3000},  {true, {1}, 2, 1000}, {true, {1, 2}, 1, 8000},
        {true, {1, 2, 1}, 2, 3000}, {false, {}, 2, 1000}, {false, {}, 1, 8000}, {false, {1, 2, 1}, 2, 3000},
    };
    for (const auto& it : cases) {
        SCOPED_TRACE(&it - cases);
        uint64_t now = 50000;
        CContentSwitch rules({.has_thresholds = true, .alternates = it.alternates}, now);
        for (const uint32_t type : it.said) {
            // OnInitialType accepts only the first report, so the later ones go to OnSwitched.
            if (!rules.OnInitialType(type, now)) rules.OnSwitched(type, now);
        }
        // Detections start here, and the loop gives up after 20 s so that a missing wish fails the
        // test instead of hanging it.
        const uint64_t begin = now += 500;
        while (rules.OnDetected(it.seen, now) == 0 && now < begin + 20000) now += 100;
        EXPECT_EQ(now - begin, it.first_wish);
        EXPECT_EQ(rules.OnDetected(it.seen, now + 100), it.seen);  // until the channel follows
        rules.OnSwitched(it.seen, now + 150);
        EXPECT_EQ(rules.OnDetected(it.seen, now + 200), 0u);
        // The next share knows nothing of this one.
        rules.Clear();
        const uint64_t next = now += 1000;
        while (rules.OnDetected(it.seen, now) == 0 && now < next + 20000) now += 100;
        // The waits are those of a fresh start again, whatever the channel said before.
        EXPECT_EQ(now - next, it.seen == 2 ? 1000u : it.alternates ? 3000u : 8000u);
    }
}

TEST(ContentSwitch, AnEmptyScreenIsTextAfterAWhile) {
    CContentSwitch rules({}, 10000);
    // Empty pictures count as text once 6 s have passed without content: from 10000 that is at
    // 16000, not at 15999.
    EXPECT_EQ(rules.OnDetected(0, 15999), 0u);
    EXPECT_EQ(rules.OnDetected(0, 16000), 0u);  // the first of two
    EXPECT_EQ(rules.OnDetected(0, 16100), 1u);
    EXPECT_EQ(rules.OnDetected(2, 16200), 0u);
    // This is 5999 ms after the motion at 16200, so the empty picture is ignored and the run of
    // motion goes on.
    EXPECT_EQ(rules.OnDetected(0, 22199), 0u);
    EXPECT_EQ(rules.OnDetected(2, 22200), 2u);  // nothing came in between
    rules.OnInitialType(2, 30000);
    // The report at 30000 restarts the wait. Counted from 22200, this picture would be 13.7 s
    // late, would count as text and would break the run that the next line relies on.
    EXPECT_EQ(rules.OnDetected(0, 35900), 0u);
    EXPECT_EQ(rules.OnDetected(2, 35999), 2u);
}

TEST(ContentSwitch, CountsWhatLiesBetweenChanges) {
    CContentSwitch rules({}, 0);
    const auto detect = [&](uint64_t from, int count) {
        for (int i = 0; i < count; ++i) rules.OnDetected(1, from + i);
    };
    // Three stretches follow: nine detections before the change to motion, four before the change
    // back to text, and five with no change after them.
    rules.OnInitialType(1, 1000);
    detect(1001, 9);
    rules.OnSwitched(2, 2000);
    detect(2001, 4);
    rules.OnSwitched(1, 3000);
    detect(3001, 5);
    const auto most = [&](uint64_t now) {
        const auto found = rules.GetMaxFluctuations(now);
        return std::pair(found.text_to_motion, found.motion_to_text);
    };
    EXPECT_EQ(most(4000), std::pair(9u, 4u));
    // Four of the nine are left, so the largest count for text is now the five of the last
    // stretch, which counts although no change has ended it.
    EXPECT_EQ(most(61005), std::pair(5u, 4u));  // of the nine, five are older than a minute
    // The window now starts at 2500, so the four detections from 2001 to 2004 have dropped out.
    EXPECT_EQ(most(62500), std::pair(5u, 0u));
    rules.Clear();
    EXPECT_EQ(most(4000), std::pair(0u, 0u));
}

TEST(ContentSwitch, ReadsItsToggles) {
    const KivTestScope scope;
    const zelStore::ZelConfigHelper store;
    const auto read = [&] {
        const ContentSwitchConfig it = KivReadContentToggles(store);
        return std::tuple(it.has_thresholds, it.alternates, it.motion_to_text, it.text_to_motion,
                          it.feed_interval);
    };
    EXPECT_EQ(read(), std::tuple(false, true, 8u, 3u, 100u));
    KivTesting::SetFeatureToggle(zelStore::AIDetectionMotionToTextSwitchThreshold, 12);
    KivTesting::SetFeatureToggle(zelStore::AIDetectionTextToMotionSwitchThreshold, 31);
    KivTesting::SetFeatureToggle(zelStore::AIDetectionFrameFeedInterval, 250u);
    // The stored values have no effect until the toggle for the threshold configuration is on.
    EXPECT_EQ(read(), std::tuple(false, true, 8u, 3u, 100u));
    KivTesting::SetFeatureToggle(zelStore::EnableAIDetectionSwitchThresholdConfig, true);
    KivTesting::SetFeatureToggle(zelStore::ContentAltStates, true);
    // 31 is outside the accepted range, so that threshold falls back to its default of 3, while 12
    // and 250 are taken.
    EXPECT_EQ(read(), std::tuple(true, true, 12u, 3u, 250u));
    KivTesting::SetFeatureToggle(zelStore::ContentAltStates, false);
    // 0 is not accepted either and gives the default of 8.
    KivTesting::SetFeatureToggle(zelStore::AIDetectionMotionToTextSwitchThreshold, 0);
    EXPECT_EQ(read(), std::tuple(true, false, 8u, 3u, 250u));
}

}  // namespace
}  // namespace kivtest
