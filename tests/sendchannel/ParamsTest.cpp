#include <gtest/gtest.h>

#include <set>

#include "KivEncodeRule.h"
#include "KivHardware.h"
#include "KivHardwareRuntimes.h"
#include "KivProcessState.h"
#include "KivSourceChannelConfig.h"
#include "RecordingEncoder.h"
#include "SendHost.h"
#include "StoreReports.h"

namespace kivtest {
namespace {

constexpr KivResult kOk = ZEL_S_OK;
constexpr KivResult kFail = ZEL_E_FAIL;
constexpr KivResult kBad = ZEL_E_INVALIDARG;
constexpr KivResult kNull = ZEL_E_POINTER;

enum Taker {
    kController,  // alone: without one everything is accepted
    kEncoder,     // kept, but refused without one
    kChannel,
};

// What a host may pass, and the answers to it.
struct Row {
    uint32_t id;
    Taker taker;
    std::vector<uint32_t> record;  // the right one, filled up by zeros
    uint32_t length;
    KivResult none, shorter, longer;
    const char* reached;  // by an encoder's option, or in the controller's own words
    KivVideoSourceType source = KIV_SOURCE_VIDEO;
};

constexpr uint32_t kValueAlone = 0;
const std::vector<uint32_t> kCapability{66 << 16 | 31, 108000, 3600, 30, 2000000};

const Row kSet[]{
    {0, kChannel, {}, kValueAlone, kOk, kOk, kOk, "SetP2Pmode 1"},
    {3, kController, {4, 15}, 8, kBad, kBad, kBad, "m_nMeetingVideoQuality = 4"},
    {6, kController, {300}, 4, kBad, kBad, kBad, "enable_periodic_IDR = 1, idr_interval = 300"},
    {7, kChannel, {1, 1920, 1080, 0x41F00000}, 16, kNull, kBad, kOk, "pSourceInfo->nWidth = 1920"},
    {15, kChannel, {}, kValueAlone, kOk, kOk, kOk, ""},
    {16, kEncoder, {}, kValueAlone, kOk, kOk, kOk, "5=1"},
    {19, kController, {}, kValueAlone, kOk, kOk, kOk, "iMaxPayloadSize = 1"},
    {20, kController, kCapability, 80, kBad, kBad, kBad, "uMaxFS = 3600"},
    {22, kChannel, {1, 0, 66 << 16 | 31, 108000, 3600, 30, 2000000}, 488, kBad, kBad, kBad, "uMaxFS = 3600"},
    {27, kEncoder, {}, kValueAlone, kOk, kOk, kOk, "6=0"},
    {29, kController, {1}, 1, kNull, kBad, kBad, "m_bLegacyLandscape=1"},
    {30, kChannel, {}, kValueAlone, kOk, kOk, kOk, ""},
    {31, kChannel, {}, kValueAlone, kOk, kOk, kOk, ""},
    {32, kController, {}, kValueAlone, kOk, kOk, kOk, "ENCODECONTROL_DISABLE_90P1"},
    {33, kEncoder, {}, kValueAlone, kOk, kOk, kOk, "9=1"},
    {34, kController, {}, kValueAlone, kOk, kOk, kOk, "m_bEnable1080p = 1"},
    {35, kChannel, {}, kValueAlone, kOk, kOk, kOk, ""},
    {36, kChannel, {}, kValueAlone, kOk, kOk, kOk, "10=1"},
    {37, kController, {}, kValueAlone, kOk, kOk, kOk, "m_nPerformanceDynamic = 1"},
    {38, kEncoder, {3}, 4, kBad, kBad, kBad, "11=3"},
    {39, kEncoder, {2}, 2, kBad, kBad, kBad, "12=2"},
    {40, kEncoder, {7}, 4, kBad, kBad, kBad, "13=7"},
    {41, kController, kCapability, 80, kBad, kBad, kBad, "ENCODECONTROL_DPC_VIDEO_QUALITY"},
    {48, kChannel, {6, 1}, 8, kBad, kBad, kOk, "14=6:1"},
    {48, kChannel, {8, 1}, 8, kBad, kBad, kOk, "SetHigherBRforVideo"},
    {50, kChannel, {}, kValueAlone, kOk, kOk, kOk, "15=1"},
    {51, kChannel, {}, kValueAlone, kOk, kOk, kOk, ""},
    {52, kChannel, {}, kValueAlone, kOk, kOk, kOk, ""},
    {53, kChannel, {}, kValueAlone, kOk, kOk, kOk, ""},
    {54, kChannel, {77, 1}, 8, kFail, kFail, kFail, "21=4294967373"},
    {55, kController, {}, kValueAlone, kOk, kOk, kOk, "EnableHighFidelityHfps = 1"},
    {56, kChannel, {}, kValueAlone, kOk, kOk, kOk, ""},
    {57, kController, {}, kValueAlone, kOk, kOk, kOk, "m_bEnable4Kp = 1"},
    {64, kChannel, {}, kValueAlone, kOk, kOk, kOk, ""},
    {66, kChannel, {3}, 4, kBad, kBad, kBad, ""},
    {71, kChannel, {}, kValueAlone, kOk, kOk, kOk, ""},
    {73, kChannel, {}, kValueAlone, kOk, kOk, kOk, ""},
    {80, kChannel, {}, kValueAlone, kOk, kOk, kOk, "m_dataSwitchSize=5"},
    {0x10001, kController, {720}, 4, kNull, kBad, kBad, "m_nSourceDownSampleMinHeight = 720"},
    {0x10002, kController, {1080}, 4, kNull, kBad, kBad, "m_nSourceDownSampleMaxHeight = 1080"},
    {0x10003,
     kController,
     {1600 << 16 | 900},
     4,
     kNull,
     kBad,
     kBad,
     "m_nCaptureSourceWidth = 1600",
     KIV_SOURCE_SHARE},
    {0x10005, kChannel, {3}, 4, kBad, kBad, kBad, "m_eSourceType=3"},
    {0x10007, kController, {3600}, 4, kNull, kBad, kBad, "m_nSourceDownSampleMaxFS = 3600"},
    {0x10008, kChannel, {}, kValueAlone, kOk, kOk, kOk, "m_bEnableChangeSharingResolutionForUplink=1"},
    {0x10009, kChannel, {}, kValueAlone, kOk, kOk, kOk, ""},
    {0x10010, kChannel, {1920, 1080, 10, 10, 320, 180}, 28, kBad, kBad, kBad, ""},
    {0x10011, kController, {}, 16, kNull, kBad, kOk, ""},
    {0x10014, kChannel, {}, kValueAlone, kOk, kOk, kOk, ""},
    {0x10015, kChannel, {}, kValueAlone, kOk, kOk, kOk, ""},
    {0x10016, kChannel, {1}, 4, kOk, kOk, kOk, ""},
    {0x10017, kChannel, {5}, 4, kFail, kFail, kFail, ""},
    {0x10018, kController, {1280 << 16 | 720}, 4, kNull, kBad, kBad, "m_nConfigWidth = 1280"},
    {0x10019, kChannel, {}, kValueAlone, kOk, kOk, kOk, ""},
    // Not this channel's, or nobody's
    {1, kChannel, {}, kValueAlone, kOk, kOk, kOk, ""},
    {9, kChannel, {}, kValueAlone, kOk, kOk, kOk, ""},
    {81, kChannel, {}, kValueAlone, kOk, kOk, kOk, ""},
    {0x10006, kChannel, {}, kValueAlone, kOk, kOk, kOk, ""},
    {0x10012, kChannel, {}, kValueAlone, kOk, kOk, kOk, ""},
};

// Memory of just that length, so that reading past it is seen.
std::unique_ptr<uint8_t[]> MakeRecord(const Row& row, uint32_t length) {
    std::vector<uint8_t> bytes(std::max<size_t>(length, 488));
    std::copy_n(reinterpret_cast<const uint8_t*>(row.record.data()), row.record.size() * 4, bytes.begin());
    if (row.id == KIV_SHARE_SPC_FPS_INFO) {
        static constexpr KivEncodeRule kRule{KIV_RULE_SHARE, 0, 2000, 12, 5};
        const KivEncodeRuleList rules{1, &kRule};
        std::memcpy(bytes.data(), &rules, sizeof(rules));
    }
    std::unique_ptr<uint8_t[]> record(new uint8_t[length]);
    std::copy_n(bytes.begin(), length, record.get());
    return record;
}

class ParamsTest : public testing::Test {
protected:
    ParamsTest() {
        KivTesting::SetTime(1000000);
        KivTesting::KeepLog(2);
    }
    void Attach(CKivVideoSourceChannel& channel) {
        ASSERT_EQ(channel.AttachInterface(KIV_INTERFACE_ENCODER, m_encoder.Get()), kOk);
        m_encoder->Take();
    }
    std::string TakeOptions() {
        std::string text;
        for (const std::string& note : m_encoder->Take()) text += note + " ";
        return text;
    }
    // The worker has coded it on return.
    void Deliver(CKivVideoSourceChannel& channel) {
        channel.DeliverImage(MakeSample(*m_pool, MakePicture(64, 64, 0), m_time += 33).Get());
        KivTesting::AdvanceTime(33000);
    }

