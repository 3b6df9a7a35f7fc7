#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>
#include <optional>
#include <string>

#include "CBackground.h"
#include "CPersonMask.h"
#include "ColorPicture.h"
#include "KivTesting.h"
#include "MediaFiles.h"

using namespace torva;

namespace kivtest {
namespace {

constexpr KivPictureSize kModel{256, 144};
constexpr KivPictureSize kSource{640, 360};

struct Frame {
    KivPictureSize size;
    uint32_t padding;
};
// One after the other, so that each finds what the one before has left.
constexpr Frame kFrames[] = {{{640, 360}, 0}, {{320, 240}, 0},  {{320, 180}, 0}, {{180, 320}, 0},
                             {{424, 180}, 0}, {{424, 180}, 24}, {{240, 320}, 8}};

struct Yuv {
    double value[3];
};
// By the place in the background, from 0 to 1 each way; nothing: whatever it likes.
using Scene = std::function<std::optional<Yuv>(double x, double y)>;

KivPictureView View(const PictureAccess& picture) {
    KivPictureView view{picture.type, picture.width, picture.height, {}, {}};
    std::ranges::copy(picture.planes, view.planes);
    std::ranges::copy(picture.strides, view.strides);
    return view;
}

void Paint(const KivPictureView& i420, const std::function<double(int plane, uint32_t x, uint32_t y)>& get) {
    for (int plane = 0; plane < 3; plane++) {
        for (uint32_t y = 0; y < i420.height >> (plane > 0); y++) {
            for (uint32_t x = 0; x < i420.width >> (plane > 0); x++) {
                i420.planes[plane][size_t{y} * i420.strides[plane] + x] =
                    static_cast<uint8_t>(std::lround(get(plane, x, y)));
            }
        }
    }
}

// No two neighbours are alike.
double GetPerson(int plane, uint32_t x, uint32_t y) {
    return 20 + (x * 61 + y * 97 + x * y % 31 + plane * 40) % 210;
}

// From 0 in one corner to 255 in the other.
double GetOpacity(double x, double y) {
    return 255 * std::clamp(1.4 * (0.6 * x + 0.4 * y) - 0.2, 0.0, 1.0);
}

std::vector<uint8_t> MakeMask(KivPictureSize size) {
    std::vector<uint8_t> mask;
    for (uint32_t y = 0; y < size.height; y++) {
        for (uint32_t x = 0; x < size.width; x++)
            mask.push_back(std::lround(GetOpacity((x + 0.5) / size.width, (y + 0.5) / size.height)));
    }
    return mask;
}

std::optional<Yuv> Slopes(double x, double y) {
    return Yuv{{30 + 190 * x, 40 + 170 * y, 210 - 170 * x}};
}

// The part of a background that a frame shows, as a share of its width and height: upright frames see no more
// than 9:16 of it, unless it is to stay whole.
std::pair<double, double> GetShare(KivPictureSize frame, bool whole = false) {
    const double source = double(kSource.width) / kSource.height, shape = double(frame.width) / frame.height;
    const double first = shape < 1 && !whole ? 9.0 / 16 : 16.0 / 9;
    return {std::min(shape, first) / source, std::min(1.0, first / shape)};
}

class BlendTest : public testing::Test {
protected:
    BlendTest() { KivTesting::SetTime(1'000'000); }

    KivResult Load(uint32_t type, const void* data, uint32_t size, bool whole = false) {
        KivVideoFormatEx format{
            .format = {.video_type = type, .width = kSource.width, .height = kSource.height}};
        const KivResult result = LoadBackground(pool, &format, data, size, 0, whole, &source);
        background.Use(source);
        return result;
    }
    KivResult LoadFile(uint32_t type, const Film& film) {
        const std::string path = WriteFilm(film);
        return Load(type, path.data(), path.size());
    }

    // Blends one frame and compares each sample with what the mask asks for.
    testing::AssertionResult Shows(const Frame& frame, const Scene& scene, std::pair<double, double> share,
                                   double tolerance) {
        const auto [width, height] = frame.size;
        const OwnedPicture picture(zel::ZelI420, width, height, frame.padding);
        const KivPictureView view = View(picture);
        Paint(view, GetPerson);
        const std::vector<uint8_t> model_mask = MakeMask(kModel);
        if (mask.Fit(model_mask.data(), kModel, frame.size) != ZEL_S_OK ||
            mask.Blend(view, background.GetView()) != ZEL_S_OK) {
            return testing::AssertionFailure() << "not blended";
        }
        size_t compared = 0;
        for (int plane = 0; plane < 3; plane++) {
            const int shift = plane > 0;
            for (uint32_t y = 0; y < height >> shift; y++) {
                for (uint32_t x = 0; x < width >> shift; x++) {
                    const double right = ((x << shift) + 0.5) / width, down = ((y << shift) + 0.5) / height;
                    const auto behind =
                        scene(0.5 + (right - 0.5) * share.first, 0.5 + (down - 0.5) * share.second);
                    if (!behind) continue;
                    compared++;
                    const double opacity = GetOpacity(right, down) / 255;
                    const double wanted =
                        opacity * GetPerson(plane, x, y) + (1 - opacity) * behind->value[plane];
                    const int is = view.planes[plane][size_t{y} * view.strides[plane] + x];
                    if (std::abs(is - wanted) <= tolerance) continue;
                    return testing::AssertionFailure()
                           << width << "x" << height << ", plane " << plane << " at " << x << "," << y << ": "
                           << is << ", not " << wanted;
                }
            }
        }
        return compared > size_t{width} * height ? testing::AssertionSuccess()
                                                 : testing::AssertionFailure() << "hardly compared";
    }

