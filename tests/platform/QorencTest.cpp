#include <gtest/gtest.h>

#include <functional>
#include <thread>

#include "AV1Judge.h"
#include "KivTesting.h"
#include "LoadedLibrary.h"
#include "QorencSession.h"
#include "TextPage.h"

namespace {

using namespace kivtest;
using Coded = QorencEncoder::Coded;

constexpr int kWidth = 320;
constexpr int kHeight = 180;
constexpr uint64_t kSecond = 90000;

uint64_t TimeOf(int picture) {
    return 500000 + picture * kSecond / 30;
}

RgbPicture MakeRgbPicture(int width, int height, int time) {
    RgbPicture picture{width, height, {}};
    for (int plane = 0; plane < 3; ++plane) {
        for (int i = 0; i < width * height; ++i) {
            const int x = i % width + time * 2;
            const int y = i / width;
            const int wave = plane == 0 ? x : plane == 1 ? y : x + y;
            picture.planes[plane].push_back(static_cast<uint8_t>(wave / 32 % 2 ? 255 : wave % 32 * 6));
        }
    }
    return picture;
}

AV1Picture Wrap(const RgbPicture& picture) {
    AV1Picture wrapped{};
    for (int plane = 0; plane < 3; ++plane) {
        wrapped.planes[plane] = const_cast<uint8_t*>(picture.planes[plane].data());
    }
    wrapped.width = wrapped.luma_stride = wrapped.chroma_stride = picture.width;
    wrapped.height = picture.height;
    wrapped.format = AV1_FORMAT_RGB_PLANAR;
    return wrapped;
}

double GetPsnr(const Bytes& a, const Bytes& b) {
    if (a.size() != b.size()) return 0;
    double error = 0;
    for (size_t i = 0; i < a.size(); ++i) error += (a[i] - b[i]) * (a[i] - b[i]);
    return 10 * std::log10(255.0 * 255.0 * static_cast<double>(a.size()) / std::max(error, 1.0));
}

class QorencTest : public testing::Test {
protected:
    Coded Encode(QorencEncoder& encoder, bool key = false) {
        const int time = m_time++;
        return encoder.Encode(MakePicture(kWidth, kHeight, time), TimeOf(time), key);
    }

