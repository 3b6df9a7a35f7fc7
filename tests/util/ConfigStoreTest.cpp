#include <gtest/gtest.h>

#include <atomic>
#include <future>
#include <memory>
#include <optional>
#include <thread>

#include "KivTesting.h"
#include "StoreReports.h"
#include "ZelConfigHelper.h"
#include "vendra.h"

namespace {

using zelStore::ZelConfigEvent;
using zelStore::ZelConfigHelper;

constexpr uint32_t kGroup = 6;

class ConfigStore : public testing::Test {
protected:
    // Adds what the callbacks tell to a text.
    ZelConfigHelper::Callback Note() {
        return [this](const ZelConfigEvent& event) {
            m_noted += std::string(event.key) + "=" + event.value.ToString() + " ";
        };
    }
    std::string TakeNotes() {
        KivTesting::SettleConfig();
        return std::exchange(m_noted, {});
    }

    KivTestScope m_scope;
    std::string m_noted;
};

TEST_F(ConfigStore, TogglesAnswerByNumber) {
    ZelConfigHelper helper;
    EXPECT_FALSE(helper.HaveFeatureToggle(zelStore::EnableAV1MainVideo));
    EXPECT_FALSE(helper.GetFeatureToggle(zelStore::EnableAV1MainVideo));
    KivTesting::SetFeatureToggle(zelStore::EnableAV1MainVideo, false);
    EXPECT_TRUE(helper.HaveFeatureToggle(zelStore::EnableAV1MainVideo));
    EXPECT_FALSE(helper.GetFeatureToggle(zelStore::EnableAV1MainVideo));
    EXPECT_EQ(helper.SubscribeFeatureToggle(zelStore::EnableAV1MainVideo, Note(), nullptr, true), 0);
    EXPECT_EQ(std::exchange(m_noted, {}), "213=0 ") << "the present value comes at once";
    KivTesting::SetFeatureToggle(zelStore::EnableAV1MainVideo, 12);
    EXPECT_EQ(TakeNotes(), "213=12 ");
}

TEST_F(ConfigStore, EveryWriteIsToldInOrder) {
    ZelConfigHelper writer, reader;
    EXPECT_EQ(reader.SubscribeConfig("a", Note(), kGroup, nullptr, true), 0);
    EXPECT_EQ(reader.SubscribeConfig("b", Note(), kGroup, nullptr, false), 0);
    for (const int value : {1, 1, 2}) {
        EXPECT_EQ(writer.SetZelConfig("a", value, kGroup, true, false), 0);
        writer.SetZelConfig("b", "text", kGroup, true, false);
    }
    writer.SetZelConfig("a", 3, kGroup + 1, true, false);
    writer.SetZelConfig("a", 4, kGroup, false, false);
    EXPECT_EQ(TakeNotes(), "a=1 b=text a=1 b=text a=2 b=text ");
    ConfigData value;
    EXPECT_EQ(reader.GetZelConfig("a", value, kGroup), 0);
    EXPECT_EQ(value.ToUint64(), 4u);
    EXPECT_FALSE(reader.HaveZelConfig("c", kGroup));

    // Subscribing again replaces.
    reader.SubscribeConfig("a", Note(), kGroup, nullptr, true);
    EXPECT_EQ(TakeNotes(), "a=4 ");
    writer.SetZelConfig("a", 5, kGroup, true, false);
    EXPECT_EQ(TakeNotes(), "a=5 ");
    EXPECT_EQ(reader.UnsubscribeConfig("a", kGroup), 0);
    writer.SetZelConfig("a", 6, kGroup, true, false);
    writer.SetZelConfig("b", 7, kGroup, true, false);
    EXPECT_EQ(TakeNotes(), "b=7 ");

    EXPECT_NE(reader.SubscribeConfig("a", nullptr, kGroup, nullptr, true), 0);
}

TEST_F(ConfigStore, CallsKeepTheirValuesApart) {
    ZelConfigHelper first, second, watcher;
    EXPECT_EQ(first.GetZelSessionType(), zel::ZelSessionNone);
    EXPECT_EQ(first.InitZelConfig(1, zel::ZelSessionV), 0);
    EXPECT_EQ(first.GetCallId(), 1u);
    EXPECT_EQ(first.GetZelSessionType(), zel::ZelSessionV);
    EXPECT_EQ(second.SetCallId(2), 0);
    KivTesting::SetConfig("a", 10, kGroup);
    second.SubscribeConfig("a", Note(), kGroup, nullptr, false);
    first.SetZelConfig("a", 11, kGroup, true, false);
    EXPECT_EQ(TakeNotes(), "");
    EXPECT_EQ(first.GetZelConfig("a", kGroup).ToUint64(), 11u);
    EXPECT_EQ(second.GetZelConfig("a", kGroup).ToUint64(), 10u);
    KivTesting::SetConfig("a", 12, kGroup);
    EXPECT_EQ(TakeNotes(), "a=12 ");
    watcher.SubscribeConfig("a", Note(), kGroup, nullptr, false);
    first.SetZelConfig("a", 13, kGroup, true, false);
    EXPECT_EQ(TakeNotes(), "a=13 ");

    KivTesting::FailNext("InitZelConfig", 5);
    EXPECT_EQ(first.InitZelConfig(7, zel::ZelSessionVS), 5);
    EXPECT_EQ(first.GetCallId(), 1u);
}

TEST_F(ConfigStore, ABoundKeyIsAskedForItsValue) {
    auto helper = std::make_unique<ZelConfigHelper>();
    int asked = 0;
    EXPECT_NE(helper->BindConfig(
                  "metrics", [&](const ZelConfigEvent&) { return ConfigData(++asked); }, 2),
              0u);
    EXPECT_EQ(helper->BindConfig("metrics", nullptr, 2), 0u);
    KivTesting::FailNext("BindConfig", 1);
    EXPECT_EQ(helper->BindConfig(
                  "other", [](const ZelConfigEvent&) { return ConfigData(); }, 2),
              0u);
    EXPECT_EQ(KivTesting::GetConfig("metrics", 2).ToUint64(), 1u);
    EXPECT_EQ(KivTesting::GetConfig("metrics", 2).ToUint64(), 2u);
    helper.reset();
    EXPECT_FALSE(KivTesting::GetConfig("metrics", 2).IsValid());
}

TEST_F(ConfigStore, KeptValuesAreFoundByTheNextRun) {
    const uint8_t record[] = {0, 1, 0xFF};
    ZelConfigHelper helper;
    helper.SetZelConfig("number", -7, kGroup, true, true);
    helper.SetZelConfig("record", {record, sizeof(record)}, kGroup, true, true);
    helper.SetZelConfig("passing", 1, kGroup, true, false);
    KivTesting::ForgetConfig();
    EXPECT_EQ(helper.GetZelConfig("number", kGroup).ToString(), "-7");
    uint8_t out[sizeof(record)] = {};
    EXPECT_TRUE(helper.GetZelConfig("record", kGroup).CopyBufferTo(out, sizeof(out)));
    EXPECT_TRUE(std::equal(std::begin(record), std::end(record), out));
    EXPECT_FALSE(helper.HaveZelConfig("passing", kGroup));
}

TEST_F(ConfigStore, StatisticsBelongToAKindAndACall) {
    VideoStatInfo *video = nullptr, *screen = nullptr;
    EXPECT_EQ(createVendraEntity(1, 512, &video), 0);
    EXPECT_EQ(createVendraEntity(2, 512, &screen), 0);
    EXPECT_EQ(video->GetCallId(), 512u);
    video->SetBitrate(300, 250, 14.5f);
    const uint32_t words[] = {7, 8};
    screen->SetStreamWords(words, 2);
    EXPECT_EQ(KivReadStatistics(1, 512, "SetBitrate"), (std::vector<double>{300, 250, 14.5}));
    EXPECT_EQ(KivReadStatistics(2, 512, "SetStreamWords"), (std::vector<double>{7, 8}));
    EXPECT_TRUE(KivReadStatistics(2, 512, "SetBitrate").empty());
    EXPECT_NE(releaseVendraEntity(2, 512, video), 0);
    EXPECT_NE(releaseVendraEntity(1, 512, nullptr), 0);
    EXPECT_EQ(releaseVendraEntity(1, 512, video), 0);
    EXPECT_EQ(releaseVendraEntity(2, 512, screen), 0);
    EXPECT_NE(createVendraEntity(1, 512, nullptr), 0);
}

// Ends a subscription in one of the ways there are, while its callback runs.
class ConfigStoreEnd : public ConfigStore, public testing::WithParamInterface<bool> {
protected:
    static void End(std::unique_ptr<ZelConfigHelper>& helper) {
        if (GetParam()) {
            helper.reset();
        } else {
            helper->UnsubscribeConfig("a", kGroup);
        }
    }
};
INSTANTIATE_TEST_SUITE_P(, ConfigStoreEnd, testing::Bool());

TEST_P(ConfigStoreEnd, WaitsForARunningCallback) {
    for (const bool has_unsubscribed : {false, true}) {
        auto helper = std::make_unique<ZelConfigHelper>();
        std::promise<void> entered, leave;
        bool left = false;
        helper->SubscribeConfig(
            "a",
            [&, subscriber = helper.get()](const ZelConfigEvent&) {
                if (has_unsubscribed) subscriber->UnsubscribeConfig("a", kGroup);
                entered.set_value();
                leave.get_future().wait();
                subscriber->SubscribeConfig("a", Note(), kGroup, nullptr, false);  // too late
                left = true;
            },
            kGroup, nullptr, false);
        KivTesting::SetConfig("a", 1, kGroup);
        KivTesting::SetConfig("a", 2, kGroup);  // dropped
        entered.get_future().wait();
        auto ended = std::async(std::launch::async, [&] { End(helper); });
        EXPECT_EQ(ended.wait_for(std::chrono::milliseconds(20)), std::future_status::timeout);
        // The store is not held up meanwhile.
        EXPECT_EQ(KivTesting::GetConfig("a", kGroup).ToUint64(), 2u);
        leave.set_value();
        ended.get();
        EXPECT_TRUE(left);
        KivTesting::SetConfig("a", 3, kGroup);
        EXPECT_EQ(TakeNotes(), "");
    }
}

TEST_P(ConfigStoreEnd, MayComeFromTheCallbackItself) {
    const auto held = std::make_shared<int>();
    for (const bool current : {false, true}) {
        auto helper = std::make_unique<ZelConfigHelper>();
        int calls = 0;
        helper->SubscribeConfig(
            "a",
            [&, held](const ZelConfigEvent&) {
                ++calls;
                End(helper);
            },
            kGroup, nullptr, current);
        KivTesting::SetConfig("a", 1, kGroup);
        KivTesting::SetConfig("a", 2, kGroup);
        KivTesting::SettleConfig();
        EXPECT_EQ(calls, 1);
    }
    EXPECT_EQ(held.use_count(), 1) << "what the callbacks held has gone with them";
}

// One subscriber ends in its own callback, and while that goes on the next one gets its place in memory.
TEST_F(ConfigStore, NobodyWaitsForTheCallbackOfAnEarlierOne) {
    std::promise<void> entered, leave;
    std::optional<ZelConfigHelper> helper(std::in_place);
    helper->SubscribeConfig(
        "a",
        [&](const ZelConfigEvent&) {
            helper.reset();
            entered.set_value();
            leave.get_future().wait();
        },
        kGroup, nullptr, false);
    KivTesting::SetConfig("a", 1, kGroup);
    entered.get_future().wait();
    auto subscribed = std::async(std::launch::async, [&] {
        return helper.emplace().SubscribeConfig("a", Note(), kGroup, nullptr, true);
    });
    EXPECT_EQ(subscribed.wait_for(std::chrono::seconds(10)), std::future_status::ready);
    leave.set_value();
    subscribed.get();
    EXPECT_EQ(TakeNotes(), "a=1 ");
}

TEST_F(ConfigStore, SubscribersComeAndGoWhileOthersWrite) {
    std::atomic<bool> stop{false};
    std::vector<std::thread> writers;
    for (int i = 0; i < 2; ++i) {
        writers.emplace_back([&] {
            ZelConfigHelper helper;
            for (int value = 0; !stop; ++value) helper.SetZelConfig("a", value, kGroup, true, false);
        });
    }
    for (int round = 0; round < 300; ++round) {
        const auto calls = std::make_unique<std::atomic<int>>(0);
        ZelConfigHelper helper;  // goes first
        helper.SubscribeConfig(
            "a", [&](const ZelConfigEvent& event) { *calls += event.value.IsValid(); }, kGroup, nullptr,
            round % 2);
        while (round % 3 == 0 && *calls < 3) std::this_thread::yield();
    }
    stop = true;
    for (std::thread& writer : writers) writer.join();
}

// Without the fixture, which would use the store first.
TEST(ConfigStoreAtTheEnd, StillAnswers) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto ask_at_the_end = [] {
        // Runs when all that is made from here on has been destroyed.
        std::atexit([] {
            if (KivTesting::GetConfig("a", kGroup).ToUint64() != 7) std::_Exit(1);
        });
        KivTesting::SetConfig("a", 7, kGroup);
        std::exit(0);
    };
    EXPECT_EXIT(ask_at_the_end(), testing::ExitedWithCode(0), "");
}

}  // namespace
