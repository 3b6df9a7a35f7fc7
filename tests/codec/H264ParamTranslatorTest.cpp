#include "CKivH264ParamTranslator.h"

#include <sstream>

#include "CodecSession.h"

namespace kivtest {
namespace {

// One line for the stream as a whole, one for each layer.
std::string Describe(const CKivH264ParamTranslator& translator) {
    const CodecEncodeParam& codec = translator.CodecParam();
    std::ostringstream text;
    text << codec.width << "x" << codec.height << " use" << codec.iUsageType << " " << codec.frame_rate
         << "fps T" << codec.temporal_layer_num << " rc" << codec.rc_mode << " " << codec.target_bitrate << "/"
         << codec.max_bitrate << " idr" << codec.uiIntraPeriod << " ltr"
         << (codec.enable_long_term_reference ? codec.ltr_ref_num : 0) << " cabac"
         << codec.iEntropyCodingModeFlag << " threads" << codec.iMultipleThreadIdc
         << (translator.WantsFrameRateFilter() ? "" : " unfiltered");
    for (int32_t i = 0; i < codec.spatial_layer_num; ++i) {
        const CodecLayerParam& layer = codec.layers[i];
        text << "\n"
             << layer.width << "x" << layer.height << "@" << layer.frame_rate << " " << layer.spatial_bitrate
             << "/" << layer.max_layer_bitrate << " q" << layer.min_qp << "-" << layer.max_qp << " slices"
             << layer.slice_mode << ":"
             << (layer.slice_mode == CODEC_SLICE_SIZE ? layer.max_nalu_size : layer.slice_count);
        const KivStreamVids& vids = translator.FittedRecord().vids[i];
        for (int vid = 0; vid < vids.nNumVids; ++vid) text << " v" << int{vids.aVidArray[vid]};
    }
    return text.str();
}

class H264ParamTranslator : public testing::Test {
protected:
    std::string Translate(const KivH264Input& input, const KivH264Options& options) {
        m_translator.Translate(input, options, m_strategies, m_regions_seen);
        return Describe(m_translator);
    }
    static KivH264Options SourceOf(int32_t type) {
        KivH264Options options;
        options.m_SourceInfo.nType = type;
        return options;
    }

