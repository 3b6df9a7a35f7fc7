/*
 * Runs one controller under load from five threads at once, to bring out races and deadlocks
 * rather than exact results. Four threads subscribe, report bandwidth, change settings and read
 * the configuration, while a fifth keeps changing a configuration value. The four are joined
 * before the controller is let go, but the fifth runs on, so the release itself happens under
 * fire. Five lives give that short moment several chances.
 */
#include <thread>

#include "ControllerTest.h"

using namespace torva;

namespace {

// Hosts, the network and the store reach a controller at once, and the store still does while it goes.
TEST(EncodeControlThreadsTest, EverybodyAtOnceAndThenTheLastRelease) {
    constexpr uint32_t kOwnGroup = 0xFFFFFFFF;
    constexpr int kRounds = 200;
    KivTestScope scope;
    KivTesting::SetConfig("Enable3DCaptureMode", 0, kOwnGroup);
    for (int life = 0; life < 5; ++life) {
        auto controller = KivAdopt(CreateEncodeController(KIV_ENCODE_CONTROLLER_SIMULCAST));
        ASSERT_EQ(controller->InitZelConfig(1, 1, 0), ZEL_S_OK);
        RecordingSink sink;
        sink.controller = controller.Get();
        // The sink is declared after the controller and so is destroyed before it. It has to be
        // taken out again before this round of the loop ends.
        controller->SetEncodeControllerSink(&sink);

        const auto repeat = [&](auto action) {
            // The action is copied into the thread, but what it captured by reference is not. The
            // users therefore have to be joined before the controller is reset; the store's action
            // captures nothing and may outlive it.
            return std::thread([=] {
                for (int i = 0; i < kRounds; ++i) action(i);
            });
        };
        std::thread store =
            repeat([](int i) { KivTesting::SetConfig("Enable3DCaptureMode", i % 2, kOwnGroup); });
        std::thread users[] = {
            repeat([&](int i) {
                KivSubscribedStreams streams{.uNumStreams = 2,
                                             .stStream = {WithSize(Receiver(31, 3000000, {1}), 640, 360),
                                                          Receiver(40, 1000000 + i * 10000, {2})}};
                controller->SetSubscribedStreams(&streams);
            }),
            repeat([&](int i) {
                KivUplinkStat statistics{};
                statistics.bandwidth = i % 2 ? 500000 : 5000000;
                controller->UpdateUpLinkStat(&statistics, 1);
            }),
            repeat([&](int i) {
                controller->SetMeetingVideoQuality(i % 6);
                controller->SetSourceType(i % 3 ? KIV_SOURCE_VIDEO : KIV_SOURCE_SHARE);
                controller->UpdateAV1Stat(i % 2);
            }),
            repeat([&](int) {
                KivEncodeParam param;
                controller->GetEncodeConfiguration(&param);
                // Two receivers are subscribed at most, so more than two streams would mean a
                // record read half written.
                EXPECT_LE(param.mode_num, 2);
                uint32_t min, max = 0, subscribed;
                controller->GetMinMaxLevelBitrate(&min, &max, &subscribed);
            }),
        };
        for (std::thread& user : users) user.join();
        controller->SetEncodeControllerSink(nullptr);
        controller.Reset();
        store.join();
        EXPECT_GT(sink.modified, 0);
    }
    KivTesting::SettleConfig();
}

}  // namespace
