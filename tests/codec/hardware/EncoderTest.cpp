#include <cmath>

#include "BrovH264ParserContext.h"
#include "CKivHWPicture.h"
#include "CKivPictureFitter.h"
#include "CKivProtection.h"
#include "CodecSession.h"
#include "EngineMeter.h"
#include "HardwareVendor.h"
#include "HostPools.h"
#include "RunOnMockTime.h"

namespace kivtest {
namespace {

// Nothing finer than scalers that differ by half a pixel would show alike.
Picture MakeWaves(int width, int height, int time) {
    Picture picture(width, height);
    for (int plane = 0; plane < 3; ++plane) {
        const int columns = plane ? width / 2 : width;
        const int rows = plane ? height / 2 : height;
        std::vector<float> wave(columns);
        for (int x = 0; x < columns; ++x)
            wave[x] = (plane ? 30 : 90) * std::sin(3.f * x / columns + plane + time * 0.1f);
        uint8_t* pixel = picture.Plane(plane);
        for (int y = 0; y < rows; ++y) {
            const float height_of_row = std::cos(2.f * y / rows);
            for (const float value : wave) *pixel++ = static_cast<uint8_t>(125 + value * height_of_row);
        }
    }
    return picture;
}

KivPtr<IKivVideoSample> ConvertTo(uint32_t video_type, IKivVideoSample* sample) {
    CKivPictureFitter fitter(MakeAllocator());
    KivPtr<IKivVideoSample> converted;
    fitter.Convert(sample, video_type, converted.Out());
    return converted;
}

Picture ReadNv12(const KivPictureView& nv12, KivPictureSize size) {
    Picture picture(size.width, size.height);
    for (uint32_t y = 0; y < size.height; ++y)
        std::copy_n(nv12.planes[0] + y * nv12.strides[0], size.width, picture.Plane(0) + y * size.width);
    uint8_t* u = picture.Plane(1);
    uint8_t* v = picture.Plane(2);
    for (uint32_t y = 0; y < size.height / 2; ++y) {
        const uint8_t* pair = nv12.planes[1] + y * nv12.strides[1];
        for (uint32_t x = 0; x < size.width / 2; ++x, pair += 2) {
            *u++ = pair[0];
            *v++ = pair[1];
        }
    }
    return picture;
}

TEST(HardwarePicture, TheStreamIsTurnedAsThePictureAndNeverLarger) {
    struct Case {
        KivPictureSize stream, picture, coded;
    };
    for (const Case& test : {Case{{1280, 720}, {1280, 720}, {1280, 720}},
                             {{1280, 720}, {720, 1280}, {720, 1280}},
                             {{720, 1280}, {1280, 720}, {1280, 720}},
                             {{1280, 720}, {640, 360}, {640, 360}},
                             {{1280, 720}, {360, 640}, {360, 640}},
                             {{640, 360}, {1920, 1080}, {640, 360}},
                             {{1280, 720}, {800, 800}, {800, 720}},
                             {{480, 480}, {720, 1280}, {480, 480}},
                             {{1280, 720}, {1279, 719}, {1278, 718}}})
        EXPECT_EQ(CKivHWPicture::GetCodedSize(test.stream, test.picture), test.coded)
            << test.stream.width << " " << test.picture.width;
}

// Pictures of all types and sizes, in memory full of old ones. What is added beyond the picture repeats its
// edge.
TEST(HardwarePicture, AnyPictureBecomesNv12InWholeBlocks) {
    std::minstd_rand random(1);
    const auto pick = [&](uint32_t from, uint32_t to) {
        return static_cast<uint32_t>(from + random() % (to - from + 1));
    };
    for (const KivPictureSize block : {KivPictureSize{16, 16}, {2, 2}}) {
        CKivHWPicture fitter(KivPtr<IKivVideoSampleAllocator>(new GuardedPool(64)), block);
        for (int i = 0; i < 150; ++i) {
            const KivPictureSize given{pick(20, 150) * 2, pick(20, 150) * 2};
            const Picture picture = MakeWaves(given.width, given.height, i);
            const uint32_t types[] = {zel::ZelI420, zel::ZelNV12,  zel::ZelYV12,   zel::ZelYUY2,
                                      zel::ZelUYVY, zel::ZelBGR24, zel::ZelBGRA32, zel::ZelRGBPlanar};
            const uint32_t type = types[pick(0, 7)];
            const KivPtr<IKivVideoSample> source =
                ConvertTo(type, MakeSample(*MakeAllocator(), picture, 100 + i).Get());
            KivVideoFormat format = KivGetFormat(source.Get());
            format.width -= pick(0, 1);  // an odd last column and row are left out
            format.height -= pick(0, 1);
            source->SetVideoFormat(&format);
            const KivPictureSize size =
                CKivHWPicture::GetCodedSize({pick(20, 300), pick(20, 300)}, {format.width, format.height});
            SCOPED_TRACE(testing::Message() << "type " << type << ", " << format.width << "x" << format.height
                                            << " to " << size.width << "x" << size.height);
            KivPtr<IKivVideoSample> nv12;
            ASSERT_EQ(fitter.Prepare(source.Get(), size, nv12), ZEL_S_OK);
            const KivPictureView view = KivViewSample(nv12.Get());
            ASSERT_EQ(view.video_type, zel::ZelNV12);
            EXPECT_EQ(view.width, (size.width + block.width - 1) / block.width * block.width);
            EXPECT_EQ(view.height, (size.height + block.height - 1) / block.height * block.height);
            EXPECT_EQ(KivGetFormat(nv12.Get()).timestamp, 100u + i);

            const Picture shown = ReadNv12(view, size);
            const Picture expected = MakeWaves(size.width, size.height, i);
            for (int plane = 0; plane < 3; ++plane) {
                const uint8_t* const pixels = shown.Plane(plane);
                const uint8_t* const wanted = expected.Plane(plane);
                int worst = 0;
                for (uint32_t k = 0; k < size.width * size.height / (plane ? 4 : 1); ++k)
                    worst = std::max(worst, std::abs(pixels[k] - wanted[k]));
                EXPECT_LT(worst, 20) << "plane " << plane;
            }
            const Picture whole = ReadNv12(view, {view.width, view.height});
            for (int plane = 0; plane < 3; ++plane) {
                const uint32_t half = plane ? 1 : 0;
                const uint32_t columns = view.width >> half, shown_columns = size.width >> half;
                const uint32_t last = (size.height >> half) - 1;
                for (uint32_t y = 0; y < view.height >> half; ++y) {
                    const uint8_t* const row = whole.Plane(plane) + y * columns;
                    const uint8_t* const source = whole.Plane(plane) + std::min(y, last) * columns;
                    ASSERT_TRUE(std::equal(row, row + shown_columns, source)) << plane << " " << y;
                    ASSERT_EQ(std::count(row + shown_columns, row + columns, source[shown_columns - 1]),
                              columns - shown_columns)
                        << plane << " " << y;
                }
            }
        }
    }
}

TEST(HardwarePicture, WhatFitsIsNotCopied) {
    CKivHWPicture fitter(MakeAllocator(), {16, 16});
    for (const int height : {320, 360}) {
        const KivPtr<IKivVideoSample> source =
            ConvertTo(zel::ZelNV12, MakeSample(*MakeAllocator(), MakeWaves(640, height, 0), 0).Get());
        KivPtr<IKivVideoSample> nv12;
        ASSERT_EQ(fitter.Prepare(source.Get(), {640, static_cast<uint32_t>(height)}, nv12), ZEL_S_OK);
        EXPECT_EQ(nv12.Get() == source.Get(), height % 16 == 0);
    }
}

// An encoder as the factory makes it on a machine with the vendor's graphics.
class HardwareEncoder : public CallTest, public testing::WithParamInterface<HardwareVendor> {
protected:
    KivPtr<IKivEncoder> Make(const KivEncodeParam& record) {
        uint32_t ware_type = KIV_ENCODER_HARDWARE;
        KivPtr<IKivEncoder> encoder = KivAdopt(
            KivVideoEncoderFactory::GetInstance()->CreateVideoEncoder(&record, &ware_type, &m_owner, nullptr));
        EXPECT_EQ(ware_type, KIV_ENCODER_HARDWARE);
        encoder->SetDataSink(&m_owner);
        SetSource(*encoder, KIV_SOURCE_VIDEO);
        return encoder;
    }

