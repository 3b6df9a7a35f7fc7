#include "CKivH264SvcDecoder.h"

#include "ActingSink.h"
#include "CKivH264SvcParser.h"
#include "CodecSession.h"
#include "ColorPicture.h"
#include "H264DecoderTarget.h"
#include "H264Units.h"
#include "LoadedLibrary.h"
#include "ReplayCorpus.h"

namespace kivtest {
namespace {

class H264Decoder : public CallTest {
protected:
    std::vector<AccessUnit> MakeStream(int pictures, int width = 320, int height = 180) {
        const auto encoder = MakeEncoder(MakeRecord({{width, height, 500000}}), m_owner);
        Run(*encoder, pictures, width, height);
        return std::exchange(m_owner.streams[0], {});
    }
};

TEST_F(H264Decoder, GivesPicturesInTheWantedType) {
    Picture grey = MakePicture(320, 180, 0);
    std::fill(grey.data.begin() + 320 * 180, grey.data.end(), 128);
    const auto encoder = MakeEncoder(MakeRecord({{320, 180, 900000}}), m_owner);
    Encode(*encoder, grey, 0);
    const AccessUnit unit = m_owner.streams[0].front();
    const int luma = Judge().Decode(unit.bytes)->data[100 * 320 + 50];

    DecoderOwner shown;
    const auto decoder = MakeDecoder(shown);
    constexpr uint32_t kAlphaFirst = 0x66000;  // these four come as those with alpha last
    uint32_t seen = 0;
    for (uint32_t type = 1; type <= 20; ++type) {
        EXPECT_EQ(decoder->SetOption(DECODER_CONFIG_VIDEO_TYPE, &type), ZEL_S_OK);
        shown.on_picture = [&](IKivVideoSample* sample) {
            KivVideoFormat format{};
            sample->GetVideoFormat(&format);
            EXPECT_EQ(format.video_type, kAlphaFirst >> type & 1 ? type - 2 : type);
            EXPECT_EQ(format.timestamp, unit.time_stamp);
            KivSampleExtInfo info{};
            sample->GetExtInfo(&info);
            EXPECT_EQ(info.key_picture, 1);
            const int light = (luma - 16) * 255 / 219;
            EXPECT_TRUE(PictureAccess(sample).Get(50, 100).IsNear({light, light, light})) << type;
            seen |= 1u << type;
        };
        EXPECT_EQ(Decode(*decoder, unit), ZEL_S_OK);
    }
    EXPECT_EQ(seen, 0b1'0111'1111'1111'1110'1110u) << "all but NV21 and compressed ones";
}

TEST_F(H264Decoder, ShowsTheLargerPictureOfItsSink) {
    const std::vector<AccessUnit> stream = MakeStream(2);
    Picture larger = MakePicture(640, 360, 7);
    DecoderOwner shown;
    shown.enlarge = [&](uint32_t* width, uint32_t* height, VPPictureInfo* picture) {
        EXPECT_EQ(*width, 320u);
        *width = *height = 1;  // the picture itself has its size
        for (int i = 0; i < 3; ++i) picture->planes[i] = larger.Plane(i);
        picture->strides[0] = picture->width = 640;
        picture->strides[1] = 320;
        picture->height = 360;
    };
    const auto decoder = MakeDecoder(shown);
    Decode(*decoder, stream[0]);
    EXPECT_EQ(decoder->SetDecoderFlag(1), ZEL_S_OK);
    shown.enlarge = nullptr;
    Decode(*decoder, stream[1]);
    ASSERT_EQ(shown.pictures.size(), 2u);
    EXPECT_TRUE(shown.pictures[0].picture == larger);
    EXPECT_EQ(shown.pictures[1].picture.width, 320);
    EXPECT_EQ(shown.size.width, 320u);
}

// Its window moves by one pixel with each picture that it can look at.
class ScriptedReframing final : public IKivVideoReframing {
public:
    KivResult Start(uint32_t, uint8_t, uint8_t, uint8_t) override {
        m_started = starts;
        return starts ? ZEL_S_OK : ZEL_E_FAIL;
    }
    KivResult Process(IKivVideoSample*, IKivVideoSample*) override {
        const bool found = m_started && finds;
        if (found) ++m_window.x;
        return found ? ZEL_S_OK : ZEL_E_FAIL;
    }
    KivResult GetCostTime(uint32_t*) override { return ZEL_E_NOTIMPL; }
    KivResult SetMode(uint32_t mode) override {
        EXPECT_EQ(mode, 0x10001u);
        return ZEL_S_OK;
    }
    KivResult GetCropWindow(KivRect* window) override {
        *window = m_window;
        return ZEL_S_OK;
    }
    KivResult GetFaceRects(KivRect*, int32_t*) override { return ZEL_E_NOTIMPL; }
    KivResult GetFaceValues(uint64_t*, int32_t*) override { return ZEL_E_NOTIMPL; }
    KivResult GetPointSetA(uint32_t*, int32_t) override { return ZEL_E_NOTIMPL; }
    KivResult GetPointSetB(uint32_t*, int32_t) override { return ZEL_E_NOTIMPL; }
    KivResult GetFaceRecord(uint32_t*, int32_t) override { return ZEL_E_NOTIMPL; }
    KivResult SetForScalor(IKivVideoSampleAllocator*, uint64_t) override { return ZEL_E_NOTIMPL; }

    static inline bool starts = false, finds = false;

private:
    bool m_started = false;
    KivRect m_window{10, 20, 180, 180};
};

TEST_F(H264Decoder, GivesEachPictureItsWindowWhateverHappensToFaces) {
    const std::vector<AccessUnit> stream = MakeStream(5);
    DecoderOwner shown;
    std::vector<int> windows;
    shown.on_picture = [&](IKivVideoSample* sample) {
        KivRect window{-1, 0, 0, 0};
        uint32_t count = 1, tag = 0;
        sample->GetRectListA(&window, &count, &tag);
        windows.push_back(count ? window.x : -1);
    };
    const KivPtr<IKivVideoSampleAllocator> pool = MakeAllocator();
    const auto make = [&](KivReframingMaker maker) {
        KivVideoDecoderFactory::SetReframingMaker(maker);
        auto decoder = KivAdopt(KivVideoDecoderFactory::GetInstance()->CreateVideoDecoder(
            zel::ZelI420, KIV_CODEC_H264, 0, &shown, pool.Get(), 0));
        KivVideoDecoderFactory::SetReframingMaker(nullptr);
        return decoder;
    };
    const auto decoder = make([](IKivVideoSampleAllocator*) -> std::unique_ptr<IKivVideoReframing> {
        return std::make_unique<ScriptedReframing>();
    });
    for (size_t i = 0; i < stream.size(); ++i) {
        decoder->SetDecoderFlag(i > 0);
        ScriptedReframing::starts = i > 1;
        ScriptedReframing::finds = i == 2 || i == 4;
        Decode(*decoder, stream[i]);
    }
    decoder->Reset(zel::ZelI420, KIV_CODEC_H264, 0);  // another person speaks
    Decode(*decoder, stream[0]);
    EXPECT_EQ(windows, (std::vector{-1, 10, 11, 11, 12, 11}));

    const auto without =
        make([](IKivVideoSampleAllocator*) -> std::unique_ptr<IKivVideoReframing> { return nullptr; });
    without->SetDecoderFlag(1);
    Decode(*without, stream[0]);
    EXPECT_EQ(windows.back(), -1);
    EXPECT_EQ(windows.size(), 7u);
}

Bytes Join(const Bytes& first, const Bytes& second) {
    Bytes joined = first;
    joined.insert(joined.end(), second.begin(), second.end());
    return joined;
}

TEST_F(H264Decoder, TellsItsSinkWhatTheStreamSays) {
    DecoderOwner shown;
    const auto decoder = MakeDecoder(shown, zel::ZelI420, KIV_CODEC_H264_SCALABLE);
    const uint8_t on = 1;
    KivTesting::FailNext("CodecDecoder::SetParam", 9);
    EXPECT_EQ(decoder->SetOption(DECODER_CONFIG_CONTENT_SEI, &on), 9u);
    EXPECT_EQ(decoder->SetOption(DECODER_CONFIG_CONTENT_SEI, &on), ZEL_S_OK);
    decoder->SetP2Pmode(on);
    KivTesting::KeepLog(2);
    EXPECT_EQ(Decode(*decoder, {5, kPicture}), ZEL_E_PLATFORM);  // without its parameter sets
    EXPECT_EQ(shown.key_frames_lost, 1);
    EXPECT_EQ(Decode(*decoder, {6, kPictureOf444}), ZEL_E_PLATFORM);
    EXPECT_EQ(shown.not_supported, 1);
    Bytes sps = kSpsWithColours;
    sps[13] = 0xc0;  // matrix 1
    const Bytes picture = Join(sps, kPicture);
    Bytes moving_content = kSharpContent;
    moving_content[23] = 0x11;  // 0x17
    for (const Bytes& content : {moving_content, kSharpContent, kSharpContent}) {
        EXPECT_EQ(Decode(*decoder, {10, Join(content, picture)}), ZEL_S_OK);
    }
    EXPECT_EQ(shown.pictures.size(), 3u);
    EXPECT_EQ(shown.contents, "motion sharp ");
    const auto get_colors = [&colors = shown.colors] {
        return Bytes{colors.signal_present, colors.full_range, colors.description_present,
                     colors.primaries,      colors.transfer,   colors.matrix};
    };
    EXPECT_EQ(get_colors(), (Bytes{1, 1, 1, 9, 14, 1}));
    EXPECT_NE(KivTesting::TakeLog().find("nIDR_pic_id = 0 nLast_correct_frame_num = 0,"), std::string::npos);
    // Every intact key frame is kept as a long-term reference.
    EXPECT_EQ(shown.marks, std::vector<Bytes>(3, Bytes{0, 0, 0, 4, 0, 0, 0, 0, 0, 0, 0, 0}));

    sps[11] = 0xc1;  // without the description
    EXPECT_EQ(Decode(*decoder, {20, Join(sps, kPicture)}), ZEL_S_OK);
    EXPECT_EQ(get_colors(), (Bytes{1, 1, 0, 2, 2, 2}));
}

TEST_F(H264Decoder, StartsAnewAfterReset) {
    const std::vector<AccessUnit> stream = MakeStream(2);
    DecoderOwner shown;
    auto decoder = MakeDecoder(shown);
    Decode(*decoder, stream[0]);
    EXPECT_EQ(decoder->Reset(zel::ZelI420, 7, 0), ZEL_E_NOTIMPL);
    EXPECT_EQ(decoder->Init(zel::ZelI420, 7, 0, &shown), ZEL_E_NOTIMPL);
    EXPECT_EQ(Decode(*decoder, stream[0]), ZEL_E_POINTER);
    EXPECT_EQ(decoder->Reset(zel::ZelI420, KIV_CODEC_H264_SCALABLE, 0), ZEL_S_OK);
    EXPECT_EQ(Decode(*decoder, stream[0]), ZEL_S_OK);
    for (const char* call : {"BrovCreateDecoder", "CodecDecoder::Open"}) {
        KivTesting::FailNext(call, 9);
        EXPECT_EQ(decoder->Reset(zel::ZelI420, KIV_CODEC_H264, 0), ZEL_E_FAIL) << call;
    }
    EXPECT_EQ(decoder->Reset(zel::ZelI420, KIV_CODEC_H264, 0), ZEL_S_OK);
    KivTesting::FailNext("CodecDecoder::DecodeFrame2", 4);
    EXPECT_EQ(Decode(*decoder, stream[0]), ZEL_E_PLATFORM);
    EXPECT_EQ(Decode(*decoder, stream[0]), ZEL_S_OK);
    EXPECT_EQ(Decode(*decoder, stream[1]), ZEL_S_OK);
    EXPECT_EQ(shown.pictures.size(), 4u);
    decoder.Reset();
    EXPECT_FALSE(IsLibraryLoaded("cobh264.dll"));
}

TEST_F(H264Decoder, HandsUnitsOnWithoutDecoding) {
    const std::vector<AccessUnit> stream = MakeStream(3);
    DecoderOwner shown;
    auto parser = MakeDecoder(shown, kKivParseOnly);
    for (int round = 0; round < 2; ++round) {
        Bytes units;
        std::string types;
        for (const AccessUnit& access_unit : stream) {
            EXPECT_EQ(Decode(*parser, access_unit), ZEL_S_OK);
            for (const DecoderOwner::Parsed& parsed : std::exchange(shown.units, {})) {
                EXPECT_EQ(parsed.format.width, 320u);
                EXPECT_EQ(parsed.format.height, 180u);
                EXPECT_EQ(parsed.format.timestamp, access_unit.time_stamp);
                units = Join(units, parsed.unit);
                types += std::to_string(CKivH264SvcParser::GetNalTypeAfterStartCode(
                    parsed.unit.data(), static_cast<int32_t>(parsed.unit.size())));
                if (parsed.last) types += ' ';
            }
        }
        EXPECT_EQ(types, "785555 1111 1111 ");
        EXPECT_EQ(units, Join(Join(stream[0].bytes, stream[1].bytes), stream[2].bytes));
        EXPECT_EQ(parser->Reset(kKivParseOnly, KIV_CODEC_H264, 0), ZEL_S_OK);
        KivTesting::KeepLog(1);
        for (int i = 0; i < 30; ++i) EXPECT_EQ(Decode(*parser, stream[1]), ZEL_E_FAIL);
        EXPECT_EQ(std::ranges::count(KivTesting::TakeLog(), '\n'), 1);
    }
    EXPECT_TRUE(shown.pictures.empty());
    parser.Reset();
    EXPECT_FALSE(IsLibraryLoaded("cobh264.dll"));
    const uint8_t cut[] = {0, 0, 0, 1, 0x67};
    EXPECT_EQ(CKivH264SvcParser::GetNalTypeAfterStartCode(cut, 5), 0);
}

TEST_F(H264Decoder, MayBeEndedInsideItsSink) {
    std::vector<AccessUnit> stream = MakeStream(6, 160, 90);
    const AccessUnit key_picture = stream[0];
    stream.erase(stream.begin() + 2);  // so that there is a loss to tell
    for (const uint32_t video_type : {uint32_t{zel::ZelI420}, kKivParseOnly}) {
        EndInEachCall(video_type, KIV_CODEC_H264, stream, key_picture,
                      [](IKivDecoder& decoder, const AccessUnit& unit) { return Decode(decoder, unit); });
    }
    EXPECT_FALSE(IsLibraryLoaded("cobh264.dll"));
}

TEST_F(H264Decoder, SurvivesTheFuzzersCorpus) {
    EXPECT_GE(KivFuzz::ReplayCorpus("H264DecoderFuzz", [](auto input, auto&&) { KivFuzz::DecodeH264(input); }),
              6u);
}

}  // namespace
}  // namespace kivtest
