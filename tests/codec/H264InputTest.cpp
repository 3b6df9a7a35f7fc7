#include "CodecSession.h"

namespace kivtest {
namespace {

class H264Input : public CallTest {
protected:
    KivPtr<IKivVideoSample> MakeNV12(const Picture& picture, int time) {
        const KivVideoFormat format{zel::ZelNV12,
                                    static_cast<uint32_t>(picture.width),
                                    static_cast<uint32_t>(picture.height),
                                    30,
                                    TimeOf(time),
                                    0,
                                    0};
        KivPtr<IKivVideoSample> sample;
        m_allocator->GetSample(&format, sample.Out(), false);
        uint8_t* planes[2];
        uint32_t strides[2];
        for (uint32_t i = 0; i < 2; ++i) {
            sample->GetPlanePointer(&planes[i], i);
            sample->GetPlaneStride(&strides[i], i);
        }
        for (int y = 0; y < picture.height; ++y)
            std::copy_n(picture.Plane(0) + y * picture.width, picture.width, planes[0] + y * strides[0]);
        for (int i = 0; i < picture.width * picture.height / 4; ++i) {
            uint8_t* const pair =
                planes[1] + i / (picture.width / 2) * strides[1] + i % (picture.width / 2) * 2;
            pair[0] = picture.Plane(1)[i];
            pair[1] = picture.Plane(2)[i];
        }
        return sample;
    }
    Picture Decoded() {
        const auto picture = m_judge.Decode(m_owner.streams[0].back().bytes);
        return picture ? *picture : Picture();
    }

