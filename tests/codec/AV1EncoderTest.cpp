#include <numeric>
#include <thread>

#include "AV1Judge.h"
#include "CodecSession.h"
#include "ColorPicture.h"
#include "LoadedLibrary.h"
#include "MetadataObu.h"
#include "cobh264.h"

namespace kivtest {
namespace {

constexpr Color kPaper{250, 250, 250}, kInk{20, 20, 20}, kRed{220, 30, 30}, kBlue{30, 40, 210};
constexpr uint32_t kBand = 32;  // of red at the right edge, of blue at the lower one

bool IsLetter(uint32_t x, uint32_t y) {
    const uint32_t cell = x / 8 * 31 + y / 12 * 17;
    return x % 8 < 6 && y % 12 < 9 && (cell * 2654435761u >> (x % 8 / 2 + y % 12 / 2 * 3) & 1);
}

// A page of small text with coloured areas. Its first rows are being written.
Color GetPageColor(const PictureAccess& page, uint32_t x, uint32_t y, uint32_t written) {
    if (x >= page.width - kBand) return kRed;
    if (y >= page.height - kBand) return kBlue;
    if (y / 12 == 1 && x / 8 >= written) return kPaper;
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

    KivPtr<IKivVideoSample> MakePage(uint32_t type, uint32_t width, uint32_t height, uint32_t written = 0) {
        const auto sample = m_samples.Get(type, width, height);
        PictureAccess page(sample.Get());
        for (uint32_t y = 0; y < height; ++y) {
            for (uint32_t x = 0; x < width; ++x) page.Set(x, y, GetPageColor(page, x, y, written));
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
    static double GetPageError(const PictureAccess& shown, uint32_t written = 0) {
        double error = 0;
        for (uint32_t y = 0; y < shown.height; ++y) {
            for (uint32_t x = 0; x < shown.width; ++x) {
                const Color is = shown.Get(x, y), wanted = GetPageColor(shown, x, y, written);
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
        const auto encoder = Make({640, 360, 3000000}, KIV_SOURCE_SHARE);
        ASSERT_TRUE(encoder);
        Set(*encoder, ENCODER_CONFIG_AV1_RGB_ENCODING, rgb);
        const CodecRect people[] = {{100, 50, 200, 100}, {120, 60, 40, 40}};
        const CodecROIRecord regions{2, people, 0, 640, 360, 1};
        encoder->SetOption(ENCODER_CONFIG_SEI_META_INFO, &regions);
        const auto page = MakePage(zel::ZelRGBA32, 640, 360);
        AV1Judge judge;
        double error = 100;
        for (int i = 0; i < 10; ++i) {
            ASSERT_EQ(Encode(*encoder, page.Get()), ZEL_S_OK);
            const AccessUnit& unit = m_owner.streams[0].back();
            EXPECT_EQ(GetMetadata(unit.bytes), i == 0 ? "6=100 16 " : "");
            EXPECT_EQ(unit.last.source_type, static_cast<uint32_t>(KIV_SOURCE_SHARE));
            EXPECT_EQ(unit.last.priority, i == 0 ? 0u : 3u);
            EXPECT_EQ(unit.last.fec_level, 0);
            EXPECT_EQ(unit.last.width, 640u);
            if (rgb) {
                auto shown = judge.DecodeRgb(unit.bytes);
                ASSERT_TRUE(shown);
                error = GetPageError(View(*shown));
                EXPECT_TRUE(ShowsEdges(View(*shown)));
            } else {
                auto shown = judge.Decode(unit.bytes);
                ASSERT_TRUE(shown);
                error = GetPageError(View(*shown));
                EXPECT_TRUE(ShowsEdges(View(*shown)));
            }
        }
        EXPECT_LT(error, 6);
        EXPECT_EQ(m_owner.streams[0].size(), 10u);
    }
}

TEST_F(AV1Encoding, DecodesWithoutItsUpperTemporalLayer) {
    const auto encoder = Make({640, 360, 800000}, KIV_SOURCE_VIDEO);
    ASSERT_TRUE(encoder);
    Run(*encoder, 20);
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
    const auto encoder = Make({1280, 720, 1000000}, KIV_SOURCE_SHARE);
    ASSERT_TRUE(encoder);
    AV1Judge judge;
    for (uint32_t written = 0; written < 40; ++written) {
        ASSERT_EQ(Encode(*encoder, MakePage(zel::ZelI420, 1280, 720, written).Get()), ZEL_S_OK);
        ASSERT_EQ(m_owner.streams[0].size(), written + 1);
        ASSERT_TRUE(judge.Decode(m_owner.streams[0].back().bytes));
    }
}

// Cameras deliver unevenly, pause, and have clocks that are set back.
TEST_F(AV1Encoding, KeepsTheRateOfUnevenCameras) {
    constexpr int kBitrate = 800000;
    const auto encoder = Make({640, 360, kBitrate}, KIV_SOURCE_VIDEO);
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
        ASSERT_EQ(encoder->EncodeFrame(MakeSample(*m_allocator, MakePicture(640, 360, i), time).Get()),
                  ZEL_S_OK);
        if (m_owner.streams[0].size() == before) continue;  // one too many for the frame rate
        const AccessUnit& unit = m_owner.streams[0].back();
        ASSERT_TRUE(judge.Decode(unit.bytes)) << i;
        bytes.resize(std::max<size_t>(bytes.size(), passed / 1000 + 1));
        bytes[passed / 1000] += unit.bytes.size();
    }
    EXPECT_GT(m_owner.streams[0].size(), count * 0.9);
    for (size_t second = 2; second + 2 < passed / 1000; ++second) {
        EXPECT_LT((bytes[second] + bytes[second + 1]) * 4, kBitrate * 1.2) << second;
    }
}

TEST_F(AV1Encoding, CodesSharedWindowsOfAnyWidthAndType) {
    const auto encoder = Make({1280, 720, 4000000}, KIV_SOURCE_SHARE);
    ASSERT_TRUE(encoder);
    int number = 0;
    for (uint32_t type = 1; type <= 20; ++type) {
        if (type == 19) continue;
        for (const bool rgb : {true, false}) {
            const uint32_t width = std::array{320u, 366u, 341u, 402u}[number % 4];
            const uint32_t height = std::array{200u, 178u, 181u}[number % 3];
            ++number;
            const bool even = type <= 6;
            SCOPED_TRACE(testing::Message() << type << " " << rgb << " " << width << "x" << height);
            Set(*encoder, ENCODER_CONFIG_AV1_RGB_ENCODING, rgb);
            const auto page = MakePage(type, even ? width & ~1u : width, even ? height & ~1u : height);
            m_owner.streams.clear();
            encoder->EncodeKeyFrame(1, -1);
            ASSERT_EQ(Encode(*encoder, page.Get()), ZEL_S_OK);
            ASSERT_EQ(m_owner.streams[0].size(), 1u);
            const AccessUnit& unit = m_owner.streams[0].back();
            EXPECT_EQ(unit.last.width, width & ~1u);
            EXPECT_EQ(unit.last.height, height & ~1u);
            if (auto shown = AV1Judge().DecodeRgb(unit.bytes)) {
                EXPECT_TRUE(rgb);
                EXPECT_TRUE(ShowsEdges(View(*shown)));
            } else {
                auto planes = AV1Judge().Decode(unit.bytes);
                ASSERT_TRUE(planes);
                EXPECT_TRUE(ShowsEdges(View(*planes)));
            }
        }
    }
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
        // Bars are without colour.
        if (width == 1280 && height == 1024) {
            EXPECT_NEAR(*shown->Plane(1), 128, 3);
        }
    }
}

TEST_F(AV1Encoding, ShowsTheNextPictureAfterAFailure) {
    struct Case {
        const char* call;
        bool recreate;  // or else the call doesn't come
    };
    const auto encoder = Make({640, 360, 1000000}, KIV_SOURCE_VIDEO);
    ASSERT_TRUE(encoder);
    AV1Judge judge;
    for (const Case& c : {Case{"av1_encoder_encode", false},
                          {"av1_encoder_run", false},
                          {"av1_encoder_make_default_encode_params", true},
                          {"av1_init_lib", true},
                          {"av1_encoder_create", true}}) {
        SCOPED_TRACE(c.call);
        Run(*encoder, 3);
        Set(*encoder, ENCODER_CONFIG_RECREATE_ENCODER, c.recreate);
        KivTesting::FailNext(c.call, 5);
        EXPECT_EQ(CallTest::Encode(*encoder, MakePicture(640, 360, m_time), m_time), ZEL_E_VIDEO_AV1_ENCODE);
        ++m_time;
        m_owner.streams.clear();
        Run(*encoder, 2);
        ASSERT_EQ(m_owner.streams[0].size(), 2u);
        EXPECT_EQ(GetMetadata(m_owner.streams[0][0].bytes), "6=0 ");
        for (const AccessUnit& unit : m_owner.streams[0]) EXPECT_TRUE(judge.Decode(unit.bytes));
    }
}

TEST_F(AV1Encoding, LeavesNothingBehindWhenItCanNotStart) {
    for (const char* call : {"libqorenc.dll", "GetProcAddress av1_encoder_run", "AKoThread::Create"}) {
        SCOPED_TRACE(call);
        KivTesting::FailNext(call, 126);
        EXPECT_FALSE(MakeEncoder(RecordOf({320, 180, 300000}), m_owner));
        EXPECT_FALSE(IsLibraryLoaded("libqorenc.dll"));
        const auto next = Make({320, 180, 300000}, KIV_SOURCE_VIDEO);
        ASSERT_TRUE(next);
        Run(*next, 2, 320, 180);
    }
    for (const bool first_goes_first : {true, false}) {
        auto first = Make({320, 180, 300000}, KIV_SOURCE_VIDEO);
        auto second = Make({320, 180, 300000}, KIV_SOURCE_VIDEO);
        auto& gone = first_goes_first ? first : second;
        auto& kept = first_goes_first ? second : first;
        gone->Uninit();
        gone->Uninit();
        gone.Reset();
        EXPECT_TRUE(IsLibraryLoaded("libqorenc.dll"));
        Run(*kept, 2, 320, 180);
        kept.Reset();
        EXPECT_FALSE(IsLibraryLoaded("libqorenc.dll"));
    }
}

// A host steers from its threads and from inside its data sink, and holds a lock of its own while it asks for
// key frames, which that sink takes too.
TEST_F(AV1Encoding, CanBeSteeredAndEndedWhileItCodes) {
    const KivEncodeParam record = RecordOf({320, 180, 300000});
    auto encoder = Make({320, 180, 300000}, KIV_SOURCE_VIDEO);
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
    for (int i = 0; i < PictureCount(150); ++i) {
        CallTest::Encode(*encoder, MakePicture(320, 180, i), m_time++);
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
    EXPECT_EQ(CallTest::Encode(*last, MakePicture(320, 180, 0), m_time++), ZEL_S_OK);
    EXPECT_FALSE(encoder);
    EXPECT_TRUE(AV1Judge().Decode(m_owner.streams[0].back().bytes));
}

}  // namespace
}  // namespace kivtest
