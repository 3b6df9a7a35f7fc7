#include "CKivAV1Decoder.h"

#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <numeric>

#include "AV1DecoderTarget.h"
#include "AV1Judge.h"
#include "ActingSink.h"
#include "AomStreams.h"
#include "CKivAV1Pictures.h"
#include "CKivDataDumpManager.h"
#include "CodecSession.h"
#include "HostPools.h"
#include "KivBitWriter.h"
#include "LoadedLibrary.h"
#include "ReplayCorpus.h"

namespace kivtest {
namespace {

KivPtr<IKivDecoder> MakeAV1Decoder(IKivVideoDecoderSink& sink, uint32_t video_type = zel::ZelI420,
                                   KivPtr<IKivVideoSampleAllocator> pool = MakeAllocator()) {
    return KivAdopt(KivVideoDecoderFactory::GetInstance()->CreateVideoDecoder(video_type, KIV_CODEC_AV1, 0,
                                                                              &sink, pool.Get(), 0));
}

// All units of a picture; the first failure.
KivResult Decode(IKivDecoder& decoder, const AomUnits& units, uint32_t time_stamp = 0,
                 bool* picture_out = nullptr, bool flags_last = true) {
    KivResult result = ZEL_S_OK;
    bool any = false;
    for (const Bytes& unit : units) {
        Bytes received{0, 0, 0, 1};
        received.insert(received.end(), unit.begin(), unit.end());
        uint8_t picture = 7;
        const KivResult answer =
            decoder.DecodeFrame(time_stamp, received.data(), static_cast<int32_t>(received.size()), &picture,
                                flags_last && &unit == &units.back());
        if (result == ZEL_S_OK) result = answer;
        any |= picture == 1;
        EXPECT_LE(picture, 1);
    }
    if (picture_out) *picture_out = any;
    return result;
}

// Keeps the bytes of the last picture, in its own type and without gaps.
class AV1Owner final : public SilentDecoderSink {
public:
    KivResult OnDecoded(IKivVideoSample* sample, uint8_t with_errors) override {
        EXPECT_EQ(with_errors, 0);
        ++count;
        const KivPictureView picture = KivViewSample(sample);
        sample->GetVideoFormat(&format);
        EXPECT_EQ(size.width, format.width);
        EXPECT_EQ(size.height, format.height);
        const KivVideoType& type = KivGetVideoType(picture.video_type);
        bytes.clear();
        for (int i = 0; i < 3 && type.planes[i].bytes != 0; ++i) {
            const KivPlaneType& plane = type.planes[i];
            for (uint32_t y = 0; y < picture.height >> plane.halved; ++y) {
                const uint8_t* row = picture.planes[i] + y * picture.strides[i];
                bytes.insert(bytes.end(), row, row + (picture.width >> plane.halved) * plane.bytes);
            }
        }
        if (on_picture) on_picture();
        return ZEL_S_OK;
    }
    KivResult OnDecodedSize(const KivDecodedSize* told) override {
        size = *told;
        return ZEL_S_OK;
    }
    KivResult OnDecodeColorInfo(const KivColorDescription* told) override {
        color = {told->signal_present, told->full_range, told->description_present,
                 told->primaries,      told->transfer,   told->matrix};
        return ZEL_S_OK;
    }

