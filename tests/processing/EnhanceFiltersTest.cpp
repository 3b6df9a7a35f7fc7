/*
 * Checks two picture filters, one that lifts tones by a chosen level and one that can also decide
 * by the measured light, against curves that the tests work out themselves. Many pictures are
 * grey, with one value or a ramp, so that each result follows from its input; layouts and turns
 * are checked with coloured patterns. Automatic brightening depends on timestamps and on several
 * measurements in a row, so those tests feed series of pictures with rising times and then look at
 * the result or the statistics. Filters get their pool first, then Init, then settings and
 * pictures. The last tests change settings from another thread and hand in pictures that can give
 * no result.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <thread>

#include "CKivVideoBrightenFilter.h"
#include "CKivVideoColorspaceConverter.h"
#include "CKivVideoRetouchFilter.h"
#include "ColorPicture.h"
#include "HostPools.h"
#include "KivTesting.h"
#include "MakeAllocator.h"

using namespace torva;

namespace {

// Indexed by level. Levels above 9 use the last entry, and entry 0 is not compared, since the test
// starts at level 1.
constexpr double kBrightenStrengths[] = {1.5, 1.8, 2.1, 2.6, 3.3, 4.2, 5.3, 7.3, 10, 14};

// Raises middle tones on a logarithmic curve and keeps both ends: 0 stays 0 and 255 stays 255 for
// any strength. With strength 1.8, 64 becomes about 79.4. The strength has to be above 1, as
// log(1) is 0 and would be the divisor.
double Lift(double value, double strength) {
    return std::log(value / 255 * (strength - 1) + 1) * 255 / std::log(strength);
}

// A grey picture: one value for all, or, for -1, all values from left to right.
KivPtr<IKivVideoSample> MakeGrey(IKivVideoSampleAllocator& pool, int value, uint32_t timestamp = 0,
                                 uint32_t type = zel::ZelI420, uint32_t width = 640, uint32_t height = 480) {
    const KivVideoFormat format{.video_type = type, .width = width, .height = height, .timestamp = timestamp};
    KivPtr<IKivVideoSample> sample;
    EXPECT_EQ(pool.GetSample(&format, sample.Out(), true), ZEL_S_OK);
    const KivPictureView view = KivViewSample(sample.Get());
    const KivVideoType& kind = KivGetVideoType(type);
    // Stops at the first plane without bytes, so packed layouts take one round and planar ones up
    // to three.
    for (int i = 0; i < 3 && kind.planes[i].bytes; ++i) {
        // Counts bytes, not pixels: the chroma plane of NV12 at width 640 has (640 >> 1) * 2 = 640
        // of them.
        const uint32_t row_bytes = (width >> kind.planes[i].halved) * kind.planes[i].bytes;
        const bool packed422 = kind.IsPacked422();
        for (uint32_t y = 0; y < height >> kind.planes[i].halved; ++y) {
            uint8_t* const row = view.planes[i] + size_t{y} * view.strides[i];
            for (uint32_t x = 0; x < row_bytes; ++x) {
                // In YUY2 the odd bytes are chroma, in UYVY the even ones. The comparison with the
                // type gives 1 or 0, which is just the x % 2 of the chroma bytes.
                const bool chroma = i > 0 || (packed422 && x % 2 == (type == zel::ZelYUY2));
                const uint32_t column = x / kind.planes[i].bytes;
                // 128 is chroma without colour. All bytes of a pixel share one column, so BGRA
                // becomes grey too, with the same value in alpha. A ramp of 640 columns runs
                // through 0 to 255 twice and ends at 127.
                row[x] = static_cast<uint8_t>(chroma ? 128 : value < 0 ? column % 256 : value);
            }
        }
    }
    return sample;
}

KivVideoFormat GetFormat(const KivPtr<IKivVideoSample>& sample) {
    KivVideoFormat format;
    sample->GetVideoFormat(&format);
    return format;
}

class EnhanceFilters : public testing::Test {
protected:
    KivTestScope m_scope;
    const KivPtr<IKivVideoSampleAllocator> m_pool = kivtest::MakeAllocator();
};

TEST_F(EnhanceFilters, BrightenByLevel) {
    CKivVideoBrightenFilter filter(m_pool);
    ASSERT_EQ(filter.Init(), ZEL_S_OK);
    filter.SetBrightenAutomatic(false);
    const KivPtr<IKivVideoSample> ramp = MakeGrey(*m_pool, -1);
    // With the automatic off and no level set there is nothing to brighten, and the filter says so
    // by giving no picture.
    EXPECT_FALSE(filter.Process(ramp.Get()));

    const KivPtr<IKivVideoSample> plain = MakeGrey(*m_pool, 0, 0, zel::ZelBGRA32);
    CKivVideoColorspaceConverter converter;
    ASSERT_TRUE(converter.Init(nullptr));
    // The filter answers in BGRA and its curve applies to those bytes, so the ramp is converted
    // without the filter first to know what goes into the curve.
    ASSERT_EQ(converter.Convert(ramp.Get(), plain.Get(), 0), ZEL_S_OK);
    const uint8_t* const before = KivViewSample(plain.Get()).planes[0];
    for (int level = 1; level <= 12; ++level) {
        filter.SetBrightenlevel(static_cast<uint8_t>(level));
        const KivPtr<IKivVideoSample> made = filter.Process(ramp.Get());
        ASSERT_TRUE(made);
        EXPECT_EQ(GetFormat(made).video_type, zel::ZelBGRA32);
        const uint8_t* const after = KivViewSample(made.Get()).planes[0];
        for (int i = 0; i < 640 * 480 * 4; ++i) {
            const double expected = Lift(before[i], kBrightenStrengths[std::min(level, 9)]);
            // Results are rounded down, and 0.001 keeps a computed 254.9999 from becoming 254. The
            // tolerance is 1 for most values but 0.5 for 0 and 255, so whole numbers have to match
            // exactly there. That also covers alpha.
            ASSERT_NEAR(after[i], std::floor(expected + 0.001), 1 - 0.5 * (before[i] % 255 == 0))
                << "level " << level << ", " << int{before[i]};
        }
    }
}

TEST_F(EnhanceFilters, RetouchByLevel) {
    CKivVideoRetouchFilter filter(m_pool);
    ASSERT_EQ(filter.Init(), ZEL_S_OK);
    const KivPtr<IKivVideoSample> ramp = MakeGrey(*m_pool, -1, 0, zel::ZelBGRA32, 256, 2);
    const auto get_curve = [&] {
        const KivPtr<IKivVideoSample> made = filter.Process(ramp.Get());
        const uint8_t* const bytes = KivViewSample(made.Get()).planes[0];
        std::array<int, 256> curve;
        // Takes pixel i from channel i % 4, so blue, green, red and alpha are read in turn: i = 7
        // reads byte 31, the alpha of pixel 7. All four have to follow one curve, as the ramp
        // fills alpha too.
        for (int i = 0; i < 256; ++i) curve[i] = bytes[i * 4 + i % 4];
        return curve;
    };
    // Before a level is set the strength is 1.8, that of level 3: Lift(64, 1.8) is about 79.4, cut
    // to 79.
    EXPECT_EQ(get_curve()[64], 79);
    for (int level = -1; level <= 15; ++level) {
        filter.SetRetouchlevel(level);
        const std::array<int, 256> curve = get_curve();
        for (int i = 0; i < 256; ++i) {
            // Levels outside 0 to 9 count as the nearest end: -1 gives strength 1.5 and 15 gives
            // 2.4.
            const double expected = Lift(i, 1.5 + 0.1 * std::clamp(level, 0, 9));
            // Accepts what lies between one below the computed value and the value itself, that
            // is, a result rounded down.
            ASSERT_NEAR(curve[i], expected - 0.5, 0.501) << "level " << level << ", " << i;
        }
        EXPECT_TRUE(curve[0] == 0 && curve[255] == 255) << level;
    }
    // The level has not changed since the last picture, so the curve must not be prepared again,
    // which the log would show.
    KivTesting::KeepLog(2);
    get_curve();
    EXPECT_EQ(KivTesting::TakeLog().find("PrepareFilter"), std::string::npos);
}

TEST_F(EnhanceFilters, AdaptToTheLight) {
    const struct {
        int luma;
        uint32_t mean;
        float effect;
        std::vector<std::pair<int, int>> examples;
    } cases[] = {{30, 29, 1.0f, {{30, 129}, {60, 169}, {100, 199}}},
                 {60, 59, 0.5f, {{30, 55}, {60, 94}}},
                 {1, 0, 1.0f, {}},
                 {255, 254, 1.0f, {}}};
    for (const auto& [luma, mean, effect, examples] : cases) {
        SCOPED_TRACE(luma);
        // The temporary sample lives until the end of this statement, so the view stays valid
        // while it is measured.
        const PictureLight light = MeasureLight(KivViewSample(MakeGrey(*m_pool, luma).Get()));
        EXPECT_EQ(light.mean, mean);
        const ToneCurve curve = MakeToneCurve(light, effect);
        for (const auto& [from, to] : examples) EXPECT_NEAR(curve[from], to, 1);

        // 1.75 to the fifth is about 16.4, so for luma 30 highest is 0.118 and adapted about
        // 0.0072. Luma must not be 0 here, as adapted would be 0 and is divided by; black has its
        // own check at the end.
        const double highest = luma / 255.0, adapted = highest / std::pow(1.75, 5);
        std::array<double, 256> values;
        for (int i = 0; i < 256; ++i) {
            const double value = i / 255.0, seen = value / adapted;
            // About -0.68. Because it is negative, the power below becomes infinite for value 0,
            // and log(1) = 0 divided by that gives 0, so the curve starts at 0 without a special
            // case.
            const double slope = std::log(1.6) / std::log(0.5);
            const double lifted = std::log(seen + 1) / std::log(8 * std::pow(seen / highest, slope) + 2) /
                                  (std::log10(highest / adapted + 1) + 1e-6);
            // lifted / value is the gain of this tone, and effect is its exponent: with 0.5 a gain
            // of 4 becomes 2. The small addend avoids 0 / 0 for the first value.
            values[i] = std::pow(lifted / (value + 1e-6), effect) * i;
        }
        // At least 255, so a curve that goes beyond is scaled down while one that stays below is
        // not stretched.
        const double most = std::max(255.0, *std::ranges::max_element(values));
        for (int i = 0; i < 256; ++i) EXPECT_NEAR(curve[i], values[i] * 255 / most - 0.5, 0.6) << i;
    }
    // The effect depends on the light that the filter has settled on.
    for (const auto& [luma, effect] : {std::pair{40, 1.0f}, {44, 1.0f}, {47, 0.5f}, {60, 0.5f}, {90, 0.5f}}) {
        CKivVideoBrightenFilter filter(m_pool);
        ASSERT_EQ(filter.Init(), ZEL_S_OK);
        KivPtr<IKivVideoSample> picture, made;
        for (uint32_t second = 1; second <= 5; ++second) {
            // Looks at the result of the picture before, so the first four give nothing and only
            // the fifth brings a picture.
            EXPECT_FALSE(made);
            picture = MakeGrey(*m_pool, luma, second * 1001);
            made = filter.Process(picture.Get());
        }
        ASSERT_TRUE(made);
        const ToneCurve curve = MakeToneCurve(MeasureLight(KivViewSample(picture.Get())), effect);
        // Turns video luma, which starts at 16, into the grey of the BGRA result: 40 gives 24 *
        // 1.164 = 27.9, cut to 27.
        const auto grey = static_cast<int>((luma - 16) * 1.164);
        EXPECT_NEAR(KivViewSample(made.Get()).planes[0][0], curve[grey], 4) << luma;
    }

    const PictureLight black = MeasureLight(KivViewSample(MakeGrey(*m_pool, 0).Get()));
    // Black has no light to adapt to, so its curve leaves each tone as it is, give or take 1.
    for (int i = 0; i < 256; ++i) EXPECT_NEAR(MakeToneCurve(black, 1)[i], i, 1);
}

TEST_F(EnhanceFilters, MeasureTheLightOfAnyLayout) {
    // The middle of the longer side counts three times.
    for (const uint32_t type : {zel::ZelI420, zel::ZelNV12, zel::ZelYUY2, zel::ZelUYVY}) {
        for (const auto& [width, height] : {std::pair{64u, 32u}, {32u, 64u}, {63u, 31u}}) {
            OwnedPicture picture(type, width, height, 13);
            for (uint32_t y = 0; y < height; ++y) {
                for (uint32_t x = 0; x < width; ++x) {
                    // Positions run along the longer side. For 64 by 32 a quarter is 16, so
                    // columns 17 to 47 are bright and the rest dark.
                    const uint32_t position = width > height ? x : y, quarter = std::max(width, height) / 4;
                    const bool central = position > quarter && position < 3 * quarter;
                    picture.Set(x, y, central ? Color{200, 200, 200} : Color{40, 40, 40});
                }
            }
            const PictureLight light = MeasureLight(KivViewPack(picture.Pack()));
            // Grey 200 has luma 188 and grey 40 has 50. With the middle weighted three to one that
            // is (564 + 50) / 4 = 153; an even weight would give 119, which lies outside the
            // tolerance.
            EXPECT_NEAR(light.mean, (3 * 188 + 50) / 4, 12) << type << " " << width;
            EXPECT_NEAR(light.highest * 255, 188, 1);
        }
    }
}

// Five measurements in a row, more than a second apart each, have to agree.
TEST_F(EnhanceFilters, BrightenOnlyWhatStaysDark) {
    struct Part {
        int luma;
        uint32_t pictures;  // 40 ms apart
    };
    const struct {
        const char* name;
        std::vector<Part> parts;
        // The pictures that come out brightened and the times the settled light changes. A
        // measurement needs more than 1000 ms, so it comes with each 26th picture, at 1040 ms, and
        // the fifth with picture 130. Of 200 dark pictures, 130 to 200 are brightened, which makes
        // 71. In the flash the bright pictures spoil the row, and five dark measurements agree
        // only at picture 260, the last. When it turns bright after 200, the fifth bright
        // measurement is at picture 312, so 130 to 311 are brightened: 182.
        uint32_t brightened, changes;
    } cases[] = {
        {"dark", {{30, 200}}, 71, 1},
        {"black", {{0, 200}}, 71, 1},
        {"bright", {{140, 200}}, 0, 0},
        {"just bright enough", {{102, 200}}, 0, 1},
        {"a flash", {{30, 100}, {140, 30}, {30, 130}}, 1, 1},
        {"dark, then bright", {{30, 200}, {140, 200}}, 182, 2},
        {"one after the other", {{30, 26}, {140, 26}, {30, 26}, {140, 26}, {30, 26}, {140, 26}}, 0, 0}};
    for (const auto& [name, parts, brightened, changes] : cases) {
        CKivVideoBrightenFilter filter(m_pool);
        ASSERT_EQ(filter.Init(), ZEL_S_OK);
        uint32_t time = 0, seen = 0;
        for (const auto& [luma, pictures] : parts) {
            for (uint32_t i = 0; i < pictures; ++i, ++seen) {
                // Raised before the first picture, so times start at 40 and picture 26 is the
                // first past 1000.
                time += 40;
                filter.Process(MakeGrey(*m_pool, luma, time, zel::ZelI420, 32, 16).Get());
            }
        }
        std::array<uint32_t, 12> counts;
        filter.GetStatistics(counts);
        // Entry 0 counts pictures, 1 the brightened ones and 2 the changes. The nine entries from
        // 3 on sort pictures by light, each into one class, so their sum has to equal entry 0.
        EXPECT_EQ(counts[0], seen) << name;
        EXPECT_EQ(counts[1], brightened) << name;
        EXPECT_EQ(counts[2], changes) << name;
        uint32_t sum = 0;
        for (int i = 3; i < 12; ++i) sum += counts[i];
        EXPECT_EQ(sum, seen) << name;
    }
}

TEST_F(EnhanceFilters, CountPicturesByTheirLight) {
    for (const auto& [luma, level] :
         {std::pair{20, 0}, {42, 0}, {43, 1}, {53, 1}, {54, 2}, {95, 5}, {96, 6}, {117, 7}, {118, 8}}) {
        CKivVideoBrightenFilter filter(m_pool);
        ASSERT_EQ(filter.Init(), ZEL_S_OK);
        // Times lie 1001 apart, so each picture is measured. The fifth settles the light, and
        // pictures 5 and 6 are treated by it.
        for (uint32_t second = 1; second <= 6; ++second) {
            filter.Process(MakeGrey(*m_pool, luma, second * 1001, zel::ZelI420, 32, 16).Get());
        }
        // Levels below 6 get both settled pictures brightened. Levels 6 and 7 count as a change
        // but stay as they are, and level 8 is what the filter assumes at the start, so nothing
        // changes.
        std::array<uint32_t, 12> counts, expected{6, level < 6 ? 2u : 0u, level < 8};
        filter.GetStatistics(counts);
        expected[11] = 4;  // taken for bright until five measurements agree
        // Added, not assigned: for level 8 this is entry 11 again, which becomes 4 + 2 = 6.
        expected[3 + level] += 2;
        EXPECT_EQ(counts, expected) << luma;
    }
}

// Every pixel lies where it belongs, whatever the layout and the rotation.
TEST_F(EnhanceFilters, KeepAndTurnPictures) {
    CKivVideoRetouchFilter retouch(m_pool);
    CKivVideoBrightenFilter brighten(m_pool);
    ASSERT_EQ(retouch.Init(), ZEL_S_OK);
    ASSERT_EQ(brighten.Init(), ZEL_S_OK);
    brighten.SetBrightenAutomatic(false);
    brighten.SetBrightenlevel(1);  // as retouching at first
    // Entry 1 of kBrightenStrengths is 1.8, which is also the strength of retouching before a
    // level is set, so one curve serves both filters.
    const ToneCurve curve = MakeToneCurve(1.8f);

    for (uint32_t type = 1; type <= 28; ++type) {
        if (type == 19 || (type > 20 && type < 28)) continue;
        for (const uint32_t rotation : {0u, 90u, 180u, 270u}) {
            constexpr uint32_t kWidth = 36, kHeight = 64;
            OwnedPicture picture(type, kWidth, kHeight, 5);
            FillWithTestColors(picture);
            VideoRawDataPack pack = picture.Pack(rotation);
            pack.format.timestamp = 77;
            const bool has_luma = type == 1 || type == 3 || type == 5 || type == 6 || type == 28;
            // The brightening filter gives nothing for types without luma of their own, while
            // retouching has to take each type of this loop.
            EXPECT_EQ(bool(brighten.Process(pack)), has_luma) << type;
            for (CKivVideoEnhanceFilter* const filter : {static_cast<CKivVideoEnhanceFilter*>(&retouch),
                                                         static_cast<CKivVideoEnhanceFilter*>(&brighten)}) {
                if (filter == &brighten && !has_luma) continue;
                SCOPED_TRACE(testing::Message() << "type " << type << ", rotation " << rotation);
                const KivPtr<IKivVideoSample> made = filter->Process(pack);
                ASSERT_TRUE(made);
                const KivVideoFormat format = GetFormat(made);
                // Turns by 90 and 270 swap the sides, so 36 by 64 becomes 64 by 36.
                const bool quarter = rotation % 180 != 0;
                ASSERT_EQ(format.width, quarter ? kHeight : kWidth);
                ASSERT_EQ(format.height, quarter ? kWidth : kHeight);
                EXPECT_TRUE(format.timestamp == 77 && format.frame_rate == 30);
                EXPECT_TRUE(
                    Shows(PictureAccess(made.Get()), [&](uint32_t x, uint32_t y) -> std::optional<Color> {
                        // right and bottom are counted in the made picture. After a turn by 90 its
                        // pixel (0, 0) has right = 63 and comes from column 0, row 63 of the
                        // source, the lower left corner, so pictures turn clockwise.
                        const uint32_t right = format.width - 1 - x, bottom = format.height - 1 - y;
                        const Color color = rotation == 90    ? TestColor(y, right)
                                            : rotation == 180 ? TestColor(right, bottom)
                                            : rotation == 270 ? TestColor(bottom, x)
                                                              : TestColor(x, y);
                        return Color{curve[color.red], curve[color.green], curve[color.blue]};
                    }));
            }
        }
    }
}

TEST_F(EnhanceFilters, KeepWhatTravelsWithThePicture) {
    CKivVideoRetouchFilter retouch(m_pool);
    ASSERT_EQ(retouch.Init(), ZEL_S_OK);
    for (const uint32_t type : {zel::ZelI420, zel::ZelNV12, zel::ZelBGRA32}) {
        // Odd sides come out even, 641 by 481 as 640 by 480, while the rectangle keeps its
        // numbers.
        const KivPtr<IKivVideoSample> picture = MakeGrey(*m_pool, 50, 123, type, 641, 481);
        const KivRect face{100, 20, 40, 60};
        // The mask has a size of its own, which has to survive along with its bytes.
        const std::vector<uint8_t> mask(64 * 48, 9);
        picture->SetRectListA(&face, 1, 7);
        picture->SaveMask(mask.data(), 64, 48);
        const KivPtr<IKivVideoSample> made = retouch.Process(picture.Get());
        ASSERT_TRUE(made);
        const KivVideoFormat format = GetFormat(made);
        EXPECT_TRUE(format.width == 640 && format.height == 480 && format.timestamp == 123);
        KivRect rects[kKivMaxSampleRects];
        uint32_t count = kKivMaxSampleRects, tag = 0, width = 0, height = 0;
        EXPECT_EQ(made->GetRectListA(rects, &count, &tag), ZEL_S_OK);
        EXPECT_TRUE(count == 1 && tag == 7 && rects[0] == face);
        const uint8_t* const kept = made->GetMask(&width, &height);
        EXPECT_TRUE(kept && *kept == 9 && width == 64 && height == 48);
    }
}

TEST_F(EnhanceFilters, TakeSettingsFromOtherThreads) {
    CKivVideoRetouchFilter retouch(m_pool);
    CKivVideoBrightenFilter brighten(m_pool);
    ASSERT_EQ(retouch.Init(), ZEL_S_OK);
    ASSERT_EQ(brighten.Init(), ZEL_S_OK);
    std::atomic<bool> done{false};
    std::thread host([&] {
        std::array<uint32_t, 12> counts;
        for (int i = 0; !done; ++i) {
            retouch.SetRetouchlevel(i % 10);
            brighten.SetBrightenlevel(static_cast<uint8_t>(i % 10));
            brighten.SetBrightenAutomatic(i % 3 == 0);
            brighten.GetStatistics(counts);
        }
    });
    for (uint32_t i = 0; i < 200; ++i) {
        // Times lie 1001 apart, so the light can be measured with each picture while the other
        // thread changes the settings.
        const KivPtr<IKivVideoSample> picture = MakeGrey(*m_pool, 30, i * 1001, zel::ZelI420, 64, 32);
        EXPECT_TRUE(retouch.Process(picture.Get()));
        // Not judged, as the level and the automatic change at any moment and a picture without
        // brightening is a valid outcome.
        brighten.Process(picture.Get());
    }
    // Has to come before join, since the other thread leaves its loop only then. The join comes
    // before the filters go out of scope, as that thread uses them by reference.
    done = true;
    host.join();
}

TEST_F(EnhanceFilters, GiveNothingInPlaceOfABadPicture) {
    CKivVideoRetouchFilter retouch(m_pool);
    const KivPtr<IKivVideoSample> picture = MakeGrey(*m_pool, 50);
    ASSERT_EQ(retouch.Init(), ZEL_S_OK);
    // Shows that this picture is good, so when it gives nothing further down, the pool is the
    // reason.
    EXPECT_TRUE(retouch.Process(picture.Get()));
    OwnedPicture owned(zel::ZelI420, 32, 16);
    // Only quarter turns are possible, so an angle of 45 is refused and not rounded.
    EXPECT_FALSE(retouch.Process(owned.Pack(45)));
    VideoRawDataPack no_planes = owned.Pack();
    // I420 has three planes, and one null among them is enough to refuse the picture.
    no_planes.planes[1] = nullptr;
    EXPECT_FALSE(retouch.Process(no_planes));
    EXPECT_FALSE(retouch.Process(VideoRawDataPack{}));

    // Starts keeping the log before the filter can fail, so that the message is there to be found.
    KivTesting::KeepLog(0);
    CKivVideoRetouchFilter no_room(KivPtr(new kivtest::LimitedPool(64, 1000)));
    ASSERT_EQ(no_room.Init(), ZEL_S_OK);
    EXPECT_FALSE(no_room.Process(picture.Get()));
    // The text is compared with its number, so a change to the filter's message has to be made
    // here as well.
    EXPECT_NE(KivTesting::TakeLog().find("KivVideoEnhancement:654 Assert failed: nullptr != pDstSample"),
              std::string::npos);
}

}  // namespace