    KivTestScope m_scope;
    KivPtr<RecordingEncoder> m_encoder{new RecordingEncoder};
    KivPtr<IKivVideoSampleAllocator> m_pool = MakeAllocator();
    uint32_t m_time = 1000;
};

TEST_F(ParamsTest, EachIsAnsweredAndReachesItsTaker) {
    for (const Row& row : kSet) {
        for (const std::string missing : {"nothing", "encoder", "controller"}) {
            const bool has_encoder = missing != "encoder";
            const bool has_controller = missing != "controller";
            const KivPtr<CKivVideoSourceChannel> channel =
                MakeSourceChannel(row.source, 1000, has_controller ? 0 : 1);
            if (has_encoder) Attach(*channel);
            KivTesting::TakeLog();

            const uint32_t on = 1;
            const auto expect = [&](KivResult expected, const char* what, uint32_t length, bool record) {
                if (row.taker == kController && !has_controller) expected = kOk;
                if (row.taker == kEncoder && !has_encoder && expected == kOk) expected = kFail;
                const std::unique_ptr<uint8_t[]> data = MakeRecord(row, length);
                EXPECT_EQ(channel->SetParams(row.id, &on, record ? data.get() : nullptr, length), expected)
                    << row.id << " with " << what << ", missing: " << missing;
                if (expected != kOk) {
                    EXPECT_EQ(TakeOptions(), "") << row.id;
                }
            };
            expect(row.none, "no record", 0, false);
            if (row.length != 0) expect(row.shorter, "a short record", row.length - 1, true);
            expect(row.longer, "a long record", row.length + 1, true);
            expect(kOk, "the right record", row.length, true);

            if (!has_encoder || !has_controller) continue;
            const std::string heard = KivTesting::TakeLog() + TakeOptions();
            EXPECT_NE(heard.find(row.reached), std::string::npos) << row.id << " isn't heard of in\n" << heard;
        }
    }
}

TEST_F(ParamsTest, AValueThatIsReadMustBeThere) {
    const KivPtr<CKivVideoSourceChannel> channel = MakeSourceChannel();
    Attach(*channel);
    uint32_t word = 1;
    for (const uint32_t id : {0, 6, 16, 30, 34, 36, 50, 80, 0x10009, 0x10016}) {
        EXPECT_EQ(channel->SetParams(id, nullptr, &word, sizeof(word)), kBad) << id;
    }
    EXPECT_EQ(TakeOptions(), "");
    const uint32_t off = 0;  // no interval is needed to end key frames at intervals
    EXPECT_EQ(channel->SetParams(KIV_PERIAD_INTRA_CODING, &off, nullptr, 0), kOk);
}

TEST_F(ParamsTest, WhatCanBeAskedForIsAnswered) {
    struct Question {
        uint32_t id;
        uint32_t length;
        KivResult none, shorter, longer;
        KivResult without_controller;
    };
    const Question questions[]{
        {7, 16, kBad, kBad, kBad, kFail},    {20, 80, kBad, kBad, kBad, kFail},
        {21, 744, kBad, kBad, kOk, kOk},     {22, 488, kBad, kBad, kBad, kFail},
        {23, 660, kBad, kBad, kBad, kFail},  {37, 4, kBad, kBad, kOk, kFail},
        {0x10012, 4, kBad, kBad, kBad, kOk}, {0x10017, 4, kBad, kBad, kBad, kOk},
        {3, 8, kOk, kOk, kOk, kOk},
    };
    for (const bool has_controller : {true, false}) {
        const KivPtr<CKivVideoSourceChannel> channel =
            MakeSourceChannel(KIV_SOURCE_VIDEO, 1000, has_controller ? 0 : 1);
        EXPECT_EQ(SetViewers(*channel, {{7, 1280, 720, 2500000}}), kOk);
        for (const Question& question : questions) {
            const auto ask = [&](uint32_t length) {
                const std::unique_ptr<uint8_t[]> record(new uint8_t[length]{KIV_SOURCE_SHARE});
                return channel->GetParams(question.id, nullptr, record.get(), length);
            };
            EXPECT_EQ(channel->GetParams(question.id, nullptr, nullptr, question.length), question.none)
                << question.id;
            EXPECT_EQ(ask(question.length - 1), question.shorter) << question.id;
            EXPECT_EQ(ask(question.length), has_controller ? kOk : question.without_controller) << question.id;
            const KivResult longer =
                question.longer == kOk && !has_controller ? question.without_controller : question.longer;
            EXPECT_EQ(ask(question.length + 1), longer) << question.id;
        }
        EXPECT_EQ(channel->GetParams(KIV_VIDEO_CONTENT_DETECT_RESULT, nullptr, &m_time, 0), kBad);
        KivSourceInfo camera{KIV_SOURCE_VIDEO, 0, 0, 0};
        EXPECT_EQ(channel->GetParams(KIV_SOURCE_INFO, nullptr, &camera, sizeof(camera)), ZEL_E_NOTIMPL);
        uint32_t hardware = 7;
        EXPECT_EQ(channel->GetParams(KIV_HARDWARE_ACCELERATOR, &hardware, nullptr, 0), kOk);
        EXPECT_EQ(hardware, 0u);
        EXPECT_EQ(channel->GetParams(KIV_HARDWARE_ACCELERATOR, nullptr, nullptr, 0), kBad);
    }
}

TEST_F(ParamsTest, EveryEncoderIsToldWhatWasSetBefore) {
    const KivPtr<CKivVideoSourceChannel> channel = MakeSourceChannel();
    const auto set = [&]<class T>(uint32_t id, uint32_t value, T record) {
        channel->SetParams(id, &value, &record, sizeof(record));
    };
    set(KIV_ZEL_IDENTITY, 0, uint64_t{1} << 32 | 77);
    set(KIV_ENTROPY_MODE, 1, 0);
    set(KIV_VIDEO_ENCODE_SIMULCAST_AVC, 1, 0);
    set(KIV_SCREEN_CONTENT_STRATEGY, 2, 0);
    set(KIV_VIDEO_CONTENT_DETECT, 1, 0);
    set(KIV_VIDEO_TEMPORAL_LAYER_NUM, 0, 3);
    set(KIV_VIDEO_ENCODER_MULTI_THREAD, 0, uint16_t{2});
    for (const int32_t speed : {INT32_MAX, -1}) set(KIV_VIDEO_AV1_ENCODER_SPEED, 0, speed);
    set(KIV_VIDEO_ADAPTIVE_FPS, 1, 0);
    // Nine at most; one of them can change.
    for (uint32_t id = 1; id <= 10; ++id) set(KIV_VIDEO_STRATEGY, 0, KivVideoStrategy{10 + id, 1});
    set(KIV_VIDEO_STRATEGY, 0, KivVideoStrategy{12, 5});

    const auto expect_all = [&](const char* av1_simulcast) {
        const std::string all =
            std::string("21=4294967373 6=0 5=1 2=1 10=1 11=3 12=2 9=2 13=-1 22=0 15=1 29=0 ") + av1_simulcast +
            " 26=0 27=0 record "
            "14=11:1 14=12:5 14=13:1 14=14:1 14=15:1 14=16:1 14=17:1 14=18:1 14=19:1";
        const std::string told = TakeOptions();
        EXPECT_NE(told.find(all), std::string::npos) << told;
    };
    KivTesting::SetFeatureToggle(zelStore::EnableAV1MainVideo, true);
    KivTesting::SetFeatureToggle(zelStore::EnableAV1VideoSimul, true);
    channel->AttachInterface(KIV_INTERFACE_ENCODER, m_encoder.Get());
    expect_all("30=0");  // told with the controller's first record
    ASSERT_EQ(channel->StartSend(), kOk);
    EXPECT_EQ(TakeOptions(), "key frame -1 ");
    Deliver(*channel);
    set(KIV_VIDEO_ENABLE_AV1, 1, 0);  // the codec may change
    TakeOptions();
    Deliver(*channel);
    expect_all("30=1");
    channel->StopSend();
    EXPECT_EQ(m_encoder->sink, nullptr);  // the host may go on with it
    KivTesting::TakeLog();
    ASSERT_EQ(channel->StartSend(), kOk);  // with an encoder of its own
    EXPECT_NE(KivTesting::TakeLog().find("ENCODER_CONFIG_ENTROPY_MODE iOption=5,value=1"), std::string::npos);
    channel->AttachInterface(KIV_INTERFACE_ENCODER, m_encoder.Get());
    expect_all("30=1");
    set(KIV_SOURCE_INFO, 0, KivSourceInfo{KIV_SOURCE_VIDEO, 640, 360, 30});
    EXPECT_EQ(TakeOptions(), "2=1 ");
    set(KIV_VIDEO_STRATEGY, 0, KivVideoStrategy{0, 0});
    set(KIV_VIDEO_STRATEGY, 0, KivVideoStrategy{6, 1});
    Attach(*channel);
    channel->DetachInterface(KIV_INTERFACE_ENCODER, &m_time);  // another one
    EXPECT_NE(m_encoder->sink, nullptr);
    channel->DetachInterface(KIV_INTERFACE_ENCODER, m_encoder.Get());
    EXPECT_EQ(m_encoder->sink, nullptr);
    channel->AttachInterface(KIV_INTERFACE_ENCODER, m_encoder.Get());
    EXPECT_TRUE(TakeOptions().ends_with(" record 14=6:1 "));

    set(KIV_SUSPEND_INPUT, 1, 0);
    Deliver(*channel);
    EXPECT_EQ(TakeOptions(), "");
    set(KIV_SUSPEND_INPUT, 0, 0);
    Deliver(*channel);
    EXPECT_NE(TakeOptions().find("picture"), std::string::npos);
}

TEST_F(ParamsTest, PicturesAreTreatedAsWasSet) {
    NotifyRecorder notices;
    const KivPtr<CKivVideoSourceChannel> channel = MakeSourceChannel();
    channel->SetNotifySink(&notices);
    Attach(*channel);
    ASSERT_EQ(channel->StartSend(), kOk);
    struct Case {
        uint32_t id;
        uint32_t value;
        KivVideoStrategy strategy;
        const char* told;
        bool expected = true;
        uint32_t pause = 10000;  // so often the encoder is asked for statistics
    };
    const Case cases[]{
        {KIV_ENABLE_LANCZOS_TUNE, 1, {}, " 28=1 "},
        {KIV_ENABLE_LANCZOS_TUNE, 0, {}, " 28=0 "},
        {KIV_SET_IMMERSIVE_ENABLE_SEI, 7, {}, " 19=1 "},
        {KIV_DISABLE_DENOISE, 1, {}, " bypass 0 "},
        {KIV_DISABLE_DENOISE, 0, {}, " bypass 1 "},
        {KIV_VIDEO_STRATEGY, 0, {6, 1}, " statistics "},
        {KIV_VIDEO_STRATEGY, 0, {7, 1}, " statistics "},
        {KIV_VIDEO_STRATEGY, 0, {7, 1}, " statistics ", false, 9999},
        {KIV_VIDEO_STRATEGY, 0, {6, 0}, " statistics ", false},
    };
    for (const Case& test : cases) {
        KivVideoStrategy strategy = test.strategy;
        ASSERT_EQ(channel->SetParams(test.id, &test.value, &strategy, sizeof(strategy)), kOk);
        TakeOptions();
        notices.Take();
        m_time += test.pause - 33;
        Deliver(*channel);
        std::string told = " " + TakeOptions();
        for (const std::string& notice : notices.Take()) told += notice + " ";
        EXPECT_EQ(told.find(test.told) != std::string::npos, test.expected) << test.told << "in" << told;
    }
}

TEST_F(ParamsTest, FailuresOfTheEncoderAreToldAndRemembered) {
    NotifyRecorder notices;
    const KivPtr<CKivVideoSourceChannel> channel = MakeSourceChannel();
    channel->SetNotifySink(&notices);
    Attach(*channel);
    const uint32_t on = 1;
    channel->SetParams(KIV_VIDEO_ENABLE_AV1, &on, nullptr, 0);
    ASSERT_EQ(channel->StartSend(), kOk);
    for (const KivResult failure : {ZEL_E_VIDEO_AV1_ENCODE, ZEL_E_FAIL, ZEL_E_VIDEO_HW_ENCODE, kOk}) {
        m_encoder->result = failure;
        Deliver(*channel);
        m_encoder->result = kOk;
        EXPECT_EQ(
            notices.Count("failure " + std::to_string(ZEL_E_VIDEO_AV1_ENCODE) + " " + std::to_string(failure)),
            failure != kOk);
        TakeOptions();
        Deliver(*channel);  // AV1 begins anew, once
        EXPECT_EQ(TakeOptions().find("24=1 ") != std::string::npos, failure == ZEL_E_VIDEO_AV1_ENCODE);
        // Hardware that failed is never used again.
        KivTesting::TakeLog();
        channel->SetParams(KIV_HARDWARE_ACCELERATOR, &on, nullptr, 0);
        const bool given_up = failure == ZEL_E_VIDEO_HW_ENCODE || failure == kOk;
        EXPECT_EQ(KivTesting::TakeLog().find("m_bHwFatal=1") != std::string::npos, given_up) << failure;
    }
}

TEST_F(ParamsTest, AHostThatComesLateHearsOfNothingThatIsOver) {
    NotifyRecorder notices;
    const KivPtr<CKivVideoSourceChannel> channel = MakeSourceChannel(KIV_SOURCE_SHARE);
    Attach(*channel);
    KivSourceInfo window{KIV_SOURCE_SHARE, 320, 180, 5};
    channel->SetParams(KIV_SOURCE_INFO, nullptr, &window, sizeof(window));
    ASSERT_EQ(SetViewers(*channel, {{7, 320, 180, 300000}}), kOk);
    ASSERT_EQ(channel->StartSend(), kOk);
    const auto deliver = [&](int height) {
        channel->DeliverImage(MakeSample(*m_pool, MakePicture(320, height, 0), m_time += 1000).Get());
        KivTesting::AdvanceTime(1000000);
    };
    m_encoder->result = ZEL_E_FAIL;
    for (int i = 0; i < 70; ++i) deliver(200);  // too small one way
    m_encoder->result = kOk;
    deliver(180);
    channel->SetNotifySink(&notices);
    deliver(180);
    EXPECT_GT(notices.Count("streams"), 0);
    EXPECT_EQ(notices.Count("failure"), 0);
    EXPECT_EQ(notices.Count("minute"), 0);
}

// A started channel whose encoder was taken away, or couldn't be made, makes one with the next setting.
TEST_F(ParamsTest, AMissingEncoderIsMadeWithTheNextSetting) {
    SendCall call;
    ASSERT_EQ(SetViewers(*call.channel, {{7, 320, 180, 300000}}), kOk);
    const uint32_t on = 1, off = 0;
    const auto send = [&] {
        call.Deliver(MakePicture(320, 180, 0), m_time += 33);
        KivTesting::AdvanceTime(33000);
        return std::exchange(call.rtp.received[7], {}).size();
    };
    for (const bool starts : {false, true}) {  // or sets something
        KivTesting::FailNext("cobh264.dll", 126, 1000);
        EXPECT_EQ(call.channel->StartSend(), ZEL_E_OUTOFMEMORY);
        EXPECT_EQ(send(), 0u);
        KivTesting::FailNext("cobh264.dll", 126, 0);
        EXPECT_EQ(starts ? call.channel->StartSend()
                         : call.channel->SetParams(KIV_ENABLE_ENCODE_BUFFER, &off, nullptr, 0),
                  kOk);
        EXPECT_EQ(send(), 1u);
        call.channel->StopSend();
    }
    ASSERT_EQ(call.channel->StartSend(), kOk);
    void* encoder = nullptr;
    ASSERT_EQ(call.channel->GetInterface(KIV_INTERFACE_ENCODER, &encoder), kOk);
    ASSERT_EQ(call.channel->DetachInterface(KIV_INTERFACE_ENCODER, encoder), kOk);
    EXPECT_EQ(send(), 0u);
    ASSERT_EQ(call.channel->SetParams(KIV_VIDEO_ENABLE_AV1, &on, nullptr, 0), kOk);
    EXPECT_EQ(send(), 1u);
    ASSERT_EQ(call.channel->StopSend(), kOk);
    ASSERT_EQ(call.channel->SetParams(KIV_VIDEO_ENABLE_AV1, &off, nullptr, 0), kOk);
    EXPECT_EQ(send(), 0u);
}

// A graphics adapter codes a shared screen only if it is Intel's and its runtime new enough.
TEST_F(ParamsTest, SharedScreensAskForMoreOfAnAdapter) {
    KivProcessState& state = KivGetProcessState();
    KivTesting::InstallRuntime("libmfxhw64.dll");
    ASSERT_EQ(KivIntelMediaInit(), 1);
    const struct {
        KivVideoSourceType source;
        bool intel;
        const char* version;
        bool hardware;
    } cases[]{{KIV_SOURCE_SHARE, true, "1.16", true},           {KIV_SOURCE_SHARE, true, "1.15", false},
              {KIV_SOURCE_SHARE, false, "1.16", false},         {KIV_SOURCE_SHARE_HIGH_FPS, true, "1.16", true},
              {KIV_SOURCE_SHARE_HIGH_FPS, true, "1.15", false}, {KIV_SOURCE_AVATAR, true, "1.16", false}};
    for (const auto& one : cases) {
        state.intel_runtime_exists = one.intel;
        state.intel_version.Set("");
        KivTesting::SetSystemValue("MFXQueryVersion", one.version);
        const KivPtr<CKivVideoSourceChannel> channel = MakeSourceChannel(one.source);
        for (const uint32_t on : {1u, 0u}) {
            KivTesting::KeepLog(2);
            EXPECT_EQ(channel->SetParams(KIV_HARDWARE_ACCELERATOR, &on, nullptr, 0), kOk);
            const std::string told = "EnableHardware=" + std::to_string(on && one.hardware);
            EXPECT_NE(KivTesting::TakeLog().find(told), std::string::npos)
                << one.source << " " << one.intel << " " << one.version << " " << on;
        }
    }
    state.intel_runtime_exists = false;
    state.intel_version.Set("");
    KivIntelMediaUninit();
}

// Of smaller cameras the noise is measured only.
TEST_F(ParamsTest, TheChosenCameraFormatDecidesOnDenoising) {
    struct Case {
        uint32_t width;
        uint32_t height;
        const char* told;
    };
    for (const Case& test : {Case{1920, 1080, "VPDenoiseMode=0"}, Case{1280, 720, "VPDenoiseMode=0"},
                             Case{1280, 718, "VPDenoiseMode=-1"}}) {
        const KivPtr<CKivVideoSourceChannel> channel = MakeSourceChannel();
        SetUplink(*channel, 8000000);
        SetViewers(*channel, {{7, 1920, 1080, 4000000}});
        const KivCameraCapability only{zel::ZelI420, test.width, test.height, 5, 30};
        EXPECT_EQ(channel->SetCaptureCameraCapability(1, &only), kOk);
        KivCameraCapability chosen{};
        KivTesting::TakeLog();
        EXPECT_EQ(channel->GetCaptureCapability(1, &only, &chosen), kOk);
        const std::string log = KivTesting::TakeLog();
        EXPECT_NE(log.find(test.told), std::string::npos) << test.height << "\n" << log;
    }
}

// The record, word by word, that a channel without encode control makes of its host's configuration.
TEST_F(ParamsTest, AConfigurationSaysHowToEncode) {
    NotifyRecorder notices;
    const KivPtr<CKivVideoSourceChannel> channel = MakeSourceChannel(KIV_SOURCE_FILE, 1000, 1);
    channel->SetNotifySink(&notices);
    Attach(*channel);
    const auto make = [](uint32_t kind, uint32_t outputs) {
        KivSourceChannelConfig made{};
        made.kind = kind;
        made.output_num = outputs;
        return made;
    };
    std::array<uint32_t, 252> defaults{7, 176, 144, 0x41700000, 0, 0, 0, 6};
    for (auto output = defaults.begin() + 8; output < defaults.begin() + 248; output += 30) {
        const uint32_t words[]{0, 25, 1, 176, 144, 0x41700000, 0, 0, 0, 0, 15, 2, 96000};
        std::ranges::copy(words, output);
    }
    std::ranges::copy(std::array<uint32_t, 4>{2, 0, 98, 111}, defaults.begin() + 248);
    KivSourceChannelConfig config{};
    EXPECT_EQ(channel->GetConfigParams(&config), kOk);
    EXPECT_EQ(std::memcmp(&config, defaults.data(), sizeof(config)), 0);

    config = make(7, 2);
    const uint32_t outputs[2][13]{{0, 25, 1, 320, 180, 0x41700000, 11, 12, 66, 30, 0, 1, 200000},
                                  {0, 25, 0, 640, 360, 0x41F00000, 21, 22, 77, 31, 60, 4, 800000}};
    for (int i = 0; i < 2; ++i) std::memcpy(&config.outputs[i], outputs[i], sizeof(outputs[i]));
    ASSERT_EQ(channel->SetConfigParams(&config), kOk);

    std::array<uint32_t, 165> expected{};
    const auto at = [&](uint32_t offset) -> uint32_t& { return expected[offset / 4]; };
    at(0) = 7;
    at(4) = at(32) = 2;
    for (uint32_t i = 0; i < 2; ++i) {
        const uint32_t* output = outputs[i];
        at(8 + 4 * i) = at(36 + 4 * i) = i;
        at(64 + 4 * i) = output[3];
        at(88 + 4 * i) = output[4];
        at(112 + 4 * i) = output[5];
        at(136 + 4 * i) = at(160 + 4 * i) = at(332 + 4 * i) = output[12];
        at(184 + 4 * i) = output[6];
        at(208 + 4 * i) = output[7];
        at(280 + 4 * i) = output[8] << 16 | output[9];
        at(556 + 4 * i) = output[2];
    }
    at(304) = 4;
    at(312) = 1;
    at(316) = 60;
    at(324) = ~0u;
    EXPECT_EQ(std::memcmp(&m_encoder->record, expected.data(), sizeof(KivEncodeParam)), 0);
    EXPECT_EQ(notices.Take(), (std::vector<std::string>{"param 2"}));

    m_encoder->Take();
    EXPECT_EQ(channel->SetConfigParams(&config), kOk);
    EXPECT_EQ(TakeOptions(), "");  // nothing new
    EXPECT_TRUE(notices.Take().empty());

    for (const uint32_t count : {0u, 9u}) {
        KivSourceChannelConfig refused = make(7, count);
        EXPECT_EQ(channel->SetConfigParams(&refused), kBad);
    }
    KivSourceChannelConfig ignored = make(25, 8);
    EXPECT_EQ(channel->SetConfigParams(&ignored), kOk);
    EXPECT_EQ(ignored.output_num, 6u);
    KivSourceChannelConfig kept{};
    kept.reserved20[1] = 9;
    EXPECT_EQ(channel->GetConfigParams(&kept), kOk);
    config.reserved20[1] = 9;  // the caller's own
    EXPECT_EQ(std::memcmp(&kept, &config, sizeof(config)), 0);

    config.outputs[1].codec_type = KIV_CODEC_AV1;
    config.outputs[1].rc_mode = 1;  // follows the rate, too
    EXPECT_EQ(channel->SetConfigParams(&config), kOk);
    EXPECT_EQ(m_encoder->record.codec_array[1], uint32_t{KIV_CODEC_AV1});
    EXPECT_EQ(m_encoder->record.rc_mode, 2);
}

TEST_F(ParamsTest, StatisticsFollowTheCall) {
    const KivPtr<CKivVideoSourceChannel> channel = MakeSourceChannel();
    const auto identify = [&](uint64_t session_type, uint32_t call_id) {
        uint64_t identity = session_type << 32 | call_id;
        return channel->SetParams(KIV_ZEL_IDENTITY, nullptr, &identity, sizeof(identity));
    };
    const auto ratios = [](uint32_t kind, uint32_t call_id) {
        return KivReadStatistics(kind, call_id, "SetSendingBuffer").size();
    };
    EXPECT_EQ(identify(1, 77), kOk);
    EXPECT_EQ(identify(1, 77), ZEL_E_PLATFORM);  // it is there
    channel->UpdateSendingBufferStatus(1, 0, 100, 6);
    EXPECT_EQ(ratios(1, 77), 0u);  // no such stream
    channel->UpdateSendingBufferStatus(1, 0, 100, 5);
    EXPECT_EQ(ratios(1, 77), 6u);

    EXPECT_EQ(identify(5, 78), kOk);
    channel->UpdateSendingBufferStatus(1, 0, 100, 0);
    EXPECT_EQ(ratios(1, 77), 0u);
    EXPECT_EQ(ratios(17, 78), 6u);
    KivTesting::FailNext("createVendraEntity", ZEL_E_FAIL);
    EXPECT_EQ(identify(2, 79), kFail);
    channel->UpdateSendingBufferStatus(1, 0, 100, 0);  // goes on without
    KivTesting::FailNext("createVendraEntity", 1);     // which is no failure
    EXPECT_EQ(identify(2, 80), 1u);
    channel->UpdateSendingBufferStatus(1, 0, 100, 0);
    EXPECT_EQ(ratios(2, 80), 6u);
}

TEST_F(ParamsTest, TheStoresTogglesCount) {
    const KivPtr<CKivVideoSourceChannel> channel = MakeSourceChannel(KIV_SOURCE_SHARE);
    Attach(*channel);
    EXPECT_EQ(channel->InitCallID(77), kOk);
    const std::string identity = "21=" + std::to_string(uint64_t{zel::ZelSessionNone} << 32 | 77) + " ";
    EXPECT_EQ(TakeOptions(), identity);  // nothing else is said
    KivTesting::SetFeatureToggle(zelStore::DisableQStar, true);
    EXPECT_EQ(channel->InitCallID(77), kOk);
    EXPECT_EQ(TakeOptions(), identity + "29=1 ");

    uint32_t size = 1600 << 16 | 900;
    const auto capture = [&] {
        ++size;
        KivTesting::TakeLog();
        EXPECT_EQ(channel->SetParams(KIV_SOURCE_CAPTURER_SOURCE_INFO, nullptr, &size, sizeof(size)), kOk);
        return KivTesting::TakeLog().find("ENCODECONTROL_CAPTURESOLUTION") != std::string::npos;
    };
    for (const auto toggle : {zelStore::EnableNewEncodeControlForNormalSharing, zelStore::Sharing5KOnDesktop}) {
        KivTesting::SetFeatureToggle(toggle, true);
        EXPECT_FALSE(capture());
        KivTesting::SetFeatureToggle(toggle, false);
        EXPECT_TRUE(capture());
    }

    KivTesting::SetFeatureToggle(zelStore::EnableAutoDetectionInitialContentTypeVideo, true);
    EXPECT_EQ(channel->InitCallID(77), kOk);
    EXPECT_EQ(channel->StopSend(), kOk);
    EXPECT_EQ(channel->StartSend(), kOk);
    EXPECT_NE(KivTesting::TakeLog().find("ContentType= 2"), std::string::npos);

    EXPECT_EQ(channel->InitZelConfig(77, 1, 0), kOk);
    KivTesting::FailNext("InitZelConfig", ZEL_E_PLATFORM);
    EXPECT_EQ(channel->InitZelConfig(77, 1, 0), kFail);
}

// For a camera every receiver must take AV1, of a shared screen's one is enough. Then it is the channel's own
// record that hosts get. A camera's, whose codec doesn't change here, has no stream before the first picture.
TEST_F(ParamsTest, WhoTakesAV1DecidesOnIt) {
    struct Case {
        KivVideoSourceType source;
        std::vector<bool> takes_av1;
        bool expected;
    };
    const Case cases[]{
        {KIV_SOURCE_VIDEO, {true, true}, true},         {KIV_SOURCE_VIDEO, {true, false, true}, false},
        {KIV_SOURCE_SHARE, {false, true, false}, true}, {KIV_SOURCE_SHARE, {false, false}, false},
        {KIV_SOURCE_SHARE_HIGH_FPS, {true}, true},      {KIV_SOURCE_FILE, {true}, false},
    };
    for (const Case& test : cases) {
        const KivPtr<CKivVideoSourceChannel> channel = MakeSourceChannel(test.source);
        SetUplink(*channel, 4000000);
        KivSubscribedStreams streams =
            Subscribe(std::vector<Viewer>(test.takes_av1.size(), {7, 1280, 720, 2500000}));
        for (size_t i = 0; i < test.takes_av1.size(); ++i) {
            streams.stStream[i].aVids[0] = static_cast<uint8_t>(7 + i);
            if (!test.takes_av1[i] && i % 2 == 0) continue;
            streams.stStream[i].maxPicSize = 1280 * 720;
            if (!test.takes_av1[i]) streams.stStream[i].uMaxFS = 60;  // a thumbnail doesn't count
        }
        KivTesting::TakeLog();
        ASSERT_EQ(channel->SetParams(KIV_SUBSCRIBE_MULTI_STREAM, nullptr, &streams, sizeof(streams)), kOk);
        EXPECT_EQ(KivTesting::TakeLog().find("m_bSubscribeAV1 = 1") != std::string::npos, test.expected)
            << test.source << " " << test.takes_av1.size();
        KivEncodeParam param{};
        ASSERT_EQ(channel->GetParams(KIV_VIDEO_ENCODE_PARAM, nullptr, &param, sizeof(param)), kOk);
        EXPECT_EQ(param.mode_num == 0, test.expected && test.source == KIV_SOURCE_VIDEO)
            << test.source << " " << test.takes_av1.size();
    }
}

// As when the way to the receivers changes: the uplink may be as good as before.
TEST_F(ParamsTest, UnitsGetShorterWhileAChannelSends) {
    const KivPtr<CKivVideoSourceChannel> channel = MakeSourceChannel(KIV_SOURCE_VIDEO);
    Attach(*channel);
    ASSERT_EQ(SetViewers(*channel, {{7, 640, 360, 1000000}}), kOk);
    ASSERT_EQ(channel->StartSend(), kOk);
    for (const uint32_t length : {0u, 1200u, 600u}) {
        ASSERT_EQ(channel->SetParams(KIV_MAX_PAYLOAD_SIZE, &length, nullptr, 0), kOk);
        Deliver(*channel);
        EXPECT_EQ(m_encoder->record.max_nalu_size, length);
    }
}

// The machine's load, a host's own wish for shared screens, and somebody who records.
TEST_F(ParamsTest, AV1CanBeVetoed) {
    for (const KivVideoSourceType type : {KIV_SOURCE_SHARE, KIV_SOURCE_SHARE_HIGH_FPS}) {
        SCOPED_TRACE(type);
        const KivPtr<CKivVideoSourceChannel> channel = MakeSourceChannel(type);
        Attach(*channel);
        ASSERT_EQ(SetViewers(*channel, {{7, 640, 360, 1000000, 30, true}}), kOk);
        ASSERT_EQ(channel->StartSend(), kOk);
        bool av1 = false;  // as the encoder was told last
        const auto set = [&](uint32_t id, uint32_t value) {
            EXPECT_EQ(channel->SetParams(id, &value, nullptr, 0), kOk);
            Deliver(*channel);
            for (const std::string& note : m_encoder->Take()) {
                if (note.starts_with("26=")) av1 = note == "26=1";
            }
            return av1;
        };
        EXPECT_TRUE(set(KIV_VIDEO_ENABLE_AV1, 1));
        EXPECT_FALSE(set(KIV_DPC_DISABLE_AV1, 1));
        EXPECT_TRUE(set(KIV_DPC_DISABLE_AV1, 0));
        EXPECT_EQ(set(KIV_SPC_DISABLE_AV1_SHARE, 1), type == KIV_SOURCE_SHARE_HIGH_FPS);
        EXPECT_TRUE(set(KIV_SPC_DISABLE_AV1_SHARE, 0));
        KivTesting::SetConfig("LocalRecordStateForAV1", 1, 6);
        EXPECT_FALSE(set(KIV_VIDEO_ENABLE_AV1_RGB_ENCODING, 1));
        KivTesting::SetConfig("LocalRecordStateForAV1", 0, 6);
        EXPECT_TRUE(set(KIV_VIDEO_ENABLE_AV1_RGB_ENCODING, 0));
    }
}

// The codecs that a host was told of last.
class CodecRecorder final : public NotifyRecorder {
public:
    std::set<uint32_t> encoded;
    std::set<uint32_t> streamed;

private:
    KivResult OnSourceParameterChanged(uint32_t source_id, uint32_t kind, uint64_t value) override {
        if (kind == KIV_SOURCE_CHANNEL_ENCODED_PARAMETER) {
            const auto& param = *reinterpret_cast<const KivEncodeParam*>(value);
            encoded.clear();
            for (int32_t i = 0; i < param.mode_num; ++i) encoded.insert(ConvertCodeType(param.codec_array[i]));
        }
        return NotifyRecorder::OnSourceParameterChanged(source_id, kind, value);
    }
    KivResult NotifyStreamBandwidthChanged(uint32_t count, const KivStreamBandwidth* streams) override {
        streamed.clear();
        for (uint32_t i = 0; i < count; ++i) streamed.insert(streams[i].codec);
        return NotifyRecorder::NotifyStreamBandwidthChanged(count, streams);
    }
};

// Everybody wants AV1, which not every machine can make.
TEST_F(ParamsTest, TheCodecIsAnnouncedThatIsSent) {
    KivTesting::SetFeatureToggle(zelStore::EnableAV1MainVideo, true);
    KivTesting::SetFeatureToggle(zelStore::EnableAV1VideoSimul, true);
    for (const auto& [type, makes_av1] : {std::pair{KIV_SOURCE_VIDEO, true},
                                          {KIV_SOURCE_SHARE, true},
                                          {KIV_SOURCE_SHARE_HIGH_FPS, true},
                                          {KIV_SOURCE_VIDEO, false},
                                          {KIV_SOURCE_SHARE, false},
                                          {KIV_SOURCE_SHARE_HIGH_FPS, false}}) {
        SCOPED_TRACE(testing::Message() << type << " " << makes_av1);
        const uint32_t expected = makes_av1 ? KIV_RTP_AV1 : KIV_RTP_H264;
        if (!makes_av1) KivTesting::FailNext("libqorenc.dll", 126, 1000);
        CodecRecorder notices;
        SendCall call(type);
        call.channel->SetNotifySink(&notices);
        const uint32_t on = 1;
        for (const uint32_t id :
             {KIV_VIDEO_ENABLE_AV1, KIV_VIDEO_ENABLE_AV1_RGB_ENCODING, KIV_HARDWARE_ACCELERATOR}) {
            EXPECT_EQ(call.channel->SetParams(id, &on, nullptr, 0), kOk);
        }
        ASSERT_EQ(SetViewers(*call.channel, {{7, 640, 360, 1000000, 30, true}}), kOk);
        ASSERT_EQ(call.channel->StartSend(), kOk);
        for (int i = 0; i < 5; ++i) {
            call.Deliver(MakePicture(640, 360, i), m_time += 50);
            KivTesting::AdvanceTime(50000);
        }
        const std::vector<RtpStack::Received>& sent = call.rtp.received[7];
        ASSERT_FALSE(sent.empty());
        EXPECT_EQ(sent.front().codec, expected);
        EXPECT_EQ(sent.back().codec, expected);
        EXPECT_EQ(call.rtp.codecs[7], expected);
        EXPECT_EQ(notices.encoded, std::set<uint32_t>{expected});
        EXPECT_EQ(notices.streamed, std::set<uint32_t>{expected});
        call.channel->ForceKeyFrame(true, kAllResolutions, 0, KIV_KEY_FRAME_PLI);
        for (int i = 5; i < 7; ++i) {
            call.rtp.codecs.clear();
            call.channel->SetRTPChannel(nullptr);
            call.channel->SetRTPChannel(&call.rtp);  // as a new one, which knows nothing yet
            call.Deliver(MakePicture(640, 360, i), m_time += 50);
            KivTesting::AdvanceTime(50000);
            EXPECT_EQ(call.rtp.codecs[7], expected);
        }
        EXPECT_EQ(notices.Count("rgb"), makes_av1 && type == KIV_SOURCE_SHARE);
        uint32_t hardware = 7;
        EXPECT_EQ(call.channel->GetParams(KIV_HARDWARE_ACCELERATOR, &hardware, nullptr, 0), kOk);
        EXPECT_EQ(hardware, 0u);
    }
}

// A window that grows is sent in its new shape at once, also right behind a key frame.
TEST_F(ParamsTest, AGrownWindowIsNotStretched) {
    SendCall call(KIV_SOURCE_SHARE);
    ASSERT_EQ(SetViewers(*call.channel, {{7, 1280, 720, 1000000}}), kOk);
    ASSERT_EQ(call.channel->StartSend(), kOk);
    for (const auto& [width, height] : {std::pair{640u, 360u}, {800u, 600u}}) {
        uint32_t size = width << 16 | height;
        EXPECT_EQ(call.channel->SetParams(KIV_SOURCE_CAPTURER_SOURCE_INFO, nullptr, &size, sizeof(size)), kOk);
        for (int i = 0; i < 4; ++i) {
            if (i == 3) call.channel->ForceKeyFrame(true, kAllResolutions, 0, KIV_KEY_FRAME_PLI);
            call.Deliver(MakePicture(width, height, i), m_time += 50);
            KivTesting::AdvanceTime(50000);
            EXPECT_EQ(call.rtp.received[7].back().resolution_idx, KivPackResolution(width, height)) << i;
        }
    }
}

// One of the viewers doesn't take AV1, which is enough for a shared screen, but not for the camera after it.
// That has a clock of its own, too.
TEST_F(ParamsTest, TheViewersOfAScreenSeeTheCameraNext) {
    KivTesting::SetFeatureToggle(zelStore::EnableAV1MainVideo, true);
    CodecRecorder notices;
    SendCall call(KIV_SOURCE_SHARE);
    call.channel->SetNotifySink(&notices);
    const uint32_t on = 1;
    EXPECT_EQ(call.channel->SetParams(KIV_VIDEO_ENABLE_AV1, &on, nullptr, 0), kOk);
    ASSERT_EQ(SetViewers(*call.channel, {{7, 640, 360, 1000000, 30, true}, {8, 640, 360, 1000000}}), kOk);
    ASSERT_EQ(call.channel->StartSend(), kOk);
    for (int32_t type : {KIV_SOURCE_SHARE, KIV_SOURCE_VIDEO}) {
        call.channel->SetParams(KIV_SCREEN_SET_SOURCE_TYPE, nullptr, &type, sizeof(type));
        for (int i = 0; i < 5; ++i) {
            call.Deliver(MakePicture(640, 360, i), (m_time += 50) - (type == KIV_SOURCE_VIDEO ? 500 : 0));
            KivTesting::AdvanceTime(50000);
        }
        EXPECT_EQ(notices.encoded, std::set<uint32_t>{call.rtp.codecs[7]});
        const std::vector<RtpStack::Received>& pictures = call.rtp.received[7];
        EXPECT_EQ(pictures.back().codec, call.rtp.codecs[7]);
        EXPECT_EQ(pictures.back().time_stamp - pictures.end()[-2].time_stamp, 50u);
    }
}

}  // namespace
}  // namespace kivtest