    int count = 0;
    KivVideoFormat format{};
    KivDecodedSize size{};
    Bytes bytes;
    Bytes color;
    std::function<void()> on_picture;
};

// What samples of a type hold of a picture as the judge has it: pixels and, where a 4:2:0 sample has an odd
// last column or row of its own, its luma alone.
Bytes Expect(DecodedPlanes picture, AomLayout layout, uint32_t video_type) {
    if (layout == AomLayout::kGrey) {
        for (int i : {1, 2})
            picture.planes[i].assign((picture.width + 1) / 2 * ((picture.height + 1) / 2), 128);
    }
    const auto width = static_cast<uint32_t>(picture.width), height = static_cast<uint32_t>(picture.height);
    const auto& [first, second, third] = picture.planes;
    if (layout == AomLayout::kRgb && video_type == zel::ZelRGB24) {
        Bytes pixels(first.size() * 3);
        for (size_t i = 0; i < first.size(); ++i) {
            pixels[i * 3] = first[i], pixels[i * 3 + 1] = second[i], pixels[i * 3 + 2] = third[i];
        }
        return pixels;
    }
    const uint32_t stride = layout == AomLayout::kRgb ? width : (width + 1) / 2;
    auto& planes = picture.planes;
    KivPictureView source{zel::ZelI420,
                          width,
                          height,
                          {planes[0].data(), planes[1].data(), planes[2].data()},
                          {width, stride, stride}};
    if (layout == AomLayout::kRgb) source.video_type = zel::ZelRGBPlanar;
    const auto pool = MakeAllocator();
    const KivVideoFormat format{video_type, width, height, 0, 0, 0, 0};
    KivPtr<IKivVideoSample> sample;
    pool->GetSample(&format, sample.Out(), true);
    const KivPictureView target = KivViewSample(sample.Get());
    if (video_type == source.video_type) {
        KivCopyPicture(source, target);
    } else {
        CKivVideoColorspaceConverter converter;
        converter.Init(nullptr);
        if (KivGetVideoType(video_type).Is420()) KivPaintAround(target, 0, 0, width & ~1u, height & ~1u);
        EXPECT_EQ(converter.DoConvert(source, target), ZEL_S_OK);
    }
    AV1Owner owner;
    owner.size = {width, height};
    owner.OnDecoded(sample.Get(), 0);
    return owner.bytes;
}

class AV1Decoder : public testing::Test {
protected:
    const KivTestScope m_scope;
};

TEST_F(AV1Decoder, GivesThePicturesOfTheStream) {
    // One decoder each, through all sizes.
    constexpr int kSizes[][2]{{96, 54}, {161, 91}, {224, 126}, {100, 66}, {17, 19}, {66, 130}, {16, 16}};
    for (const AomLayout layout : {AomLayout::k420, AomLayout::kGrey, AomLayout::kRgb}) {
        std::map<uint32_t, std::pair<AV1Owner, KivPtr<IKivDecoder>>> decoders;
        for (const uint32_t type : {zel::ZelI420, zel::ZelNV12, zel::ZelRGB24}) {
            auto& [owner, decoder] = decoders[type];
            decoder = MakeAV1Decoder(owner, type);
            ASSERT_TRUE(decoder);
        }
        AV1Judge judge;
        for (const auto [width, height] : kSizes) {
            AomEncoder encoder({.layout = layout, .width = width, .height = height, .film_grain = true});
            for (int time = 0; time < 3; ++time) {
                const AomUnits units = encoder.Encode(time);
                const DecodedPlanes picture = judge.Decode(units);
                ASSERT_EQ(picture.width, width);
                for (auto& [type, pair] : decoders) {
                    auto& [owner, decoder] = pair;
                    SCOPED_TRACE(testing::Message() << static_cast<int>(layout) << " " << type << " " << width);
                    bool picture_out = false;
                    EXPECT_EQ(Decode(*decoder, units, 40 + time, &picture_out), ZEL_S_OK);
                    EXPECT_TRUE(picture_out);
                    EXPECT_EQ(owner.format.video_type, type);
                    EXPECT_EQ(owner.format.timestamp, 40u + time);
                    EXPECT_TRUE(owner.bytes == Expect(picture, layout, type));
                }
            }
        }
    }
}

TEST_F(AV1Decoder, ShowsRedAsRed) {
    AomEncoder encoder({.layout = AomLayout::kRgb, .width = 64, .height = 64, .full_range = true});
    const AomUnits units = encoder.Encode([](int plane, int, int) { return plane == 0 ? 250 : 10; });
    const struct {
        uint32_t type;
        size_t point;
        Bytes values;
    } cases[]{{zel::ZelRGB24, 0, {250, 10, 10}}, {zel::ZelBGR24, 0, {10, 10, 250}}};
    for (const auto& [type, point, values] : cases) {
        AV1Owner owner;
        EXPECT_EQ(Decode(*MakeAV1Decoder(owner, type), units), ZEL_S_OK);
        ASSERT_FALSE(owner.bytes.empty());
        for (int i = 0; i < 3; ++i) EXPECT_NEAR(owner.bytes[i], values[i], 3) << type << " " << i;
        EXPECT_EQ(owner.color, (Bytes{1, 1, 1, 1, 1, 0}));
    }
    AV1Owner owner;  // I420: little luma, much V
    Decode(*MakeAV1Decoder(owner), units);
    EXPECT_LT(owner.bytes.at(0), 110);
    EXPECT_GT(owner.bytes.back(), 200);

    for (const bool full_range : {false, true}) {
        AomEncoder plain({.width = 64, .height = 64, .full_range = full_range});
        Decode(*MakeAV1Decoder(owner), plain.Encode(0));
        EXPECT_EQ(owner.color, (Bytes{1, full_range, 0, 2, 2, 2}));
    }
}

TEST_F(AV1Decoder, RefusesWhatNoVideoTypeHolds) {
    AV1Owner owner;
    const auto decoder = MakeAV1Decoder(owner);
    constexpr AomStream kSmall{.width = 64, .height = 64};
    for (AomStream stream : {AomStream{.layout = AomLayout::k422}, AomStream{.layout = AomLayout::k444},
                             AomStream{.bits = 10}, AomStream{.layout = AomLayout::kRgb, .bits = 10},
                             AomStream{.layout = AomLayout::kGrey, .bits = 12}}) {
        stream.width = stream.height = 64;
        SCOPED_TRACE(testing::Message() << static_cast<int>(stream.layout) << " " << stream.bits);
        AomEncoder refused(stream), intact(kSmall);
        const int before = owner.count;
        EXPECT_EQ(Decode(*decoder, refused.Encode(0)), ZEL_E_FAIL);
        EXPECT_EQ(owner.count, before);
        EXPECT_EQ(Decode(*decoder, intact.Encode(0)), ZEL_S_OK);
        EXPECT_EQ(owner.count, before + 1);
    }
}

// A key picture that isn't shown. Headers alone; all that they can leave out is left out.
AomUnits MakeHiddenPicture(uint32_t width, uint32_t height) {
    constexpr uint32_t kEnd = 1 << 4, kEvenTiles = 1 << 13;
    Bytes sequence{0x0A, 12}, picture{0x32, 16};
    KivBitWriter header(sequence);
    header.Put(29, 0);
    header.Put(8, 0xFF);  // sides have 16 bits
    header.Put(16, width - 1);
    header.Put(16, height - 1);
    header.Put(27, kEnd);
    KivBitWriter(picture).Put(32, kEvenTiles);
    picture.resize(18);
    return {sequence, picture};
}

// Counts the pictures that it is asked for, and has small ones.
class CountingPool final : public HostPool {
public:
    CountingPool() : HostPool(64) {}
    KivResult GetSampleEx(const KivVideoFormatEx* format, IKivVideoSample** out, bool) override {
        ++asked;
        return format->format.width > 1000 ? ZEL_E_OUTOFMEMORY : m_pool->GetSampleEx(format, out, true);
    }

