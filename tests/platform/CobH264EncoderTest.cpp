#include <gtest/gtest.h>

#include <map>
#include <thread>

#include "CobH264Session.h"
#include "H264Units.h"
#include "KivTesting.h"
#include "TextPage.h"

namespace {

using namespace cobh264_test;

constexpr int kWidth = 320;
constexpr int kHeight = 180;
constexpr int kBitrate = 300000;
constexpr int kTightLevel = 11;  // allows few references at this size

int64_t GetTime(int picture) {
    return picture * 1000 / 30;
}

class CobH264EncoderTest : public testing::Test {
protected:
    Coded Encode(Encoder& encoder) {
        const int time = m_time++;
        return encoder.Encode(MakePicture(kWidth, kHeight, time), GetTime(time));
    }
    // Bits per second of layer 0.
    int Measure(Encoder& encoder, int pictures, int frame_rate = 30) {
        size_t bytes = 0;
        for (int i = 0; i < pictures; ++i) {
            m_clock += 1000.0 / frame_rate;
            const Picture picture = MakePicture(kWidth, kHeight, m_time++);
            bytes += encoder.Encode(picture, static_cast<int64_t>(m_clock)).GetLayer(0).size();
        }
        return static_cast<int>(bytes * 8 * frame_rate / pictures);
    }
    static CodecLayerStatistics GetStatistics(const Encoder& encoder, uint32_t layer) {
        CodecLayerStatistics statistics{};
        statistics.spatial_id = layer;
        encoder->GetParam(ENCODER_OPTION_LAYER_STATISTICS, &statistics);
        return statistics;
    }