    Judge m_judge;
};

TEST_F(H264Input, TakesOtherTypesAndScalesBeforeCodingWhereAsked) {
    const auto encoder = MakeEncoder(MakeRecord({{640, 360, 900000}}), m_owner);
    const uint8_t on = 1;
    struct Size {
        int width, height, coded_width, coded_height;
    };
    for (const Size& size :
         {Size{640, 360, 640, 360}, {1280, 720, 640, 360}, {720, 1280, 360, 640}, {320, 180, 320, 180}}) {
        SCOPED_TRACE(size.width);
        for (const bool scales : {false, true}) {
            const Picture source = MakePicture(size.width, size.height, m_time);
            EXPECT_EQ(encoder->EncodeFrame(MakeNV12(source, m_time++).Get()), ZEL_S_OK);
            EXPECT_EQ(m_owner.streams[0].back().time_stamp, TimeOf(m_time - 1));
            const Picture decoded = Decoded();
            EXPECT_EQ(decoded.width, size.coded_width);
            EXPECT_EQ(decoded.height, size.coded_height);
            EXPECT_GT(GetLumaPsnr(decoded, size.width > decoded.width ? Halve(source) : source), 28);
            if (!scales) encoder->SetOption(ENCODER_CONFIG_DOWNSAMPLING, &on);
        }
    }
    // Colours, too.
    const Picture decoded = Decoded();
    const Picture source = MakePicture(320, 180, m_time - 1);
    for (const int plane : {1, 2}) EXPECT_NEAR(decoded.Plane(plane)[5000], source.Plane(plane)[5000], 4);
}

// They are turned against the record, which is landscape, and stay so whatever makes the encoder look again.
TEST_F(H264Input, KeepsTheSizeOfSquarePictures) {
    for (const uint8_t downsampling : {0, 1}) {
        const auto encoder = MakeEncoder(MakeRecord({{320, 180, 300000}}), m_owner);
        encoder->SetOption(ENCODER_CONFIG_DOWNSAMPLING, &downsampling);
        for (int i = 0; i < 4; ++i) {
            encoder->SetOption(ENCODER_CONFIG_ENABLE_ADAPTIVE_FPS_ADJUSTMENT, &downsampling);
            Run(*encoder, 1, 360, 360);
            const AccessUnit& unit = m_owner.streams[0].back();
            EXPECT_EQ(unit.last.width, 180u);
            EXPECT_EQ(unit.last.height, 320u);
            EXPECT_EQ(unit.frame_type, i ? KIV_FRAME_P : KIV_FRAME_IDR);
        }
    }
}

TEST_F(H264Input, TakesPlanarRGBAndRefusesWhatHasNoPlanes) {
    const auto encoder = MakeEncoder(MakeRecord({{64, 48, 900000}}), m_owner);
    KivVideoFormat format{zel::ZelRGBPlanar, 64, 48, 30, TimeOf(0), 0, 0};
    KivPtr<IKivVideoSample> sample;
    ASSERT_EQ(m_allocator->GetSample(&format, sample.Out(), false), ZEL_S_OK);
    uint8_t* data = nullptr;
    uint32_t length = 0;
    sample->GetDataPointer(&data);
    sample->GetDataLength(&length);
    std::fill_n(data, length, 255);
    EXPECT_EQ(encoder->EncodeFrame(sample.Get()), ZEL_S_OK);
    EXPECT_NEAR(Decoded().data[1000], 235, 2);

    m_allocator->GetSampleBySize(64 * 48 * 3, sample.Out());
    EXPECT_NE(encoder->EncodeFrame(sample.Get()), ZEL_S_OK);
    EXPECT_EQ(m_owner.streams[0].size(), 1u);
}

TEST_F(H264Input, TellsHowMuchOfThePictureIsOfInterest) {
    const uint8_t on = 1;
    const Picture picture = MakePicture(1280, 720, 0);
    struct Case {
        KivPtr<IKivVideoSample> sample;
        KivRect rects[2];
        uint32_t percent;
    };
    for (const auto& [sample, rects, percent] :
         {Case{MakeSample(*m_allocator, picture, TimeOf(0)), {{100, 50, 640, 360}, {0, 0, 128, 72}}, 26},
          {MakeNV12(picture, 0), {{100, 50, 640, 360}, {0, 0, 128, 72}}, 26},
          {MakeNV12(picture, 0), {{100, 50, 16, 16}, {0, 0, 16, 16}}, 1}}) {
        const auto encoder = MakeEncoder(MakeRecord({{640, 360, 900000}}), m_owner);
        encoder->SetOption(ENCODER_CONFIG_DOWNSAMPLING, &on);
        sample->SetRectListA(rects, 2, 7);
        sample->SetUserFlag(1);
        encoder->EncodeFrame(sample.Get());
        EXPECT_EQ(std::exchange(m_owner.streams[0].back().last.roi_area_percent, 0u), percent);
    }
}

TEST_F(H264Input, CodesPicturesThatCannotBeScaledAsTheyAre) {
    const auto encoder = MakeEncoder(MakeRecord({{640, 180, 900000}}), m_owner);
    const uint8_t on = 1;
    encoder->SetOption(ENCODER_CONFIG_DOWNSAMPLING, &on);
    KivTesting::KeepLog(1);
    KivTesting::FailNext("IVideoProcess::Process", static_cast<uint32_t>(-3));
    EXPECT_EQ(Encode(*encoder, MakePicture(1280, 360, 0), 0), ZEL_S_OK);
    EXPECT_EQ(Encode(*encoder, MakePicture(640, 360, 1), 1), ZEL_S_OK);
    EXPECT_EQ(m_owner.streams[0].size(), 2u);
    const std::string log = KivTesting::TakeLog();
    for (const char* line : {"(IKivVideoSample), I420 downsample failure!, ret=-3",
                             "(IKivVideoSample),source frame size: 640x360 is not larger than target frame "
                             "size: 640x180 [this="}) {
        EXPECT_NE(log.find(std::string("CKivH264SvcEncoder::DownsampleFrame") + line), std::string::npos)
            << log;
    }
}

// A sink with something to say before each picture.
class TalkativeOwner final : public IKivDataSink {
public:
    KivResult OnOutputData(const KivEncodedOutput* output) override {
        const bool inserted = output->bs_buf == kUnit;
        if (inserted) {
            EXPECT_EQ(output->nTotalLen, sizeof(kUnit));
            EXPECT_EQ(output->nal_lengths[0], sizeof(kUnit));
            EXPECT_EQ(output->nal_count, 1);
            EXPECT_EQ(output->start_code_len, 3u);
            EXPECT_EQ(output->data_drop_sink, nullptr);
            EXPECT_FALSE(output->vcl);
        }
        heard += inserted ? 'i' : output->vcl ? 'P' : 's';
        return ZEL_S_OK;
    }
    KivResult GetMetadataUnit(uint32_t kind, const KivEncodedOutput*, KivMetadataUnit* unit) override {
        heard += static_cast<char>('0' + kind);
        if (kind == KIV_METADATA_SOURCE_INFO) *unit = {kUnit, sizeof(kUnit), 3};
        if (unit->length && leaving) leaving->SetDataSink(nullptr);
        return ZEL_S_OK;
    }