    KivTestScope scope;
    KivPtr<IKivVideoSampleAllocator> pool = MakeAllocator();
    BackgroundSourcePtr source;
    CBackground background{pool};
    CPersonMask mask;
};

TEST_F(BlendTest, PersonBeforeAStillPicture) {
    std::vector<uint8_t> bytes(kSource.width * kSource.height * 3 / 2);
    KivPictureView still{zel::ZelI420, kSource.width, kSource.height, {}, {}};
    const uint32_t luma = kSource.width * kSource.height;
    still.planes[0] = bytes.data(), still.planes[1] = bytes.data() + luma,
    still.planes[2] = still.planes[1] + luma / 4;
    still.strides[0] = kSource.width, still.strides[1] = still.strides[2] = kSource.width / 2;
    Paint(still, [](int plane, uint32_t x, uint32_t y) {
        const int shift = plane > 0;
        return Slopes(((x << shift) + 0.5) / kSource.width, ((y << shift) + 0.5) / kSource.height)
            ->value[plane];
    });
    for (const bool whole : {false, true}) {
        ASSERT_EQ(Load(zel::ZelI420, bytes.data(), bytes.size(), whole), ZEL_S_OK);
        for (const Frame& frame : kFrames) {
            ASSERT_EQ(background.Fit(frame.size), ZEL_S_OK);
            EXPECT_TRUE(Shows(frame, Slopes, GetShare(frame.size, whole), 4)) << whole;
        }
    }
}

// Their pictures are eight columns, black or white: a number. Edges are left out.
Scene Number(int number) {
    return [number](double x, double) -> std::optional<Yuv> {
        const double column = x * 8, edge = std::abs(column - std::round(column));
        if (edge < 0.1 && column > 0.5 && column < 7.5) return std::nullopt;
        return Yuv{{(number >> static_cast<int>(column)) & 1 ? 235.0 : 16.0, 128, 128}};
    };
}

TEST_F(BlendTest, PersonBeforeMovingPictures) {
    const struct {
        uint32_t type;
        Film film;
    } cases[] = {
        {zel::ZelAnimationFile,
         {.encoder = "apng", .width = 640, .height = 360, .count = 12, .first = 0x50, .container = "apng"}},
        {zel::ZelFilmFile, {.encoder = "libx264", .width = 640, .height = 360, .count = 12, .first = 0xA3}},
    };
    for (const auto& one : cases) {
        ASSERT_EQ(LoadFile(one.type, one.film), ZEL_S_OK);
        int number = one.film.first;
        for (const Frame& frame : kFrames) {
            ASSERT_EQ(background.Fit(frame.size), ZEL_S_OK);
            EXPECT_TRUE(Shows(frame, Number(number), GetShare(frame.size), 5)) << one.film.encoder;
            KivTesting::AdvanceTime(40'000);
            number++;
        }
    }
}

// As phones write them: the file tells how far its pictures have to be turned.
TEST_F(BlendTest, PicturesOfPhonesStandUpright) {
    for (const int angle : {90, 180, 270}) {
        const Film film{.encoder = "libx264",
                        .width = 640,
                        .height = 360,
                        .count = 3,
                        .first = 0x0F,
                        .counterclockwise = angle};
        const std::string path = WriteFilm(film);
        const std::vector<uint8_t> bytes = ReadFile(path);
        for (const bool still : {false, true}) {
            SCOPED_TRACE(std::to_string(angle) + (still ? " still" : " film"));
            ASSERT_EQ(still ? Load(zel::ZelEncodedPicture, bytes.data(), bytes.size())
                            : Load(zel::ZelFilmFile, path.data(), path.size()),
                      ZEL_S_OK);
            ASSERT_EQ(background.Fit({360, 640}), ZEL_S_OK);
            const KivPictureView& view = background.GetView();
            const auto is_bright = [&](uint32_t x, uint32_t y) {
                return view.planes[0][size_t{y} * view.strides[0] + x] > 128;
            };
            // Bright is the left half in the file.
            EXPECT_EQ(is_bright(20, 20), angle == 90);
            EXPECT_EQ(is_bright(340, 20), angle != 270);
            EXPECT_EQ(is_bright(20, 620), angle == 270);
            EXPECT_EQ(is_bright(340, 620), angle != 90);
        }
    }
}

// The small copy of the frame has stripes as wide as a pixel, of which nothing may be left.
TEST_F(BlendTest, PersonBeforeTheBlurredPicture) {
    const OwnedPicture small(zel::ZelI420, kModel.width, kModel.height, 8);
    Paint(View(small), [](int plane, uint32_t x, uint32_t y) {
        const int shift = plane > 0;
        const double stripe = x % 2 ? 25 : -25;
        return stripe +
               Slopes(((x << shift) + 0.5) / kModel.width, ((y << shift) + 0.5) / kModel.height)->value[plane];
    });
    const Scene inside = [](double x, double y) {
        const bool edge = std::min({x, y, 1 - x, 1 - y}) < 0.06;
        return edge ? std::nullopt : Slopes(x, y);
    };
    for (const Frame& frame : kFrames) {
        EXPECT_TRUE(background.NeedsBlur(frame.size) || frame.padding == 24);
        ASSERT_EQ(background.Blur(View(small), 3, frame.size), ZEL_S_OK);
        EXPECT_FALSE(background.NeedsBlur(frame.size));
        EXPECT_TRUE(Shows(frame, inside, {1, 1}, 5));
    }
}

// As much on each machine, whichever size its model takes.
TEST_F(BlendTest, HigherLevelsBlurMore) {
    const auto get_contrast = [&](KivPictureSize model, uint32_t level) {
        const OwnedPicture small(zel::ZelI420, model.width, model.height);
        Paint(View(small), [&](int plane, uint32_t x, uint32_t) {
            return plane == 0 && x * 16 / model.width % 2 ? 200 : 50;
        });
        EXPECT_EQ(background.Blur(View(small), level, kModel), ZEL_S_OK);
        const KivPictureView& view = background.GetView();
        const uint8_t* const row = view.planes[0] + size_t{72} * view.strides[0];
        const auto [low, high] = std::minmax_element(row + 80, row + 176);
        return *high - *low;
    };
    int before = 150;
    for (const uint32_t level : {1, 3, 10}) {
        const int now = get_contrast({256, 144}, level);
        EXPECT_LT(now, before) << level;
        EXPECT_NEAR(get_contrast({640, 360}, level), now, 8) << level;
        before = now;
    }
}

TEST_F(BlendTest, ANewBackgroundIsSeenInTheNextPicture) {
    const KivPictureSize frame = kFrames[0].size;
    std::vector<uint8_t> bytes(kSource.width * kSource.height * 3 / 2);
    for (const uint8_t color : {40, 200}) {
        std::ranges::fill(bytes, color);
        ASSERT_EQ(Load(zel::ZelI420, bytes.data(), bytes.size()), ZEL_S_OK);
        ASSERT_EQ(background.Fit(frame), ZEL_S_OK);
        EXPECT_EQ(background.GetView().planes[0][0], color);
    }
    ASSERT_EQ(Load(zel::ZelI420, nullptr, 0), ZEL_S_OK);
    EXPECT_TRUE(background.IsBlur());
    EXPECT_TRUE(background.NeedsBlur(frame)) << "the last background would stay";
}

TEST_F(BlendTest, WaitsForTheFirstPictureOfAFilm) {
    const Film film{.encoder = "libx264", .width = 640, .height = 360, .count = 3, .first = 0x31};
    const Frame frame = kFrames[0];
    KivTesting::FailNext("IVideoProcess::Process", 1);
    ASSERT_EQ(LoadFile(zel::ZelFilmFile, film), ZEL_S_OK);
    ASSERT_EQ(background.Fit(frame.size), ZEL_S_OK);
    EXPECT_TRUE(Shows(frame, Number(0x31), {1, 1}, 5));
}

// Before the first mask nobody is in the picture, and a mask of another size is no use.
TEST_F(BlendTest, NeedsAMaskOfThePicturesSize) {
    const OwnedPicture frame(zel::ZelI420, 64, 48), other(zel::ZelI420, 64, 48), larger(zel::ZelI420, 66, 48);
    Paint(View(frame), GetPerson);
    Paint(View(other), [](int plane, uint32_t, uint32_t) { return 70 + plane; });
    EXPECT_EQ(mask.Blend(View(frame), View(other)), ZEL_E_INVALIDARG);
    ASSERT_EQ(mask.Fit(nullptr, {}, {64, 48}), ZEL_S_OK);
    EXPECT_EQ(mask.Blend(View(frame), View(larger)), ZEL_E_INVALIDARG);
    EXPECT_EQ(mask.Blend(View(larger), View(other)), ZEL_E_INVALIDARG);
    ASSERT_EQ(mask.Blend(View(frame), View(other)), ZEL_S_OK);
    for (int plane = 0; plane < 3; plane++) EXPECT_EQ(frame.planes[plane][33], 70 + plane);
}

}  // namespace
}  // namespace kivtest
