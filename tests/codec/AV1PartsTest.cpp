#include <gtest/gtest.h>

#include <atomic>
#include <cstring>
#include <random>
#include <thread>

#include "CKivAV1Jobs.h"
#include "CKivAV1Output.h"
#include "CKivAV1ParamTranslator.h"
#include "KivAV1Callbacks.h"
#include "KivTesting.h"
#include "MakeAllocator.h"
#include "MovingPicture.h"

// What the AV1 encoder is made of, where the library that it meets here can't bring it about.

namespace kivtest {
namespace {

using namespace torva;

TEST(AV1Jobs, EndEachPictureWithItsLastJob) {
    const KivTestScope scope;
    std::minstd_rand random(1);
    constexpr int kNone = -1;
    int fails = kNone;  // which job does
    std::atomic<int> begun{0}, running{0};
    CKivAV1Jobs* announce = nullptr;  // the first job brings two more
    CKivAV1Jobs jobs([&] {
        const int number = begun++;
        ++running;
        if (announce && number == 0) announce->Announce(2);
        std::this_thread::yield();
        --running;
        return number == fails ? 7 : 0;
    });
    ASSERT_EQ(jobs.Start(), ZEL_S_OK);
    int left_out = 0;
    for (int picture = 0; picture < 2000; ++picture) {
        const int count = 1 + static_cast<int>(random() % 8);
        fails = random() % 5 == 0 ? static_cast<int>(random() % count) : kNone;
        announce = count == 1 ? &jobs : nullptr;
        begun = 0;
        jobs.Prepare();
        jobs.Announce(count);
        ASSERT_EQ(begun, 0);  // before they may
        ASSERT_EQ(jobs.Run(), fails == kNone ? 0 : 7) << picture;
        ASSERT_EQ(running, 0);
        const int all = announce ? 3 : count;
        if (fails == kNone) {
            ASSERT_EQ(begun, all);
        }
        left_out += all - begun;
    }
    EXPECT_GT(left_out, 0);  // behind those that failed
    jobs.Stop();
    ASSERT_EQ(jobs.Start(), ZEL_S_OK);
    announce = nullptr;
    fails = kNone;
    begun = 0;
    jobs.Prepare();
    jobs.Announce(3);
    EXPECT_EQ(jobs.Run(), 0);
    EXPECT_EQ(begun, 3);
}

TEST(AV1Output, KeepsAllThatAPictureBrings) {
    constexpr uint32_t kUnits = 70;
    struct {
        AV1BitstreamInfo info{};
        AV1Unit units[kUnits]{};
    } made;
    std::vector<Bytes> contents;
    for (uint32_t i = 0; i < kUnits; ++i) contents.emplace_back(1 + i * 1000, static_cast<uint8_t>(i));
    for (uint32_t i = 0; i < kUnits; ++i)
        made.units[i] = {static_cast<uint32_t>(contents[i].size()), 0, contents[i].data(), 0};

    CKivAV1Output output;
    output.Reserve();
    for (const uint32_t outputs : {5, 1, 2}) {
        output.Clear();
        for (uint32_t number = 0; number < outputs; ++number) {
            made.info.frame_type = number;
            made.info.temporal_id = number;
            made.info.second_counter = 9;
            made.info.unit_count = static_cast<int32_t>(kUnits - number);
            output.Add(made.info);
        }
        ASSERT_TRUE(output.IsWhole());
        ASSERT_EQ(output.GetRecords().size(), outputs);
        for (uint32_t number = 0; number < outputs; ++number) {
            const KivAV1Record& record = output.GetRecords()[number];
            EXPECT_EQ(record.frame_type, (std::array{1u, 3u, 0u, 0u, 0u}[number]));
            EXPECT_EQ(record.frame_counter2, number == 0 ? 0 : 9);
            EXPECT_EQ(record.temporal_id, number);
            Bytes expected;
            std::vector<uint32_t> lengths;
            for (uint32_t i = 0; i < kUnits - number; ++i) {
                expected.insert(expected.end(), contents[i].begin(), contents[i].end());
                lengths.push_back(1 + i * 1000);
            }
            EXPECT_EQ(record.units, expected);
            EXPECT_EQ(record.lengths, lengths);
        }
    }
    made.info.unit_count = -1;
    output.Add(made.info);
    EXPECT_FALSE(output.IsWhole());
    EXPECT_EQ(output.GetRecords().size(), 2u);
}

TEST(AV1Params, FollowSourceRecordAndOptions) {
    constexpr auto kVideo = KIV_SOURCE_VIDEO;
    constexpr auto kShare = KIV_SOURCE_SHARE;
    constexpr auto kAvatar = KIV_SOURCE_AVATAR;
    constexpr auto kFast = KIV_SOURCE_SHARE_HIGH_FPS;
    struct Case {
        KivVideoSourceType source;
        std::array<uint32_t, 2> arrives, asked, stream;
        int32_t target, maximum;  // bit/s
        int32_t record_speed, option_speed;
        std::vector<KivVideoStrategy> strategies;
        uint32_t base, upper;  // bit/s
        uint32_t speed, sharp, a, b, c;
    };
    constexpr std::array<uint32_t, 2> kHd{1280, 720}, kSmall{640, 360};
    const Case cases[] = {
        {kVideo, kHd, kHd, kHd, 0, 1000000, 0, -1, {}, 700000, 300000, 5, 0, 15, 35, 0},
        {kVideo, {720, 1280}, kHd, {720, 1280}, 1000000, 0, 0, -1, {}, 700000, 300000, 5, 0, 15, 35, 0},
        {kVideo, kHd, kSmall, kSmall, 800000, 960000, 0, -1, {}, 560000, 240000, 5, 0, 9, 35, 0},
        {kVideo, {640, 640}, kSmall, {360, 640}, 800000, 700000, 0, -1, {}, 490000, 210000, 5, 0, 9, 35, 0},
        {kVideo, kHd, kHd, kHd, 2500001, 2500001, 0, 8, {}, 1750001, 750000, 8, 0, 9, 35, 0},
        {kVideo, kHd, kHd, kHd, 1000000, 1000000, 0, -1, {{4, 9}, {1, 5}}, 500000, 500000, 5, 0, 15, 35, 0},
        {kVideo, kHd, kHd, kHd, 1000000, 1000000, 0, -1, {{0, 0}, {1, 5}}, 700000, 300000, 5, 0, 15, 35, 0},
        {kVideo, kHd, kHd, kHd, 1000000, 1000000, 0, -1, {{1, 99}}, 1000000, 0, 5, 0, 15, 35, 0},
        {kShare, kHd, kHd, kHd, 400000, 400000, 0, -1, {{1, 5}}, 400000, 0, 3, 1, 0, 0, 0},
        {kShare, kHd, kHd, kHd, 500001, 500001, 0, -1, {}, 500001, 0, 4, 1, 0, 0, 0},
        {kShare, kHd, kHd, kHd, 1000000, 1000000, 5, -1, {{2, 1}, {4, 9}}, 1000000, 0, 4, 1, 8, 0, 8},
        {kShare, kHd, kHd, kHd, 1250000, 1250000, 9, -1, {{4, 8}}, 1250000, 0, 5, 1, 0, 0, 0},
        {kShare, kHd, kHd, kHd, 1249999, 1249999, 2, -1, {}, 1249999, 0, 3, 1, 0, 0, 0},
        {kShare, kHd, kHd, kHd, 400000, 400000, 0, 8, {}, 400000, 0, 8, 1, 0, 0, 0},
        {kAvatar, kHd, kHd, kHd, 1000000, 1000000, 5, -1, {}, 700000, 300000, 3, 1, 0, 0, 0},
        {kFast, kHd, kHd, kHd, 1600000, 1600000, 0, -1, {{4, 9}}, 1120000, 480000, 5, 1, 0, 39, 0},
        {kFast, kHd, kHd, kHd, 100000, 100000, 0, -1, {}, 70000, 30000, 3, 1, 0, 44, 0},
        {kFast, kHd, kHd, kHd, 3000000, 3000000, 0, -1, {}, 2100000, 900000, 5, 1, 8, 34, 8},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(&c - cases);
        KivEncodeParam record{};
        record.mode_num = 2;
        record.encode_width[0] = record.encode_width[1] = c.asked[0];
        record.encode_height[0] = record.encode_height[1] = c.asked[1];
        record.max_target_bitrate[0] = c.target;
        record.max_bitrate[0] = c.maximum;
        record.nAV1Speed = c.record_speed;
        record.uTier[0] = 1;
        record.uProfile[0] = 2;
        record.uLevel[0] = 3;
        record.vids[0].nNumVids = 200;
        KivAV1Options options;
        options.m_SourceInfo.nType = c.source;
        options.m_nAv1EncoderSpeed = c.option_speed;
        KivVideoStrategies strategies{};
        std::ranges::copy(c.strategies, strategies.begin());

        CKivAV1ParamTranslator translator;
        translator.SetRecord(record);
        AV1ParamBlock params{};
        params.target_bitrate[2] = 7;  // the library's own
        for (int i = 0; i < 2; ++i) {  // the same again, also of a square picture
            translator.Translate({c.arrives[0], c.arrives[1], 30}, options, strategies, params);
        }
        const KivEncodeParam& fitted = translator.FittedRecord();
        for (int i = 0; i < 2; ++i) {
            EXPECT_EQ((std::array{fitted.encode_width[i], fitted.encode_height[i]}), c.stream);
        }
        EXPECT_EQ(fitted.vids[0].nNumVids, kMaxStreamVids);
        EXPECT_EQ(params.target_bitrate[0], c.base);
        EXPECT_EQ(params.target_bitrate[1], c.upper);
        EXPECT_EQ(params.target_bitrate[2], 7u);
        EXPECT_EQ(params.num_tl, c.source == kShare ? 1u : 2u);
        EXPECT_EQ(params.num_sl, 1u);
        EXPECT_EQ(params.speed_setting, c.speed);
        EXPECT_EQ(params.content_setting, c.sharp);
        EXPECT_EQ(params.content_detection_level, c.sharp * 3);
        EXPECT_EQ((std::array{params.value_a, params.value_b, params.value_c}), (std::array{c.a, c.b, c.c}));
        EXPECT_EQ((std::array{params.tier, params.profile, params.level}), (std::array{1u, 2u, 3u}));
    }
}

TEST(AV1Callbacks, MakePicturesWithRoomAroundThem) {
    const auto pool = MakeAllocator();
    CKivAV1Jobs jobs([] { return 0; });
    const AV1CallbackBlock callbacks = KivMakeAV1Callbacks(*pool, jobs);
    const auto allocate = [&](uint32_t width, uint32_t height, uint32_t format) {
        return callbacks.alloc_picture(callbacks.memory_context, width, height, 32, 16, format);
    };
    EXPECT_EQ(allocate(1280, 720, 0x10000D), nullptr);

    struct Case {
        uint32_t width, height, format;
        uint32_t luma_stride, chroma_stride, rows;  // the sample's
        uint32_t rows_above_chroma;
        uint32_t chroma_height;
    };
    for (const Case& c : {Case{1280, 720, AV1_FORMAT_I420, 1472, 768, 784, 16, 360},
                          {1280, 720, AV1_FORMAT_I420, 1472, 768, 784, 16, 360},  // from the pool
                          {641, 361, AV1_FORMAT_I420, 896, 448, 426, 16, 181},
                          {641, 361, AV1_FORMAT_RGB_PLANAR, 896, 768, 426, 32, 361}}) {
        SCOPED_TRACE(testing::Message() << c.width << " " << std::hex << c.format);
        AV1Picture* const picture = allocate(c.width, c.height, c.format);
        ASSERT_TRUE(picture);
        EXPECT_EQ(picture->width, c.width);
        EXPECT_EQ(picture->height, c.height);
        EXPECT_EQ(picture->luma_stride, c.luma_stride);
        EXPECT_EQ(picture->chroma_stride, c.chroma_stride);
        EXPECT_EQ(picture->border_a, 32u);
        EXPECT_EQ(picture->border_b, 16u);
        EXPECT_EQ(picture->format, c.format);

        auto* const sample = static_cast<IKivVideoSample*>(picture->owner);
        KivVideoFormat format{};
        uint8_t* data = nullptr;
        sample->GetVideoFormat(&format);
        sample->GetDataPointer(&data);
        EXPECT_EQ(format.height, c.rows);
        EXPECT_EQ(picture->planes[0] - data, 32 * c.luma_stride + 64);
        const uint32_t plane_size =
            c.format == AV1_FORMAT_I420 ? c.rows / 2 * c.chroma_stride : c.rows * c.luma_stride;
        EXPECT_EQ(picture->planes[1] - data,
                  c.luma_stride * c.rows + c.rows_above_chroma * c.chroma_stride + 64);
        EXPECT_EQ(picture->planes[2] - picture->planes[1], plane_size);
        // The library may write the borders too.
        const size_t last_row = c.chroma_height + c.rows_above_chroma - 1;
        std::memset(picture->planes[2] + last_row * c.chroma_stride - 64, 1, c.chroma_stride);
        std::memset(picture->planes[0] - 32 * c.luma_stride - 64, 1, c.luma_stride);
        callbacks.free_picture(nullptr, picture);
    }
    callbacks.free_picture(nullptr, nullptr);

    void* const memory = callbacks.malloc(nullptr, 100);
    std::memset(memory, 1, 100);
    callbacks.free(nullptr, memory);
    callbacks.free(nullptr, nullptr);
}

// Text that came through the library's buffer is no format.
TEST(AV1Callbacks, LogWhatTheLibrarySays) {
    const KivTestScope scope;
    const auto pool = MakeAllocator();
    CKivAV1Jobs jobs([] { return 0; });
    const AV1CallbackBlock callbacks = KivMakeAV1Callbacks(*pool, jobs);
    const auto log = [&](std::string_view start, const char* format, ...) {
        char text[1024] = "";
        start.copy(text, sizeof(text) - 1);
        va_list values;
        va_start(values, format);
        callbacks.log(nullptr, text, format, values);
        va_end(values);
    };
    KivTesting::KeepLog(2);
    log("100%s %n: ", "%d of %s", 3, "four");
    log(std::string(1023, 'x'), "%d", 5);
    const std::string lines = KivTesting::TakeLog();
    EXPECT_NE(lines.find("CKivAV1EncoderCallback::100%s %n: 3 of four\n"), std::string::npos) << lines;
    EXPECT_NE(lines.find("xxx\n"), std::string::npos);
}

}  // namespace
}  // namespace kivtest
