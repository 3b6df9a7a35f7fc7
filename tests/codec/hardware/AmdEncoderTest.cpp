#include <gtest/gtest.h>

#include <random>
#include <sstream>

#include "CKivAmfHWEncodeAdapter.h"
#include "CKivHWEncoder.h"
#include "CodecSession.h"
#include "HardwareVendor.h"
#include "KivString.h"

namespace kivtest {
namespace {

class AmdEncoder : public CallTest {
protected:
    KivResult Start(const KivEncodeParam& record) {
        m_encoder = KivPtr<IKivEncoder>(new CKivHWEncoder(CKivAmfHWEncodeAdapter::kTraits));
        const KivResult result = m_encoder->Init(&record, &m_owner);
        m_encoder->SetDataSink(&m_owner);
        SetSource(*m_encoder, KIV_SOURCE_VIDEO);
        return result;
    }

    // What the runtime was told since the last time, without the lines about each picture.
    static std::string TakeProperties() {
        std::istringstream log(KivTesting::TakeLog());
        std::string told;
        for (std::string line; std::getline(log, line);) {
            if (line.find("::StorageSetProperty") == std::string::npos) continue;
            const std::string name = TakeWord(line, ", name = ");
            if (name != "ForcePictureType") told += name + "=" + TakeWord(line, ", value = ") + " ";
        }
        return told;
    }
    static std::string TakeWord(const std::string& line, std::string_view label) {
        const size_t begin = line.find(label) + label.size();
        return line.substr(begin, line.find(',', begin) - begin);
    }