    KivTestScope m_scope;
    QorencLibrary m_library;
    int m_time = 0;
};

TEST_F(QorencTest, PicturesComeOutAlike) {
    for (const auto& [width, height, screen, layers] :
         {std::array{kWidth, kHeight, 0, 2}, {kWidth, kHeight, 1, 1}, {64, 320, 0, 1}}) {
        SCOPED_TRACE(testing::Message() << width << "x" << height << " screen " << screen);
        QorencEncoder encoder(m_library);
        encoder.params.content_setting = screen;
        encoder.params.num_tl = layers;
        AV1Judge judge;
        for (int time = 0; time < 20; ++time) {
            const Picture picture = MakePicture(width, height, time);
            const Coded coded = encoder.Encode(picture, TimeOf(time));
            EXPECT_EQ(coded.IsKey(), time == 0);
            EXPECT_EQ(coded.info.time_stamp, TimeOf(time));
            EXPECT_EQ(coded.info.tu_last, 1u);
            const auto shown = judge.Decode(coded.GetBytes());
            ASSERT_TRUE(shown) << time;
            EXPECT_GT(GetLumaPsnr(*shown, picture), 30) << time;
        }
        EXPECT_EQ(encoder.pictures_back, 20);
    }
}

TEST_F(QorencTest, CodesEverySizeAndFreesEveryPicture) {
    // Rows that end at the last pixel: half a column of chroma belongs to it.
    QorencEncoder encoder(m_library);
    int pictures = 0;
    for (const auto& [width, height] : {std::pair{1, 1}, {3, 5}, {161, 91}, {160, 90}, {162, 92}, {65, 16}}) {
        SCOPED_TRACE(testing::Message() << width << "x" << height);
        const Picture even = MakePicture((width + 1) & ~1, (height + 1) & ~1, 0);
        AV1Picture picture = QorencEncoder::Wrap(even);
        picture.width = width;
        picture.height = height;
        AV1Judge judge;
        for (int i = 0; i < 3; ++i) {
            const Coded coded = encoder.Encode(picture, TimeOf(pictures++));
            EXPECT_EQ(coded.IsKey(), i == 0);
            const auto shown = judge.Decode(coded.GetBytes());
            ASSERT_TRUE(shown);
            Picture expected(width, height);
            expected.CopyFrom(picture.planes, even.width, even.width / 2);
            EXPECT_GT(GetLumaPsnr(*shown, expected), 30);
        }
    }
    EXPECT_EQ(encoder.pictures_back, pictures);
}

TEST_F(QorencTest, KeepsTheColoursOfRgb) {
    QorencEncoder encoder(m_library);
    encoder.params.num_tl = 1;
    encoder.params.content_setting = 1;
    encoder.SetBitrate(4000000);
    AV1Judge judge;
    for (int time = 0; time < 10; ++time) {
        const RgbPicture picture = MakeRgbPicture(kWidth + 1, kHeight + 1, time);
        const auto shown = judge.DecodeRgb(encoder.Encode(Wrap(picture), TimeOf(time)).GetBytes());
        ASSERT_TRUE(shown);
        for (int plane = 0; plane < 3; ++plane) {
            EXPECT_GT(GetPsnr(shown->planes[plane], picture.planes[plane]), 27) << time << " " << plane;
        }
    }
    const Dav1dSequenceHeader& header = judge.GetSequenceHeader();
    EXPECT_EQ(header.profile, 1);
    EXPECT_EQ(header.pri, DAV1D_COLOR_PRI_BT709);
    EXPECT_EQ(header.trc, DAV1D_TRC_BT709);
    EXPECT_EQ(header.color_range, 1);
}

// Something red moves slowly before a ground as bright as it is.
Picture MakeRedBody(int time) {
    Picture picture(640, 360);
    std::fill_n(picture.Plane(0), 640 * 360, uint8_t{90});
    std::fill_n(picture.Plane(1), 320 * 360, uint8_t{128});
    for (int y = 60; y < 120; ++y) {
        for (int x = 0; x < 200; ++x) {
            const double left = 50 + 0.2 * time + y / 6.0;
            const double share = std::clamp(std::min(x - left, left + 100 - x), 0.0, 1.0);
            picture.Plane(2)[y * 320 + x] = static_cast<uint8_t>(128 + 60 * share);
        }
    }
    return AddNoise(std::move(picture), 1, time);
}

// The largest that a block's mean of red is off.
double GetRedError(Picture& a, Picture& b) {
    constexpr int kBlock = 8;
    std::vector<int> sums(a.width / 2 / kBlock + 1);
    int worst = 0;
    for (int y = 0; y < a.height / 2; ++y) {
        if (y % kBlock == 0) std::ranges::fill(sums, 0);
        for (int x = 0; x < a.width / 2; ++x) {
            const int at = y * a.width / 2 + x;
            sums[x / kBlock] += a.Plane(2)[at] - b.Plane(2)[at];
        }
        if (y % kBlock < kBlock - 1) continue;
        for (int sum : sums) worst = std::max(worst, std::abs(sum));
    }
    return static_cast<double>(worst) / (kBlock * kBlock);
}

TEST_F(QorencTest, LeavesNoColoursBehind) {
    QorencEncoder encoder(m_library);
    encoder.params.speed_setting = 5;
    AV1Judge judge;
    for (int time = 0; time < 40; ++time) {
        Picture picture = MakeRedBody(time);
        auto shown = judge.Decode(encoder.Encode(picture, TimeOf(time)).GetBytes());
        ASSERT_TRUE(shown);
        // A picture of the upper layer is shown once, one of the base layer is what all others are made of.
        if (time % 2 == 0) {
            EXPECT_LT(GetRedError(*shown, picture), 4) << time;
        }
    }
}

// A machine that is too slow codes as if the fast setting had been asked for.
TEST_F(QorencTest, KeepsPaceWithACamera) {
    QorencEncoder measured(m_library), told(m_library);
    measured.params.tile_cols = told.params.tile_cols = 1;  // libaom's threads don't do the same each time
    int time = 0;
    for (const auto& [milliseconds, setting] : {std::pair{26, 5u}, {30, 5u}, {12, 6u}, {8, 6u}, {26, 5u}}) {
        measured.microseconds = milliseconds * 1000;
        told.params.speed_setting = setting;
        for (int i = 0; i < 30; ++i, ++time) {
            const Picture picture = MakePicture(64, 64, time);
            const Bytes coded = told.Encode(picture, TimeOf(time)).GetBytes();
            EXPECT_TRUE(measured.Encode(picture, TimeOf(time)).GetBytes() == coded) << time;
        }
    }
}

TEST_F(QorencTest, TheBaseLayerDecodesAlone) {
    QorencEncoder encoder(m_library);
    AV1Judge all;
    AV1Judge base;
    for (int i = 0; i < 50; ++i) {
        const Coded coded = Encode(encoder, i == 33);  // in place of an upper picture
        EXPECT_EQ(coded.IsKey(), i == 0 || i == 33);
        EXPECT_EQ(coded.info.temporal_id, (i < 33 ? i : i - 33) % 2u);
        const auto shown = all.Decode(coded.GetBytes());
        ASSERT_TRUE(shown);
        if (coded.info.temporal_id > 0) continue;
        EXPECT_EQ(base.Decode(coded.GetBytes()), shown) << i;
    }
}

TEST_F(QorencTest, MetadataGoesOnceBetweenHeaderAndPicture) {
    QorencEncoder encoder(m_library);
    const auto add = [&](uint32_t type, const Bytes& payload) {
        return m_library.add_private_metadata(encoder.Get(), type == 16, type, payload.data(), payload.size());
    };
    Bytes people(200, 7);
    Bytes rect(200, 7);
    rect[15] = 8;  // the identifier's last byte
    add(6, {1});
    add(16, rect);
    add(16, people);
    people[16] = 9;
    add(6, {100});
    add(16, people);
    EXPECT_NE(add(6, {}), 0);

    Bytes expected_people = {0x2A, 202, 1, 16};
    expected_people.insert(expected_people.end(), people.begin(), people.end());
    expected_people.push_back(0x80);

    KivTesting::FailNext("av1_encoder_run", 5);
    EXPECT_EQ(Encode(encoder).result, 5);
    AV1Judge judge;
    const Coded coded = Encode(encoder);
    EXPECT_TRUE(judge.Decode(coded.GetBytes()));
    ASSERT_EQ(coded.units.size(), 5u);
    EXPECT_EQ(coded.units[0][0] >> 3, 1);
    EXPECT_EQ(coded.units[1][4 + 15], 8);
    EXPECT_EQ(coded.units[2], (Bytes{0x2A, 3, 6, 100, 0x80}));
    EXPECT_EQ(coded.units[3], expected_people);

    add(300, {5});
    const Coded next = Encode(encoder);
    EXPECT_TRUE(judge.Decode(next.GetBytes()));
    ASSERT_EQ(next.units.size(), 2u);
    EXPECT_EQ(next.units[0], (Bytes{0x2A, 4, 0xAC, 2, 5, 0x80}));
    EXPECT_EQ(Encode(encoder).units.size(), 1u);
}

TEST_F(QorencTest, KeepsTheRateWhateverTheClock) {
    constexpr double kSeconds = 6;
    std::vector<Picture> pictures;
    for (int time = 0; time < 190; ++time) pictures.push_back(MakePicture(kWidth, kHeight, time));

    struct Clock {
        const char* name;
        uint32_t bitrate;
        std::function<int(int)> get_step;  // ms since the picture before
        bool large = false;                // or else ten pictures a second are too few for a steady rate
    };
    std::minstd_rand random(1);
    for (const Clock& clock : {Clock{"steady", 250000, [](int) { return 33; }},
                               {"slow", 1500000, [](int) { return 100; }, true},
                               {"jitter", 450000, [&](int) { return 18 + static_cast<int>(random() % 31); }},
                               {"one in ten missing", 450000, [](int i) { return i % 9 ? 33 : 67; }},
                               {"one in sixty missing", 250000, [](int i) { return i % 59 ? 33 : 67; }},
                               {"pauses", 250000, [](int i) { return i % 40 ? 40 : 400; }},
                               {"falls back", 250000, [](int i) { return i % 50 ? 33 : -5000; }}}) {
        QorencEncoder encoder(m_library);
        encoder.params.speed_setting = 6;
        encoder.params.tile_cols = clock.large ? 2 : 1;
        encoder.SetBitrate(clock.bitrate);
        int64_t time = 10000;
        double passed = 0;
        std::vector<std::pair<double, double>> sent;  // when, bits
        for (int i = 0; passed < kSeconds; ++i) {
            const int step = clock.get_step(i);
            time += step;
            passed += (step > 0 ? step : 33) / 1000.0;
            const Coded coded =
                encoder.Encode(clock.large ? MakePicture(640, 360, i) : pictures.at(i), time * 90);
            ASSERT_EQ(coded.result, 0);
            sent.emplace_back(passed, coded.GetBytes().size() * 8.0);
        }
        // Means of two seconds, once the key frame is paid for.
        for (double from = 2; from + 2 <= kSeconds; ++from) {
            double bits = 0;
            for (const auto& [when, size] : sent) bits += when >= from && when < from + 2 ? size : 0;
            const double rate = bits / 2 / clock.bitrate;
            EXPECT_LT(rate, 1.2) << clock.name << " from second " << from;
            EXPECT_GT(rate, 0.7) << clock.name << " from second " << from;
        }
    }
}

// Noise costs far more than its quantiser promises.
TEST_F(QorencTest, KeepsTheRateOfCamerasInTheDark) {
    constexpr int kBitrate = 100000;
    for (const int pause : {33, 900}) {  // ms, behind each 60 pictures
        QorencEncoder encoder(m_library);
        encoder.params.tile_cols = 1;  // libaom's threads don't do the same each time
        encoder.SetBitrate(kBitrate);
        int time = 0;
        double waiting = 0, most = 0;  // bits before a line of this rate
        for (int i = 0; i < 240; ++i) {
            const int step = i % 60 == 59 ? pause : 33;
            time += step;
            waiting = std::max(waiting - kBitrate / 1000.0 * step, 0.0);
            const Picture picture = AddNoise(Dim(MakePicture(kWidth, kHeight, time / 33), 0.25), 5, i);
            waiting += encoder.Encode(picture, time * 90).GetBytes().size() * 8.0;
            if (i > 50) most = std::max(most, waiting);  // the key frame is paid for
        }
        EXPECT_LT(most, kBitrate * 0.6) << "pauses of " << pause;
    }
}

TEST_F(QorencTest, ShowsEveryPictureOfATextPage) {
    QorencEncoder encoder(m_library);
    encoder.params.num_tl = 1;
    encoder.params.content_setting = 1;
    encoder.SetBitrate(1000000);
    AV1Judge judge;
    for (int i = 0; i < 30; ++i) {
        const Picture page = MakeTextPage(1280, 720, 3000 + i);
        const Coded coded = encoder.Encode(page, TimeOf(i));
        EXPECT_EQ(coded.frame.skipped, 0u);
        const auto shown = judge.Decode(coded.GetBytes());
        ASSERT_TRUE(shown) << i;
        EXPECT_GT(GetLumaPsnr(*shown, page), 25) << i;
    }
}

// A page that goes up by two lines now and then.
TEST_F(QorencTest, ScrolledPagesTakeFewBits) {
    constexpr int kPageWidth = 640, kPageHeight = 360, kStep = 40, kPictures = 40;
    const Picture text = MakePage(kPageWidth, 3 * kPageHeight, 1);
    double bits[2]{};
    for (const uint32_t tiles : {1, 2}) {
        QorencEncoder encoder(m_library);
        encoder.params.num_tl = 1;
        encoder.params.content_setting = 1;
        encoder.params.tile_cols = tiles;
        encoder.SetBitrate(1500000);
        AV1Judge judge;
        double psnr = 0;
        for (int i = 0; i < kPictures; ++i) {
            Picture page = MakeEmptyPage(kPageWidth, kPageHeight);
            std::copy_n(text.Plane(0) + i / 4 * kStep * kPageWidth, kPageWidth * kPageHeight, page.Plane(0));
            const Bytes coded = encoder.Encode(page, TimeOf(3 * i)).GetBytes();
            const auto shown = judge.Decode(coded);
            ASSERT_TRUE(shown) << i;
            psnr += GetLumaPsnr(*shown, page) / kPictures;
            bits[tiles - 1] += static_cast<double>(coded.size()) * 8;
        }
        EXPECT_GT(psnr, 41.5);
    }
    EXPECT_LT(bits[0], 550000);
    EXPECT_LT(bits[1], bits[0] * 1.01);  // the threads that share the work don't cost more
}

TEST_F(QorencTest, StartsAnewOnlyWhereItMust) {
    QorencEncoder encoder(m_library);
    AV1Judge judge;
    Encode(encoder);
    struct Change {
        const char* name;
        std::function<void(AV1ParamBlock&)> apply;
        bool key;
    };
    for (const Change& change :
         {Change{"bit rate", [](auto& params) { params.target_bitrate[0] = 300000; }, false},
          {"split", [](auto& params) { std::swap(params.target_bitrate[0], params.target_bitrate[1]); }, false},
          {"no bit rate", [](auto& params) { params.target_bitrate[0] = params.target_bitrate[1] = 0; }, false},
          {"speed", [](auto& params) { params.speed_setting = 3; }, false},
          {"content", [](auto& params) { params.content_setting = 1; }, true},
          {"layers", [](auto& params) { params.num_tl = 1; }, true},
          {"tiles", [](auto& params) { params.tile_cols = 1; }, true}}) {
        change.apply(encoder.params);
        const Coded coded = Encode(encoder);
        EXPECT_EQ(coded.IsKey(), change.key) << change.name;
        EXPECT_EQ(Encode(encoder).IsKey(), false) << change.name;
    }
    const RgbPicture rgb = MakeRgbPicture(kWidth, kHeight, 0);
    EXPECT_TRUE(judge.DecodeRgb(encoder.Encode(Wrap(rgb), TimeOf(m_time++)).GetBytes()));
    EXPECT_TRUE(judge.Decode(Encode(encoder).GetBytes()));
}

TEST_F(QorencTest, GoesOnAfterFailures) {
    KivTesting::FailNext("av1_encoder_create", 1);
    EXPECT_EQ(QorencEncoder(m_library).Get(), nullptr);

    QorencEncoder encoder(m_library);
    AV1Judge judge;
    int taken = 0;
    const auto encode = [&](int32_t expected) {
        const Coded coded = Encode(encoder);
        EXPECT_EQ(coded.result, expected);
        EXPECT_EQ(coded.units.empty(), expected != 0);
        // A viewer who got nothing of the failed picture.
        EXPECT_EQ(expected == 0, !coded.units.empty() && judge.Decode(coded.GetBytes()));
        EXPECT_EQ(encoder.pictures_back, taken);
    };
    for (int i = 0; i < 3; ++i) {
        ++taken, encode(0);
        KivTesting::FailNext("av1_encoder_encode", 7);
        encode(7);  // the picture stays the caller's
        ++taken, encode(0);
        KivTesting::FailNext("av1_encoder_run", 9);
        ++taken, encode(9);
        ++taken, encode(0);
        KivTesting::FailNext("av1_encoder_run", AV1_RUN_AGAIN, 3);
        ++taken, encode(0);
    }
    AV1Picture wrong{};
    EXPECT_NE(encoder.Encode(wrong, 0).result, 0);
    ++taken, encode(0);
}

using QorencThreads = QorencTest;

TEST_F(QorencThreads, DoNotDisturbEachOther) {
    std::vector<Bytes> streams(2);
    std::vector<std::thread> threads;
    for (Bytes& stream : streams) {
        threads.emplace_back([&] {
            QorencEncoder encoder(m_library);
            encoder.params.tile_cols = 1;  // what libaom's threads do together isn't the same each time
            for (int time = 0; time < 30; ++time) {
                const Bytes coded = encoder.Encode(MakePicture(kWidth, kHeight, time), TimeOf(time)).GetBytes();
                stream.insert(stream.end(), coded.begin(), coded.end());
            }
        });
    }
    for (std::thread& thread : threads) thread.join();
    EXPECT_FALSE(streams[0].empty());
    EXPECT_EQ(streams[0], streams[1]);
}

TEST(QorencLibraryTest, GoesWithItsLastUser) {
    {
        const QorencLibrary first;
        char text[16] = "";
        EXPECT_EQ(first.init_lib(text), 0);
        EXPECT_EQ(std::string_view(text, 4), "aom ");
        const QorencLibrary second;
        QorencEncoder encoder(second);
        encoder.Encode(MakePicture(kWidth, kHeight, 0), 0);
        const AV1StatsRecord& statistics = *second.get_stats(encoder.Get());
        EXPECT_EQ(statistics.picture_count, 1u);
        EXPECT_EQ(statistics.total_us, 1u);
        EXPECT_EQ(statistics.layer_us[0], 1u);
        EXPECT_GT(statistics.average_qp, 0u);
        EXPECT_TRUE(IsLibraryLoaded("libqorenc.dll"));
    }
    EXPECT_FALSE(IsLibraryLoaded("libqorenc.dll"));
}

}  // namespace