    int asked = 0;
};

// A few bytes from the network can ask for gigabytes.
TEST_F(AV1Decoder, AsksForNoMemoryForHugePictures) {
    const KivPtr<CountingPool> pool(new CountingPool);
    AV1Owner owner;
    const auto decoder = MakeAV1Decoder(owner, zel::ZelI420, pool);
    for (const auto& [width, height, asked] :
         {std::tuple{8192, 4352, 1}, {4352, 8192, 1}, {8192, 4353, 0}, {8193, 16, 0}, {16, 8193, 0}}) {
        pool->asked = 0;
        EXPECT_EQ(Decode(*decoder, MakeHiddenPicture(width, height)), ZEL_E_FAIL);
        EXPECT_EQ(pool->asked, asked) << width << "x" << height;
    }
}

// Some kB could keep the thread for seconds, in one unit or in many.
TEST_F(AV1Decoder, TakesFewPicturesForOne) {
    const KivPtr<CountingPool> pool(new CountingPool);
    AV1Owner owner;
    const auto decoder = MakeAV1Decoder(owner, zel::ZelI420, pool);
    AomEncoder encoder({.width = 64, .height = 64});
    const Bytes shown_again{0x1A, 1, 0x88};
    const AomUnits hidden = MakeHiddenPicture(64, 64);
    for (const bool one_unit : {true, false}) {
        SCOPED_TRACE(one_unit);
        const auto repeat = [=](const Bytes& picture) {
            AomUnits units(one_unit ? 1 : 100);
            for (size_t i = 0; i < 100; ++i) {
                Bytes& unit = units[i % units.size()];
                unit.insert(unit.end(), picture.begin(), picture.end());
            }
            return units;
        };
        owner.count = 0;
        EXPECT_EQ(Decode(*decoder, encoder.Encode(0, true)), ZEL_S_OK);
        EXPECT_EQ(Decode(*decoder, repeat(shown_again)), ZEL_E_FAIL);
        EXPECT_EQ(owner.count, 1 + 12);

        AomUnits units = repeat(hidden[1]);
        units.insert(units.begin(), hidden[0]);
        pool->asked = 0;
        EXPECT_EQ(Decode(*decoder, units), ZEL_E_FAIL);
        EXPECT_EQ(pool->asked, 12);
    }

    AomUnits huge = MakeHiddenPicture(8192, 4352);
    huge.resize(100, Bytes(huge[1]));
    pool->asked = 0;
    EXPECT_EQ(Decode(*decoder, huge), ZEL_E_FAIL);
    EXPECT_EQ(pool->asked, 3);
}

// Their pictures hide up to four others. The host tells by time stamps alone where each ends.
TEST_F(AV1Decoder, TakesAllPicturesOfEncodersThatLookAhead) {
    AV1Owner owner;
    const auto decoder = MakeAV1Decoder(owner);
    AomEncoder encoder({.width = 64, .height = 64, .look_ahead = 19});
    int received = 0;
    size_t most_units = 0;
    for (int time = 0; time < 60; ++time) {
        const AomUnits units = encoder.Encode(time);
        if (units.empty()) continue;
        EXPECT_EQ(Decode(*decoder, units, time, nullptr, false), ZEL_S_OK) << time;
        EXPECT_EQ(owner.count, ++received);
        most_units = std::max(most_units, units.size());
    }
    EXPECT_GT(most_units, 4u);
}

TEST_F(AV1Decoder, TouchesNoMemoryOutsideItsPictures) {
    std::vector<AomStream> streams;
    constexpr int kSizes[][2]{{176, 144}, {321, 127}, {16, 16}, {129, 193}, {130, 66}, {500, 20}};
    for (const auto [width, height] : kSizes) {
        for (const AomLayout layout : {AomLayout::k420, AomLayout::kRgb, AomLayout::kGrey})
            streams.push_back({.layout = layout, .width = width, .height = height});
        if (width % 2 == 0) continue;
        for (const AomLayout refused : {AomLayout::k444, AomLayout::k422})
            streams.push_back({.layout = refused, .width = width, .height = height});
        streams.push_back({.width = width, .height = height, .bits = 10});
        streams.push_back({.layout = AomLayout::k422, .width = width, .height = height, .bits = 12});
    }
    std::vector<AomUnits> pictures;
    for (const AomStream& stream : streams) {
        AomEncoder encoder(stream);
        for (int time = 0; time < 2; ++time) pictures.push_back(encoder.Encode(time));
    }
    std::minstd_rand random(3);
    for (const uint32_t alignment : {1u, 64u}) {
        for (const uint32_t type : {zel::ZelI420, zel::ZelRGB24, zel::ZelNV12}) {
            const KivPtr<IKivVideoSampleAllocator> pool(new GuardedPool(alignment));
            AV1Owner owner;
            const auto decoder = MakeAV1Decoder(owner, type, pool);
            for (const AomUnits& picture : pictures) Decode(*decoder, picture);
            EXPECT_EQ(owner.count, 6 * 3 * 2);

            // Cut, damaged and random units.
            for (int round = 0; round < 100; ++round) {
                AomUnits units = pictures[random() % pictures.size()];
                Bytes& unit = units[random() % units.size()];
                switch (round % 3) {
                    case 0:
                        unit.resize(random() % unit.size());
                        break;
                    case 1:
                        for (int i = 0; i < 4; ++i) unit[random() % unit.size()] ^= 1 << random() % 8;
                        break;
                    default:
                        unit.resize(random() % 60 + 2);
                        for (size_t i = round % 2; i < unit.size(); ++i)
                            unit[i] = static_cast<uint8_t>(random() >> 8);
                }
                Decode(*decoder, units);
            }
        }
    }
}

// The sender codes the upper layer so that nothing refers to it.
TEST_F(AV1Decoder, TellsOfLossesThatHarm) {
    constexpr int kCount = 40, kLost = 10, kKeyFrame = 24;
    AomEncoder encoder({.width = 160, .height = 90, .temporal_layers = 2, .bitrate = 100});
    std::vector<AomUnits> stream;
    for (int time = 0; time < kCount; ++time) {
        stream.push_back(encoder.Encode(MakePicture(160, 90, time), time == kKeyFrame));
    }
    const auto compare = [](const AomUnits& units, AV1Judge& judge, const AV1Owner& owner) {
        return owner.bytes == Expect(judge.Decode(units), AomLayout::k420, zel::ZelI420);
    };
    {
        AV1Judge judge;
        AV1Owner owner;
        const auto decoder = MakeAV1Decoder(owner);
        for (int time = 0; time < kCount; ++time) {
            if (time % 4 == 1) {  // lost
                judge.Decode(stream[time]);
                continue;
            }
            EXPECT_EQ(Decode(*decoder, stream[time]), ZEL_S_OK);
            EXPECT_TRUE(compare(stream[time], judge, owner)) << time;
        }
        EXPECT_EQ(owner.count, kCount * 3 / 4);
    }

    AV1Judge judge;
    AV1Owner owner;
    const auto decoder = MakeAV1Decoder(owner);
    KivTesting::KeepLog(1);
    int failures = 0;
    for (int time = 0; time < kCount; ++time) {
        if (time == kLost) continue;
        const KivResult result = Decode(*decoder, stream[time]);
        if (time < kLost || time >= kKeyFrame) {
            EXPECT_EQ(result, ZEL_S_OK) << time;
            EXPECT_TRUE(compare(stream[time], judge, owner)) << time;
        } else {
            failures += result != ZEL_S_OK;
            if (time % 2 == 1) {
                EXPECT_EQ(result, ZEL_S_OK) << time;
            }
        }
    }
    EXPECT_GE(failures, 5);  // of the six pictures of the lower layer
    const std::string log = KivTesting::TakeLog();
    EXPECT_LE(std::ranges::count(log, '\n'), 2);
    EXPECT_EQ(log.find("\n\n"), std::string::npos);
}

TEST_F(AV1Decoder, LoadsItsLibraryOnceForAll) {
    const AomUnits units = AomEncoder({}).Encode(0);
    AV1Owner owner;
    for (const int first : {0, 1}) {
        KivPtr<IKivDecoder> decoders[]{MakeAV1Decoder(owner), MakeAV1Decoder(owner)};
        IKivDecoder& other = *decoders[1 - first];
        EXPECT_EQ(decoders[first]->Uninit(), ZEL_S_OK);
        EXPECT_EQ(decoders[first]->Uninit(), ZEL_S_OK);
        EXPECT_EQ(Decode(*decoders[first], units), ZEL_E_POINTER);
        decoders[first].Reset();
        EXPECT_TRUE(IsLibraryLoaded("libdav1d.dll"));
        EXPECT_EQ(Decode(other, units), ZEL_S_OK);
        decoders[1 - first].Reset();
        EXPECT_FALSE(IsLibraryLoaded("libdav1d.dll"));
    }
    EXPECT_EQ(owner.count, 2);

    const auto fail = [&](const std::string& fault, uint32_t video_type, KivResult expected) {
        SCOPED_TRACE(fault);
        const KivPtr<CKivAV1Decoder> decoder(new CKivAV1Decoder(MakeAllocator().Get()));
        const auto init = [&] {
            KivTesting::FailNext(fault.c_str(), 126);
            KivTesting::KeepLog(0);
            EXPECT_EQ(decoder->Init(video_type, KIV_CODEC_AV1, 0, &owner), expected);
            EXPECT_EQ(KivTesting::TakeLog().empty(), expected != ZEL_E_FAIL);
            EXPECT_EQ(Decode(*decoder, units), ZEL_E_POINTER);
        };
        init();
        EXPECT_FALSE(IsLibraryLoaded("libdav1d.dll"));
        const auto other = MakeAV1Decoder(owner);
        if (fault != "libdav1d.dll") init();  // which isn't loaded again
        decoder->Uninit();
        EXPECT_EQ(Decode(*other, units), ZEL_S_OK);
        KivTesting::Reset();
        EXPECT_EQ(decoder->Reset(zel::ZelI420, KIV_CODEC_AV1, 0), ZEL_S_OK);
        EXPECT_EQ(Decode(*decoder, units), ZEL_S_OK);
    };
    for (const char* name : {"version", "default_settings", "open", "send_data", "get_picture", "close",
                             "flush", "data_create", "data_unref", "picture_unref", "parse_sequence_header"}) {
        fail(std::string("GetProcAddress dav1d_") + name, zel::ZelI420, ZEL_E_FAIL);
    }
    fail("libdav1d.dll", zel::ZelI420, ZEL_E_FAIL);
    fail("dav1d_version_api", zel::ZelI420, ZEL_E_FAIL);  // its records are others
    for (const uint32_t type : {0u, 4u, 19u, 21u, kKivParseOnly}) fail("", type, ZEL_E_NOTIMPL);
    EXPECT_FALSE(IsLibraryLoaded("libdav1d.dll"));
}

TEST_F(AV1Decoder, AnswersItsOwner) {
    const AomUnits units = AomEncoder({}).Encode(0);
    AV1Owner owner;
    const auto pool = MakeAllocator();
    const KivPtr<CKivAV1Decoder> decoder(new CKivAV1Decoder(pool.Get()));
    const Bytes data{0, 0, 0, 1, 0x0A};
    uint8_t picture = 1;
    EXPECT_EQ(decoder->DecodeFrame(0, data.data(), 5, &picture, 1), ZEL_E_INVALIDARG);  // no sink
    EXPECT_EQ(decoder->Init(zel::ZelI420, KIV_CODEC_AV1, 1, &owner), ZEL_E_INVALIDARG);
    EXPECT_FALSE(IsLibraryLoaded("libdav1d.dll"));
    for (const auto type : {zel::ZelI420, zel::ZelNV12})  // the second call changes nothing
        EXPECT_EQ(decoder->Init(type, KIV_CODEC_AV1, 0, &owner), ZEL_S_OK);
    EXPECT_EQ(decoder->DecodeFrame(0, nullptr, 5, &picture, 1), ZEL_E_INVALIDARG);
    for (const int length : {-1, 0, 3})
        EXPECT_EQ(decoder->DecodeFrame(0, data.data(), length, &picture, 1), ZEL_E_INVALIDARG);
    EXPECT_EQ(decoder->DecodeFrame(0, data.data(), 4, &picture, 1), ZEL_E_FAIL);
    EXPECT_EQ(picture, 0);

    // Metadata is no business of the library, which would write to the log.
    KivTesting::KeepLog(1);
    const Bytes metadata{0x2A, 3, 6, 50, 0x80};
    EXPECT_EQ(Decode(*decoder, {metadata, {0x2A, 9, 6}, {0x28, 16, 1}}), ZEL_S_OK);
    AomUnits joined = units;
    for (int i = 0; i < 2; ++i) joined[0].insert(joined[0].begin(), metadata.begin(), metadata.end());
    EXPECT_EQ(Decode(*decoder, joined), ZEL_S_OK);
    EXPECT_EQ(owner.count, 1);
    EXPECT_EQ(owner.format.video_type, zel::ZelI420);
    EXPECT_EQ(KivTesting::TakeLog(), "");

    uint32_t word = 7;
    EXPECT_EQ(decoder->GetCodecType(&word), ZEL_S_OK);
    EXPECT_EQ(word, KIV_CODEC_AV1);
    EXPECT_EQ(decoder->IsHWDecoder(&word), ZEL_S_OK);
    EXPECT_EQ(word, 0u);

    // RGB streams can switch the output over.
    const AomUnits rgb = AomEncoder({.layout = AomLayout::kRgb}).Encode(0);
    const AomUnits yuv = AomEncoder({.layout = AomLayout::k444}).Encode(0);
    for (const auto& [stream, video_type] : {std::pair{&yuv, zel::ZelI420}, std::pair{&rgb, zel::ZelRGB24}}) {
        const Bytes& unit = stream->front();
        const CKivAV1Decoder::Bytes header{unit.data(), unit.size()};
        EXPECT_EQ(decoder->ParseSequenceHeader(unit.data(), &header, 0), ZEL_S_OK);
        Decode(*decoder, rgb);
        EXPECT_EQ(owner.format.video_type, video_type);
    }
    const CKivAV1Decoder::Bytes cut{rgb[0].data(), 3};
    EXPECT_EQ(decoder->ParseSequenceHeader(rgb[0].data(), &cut, 3), ZEL_E_FAIL);
    EXPECT_EQ(decoder->ParseSequenceHeader(rgb[1].data(), &cut, 3), ZEL_S_OK);

    // The sink may end the decoder, or reset it. Two pictures at once: the second is dropped.
    AomEncoder encoder({});
    Bytes two;
    for (int time : {0, 1}) {
        for (const Bytes& unit : encoder.Encode(time)) two.insert(two.end(), unit.begin(), unit.end());
    }
    for (const uint32_t type : {0u, uint32_t{zel::ZelNV12}}) {
        owner.on_picture = [&] { type ? decoder->Reset(type, KIV_CODEC_AV1, 0) : decoder->Uninit(); };
        const int before = owner.count;
        EXPECT_EQ(Decode(*decoder, {two}), ZEL_S_OK);
        EXPECT_EQ(owner.count, before + 1);
        owner.on_picture = nullptr;
        if (!type) {  // no picture is left behind
            EXPECT_EQ(pool->AddRef(), 3u);
            pool->Release();
        }
        EXPECT_EQ(Decode(*decoder, {two}), type ? ZEL_S_OK : ZEL_E_POINTER);
        EXPECT_EQ(owner.count, before + (type ? 3 : 1));
        if (!type) decoder->Init(zel::ZelI420, KIV_CODEC_AV1, 0, &owner);
    }
    EXPECT_EQ(owner.format.video_type, zel::ZelNV12);

    // The sink may give the decoder back. The picture is in the last unit.
    IKivDecoder* last = MakeAV1Decoder(owner).Detach();
    owner.on_picture = [&] { std::exchange(last, nullptr)->Release(); };
    EXPECT_EQ(Decode(*last, units), ZEL_S_OK);
    EXPECT_EQ(last, nullptr);
}

TEST_F(AV1Decoder, MayBeEndedInsideItsSink) {
    AomEncoder encoder({.width = 128, .height = 72});
    Bytes two;  // pictures at once
    for (int time : {0, 1}) {
        for (const Bytes& unit : encoder.Encode(time)) two.insert(two.end(), unit.begin(), unit.end());
    }
    EndInEachCall<Bytes>(zel::ZelNV12, KIV_CODEC_AV1, {two}, two,
                         [](IKivDecoder& decoder, const Bytes& unit) { return Decode(decoder, {unit}); });
    EXPECT_FALSE(IsLibraryLoaded("libdav1d.dll"));
}

// Gives pictures with other strides than it was asked for.
class StridePool final : public HostPool {
public:
    StridePool() : HostPool(64) {}
    KivResult GetSampleEx(const KivVideoFormatEx* format, IKivVideoSample** out, bool) override {
        KivVideoFormatEx roomy = *format;
        for (uint32_t& stride : roomy.strides) stride += 256;
        const KivResult result = m_pool->GetSampleEx(&roomy, out, true);
        for (uint32_t i = 0; result == ZEL_S_OK && i < 3; ++i) {
            (*out)->SetPlaneStride(upwards ? -format->strides[i] : format->strides[i] + more[i], i);
        }
        return result;
    }

