#include <numeric>
#include <thread>

#include "AV1Judge.h"
#include "BrovAV1ParserContext.h"
#include "CKivAV1Encoder.h"
#include "CodecSession.h"
#include "ColorPicture.h"
#include "LoadedLibrary.h"
#include "MetadataObu.h"
#include "TextPage.h"
#include "cobh264.h"

namespace kivtest {
namespace {

constexpr Color kPaper{250, 250, 250}, kInk{20, 20, 20}, kRed{220, 30, 30}, kBlue{30, 40, 210};
constexpr uint32_t kBand = 32;  // of red at the right edge, of blue at the lower one

bool IsLetter(uint32_t x, uint32_t y) {
    const uint32_t cell = x / 8 * 31 + y / 12 * 17;
    return x % 8 < 6 && y % 12 < 9 && (cell * 2654435761u >> (x % 8 / 2 + y % 12 / 2 * 3) & 1);
}

// A page of small text with coloured areas.
Color GetPageColor(const PictureAccess& page, uint32_t x, uint32_t y) {
    if (x >= page.width - kBand) return kRed;
    if (y >= page.height - kBand) return kBlue;
    return IsLetter(x, y) ? kInk : kPaper;
}

class AV1Encoding : public CallTest {
protected:
    static KivEncodeParam RecordOf(const Stream& stream) { return MakeRecord({stream}, KIV_CODEC_AV1); }
    KivPtr<IKivEncoder> Make(const Stream& stream, KivVideoSourceType source) {
        const auto encoder = MakeEncoder(RecordOf(stream), m_owner);
        if (encoder) SetSource(*encoder, source);
        return encoder;
    }
    static void Set(IKivEncoder& encoder, KivEncoderOption option, uint8_t value) {
        EXPECT_EQ(encoder.SetOption(option, &value), ZEL_S_OK);
    }

    KivPtr<IKivVideoSample> MakeColorPage(uint32_t type, uint32_t width, uint32_t height) {
        const auto sample = m_samples.Get(type, width, height);
        PictureAccess page(sample.Get());
        for (uint32_t y = 0; y < height; ++y) {
            for (uint32_t x = 0; x < width; ++x) page.Set(x, y, GetPageColor(page, x, y));
        }
        return sample;
    }
    KivResult Encode(IKivEncoder& encoder, IKivVideoSample* sample) {
        KivVideoFormat format;
        sample->GetVideoFormat(&format);
        format.timestamp = TimeOf(m_time++);
        sample->SetVideoFormat(&format);
        return encoder.EncodeFrame(sample);
    }

    static PictureAccess View(Picture& picture) {
        PictureAccess view(zel::ZelI420, picture.width, picture.height);
        for (int i = 0; i < 3; ++i) {
            view.planes[i] = picture.Plane(i);
            view.strides[i] = i ? picture.width / 2 : picture.width;
        }
        return view;
    }
    static PictureAccess View(RgbPicture& picture) {
        PictureAccess view(zel::ZelRGBPlanar, picture.width, picture.height);
        for (int i = 0; i < 3; ++i) {
            view.planes[i] = picture.planes[i].data();
            view.strides[i] = picture.width;
        }
        return view;
    }
    // How far the colours are from the page's on average.
    static double GetPageError(const PictureAccess& shown) {
        double error = 0;
        for (uint32_t y = 0; y < shown.height; ++y) {
            for (uint32_t x = 0; x < shown.width; ++x) {
                const Color is = shown.Get(x, y), wanted = GetPageColor(shown, x, y);
                error += std::abs(is.red - wanted.red) + std::abs(is.green - wanted.green) +
                         std::abs(is.blue - wanted.blue);
            }
        }
        return error / 3 / shown.width / shown.height;
    }
    static testing::AssertionResult ShowsEdges(const PictureAccess& shown) {
        for (const auto& [x, y, wanted] : {std::tuple{shown.width - 1, shown.height / 2, kRed},
                                           {shown.width - kBand / 2, shown.height / 2, kRed},
                                           {shown.width / 2, shown.height - 1, kBlue}}) {
            const Color is = shown.Get(x, y);
            if (std::abs(is.red - wanted.red) + std::abs(is.green - wanted.green) +
                    std::abs(is.blue - wanted.blue) <=
                60)
                continue;
            return testing::AssertionFailure()
                   << x << "," << y << ": " << is.red << " " << is.green << " " << is.blue;
        }
        return testing::AssertionSuccess();
    }