    const HardwareMachine m_machine{kAmdGraphics};
    KivPtr<IKivEncoder> m_encoder;
};

TEST_F(AmdEncoder, TellsTheRuntimeWhatAStreamNeeds) {
    const std::string begin = "Usage=3 Profile=66 IDRPeriod=0 ";
    const std::string two_layers =
        "NumOfTemporalEnhancmentLayers=2 TL1.QL0.TargetBitrate=700000 TL0.QL0.TargetBitrate=700000 ";
    const std::string one_layer = "NumOfTemporalEnhancmentLayers=1 TargetBitrate=700000 ";
    struct Case {
        const char* max_layers;
        int height;
        KivVideoSourceType source;
        std::string told;  // behind the first three
        KivResult result;
    };
    const Case cases[] = {
        {"4", 180, KIV_SOURCE_VIDEO,
         "SlicesPerFrame=1 RateControlMethod=1 " + two_layers + "MinQP=22 MaxQP=35 FrameRate=25 ",
         ZEL_E_VIDEO_HW_ENCODE},
        {"4", 196, KIV_SOURCE_SVS,
         "SlicesPerFrame=1 RateControlMethod=1 " + two_layers + "MinQP=26 MaxQP=36 FrameRate=25 ",
         ZEL_E_VIDEO_HW_ENCODE},
        {"4", 197, KIV_SOURCE_VIDEO,  // coded are even sizes
         "SlicesPerFrame=1 RateControlMethod=1 " + two_layers + "MinQP=22 MaxQP=35 FrameRate=25 ",
         ZEL_E_VIDEO_HW_ENCODE},
        {"4", 198, KIV_SOURCE_SHARE,
         "SlicesPerFrame=4 RateControlMethod=4 " + two_layers + "MinQP=22 MaxQP=31 FrameRate=25 ", ZEL_S_OK},
        {"1", 4096, KIV_SOURCE_SHARE_HIGH_FPS,
         "SlicesPerFrame=4 RateControlMethod=1 " + one_layer + "MinQP=22 MaxQP=38 FrameRate=25 ", ZEL_S_OK},
        {"1", 4097, KIV_SOURCE_AVATAR,
         "SlicesPerFrame=4 RateControlMethod=1 " + one_layer + "MinQP=22 MaxQP=35 FrameRate=25 ", ZEL_S_OK},
        {"1", 4098, KIV_SOURCE_FILE,
         "SlicesPerFrame=4 RateControlMethod=1 " + one_layer + "MinQP=22 MaxQP=35 FrameRate=25 ",
         ZEL_E_VIDEO_HW_ENCODE},
    };
    KivTesting::KeepLog(3);
    for (const Case& test : cases) {
        SCOPED_TRACE(test.height);
        KivTesting::SetSystemValue("AMFCaps::MaxTemporalLayers", test.max_layers);
        ASSERT_EQ(Start(MakeRecord({{256, test.height, 700000, 25.5f}})), ZEL_S_OK);
        EXPECT_EQ(TakeProperties(), begin + "SlicesPerFrame=4 RateControlMethod=1 " +
                                        (*test.max_layers == '1' ? one_layer : two_layers) +
                                        "MinQP=22 MaxQP=35 FrameRate=30 ");
        SetSource(*m_encoder, test.source);
        const Picture picture(256, test.height + test.height % 2);
        EXPECT_EQ(Encode(*m_encoder, picture, 0), test.result);
        EXPECT_EQ(Encode(*m_encoder, picture, 1), test.result);
        EXPECT_EQ(TakeProperties(), begin + test.told);
        EXPECT_EQ(m_owner.streams[0].size(), test.result == ZEL_S_OK ? 2u : 0u);
        m_owner.streams.clear();
    }
}

// All but a new size reaches the encoder that runs.
TEST_F(AmdEncoder, ChangesWhatChanged) {
    KivEncodeParam record = MakeRecord({{640, 360, 700000}});
    ASSERT_EQ(Start(record), ZEL_S_OK);
    Run(*m_encoder, 2);
    KivTesting::KeepLog(3);
    const auto change = [&](auto make) {
        make();
        Run(*m_encoder, 1);
        return TakeProperties();
    };
    EXPECT_EQ(change([&] { SetSource(*m_encoder, KIV_SOURCE_SHARE); }),
              "RateControlMethod=4 MinQP=22 MaxQP=31 ");
    EXPECT_EQ(change([&] { SetSource(*m_encoder, KIV_SOURCE_AVATAR); }),
              "RateControlMethod=1 MinQP=22 MaxQP=31 ");
    EXPECT_EQ(change([&] {
                  record.encode_frame_rate[0] = 15;
                  record.max_target_bitrate[0] = 500000;
                  m_encoder->SetEncodeParam(&record);
              }),
              "FrameRate=15 TL1.QL0.TargetBitrate=500000 TL0.QL0.TargetBitrate=500000 ");
    EXPECT_EQ(change([&] {
                  const uint32_t layers = 1;
                  m_encoder->SetOption(ENCDOER_CONFIG_TEMPORAL_LAYER_NUM, &layers);
              }),
              "NumOfTemporalEnhancmentLayers=1 TargetBitrate=500000 ");
    EXPECT_EQ(change([&] { m_encoder->SetEncodeParam(&record); }), "");
    EXPECT_EQ(change([&] {
                  record.encode_frame_rate[0] = 0.5f;
                  m_encoder->SetEncodeParam(&record);
                  m_encoder->EncodeKeyFrame(0, 0);
              }),
              "FrameRate=1 ");
}

// The encoder is full now and then, gives its pictures up to three calls late, and is told new things
// meanwhile.
TEST_F(AmdEncoder, KeepsPicturesTimesAndRequestsTogether) {
    constexpr uint32_t kLongestGap = 600;  // ms
    const int count = PictureCount(180);
    KivEncodeParam record = MakeRecord({{384, 216, 360000}});
    ASSERT_EQ(Start(record), ZEL_S_OK);
    std::minstd_rand random(7);
    const auto happens = [&](uint32_t one_of) { return (random() >> 8) % one_of == 0; };
    std::vector<uint32_t> requests;
    for (; m_time < count; ++m_time) {
        if (happens(6)) KivTesting::FailNext("AMFComponent::SubmitInput", std::array{6, 25, 35}[random() % 3]);
        if (happens(9)) KivTesting::FailNext("AMFComponent::QueryOutput", amf::AMF_REPEAT, 1 + random() % 3);
        if (happens(8)) {
            m_encoder->EncodeKeyFrame(0, 0);
            requests.push_back(TimeOf(m_time));
        }
        if (happens(10)) {
            record.max_target_bitrate[0] = 240000 + static_cast<int32_t>(random() % 240000);
            m_encoder->SetEncodeParam(&record);
        }
        if (happens(20)) {
            record.encode_width[0] = happens(2) ? 384 : 352;
            record.encode_height[0] = record.encode_width[0] * 9 / 16;
            m_encoder->SetEncodeParam(&record);
        }
        ASSERT_EQ(Encode(*m_encoder, MakePicture(384, 216, m_time), m_time), ZEL_S_OK) << m_time;
    }

    Judge judge;
    uint32_t last_time = 0;
    auto request = requests.begin();
    for (const AccessUnit& unit : m_owner.streams[0]) {
        SCOPED_TRACE(unit.time_stamp);
        EXPECT_GT(unit.time_stamp, last_time);
        EXPECT_LT(unit.time_stamp, last_time + kLongestGap);
        last_time = unit.time_stamp;
        const bool requested = request != requests.end() && *request <= unit.time_stamp;
        while (request != requests.end() && *request <= unit.time_stamp) ++request;
        EXPECT_TRUE(!requested || unit.frame_type == KIV_FRAME_IDR);

        const std::optional<Picture> shown = judge.Decode(unit.bytes);
        ASSERT_TRUE(shown);
        const int time = static_cast<int>((unit.time_stamp - 100) * 3 + 50) / 100;
        ASSERT_EQ(TimeOf(time), unit.time_stamp);
        EXPECT_TRUE(shown->width != 384 || GetLumaPsnr(*shown, MakePicture(384, 216, time)) > 30);
    }
    EXPECT_GT(last_time + kLongestGap, TimeOf(count));
}

// Failures in a driver reach the caller as far as they concern him, and leave nothing behind.
TEST_F(AmdEncoder, SurvivesItsDriver) {
    const uint32_t kThrows = KivTesting::kRuntimeThrows;
    const uint32_t kNothing = KivTesting::kRuntimeOnlyAnswers;
    struct Case {
        const char* call;
        uint32_t fault;
        KivResult start;
        KivResult encode;
    };
    const Case cases[] = {
        {"AMFQueryVersion", 5, 5, 0},
        {"AMFInit", kThrows, 1, 0},
        {"AMFInit", kNothing, 1, 0},
        {"AMFFactory::CreateContext", kNothing, 1, 0},
        {"AMFContext::InitDX11", amf::AMF_ALREADY_INITIALIZED, 0, 0},
        {"AMFFactory::CreateComponent", kThrows, 1, 0},
        {"AMFFactory::CreateComponent", kNothing, 1, 0},
        {"AMFPropertyStorage::SetProperty Usage", 2, 0, 0},
        {"AMFPropertyStorage::SetProperty IDRPeriod", 2, 2, 0},
        {"AMFPropertyStorage::SetProperty SlicesPerFrame", 2, 0, 0},
        {"AMFPropertyStorage::SetProperty TL1.QL0.TargetBitrate", 2, 0, 0},
        {"AMFPropertyStorage::SetProperty TL0.QL0.TargetBitrate", 2, 2, 0},
        {"AMFPropertyStorage::GetProperty MaxTemporalLayers", kThrows, 0, 0},
        {"AMFComponent::Init", kThrows, 1, 0},
        {"AMFContext::AllocSurface", 6, 0, ZEL_E_VIDEO_HW_ENCODE},
        {"AMFContext::AllocSurface", kNothing, 0, ZEL_E_VIDEO_HW_ENCODE},
        {"AMFComponent::SubmitInput", kThrows, 0, 0},
        {"AMFComponent::QueryOutput", kThrows, 0, ZEL_E_VIDEO_HW_ENCODE},
        {"AMFComponent::QueryOutput", kNothing, 0, 0},
        {"AMFPropertyStorage::GetProperty OutputDataType", 1, 0, 0},
    };
    const KivEncodeParam record = MakeRecord({{640, 360, 700000}});
    const Picture picture(640, 360);
    for (const Case& test : cases) {
        SCOPED_TRACE(std::string(test.call) + " " + std::to_string(test.fault));
        KivTesting::FailNext(test.call, test.fault);
        ASSERT_EQ(Start(record), test.start);
        if (test.start != ZEL_S_OK) continue;
        EXPECT_EQ(Encode(*m_encoder, picture, 0), test.encode);
        EXPECT_EQ(Encode(*m_encoder, picture, 1), test.encode);
        EXPECT_EQ(m_owner.streams[0].empty(), test.encode != ZEL_S_OK);
        m_owner.streams.clear();
    }
}

// What the encoder never asks for, or always does in the right order.
TEST_F(AmdEncoder, TheRuntimesCallsAreRefusedWithoutTheirObject) {
    CKivAmfHWBase runtime;
    KivAmfPtr<amf::AMFContext> context;
    KivAmfPtr<amf::AMFComponent> encoder;
    EXPECT_EQ(runtime.CreateContext(context.Out()), amf::AMF_FAIL);
    ASSERT_EQ(runtime.InitFactory(), amf::AMF_OK);
    EXPECT_EQ(runtime.InitFactory(), amf::AMF_FAIL);
    EXPECT_EQ(runtime.ContextInit(nullptr, amf::AMF_MEMORY_HOST), amf::AMF_FAIL);
    ASSERT_EQ(runtime.CreateContext(context.Out()), amf::AMF_OK);
    KivTesting::FailNext("AMFContext::InitDX11", 7);
    EXPECT_EQ(runtime.ContextInit(context.Get(), amf::AMF_MEMORY_HOST), amf::AMF_OK);
    EXPECT_EQ(runtime.ContextInit(context.Get(), amf::AMF_MEMORY_DX11), 7);

    EXPECT_EQ(runtime.ComponentInit(encoder.Get(), amf::AMF_SURFACE_NV12, 1920, 1080), amf::AMF_FAIL);
    ASSERT_EQ(runtime.CreateComponent(context.Get(), KIV_W("AMFVideoEncoderVCE_SVC"), encoder.Out()),
              amf::AMF_OK);
    EXPECT_EQ(runtime.ComponentReinit(encoder.Get(), 1280, 720), amf::AMF_FAIL);
    EXPECT_EQ(runtime.ComponentInit(encoder.Get(), amf::AMF_SURFACE_NV12, 1920, 1080), amf::AMF_OK);
    EXPECT_EQ(runtime.ComponentReinit(encoder.Get(), 1280, 720), amf::AMF_OK);
    EXPECT_EQ(runtime.ComponentTerminate(encoder.Get()), amf::AMF_OK);
}

}  // namespace
}  // namespace kivtest