    int more[3]{};
    bool upwards = false;
};

// dav1d writes wherever it is told to, by its own rules up to 64 bytes behind a plane.
TEST_F(AV1Decoder, RefusesMemoryThatItsLibraryCannotUse) {
    const auto allocate = [](IKivVideoSampleAllocator* pool) {
        CKivAV1Pictures pictures(pool);
        const Dav1dPicAllocator allocator = pictures.GetAllocator();
        Dav1dPicture picture{};
        picture.p = {.w = 200, .h = 100, .layout = DAV1D_PIXEL_LAYOUT_I420, .bpc = 8};
        const int result = allocator.alloc_picture_callback(&picture, allocator.cookie);
        if (result != 0) return result;
        for (int i = 0; i < 3; ++i) {
            const int width = i ? 128 : 256, height = i ? 64 : 128;  // whole blocks
            uint8_t* place = nullptr;
            static_cast<IKivVideoSample*>(picture.allocator_data)->GetPlanePointer(&place, i);
            const ptrdiff_t stride = picture.stride[i != 0];
            EXPECT_LE(static_cast<uint8_t*>(picture.data[i]) + (height - 1) * stride + width + 64,
                      place + height * stride);
        }
        allocator.release_picture_callback(&picture, allocator.cookie);
        return result;
    };
    EXPECT_EQ(allocate(KivPtr<GuardedPool>(new GuardedPool(1)).Get()), 0);

    const KivPtr<StridePool> pool(new StridePool);
    const struct {
        int more[3];
        int result;
    } cases[]{{{0, 0, 0}, 0},   {{64, 128, 128}, 0}, {{-64, 0, 0}, -1}, {{0, -64, -64}, -1},
              {{32, 0, 0}, -1}, {{0, 32, 32}, -1},   {{0, 64, 0}, -1},  {{0, 0, 64}, -1}};
    for (const auto& [more, result] : cases) {
        std::ranges::copy(more, pool->more);
        EXPECT_EQ(allocate(pool.Get()), result) << more[0] << " " << more[1] << " " << more[2];
    }
    pool->upwards = true;
    EXPECT_EQ(allocate(pool.Get()), -1);
}

TEST_F(AV1Decoder, FailsWhenThereIsNoPlaceForItsPicture) {
    const AomUnits units = AomEncoder({.width = 640, .height = 360}).Encode(0);
    AV1Owner owner;
    // Too little for the decoder's own picture, and enough for that but not for the larger one that comes out.
    for (const auto& [type, most_bytes] :
         {std::pair{zel::ZelI420, 300000}, std::pair{zel::ZelRGBA32, 900000}}) {
        const KivPtr<IKivVideoSampleAllocator> pool(new LimitedPool(64, most_bytes));
        bool picture_out = true;
        EXPECT_EQ(Decode(*MakeAV1Decoder(owner, type, pool), units, 0, &picture_out), ZEL_E_FAIL);
        EXPECT_FALSE(picture_out);
    }
    EXPECT_EQ(owner.count, 0);
}

TEST_F(AV1Decoder, DumpsFilesThatPlayersOpen) {
    const std::filesystem::path folder = testing::TempDir() + "AV1Dumps" + std::to_string(getpid());
    std::filesystem::create_directories(folder);
    CKivDataDumpManager::SetDataDumpPath(folder.string());
    CKivDataDumpManager::SetDataDumpFlag(KIV_DUMP_TO_DECODER);
    AomEncoder encoder({});
    AV1Owner owner;
    auto decoder = MakeAV1Decoder(owner);
    for (int time = 0; time < 12; ++time) Decode(*decoder, encoder.Encode(time, time == 6));
    decoder.Reset();
    CKivDataDumpManager::SetDataDumpFlag(0);

    Bytes file;
    for (const auto& entry : std::filesystem::directory_iterator(folder)) {
        if (!entry.path().filename().string().starts_with("OBU2Decoder_") ||
            entry.path().extension() != ".data")
            continue;
        std::ifstream stream(entry.path(), std::ios::binary);
        file.assign(std::istreambuf_iterator<char>(stream), {});
    }
    std::filesystem::remove_all(folder);
    ASSERT_GT(file.size(), 32u);
    EXPECT_EQ(std::string(file.begin(), file.begin() + 4) + std::string(file.begin() + 8, file.begin() + 12),
              "DKIFAV01");
    AV1Judge judge;
    DecodedPlanes last;
    int pictures = 0;
    for (size_t at = 32; at + 12 <= file.size(); ++pictures) {
        uint32_t size = 0;
        std::memcpy(&size, &file[at], 4);
        ASSERT_LE(at + 12 + size, file.size());
        last = judge.Decode(AomUnits{Bytes(file.begin() + at + 12, file.begin() + at + 12 + size)});
        EXPECT_EQ(last.width, 320);
        at += 12 + size;
    }
    EXPECT_EQ(pictures, 12);
    EXPECT_TRUE(owner.bytes == Expect(last, AomLayout::k420, zel::ZelI420));
}

TEST_F(AV1Decoder, SurvivesTheFuzzersCorpus) {
    EXPECT_GE(KivFuzz::ReplayCorpus("AV1DecoderFuzz", [](auto input, auto&&) { KivFuzz::DecodeAV1(input); }),
              12u);
}

}  // namespace
}  // namespace kivtest