    SampleSource m_samples;
};

// What its threads live through.
using AV1EncoderLife = AV1Encoding;

// The types of the metadata in a picture, with the content value of type 6.
std::string GetMetadata(const Bytes& units) {
    std::string found;
    ObuView obu;
    for (std::span<const uint8_t> rest = units; !rest.empty() && ReadObu(rest, obu);
         rest = rest.subspan(obu.total_size)) {
        if (obu.type != kObuTypeMetadata) continue;
        found += std::to_string(obu.payload[0]);
        if (obu.payload[0] == kMetadataTypeContent) found += "=" + std::to_string(obu.payload[1]);
        found += " ";
    }
    return found;
}

TEST_F(AV1Encoding, ShowsPagesOfTextInTheirColours) {
    for (const bool rgb : {false, true}) {
        SCOPED_TRACE(rgb);
        m_owner.streams.clear();
        const auto encoder = Make({320, 180, 1500000}, KIV_SOURCE_SHARE);
        ASSERT_TRUE(encoder);
        Set(*encoder, ENCODER_CONFIG_AV1_RGB_ENCODING, rgb);
        const CodecRect people[] = {{100, 50, 200, 100}, {120, 60, 40, 40}};
        const CodecROIRecord regions{2, people, 0, 320, 180, 1};
        encoder->SetOption(ENCODER_CONFIG_SEI_META_INFO, &regions);
        const auto page = MakeColorPage(zel::ZelRGBA32, 320, 180);
        AV1Judge judge;
        for (int i = 0; i < 10; ++i) {
            ASSERT_EQ(Encode(*encoder, page.Get()), ZEL_S_OK);
            const AccessUnit& unit = m_owner.streams[0].back();
            EXPECT_EQ(GetMetadata(unit.bytes), i == 0 ? "6=100 16 " : "");
            EXPECT_EQ(unit.last.source_type, static_cast<uint32_t>(KIV_SOURCE_SHARE));
            EXPECT_EQ(unit.last.priority, i == 0 ? 0u : 3u);
            EXPECT_EQ(unit.last.fec_level, 0);
            EXPECT_EQ(unit.last.width, 320u);
            if (rgb) {
                auto shown = judge.DecodeRgb(unit.bytes);
                ASSERT_TRUE(shown);
                EXPECT_TRUE(ShowsEdges(View(*shown)));
                if (i == 9) {
                    EXPECT_LT(GetPageError(View(*shown)), 6);
                }
            } else {
                auto shown = judge.Decode(unit.bytes);
                ASSERT_TRUE(shown);
                EXPECT_TRUE(ShowsEdges(View(*shown)));
                if (i == 9) {
                    EXPECT_LT(GetPageError(View(*shown)), 6);
                }
            }
        }
        EXPECT_EQ(m_owner.streams[0].size(), 10u);
    }
}

TEST_F(AV1Encoding, DecodesWithoutItsUpperTemporalLayer) {
    const auto encoder = Make({320, 180, 250000}, KIV_SOURCE_VIDEO);
    ASSERT_TRUE(encoder);
    KivTesting::FailNext("av1_encoder_run", AV1_RUN_AGAIN, 3);  // a job in several steps
    Run(*encoder, 20, 320, 180);
    ASSERT_EQ(m_owner.streams[0].size(), 20u);
    AV1Judge whole, base;
    for (const AccessUnit& unit : m_owner.streams[0]) {
        const auto shown = whole.Decode(unit.bytes);
        ASSERT_TRUE(shown);
        EXPECT_EQ(unit.last.priority, unit.temporal_id == 0 ? 0u : 7u);
        EXPECT_EQ(unit.last.fec_level, unit.temporal_id == 0 ? 0 : -1);
        if (unit.temporal_id == 0) {
            EXPECT_EQ(base.Decode(unit.bytes), shown);
        }
    }
    EXPECT_EQ(m_owner.streams[0].back().temporal_id, 1u);
}

TEST_F(AV1Encoding, SendsEachPictureOfAPageThatIsWritten) {
    const auto encoder = Make({640, 360, 100000}, KIV_SOURCE_SHARE);
    ASSERT_TRUE(encoder);
    AV1Judge judge;
    for (int written = 0; written < 25; ++written) {
        ASSERT_EQ(CallTest::Encode(*encoder, MakePage(640, 360, 1, written), written), ZEL_S_OK);
        ASSERT_EQ(m_owner.streams[0].size(), written + 1u);
        ASSERT_TRUE(judge.Decode(m_owner.streams[0].back().bytes));
    }
}

// Cameras deliver unevenly, pause, and have clocks that are set back.
TEST_F(AV1Encoding, KeepsTheRateOfUnevenCameras) {
    constexpr int kBitrate = 120000;
    const auto encoder = Make({192, 108, kBitrate}, KIV_SOURCE_VIDEO);
    ASSERT_TRUE(encoder);
    AV1Judge judge;
    uint32_t time = 100000;
    uint32_t passed = 0;
    std::vector<size_t> bytes(20);  // of each second
    const int count = PictureCount(240);
    for (int i = 0; i < count; ++i) {
        uint32_t step = 40 + (i * 7 % 5 - 2) * 8;
        if (i % 50 == 49) step = 400;
        time += step;
        passed += step;
        if (i == 130) time -= 50000;
        const size_t before = m_owner.streams[0].size();
        ASSERT_EQ(encoder->EncodeFrame(MakeSample(*m_allocator, MakePicture(192, 108, i), time).Get()),
                  ZEL_S_OK);
        if (m_owner.streams[0].size() == before) continue;  // one too many for the frame rate
        const AccessUnit& unit = m_owner.streams[0].back();
        ASSERT_TRUE(judge.Decode(unit.bytes)) << i;
        bytes.resize(std::max<size_t>(bytes.size(), passed / 1000 + 1));
        bytes[passed / 1000] += unit.bytes.size();
    }
    EXPECT_GT(m_owner.streams[0].size(), count * 0.9);
    for (size_t second = 2; second + 2 < passed / 1000; ++second) {
        const size_t rate = (bytes[second] + bytes[second + 1]) * 4;
        EXPECT_LT(rate, kBitrate * 1.2) << second;
        EXPECT_GT(rate, kBitrate * 0.6) << second;
    }
}

TEST_F(AV1Encoding, CodesSharedWindowsOfAnyWidthAndType) {
    const auto encoder = Make({1280, 720, 4000000}, KIV_SOURCE_SHARE);
    ASSERT_TRUE(encoder);
    AV1Judge judge;  // each is a key picture
    int number = 0;
    for (uint32_t type = 1; type <= 20; ++type) {
        if (type == 19) continue;
        for (const bool rgb : {true, false}) {
            const uint32_t width = std::array{160u, 182u, 171u, 202u}[number % 4];
            const uint32_t height = std::array{104u, 90u, 91u}[number % 3];
            ++number;
            const bool even = type <= 6;
            SCOPED_TRACE(testing::Message() << type << " " << rgb << " " << width << "x" << height);
            Set(*encoder, ENCODER_CONFIG_AV1_RGB_ENCODING, rgb);
            const auto page = MakeColorPage(type, even ? width & ~1u : width, even ? height & ~1u : height);
            m_owner.streams.clear();
            encoder->EncodeKeyFrame(1, -1);
            ASSERT_EQ(Encode(*encoder, page.Get()), ZEL_S_OK);
            ASSERT_EQ(m_owner.streams[0].size(), 1u);
            const AccessUnit& unit = m_owner.streams[0].back();
            EXPECT_EQ(unit.last.width, width & ~1u);
            EXPECT_EQ(unit.last.height, height & ~1u);
            if (auto shown = judge.DecodeRgb(unit.bytes)) {
                EXPECT_TRUE(rgb);
                EXPECT_TRUE(ShowsEdges(View(*shown)));
            } else {
                auto planes = judge.Decode(unit.bytes);
                ASSERT_TRUE(planes);
                EXPECT_TRUE(ShowsEdges(View(*planes)));
            }
        }
    }
}

TEST_F(AV1Encoding, ScalesSharedScreensThatAreTooLarge) {
    const auto encoder = Make({320, 180, 2000000}, KIV_SOURCE_SHARE);
    ASSERT_TRUE(encoder);
    Set(*encoder, ENCODER_CONFIG_AV1_RGB_ENCODING, 1);
    for (const uint32_t type : {zel::ZelRGBA32, zel::ZelNV12}) {  // the second can't be coded as RGB
        m_owner.streams.clear();
        encoder->EncodeKeyFrame(1, -1);
        ASSERT_EQ(Encode(*encoder, MakeColorPage(type, 400, 226).Get()), ZEL_S_OK);
        ASSERT_EQ(m_owner.streams[0].size(), 1u);
        const AccessUnit& unit = m_owner.streams[0].back();
        EXPECT_EQ(unit.last.width, 320u);
        if (type == zel::ZelRGBA32) {
            auto shown = AV1Judge().DecodeRgb(unit.bytes);
            ASSERT_TRUE(shown);
            EXPECT_TRUE(ShowsEdges(View(*shown)));
        } else {
            auto shown = AV1Judge().Decode(unit.bytes);
            ASSERT_TRUE(shown);
            EXPECT_TRUE(ShowsEdges(View(*shown)));
        }
    }
}

TEST_F(AV1Encoding, FollowsWhatIsSetInMidCall) {
    KivEncodeParam record = RecordOf({160, 90, 300000});
    const auto encoder = Make({160, 90, 300000}, KIV_SOURCE_VIDEO);
    ASSERT_TRUE(encoder);
    const auto run = [&](int count) -> const KivEncodedOutput& {
        Run(*encoder, count, 160, 90);
        return m_owner.streams[0].back().last;
    };
    const KivEncodedOutput& camera = run(2);
    EXPECT_EQ(camera.frame_idc, 17u);
    EXPECT_EQ(camera.max_temporal_id, 1u);
    EXPECT_EQ(camera.tu_last, 1u);
    EXPECT_EQ(camera.av1_speed_setting, 5u);
    EXPECT_TRUE(std::string_view(camera.encoder_text).starts_with("aom "));

    // A speed waits for the next change of something else.
    const int32_t speed = 3;
    int32_t told = 0;
    EXPECT_EQ(encoder->SetOption(ENCODER_CONFIG_AV1_ENCODER_SPEED, &speed), ZEL_S_OK);
    EXPECT_EQ(encoder->GetOption(ENCODER_CONFIG_AV1_ENCODER_SPEED, &told), ZEL_S_OK);
    EXPECT_EQ(told, 3);
    EXPECT_EQ(run(1).av1_speed_setting, 5u);
    const KivVideoStrategy strategy{1, 5};
    EXPECT_EQ(encoder->SetOption(ENCODER_CONFIG_VIDEO_STRATEGY, &strategy), ZEL_S_OK);
    EXPECT_EQ(run(1).av1_speed_setting, 3u);
    EXPECT_EQ(encoder->SetOption(ENCODER_CONFIG_VIDEO_STRATEGY, nullptr), ~0u);

    record.vids[0] = {2, {7, 8}};
    record.encode_frame_rate[0] = 10;
    EXPECT_EQ(encoder->SetEncodeParam(&record), ZEL_S_OK);
    const KivEncodedOutput& slow = run(30);
    EXPECT_EQ(slow.vid_count, 2u);
    EXPECT_EQ(slow.vids[1], 8u);
    const size_t count = m_owner.streams[0].size();
    EXPECT_LT(count, 20u);
    // Key frames don't wait until a picture is due.
    for (size_t i = 1; i <= 3; ++i) {
        encoder->EncodeKeyFrame(1, -1);
        EXPECT_EQ(run(1).frame_type, static_cast<uint32_t>(KIV_FRAME_IDR));
        EXPECT_EQ(m_owner.streams[0].size(), count + i);
    }

    SetSource(*encoder, KIV_SOURCE_SHARE);
    m_owner.streams.clear();
    EXPECT_EQ(run(6).max_temporal_id, 0u);
    EXPECT_EQ(GetMetadata(m_owner.streams[0][0].bytes), "6=100 ");
}

TEST_F(AV1Encoding, ScalesOnlyWhereItMay) {
    const auto encoder = Make({640, 360, 1000000}, KIV_SOURCE_VIDEO);
    ASSERT_TRUE(encoder);
    Run(*encoder, 2, 1280, 720);
    EXPECT_TRUE(m_owner.streams.empty());
    Set(*encoder, ENCODER_CONFIG_VIDEO_SIMULCAST_AV1, 1);
    for (const auto& [width, height, coded_width, coded_height] : {std::array{1280, 720, 640, 360},
                                                                   {720, 1280, 360, 640},
                                                                   {1280, 1024, 640, 360},
                                                                   {640, 640, 640, 360}}) {
        m_owner.streams.clear();
        encoder->EncodeKeyFrame(1, -1);
        Run(*encoder, 1, width, height);
        ASSERT_EQ(m_owner.streams[0].size(), 1u) << width;
        const auto shown = AV1Judge().Decode(m_owner.streams[0].back().bytes);
        ASSERT_TRUE(shown);
        EXPECT_EQ(shown->width, coded_width) << width;
        EXPECT_EQ(shown->height, coded_height) << width;
    }

    // Bars are without colour, and the colour begins with the picture.
    Picture plain(1280, 1024);
    std::fill_n(plain.Plane(0), 1280 * 1024, uint8_t{120});
    std::fill_n(plain.Plane(1), 1280 * 1024 / 2, uint8_t{60});
    encoder->EncodeKeyFrame(1, -1);
    ASSERT_EQ(CallTest::Encode(*encoder, plain, m_time++), ZEL_S_OK);
    const auto shown = AV1Judge().Decode(m_owner.streams[0].back().bytes);
    ASSERT_TRUE(shown);
    const uint8_t* const luma = shown->Plane(0) + 180 * 640 + 94;
    const uint8_t* const chroma = shown->Plane(1) + 90 * 320 + 47;
    EXPECT_NEAR(luma[-1], 0, 25);
    EXPECT_NEAR(luma[0], 120, 25);
    EXPECT_NEAR(chroma[-1], 128, 15);
    EXPECT_NEAR(chroma[0], 60, 15);

    const KivEncodeParam record = RecordOf({640, 360, 1000000});
    encoder->Uninit();
    ASSERT_EQ(encoder->Init(&record, &m_owner), ZEL_S_OK);
    encoder->SetDataSink(&m_owner);
    m_owner.streams.clear();
    Run(*encoder, 1, 1280, 720);
    EXPECT_TRUE(m_owner.streams.empty());
}

TEST_F(AV1EncoderLife, ShowsTheNextPictureAfterAFailure) {
    struct Case {
        const char* call;
        bool recreate;  // or else the call doesn't come
    };
    const auto encoder = Make({160, 90, 300000}, KIV_SOURCE_VIDEO);
    ASSERT_TRUE(encoder);
    AV1Judge judge;
    for (const Case& c : {Case{"av1_encoder_encode", false},
                          {"av1_encoder_run", false},
                          {"av1_encoder_make_default_encode_params", true},
                          {"av1_init_lib", true},
                          {"av1_encoder_create", true}}) {
        SCOPED_TRACE(c.call);
        Run(*encoder, 3, 160, 90);
        Set(*encoder, ENCODER_CONFIG_RECREATE_ENCODER, c.recreate);
        KivTesting::FailNext(c.call, 5);
        EXPECT_EQ(CallTest::Encode(*encoder, MakePicture(160, 90, m_time), m_time), ZEL_E_VIDEO_AV1_ENCODE);
        ++m_time;
        m_owner.streams.clear();
        Run(*encoder, 2, 160, 90);
        ASSERT_EQ(m_owner.streams[0].size(), 2u);
        EXPECT_EQ(GetMetadata(m_owner.streams[0][0].bytes), "6=0 ");
        for (const AccessUnit& unit : m_owner.streams[0]) EXPECT_TRUE(judge.Decode(unit.bytes));
    }
}

TEST_F(AV1EncoderLife, LeavesNothingBehindWhenItCanNotStart) {
    for (const char* call : {"libqorenc.dll", "GetProcAddress av1_encoder_run", "AKoThread::Create"}) {
        SCOPED_TRACE(call);
        KivTesting::FailNext(call, 126);
        EXPECT_FALSE(MakeEncoder(RecordOf({96, 54, 300000}), m_owner));
        EXPECT_FALSE(IsLibraryLoaded("libqorenc.dll"));
        const auto next = Make({96, 54, 300000}, KIV_SOURCE_VIDEO);
        ASSERT_TRUE(next);
        Run(*next, 2, 96, 54);
    }
    for (const bool first_goes_first : {true, false}) {
        auto first = Make({96, 54, 300000}, KIV_SOURCE_VIDEO);
        auto second = Make({96, 54, 300000}, KIV_SOURCE_VIDEO);
        auto& gone = first_goes_first ? first : second;
        auto& kept = first_goes_first ? second : first;
        gone->Uninit();
        gone->Uninit();
        gone.Reset();
        EXPECT_TRUE(IsLibraryLoaded("libqorenc.dll"));
        Run(*kept, 2, 96, 54);
        kept.Reset();
        EXPECT_FALSE(IsLibraryLoaded("libqorenc.dll"));
    }
}

TEST_F(AV1Encoding, CarriesRegionsAndMasksOnce) {
    const auto encoder = Make({640, 360, 1000000}, KIV_SOURCE_VIDEO);
    ASSERT_TRUE(encoder);
    const CodecRect people[] = {{100, 50, 200, 100}, {120, 60, 40, 40}};
    const CodecROIRecord regions{2, people, 0, 640, 360, 1};
    const CodecImmersivePosition place{0, 100, 50, 320, 180, 1920, 1080};
    Bytes mask_bytes(400);
    std::iota(mask_bytes.begin(), mask_bytes.end(), uint8_t{0});
    const CodecImmersiveMask mask{0, 0, mask_bytes.data(), 400, 160, 90, 0, {}};
    const CodecImmersiveRecord record{19, &place, &mask};
    EXPECT_EQ(encoder->SetOption(ENCODER_CONFIG_SEI_META_INFO, &regions), ZEL_S_OK);
    EXPECT_EQ(encoder->SetOption(ENCODER_CONFIG_SEI_RECT_INFO, &record), ZEL_S_OK);
    KivTesting::FailNext("av1_encoder_run", 5);
    EXPECT_EQ(CallTest::Encode(*encoder, MakePicture(640, 360, 0), m_time++), ZEL_E_VIDEO_AV1_ENCODE);

    BrovAV1ParserContext parser;
    parser.SetUp({640, 360, true, {}});
    const auto parse = [&]() -> const FrameMetadata& {
        Run(*encoder, 1);
        Bytes unit = {0, 0, 0, 1};
        const Bytes& coded = m_owner.streams[0].back().bytes;
        unit.insert(unit.end(), coded.begin(), coded.end());
        EXPECT_EQ(parser.ParseMetadataOBU(unit), BrovAV1ParserContext::Ok);
        return parser.Results();
    };
    const FrameMetadata& found = parse();
    ASSERT_TRUE(found.has_rect_info);
    EXPECT_EQ(found.rect_info.x, 100u);
    EXPECT_EQ(found.rect_info.share_height, 1080u);
    EXPECT_TRUE(std::ranges::equal(found.rect_info.mask, mask_bytes));
    ASSERT_TRUE(found.has_meta_info);
    ASSERT_EQ(found.region_count, 2u);
    EXPECT_NEAR(found.regions[1].x, 120, 1);
    EXPECT_NEAR(found.regions[1].height, 40, 1);
    EXPECT_FALSE(parse().has_rect_info);
    EXPECT_FALSE(found.has_meta_info);
}

// Does something from inside one of its calls.
class SteeringSink final : public IKivEncoderSink {
public:
    void OnEncodeParamChanged(uint32_t, uint32_t, float, uint32_t, uint32_t, float) override { On(0); }
    void OnCaptureFrameRateChanged(float) override { On(1); }
    void OnEncoderOutputBytesInfo(const KivOutputBytesInfo*) override { On(2); }
    void OnEncoderIDRFrame(uint32_t, uint32_t) override { On(3); }
    void OnEncodeContentChanged(uint32_t, uint32_t) override {}

