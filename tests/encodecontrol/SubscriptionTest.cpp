/*
 * Checks what an encode controller keeps of a subscription: which receivers it takes, which limits
 * it fills in, lowers or merges, and what encode record follows. The tests hand receivers to
 * SetSubscribedStreams, directly or through Subscribe, then read the limits back with Subscribed
 * and the resulting streams with Record. Some change the source type, a feature toggle or the 90p
 * switch after subscribing, because the controller has to work out the kept receivers again
 * without a new call.
 */
#include <cstring>

#include "ControllerTest.h"

using namespace torva;

namespace {

class SubscriptionTest : public ControllerTest {
protected:
    // EXPECT_EQ rather than ASSERT_EQ, since a fatal assertion does not compile in a function that
    // returns a value. After a failed call the test goes on with whatever the zeroed structure
    // holds.
    KivSubscribedStreams Subscribed() {
        KivSubscribedStreams streams{};
        EXPECT_EQ(controller->GetSubscribedStreams(&streams), ZEL_S_OK);
        return streams;
    }
};

TEST_F(SubscriptionTest, LevelGivesWhatTheReceiverLeavesOut) {
    KivVideoEncCapability receiver = Receiver(31, 2000000);
    // The profile sits above bit 16 and the level below it: H.264 Baseline at level 3.1.
    receiver.uProfileLevelID = 66 << 16 | 31;
    receiver.uMaxFPS = 60;
    ASSERT_EQ(Subscribe({receiver}), ZEL_S_OK);
    const KivVideoEncCapability taken = Subscribed().stStream[0];
    // Level 3.1 allows 108000 macroblocks a second and 3600 a picture. 1280x720 is 80 x 45 = 3600
    // macroblocks, so 108000 / 3600 = 30 pictures a second remain of the 60 asked for.
    EXPECT_EQ(taken.uMaxMBPS, 108000);
    EXPECT_EQ(taken.uMaxFS, 3600);
    EXPECT_EQ(taken.uMaxDPB, 6750);
    EXPECT_EQ(taken.uMaxFPS, 30);

    // Shared screens take any rate, so who subscribed to one is limited when the camera follows.
    controller->SetSourceType(KIV_SOURCE_SHARE);
    ASSERT_EQ(Subscribe({receiver}), ZEL_S_OK);
    // Nobody subscribes again after this switch, so the limit of 30 read below has to come from
    // the receiver kept since the shared screen.
    controller->SetSourceType(KIV_SOURCE_VIDEO);
    EXPECT_EQ(Subscribed().stStream[0].uMaxFPS, 30);
    EXPECT_EQ(Record().encode_width[0], 1280);
}

TEST_F(SubscriptionTest, RefusedSetsLeaveTheOldOneInForce) {
    KivSubscribedStreams streams{};
    KivVideoEncCapability capability{};
    // Before the first subscription or maximum there is nothing to report, and both getters fail
    // instead of returning zeros as a success.
    EXPECT_EQ(controller->GetSubscribedStreams(&streams), ZEL_E_FAIL);
    EXPECT_EQ(controller->GetMaxEncoderCapability(&capability), ZEL_E_FAIL);

    ASSERT_EQ(Subscribe({Receiver(31, 2000000, {1, 2})}), ZEL_S_OK);
    // Limits, record and notification count are taken together, so that a refused set which leaks
    // into one of them shows up at the end.
    const KivSubscribedStreams before = Subscribed();
    const KivEncodeParam record = Record();
    const int modified = sink.modified;

    // Each refused receiver has one thing wrong and lists VID 3, which the set in force does not,
    // so a partial takeover would change the record. 200 is no H.264 profile, 33 no H.264 level,
    // and AV1 defines profiles 0 to 2 only.
    KivVideoEncCapability unknown_profile = Receiver(31, 1000000, {3});
    unknown_profile.uProfileLevelID = 200 << 16 | 31;
    const KivVideoEncCapability unknown_av1_profile = [] {
        KivVideoEncCapability receiver = WithAV1(Receiver(31, 1000000, {3}), 8, 921600);
        receiver.profile = 3;
        return receiver;
    }();
    for (const KivVideoEncCapability& refused :
         {unknown_profile, Receiver(33, 1000000, {3}), unknown_av1_profile,
          WithAV1(Receiver(31, 1000000, {3}), 24, 921600)}) {
        EXPECT_EQ(Subscribe({refused}), ZEL_E_FAIL);
        EXPECT_EQ(controller->SetMaxEncoderCapability(&refused), ZEL_E_FAIL);
    }
    // A count that is too high gets another error code than an empty set, so callers can tell the
    // two apart.
    streams.uNumStreams = 7;
    EXPECT_EQ(controller->SetSubscribedStreams(&streams), ZEL_E_PLATFORM);
    streams.uNumStreams = 0;
    EXPECT_EQ(controller->SetSubscribedStreams(&streams), ZEL_E_FAIL);

    const KivSubscribedStreams after = Subscribed();
    EXPECT_EQ(std::memcmp(&before, &after, sizeof(before)), 0);
    const KivEncodeParam same = Record();
    EXPECT_EQ(std::memcmp(&record, &same, sizeof(record)), 0);
    EXPECT_EQ(sink.modified, modified);
}

TEST_F(SubscriptionTest, EachEntryLearnsWhetherItWasTaken) {
    // One usable entry is enough for the call to succeed, whereas a set with none fails as a
    // whole. Level 33 is dropped and level 31 stays, so one stream is left.
    KivSubscribedStreams streams{.uNumStreams = 2, .stStream = {Receiver(33, 1000000), Receiver(31, 1000000)}};
    // Set beforehand to prove that the controller writes the flag back into the caller's structure
    // for refused entries too.
    streams.stStream[0].bAccepted = 1;
    EXPECT_EQ(controller->SetSubscribedStreams(&streams), ZEL_S_OK);
    EXPECT_EQ(streams.stStream[0].bAccepted, 0);
    EXPECT_EQ(streams.stStream[1].bAccepted, 1);
    EXPECT_EQ(Subscribed().uNumStreams, 1);
}

TEST_F(SubscriptionTest, FrameRatesAreMadeToDivideEachOther) {
    struct Case {
        uint32_t small, large, small_result, large_result;
    };
    // The larger rate ends up 1, 2 or 4 times the smaller. 15 and 30 already fit, but 10 and 30
    // would be a factor of 3 and become 6 and 24. A rate may even rise a little, as 2 and 14
    // become 3 and 12. Zero states no rate, so that receiver follows the other one to 30.
    for (const Case& c : {Case{30, 24, 24, 24},
                          {15, 30, 15, 30},
                          {10, 30, 6, 24},
                          {12, 12, 12, 12},
                          {2, 14, 3, 12},
                          {0, 30, 30, 30}}) {
        KivVideoEncCapability small = WithSize(Receiver(31, 3000000), 320, 180);
        KivVideoEncCapability large = Receiver(31, 3000000);
        small.uMaxFPS = c.small;
        large.uMaxFPS = c.large;
        ASSERT_EQ(Subscribe({small, large}), ZEL_S_OK);
        EXPECT_EQ(Subscribed().stStream[0].uMaxFPS, c.small_result) << c.small << " and " << c.large;
        EXPECT_EQ(Subscribed().stStream[1].uMaxFPS, c.large_result) << c.small << " and " << c.large;
    }
    KivVideoEncCapability single = Receiver(31, 3000000);
    // With a single stream there is nothing to divide, so even an odd rate like 13 is kept.
    single.uMaxFPS = 13;
    ASSERT_EQ(Subscribe({single}), ZEL_S_OK);
    EXPECT_EQ(Subscribed().stStream[0].uMaxFPS, 13);
}

TEST_F(SubscriptionTest, ReceiversMustHoldTwoPictures) {
    KivVideoEncCapability receiver = Receiver(31, 3000000);
    // Counted in units of 1024 bytes. 640x360 takes 40 x 23 macroblocks, the last row being only
    // half used, and 920 x 384 bytes = 345 units. Two pictures need 690, so with 689 the next
    // smaller size has to do.
    receiver.uMaxDPB = 690;  // twice 640x360
    ASSERT_EQ(Subscribe({receiver}), ZEL_S_OK);
    EXPECT_EQ(Subscribed().stStream[0].uMaxWidth, 640);
    receiver.uMaxDPB = 689;
    ASSERT_EQ(Subscribe({receiver}), ZEL_S_OK);
    EXPECT_EQ(Subscribed().stStream[0].uMaxWidth, 480);
}

TEST_F(SubscriptionTest, WhoTakesHardlyAnyBitsGetsTheSmallestPicture) {
    // The border lies exactly at 100000 bits a second: one bit less drops the picture from 1280 to
    // 160 wide. Zero must not fall under that rule.
    ASSERT_EQ(Subscribe({Receiver(31, 100000)}), ZEL_S_OK);
    EXPECT_EQ(Subscribed().stStream[0].uMaxWidth, 1280);
    ASSERT_EQ(Subscribe({Receiver(31, 99999)}), ZEL_S_OK);
    EXPECT_EQ(Subscribed().stStream[0].uMaxWidth, 160);
    ASSERT_EQ(Subscribe({Receiver(31, 0)}), ZEL_S_OK);  // no limit
    EXPECT_EQ(Record().encode_width[0], 1280);
    EXPECT_EQ(Record().max_bitrate[0], 2499999);
}

TEST_F(SubscriptionTest, LimitsOfAPortraitPictureAreTurned) {
    ASSERT_EQ(Subscribe({WithSize(Receiver(31, 3000000), 360, 640)}), ZEL_S_OK);
    // The receiver states 360x640, but the limits are kept with the longer side as the width.
    EXPECT_EQ(Subscribed().stStream[0].uMaxWidth, 640);
    EXPECT_EQ(Subscribed().stStream[0].uMaxHeight, 360);
}

TEST_F(SubscriptionTest, WhoeverTakesOnlyTheSmallestPictureGetsTheNextWhenItIsDisabled) {
    controller->SetDisable90P(true);
    // Level 1 allows 99 macroblocks a picture, enough for 160x90 but not for the 240 (20 x 12) of
    // 320x180. With 90p disabled the limits are raised past the level to the next size: 240 a
    // picture, and 240 x 30 = 7200 a second.
    ASSERT_EQ(Subscribe({Receiver(10, 3000000)}), ZEL_S_OK);
    EXPECT_EQ(Subscribed().stStream[0].uMaxWidth, 320);
    EXPECT_EQ(Subscribed().stStream[0].uMaxFS, 240);
    EXPECT_EQ(Subscribed().stStream[0].uMaxMBPS, 7200);
    EXPECT_EQ(Record().encode_width[0], 320);
}

TEST_F(SubscriptionTest, SubscriptionsOfAClassAreMergedOnlyWhileTheyAreAlike) {
    KivTesting::KeepLog(1);
    ASSERT_EQ(Subscribe({WithSize(Receiver(40, 3000000, {1}), 768, 432), Receiver(31, 2000000, {2})}),
              ZEL_S_OK);
    EXPECT_EQ(KivTesting::TakeLog(),
              "1 KIV [Encode Control] CKivEncodeControllerSimul::ValidateSubscription()"
              "                                Subscription is duplicated, and merge them!\n");
    // Both receivers share one stream that each can decode: the lower level of the two, 31, and
    // the narrower picture, 768. The bit rate is the higher one, 3000000 against 2000000, and both
    // VIDs are listed.
    ASSERT_EQ(Subscribed().uNumStreams, 1);
    EXPECT_EQ(Subscribed().stStream[0].uMaxWidth, 768);
    EXPECT_EQ(Subscribed().stStream[0].uMaxBitRate, 3000000);
    EXPECT_EQ(Subscribed().stStream[0].uProfileLevelID, kHighProfile | 31);
    EXPECT_EQ(Record().vids[0].nNumVids, 2);

    KivTesting::SetFeatureToggle(zelStore::Simul5th, true);  // gives 540p a class of its own
    controller->SetDisable90P(true);
    // No new subscription was made, so the controller must still have both receivers as they came
    // and not just their merged limits. Split again, each gets its own stream and keeps its own
    // VID.
    ASSERT_EQ(Subscribed().uNumStreams, 2);
    const KivEncodeParam record = Record();
    ASSERT_EQ(record.mode_num, 2);
    EXPECT_EQ(record.encode_width[0], 768);
    EXPECT_EQ(record.vids[0].aVidArray[0], 1);
    EXPECT_EQ(record.encode_width[1], 1280);
    EXPECT_EQ(record.vids[1].aVidArray[0], 2);
}

TEST_F(SubscriptionTest, AStreamListsUpTo32Receivers) {
    KivSubscribedStreams streams{.uNumStreams = 6, .stStream = {}};
    uint8_t vid = 100;
    for (KivVideoEncCapability& receiver : streams.stStream) {
        receiver = Receiver(31, 3000000);
        // VIDs run on from 100 across the entries, so the record tells which receivers made it
        // into the list and in which order.
        for (uint8_t& entry : receiver.aVids) entry = vid++;
        receiver.uNumVids = 0xFFFFFFFF;  // more than the entry has room for
    }
    KivTesting::KeepLog(1);
    for (const uint32_t source_type : {KIV_SOURCE_VIDEO, KIV_SOURCE_SHARE}) {
        controller->SetSourceType(source_type);
        // Empties the log, so that the message looked for below belongs to this source type.
        KivTesting::TakeLog();
        // The record is made anew with each change of the line, so one in 30 tells it.
        for (int i = 0; i < 30; ++i) ASSERT_EQ(controller->SetSubscribedStreams(&streams), ZEL_S_OK);
        EXPECT_NE(KivTesting::TakeLog().find("more get no pictures"), std::string::npos);
        const KivEncodeParam record = Record();
        ASSERT_EQ(record.mode_num, 1);
        // The six entries are alike and share one stream. Its list is cut at 32, first come first
        // served: 100 to 131. The stated count of 0xFFFFFFFF must not be believed when the entries
        // are read.
        EXPECT_EQ(record.vids[0].nNumVids, 32);
        EXPECT_EQ(record.vids[0].aVidArray[0], 100);
        EXPECT_EQ(record.vids[0].aVidArray[31], 131);
    }
    // A receiver without VIDs does not make the subscription fail; it is only reported in the log.
    ASSERT_EQ(Subscribe({Receiver(31, 3000000)}), ZEL_S_OK);
    EXPECT_NE(KivTesting::TakeLog().find("without VIDs gets no pictures"), std::string::npos);
}

TEST_F(SubscriptionTest, MaximumCapabilityBoundsReceiversOfTheSameLevel) {
    KivVideoEncCapability maximum = WithAV1(WithSize(Receiver(31, 1000000), 640, 360), 8, 640 * 360);
    maximum.uMaxMBPS = 40000;
    maximum.uMaxDPB = 6000;
    ASSERT_EQ(controller->SetMaxEncoderCapability(&maximum), ZEL_S_OK);
    // The maximum alone, without a subscription, is enough to make a record.
    EXPECT_EQ(Record().encode_height[0], 360);
    KivVideoEncCapability receiver = Receiver(31, 5000000);
    // Between the maximum's 40000 and the 108000 of level 3.1, so a result of 40000 can only come
    // from the maximum.
    receiver.uMaxMBPS = 50000;
    ASSERT_EQ(Subscribe({receiver}), ZEL_S_OK);
    EXPECT_EQ(Subscribed().stStream[0].uMaxBitRate, 1000000);
    EXPECT_EQ(Subscribed().stStream[0].uMaxMBPS, 40000);
    ASSERT_EQ(Subscribe({Receiver(31, 5000000)}), ZEL_S_OK);  // states nothing
    EXPECT_EQ(Subscribed().stStream[0].uMaxMBPS, 40000);
    EXPECT_EQ(Subscribed().stStream[0].uMaxDPB, 6000);
    ASSERT_EQ(Subscribe({WithAV1(Receiver(31, 5000000), 8, 921600)}), ZEL_S_OK);
    EXPECT_EQ(Subscribed().stStream[0].maxPicSize, 640 * 360);
    // The decode rate follows from the bounded picture size: 640 x 360 x 30 = 6912000 samples a
    // second.
    EXPECT_EQ(Subscribed().stStream[0].MaxDecodeRate, 640 * 360 * 30);
    // The maximum was stated for level 31 only. At level 32 the receiver keeps its own bit rate
    // and gets that level's 216000 macroblocks a second.
    ASSERT_EQ(Subscribe({Receiver(32, 5000000)}), ZEL_S_OK);
    EXPECT_EQ(Subscribed().stStream[0].uMaxBitRate, 5000000);
    EXPECT_EQ(Subscribed().stStream[0].uMaxMBPS, 216000);
}

}  // namespace