    const HardwareMachine m_machine{GetParam()};
};

TEST_P(HardwareEncoder, EachChangeIsObeyedAtTheNextPicture) {
    std::minstd_rand random(7);
    const auto one_in = [&](int chances) { return random() % chances == 0; };
    const auto pick = [&]<class T>(std::initializer_list<T> values) {
        return values.begin()[random() % values.size()];
    };
    const std::initializer_list<KivPictureSize> kSizes = {{352, 198}, {198, 352}, {320, 200}, {200, 320},
                                                          {322, 202}, {224, 224}, {256, 208}};
    KivEncodeParam record = MakeRecord({{352, 198, 600000}});
    const KivPtr<IKivEncoder> encoder = Make(record);
    KivPictureSize camera{352, 198};
    uint32_t type = zel::ZelI420;
    uint32_t layers = 2;
    uint32_t now = 100;
    Judge judge;
    for (int i = 0; i < PictureCount(110); ++i) {
        if (one_in(8)) camera = pick(kSizes);
        if (one_in(8)) type = pick({zel::ZelI420, zel::ZelNV12, zel::ZelYUY2, zel::ZelBGR24});
        if (one_in(8)) {
            const KivPictureSize size = pick(kSizes);
            record.encode_width[0] = size.width;
            record.encode_height[0] = size.height;
            record.encode_frame_rate[0] = pick({10.f, 15.f, 30.f});
            record.max_target_bitrate[0] = pick({400000, 800000});
            record.resolution_idx[0] = KivPackResolution(size.width, size.height);
            encoder->SetEncodeParam(&record);
        }
        if (one_in(10)) {
            layers = 1 + random() % GetParam().max_temporal_layers;
            EXPECT_EQ(encoder->SetOption(ENCDOER_CONFIG_TEMPORAL_LAYER_NUM, &layers), ZEL_S_OK);
        }
        if (one_in(10))
            SetSource(*encoder, pick({KIV_SOURCE_VIDEO, KIV_SOURCE_SVS, KIV_SOURCE_SHARE, KIV_SOURCE_FILE,
                                      KIV_SOURCE_SHARE_HIGH_FPS}));
        const bool key = i == 0 || one_in(10);
        if (key) encoder->EncodeKeyFrame(1, 0);

        const KivPictureSize size =
            CKivHWPicture::GetCodedSize({record.encode_width[0], record.encode_height[0]}, camera);
        SCOPED_TRACE(testing::Message() << "picture " << i << ", " << camera.width << "x" << camera.height
                                        << " of type " << type << " in " << size.width << "x" << size.height);
        now += static_cast<uint32_t>(1000 / record.encode_frame_rate[0]) + 1;
        const KivPtr<IKivVideoSample> sample =
            MakeSample(*m_allocator, MakeWaves(camera.width, camera.height, i), now);
        ASSERT_EQ(encoder->EncodeFrame(ConvertTo(type, sample.Get()).Get()), ZEL_S_OK);
        ASSERT_FALSE(m_owner.streams[0].empty());
        const AccessUnit& unit = m_owner.streams[0].back();
        ASSERT_EQ(unit.time_stamp, now);
        EXPECT_TRUE(!key || unit.frame_type == KIV_FRAME_IDR);
        EXPECT_EQ(unit.last.width, size.width);
        EXPECT_EQ(unit.last.resolution_idx, record.resolution_idx[0]);
        EXPECT_EQ(unit.last.max_temporal_id, layers);
        EXPECT_LT(unit.temporal_id, layers);
        EXPECT_EQ(KivPictureSize(m_owner.top_stream.width, m_owner.top_stream.height), size);
        const std::optional<Picture> shown = judge.Decode(unit.bytes);
        ASSERT_TRUE(shown);
        EXPECT_GT(GetLumaPsnr(*shown, MakeWaves(size.width, size.height, i)), 30);
    }
}

// Reads the units for itself: types in their order, and for each the temporal layer by the last unit that says
// so.
struct ReadUnit {
    uint32_t type;
    uint32_t temporal_id;
};
std::vector<ReadUnit> ReadUnits(const Bytes& access_unit) {
    std::vector<ReadUnit> units;
    for (size_t i = 0; i + 6 < access_unit.size(); ++i) {
        const uint8_t* const at = &access_unit[i];
        if (at[0] != 0 || at[1] != 0 || at[2] != 1) continue;
        const uint32_t before = units.empty() ? 0 : units.back().temporal_id;
        units.push_back({at[3] & 0x1Fu, (at[3] & 0x1F) == 14 ? at[6] >> 5u : before});
    }
    return units;
}

TEST_P(HardwareEncoder, EachUnitIsARecordWithMetadataAheadOfTheFirstSlice) {
    KivEncodeParam record = MakeRecord({{640, 360, 1000000}});
    record.stream_count = 4;
    record.stream_index[0] = 2;
    record.vids[0].nNumVids = 200;
    const KivPtr<IKivEncoder> encoder = Make(record);
    const uint32_t layers = GetParam().max_temporal_layers;
    encoder->SetOption(ENCDOER_CONFIG_TEMPORAL_LAYER_NUM, &layers);

    const uint32_t masks = 1;
    const CodecImmersivePosition place{0, 100, 50, 320, 180, 1920, 1080};
    const Bytes mask_bytes(400, 0xAB);
    const CodecImmersiveMask mask{0, 0, mask_bytes.data(), 400, 160, 90, 0, {}};
    const CodecRect people[] = {{100, 50, 200, 100}, {120, 60, 40, 40}};
    std::vector<KivEncodedOutput> outputs;
    m_owner.on_output = [&](const KivEncodedOutput& output) { outputs.push_back(output); };
    BrovH264ParserContext parser;
    parser.SetUp({.picture_width = 640, .picture_height = 360, .act = true, .log = {}});
    uint32_t highest = 0;
    for (int i = 0; i < 12; ++i) {
        const bool tells = i % 4 == 1, overlaps = i % 4 == 3;
        if (tells) {
            const CodecImmersiveRecord immersive{19, &place, &mask};
            const CodecROIRecord regions{2, people, 0, 640, 360, 1};
            EXPECT_EQ(encoder->SetOption(ENCODER_CONFIG_IMMERSIVE_SWITCH, &masks), ZEL_S_OK);
            EXPECT_EQ(encoder->SetOption(ENCODER_CONFIG_SEI_RECT_INFO, &immersive), ZEL_S_OK);
            EXPECT_EQ(encoder->SetOption(ENCODER_CONFIG_SEI_META_INFO, &regions), ZEL_S_OK);
        }
        if (overlaps) {
            const KivOverlapPosition camera{1920, 1080, 7, 50, 320, 180};
            EXPECT_EQ(encoder->SetOption(ENCODER_CONFIG_OVERLAP_POS, &camera), ZEL_S_OK);
        }
        if (i == 6) encoder->EncodeKeyFrame(1, 0);
        outputs.clear();
        Run(*encoder, 1);
        const AccessUnit& unit = m_owner.streams[2].back();
        const std::vector<ReadUnit> units = ReadUnits(unit.bytes);
        ASSERT_EQ(units.size(), outputs.size());
        std::string order;
        for (size_t k = 0; k < units.size(); ++k) {
            order += std::to_string(units[k].type) + " ";
            const KivEncodedOutput& output = outputs[k];
            highest = std::max(highest, output.temporal_id);
            EXPECT_EQ(output.temporal_id, units[k].temporal_id);
            EXPECT_EQ(output.priority, 15 * output.temporal_id / layers);
            EXPECT_EQ(output.nal_ref_idc, output.temporal_id == 0);
            EXPECT_EQ(output.vcl, k + 1 == units.size());
            EXPECT_EQ(output.frame_type, i == 0 || i == 6 ? KIV_FRAME_IDR : KIV_FRAME_P);
            EXPECT_EQ(output.stream_count, 4u);
            EXPECT_EQ(output.max_spatial_id, 3u);
            EXPECT_EQ(output.hardware_encoded, 1);
            EXPECT_EQ(output.vid_count, kMaxStreamVids);
            EXPECT_EQ(output.vids[0], 20);
        }
        // Parameter sets, the first prefix, metadata, then the slices.
        EXPECT_EQ(order.starts_with("7 8 "), i == 0 || i == 6) << order;
        EXPECT_EQ(order.find("14 6 6 ") != std::string::npos, tells) << order;
        EXPECT_EQ(std::ranges::count(units, 6u, &ReadUnit::type), tells ? 2 : overlaps) << order;
        parser.ParseSEI(unit.bytes);
        EXPECT_EQ(parser.Results().has_rect_info, tells || overlaps);
        EXPECT_EQ(parser.Results().has_meta_info, tells);
        EXPECT_TRUE(!overlaps || parser.Results().rect_info.x == 7);
        if (!tells) continue;
        EXPECT_TRUE(std::ranges::equal(parser.Results().rect_info.mask, mask_bytes));
        EXPECT_EQ(parser.Results().rect_info.x, 100u);
        EXPECT_EQ(parser.Results().region_count, 2u);
        EXPECT_EQ(parser.Results().regions[1].width, 40);
    }
    EXPECT_EQ(highest, layers - 1);
    EXPECT_EQ(m_owner.idr_lengths.count(2), 1u);
}

TEST_P(HardwareEncoder, KeepsToItsRateButForKeyPictures) {
    const KivPtr<IKivEncoder> encoder = Make(MakeRecord({{384, 216, 400000, 10}}));
    Run(*encoder, 60, 384, 216);
    const size_t coded = m_owner.streams[0].size();
    EXPECT_NEAR(static_cast<double>(coded), 20, 1);
    EXPECT_NEAR(m_owner.capture_frame_rate, 30, 2);
    for (int i = 0; i < 3; ++i) {
        encoder->EncodeKeyFrame(1, -1);
        Run(*encoder, 1, 384, 216);
    }
    EXPECT_EQ(m_owner.streams[0].size(), coded + 3);
}

// But for the runtime's own.
TEST_P(HardwareEncoder, TakesNoMemoryForAPicture) {
    for (const uint32_t type : {zel::ZelI420, zel::ZelNV12, zel::ZelYUY2}) {
        for (const Stream& stream : {Stream{384, 216, 360000}, {352, 198, 300000}}) {
            SCOPED_TRACE(testing::Message() << "type " << type << " in " << stream.width);
            const KivPtr<IKivEncoder> encoder = Make(MakeRecord({stream}));
            encoder->SetDataSink(nullptr);
            for (int i = 0; i < 12; ++i) {
                const KivPtr<IKivVideoSample> sample =
                    ConvertTo(type, MakeSample(*m_allocator, MakePicture(384, 216, i), TimeOf(i)).Get());
                const EngineMeter meter;
                ASSERT_EQ(encoder->EncodeFrame(sample.Get()), ZEL_S_OK);
                EXPECT_TRUE(i < 5 || meter.Get().allocations == 0) << i << ": " << meter.Get().allocations;
            }
        }
    }
}

TEST_P(HardwareEncoder, IsLostWhenNothingComesForSixSeconds) {
    const KivPtr<IKivEncoder> encoder = Make(MakeRecord({{480, 270, 500000, 10}}));
    const auto encode = [&](uint32_t time) {
        return encoder->EncodeFrame(MakeSample(*m_allocator, MakeWaves(480, 270, 0), time).Get());
    };
    EXPECT_EQ(encode(100), ZEL_S_OK);
    KivTesting::FailNext(GetParam().submit, GetParam().failures[0], 2);
    for (const uint32_t time : {300, 9300, 9500}) ASSERT_EQ(encode(time), ZEL_S_OK) << "none came to code";
    KivTesting::FailNext(GetParam().submit, GetParam().failures[0], 1000);
    for (uint32_t time = 10300; time < 16300; time += 200) ASSERT_EQ(encode(time), ZEL_S_OK) << time;
    EXPECT_EQ(encode(16300), ZEL_E_VIDEO_HW_ENCODE);
    EXPECT_NE(encode(16500), ZEL_S_OK);
}

TEST_P(HardwareEncoder, TellsItsFirstFailureWhateverOthersHaveTold) {
    for (int call = 0; call < 2; ++call) {
        const KivPtr<IKivEncoder> encoder = Make(MakeRecord({{480, 270, 500000, 10}}));
        KivTesting::KeepLog(1);
        KivTesting::FailNext(GetParam().submit, GetParam().failures[0], 1);
        encoder->EncodeFrame(MakeSample(*m_allocator, MakeWaves(480, 270, 0), 100).Get());
        EXPECT_FALSE(KivTesting::TakeLog().empty()) << call;
    }
}

TEST_P(HardwareEncoder, WhatCantBeIsRefused) {
    const KivEncodeParam record = MakeRecord({{640, 360, 1000000}});
    const KivPtr<IKivEncoder> encoder = Make(record);
    const KivPtr<IKivVideoSample> sample = MakeSample(*m_allocator, MakePicture(640, 360, 0), 100);
    for (const uint32_t layers : {0u, GetParam().max_temporal_layers + 1})
        EXPECT_EQ(encoder->SetOption(ENCDOER_CONFIG_TEMPORAL_LAYER_NUM, &layers), ZEL_E_INVALIDARG);
    for (const uint32_t option : {2, 11, 18, 19, 20})
        EXPECT_EQ(encoder->SetOption(option, nullptr), ZEL_E_INVALIDARG) << option;
    for (const uint32_t option : {1, 23, 25, 99})
        EXPECT_EQ(encoder->SetOption(option, nullptr), ZEL_S_OK) << option;
    // Nothing but counts: what they promise isn't there.
    const CodecROIRecord regions{99, nullptr, 0, 640, 360, 1};
    const CodecImmersiveRecord ended{16, nullptr, nullptr};
    EXPECT_EQ(encoder->SetOption(ENCODER_CONFIG_SEI_META_INFO, &regions), ZEL_S_OK);
    EXPECT_EQ(encoder->SetOption(ENCODER_CONFIG_SEI_RECT_INFO, &ended), ZEL_S_OK);

    KivEncodeParam changed = record;
    for (const int32_t streams : {-1, 7}) {
        changed.mode_num = streams;
        EXPECT_EQ(encoder->SetEncodeParam(&changed), ZEL_E_INVALIDARG);
    }
    EXPECT_EQ(encoder->SetEncodeParam(nullptr), ZEL_E_INVALIDARG);
    EXPECT_EQ(encoder->EncodeFrame(nullptr), ZEL_E_INVALIDARG);
    changed.mode_num = 0;  // it rests
    EXPECT_EQ(encoder->SetEncodeParam(&changed), ZEL_S_OK);
    EXPECT_EQ(encoder->EncodeFrame(sample.Get()), ZEL_S_OK);
    EXPECT_TRUE(m_owner.streams.empty());
    encoder->SetEncodeParam(&record);
    EXPECT_EQ(encoder->EncodeFrame(sample.Get()), ZEL_S_OK);
    EXPECT_EQ(m_owner.streams[0].size(), 1u);

    encoder->Uninit();
    EXPECT_EQ(encoder->EncodeFrame(sample.Get()), ZEL_E_POINTER);
    EXPECT_EQ(encoder->SetEncodeParam(&record), ZEL_E_POINTER);
    EXPECT_EQ(encoder->Init(&record, &m_owner), ZEL_E_POINTER);
}

// An encoder of the multi encoder's that is made in mid-call knows what was set before.
TEST_P(HardwareEncoder, ObeysWhatWasSetBeforeItWasMade) {
    const KivEncodeParam record = MakeRecord({{640, 360, 1000000}});
    const CKivEncoderCreateParam software{0, 0, 0};
    uint32_t ware_type = KIV_ENCODER_MULTI_SIMUL;
    const KivPtr<IKivEncoder> encoder = KivAdopt(
        KivVideoEncoderFactory::GetInstance()->CreateVideoEncoder(&record, &ware_type, &m_owner, &software));
    encoder->SetDataSink(&m_owner);
    SetSource(*encoder, KIV_SOURCE_SHARE_HIGH_FPS);
    const uint32_t one = 1;
    encoder->SetOption(ENCDOER_CONFIG_TEMPORAL_LAYER_NUM, &one);
    encoder->SetOption(ENCODER_CONFIG_IMMERSIVE_SWITCH, &one);
    Run(*encoder, 2);
    EXPECT_EQ(m_owner.streams[0].back().last.hardware_encoded, 0);

    const uint8_t on = 1;
    encoder->SetOption(ENCODER_CONFIG_ENABLE_ACCLERATOR, &on);
    encoder->SetEncodeParam(&record);
    const CodecImmersivePosition place{0, 100, 50, 320, 180, 1920, 1080};
    const uint8_t mask_byte = 0xAB;
    const CodecImmersiveMask mask{0, 0, &mask_byte, 1, 160, 90, 0, {}};
    const CodecImmersiveRecord immersive{19, &place, &mask};
    encoder->SetOption(ENCODER_CONFIG_SEI_RECT_INFO, &immersive);
    KivTesting::KeepLog(2);
    Run(*encoder, 4);
    EXPECT_NE(KivTesting::TakeLog().find(" = 38, MinQP"), std::string::npos);  // as that source needs it
    const std::vector<AccessUnit>& units = m_owner.streams[0];
    EXPECT_EQ(units[2].frame_type, KIV_FRAME_IDR);
    BrovH264ParserContext parser;
    parser.ParseSEI(units[2].bytes);
    EXPECT_EQ(parser.Results().rect_info.mask.size(), 1u);
    for (size_t i = 2; i < units.size(); ++i) {
        EXPECT_EQ(units[i].last.hardware_encoded, 1);
        EXPECT_EQ(units[i].last.max_temporal_id, 1u);
        EXPECT_EQ(units[i].temporal_id, 0u);
    }
}

// An owner of several encoders, as the send channel is one, while a call of the driver fails. Its streams go
// on, in software if they have to, and receivers never need to ask for a key picture.
TEST_P(HardwareEncoder, FailuresOfTheDriverEndNoStream) {
    const HMODULE software = LoadLibraryW(u"cobh264.dll");  // once for all
    Judge judge;
    const auto run = [&](const char* failing, uint32_t code, int moment, int count) {
        SCOPED_TRACE(testing::Message()
                     << failing << " answers " << static_cast<int32_t>(code) << " from picture " << moment);
        const KivTestScope scope;
        const HardwareMachine machine(GetParam());
        KivTesting::SetTime(1000000);
        KivGetProcessState().intel_version.Set("");  // else nobody asks again
        m_owner.streams.clear();
        KivEncodeParam record = MakeRecord({{64, 64, 60000}, {240, 240, 600000}});
        if (moment == 0) KivTesting::FailNext(failing, code);
        const bool hangs = code == KivTesting::kRuntimeHangs;
        uint32_t waited = 0;
        const auto call = [&](auto function) {
            if (!hangs) return function();
            waited += RunOnMockTime(function);
        };
        const CKivEncoderCreateParam hardware{0, 1, 0};
        uint32_t ware_type = KIV_ENCODER_MULTI_SIMUL;
        KivPtr<IKivEncoder> encoder;
        call([&] {
            encoder = KivAdopt(KivVideoEncoderFactory::GetInstance()->CreateVideoEncoder(&record, &ware_type,
                                                                                         &m_owner, &hardware));
        });
        encoder->SetDataSink(&m_owner);
        SetSource(*encoder, KIV_SOURCE_VIDEO);
        int lost = 0;
        bool key_wanted = true;
        for (int i = 0; i < count; ++i) {
            if (i == moment && i > 0) KivTesting::FailNext(failing, code);
            if (i == moment) {
                encoder->EncodeKeyFrame(1, -1);
                key_wanted = true;
            }
            if (i % 3 == 2) {  // smaller, but in as many blocks, then in fewer
                record.encode_width[1] = record.encode_height[1] = i == 5 ? 200 : 238;
                encoder->SetEncodeParam(&record);
            }
            const KivPtr<IKivVideoSample> sample = MakeSample(*m_allocator, MakeWaves(240, 240, i), TimeOf(i));
            KivResult result = ZEL_S_OK;
            call([&] { result = encoder->EncodeFrame(sample.Get()); });
            if (result == ZEL_E_VIDEO_HW_ENCODE) {
                const uint8_t off = 0;
                encoder->SetOption(ENCODER_CONFIG_ENABLE_ACCLERATOR, &off);
                call([&] { encoder->SetEncodeParam(&record); });
            }
            const std::vector<AccessUnit>& units = m_owner.streams[1];
            if (units.empty() || units.back().time_stamp != TimeOf(i)) {
                ++lost;
                continue;
            }
            const std::optional<Picture> shown = judge.Decode(units.back().bytes);
            ASSERT_TRUE(shown) << i;
            EXPECT_TRUE(!std::exchange(key_wanted, false) ||
                        std::ranges::count(ReadUnits(units.back().bytes), 5u, &ReadUnit::type) > 0)
                << i;
            EXPECT_EQ(shown->width, record.encode_width[1]);
            EXPECT_GT(GetLumaPsnr(*shown, MakeWaves(shown->width, shown->height, i)), 28) << i;
        }
        EXPECT_LE(lost, 2);
        EXPECT_EQ(m_owner.streams[1].back().time_stamp, TimeOf(count - 1));
        call([&] { encoder.Reset(); });
        EXPECT_EQ(waited, hangs ? 6000u : 0u);
        // Only a start leaves its mark, also one in mid-call.
        EXPECT_EQ(CKivProtection::GetValue(CKivProtection::kHardware, ""),
                  hangs && (moment == 0 ||
                            std::ranges::count(GetParam().restart_calls, std::string_view(failing)) != 0));
    };
    std::vector<uint32_t> codes = GetParam().failures;
    codes.push_back(KivTesting::kRuntimeThrows);
    for (const char* call : GetParam().start_calls) {
        for (const uint32_t code : codes) run(call, code, 0, 4);
    }
    for (const char* call : GetParam().calls) {
        // Once between two changes of the size, then before the first one.
        for (const uint32_t code : codes) {
            const bool first = code == codes.front();
            run(call, code, first ? 3 : 1, first ? 8 : 5);
        }
        run(call, codes.front(), 0, 4);
    }
    for (const char* call : GetParam().start_calls) run(call, KivTesting::kRuntimeHangs, 0, 4);
    for (const char* call : GetParam().calls) run(call, KivTesting::kRuntimeHangs, 1, 8);
    FreeLibrary(software);
}

INSTANTIATE_TEST_SUITE_P(, HardwareEncoder, testing::Values(kIntelGraphics, kAmdGraphics), GetVendorName);

}  // namespace
}  // namespace kivtest
