/*
 * Checks which streams the simulcast controller makes for camera, avatar and high frame rate
 * screen sources. A test subscribes receivers built by Receiver and WithSize, reports an uplink or
 * changes a cap, and compares the resulting KivEncodeParam, read through Record or from the sink's
 * copy. Streams stand in the record from small to large. Expected bitrates such as 639999 or
 * 2499999 are one below the bitrate at which the next class of sizes begins. The sweeps check
 * rules instead of fixed numbers. An uplink must differ clearly from the one before, since small
 * changes are left out.
 */
#include <bit>
#include <cstring>

#include "ControllerTest.h"
#include "KivEncodeRule.h"
#include "KivEncodedOutput.h"

using namespace torva;

namespace {

// The part of one stream's record that the uplink decides, put together so that one comparison
// covers it. The frame rate is compared exactly, which works because the expected rates are whole
// numbers.
struct Picture {
    uint32_t width, height;
    float frame_rate;
    int32_t bitrate;
    bool operator==(const Picture&) const = default;

    // GoogleTest finds this by argument-dependent lookup and uses it to print both sides of a
    // failed comparison. Without it a failure would show raw bytes.
    friend void PrintTo(const Picture& picture, std::ostream* out) {
        *out << picture.width << "x" << picture.height << " at " << picture.frame_rate << ", "
             << picture.bitrate;
    }
};

// The index isn't checked here. Entries from mode_num on describe no stream, so tests that expect
// several streams assert mode_num first.
Picture PictureOf(const KivEncodeParam& record, int32_t stream) {
    return {record.encode_width[stream], record.encode_height[stream], record.encode_frame_rate[stream],
            record.max_bitrate[stream]};
}

class CameraStreamsTest : public ControllerTest {
protected:
    // Without this the largest stream would stop at 720 lines, as the Enable1080p(false) case
    // further down shows.
    CameraStreamsTest() { controller->Enable1080p(true); }
};

TEST_F(CameraStreamsTest, BitrateDecidesSizeAndFrameRate) {
    struct Step {
        uint32_t bitrate;
        Picture picture;
    };
    for (const Step& step : {
             Step{50000, {160, 90, 15, 50000}},      {99999, {160, 90, 15, 99999}},
             {100000, {320, 180, 15, 100000}},       {124999, {320, 180, 15, 124999}},
             {125000, {320, 180, 18, 125000}},       {175000, {320, 180, 24, 175000}},
             {200000, {480, 270, 15, 200000}},       {275000, {480, 270, 27, 275000}},
             {300000, {640, 360, 24, 300000}},       {469999, {640, 360, 24, 469999}},
             {470000, {640, 360, 30, 470000}},       {639999, {640, 360, 30, 639999}},
             {640000, {768, 432, 30, 640000}},       {720000, {960, 540, 30, 720000}},
             {880000, {1152, 648, 30, 880000}},      {960000, {1280, 720, 30, 960000}},
             {2499999, {1280, 720, 30, 2499999}},    {2500000, {1920, 1080, 30, 2500000}},
             {15000000, {1920, 1080, 30, 11999999}},
         }) {
        // A bitrate of 20000000 lies above the whole table, so the receiver limits none of the
        // steps and the uplink alone decides.
        ASSERT_EQ(Subscribe({Receiver(40, 20000000)}), ZEL_S_OK);
        // The detour over a high uplink makes each step a large fall. Going straight from 99999 to
        // 100000 would be too small a change to be taken, and the old picture would stay.
        SetUplink(100000000);
        SetUplink(step.bitrate);
        EXPECT_EQ(PictureOf(Record(), 0), step.picture);
    }
}

TEST_F(CameraStreamsTest, TwoReceiversShareAStreamThatTheUplinkCarriesOnce) {
    SetUplink(1000000);
    ASSERT_EQ(Subscribe({WithSize(Receiver(31, 3000000, {1}), 640, 360), Receiver(40, 20000000, {2})}),
              ZEL_S_OK);
    KivEncodeParam record = Record();
    ASSERT_EQ(record.mode_num, 1);
    EXPECT_EQ(record.stream_count, 1);
    EXPECT_EQ(record.mode_idx[0], 2);
    EXPECT_EQ(PictureOf(record, 0), (Picture{640, 360, 30, 639999}));
    EXPECT_EQ(record.vids[0].nNumVids, 2);
    EXPECT_EQ(record.resolution_idx[0], 640 << 16 | 360);
    // Reason 4 says that the uplink is what keeps the 1080p receiver at 640x360. Once both streams
    // fit, the reason is 0 and the two sizes are equal.
    EXPECT_EQ(sink.limits.back(), (RecordingSink::Limit{8160, 920, 4}));

    SetUplink(5000000);
    record = Record();
    ASSERT_EQ(record.mode_num, 2);
    EXPECT_EQ(PictureOf(record, 0), (Picture{640, 360, 30, 639999}));
    // The larger stream gets what the smaller one leaves: 5000000 - 639999 = 4360001. That is
    // above 2500000, so it is 1080p.
    EXPECT_EQ(PictureOf(record, 1), (Picture{1920, 1080, 30, 4360001}));
    EXPECT_EQ(record.stream_index[1], 1);
    EXPECT_EQ(record.uProfileLevelIdc[1], kHighProfile | 40);
    EXPECT_EQ(sink.limits.back(), (RecordingSink::Limit{8160, 8160, 0}));

    // Quality 2 allows 360 lines at most, so both receivers fall into one class again and share
    // its stream.
    controller->SetMeetingVideoQuality(2);
    ASSERT_EQ(Record().mode_num, 1);
    EXPECT_EQ(Record().bandwidth_to_smoothsend[0], 3000000);  // not more than either takes
}

// A class whose own receiver cannot take it is not held to that receiver's bitrate.
TEST_F(CameraStreamsTest, AStreamIsNotHeldToWhatAReceiverThatLeftItTakes) {
    SetUplink(2000000);
    // The second receiver could show 720p but takes only 190000, which is a bitrate of the 320x180
    // class. It therefore joins the first receiver's stream and holds that one to 190000.
    ASSERT_EQ(Subscribe({WithSize(Receiver(31, 3000000, {1}), 320, 180), Receiver(31, 190000, {2}),
                         Receiver(40, 3000000, {3})}),
              ZEL_S_OK);
    const KivEncodeParam record = Record();
    ASSERT_EQ(record.mode_num, 2);
    EXPECT_EQ(PictureOf(record, 0), (Picture{320, 180, 24, 190000}));
    EXPECT_EQ(record.vids[0].nNumVids, 2);
    // The remaining 2000000 - 190000 = 1810000 goes to the third receiver. It decodes 1080p, but
    // that begins at 2500000, so it gets 720p.
    EXPECT_EQ(PictureOf(record, 1), (Picture{1280, 720, 30, 1810000}));
    EXPECT_EQ(record.vids[1].aVidArray[0], 3);
    EXPECT_LE(record.bandwidth_to_smoothsend[0] + record.bandwidth_to_smoothsend[1], 2000000);
}

TEST_F(CameraStreamsTest, AReceiverWithoutH264LimitsIsNotHeldBack) {
    controller->SetSourceType(KIV_SOURCE_AVATAR);
    // Level, size and frame rate stay zero, which counts as no limit and not as a limit of
    // nothing. Only the bitrate is given.
    KivVideoEncCapability receiver{};
    receiver.uMaxBitRate = 20000000;
    ASSERT_EQ(Subscribe({receiver}), ZEL_S_OK);
    EXPECT_EQ(PictureOf(Record(), 0), (Picture{1920, 1080, 30, 11999999}));
    // The low byte 0x34 is 52, so with no level to keep to the stream is labelled with level 5.2.
    EXPECT_EQ(Record().uProfileLevelIdc[0], 0x640C34);
}

// The second one is of the larger class, but admits the smaller picture.
TEST_F(CameraStreamsTest, NoStreamIsLargerThanTheNext) {
    ASSERT_EQ(Subscribe({Receiver(40, 850000, {1}), WithSize(Receiver(31, 4000000, {2}), 768, 432)}), ZEL_S_OK);
    const KivEncodeParam record = Record();
    ASSERT_EQ(record.mode_num, 2);
    // By the ladder 850000 would give 960x540, which is larger than the 768x432 that the other
    // receiver admits. The first stream is cut to 768x432 to keep the order, while each stream
    // keeps its own bitrate.
    EXPECT_EQ(PictureOf(record, 0), (Picture{768, 432, 30, 850000}));
    EXPECT_EQ(PictureOf(record, 1), (Picture{768, 432, 30, 2499999}));
}

// Each case applies one cap to a running 1080p stream and checks the new height, the class in
// mode_idx and the reason told to the sink. The class need not follow the height: with 1080p
// switched off the picture falls to 720 lines, but mode_idx stays 5.
TEST_F(CameraStreamsTest, HostMachineAndCameraCapTheSize) {
    struct Cap {
        void (*set)(IKivEncodeController&);
        uint32_t height;
        int32_t resolution_class;
        uint32_t reason;
    };
    // Only the first element has to name its type. The list's element type is deduced from it, and
    // the plain braces after it are converted.
    for (const Cap& cap : {
             Cap{[](auto& c) { c.SetMeetingVideoQuality(4); }, 720, 4, 1},
             {[](auto& c) { c.SetMeetingVideoQuality(0); }, 90, 0, 1},
             {[](auto& c) { c.SetMeetingVideoQuality(0xFFFFFFFF); }, 90, 0, 1},
             {[](auto& c) { c.SetMeetingVideoQuality(100); }, 1080, 5, 0},
             {[](auto& c) { c.SetDynamicPerformance(2); }, 360, 2, 3},
             {[](auto& c) {
                  c.Enable1080p(false);
                  c.SetDynamicPerformance(5);  // what it is already
              },
              720, 5, 5},
             {[](auto& c) {
                  // Offering the format is not enough. The cap comes with GetCaptureCapability,
                  // which settles on a format.
                  const KivCameraCapability format{zel::ZelI420, 1280, 720, 5, 30};
                  KivCameraCapability chosen;
                  c.SetCaptureCameraCapability(1, &format);
                  c.GetCaptureCapability(1, &format, &chosen);
              },
              720, 4, 2},
             {[](auto& c) {
                  KivVideoEncCapability machine{};
                  // 1280x720 is 80 x 45 = 3600 macroblocks, and 3600 x 30 frames = 108000 per
                  // second, so this machine just manages 720p at 30.
                  machine.uMaxMBPS = 108000;
                  c.SetDPCEncoderCapability(&machine);
              },
              720, 4, 3},
         }) {
        // Caps stay in force once they are set, so each case needs a controller of its own.
        const auto fresh = KivAdopt(CreateEncodeController(KIV_ENCODE_CONTROLLER_SIMULCAST));
        RecordingSink told;
        // The sink reads the record back through this pointer. Left null, told.param would stay
        // zero.
        told.controller = fresh.Get();
        fresh->SetEncodeControllerSink(&told);
        fresh->Enable1080p(true);
        KivSubscribedStreams streams{.uNumStreams = 1, .stStream = {Receiver(40, 20000000)}};
        ASSERT_EQ(fresh->SetSubscribedStreams(&streams), ZEL_S_OK);
        // Makes sure that the stream was at full size before, so that the change below is due to
        // the cap.
        EXPECT_EQ(told.param.encode_height[0], 1080);
        cap.set(*fresh);
        EXPECT_EQ(told.param.encode_height[0], cap.height);
        EXPECT_EQ(told.param.mode_idx[0], cap.resolution_class);
        EXPECT_EQ(told.limits.back().reason, cap.reason);
        // told is declared after fresh and so is destroyed first. The controller must let go of it
        // before that.
        fresh->SetEncodeControllerSink(nullptr);
    }
}

TEST_F(CameraStreamsTest, MachineLimitsFollowItsMacroblockRate) {
    struct Machine {
        uint32_t macroblocks_per_second, performance;
        int32_t rung;
    };
    // The rates lie around what a size needs at 30 frames per second. 160x90 is 10 x 6 = 60
    // macroblocks with the height rounded up, hence 1800, and 1801 already counts as performance
    // 1. 244800 is 8160 x 30 for 1080p and still gives 5, while one more gives 7.
    for (const Machine& machine : {Machine{1000, 0, 9},
                                   {1801, 1, 9},
                                   {7201, 2, 1},
                                   {27601, 4, 3},
                                   {108000, 4, 8},
                                   {108001, 5, 8},
                                   {244800, 5, 9},
                                   {244801, 7, 9}}) {
        const auto fresh = KivAdopt(CreateEncodeController(KIV_ENCODE_CONTROLLER_SIMULCAST));
        KivSubscribedStreams streams{.uNumStreams = 1, .stStream = {Receiver(40, 20000000)}};
        fresh->SetSubscribedStreams(&streams);
        KivVideoEncCapability capability{};
        capability.uMaxMBPS = machine.macroblocks_per_second;
        fresh->SetDPCEncoderCapability(&capability);
        // 99 is in no row of the table, so a call that leaves the variable alone fails the check.
        uint32_t performance = 99;
        fresh->GetPerformanceStatus(&performance);
        EXPECT_EQ(performance, machine.performance) << machine.macroblocks_per_second;
        KivEncoderStatistics statistics;
        fresh->GetEncoderStatistics(&statistics);
        int32_t rungs[4];
        // The controller's rungs are read as the first four integers in owner. Only the fourth is
        // compared.
        std::memcpy(rungs, statistics.owner, sizeof(rungs));
        EXPECT_EQ(rungs[3], machine.rung) << machine.macroblocks_per_second;
    }
}

TEST_F(CameraStreamsTest, StreamsTakeTheShapeOfTheSource) {
    struct Shape {
        int32_t width, height;
        uint32_t small_width, small_height, large_width, large_height;
    };
    ASSERT_EQ(Subscribe({WithSize(Receiver(31, 3000000), 320, 180), Receiver(31, 3000000)}), ZEL_S_OK);
    // A 4:3 source keeps the class's height and gets a smaller width: 180 x 4 / 3 = 240. A wide
    // one keeps the width: 320 x 1080 / 2560 = 135, made even as 134. The upright 480x640 gives
    // the same sizes as 640x480, and 9000x1 shows that no side goes below 2.
    for (const Shape& shape : {Shape{1920, 1080, 320, 180, 1280, 720},
                               {640, 480, 240, 180, 960, 720},
                               {480, 640, 240, 180, 960, 720},
                               {2560, 1080, 320, 134, 1280, 540},
                               {9000, 1, 320, 2, 1280, 2}}) {
        SetSource(KIV_SOURCE_VIDEO, shape.width, shape.height);
        const KivEncodeParam record = Record();
        EXPECT_EQ(record.encode_width[0], shape.small_width) << shape.width;
        EXPECT_EQ(record.encode_height[0], shape.small_height) << shape.width;
        EXPECT_EQ(record.encode_width[1], shape.large_width) << shape.width;
        EXPECT_EQ(record.encode_height[1], shape.large_height) << shape.width;
        EXPECT_EQ(record.resolution_idx[1], shape.large_width << 16 | shape.large_height);
    }
}

// Uplink up and down over all numbers of receivers: whatever comes out may be sent to them.
TEST_F(CameraStreamsTest, RecordsKeepToEveryLimitWhileTheUplinkSweeps) {
    // The vids rise through the whole list and none appears twice. The checks below rely on both
    // to find a receiver's stream and to compare the served vids.
    const KivVideoEncCapability receivers[] = {
        WithSize(Receiver(13, 2000000, {1, 2}), 160, 90),      WithSize(Receiver(21, 3000000, {3}), 320, 180),
        WithSize(Receiver(30, 4000000, {4, 5, 6}), 640, 360),  WithSize(Receiver(31, 4000000, {7}), 960, 540),
        Receiver(31, 5000000, {8, 9, 10, 11, 12, 13, 14, 15}), Receiver(40, 20000000, {16, 17}),
    };
    std::vector<uint32_t> uplinks;
    // Steps of 13 percent cover the range in 47 values. Some of the changes are still too small to
    // be taken, above all at the low end, so the controller also gets tested while it goes by an
    // older report.
    for (double uplink = 50000; uplink < 15000000; uplink *= 1.13)
        uplinks.push_back(static_cast<uint32_t>(uplink));
    uplinks.insert(uplinks.end(), uplinks.rbegin(), uplinks.rend());

    KivTesting::SetFeatureToggle(zelStore::Simul5th, true);
    for (uint32_t set = 1; set < 64; ++set) {
        KivSubscribedStreams streams{};
        std::vector<uint8_t> vids;
        for (size_t i = 0; i < 6; ++i) {
            // Bit i of set decides whether receiver i takes part, so 1 to 63 runs through every
            // choice but the empty one.
            if (!(set >> i & 1)) continue;
            streams.stStream[streams.uNumStreams++] = receivers[i];
            vids.insert(vids.end(), receivers[i].aVids, receivers[i].aVids + receivers[i].uNumVids);
        }
        ASSERT_EQ(controller->SetSubscribedStreams(&streams), ZEL_S_OK);
        // Receiver leaves the size, and the limits that follow from the level, at zero. The
        // controller fills them in while validating, so the limits below are checked against its
        // copy and not against what was sent.
        KivSubscribedStreams validated;
        ASSERT_EQ(controller->GetSubscribedStreams(&validated), ZEL_S_OK);
        ASSERT_EQ(validated.uNumStreams, streams.uNumStreams);
        for (const uint32_t uplink : uplinks) {
            SetUplink(uplink);
            const KivEncodeParam record = Record();
            ASSERT_GE(record.mode_num, 1);
            ASSERT_EQ(record.stream_count, record.mode_num);
            uint64_t sum = 0;
            uint64_t sending = 0;
            std::vector<uint8_t> served;
            for (int32_t i = 0; i < record.mode_num; ++i) {
                sum += record.max_bitrate[i];
                sending += record.bandwidth_to_smoothsend[i];
                ASSERT_GT(record.max_bitrate[i], 0);
                ASSERT_EQ(record.stream_index[i], i);
                ASSERT_EQ(record.resolution_idx[i],
                          KivPackResolution(record.encode_width[i], record.encode_height[i]));
                // Two streams of equal width would be a waste here, so the widths must rise
                // strictly.
                ASSERT_TRUE(i == 0 || record.encode_width[i] > record.encode_width[i - 1]);
                served.insert(served.end(), record.vids[i].aVidArray,
                              record.vids[i].aVidArray + record.vids[i].nNumVids);
                for (uint32_t k = 0; k < validated.uNumStreams; ++k) {
                    const KivVideoEncCapability& limits = validated.stStream[k];
                    // The first vid stands for the whole receiver. If this stream doesn't carry
                    // it, another one does, and the receiver's limits say nothing about this one.
                    if (!std::memchr(record.vids[i].aVidArray, limits.aVids[0], record.vids[i].nNumVids))
                        continue;
                    const double pixels = record.encode_width[i] * record.encode_height[i];
                    ASSERT_LE(record.encode_width[i], limits.uMaxWidth);
                    ASSERT_LE(record.encode_height[i], limits.uMaxHeight);
                    ASSERT_LE(record.encode_frame_rate[i], limits.uMaxFPS);
                    ASSERT_LE(record.max_bitrate[i], limits.uMaxBitRate);
                    // uMaxFS and uMaxMBPS count macroblocks of 16 x 16 = 256 pixels. The
                    // comparison is made in double, so the product with the frame rate can't
                    // overflow.
                    ASSERT_LE(pixels, limits.uMaxFS * 256.0);
                    ASSERT_LE(pixels * record.encode_frame_rate[i], limits.uMaxMBPS * 256.0);
                }
            }
            // The controller may still go by the report before, from which this one differs little.
            ASSERT_LE(sum, uplink + 150000) << set;
            ASSERT_LE(sending, uplink + 150000) << set;
            // Streams list their vids in the order of the streams. Sorted, they must equal the
            // subscribed ones, so nobody is left out or served twice, even at 50000.
            std::sort(served.begin(), served.end());
            ASSERT_EQ(served, vids) << set << " at " << uplink;
        }
    }
}

// All sets of up to four receivers that differ in size or in what they take, under every uplink.
TEST_F(CameraStreamsTest, TheStreamsTogetherKeepToTheUplink) {
    std::vector<KivVideoEncCapability> kinds;
    for (const auto& [width, height] :
         {std::pair{160, 90}, {320, 180}, {640, 360}, {1280, 720}, {1920, 1080}}) {
        for (const uint32_t max_bitrate : {110000, 400000, 3000000}) {
            kinds.push_back(WithSize(Receiver(40, max_bitrate), width, height));
        }
    }
    for (uint32_t set = 1; set < 1u << kinds.size(); ++set) {
        // Of the 32767 sets of 15 kinds this leaves 15 + 105 + 455 + 1365 = 1940.
        if (std::popcount(set) > 4) continue;
        KivSubscribedStreams streams{};
        for (size_t i = 0; i < kinds.size(); ++i) {
            if (set >> i & 1) streams.stStream[streams.uNumStreams++] = kinds[i];
        }
        ASSERT_EQ(controller->SetSubscribedStreams(&streams), ZEL_S_OK);
        // Each report is a sixth below the last, which is enough to be taken. Even the smallest
        // fall, from 130420 to 108683, is more than 20000. So the sum may be held to the uplink
        // itself, without the slack of the sweep above.
        for (double uplink = 6000000; uplink > 100000; uplink /= 1.2) {
            SetUplink(static_cast<uint32_t>(uplink));
            int64_t sum = 0;
            for (int32_t i = 0; i < sink.param.mode_num; ++i) sum += sink.param.max_target_bitrate[i];
            ASSERT_LE(sum, uplink) << "set " << set;
        }
    }
}

// A receiver of a large picture who takes little of it is served before those whose stream costs more.
TEST_F(CameraStreamsTest, WhoTakesLessThanTheClassBelowCostsNobodyHisPicture) {
    SetUplink(700000);
    ASSERT_EQ(Subscribe({WithSize(Receiver(31, 3000000, {1}), 640, 360), Receiver(31, 150000, {2})}), ZEL_S_OK);
    const KivEncodeParam record = Record();
    ASSERT_EQ(record.mode_num, 2);
    // 150000 lies in the 320x180 class, so the second receiver gets a small stream of its own. The
    // first keeps 640x360 with the remaining 700000 - 150000 = 550000, well above the 300000 where
    // that size begins.
    EXPECT_EQ(PictureOf(record, 0), (Picture{320, 180, 21, 150000}));
    EXPECT_EQ(PictureOf(record, 1), (Picture{640, 360, 30, 550000}));
    EXPECT_EQ(record.vids[1].aVidArray[0], 1);
}

TEST_F(CameraStreamsTest, HigherBitratesHoldFromTheNextSubscription) {
    controller->SetHigherBRforVideo(true);
    ASSERT_EQ(Subscribe({WithSize(Receiver(31, 3000000), 320, 180), WithSize(Receiver(31, 3000000), 640, 360)}),
              ZEL_S_OK);
    // Without the higher bitrates these two classes end at 199999 and 639999.
    EXPECT_EQ(Record().max_bitrate[0], 249999);
    EXPECT_EQ(Record().max_bitrate[1], 999999);

    // A receiver of 720p keeps its bitrate when it must do with 360p.
    ASSERT_EQ(Subscribe({Receiver(31, 3000000)}), ZEL_S_OK);
    controller->SetMeetingVideoQuality(2);
    EXPECT_EQ(Record().max_bitrate[0], 2499999);
    controller->SetHigherBRforVideo(false);
    // Quality 2 still holds, so the picture stays at 360 lines and only the bitrate goes back.
    ASSERT_EQ(Subscribe({Receiver(31, 3000000)}), ZEL_S_OK);
    EXPECT_EQ(Record().max_bitrate[0], 639999);
}

TEST_F(CameraStreamsTest, TheEncodersModelKeepsTheSizeWhenTheUplinkFalls) {
    ASSERT_EQ(Subscribe({Receiver(31, 3000000)}), ZEL_S_OK);
    KivEncoderStatistics statistics{};
    // The fifth entry lets 768x432 go down to 500000. By the ladder alone that size ends below
    // 640000, so 550000 would give 640x360.
    const uint32_t lowest[10] = {0, 0, 0, 0, 500000};
    std::memcpy(&statistics.layers[0], lowest, sizeof(lowest));
    controller->SetEncoderStatistics(&statistics);
    SetUplink(700000);
    EXPECT_EQ(Record().encode_width[0], 768);
    SetUplink(550000);
    EXPECT_EQ(Record().encode_width[0], 768);
    // The fall from 550000 is 70000, just over the eighth (68750) that a change needs to be taken.
    // 480000 is below the model's 500000, so the size gives way.
    SetUplink(480000);
    EXPECT_EQ(Record().encode_width[0], 640);
    SetUplink(700000);
    SetUplink(550000);
    // Setting the same value must not make the controller forget that it came from above and drop
    // to the ladder's 640.
    controller->SetDynamicPerformance(5);  // what it is already
    EXPECT_EQ(Record().encode_width[0], 768);
    SetUplink(480000);
    SetUplink(550000);  // rising: the ladder decides
    EXPECT_EQ(Record().encode_width[0], 640);
}

TEST_F(CameraStreamsTest, A4KCameraGivesA4KStream) {
    KivTesting::SetFeatureToggle(zelStore::Enable4K30FPS, true);
    const KivCameraCapability formats[] = {{zel::ZelNV12, 1920, 1080, 5, 30},
                                           {zel::ZelNV12, 3840, 2160, 5, 30}};
    KivCameraCapability chosen;
    controller->Enable4Kp(true);
    controller->SetMeetingVideoQuality(7);
    controller->SetCaptureCameraCapability(2, formats);
    ASSERT_EQ(Subscribe({Receiver(51, 20000000)}), ZEL_S_OK);
    // The camera's formats are known by now, but none has been chosen, so the stream is still
    // 1080p. The choice below raises it without a new subscription.
    EXPECT_EQ(Record().encode_width[0], 1920);
    ASSERT_EQ(controller->GetCaptureCapability(2, formats, &chosen), ZEL_S_OK);
    EXPECT_EQ(chosen.width, 3840);
    EXPECT_EQ(PictureOf(Record(), 0), (Picture{3840, 2160, 30, 11999999}));
    // A frame of 3840x2160 has 32400 macroblocks, far more than level 4 allows, so this receiver
    // brings the stream back to 1080p.
    ASSERT_EQ(Subscribe({Receiver(40, 20000000)}), ZEL_S_OK);
    EXPECT_EQ(Record().encode_width[0], 1920);
}

TEST_F(CameraStreamsTest, HighFrameRateScreensStayReadable) {
    SetSource(KIV_SOURCE_SHARE_HIGH_FPS, 1920, 1080);
    const KivEncodeRule rule{KIV_RULE_SHARE_HIGH_FPS, 300, 400, 20, 7};
    const KivEncodeRuleList rules{1, &rule};
    controller->SetEncodeRules(&rules);
    ASSERT_EQ(Subscribe({Receiver(10, 3000000, {1}), Receiver(40, 20000000, {2})}), ZEL_S_OK);
    KivEncodeParam record = Record();
    ASSERT_EQ(record.mode_num, 2);
    // Level 1 allows 99 macroblocks, much less than the 920 of 640x360. For a screen the size does
    // not go below that, because the text would be lost.
    EXPECT_EQ(PictureOf(record, 0), (Picture{640, 360, 20, 639999}));
    EXPECT_EQ(PictureOf(record, 1), (Picture{1920, 1080, 30, 4000000}));
    uint32_t fps = 0;
    controller->GetMaxOutputFps(&fps);
    EXPECT_EQ(fps, 30);
    controller->EnableHighFidelityHfps(true);
    ASSERT_EQ(Subscribe({Receiver(10, 3000000, {1}), Receiver(40, 20000000, {2})}), ZEL_S_OK);
    // High fidelity lifts the 4000000 that held the large stream before, and it goes up to the
    // 1080p limit.
    EXPECT_EQ(Record().max_bitrate[1], 11999999);
    SetUplink(60000);
    record = Record();
    ASSERT_EQ(record.mode_num, 1);
    // A camera would get 160x90 for 60000. A screen keeps 640x360 and gives up frames instead.
    EXPECT_EQ(PictureOf(record, 0), (Picture{640, 360, 15, 60000}));
}

}  // namespace
