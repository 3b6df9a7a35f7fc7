/*
 * Runs the detection engine with scripted models and a clock that most tests set themselves.
 * Pictures go in on the test's thread, the models answer on another one, and the engine's callback
 * notes which type it wishes the channel to change to. The channel's side is played through the
 * config store, whose values tell the engine when a share begins, changes or ends. The tests check
 * when wishes come, how many pictures reach the models, what is forgotten between shares, and how
 * an engine ends while work is under way. Answers are complete only after AdvanceTime, so results
 * are read after it.
 */
#include <gtest/gtest.h>

#include <array>
#include <latch>
#include <thread>

#include "CKivAIBasedContentDetectionWrapper.h"
#include "KivTesting.h"
#include "ScriptedModels.h"

namespace kivtest {
namespace {

using Engine = CKivAIBasedContentDetectionWrapper;
using zelStore::ZelConfigHelper;

// Settles the store after the change, so that the pictures shown next meet an engine that has
// already heard of it.
void Tell(const char* key, uint32_t value) {
    KivTesting::SetConfig(key, value, 6);
    KivTesting::SettleConfig();
}

// Holds what the models and the callback share with a test. The engine belongs to the test itself,
// so it ends before these members do.
class ContentEngine : public testing::Test {
protected:
    // KivTesting counts in microseconds and m_now in milliseconds, hence the factor of 1000
    // wherever one sets the other.
    ContentEngine() { KivTesting::SetTime(m_now * 1000); }

    KivPtr<Engine> MakeEngine() {
        KivPtr<Engine> engine(new Engine(
            [this](uint32_t type) {
                // In Show, m_now stands still until the answers are through, so a wish carries the
                // time at which its picture was shown.
                m_wishes.push_back({m_now, type});
            },
            0, m_models));
        engine->FollowStore();
        EXPECT_EQ(engine->Init(), ZEL_S_OK);
        return engine;
    }
    // Shows pictures for so long; those that the models got are through at each one's end.
    void Show(Engine& engine, uint32_t ms, uint32_t step = 33) {
        // The end is fixed before the first picture, and a started step counts in full: 2000 ms in
        // steps of 33 are 61 pictures and move m_now by 2013.
        for (const uint64_t end = m_now + ms; m_now < end; m_now += step) {
            EXPECT_EQ(engine.ContentAIDetection(m_screen.Get()), ZEL_S_OK);
            KivTesting::AdvanceTime(step * 1000);
        }
    }