    static constexpr uint8_t kUnit[] = {0, 0, 1, 6, 5, 1, 7, 0x80};
    std::string heard;
    IKivEncoder* leaving = nullptr;  // to be left with the next unit
};

TEST_F(H264Input, AsksForMetadataOncePerPicture) {
    const auto encoder = MakeEncoder(MakeRecord({{160, 90, 100000}, {320, 180, 300000}}), m_owner);
    TalkativeOwner sink;
    encoder->SetDataSink(&sink);
    Run(*encoder, 2, 320, 180);
    EXPECT_EQ(sink.heard, "01isPsP01iPP");
    sink.leaving = encoder.Get();
    const uint64_t told = m_owner.bytes_told;
    Run(*encoder, 2, 320, 180);
    EXPECT_GT(m_owner.bytes_told, told);
    EXPECT_EQ(sink.heard, "01isPsP01iPP01");
}

TEST_F(H264Input, GivesAPauseFrameThatStandsAlone) {
    const auto encoder = MakeEncoder(MakeRecord({{320, 180, 300000}}), m_owner);
    const Picture pause = MakePicture(640, 360, 50);
    const KivVideoFormat format{zel::ZelI420, 640, 360, 30, 0, 0, 0};
    const uint8_t* bitstream = nullptr;
    uint32_t length = 0;
    const auto get_pause = [&](const KivVideoFormat* of, size_t size) {
        return encoder->GetPauseFrame(of, pause.data.data(), static_cast<int32_t>(size), &bitstream, &length);
    };
    EXPECT_EQ(get_pause(&format, pause.data.size() - 1), ZEL_E_INVALIDARG);
    EXPECT_EQ(get_pause(nullptr, pause.data.size()), ZEL_E_INVALIDARG);
    Run(*encoder, 3);
    for (int i = 0; i < 2; ++i) {
        ASSERT_EQ(get_pause(&format, pause.data.size()), ZEL_S_OK);
        const auto decoded = Judge().Decode({bitstream, bitstream + length});
        ASSERT_TRUE(decoded);
        EXPECT_GT(GetLumaPsnr(*decoded, Halve(pause)), 28);
    }
    EXPECT_EQ(m_owner.streams[0].size(), 3u);
    Run(*encoder, 1);
    EXPECT_EQ(m_owner.streams[0].back().frame_type, KIV_FRAME_IDR);
    const KivEncodeParam nothing{};
    encoder->SetEncodeParam(&nothing);
    EXPECT_EQ(get_pause(&format, pause.data.size()), ZEL_E_FAIL);
}

TEST_F(H264Input, KeepsTheFrameRateButLetsKeyFramesPass) {
    const KivEncodeParam record = MakeRecord({{160, 90, 100000, 10}});
    const auto encoder = MakeEncoder(record, m_owner);
    Run(*encoder, 30);
    const size_t before = m_owner.streams[0].size();
    Run(*encoder, 30);
    EXPECT_EQ(m_owner.streams[0].size() - before, 10u);
    for (int i = 0; i < 3; ++i) {
        encoder->EncodeKeyFrame(1, -1);
        Run(*encoder, 1);
        EXPECT_EQ(m_owner.streams[0].back().time_stamp, TimeOf(m_time - 1));
        EXPECT_EQ(m_owner.streams[0].back().frame_type, KIV_FRAME_IDR);
    }
    const uint32_t realtime = 1;
    encoder->SetOption(ENCODER_CONFIG_REALTIME_APP, &realtime);
    m_owner.streams.clear();
    Run(*encoder, 10);
    EXPECT_EQ(m_owner.streams[0].size(), 10u);
    encoder->Uninit();  // which ends that
    encoder->Init(&record, &m_owner);
    encoder->SetDataSink(&m_owner);
    m_owner.streams.clear();
    Run(*encoder, 10);
    EXPECT_EQ(m_owner.streams[0].size(), 5u);
    const KivEncodeParam nothing{};
    encoder->SetEncodeParam(&nothing);
    m_owner.streams.clear();
    Run(*encoder, 5);
    EXPECT_EQ(encoder->EncodeKeyFrame(1, -1), ZEL_S_OK);
    EXPECT_TRUE(m_owner.streams.empty());
}

}  // namespace
}  // namespace kivtest