    KivTestScope m_scope;
    Library m_library;
    int m_time = 0;
    double m_clock = 0;
};

TEST_F(CobH264EncoderTest, EveryLayerDecodesAlone) {
    struct Case {
        int layers;
        int temporal_layers;
        int profile;
        bool shared_sets;
    };
    for (const Case& c : {Case{1, 1, 66, false}, {2, 3, 100, true}, {3, 2, 66, true}, {4, 4, 77, false}}) {
        SCOPED_TRACE(c.layers);
        CodecEncodeParam param = MakeParam(512, 256, c.layers, c.temporal_layers, 2000000);
        param.svc_kind = c.shared_sets;
        param.enable_frame_skip = 0;
        param.iEntropyCodingModeFlag = c.profile >= 100;
        for (CodecLayerParam& layer : param.layers) layer.uiProfileIdc = c.profile;
        Encoder encoder(m_library, param);
        std::vector<Judge> judges(c.layers);
        for (int time = 0; time < 9; ++time) {
            Picture expected = MakePicture(512, 256, time);
            const Coded coded = encoder.Encode(expected, GetTime(time));
            ASSERT_EQ(coded.frame_type, time ? CODEC_FRAME_P : CODEC_FRAME_IDR);
            for (int i = c.layers - 1; i >= 0; --i, expected = Halve(expected)) {
                const auto decoded = judges[i].Decode(coded.GetLayer(i, c.shared_sets));
                ASSERT_TRUE(decoded) << "layer " << i << " picture " << time;
                EXPECT_GT(GetLumaPsnr(*decoded, expected), 30) << "layer " << i;
            }
        }
    }
}

TEST_F(CobH264EncoderTest, LowerTemporalLayersDecodeWithoutTheUpperOnes) {
    for (int layers = 2; layers <= 4; ++layers) {
        CodecEncodeParam param = MakeParam(kWidth, kHeight, 1, layers, kBitrate);
        param.layers[0].uiLevelIdc = kTightLevel;
        Encoder encoder(m_library, param);
        std::vector<Judge> judges(layers);  // judge n gets the layers up to n
        std::vector<int> pictures(layers);
        for (int i = 0; i < 24; ++i) {
            const Coded coded = Encode(encoder);
            const int temporal_id = coded.GetSlices(0)->info.temporal_id;
            EXPECT_EQ(coded.GetSlices(0)->info.sub_seq_id, i ? 3 + temporal_id : 0);
            EXPECT_EQ(coded.IsKey(0), i == 0);
            Picture first;
            for (int judge = temporal_id; judge < layers; ++judge) {
                const auto decoded = judges[judge].Decode(coded.GetLayer(0));
                ASSERT_TRUE(decoded) << layers << " layers, judge " << judge << ", picture " << i;
                if (judge == temporal_id) first = *decoded;
                EXPECT_EQ(*decoded, first);
                ++pictures[judge];
            }
        }
        for (int judge = 0; judge < layers; ++judge) EXPECT_EQ(pictures[judge], 24 >> (layers - 1 - judge));
    }
}

// How many references a level allows, and the lowest level that allows what is needed, after the format's table
// of levels.
TEST_F(CobH264EncoderTest, DeclaresALevelThatAllowsItsReferences) {
    struct Declared {
        int level;
        int references;
        bool operator==(const Declared&) const = default;
    };
    struct Case {
        int width, height, level;
        Declared few_layers;  // up to three temporal ones
        Declared four_layers;
    };
    for (const Case& c : {Case{96, 54, 0, {11, 16}, {11, 16}},
                          {64, 1280, 0, {22, 16}, {22, 16}},
                          {160, 90, 0, {11, 6}, {11, 8}},
                          {320, 180, 11, {13, 4}, {13, 8}},
                          {640, 360, 30, {30, 8}, {30, 8}},
                          {640, 360, 31, {31, 16}, {31, 16}},
                          {1280, 720, 31, {31, 5}, {40, 8}},
                          {720, 1280, 40, {40, 9}, {40, 9}},
                          {1920, 1088, 31, {40, 4}, {50, 8}}}) {
        for (const int layers : {1, 3, 4}) {
            CodecEncodeParam param = MakeParam(c.width, c.height, 1, layers, 100000);
            param.layers[0].uiLevelIdc = c.level;
            for (const bool recovery : {true, false}) {
                param.enable_long_term_reference = recovery;
                Declared expected = layers == 4 ? c.four_layers : c.few_layers;
                if (!recovery) expected.references = layers == 4 ? 8 : 4;  // each takes memory
                Encoder encoder(m_library, param);
                Judge judge;
                ASSERT_TRUE(judge.Decode(encoder.Encode(Picture(c.width, c.height), 0).GetLayer(0)));
                EXPECT_EQ(Declared(judge.Level(), judge.References()), expected)
                    << c.width << "x" << c.height << " at " << c.level << ", " << layers
                    << " temporal layers: " << judge.Level() << ", " << judge.References();
            }
        }
    }

    // A level that allows more is no reason for a key picture; layers that need more are one, and a level that
    // allows less.
    CodecEncodeParam param = MakeParam(kWidth, kHeight, 1, 2, kBitrate);
    param.layers[0].uiLevelIdc = kTightLevel;
    Encoder encoder(m_library, param);
    Encode(encoder);
    const auto makes_key_picture = [&] {
        encoder->SetParam(ENCODER_OPTION_SVC_ENCODE_PARAM, &param);
        return Encode(encoder).IsKey(0);
    };
    param.temporal_layer_num = 3;
    EXPECT_FALSE(makes_key_picture());
    param.layers[0].uiLevelIdc = 31;
    EXPECT_FALSE(makes_key_picture());
    encoder->ForceIntraPicture(1, -1);
    Judge judge;
    judge.Decode(Encode(encoder).GetLayer(0));
    EXPECT_EQ(Declared(judge.Level(), judge.References()), Declared(31, 4));
    param.temporal_layer_num = 4;
    EXPECT_TRUE(makes_key_picture());
    param.temporal_layer_num = 3;
    EXPECT_FALSE(makes_key_picture());
    param.layers[0].uiLevelIdc = kTightLevel;
    EXPECT_TRUE(makes_key_picture());
}

TEST_F(CobH264EncoderTest, FollowsItsTargetWithoutKeyPictures) {
    CodecEncodeParam param = MakeParam(kWidth, kHeight, 1, 3, 300000);
    Encoder encoder(m_library, param);
    Measure(encoder, 30);
    EXPECT_NEAR(Measure(encoder, 60), 300000, 30000);

    param.layers[0].spatial_bitrate = 150000;  // the maximum stays far above it
    EXPECT_EQ(encoder->SetParam(ENCODER_OPTION_SVC_ENCODE_PARAM, &param), CODEC_OK);
    Measure(encoder, 15);
    EXPECT_NEAR(Measure(encoder, 60), 150000, 15000);

    param.frame_rate = param.layers[0].frame_rate = 15;
    param.temporal_layer_num = 2;
    encoder->SetParam(ENCODER_OPTION_SVC_ENCODE_PARAM, &param);
    Measure(encoder, 15, 15);
    EXPECT_NEAR(Measure(encoder, 45, 15), 150000, 15000);

    // Limits of the quantiser hold over the target.
    const auto get_quantiser = [&] {
        Measure(encoder, 4, 15);
        CodecEncoderStatistics statistics{};
        encoder->GetParam(ENCODER_OPTION_STATISTICS, &statistics);
        return statistics.average_frame_qp;
    };
    param.layers[0].min_qp = 45;
    encoder->SetParam(ENCODER_OPTION_SVC_ENCODE_PARAM, &param);
    EXPECT_GE(get_quantiser(), 45u);
    param.layers[0].min_qp = 0;
    param.layers[0].max_qp = 20;
    param.rc_mode = CODEC_RC_QUALITY;
    encoder->SetParam(ENCODER_OPTION_SVC_ENCODE_PARAM, &param);
    EXPECT_LE(get_quantiser(), 20u);
    param.rc_mode = CODEC_RC_OFF;
    param.layers[0].layer_qp = 4;
    encoder->SetParam(ENCODER_OPTION_SVC_ENCODE_PARAM, &param);
    EXPECT_EQ(get_quantiser(), 4u);

    EXPECT_EQ(GetStatistics(encoder, 0).idr_count, 1u);
}

TEST_F(CobH264EncoderTest, StillPicturesGetSharperWithinTheTarget) {
    Encoder encoder(m_library, MakeParam(kWidth, kHeight, 1, 2, 200000));
    Judge judge;
    const Picture still = MakePicture(kWidth, kHeight, 0);
    std::vector<double> psnr;
    size_t bytes = 0;
    for (int i = 0; i < 120; ++i) {
        const Bytes coded = encoder.Encode(still, GetTime(i)).GetLayer(0);
        bytes += coded.size();
        psnr.push_back(GetLumaPsnr(*judge.Decode(coded), still));
    }
    EXPECT_GT(psnr.back(), psnr.front() + 6);
    EXPECT_LT(bytes * 8 / 4, 220000u);
    // When it moves again the target holds too.
    EXPECT_LT(encoder.Encode(MakePicture(kWidth, kHeight, 5), GetTime(120)).GetLayer(0).size() * 8, 100000u);
}

CodecEncodeParam MakeScreenParam(int bitrate) {
    CodecEncodeParam param = MakeParam(640, 360, 1, 1, bitrate);
    param.iUsageType = 1;
    param.rc_mode = CODEC_RC_SCREEN;
    return param;
}

// At rest a page comes once a second. The line may fall just when it is turned.
TEST_F(CobH264EncoderTest, TurnedPagesAreThereSoonAndGetSharp) {
    struct Case {
        int bitrate;
        double longest_wait;  // seconds that the first picture takes
        double psnr;          // three seconds later
        double psnr_of_key;   // when somebody joins
    };
    for (const Case& c : {Case{1000000, 0.4, 43, 43}, {250000, 1, 34, 25}, {75000, 2, 20, 14}}) {
        Encoder encoder(m_library, MakeScreenParam(1000000));
        Judge judge;
        int second = 0;
        const auto show = [&](int page) {
            const Picture picture = MakePage(640, 360, page);
            const Bytes coded = encoder.Encode(picture, 1000 * second++).GetLayer(0);
            return std::pair(coded.size() * 8. / c.bitrate, GetLumaPsnr(*judge.Decode(coded), picture));
        };
        while (second < 8) show(0);
        const CodecEncodeParam param = MakeScreenParam(c.bitrate);
        encoder->SetParam(ENCODER_OPTION_SVC_ENCODE_PARAM, &param);
        for (int page = 1; page < 5; ++page) {
            EXPECT_LT(show(page).first, c.longest_wait) << c.bitrate << ", page " << page;
            for (int i = 0; i < 2; ++i) show(page);
            EXPECT_GT(show(page).second, c.psnr) << c.bitrate << ", page " << page;
        }
        encoder->ForceIntraPicture(1, -1);
        EXPECT_GT(show(4).second, c.psnr_of_key) << c.bitrate;
    }
}

// Not in one picture, which would hold up the next ones, but as soon as the line allows.
TEST_F(CobH264EncoderTest, PagesGetSharpBesideSomethingSmallThatMoves) {
    constexpr int kLine = 300000, kSide = 24, kPictures = 60;  // of each page, in four seconds
    Encoder encoder(m_library, MakeScreenParam(kLine));
    Judge judge;
    for (int i = 0; i < 2 * kPictures; ++i) {
        Picture page = MakePage(640, 360, i / kPictures);
        for (int row = 0; row < kSide; ++row) {
            std::fill_n(page.Plane(0) + (20 + row) * 640 + 500 + i % 12 * 4, kSide, uint8_t{60});
        }
        const Bytes coded = encoder.Encode(page, GetTime(2 * i)).GetLayer(0);
        const double psnr = GetLumaPsnr(*judge.Decode(coded), page);
        if (i % kPictures != 0) {
            EXPECT_LT(coded.size() * 8, kLine / 2) << i;
        }
        if (i % kPictures == kPictures - 1) {
            EXPECT_GT(psnr, 40) << i;
        }
    }
}

// There the line has less for a picture than the smallest step to a finer quantiser takes.
TEST_F(CobH264EncoderTest, LargePagesGetSharpBesideItToo) {
    constexpr int kLine = 100000, kWide = 1280, kHigh = 720, kSide = 48, kRest = 12;
    CodecEncodeParam param = MakeScreenParam(kLine);
    param.width = param.layers[0].width = kWide;
    param.height = param.layers[0].height = kHigh;
    Encoder encoder(m_library, param);
    Judge judge;
    Picture page = MakePage(kWide, kHigh, 0);
    double rested = 0, psnr = 0;
    for (int i = 0; i < kRest + 90; ++i) {
        const int time = i < kRest ? 1000 * i : 1000 * kRest + static_cast<int>(GetTime(2 * (i - kRest)));
        if (i >= kRest) {
            for (int row = 0; row < kSide; ++row) {
                std::fill_n(page.Plane(0) + (40 + row) * kWide + 1000, kSide,
                            static_cast<uint8_t>(60 + i % 2 * 40));
            }
        }
        psnr = GetLumaPsnr(*judge.Decode(encoder.Encode(page, time).GetLayer(0)), page);
        if (i == kRest + 1) rested = psnr;
    }
    EXPECT_GT(psnr, rested + 1);
}

// Each picture of a fade differs little from the one before, and all that it shows is coarse in the end.
TEST_F(CobH264EncoderTest, FadedPagesDoNotHoldUpTheLine) {
    constexpr int kLine = 100000, kRest = 8;
    const Picture empty = MakeEmptyPage(640, 360), text = MakePage(640, 360, 0), after = MakePage(640, 360, 1);
    struct Case {
        int pictures, interval;  // milliseconds
    };
    for (const Case& fade : {Case{30, 66}, {15, 66}, {3, 200}}) {
        for (const Picture* before : {&empty, &text}) {
            CodecEncodeParam param = MakeScreenParam(kLine);
            param.frame_rate = param.layers[0].frame_rate = 1000.0F / static_cast<float>(fade.interval);
            Encoder encoder(m_library, param);
            for (int second = -kRest; second < 0; ++second) encoder.Encode(*before, 1000 * (kRest + second));
            double wait = 0, longest = 0;  // seconds until the line is free
            for (int i = 1; i < fade.pictures + 10; ++i) {
                const int share = std::min(i, fade.pictures);
                Picture page = *before;
                std::ranges::transform(before->data, after.data, page.data.begin(), [&](int from, int to) {
                    return static_cast<uint8_t>(from + (to - from) * share / fade.pictures);
                });
                const Coded coded = encoder.Encode(page, 1000 * kRest + i * fade.interval);
                wait = std::max(wait - fade.interval / 1000.0, 0.0) +
                       static_cast<double>(coded.GetLayer(0).size()) * 8 / kLine;
                longest = std::max(longest, wait);
            }
            EXPECT_LT(longest, 1.8) << fade.pictures << " pictures, one each " << fade.interval << " ms";
        }
    }
}

TEST_F(CobH264EncoderTest, SharesThatBeginWithAFilmAreSharpAtOnce) {
    Encoder encoder(m_library, MakeScreenParam(300000));
    Judge judge;
    for (int i = 0; i < 30; ++i) {
        const Picture picture = MakePicture(640, 360, i);
        const Bytes coded = encoder.Encode(picture, GetTime(i)).GetLayer(0);
        EXPECT_GT(GetLumaPsnr(*judge.Decode(coded), picture), 32.5) << i;
    }
}

TEST_F(CobH264EncoderTest, ScrolledPagesTakeLittle) {
    CodecEncodeParam param = MakeScreenParam(1000000);
    param.iUsageType = 0;
    param.rc_mode = CODEC_RC_OFF;
    param.layers[0].layer_qp = 28;
    Encoder encoder(m_library, param);
    const auto encode = [&](int number, int top) {
        Picture picture = MakeEmptyPage(640, 360);
        std::copy_n(MakePage(640, 720, number).Plane(0) + top * 640, 640 * 360, picture.Plane(0));
        const Coded coded = encoder.Encode(picture, 0);
        EXPECT_EQ(coded.IsKey(0), number == 0);
        return coded.GetLayer(0).size();
    };
    encode(0, 0);
    param.iUsageType = 1;  // it changes without a key picture
    encoder->SetParam(ENCODER_OPTION_SVC_ENCODE_PARAM, &param);
    const size_t turned = encode(1, 0);
    for (int top = 50; top < 250; top += 50) EXPECT_LT(encode(1, top), turned / 3) << top;
}

TEST_F(CobH264EncoderTest, KeepsDetailOfLittleContrast) {
    CodecEncodeParam param = MakeParam(kWidth, kHeight, 1, 1, kBitrate);
    param.rc_mode = CODEC_RC_OFF;
    param.layers[0].layer_qp = 22;
    const auto get_psnr = [&](double contrast) {
        const Picture picture = AddNoise(Dim(MakeEmptyPage(kWidth, kHeight), 0.5), contrast, 0);
        Encoder encoder(m_library, param);
        Judge judge;
        return GetLumaPsnr(*judge.Decode(encoder.Encode(picture, 0).GetLayer(0)), picture);
    };
    EXPECT_GT(get_psnr(4), get_psnr(30) + 2);
}

TEST_F(CobH264EncoderTest, SkipsPicturesOnlyWhenItMay) {
    CodecEncodeParam param = MakeParam(kWidth, kHeight, 1, 1, 20000);
    param.layers[0].max_qp = 24;
    for (const bool may_skip : {true, false}) {
        param.enable_frame_skip = may_skip;
        Encoder encoder(m_library, param);
        int skipped = 0;
        for (int i = 0; i < 30; ++i) skipped += Encode(encoder).frame_type == CODEC_FRAME_SKIPPED;
        EXPECT_EQ(skipped > 15, may_skip) << skipped;
    }
}

TEST_F(CobH264EncoderTest, MakesKeyPicturesWhereTheyAreNeeded) {
    CodecEncodeParam param = MakeParam(kWidth, kHeight, 2, 2, kBitrate);
    Encoder encoder(m_library, param);
    const auto get_keys = [&] {
        const Coded coded = Encode(encoder);
        return std::pair(coded.IsKey(0), coded.IsKey(1));
    };
    using Keys = std::pair<bool, bool>;
    EXPECT_EQ(get_keys(), Keys(true, true));
    EXPECT_EQ(get_keys(), Keys(false, false));
    EXPECT_EQ(encoder->ForceIntraPicture(1, 1), CODEC_OK);
    EXPECT_EQ(get_keys(), Keys(false, true));
    EXPECT_EQ(encoder->ForceIntraPicture(1, -1), CODEC_OK);
    EXPECT_EQ(get_keys(), Keys(true, true));
    EXPECT_EQ(encoder->ForceIntraPicture(1, 2), CODEC_E_INVALID);

    // A layer of another size, and one more layer.
    param.layers[0].width = 144;
    encoder->SetParam(ENCODER_OPTION_SVC_ENCODE_PARAM, &param);
    EXPECT_EQ(get_keys(), Keys(true, false));
    param.spatial_layer_num = 1;
    encoder->SetParam(ENCODER_OPTION_SVC_ENCODE_PARAM, &param);
    EXPECT_EQ(get_keys(), Keys(false, false));
    param.spatial_layer_num = 2;
    encoder->SetParam(ENCODER_OPTION_SVC_ENCODE_PARAM, &param);
    EXPECT_EQ(get_keys(), Keys(false, true));

    param.uiIntraPeriod = 5;
    encoder->SetParam(ENCODER_OPTION_SVC_ENCODE_PARAM, &param);
    for (int i = 0; i < 5; ++i) get_keys();
    EXPECT_EQ(GetStatistics(encoder, 0).periodic_idr_count, 1u);
    EXPECT_EQ(GetStatistics(encoder, 0).param_change_idr_count, 1u);
    EXPECT_EQ(GetStatistics(encoder, 0).requested_idr_count, 1u);
    EXPECT_EQ(GetStatistics(encoder, 1).requested_idr_count, 2u);
    EXPECT_EQ(GetStatistics(encoder, 1).layer_change_idr_count, 1u);

    // Packets that others refer to were dropped; then ones that nobody needs.
    param.uiIntraPeriod = 0;
    encoder->SetParam(ENCODER_OPTION_SVC_ENCODE_PARAM, &param);
    CodecDropNotice notice = {0, 16, 5000};
    encoder->SetParam(ENCODER_OPTION_DATA_DROPPED, &notice);
    EXPECT_EQ(get_keys(), Keys(true, true));
    notice.frame_idc = 17;
    encoder->SetParam(ENCODER_OPTION_DATA_DROPPED, &notice);
    EXPECT_EQ(get_keys(), Keys(false, false));

    // Sets that all layers share go as part of the base layer, whatever the others are.
    param.svc_kind = 1;
    encoder->SetParam(ENCODER_OPTION_SVC_ENCODE_PARAM, &param);
    for (int i = 0; i < 2; ++i) {
        encoder->ForceIntraPicture(1, 1);
        const CodecLayerBSInfo sets = Encode(encoder).groups.at(0).info;
        EXPECT_EQ(sets.layer_type, 0);
        EXPECT_EQ(sets.frame_type, CODEC_FRAME_IDR);
        EXPECT_EQ(sets.temporal_id, 0);
    }

    // Nothing is left of a layer that goes, not even in such sets.
    encoder->ForceIntraPicture(1, -1);
    EXPECT_EQ(Encode(encoder).groups.size(), 3u);
    param.spatial_layer_num = 1;
    encoder->SetParam(ENCODER_OPTION_SVC_ENCODE_PARAM, &param);
    EXPECT_EQ(Encode(encoder).groups.size(), 1u);
}

Bytes MakeMessage(std::initializer_list<int32_t> words) {
    Bytes message;
    for (const int32_t word : words) {
        for (int shift = 24; shift >= 0; shift -= 8) message.push_back(static_cast<uint8_t>(word >> shift));
    }
    return message;
}

TEST_F(CobH264EncoderTest, RecoversFromLossesWithoutAKeyPicture) {
    for (int layers = 1; layers <= 4; ++layers) {
        for (const int lost : {1, 7}) {
            SCOPED_TRACE(testing::Message() << layers << " temporal layers, " << lost << " pictures lost");
            Encoder encoder(m_library, MakeParam(160, 96, 1, layers, 100000));
            Decoder decoder(m_library);
            int time = 0;
            const auto encode = [&] {
                ++time;
                return encoder.Encode(MakePicture(160, 96, time), GetTime(time));
            };
            for (int i = 0; i < 17; ++i) ASSERT_EQ(decoder.Decode(encode().GetLayer(0)).state, 0);
            for (int i = 0; i < lost; ++i) encode();

            const auto idr_pic_id = static_cast<int32_t>(decoder.Get<uint32_t>(DECODER_OPTION_IDR_PIC_ID));
            const auto intact = decoder.Get<int32_t>(DECODER_OPTION_FRAME_NUM);
            encoder->SetParam(ENCODER_OPTION_LTR_RECOVERY_REQUEST,
                              MakeMessage({1, idr_pic_id, intact, 0}).data());
            for (int i = 0; i < 10; ++i) {
                const Coded coded = encode();
                EXPECT_FALSE(coded.IsKey(0));
                EXPECT_EQ(decoder.Decode(coded.GetLayer(0)).state, 0) << i;
            }
            EXPECT_EQ(GetStatistics(encoder, 0).recovery_count, 1u);
        }
    }
}

TEST_F(CobH264EncoderTest, RecoversByAKeyPictureWhereNothingElseHelps) {
    CodecEncodeParam param = MakeParam(kWidth, kHeight, 1, 1, kBitrate);
    const Bytes nothing_intact = MakeMessage({1, 0, -1, 0});
    const Bytes marked = MakeMessage({4, 0, 0});
    const Bytes intact = MakeMessage({1, 0, 2, 0});
    const Bytes other_period = MakeMessage({1, 1, 2, 0});
    struct Case {
        const char* name;
        int pictures;
        std::vector<std::pair<CodecEncoderOption, const Bytes*>> messages;
        bool allowed;
        bool key;
        int level = 31;
    };
    const auto request = ENCODER_OPTION_LTR_RECOVERY_REQUEST;
    for (const Case& c : {Case{"intact", 5, {{request, &intact}}, true, false},
                          Case{"long ago", 25, {{request, &intact}}, true, true},
                          Case{"nothing intact", 5, {{request, &nothing_intact}}, true, true},
                          Case{"marked",
                               5,
                               {{ENCODER_OPTION_LTR_MARKING_FEEDBACK, &marked}, {request, &nothing_intact}},
                               true,
                               false},
                          Case{"other period", 5, {{request, &other_period}}, true, true},
                          Case{"not allowed", 5, {{request, &intact}}, false, true},
                          Case{"still kept", 6, {{request, &intact}}, true, false, kTightLevel},
                          Case{"no longer kept", 7, {{request, &intact}}, true, true, kTightLevel}}) {
        param.enable_long_term_reference = c.allowed;
        param.layers[0].uiLevelIdc = c.level;
        Encoder encoder(m_library, param);
        for (int i = 0; i < c.pictures; ++i) Encode(encoder);
        for (const auto& [option, message] : c.messages) encoder->SetParam(option, message->data());
        EXPECT_EQ(Encode(encoder).IsKey(0), c.key) << c.name;
    }
}

// Who missed the picture at which the numbers start again would take the next ones for older.
TEST_F(CobH264EncoderTest, RecoversOnlyFromPicturesOfTheSameRoundOfNumbers) {
    constexpr int kNumbers = 8192;
    const Picture picture = MakePicture(64, 64, 0);
    for (const int last_intact : {kNumbers - 1, 0}) {
        Encoder encoder(m_library, MakeParam(64, 64, 1, 1, kBitrate));
        for (int i = 0; i < kNumbers + 2; ++i) encoder.Encode(picture, GetTime(i));
        encoder->SetParam(ENCODER_OPTION_LTR_RECOVERY_REQUEST, MakeMessage({1, 0, last_intact, 0}).data());
        EXPECT_EQ(encoder.Encode(picture, GetTime(kNumbers + 2)).IsKey(0), last_intact != 0);
    }
}

TEST_F(CobH264EncoderTest, CutsSlicesByNumberAndBySize) {
    CodecEncodeParam param = MakeParam(kWidth, kHeight, 1, 1, 800000);
    Encoder encoder(m_library, param);
    Judge judge;
    const auto encode = [&] {
        const Coded coded = Encode(encoder);
        EXPECT_TRUE(judge.Decode(coded.GetLayer(0)));
        return coded.GetSlices(0)->units;
    };
    EXPECT_EQ(encode().size(), 4u);
    param.layers[0].slice_mode = CODEC_SLICE_SIZE;
    param.layers[0].max_nalu_size = 300;
    encoder->SetParam(ENCODER_OPTION_SVC_ENCODE_PARAM, &param);
    for (int i = 0; i < 10; ++i) {
        const std::vector<Bytes> units = encode();
        EXPECT_GT(units.size(), 1u);
        for (const Bytes& unit : units) EXPECT_LE(unit.size(), 300u);
    }
    param.layers[0].max_nalu_size = 0x7FFFFFFF;
    encoder->SetParam(ENCODER_OPTION_SVC_ENCODE_PARAM, &param);
    EXPECT_EQ(encode().size(), 1u);
    param.layers[0].slice_mode = CODEC_SLICE_SINGLE;
    encoder->SetParam(ENCODER_OPTION_SVC_ENCODE_PARAM, &param);
    EXPECT_EQ(encode().size(), 1u);
    EXPECT_EQ(GetStatistics(encoder, 0).idr_count, 1u);
}

TEST_F(CobH264EncoderTest, CodesRegionsFiner) {
    const CodecRect region = {96, 48, 112, 64};
    struct Outcome {
        int pictures = 0;
        double psnr = 0;  // of the region in the last one
    };
    const auto encode = [&](uint32_t region_count, const CodecEncodeParam& param, int count = 40) {
        Encoder encoder(m_library, param);
        Judge judge;
        Outcome outcome;
        for (int time = 0; time < count; ++time) {
            const CodecROIRecord record = {region_count, &region, 0, 0, 0, 0};
            encoder->SetParam(ENCODER_OPTION_REGIONS, &record);
            const Picture source = MakePicture(kWidth, kHeight, time);
            const Coded coded = encoder.Encode(source, GetTime(time));
            if (coded.frame_type == CODEC_FRAME_SKIPPED) continue;
            ++outcome.pictures;
            outcome.psnr = GetLumaPsnr(*judge.Decode(coded.GetLayer(0)), source,
                                       {region.left, region.top, region.width, region.height});
        }
        return outcome;
    };
    CodecEncodeParam param = MakeParam(kWidth, kHeight, 1, 1, kBitrate);
    EXPECT_GT(encode(1, param).psnr, encode(0, param).psnr + 1);
    param.rc_mode = CODEC_RC_OFF;
    param.layers[0].min_qp = 22;
    param.layers[0].max_qp = 35;
    for (const int fixed : {10, 40}) {
        param.layers[0].layer_qp = fixed;
        EXPECT_GE(encode(1, param, 8).psnr, encode(0, param, 8).psnr);
    }

    // At the upper limit of the quantiser they would cost pictures.
    param = MakeParam(kWidth, kHeight, 1, 1, 30000);
    param.layers[0].max_qp = 35;
    const int pictures = encode(0, param).pictures;
    EXPECT_LT(pictures, 30);
    EXPECT_EQ(encode(1, param).pictures, pictures);
}

TEST_F(CobH264EncoderTest, SendsMetadataOnceInFrontOfThePicture) {
    const CodecImmersivePosition position = {0, 100, 50, 320, 180, 1920, 1080};
    const Bytes mask_bytes(40, 0xAB);
    const CodecImmersiveMask mask = {0, 0, mask_bytes.data(), 40, 160, 90, 0, {}};
    const CodecImmersiveRecord record = {19, &position, &mask};
    const CodecRect people[] = {{100, 50, 200, 100}, {120, 60, 40, 40}};
    const CodecROIRecord regions = {2, people, 0, kWidth, kHeight, 1};
    for (const bool shared_sets : {false, true}) {
        CodecEncodeParam param = MakeParam(kWidth, kHeight, 2, 1, kBitrate);
        param.svc_kind = shared_sets;
        Encoder encoder(m_library, param);
        Encode(encoder);
        encoder->SetParam(ENCODER_OPTION_IMMERSIVE_RECORD,
                          &record);  // masks are off: only the position goes out
        encoder->SetParam(ENCODER_OPTION_REGIONS, &regions);
        const Coded coded = Encode(encoder);
        ASSERT_EQ(coded.groups.size(), shared_sets ? 3u : 4u);
        EXPECT_EQ(coded.groups[0].info.layer_type, 0);
        EXPECT_EQ(coded.groups[0].units.size(), 2u);
        EXPECT_EQ(coded.groups[0].units[0], kPositionUnit);
        EXPECT_EQ(coded.groups[1].info.layer_type, 1);
        EXPECT_EQ(Encode(encoder).groups.size(), 2u);
    }
}

TEST_F(CobH264EncoderTest, MakesMetadataForOthers) {
    CodecEncodeParam param{};
    param.sei_only = 1;
    param.sei_capacity = 57600;
    Encoder encoder(m_library, param);
    const auto get_unit = [&](CodecEncoderOption option) {
        CodecSeiUnit unit{};
        EXPECT_EQ(encoder->GetParam(option, &unit), CODEC_OK);
        return Bytes(unit.data, unit.data + unit.size);
    };
    EXPECT_TRUE(get_unit(ENCODER_OPTION_RECT_INFO_UNIT).empty());

    const CodecImmersivePosition position = {0, 100, 50, 320, 180, 1920, 1080};
    const Bytes zeros(1000);
    const CodecImmersiveMask mask = {0, 0, zeros.data(), 1000, 160, 90, 0, {}};
    CodecImmersiveRecord record = {17, &position, nullptr};
    encoder->SetParam(ENCODER_OPTION_IMMERSIVE_RECORD, &record);
    EXPECT_EQ(get_unit(ENCODER_OPTION_RECT_INFO_UNIT), kPositionUnit);
    EXPECT_TRUE(get_unit(ENCODER_OPTION_RECT_INFO_UNIT).empty());
    EXPECT_TRUE(get_unit(ENCODER_OPTION_META_INFO_UNIT).empty());

    const uint32_t masks = 1;
    encoder->SetParam(ENCODER_OPTION_IMMERSIVE_SWITCH, &masks);
    record = {18, nullptr, &mask};
    encoder->SetParam(ENCODER_OPTION_IMMERSIVE_RECORD, &record);
    const Bytes unit = get_unit(ENCODER_OPTION_RECT_INFO_UNIT);
    EXPECT_GT(unit.size(), 1500u);  // a third byte behind every two zeros
    const Bytes start_code = {0, 0, 0};
    EXPECT_EQ(std::search(unit.begin() + 4, unit.end(), start_code.begin(), start_code.end()), unit.end());

    EXPECT_EQ(encoder.Encode(MakePicture(kWidth, kHeight, 0), 0).result, CODEC_E_NOT_OPEN);
}

TEST_F(CobH264EncoderTest, LayersOfLowerRateLeaveOutTheirUpperTemporalLayers) {
    CodecEncodeParam param = MakeParam(kWidth, kHeight, 2, 3, kBitrate);
    param.layers[0].frame_rate = 7.5;
    param.enable_frame_skip = 0;
    Encoder encoder(m_library, param);
    std::map<int, int> pictures;
    for (int i = 0; i < 16; ++i) {
        for (const Group& group : Encode(encoder).groups) {
            if (!group.info.layer_type) continue;
            ++pictures[group.info.spatial_id];
            EXPECT_LE(group.info.temporal_id, group.info.spatial_id * 2);
        }
    }
    EXPECT_EQ(pictures, (std::map<int, int>{{0, 4}, {1, 16}}));
}

TEST_F(CobH264EncoderTest, GoesOnAfterFailures) {
    CodecEncodeParam param = MakeParam(kWidth, kHeight, 1, 1, kBitrate);
    Encoder encoder(m_library);
    EXPECT_EQ(Encode(encoder).result, CODEC_E_NOT_OPEN);
    KivTesting::FailNext("CodecEncoder::Open", 7);
    EXPECT_EQ(encoder->Open(&param), 7);
    EXPECT_EQ(encoder->Open(&param), CODEC_OK);
    Encode(encoder);
    KivTesting::FailNext("CodecEncoder::EncodePicture", 9);
    EXPECT_EQ(Encode(encoder).result, 9);
    EXPECT_EQ(Encode(encoder).frame_type, CODEC_FRAME_P);

    CodecEncodeParam wrong = param;
    wrong.spatial_layer_num = 5;
    EXPECT_EQ(encoder->SetParam(ENCODER_OPTION_SVC_ENCODE_PARAM, &wrong), CODEC_E_INVALID);
    wrong = param;
    wrong.layers[0].width = -320;
    EXPECT_EQ(encoder->SetParam(ENCODER_OPTION_SVC_ENCODE_PARAM, &wrong), CODEC_E_INVALID);
    EXPECT_EQ(encoder->SetParam(99, &param), CODEC_E_INVALID);
    EXPECT_EQ(encoder->SetParam(ENCODER_OPTION_REGIONS, nullptr), CODEC_E_INVALID);
    EXPECT_EQ(Encode(encoder).frame_type, CODEC_FRAME_P);
}

TEST_F(CobH264EncoderTest, TellsWhatItDoesToWhoeverAsks) {
    std::string told;
    const CodecTraceCallback keep = [](void* context, uint32_t level_bit, const char* text) {
        *static_cast<std::string*>(context) += std::to_string(level_bit) + " " + text + "\n";
    };
    const CodecEncodeParam param = MakeParam(kWidth, kHeight, 1, 2, kBitrate);
    for (const int32_t mask : {3, 7}) {
        Encoder encoder(m_library);
        encoder->SetParam(ENCODER_OPTION_TRACE_CALLBACK, &keep);
        encoder->SetParam(ENCODER_OPTION_EXTERNAL_TRACE_SINK, &told);
        encoder->SetParam(ENCODER_OPTION_TRACE_LEVEL, &mask);
        encoder->Open(&param);
    }
    EXPECT_EQ(told, "4 layer 0: 320x180, 30.0 fps, 2 temporal layers, 300000 bit/s, quantiser 1 to 51\n");
}

using CobH264EncoderThreads = CobH264EncoderTest;

TEST_F(CobH264EncoderThreads, DoNotDisturbEachOther) {
    CodecEncodeParam param = MakeParam(kWidth, kHeight * 2, 1, 3, kBitrate);
    param.iMultipleThreadIdc = 4;
    std::vector<Bytes> streams(3);
    std::vector<std::thread> threads;
    for (Bytes& stream : streams) {
        threads.emplace_back([&] {
            Encoder encoder(m_library, param);
            for (int time = 0; time < 20; ++time) {
                const Bytes coded =
                    encoder.Encode(MakePicture(kWidth, kHeight * 2, time), GetTime(time)).GetLayer(0);
                stream.insert(stream.end(), coded.begin(), coded.end());
            }
        });
    }
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(streams[0], streams[1]);
    EXPECT_EQ(streams[0], streams[2]);
}

}  // namespace