    KivTestScope m_scope;
    uint64_t m_now = 100000;  // ms
    std::shared_ptr<ScriptedModels> m_models = std::make_shared<ScriptedModels>();
    KivPtr<IKivVideoSample> m_screen = MakeShared(640, 360);
    std::vector<std::pair<uint64_t, uint32_t>> m_wishes;  // when, and for what
};

// Follows one share from text to motion and back to wanting text, then a second share. Each part
// builds on what the engine was told and saw before.
TEST_F(ContentEngine, AsksForWhatItSawLongEnough) {
    KivTesting::SetFeatureToggle(zelStore::EnableAIDetectionSwitchThresholdConfig, true);
    m_models->content = [](const ModelPicture&) { return AnswerWithAll(2); };
    const KivPtr<Engine> engine = MakeEngine();
    EXPECT_TRUE(engine->IsSwitchThresholdConfigEnabled());
    // The channel starts with text while the models see motion, so the engine has something to ask
    // for.
    Tell("VideoContentDetectionTypeInit", 1);
    const uint64_t begin = m_now;
    Show(*engine, 2000);
    ASSERT_FALSE(m_wishes.empty());
    EXPECT_EQ(m_wishes[0].second, 2u);
    // Motion must last about a second before the first wish.
    EXPECT_GE(m_wishes[0].first, begin + 1000);
    EXPECT_LT(m_wishes[0].first, begin + 1400);
    EXPECT_GT(m_wishes.size(), 2u);  // until the channel follows
    // Now the channel has what the engine sees, and the wishes stop.
    Tell("VideoContentDetectionTypeSwitch", 2);
    m_wishes.clear();
    Show(*engine, 5000);
    EXPECT_TRUE(m_wishes.empty());

    m_models->content = [](const ModelPicture&) { return AnswerWithAll(0); };
    const uint64_t page = m_now;
    Show(*engine, 9000);
    ASSERT_FALSE(m_wishes.empty());
    EXPECT_EQ(m_wishes[0].second, 1u);
    // Going back to text after a change takes about eight seconds, far longer than the one second
    // for motion.
    EXPECT_NEAR(static_cast<double>(m_wishes[0].first - page), 8100, 300);

    // Readers get 24 bytes: changes, seconds and detections between changes, into motion and into text.
    const auto read = [] {
        std::array<uint32_t, 6> figures{};
        EXPECT_TRUE(KivTesting::GetConfig("Metrics_videoslide_content_detection", 2)
                        .CopyBufferTo(figures.data(), sizeof(figures)));
        return figures;
    };
    // The share spent 61 steps of 33 ms, 2013 ms, in text and then 152 + 273 steps, 14025 ms, in
    // motion: 2 and 14 seconds. At about six detections a second that makes 12 before the change
    // to motion and 84 since. The 84 are counted although the channel was never told to change to
    // text.
    const std::array<uint32_t, 6> figures = read();
    EXPECT_EQ(figures[0], 1u);
    EXPECT_EQ(figures[1], 14u);
    EXPECT_NEAR(figures[2], 12, 2);
    EXPECT_EQ(figures[3], 0u);
    EXPECT_EQ(figures[4], 2u);
    EXPECT_NEAR(figures[5], 84, 6);

    // A new share begins with what it is told, and text needs three seconds again.
    Tell("VideoContentDetectionEnd", 0);
    Tell("VideoContentDetectionTypeInit", 2);
    KivTesting::AdvanceTime(5000000);
    // AdvanceTime doesn't touch m_now, so it is moved by hand to keep both clocks together.
    m_now += 5000;
    EXPECT_EQ(read(), (std::array<uint32_t, 6>{}));  // nothing was shown yet
    m_wishes.clear();
    const uint64_t next = m_now;
    Show(*engine, 4000);
    ASSERT_FALSE(m_wishes.empty());
    // About three seconds instead of eight: the change in the share before no longer counts.
    EXPECT_NEAR(static_cast<double>(m_wishes[0].first - next), 3100, 300);
    EXPECT_FALSE(engine->IsSilent());
}

// Without the thresholds the engine asks at once and saves work by pausing instead.
TEST_F(ContentEngine, LeavesTheWaitingToOthersWithoutThresholds) {
    m_models->content = [](const ModelPicture&) { return AnswerWithAll(2); };
    const KivPtr<Engine> engine = MakeEngine();
    EXPECT_FALSE(engine->IsSwitchThresholdConfigEnabled());
    Show(*engine, 330);
    // Six at once, the second of which is enough; then none for the rest of 1.5 s.
    EXPECT_EQ(m_models->TakeAsked().size(), 6u);
    // The first answer isn't enough; each of the other five brings a wish.
    EXPECT_EQ(m_wishes.size(), 5u);
    // 36 pictures, the last of them 1485 ms after the first of the share, still within the pause.
    // The next one comes at 1518 ms and is looked at.
    Show(*engine, 1188);
    EXPECT_TRUE(m_models->TakeAsked().empty());
    Show(*engine, 33);
    EXPECT_EQ(m_models->TakeAsked().size(), 1u);
    Show(*engine, 660);
    // Empties the list, so that the next count holds pictures of the new share alone.
    m_models->TakeAsked();
    Tell("VideoContentDetectionEnd", 0);  // the next share doesn't wait for this one's time
    Show(*engine, 33);
    EXPECT_EQ(m_models->TakeAsked().size(), 1u);
}

// Changes are decided by the time that a host's test sets.
TEST_F(ContentEngine, TakesTheHostsTime) {
    KivTesting::SetFeatureToggle(zelStore::EnableAIDetectionSwitchThresholdConfig, true);
    m_models->content = [](const ModelPicture&) { return AnswerWithAll(2); };
    const KivPtr<Engine> engine = MakeEngine();
    // This time stands still at 7000 while the other clock runs on for three seconds, so no wish
    // may come. Setting it to 8000 makes the one second that motion needs.
    KivTesting::SetConfig("UTConfigTimeNowInMs", 7000u, 12);
    Show(*engine, 3000);
    EXPECT_TRUE(m_wishes.empty());
    KivTesting::SetConfig("UTConfigTimeNowInMs", 8000u, 12);
    Show(*engine, 200);
    EXPECT_FALSE(m_wishes.empty());
}

TEST_F(ContentEngine, HearsOfItsOwnCallOnly) {
    KivTesting::SetFeatureToggle(zelStore::EnableAIDetectionSwitchThresholdConfig, true);
    m_models->content = [](const ModelPicture&) { return AnswerWithAll(2); };
    const KivPtr<Engine> engine(new Engine(
        [this](uint32_t type) {
            m_wishes.push_back({m_now, type});
        },
        7, m_models));
    engine->FollowStore();
    ASSERT_EQ(engine->Init(), ZEL_S_OK);
    ZelConfigHelper channel;
    // The foreign call goes first. Its change isn't heard and the wishes go on; the engine's own
    // call then stops them. The other way round, the engine would already be content and the
    // foreign call would prove nothing.
    for (const uint32_t call : {8u, 7u}) {
        channel.SetCallId(call);
        channel.SetZelConfig("VideoContentDetectionTypeSwitch", 2, 6, true, false);
        KivTesting::SettleConfig();
        // Drops the wishes of the round before, which would hide that none came in this one.
        m_wishes.clear();
        Show(*engine, 2000);
        EXPECT_EQ(m_wishes.empty(), call == 7);
    }
}

TEST_F(ContentEngine, FeedsNoMoreThanTheModelsNeed) {
    KivTesting::SetFeatureToggle(zelStore::EnableAIDetectionSwitchThresholdConfig, true);
    std::vector<uint64_t> asked;
    m_models->content = [&](const ModelPicture&) {
        asked.push_back(m_now);
        return AnswerWithAll(0);
    };
    const KivPtr<Engine> engine = MakeEngine();
    // 250 pictures are offered, one every 20 ms, and about 30 get to the models.
    Show(*engine, 5000, 20);
    EXPECT_NEAR(static_cast<double>(asked.size()), 30, 2);
    // Starts at 3 because each picture is compared with the one three before it. Three in 500 ms
    // are six a second, which gives the 30 in five seconds.
    for (size_t i = 3; i < asked.size(); ++i) {
        EXPECT_GE(asked[i] - asked[i - 1], 100u);
        EXPECT_GE(asked[i] - asked[i - 3], 500u);
    }
}

TEST_F(ContentEngine, TakesSharedPicturesOnly) {
    const KivPtr<Engine> engine = MakeEngine();
    EXPECT_EQ(engine->ContentAIDetection(nullptr), ZEL_E_INVALIDARG);
    EXPECT_EQ(engine->ScreenRoIDetection(nullptr), ZEL_E_INVALIDARG);
    const KivPtr<IKivVideoSampleAllocator> pool = MakeAllocator();
    const KivVideoFormat format{.video_type = zel::ZelBGRA32, .width = 64, .height = 64};
    KivPtr<IKivVideoSample> packed;
    ASSERT_EQ(pool->GetSample(&format, packed.Out(), false), ZEL_S_OK);
    // This sample is refused in the same way as a null pointer, by both kinds of detection.
    EXPECT_EQ(engine->ContentAIDetection(packed.Get()), ZEL_E_INVALIDARG);
    EXPECT_EQ(engine->ScreenRoIDetection(packed.Get()), ZEL_E_INVALIDARG);

    void* found = nullptr;
    EXPECT_EQ(engine->QueryInterface(IKivVideoSample::kIid, &found), ZEL_E_NOINTERFACE);
    EXPECT_EQ(KivQuery<IKivAIBasedContentDetectionEngine>(engine.Get()), engine);

    m_models->starts = false;
    const KivPtr<Engine> late(new Engine({}, 0, m_models));
    EXPECT_EQ(late->Init(), ZEL_E_FAIL);
    // Without models each picture for the content type is refused, not just the first, while a
    // picture for the region is still accepted.
    for (int i = 0; i < 4; ++i) EXPECT_EQ(late->ContentAIDetection(m_screen.Get()), ZEL_E_PLATFORM);
    EXPECT_EQ(late->ScreenRoIDetection(m_screen.Get()), ZEL_S_OK);
    m_models->starts = true;  // the host may try again
    EXPECT_EQ(late->Init(), ZEL_S_OK);
    EXPECT_EQ(late->ContentAIDetection(m_screen.Get()), ZEL_S_OK);
    EXPECT_EQ(late->ScreenRoIDetection(m_screen.Get()), ZEL_S_OK);
    KivTesting::AdvanceTime(0);
    // One picture of each kind, both from after the second Init; those shown before it never
    // reached the models.
    EXPECT_EQ(m_models->TakeAsked().size(), 2u);
}

TEST_F(ContentEngine, FindsWhereThingsHappen) {
    // The 1280x720 screen arrives scaled by 0.4, so the box of 256x144 stands for 640x360 on the
    // screen. The box of category 4 fills the whole picture and must not widen the region.
    m_models->regions = [](const ModelPicture& picture) {
        EXPECT_EQ(picture.size, (KivPictureSize{512, 288}));
        return AnswerWith({{0, 0, 256, 144, 0.5f, 3}, {0, 0, 512, 288, 0.5f, 4}});
    };
    const KivPtr<Engine> engine = MakeEngine();
    const KivPtr<IKivVideoSample> screen = MakeShared(1280, 720);
    // 100 pictures at 20 ms cover two seconds, in which just the first is looked at. One sighting
    // gives no region yet; the picture at 2000 ms is the second sighting and confirms it.
    for (int i = 0; i < 100; ++i) {
        EXPECT_EQ(engine->GetScreenRoI(), KivRect{}) << i;
        EXPECT_EQ(engine->ScreenRoIDetection(screen.Get()), ZEL_S_OK);
        KivTesting::AdvanceTime(20000);
    }
    EXPECT_EQ(m_models->TakeAsked().size(), 1u);
    engine->ScreenRoIDetection(screen.Get());
    KivTesting::AdvanceTime(0);
    EXPECT_EQ(m_models->TakeAsked().size(), 1u);
    EXPECT_EQ(engine->GetScreenRoI(), (KivRect{0, 0, 640, 360}));
}

// However many pictures come, three wait for models that don't answer, and later ones are tried again.
TEST_F(ContentEngine, SilentModelsKeepThreePictures) {
    // Holds the models' thread in its first picture until the test lets it go.
    std::latch answer(1);
    m_models->content = [&](const ModelPicture&) {
        answer.wait();
        return std::string();
    };
    const KivPtr<Engine> engine = MakeEngine();
    for (int i = 0; i < 200; ++i) {
        // 300 ms apart, the pictures are far enough from each other that the usual spacing can't
        // be what keeps them from the models. The clock is set and not advanced, since no answer
        // can get through while the latch is closed.
        KivTesting::SetTime((m_now += 300) * 1000);
        EXPECT_EQ(engine->ContentAIDetection(m_screen.Get()), ZEL_S_OK);
    }
    EXPECT_TRUE(engine->IsSilent());
    answer.count_down();
    KivTesting::AdvanceTime(0);
    EXPECT_EQ(m_models->TakeAsked().size(), 3u);
    // The clock stands still during these nine pictures and the one in Show after them, yet that
    // tenth one gets to the models. After a silence it takes more pictures, not more time.
    for (int i = 0; i < 9; ++i) engine->ContentAIDetection(m_screen.Get());
    KivTesting::AdvanceTime(0);
    EXPECT_TRUE(m_models->TakeAsked().empty());
    Show(*engine, 33);
    EXPECT_EQ(m_models->TakeAsked().size(), 1u);
}

// Three pictures of one share are still with the models when the next share begins. Their answers
// arrive late and say motion, which must not count against a channel that has just been told text.
TEST_F(ContentEngine, EachShareIsJudgedByItsOwnPictures) {
    std::latch answer(1);
    m_models->content = [&](const ModelPicture&) {
        answer.wait();
        return AnswerWithAll(2);
    };
    const KivPtr<Engine> engine = MakeEngine();
    for (int i = 0; i < 3; ++i) engine->ContentAIDetection(m_screen.Get());
    Tell("VideoContentDetectionEnd", 0);
    Tell("VideoContentDetectionTypeInit", 1);
    answer.count_down();
    KivTesting::AdvanceTime(0);
    EXPECT_EQ(m_models->TakeAsked().size(), 3u);
    EXPECT_TRUE(m_wishes.empty());
    Show(*engine, 66);
    // Two pictures give one wish, since the first answer of a share isn't enough. Had the late
    // answers counted, both would have brought one.
    EXPECT_EQ(m_wishes.size(), 1u);
}

TEST_F(ContentEngine, TellsWhatPicturesCost) {
    KivTesting::SetFeatureToggle(zelStore::EnableAIDetectionSwitchThresholdConfig, true);
    m_models->content = [&](const ModelPicture&) {
        // The models move the clock themselves, so that each picture seems to take them 30 ms.
        KivTesting::SetTime((m_now += 30) * 1000);
        return AnswerWithAll(0);
    };
    const KivPtr<Engine> engine = MakeEngine();
    uint32_t mean = 0;
    // The mean may stay 0 for a while because of the cheap pictures of other tests, so pictures
    // are added until it shows, 200 at most.
    for (int i = 0; i < 200 && mean == 0; ++i) {
        KivTesting::SetTime((m_now += 500) * 1000);
        engine->ContentAIDetection(m_screen.Get());
        KivTesting::AdvanceTime(0);
        mean = engine->GetMeanDetectionMs();
    }
    // A third of the mean over the process, where other tests had pictures that cost nothing.
    EXPECT_GT(mean, 0u);
    EXPECT_LE(mean, 10u);
}

// Answers, events of the channel and readers of the figures go on while engines end, at any moment.
TEST_F(ContentEngine, EndsWhileOthersUseIt) {
    KivTesting::Reset();  // by the real clock
    KivTesting::KeepLog(-1);
    // The category comes from the picture's first byte, so the answer is one of 0, 1 and 2.
    m_models->content = [](const ModelPicture& picture) { return AnswerWithAll(picture.bytes[0] % 3); };
    m_models->regions = m_models->content;
    const KivPtr<IKivVideoSample> strip = MakeShared(512, 16);  // quickly scaled
    std::atomic<bool> ended{false};
    std::thread channel([&] {
        ZelConfigHelper store;
        // The key changes with each step and the value with each third one, so nine steps cover
        // all pairs of the three keys and the values 0 to 2.
        for (uint32_t i = 0; !ended; ++i) {
            constexpr const char* kKeys[]{"VideoContentDetectionTypeInit", "VideoContentDetectionTypeSwitch",
                                          "VideoContentDetectionEnd"};
            store.SetZelConfig(kKeys[i % 3], ConfigData(i / 3 % 3), 6, true, false);
            if (i % 30 == 0) KivTesting::SettleConfig();
        }
    });
    std::thread reader([&] {
        ZelConfigHelper store;
        while (!ended) store.GetZelConfig("Metrics_videoslide_content_detection", 2);
    });
    // Stands for a host object that the callback points to without owning it. It is made before
    // the engine and destroyed after it, so a call that came after the engine's end would touch a
    // dead object.
    struct Owner {  // ends right after its engine
        std::atomic<uint32_t> wishes{0};
        bool alive = true;
        ~Owner() { alive = false; }
    };
    for (int i = 0; i < 50; ++i) {
        const auto owner = std::make_unique<Owner>();
        KivPtr<Engine> engine(new Engine(
            [owner = owner.get()](uint32_t) {
                EXPECT_TRUE(owner->alive);
                ++owner->wishes;
            },
            0, m_models));
        engine->FollowStore();
        ASSERT_EQ(engine->Init(), ZEL_S_OK);
        // Every tenth one has made a wish before it ends.
        for (int k = 0; k < 10 || (i % 10 == 0 && owner->wishes == 0); ++k) {
            engine->ContentAIDetection(strip.Get());
            engine->ScreenRoIDetection(strip.Get());
            // The number of pictures sent without a pause grows with i % 10, so the engines end at
            // different stages of their work.
            if (k > i % 10) std::this_thread::yield();
        }
        // Gives up the test's reference while answers may still be on their way.
        engine.Reset();
    }
    // Both threads loop until they see this, so it has to come before the joins.
    ended = true;
    channel.join();
    reader.join();
}

// Dropping the last reference from outside must wait until a callback that has begun is finished.
TEST_F(ContentEngine, ItsEndWaitsForARunningCall) {
    m_models->content = [](const ModelPicture&) { return AnswerWithAll(2); };
    std::latch begun(1);
    std::atomic<bool> over{false};
    KivPtr<Engine> engine(new Engine(
        [&](uint32_t) {
            // A later answer may call again, and a latch that has reached zero must not be counted
            // down once more.
            if (over) return;
            begun.count_down();
            // Keeps the call going long enough for the Reset below to fall into it.
            std::this_thread::sleep_for(std::chrono::milliseconds(100));
            over = true;
        },
        0, m_models));
    ASSERT_EQ(engine->Init(), ZEL_S_OK);
    // Three pictures, because one answer alone brings no call.
    for (int i = 0; i < 3; ++i) engine->ContentAIDetection(m_screen.Get());
    begun.wait();
    engine.Reset();
    EXPECT_TRUE(over);
}

// Reset has to return while the models are still held, as the latch opens only after it. At most
// the picture that the models already had is finished; the waiting ones are dropped, and no wish
// comes.
TEST_F(ContentEngine, PicturesOfAnEndedEngineArentLookedAt) {
    std::latch answer(1);
    m_models->content = [&](const ModelPicture&) {
        answer.wait();
        return AnswerWithAll(2);
    };
    KivPtr<Engine> engine = MakeEngine();
    for (int i = 0; i < 3; ++i) engine->ContentAIDetection(m_screen.Get());
    engine.Reset();
    answer.count_down();
    KivTesting::AdvanceTime(0);
    EXPECT_LE(m_models->TakeAsked().size(), 1u);
    EXPECT_TRUE(m_wishes.empty());
}

TEST_F(ContentEngine, MayEndInItsOwnCall) {
    // Keeps the callback, which empties the engine pointer, from running while the loop below
    // still uses that pointer.
    std::latch answer(1);
    m_models->content = [&](const ModelPicture&) {
        answer.wait();
        return AnswerWithAll(2);
    };
    uint32_t calls = 0;
    // Declared before it is filled, because the callback refers to this very variable.
    KivPtr<Engine> engine;
    engine = KivPtr(new Engine(
        [&](uint32_t) {
            ++calls;
            // Drops the last reference from within the engine's own call, which must neither hang
            // nor lead to another call: the third answer finds no engine.
            engine.Reset();
        },
        0, m_models));
    ASSERT_EQ(engine->Init(), ZEL_S_OK);
    for (int i = 0; i < 3; ++i) engine->ContentAIDetection(m_screen.Get());
    answer.count_down();
    KivTesting::AdvanceTime(0);
    EXPECT_FALSE(engine);
    EXPECT_EQ(calls, 1u);
}

}  // namespace
}  // namespace kivtest
