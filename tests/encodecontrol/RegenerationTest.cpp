#include <functional>

#include "ControllerTest.h"
#include "KivEncodeRule.h"
#include "KivEncodedOutput.h"

using namespace torva;

namespace {

// Which operation regenerates the record, by source type: camera, shared screen, shared screen at a high frame
// rate.
struct Operation {
    const char* name;
    std::function<KivResult(IKivEncodeController&)> call;
    KivResult result;
    int regenerations[3];
};

class RegenerationTest : public ControllerTest {};

const KivVideoEncCapability kMachine = [] {
    KivVideoEncCapability machine{};
    machine.uMaxMBPS = 108000;
    return machine;
}();
const uint8_t kVids[] = {1};

const Operation kOperations[] = {
    {"quality", [](auto& c) { return c.SetMeetingVideoQuality(4); }, ZEL_S_OK, {1, 1, 1}},
    {"same quality", [](auto& c) { return c.SetMeetingVideoQuality(5); }, ZEL_S_OK, {0, 0, 0}},
    {"same performance", [](auto& c) { return c.SetDynamicPerformance(5); }, ZEL_S_OK, {1, 1, 1}},
    {"bad performance", [](auto& c) { return c.SetDynamicPerformance(8); }, ZEL_E_FAIL, {0, 0, 0}},
    {"machine", [](auto& c) { return c.SetDPCEncoderCapability(&kMachine); }, ZEL_S_OK, {1, 1, 1}},
    {"payload size", [](auto& c) { return c.SetEncodeMaxPayloadSize(1200); }, ZEL_S_OK, {0, 0, 0}},
    {"periodic IDR", [](auto& c) { return c.SetOption(1, 10); }, ZEL_S_OK, {1, 1, 1}},
    {"same periodic IDR", [](auto& c) { return c.SetOption(0, 0); }, ZEL_S_OK, {0, 0, 0}},
    {"no 90p", [](auto& c) { return c.SetDisable90P(true); }, ZEL_S_OK, {1, 1, 1}},
    {"same 90p", [](auto& c) { return c.SetDisable90P(false); }, ZEL_S_OK, {0, 0, 0}},
    {"1080p", [](auto& c) { return c.Enable1080p(true); }, ZEL_S_OK, {0, 1, 1}},
    {"4K", [](auto& c) { return c.Enable4Kp(true); }, ZEL_S_OK, {0, 0, 0}},
    {"higher bitrates", [](auto& c) { return c.SetHigherBRforVideo(true); }, ZEL_S_OK, {0, 0, 0}},
    {"high fidelity", [](auto& c) { return c.EnableHighFidelityHfps(true); }, ZEL_S_OK, {0, 0, 0}},
    {"AV1", [](auto& c) { return c.UpdateAV1Stat(true); }, ZEL_S_OK, {1, 1, 1}},
    {"same AV1", [](auto& c) { return c.UpdateAV1Stat(false); }, ZEL_S_OK, {0, 0, 0}},
    {"same AV1, poor uplink",
     [](auto& c) {
         c.SetAV1InsufficientBandwidth(true);
         return c.UpdateAV1Stat(false);
     },
     ZEL_S_OK,
     {1, 1, 1}},
    {"landscape", [](auto& c) { return c.SetLegacyLandscape(true); }, ZEL_S_OK, {1, 1, 1}},
    {"uplink switch", [](auto& c) { return c.SetChangeSharingResolutionForUplink(true); }, ZEL_S_OK, {1, 1, 1}},
    {"largest size", [](auto& c) { return c.SetConfigMaxResolution(1280 << 16 | 720); }, ZEL_S_OK, {1, 1, 1}},
    {"same largest size", [](auto& c) { return c.SetConfigMaxResolution(0); }, ZEL_S_OK, {0, 0, 0}},
    {"smallest height", [](auto& c) { return c.SetDownSampleMinHeight(200); }, ZEL_S_OK, {1, 1, 1}},
    {"same smallest height", [](auto& c) { return c.SetDownSampleMinHeight(360); }, ZEL_S_OK, {0, 0, 0}},
    {"largest height", [](auto& c) { return c.SetDownSampleMaxHeight(200); }, ZEL_S_OK, {1, 1, 1}},
    {"no largest height", [](auto& c) { return c.SetDownSampleMaxHeight(0); }, ZEL_S_OK, {0, 0, 0}},
    {"largest frame", [](auto& c) { return c.SetDownSampleMaxFS(200); }, ZEL_S_OK, {1, 1, 1}},
    {"capturer", [](auto& c) { return c.SetCaptureSourceResolution(1280 << 16 | 720); }, ZEL_S_OK, {0, 1, 1}},
    {"capturer of no height",
     [](auto& c) { return c.SetCaptureSourceResolution(1280 << 16); },
     ZEL_S_OK,
     {0, 0, 0}},
    {"model", [](auto& c) { return c.SetModelReferenceBitrate(4194304); }, ZEL_S_OK, {0, 1, 0}},
    {"same model", [](auto& c) { return c.SetModelReferenceBitrate(2097152); }, ZEL_S_OK, {0, 0, 0}},
    {"scale", [](auto& c) { return c.SetBitrateScaleFactor(0, 7); }, ZEL_S_OK, {1, 1, 1}},
    {"scale of no stream", [](auto& c) { return c.SetBitrateScaleFactor(6, 0); }, ZEL_E_INVALIDARG, {0, 0, 0}},
    {"scale too far", [](auto& c) { return c.SetBitrateScaleFactor(0, 8); }, ZEL_E_INVALIDARG, {0, 0, 0}},
    {"other source type", [](auto& c) { return c.SetSourceType(KIV_SOURCE_FILE); }, ZEL_S_OK, {1, 1, 1}},
    {"downlink", [](auto& c) { return c.UpdateLinksStat(0, 1, kVids, 500000); }, ZEL_S_OK, {1, 1, 1}},
    {"downlink of stream 0",
     [](auto& c) { return c.UpdateLinksStat(0, 0, kVids, 500000); },
     ZEL_S_OK,
     {1, 1, 1}},
    {"downlink not measured", [](auto& c) { return c.UpdateLinksStat(0, 1, kVids, 0); }, ZEL_S_OK, {0, 0, 0}},
    {"downlink of no one",
     [](auto& c) { return c.UpdateLinksStat(1, 0, kVids, 1); },
     ZEL_E_INVALIDARG,
     {0, 0, 0}},
    {"downlink of stream 6",
     [](auto& c) { return c.UpdateLinksStat(6, 1, kVids, 1); },
     ZEL_E_INVALIDARG,
     {0, 0, 0}},
};

TEST_F(RegenerationTest, EveryOperationRegeneratesWhatItConcerns) {
    constexpr KivVideoSourceType kTypes[] = {KIV_SOURCE_VIDEO, KIV_SOURCE_SHARE, KIV_SOURCE_SHARE_HIGH_FPS};
    for (const Operation& operation : kOperations) {
        for (int i = 0; i < 3; ++i) {
            const auto fresh = KivAdopt(CreateEncodeController(KIV_ENCODE_CONTROLLER_SIMULCAST));
            fresh->SetSourceType(kTypes[i]);
            KivSubscribedStreams streams{.uNumStreams = 1, .stStream = {Receiver(31, 3000000, {1})}};
            ASSERT_EQ(fresh->SetSubscribedStreams(&streams), ZEL_S_OK);
            RecordingSink counter;
            fresh->SetEncodeControllerSink(&counter);
            EXPECT_EQ(operation.call(*fresh), operation.result) << operation.name;
            EXPECT_EQ(counter.modified, operation.regenerations[i]) << operation.name << ", type " << kTypes[i];
        }
    }
}

TEST_F(RegenerationTest, NullsAreRefused) {
    uint32_t number = 0;
    const KivEncodeRuleList no_rules{1, nullptr};
    const KivResult results[] = {
        controller->SetCaptureCameraCapability(1, nullptr),
        controller->GetCaptureCapability(1, nullptr, nullptr),
        controller->GetPerformanceStatus(nullptr),
        controller->SetDPCEncoderCapability(nullptr),
        controller->SetMaxEncoderCapability(nullptr),
        controller->GetMaxEncoderCapability(nullptr),
        controller->SetSubscribedStreams(nullptr),
        controller->GetSubscribedStreams(nullptr),
        controller->GetEncoderStatistics(nullptr),
        controller->SetEncoderStatistics(nullptr),
        controller->UpdateUpLinkStat(nullptr, 0),
        controller->UpdateLinksStat(0, 0, nullptr, 0),
        controller->SetSourceInfo(nullptr),
        controller->GetSourceInfo(nullptr),
        controller->GetEncodeConfiguration(nullptr),
        controller->GetMinMaxLevelBitrate(&number, nullptr, &number),
        controller->SetEncodeRules(nullptr),
        controller->SetEncodeRules(&no_rules),
        controller->GetMaxOutputFps(nullptr),
        controller->GetAV1RGBEncoding(nullptr),
        controller->GetAV1InsufficientBandwidth(nullptr),
    };
    for (size_t i = 0; i < std::size(results); ++i) EXPECT_EQ(results[i], ZEL_E_INVALIDARG) << i;
}

TEST_F(RegenerationTest, OnlyTheSimulcastControllerExists) {
    EXPECT_EQ(CreateEncodeController(KivEncodeControllerType{0}), nullptr);
    EXPECT_EQ(CreateEncodeController(KivEncodeControllerType{2}), nullptr);
    EXPECT_EQ(controller->AddRef(), 2);
    EXPECT_EQ(controller->Release(), 1);
}

TEST_F(RegenerationTest, StartsWithoutStreamsAndAsksForNothing) {
    KivSourceInfo info{};
    ASSERT_EQ(controller->GetSourceInfo(&info), ZEL_S_OK);
    EXPECT_EQ(info.nType, KIV_SOURCE_VIDEO);
    EXPECT_EQ(info.nWidth, 1920);
    EXPECT_EQ(info.nHeight, 1080);
    EXPECT_EQ(info.nFrameRate, 30);

    const KivCameraCapability format{zel::ZelI420, 1280, 720, 5, 30};
    controller->SetCaptureCameraCapability(1, &format);
    SetUplink(1000000);
    controller->SetSourceType(KIV_SOURCE_SHARE_HIGH_FPS);
    controller->UpdateAV1Stat(true);
    EXPECT_EQ(sink.modified, 3);
    EXPECT_EQ(sink.param.mode_num, 0);
    EXPECT_EQ(sink.param.rc_mode, 2);
    EXPECT_EQ(sink.param.denoise_mode, -1);
    EXPECT_TRUE(sink.formats.empty());
    EXPECT_TRUE(sink.limits.empty());
}

TEST_F(RegenerationTest, PayloadAndCapabilityLimitNalUnits) {
    const auto limit = [&](uint32_t payload, uint32_t capability) {
        KivVideoEncCapability maximum = Receiver(31, 1000000);
        maximum.uMaxNalUnitSize = capability;
        controller->SetMaxEncoderCapability(&maximum);
        controller->SetEncodeMaxPayloadSize(payload);
        return Record().max_nalu_size;
    };
    EXPECT_EQ(limit(0, 0), 0);
    EXPECT_EQ(limit(1200, 0), 1200);
    EXPECT_EQ(limit(1200, 1000), 1000);
    EXPECT_EQ(limit(0, 1000), 1000);
}

TEST_F(RegenerationTest, AbsurdValuesAreSurvived) {
    KivTesting::KeepLog(4);
    ASSERT_EQ(Subscribe({Receiver(51, 0xFFFFFFFF, {2}), Receiver(10, 1, {1})}), ZEL_S_OK);
    const KivEncodeRule rules[] = {{1, -5, 0x7FFFFFFF, -1, -1}, {2, 0, 0x7FFFFFFF, -7, 3}};
    const KivEncodeRuleList list{2, rules};
    controller->SetEncodeRules(&list);
    KivEncoderStatistics statistics;
    std::memset(&statistics, 0xFF, sizeof(statistics));
    controller->SetEncoderStatistics(&statistics);
    controller->SetDownSampleMaxFS(50);
    for (const uint32_t quality : {0xFFFFFFFFu, 0x80000000u, 6u, 100u, 0x7FFFFFFFu}) {
        for (const int32_t type : {-1, 0, 1, 2, 3, 4, 5, 6, 7}) {
            controller->SetMeetingVideoQuality(quality);
            controller->SetModelReferenceBitrate(~quality);
            SetSource(type, 0x7FFFFFFF, 1, 0.01f);
            SetSource(type, 1, 0x7FFFFFFF, 1e30f);
            for (const uint32_t uplink : {1u, 0xFFFFFFFFu}) {
                SetUplink(uplink);
                const KivEncodeParam record = Record();
                ASSERT_GE(record.mode_num, 1);
                for (int32_t i = 0; i < record.mode_num; ++i) {
                    EXPECT_GE(record.encode_width[i], 2);
                    EXPECT_GE(record.encode_height[i], 2);
                    EXPECT_GE(record.max_bitrate[i], 0);
                    EXPECT_GT(record.encode_frame_rate[i], 0);
                }
            }
        }
    }
}

TEST_F(RegenerationTest, FollowsTheHosts3DCapture) {
    constexpr uint32_t kOwnGroup = 0xFFFFFFFF;
    KivTesting::SetConfig("Enable3DCaptureMode", 0, kOwnGroup);
    ASSERT_EQ(controller->InitZelConfig(1, 1, 0), ZEL_S_OK);
    ASSERT_EQ(Subscribe({WithSize(Receiver(31, 3000000), 640, 360)}), ZEL_S_OK);
    EXPECT_EQ(sink.modified, 1);
    SetSource(KIV_SOURCE_VIDEO, 3840, 1080);
    KivTesting::SetConfig("Enable3DCaptureMode", 1, kOwnGroup);
    KivTesting::SetConfig("Enable3DCaptureMode", 1, kOwnGroup);
    KivTesting::SettleConfig();
    EXPECT_EQ(sink.modified, 3);
    EXPECT_EQ(Record().encode_width[0], 1280);
    EXPECT_EQ(Record().encode_height[0], 360);

    // 540p is not widened, so what is below must not be wider.
    ASSERT_EQ(Subscribe({WithSize(Receiver(31, 3000000), 640, 360), Receiver(31, 850000)}), ZEL_S_OK);
    ASSERT_EQ(Record().mode_num, 2);
    EXPECT_EQ(Record().encode_width[0], 960);
    EXPECT_EQ(Record().encode_width[1], 960);
}

}  // namespace
