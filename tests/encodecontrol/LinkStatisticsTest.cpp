/*
 * Checks how reports on the uplink, the receivers' downlinks and the sending buffers change the
 * streams' bitrates, and what range of bitrates the controller tells for its subscriptions. The
 * reports depend on what came before: an uplink is compared with the last one taken, and a
 * downlink report stays until the subscribers change.
 */
#include "ControllerTest.h"

using namespace torva;

namespace {

class LinkStatisticsTest : public ControllerTest {
protected:
    struct Bitrates {
        uint32_t min, max, subscribed;
        bool operator==(const Bitrates&) const = default;
    };
    // max goes in as well as out. The avatar source uses the value passed in, the others here are
    // asked with 0.
    Bitrates MinMax(uint32_t max = 0) {
        Bitrates bitrates{0, max, 0};
        EXPECT_EQ(controller->GetMinMaxLevelBitrate(&bitrates.min, &bitrates.max, &bitrates.subscribed),
                  ZEL_S_OK);
        return bitrates;
    }
};

TEST_F(LinkStatisticsTest, SmallChangesOfTheUplinkAreLeftOut) {
    // bandwidth is in bits per second but byte_rate in bytes, hence the division by 8 in the rows.
    struct Report {
        uint32_t bandwidth, byte_rate;
        bool taken;
    };
    // A change is taken from an eighth of the last uplink taken, but that step is at least 20000
    // and at most 150000. From 1125000 the eighth is 140625, so 984375 is taken and 984376 is not.
    // 985000 is taken after 984375 in spite of the small step, because 984800 is already being
    // sent.
    for (const Report& report : {
             Report{1000000, 0, true},
             {1124999, 0, false},
             {1125000, 0, true},
             {984376, 0, false},
             {984375, 0, true},
             {0, 0, false},               // not measured
             {985000, 984800 / 8, true},  // grows past what is being sent
             {984000, 984800 / 8, false},
             {100000, 0, true},
             {119999, 0, false},
             {80000, 0, true},
             {10000000, 0, true},
             {9850001, 0, false},
             {9850000, 0, true},
         }) {
        const int modified = sink.modified;
        KivUplinkStat statistics{};
        statistics.bandwidth = report.bandwidth;
        statistics.byte_rate = report.byte_rate;
        EXPECT_EQ(controller->UpdateUpLinkStat(&statistics, 1), ZEL_S_OK);
        // true compares as 1, so a report that is taken must regenerate the record exactly once.
        EXPECT_EQ(sink.modified - modified, report.taken) << report.bandwidth;
    }
}

TEST_F(LinkStatisticsTest, APoorDownlinkLowersItsClassOnly) {
    ASSERT_EQ(Subscribe({WithSize(Receiver(31, 3000000, {1, 2}), 640, 360), Receiver(31, 3000000, {3})}),
              ZEL_S_OK);
    const uint8_t vids[] = {3};
    EXPECT_EQ(controller->UpdateLinksStat(1, 1, vids, 1000000), ZEL_S_OK);
    EXPECT_EQ(Record().max_bitrate[0], 639999);
    EXPECT_EQ(Record().max_bitrate[1], 1000000);
    const int modified = sink.modified;
    EXPECT_EQ(controller->UpdateLinksStat(1, 1, vids, 1000000), ZEL_S_OK);
    EXPECT_EQ(sink.modified, modified);

    // With a count of 0 the vids are not looked at. The report goes to the whole stream 0,
    // although vid 3 belongs to the other one.
    EXPECT_EQ(controller->UpdateLinksStat(0, 0, vids, 300000), ZEL_S_OK);  // the first stream's
    EXPECT_EQ(Record().max_bitrate[0], 300000);
    EXPECT_EQ(Record().max_bitrate[1], 1000000);

    const uint8_t strangers[] = {77};
    EXPECT_EQ(controller->UpdateLinksStat(0, 1, strangers, 90000), ZEL_S_OK);
    const KivEncodeParam record = Record();
    EXPECT_EQ(record.vids[0].nNumVids + record.vids[1].nNumVids, 3);
}

TEST_F(LinkStatisticsTest, AReportHoldsUntilSomebodyElseSubscribes) {
    const uint8_t vids[] = {1};
    // The order of the receivers doesn't matter. Vid 1 has the larger picture, so its stream is
    // number 1.
    const auto subscribe = [&](uint8_t second) {
        return Subscribe({Receiver(31, 3000000, {1}), WithSize(Receiver(31, 3000000, {second}), 640, 360)});
    };
    ASSERT_EQ(subscribe(2), ZEL_S_OK);
    controller->UpdateLinksStat(1, 1, vids, 1000000);
    controller->UpdateLinksStat(1, 1, vids, 0);  // not measured
    controller->SetDynamicPerformance(5);
    EXPECT_EQ(Record().max_bitrate[1], 1000000);
    // Subscribing the same vids again keeps the report. Replacing vid 2 by 3 drops it, even though
    // vid 1 itself has stayed.
    ASSERT_EQ(subscribe(2), ZEL_S_OK);
    EXPECT_EQ(Record().max_bitrate[1], 1000000);
    ASSERT_EQ(subscribe(3), ZEL_S_OK);
    EXPECT_EQ(Record().max_bitrate[1], 2499999);
}

TEST_F(LinkStatisticsTest, TellsWhatTheSubscriptionsJustify) {
    EXPECT_EQ(MinMax(), (Bitrates{40000, 40000, 40000}));
    ASSERT_EQ(Subscribe({WithSize(Receiver(31, 500000), 320, 180), WithSize(Receiver(31, 900000), 640, 360),
                         Receiver(31, 3000000)}),
              ZEL_S_OK);
    // The maximum adds up what the three classes can use. In the last value the 720p receiver
    // counts with 2499999 and not with the 3000000 it takes.
    EXPECT_EQ(MinMax(), (Bitrates{40000, 199999 + 639999 + 2499999, 500000 + 900000 + 2499999}));
    controller->SetMeetingVideoQuality(2);  // the 360p stream serves the last one too
    EXPECT_EQ(MinMax(), (Bitrates{40000, 199999 + 639999, 500000 + 639999}));

    ASSERT_EQ(Subscribe({WithSize(Receiver(31, 0xFFFFFFFF), 320, 180),
                         WithSize(Receiver(31, 0xFFFFFFFF), 640, 360), Receiver(31, 0xFFFFFFFF)}),
              ZEL_S_OK);
    // The sum of the three stops at the largest 32-bit value instead of wrapping around.
    EXPECT_EQ(MinMax().subscribed, 0xFFFFFFFF);

    controller->SetSourceType(KIV_SOURCE_AVATAR);
    // A maximum no higher than the minimum of 40000 is replaced by 128000, while 50000 is kept.
    EXPECT_EQ(MinMax(40000), (Bitrates{40000, 128000, 128000}));
    EXPECT_EQ(MinMax(50000), (Bitrates{40000, 50000, 50000}));
    controller->SetSourceType(KIV_SOURCE_SHARE);
    EXPECT_EQ(MinMax().min, 64000);
}

TEST_F(LinkStatisticsTest, AFullSendingBufferScalesItsStream) {
    ASSERT_EQ(Subscribe({Receiver(31, 1000000)}), ZEL_S_OK);
    SetUplink(1000000);
    controller->SetBitrateScaleFactor(0, 0);
    // Even a scale of 0 takes a tenth off the target, but leaves the sending rate alone.
    EXPECT_EQ(sink.param.max_target_bitrate[0], 900000);
    EXPECT_EQ(sink.param.bandwidth_to_smoothsend[0], 1000000);
    controller->SetBitrateScaleFactor(0, 7);
    // A scale of 7 takes another 7/32 off: 900000 x 25 / 32 = 703125. The sending rate rises by
    // the same share, 1000000 x 39 / 32 = 1218750, so that the buffer can drain.
    EXPECT_EQ(sink.param.max_target_bitrate[0], 703125);
    EXPECT_EQ(sink.param.bandwidth_to_smoothsend[0], 1218750);
    EXPECT_EQ(sink.param.max_bitrate[0], 1000000);

    SetUplink(2000000);  // it is still full
    EXPECT_EQ(sink.param.max_target_bitrate[0], 703125);
    controller->SetBitrateScaleFactor(0, 0);
    // The receiver takes 1000000 at most, so the higher uplink changed nothing. With the scale
    // back at 0, this new report restores the full target, including the tenth.
    SetUplink(1000000);
    EXPECT_EQ(sink.param.max_target_bitrate[0], 1000000);
}

}  // namespace