    static constexpr int kCalls = 4;
    int awaited = 0;
    std::function<void()> act;

private:
    void On(int call) {
        if (call == awaited && act) std::exchange(act, nullptr)();
    }
};

TEST_F(AV1EncoderLife, CanBeSteeredAndEndedByItsSink) {
    const KivEncodeParam record = RecordOf({96, 54, 50000, 1});
    SteeringSink sink;
    KivPtr<IKivEncoder> encoder;
    const std::pair<std::function<void()>, bool> actions[] = {
        {[&] { SetSource(*encoder, KIV_SOURCE_SHARE); }, true},
        {[&] { Set(*encoder, ENCODER_CONFIG_RECREATE_ENCODER, 1); }, true},
        {[&] { encoder->SetEncodeParam(&record); }, true},
        {[&] {
             encoder->Uninit();
             encoder->Init(&record, &sink);
             encoder->SetDataSink(&m_owner);
         },
         true},
        {[&] { encoder->Uninit(); }, false},
        {[&] { encoder.Reset(); }, false},
    };
    for (int call = 0; call < SteeringSink::kCalls; ++call) {
        for (const auto& [act, goes_on] : actions) {
            SCOPED_TRACE(testing::Message() << "call " << call << " action " << &act - &actions[0].first);
            encoder = KivAdopt(CreateKivAV1Encoder(&record, &sink));
            ASSERT_TRUE(encoder);
            encoder->SetDataSink(&m_owner);
            SetSource(*encoder, KIV_SOURCE_VIDEO);
            sink.awaited = call;
            sink.act = act;
            for (int i = 0; i < 100 && sink.act; ++i) {  // more than the stream takes
                EXPECT_EQ(CallTest::Encode(*encoder.Get(), MakePicture(96, 54, i), m_time += 3), ZEL_S_OK);
            }
            ASSERT_FALSE(sink.act);
            m_owner.streams.clear();
            if (!encoder) continue;
            encoder->EncodeKeyFrame(1, -1);
            AV1Judge judge;
            for (int i = 0; i < 2; ++i) {
                CallTest::Encode(*encoder, MakePicture(96, 54, i), m_time += 60);
                ASSERT_EQ(m_owner.streams[0].size(), goes_on ? i + 1u : 0u);
                EXPECT_EQ(goes_on, goes_on && judge.Decode(m_owner.streams[0].back().bytes));
            }
        }
    }
}

// A host steers from its threads and from inside its data sink, and holds a lock of its own while it asks for
// key frames, which that sink takes too.
TEST_F(AV1EncoderLife, CanBeSteeredAndEndedWhileItCodes) {
    const KivEncodeParam record = RecordOf({96, 54, 50000});
    auto encoder = Make({96, 54, 50000}, KIV_SOURCE_VIDEO);
    ASSERT_TRUE(encoder);
    std::mutex host_lock;
    const auto steer = [&](uint32_t turn) {
        const KivVideoStrategy strategy{1 + turn % 6, turn % 12};
        int32_t speed = 0;
        switch (turn % 8) {
            case 0:
                return SetSource(*encoder, turn % 3 ? KIV_SOURCE_VIDEO : KIV_SOURCE_SHARE);
            case 1:
                return Set(*encoder, ENCODER_CONFIG_RECREATE_ENCODER, 1);
            case 2:
                return Set(*encoder, ENCODER_CONFIG_AV1_RGB_ENCODING, turn % 3 == 0);
            case 3:
                encoder->SetOption(ENCODER_CONFIG_VIDEO_STRATEGY, &strategy);
                return;
            case 4:
                encoder->SetEncodeParam(&record);
                return;
            case 5:
                encoder->GetOption(ENCODER_CONFIG_AV1_ENCODER_SPEED, &speed);
                return;
            default:
                encoder->SetDataSink(&m_owner);
        }
    };
    std::atomic<bool> stop{false};
    std::vector<std::thread> hosts;
    hosts.emplace_back([&] {
        for (uint32_t turn = 0; !stop; ++turn) {
            if (turn % 10 == 9) {
                encoder->Uninit();
                encoder->Init(&record, &m_owner);
                encoder->SetDataSink(&m_owner);
            } else {
                steer(turn);
            }
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        }
    });
    hosts.emplace_back([&] {
        while (!stop) {
            const std::lock_guard guard(host_lock);
            encoder->EncodeKeyFrame(1, -1);
            KivTesting::FailNext("av1_encoder_run", 7);
            std::this_thread::sleep_for(std::chrono::milliseconds(3));
        }
    });
    uint32_t outputs = 0;
    m_owner.on_output = [&](const KivEncodedOutput&) {
        const std::lock_guard guard(host_lock);
        if (++outputs % 3 == 0) steer(outputs / 3);
    };
    for (int i = 0; i < PictureCount(40); ++i) {
        CallTest::Encode(*encoder, MakePicture(96, 54, i), m_time++);
    }
    stop = true;
    for (std::thread& host : hosts) host.join();
    KivTesting::Reset();

    // It goes on, and its sink may end it for good.
    SetSource(*encoder, KIV_SOURCE_VIDEO);
    encoder->EncodeKeyFrame(1, -1);
    m_owner.streams.clear();
    m_owner.on_output = [&](const KivEncodedOutput&) {
        encoder->Uninit();
        encoder.Reset();
    };
    IKivEncoder* const last = encoder.Get();
    EXPECT_EQ(CallTest::Encode(*last, MakePicture(96, 54, 0), m_time++), ZEL_S_OK);
    EXPECT_FALSE(encoder);
    EXPECT_TRUE(AV1Judge().Decode(m_owner.streams[0].back().bytes));
}

}  // namespace
}  // namespace kivtest