    KivTestScope m_scope;
    zel::ZELIdentity m_identity;
    CKivH264ParamTranslator m_translator{{m_identity, this}};
    KivVideoStrategies m_strategies{};
    bool m_regions_seen = false;
};

const std::vector<Stream> kThree = {{320, 180, 200000}, {640, 360, 600000}, {1280, 720, 1500000}};
const KivH264Input kHd = {1280, 720, 30};

struct Case {
    const char* name;
    std::vector<Stream> streams;
    KivH264Input input;
    int32_t source;
    std::function<void(KivEncodeParam&, KivH264Options&)> change;
    std::string expected;
};

const Case kCases[] = {
    {"camera video",
     kThree,
     kHd,
     KIV_SOURCE_VIDEO,
     {},
     "1280x720 use0 30fps T3 rc3 2300000/2760000 idr0 ltr2 cabac0 threads1\n"
     "320x180@30 200000/240000 q18-35 slices1:4 v20\n"
     "640x360@30 600000/720000 q18-35 slices1:4 v21\n"
     "1280x720@30 1500000/1800000 q18-35 slices1:4 v22"},
    {"periodic key frames, threads, high profile",
     {{640, 360, 600000}},
     kHd,
     KIV_SOURCE_VIDEO,
     [](auto& record, auto& options) {
         record.enable_periodic_intra = 1;
         record.enable_long_term_reference = 0;
         record.uProfileLevelIdc[0] = 100 << 16 | 31;
         options.m_iMultipleThreadIdc = 4;
     },
     "1280x720 use0 30fps T3 rc3 600000/720000 idr640 ltr0 cabac1 threads4\n"
     "640x360@30 600000/720000 q18-35 slices1:4 v20"},
    {"simulcast, four threads for a small top stream",
     {{160, 90, 100000}},
     kHd,
     KIV_SOURCE_VIDEO,
     [](auto& record, auto& options) {
         record.enable_periodic_intra = 1;
         options.m_bSimulcastAVC = true;
         options.m_iMultipleThreadIdc = 4;
     },
     "1280x720 use0 30fps T2 rc3 100000/120000 idr320 ltr2 cabac0 threads1\n"
     "160x90@30 100000/120000 q22-35 slices0:1 v20"},
    {"finer quantisers for small streams",
     {{640, 360, 600000}, {640, 368, 600000}},
     kHd,
     KIV_SOURCE_VIDEO,
     [](auto&, auto& options) { options.adaptive_frame_rate = options.m_bSimulcastAVC = true; },
     "1280x720 use0 30fps T2 rc3 1200000/1440000 idr0 ltr2 cabac0 threads1\n"
     "640x360@30 600000/720000 q18-35 slices1:4 v20\n"
     "640x368@30 600000/720000 q22-35 slices1:4 v21"},
    {"portrait streams, landscape picture",
     {{180, 320, 200000}, {360, 640, 600000}},
     kHd,
     KIV_SOURCE_VIDEO,
     {},
     "1280x720 use0 30fps T3 rc3 800000/960000 idr0 ltr2 cabac0 threads1\n"
     "320x180@30 200000/240000 q18-35 slices1:4 v20\n"
     "640x360@30 600000/720000 q18-35 slices1:4 v21"},
    {"square picture",
     {{320, 180, 200000}, {640, 360, 600000}},
     {720, 720, 30},
     KIV_SOURCE_VIDEO,
     {},
     "720x720 use0 30fps T3 rc3 800000/960000 idr0 ltr2 cabac0 threads1\n"
     "180x320@30 200000/240000 q18-35 slices1:4 v20\n"
     "360x640@30 600000/720000 q18-35 slices1:4 v21"},
    {"odd sizes",
     {{341, 192, 200000}, {683, 385, 600000}},
     {683, 385, 30},
     KIV_SOURCE_VIDEO,
     {},
     "683x385 use0 30fps T3 rc3 800000/960000 idr0 ltr2 cabac0 threads1\n"
     "340x192@30 200000/240000 q18-35 slices1:4 v20\n"
     "682x384@30 600000/720000 q18-35 slices1:4 v21"},
    {"numbers that no stream has",
     {{320, 180, 0}, {480, 270, 0}, {640, 360, 0}, {1280, 720, 0}},
     {640, 360, 30},
     KIV_SOURCE_SVS,
     [](auto& record, auto&) {
         std::fill(std::begin(record.max_target_bitrate), std::end(record.max_target_bitrate), INT32_MAX);
         std::fill(std::begin(record.max_bitrate), std::end(record.max_bitrate), INT32_MIN);
     },
     "640x360 use0 30fps T3 rc1 833333333/1050000000 idr0 ltr2 cabac0 threads1\n"
     "320x180@30 250000000/350000000 q26-36 slices1:4 v20\n"
     "480x270@30 250000000/350000000 q26-36 slices1:4 v21\n"
     "640x360@30 333333333/466666666 q26-36 slices1:4 v22 v23"},
    {"maxima that no stream has",
     kThree,
     {640, 360, 30},
     KIV_SOURCE_VIDEO,
     [](auto& record, auto&) {
         std::fill(std::begin(record.max_bitrate), std::end(record.max_bitrate), INT32_MAX);
         record.max_nalu_size = INT32_MAX;
     },
     "640x360 use0 30fps T3 rc3 1000000/500000000 idr0 ltr2 cabac0 threads1\n"
     "320x180@30 200000/250000000 q18-35 slices1:4 v20\n"
     "640x360@30 800000/250200000 q18-35 slices1:4 v21 v22"},
    {"picture below the top stream",
     kThree,
     {640, 360, 30},
     KIV_SOURCE_VIDEO,
     {},
     "640x360 use0 30fps T3 rc3 1000000/960000 idr0 ltr2 cabac0 threads1\n"
     "320x180@30 200000/240000 q18-35 slices1:4 v20\n"
     "640x360@30 800000/920000 q18-35 slices1:4 v21 v22"},
    {"picture a little below the top stream",
     {{320, 180, 200000}, {672, 392, 600000}},
     {640, 360, 30},
     KIV_SOURCE_VIDEO,
     {},
     "640x360 use0 30fps T3 rc3 800000/960000 idr0 ltr2 cabac0 threads1\n"
     "320x180@30 200000/240000 q18-35 slices1:4 v20\n"
     "672x392@30 600000/720000 q18-35 slices1:4 v21"},
    {"picture below every stream",
     {{640, 360, 600000}, {1280, 720, 1500000}},
     {320, 180, 30},
     KIV_SOURCE_AVATAR,
     {},
     "320x180 use0 30fps T3 rc3 600000/0 idr0 ltr2 cabac0 threads1\n"
     "320x180@30 600000/720000 q0-0 slices1:4 v20"},
    {"slow capture",
     {{320, 180, 200000}, {640, 360, 600000, 7.5}},
     {640, 360, 15},
     KIV_SOURCE_FILE,
     [](auto& record, auto&) { record.max_bitrate[0] = 100000; },
     "640x360 use0 15fps T2 rc3 800000/920000 idr0 ltr2 cabac0 threads1\n"
     "320x180@15 200000/200000 q0-0 slices1:4 v20\n"
     "640x360@7.5 600000/720000 q0-0 slices1:4 v21"},
    {"streams of lower rates",
     {{160, 90, 100000, 5}, {320, 180, 200000, 7.5}, {640, 360, 600000}},
     kHd,
     KIV_SOURCE_FILE,
     {},
     "1280x720 use0 30fps T3 rc3 900000/1080000 idr0 ltr2 cabac0 threads1\n"
     "160x90@7.5 100000/120000 q0-0 slices0:1 v20\n"
     "320x180@7.5 200000/240000 q0-0 slices1:4 v21\n"
     "640x360@30 600000/720000 q0-0 slices1:4 v22"},
    {"below one picture a second",
     {{160, 90, 100000, 0}, {640, 360, 600000, 1.5}},
     kHd,
     KIV_SOURCE_FILE,
     {},
     "1280x720 use0 1.5fps T2 rc3 700000/840000 idr0 ltr2 cabac0 threads1\n"
     "160x90@1.5 100000/120000 q0-0 slices0:1 v20\n"
     "640x360@1.5 600000/720000 q0-0 slices1:4 v21"},
    {"units bounded by size",
     {{160, 90, 100000}, {640, 360, 600000}},
     kHd,
     KIV_SOURCE_FILE,
     [](auto& record, auto& options) {
         record.max_nalu_size = 1200;
         options.m_iMultipleThreadIdc = 4;
     },
     "1280x720 use0 30fps T3 rc3 700000/840000 idr0 ltr2 cabac0 threads1\n"
     "160x90@30 100000/120000 q0-0 slices3:1200 v20\n"
     "640x360@30 600000/720000 q0-0 slices3:1200 v21"},
    {"SVS, picture below the top stream",
     {{320, 180, 200000}, {640, 360, 600000}},
     {320, 180, 30},
     KIV_SOURCE_SVS,
     {},
     "320x180 use0 30fps T3 rc1 266666/280000 idr0 ltr2 cabac0 threads1\n"
     "320x180@30 266666/373332 q26-36 slices1:4 v20 v21"},
    {"shared screen",
     {{1920, 1080, 2000000}},
     {1920, 1080, 10},
     KIV_SOURCE_SHARE,
     [](auto& record, auto&) { record.enable_periodic_intra = 1; },
     "1920x1080 use1 10fps T1 rc2 2000000/2400000 idr640 ltr4 cabac0 threads1 unfiltered\n"
     "1920x1080@10 2000000/2400000 q0-0 slices1:4 v20"},
    {"shared screen with temporal layers",
     {{1920, 1080, 2000000}},
     {1920, 1080, 10},
     KIV_SOURCE_SHARE,
     [](auto& record, auto& options) {
         record.enable_long_term_reference = 2;
         options.as_strategy = 4;
     },
     "1920x1080 use1 10fps T4 rc2 2000000/2400000 idr0 ltr4 cabac0 threads1 unfiltered\n"
     "1920x1080@10 2000000/2400000 q0-0 slices1:4 v20"},
    {"shared screen that moves",
     {{1920, 1080, 2000000}},
     {1920, 1080, 10},
     KIV_SOURCE_SHARE,
     [](auto& record, auto& options) {
         record.enable_long_term_reference = 2;
         options.as_strategy = 2;
         options.m_uTemporalLayerNum = 2;
     },
     "1920x1080 use1 10fps T2 rc3 2000000/2400000 idr0 ltr0 cabac0 threads1 unfiltered\n"
     "1920x1080@10 2000000/2400000 q0-0 slices1:4 v20"},
    {"fast sharing in a small window",
     {{640, 360, 600000}, {1920, 1080, 3000000}},
     {960, 600, 30},
     KIV_SOURCE_SHARE_HIGH_FPS,
     {},
     "960x600 use0 30fps T3 rc1 3600000/4320000 idr0 ltr2 cabac0 threads1\n"
     "320x200@30 600000/720000 q22-38 slices1:4 v20\n"
     "960x600@30 3000000/3600000 q22-38 slices1:4 v21"},
    {"fast sharing in a low window",
     {{640, 360, 600000}, {1920, 1080, 3000000}},
     {1920, 600, 30},
     KIV_SOURCE_SHARE_HIGH_FPS,
     {},
     "1920x600 use0 30fps T3 rc1 3600000/4320000 idr0 ltr2 cabac0 threads1\n"
     "640x200@30 600000/720000 q22-38 slices1:4 v20\n"
     "1920x600@30 3000000/3600000 q22-38 slices1:4 v21"},
    {"fast sharing of one stream in a slightly smaller window",
     {{672, 392, 600000}},
     {640, 360, 30},
     KIV_SOURCE_SHARE_HIGH_FPS,
     {},
     "640x360 use0 30fps T3 rc1 600000/0 idr0 ltr2 cabac0 threads1\n"
     "640x360@30 600000/720000 q22-38 slices1:4 v20"},
    {"six streams",
     {{160, 90, 100000},
      {320, 180, 200000},
      {480, 270, 300000},
      {640, 360, 400000},
      {960, 540, 500000},
      {1280, 720, 600000}},
     kHd,
     KIV_SOURCE_VIDEO,
     {},
     "1280x720 use0 30fps T3 rc3 1000000/1200000 idr0 ltr2 cabac0 threads1\n"
     "160x90@30 100000/120000 q18-35 slices0:1 v20\n"
     "320x180@30 200000/240000 q18-35 slices1:4 v21\n"
     "480x270@30 300000/360000 q18-35 slices1:4 v22\n"
     "640x360@30 400000/480000 q18-35 slices1:4 v23 v24 v25"},
};

TEST_F(H264ParamTranslator, FitsTheCodecToRecordPictureAndSource) {
    for (const Case& c : kCases) {
        SCOPED_TRACE(c.name);
        KivEncodeParam record = MakeRecord(c.streams);
        KivH264Options options = SourceOf(c.source);
        if (c.change) c.change(record, options);
        m_translator.Reset(record);
        EXPECT_EQ(Translate(c.input, options), c.expected);
        EXPECT_EQ(Translate(c.input, options), c.expected) << "second time";
    }
}

TEST_F(H264ParamTranslator, ForgetsTheStreamsOfTheLastRecord) {
    KivEncodeParam record = MakeRecord(kThree);
    record.min_qp[0] = 20;
    m_translator.Reset(record);
    Translate(kHd, SourceOf(KIV_SOURCE_FILE));
    m_translator.SetRecord(MakeRecord({{640, 360, 600000}}));
    EXPECT_EQ(Translate({320, 180, 30}, SourceOf(KIV_SOURCE_FILE)),
              "320x180 use0 30fps T3 rc3 600000/0 idr0 ltr2 cabac0 threads1\n"
              "320x180@30 600000/720000 q0-0 slices1:4 v20");
}

TEST_F(H264ParamTranslator, BoundsTheCountOfStreams) {
    KivEncodeParam record = MakeRecord(kThree);
    for (const auto& [set, taken] : {std::pair{INT32_MIN, 3}, {0, 3}, {5, 5}, {INT32_MAX, 6}}) {
        record.stream_count = set;
        m_translator.SetRecord(record);
        EXPECT_EQ(m_translator.Record().stream_count, taken);
    }
}

TEST_F(H264ParamTranslator, ChoosesTheRateControlByRecordAndSource) {
    KivEncodeParam record = MakeRecord({{640, 360, 600000}});
    m_translator.Reset(record);
    for (const auto& [rc_mode, video, sharing] :
         {std::array{1, -1, -1}, {2, 3, 1}, {3, 1, 1}, {4, 0, 0}, {5, 2, 2}, {0, 0, 0}}) {
        record.rc_mode = rc_mode;
        m_translator.SetRecord(record);
        Translate(kHd, SourceOf(KIV_SOURCE_VIDEO));
        EXPECT_EQ(m_translator.CodecParam().rc_mode, video) << rc_mode;
        Translate(kHd, SourceOf(KIV_SOURCE_SHARE_HIGH_FPS));
        EXPECT_EQ(m_translator.CodecParam().rc_mode, sharing) << rc_mode;
    }
}

TEST_F(H264ParamTranslator, GivesAStreamNoMoreReceiversThanItHasRoomFor) {
    KivEncodeParam record = MakeRecord(kThree);
    for (KivStreamVids& vids : record.vids) {
        vids.nNumVids = 15;
        std::fill_n(vids.aVidArray, 15, static_cast<uint8_t>(&vids - record.vids + 1));
    }
    m_translator.Reset(record);
    KivTesting::KeepLog(0);
    Translate({320, 180, 30}, SourceOf(KIV_SOURCE_VIDEO));
    EXPECT_NE(KivTesting::TakeLog().find("some vids are not assigned!"), std::string::npos);
    const KivStreamVids& merged = m_translator.FittedRecord().vids[0];
    EXPECT_EQ(merged.nNumVids, 32);
    EXPECT_EQ(merged.aVidArray[14], 1);
    EXPECT_EQ(merged.aVidArray[15], 2);
    EXPECT_EQ(merged.aVidArray[31], 3);
    Translate(kHd, SourceOf(KIV_SOURCE_VIDEO));
    EXPECT_EQ(m_translator.FittedRecord().vids[0].nNumVids, 15);
}

TEST_F(H264ParamTranslator, TakesTheCodecsWishForAnotherFrameRate) {
    m_translator.Reset(MakeRecord({{320, 180, 200000}, {1280, 720, 1500000}}));
    KivH264Options options = SourceOf(KIV_SOURCE_VIDEO);
    options.adaptive_frame_rate = true;
    const auto get_rates = [&] {
        Translate(kHd, options);
        const CodecEncodeParam& codec = m_translator.CodecParam();
        return std::array{codec.frame_rate, codec.layers[0].frame_rate, codec.layers[1].frame_rate};
    };
    const auto wish = [&](int32_t first, int32_t second) {
        m_translator.GetSuggestFPS({first != 0, first, 0, {}}, 0);
        return m_translator.GetSuggestFPS({second != 0, second, 0, {}}, 1);
    };
    EXPECT_EQ(get_rates(), (std::array{30.f, 30.f, 30.f}));
    EXPECT_FALSE(wish(0, 28));  // too close
    EXPECT_TRUE(wish(20, 24));
    EXPECT_EQ(get_rates(), (std::array{24.f, 12.f, 24.f}));
    EXPECT_TRUE(wish(19, 20));  // too few for either size
    EXPECT_EQ(get_rates(), (std::array{30.f, 30.f, 30.f}));
    EXPECT_TRUE(wish(20, 24));
    get_rates();
    EXPECT_FALSE(wish(0, 0));
    EXPECT_EQ(get_rates(), (std::array{30.f, 30.f, 30.f}));

    m_translator.SetRecord(MakeRecord({{160, 90, 100000}}));  // ten will do
    get_rates();
    EXPECT_TRUE(m_translator.GetSuggestFPS({1, 10, 0, {}}, 0));
    EXPECT_EQ(get_rates()[0], 10);
}

TEST_F(H264ParamTranslator, FollowsStrategies) {
    struct StrategyCase {
        KivVideoStrategy strategy;
        int32_t source;
        bool adaptive;
        std::string quantisers;  // of a small and a large layer, and overall
    };
    for (const StrategyCase& c : {StrategyCase{{2, 30}, KIV_SOURCE_VIDEO, false, "18-30 18-30 0-30"},
                                  {{2, 24}, KIV_SOURCE_VIDEO, false, "18-35 18-35 0-0"},
                                  {{2, 30}, KIV_SOURCE_VIDEO, true, "18-35 18-35 0-0"},
                                  {{2, 30}, KIV_SOURCE_SVS, false, "26-36 26-36 0-0"},
                                  {{4, 9}, KIV_SOURCE_SHARE, false, "4-0 4-0 4-0"},
                                  {{4, 5}, KIV_SOURCE_SHARE, false, "26-0 26-0 26-0"},
                                  {{4, 5}, KIV_SOURCE_VIDEO, false, "18-35 18-35 0-0"},
                                  {{5, 3}, KIV_SOURCE_VIDEO, true, "16-35 18-35 0-0"},
                                  {{5, 99}, KIV_SOURCE_VIDEO, true, "9-35 18-35 0-0"},
                                  {{5, 3}, KIV_SOURCE_VIDEO, false, "18-35 18-35 0-0"}}) {
        m_translator.Reset(MakeRecord({{320, 180, 200000}, {1280, 720, 1500000}}));
        m_strategies = {{c.strategy}};
        KivH264Options options = SourceOf(c.source);
        options.adaptive_frame_rate = c.adaptive;
        Translate(kHd, options);
        const CodecEncodeParam& codec = m_translator.CodecParam();
        std::ostringstream quantisers;
        for (const CodecLayerParam* layer : {&codec.layers[0], &codec.layers[1]})
            quantisers << layer->min_qp << "-" << layer->max_qp << " ";
        quantisers << codec.overall_min_qp << "-" << codec.overall_max_qp;
        EXPECT_EQ(quantisers.str(), c.quantisers) << c.strategy.id << "=" << c.strategy.value;
    }
}

// Strategy 3 shows with the translation after the one that took it.
TEST_F(H264ParamTranslator, CarriesTheSharingStrategyOver) {
    m_translator.Reset(MakeRecord({{1920, 1080, 2000000}}));
    const auto get_mode = [&](KivVideoStrategy strategy) {
        m_strategies = {{strategy}};
        Translate({1920, 1080, 10}, SourceOf(KIV_SOURCE_SHARE));
        return m_translator.CodecParam().rc_mode;
    };
    EXPECT_EQ(get_mode({3, 1}), CODEC_RC_SCREEN);
    EXPECT_EQ(get_mode({3, 0}), CODEC_RC_REALTIME);
    EXPECT_EQ(get_mode({4, 10}), CODEC_RC_OFF);
    EXPECT_EQ(m_translator.CodecParam().layers[0].layer_qp, 4);
    EXPECT_EQ(get_mode({3, 1}), CODEC_RC_SCREEN);
    EXPECT_EQ(get_mode({}), CODEC_RC_REALTIME);
    EXPECT_EQ(get_mode({}), CODEC_RC_SCREEN);
}

}  // namespace
}  // namespace kivtest
