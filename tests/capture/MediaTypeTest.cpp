#include "MediaFoundation.h"
#include "MediaFoundationHost.h"
#include "MediaTypeChoice.h"

namespace kivtest {
namespace {

using torva::KivMFMediaType;
using Rate = std::optional<float>;

KivMFMediaType Make(uint32_t video_type, uint32_t width, Rate min, Rate max, Rate nominal = {}) {
    return {.video_type = video_type,
            .width = width,
            .height = 720,
            .min_rate = min,
            .max_rate = max,
            .nominal_rate = nominal};
}

TEST(MediaTypeTest, TheNearestOfTheWantedSizeIsChosen) {
    const KivVideoFormat wanted{.video_type = zel::ZelI420, .width = 1280, .height = 720, .frame_rate = 30};
    const auto other_size = Make(zel::ZelI420, 640, 5, 30);
    const auto yuy2 = [](float min, float max, Rate nominal = {}) {
        return Make(zel::ZelYUY2, 1280, min, max, nominal);
    };
    const auto i420 = [](float min, float max, Rate nominal = {}) {
        return Make(zel::ZelI420, 1280, min, max, nominal);
    };
    const struct {
        const char* what;
        std::vector<KivMFMediaType> types;
        size_t index;
        float rate;
    } cases[] = {
        {"the very one", {other_size, yuy2(5, 30), i420(5, 30), yuy2(5, 30)}, 2, 30},
        {"another video type", {other_size, yuy2(30, 30)}, 1, 30},
        {"the last of them", {yuy2(5, 30), yuy2(30, 60), i420(5, 15)}, 1, 30},
        {"a type for each rate", {i420(5, 30, 15), i420(5, 30, 30), i420(5, 30, 25)}, 1, 30},
        {"in another video type", {yuy2(5, 30, 15), yuy2(5, 30, 30), yuy2(5, 30, 25)}, 1, 30},
        {"slower", {other_size, i420(5, 10), i420(5, 15), i420(5, 12)}, 2, 15},
        {"faster", {i420(90, 90), i420(60, 60), i420(75, 75)}, 1, 60},
        {"no range", {other_size, Make(zel::ZelI420, 1280, {}, {}, 30)}, 1, 30},
        {"no range, slower", {other_size, Make(zel::ZelI420, 1280, {}, {}, 25)}, 1, 25},
        {"no rate at all", {other_size, Make(zel::ZelI420, 1280, {}, {})}, 1, 30},
        {"no such size", {other_size, other_size}, 0, 0},
    };
    for (const auto& one : cases) {
        const torva::KivMFChoice choice = torva::KivChooseMediaType(one.types, wanted);
        EXPECT_EQ(choice.index, one.index) << one.what;
        EXPECT_EQ(choice.frame_rate, one.rate) << one.what;
    }
}

TEST(MediaTypeTest, CamerasTellTheirNumbersInDifferentWays) {
    const auto pair = [](uint32_t high, uint32_t low) { return uint64_t{high} << 32 | low; };
    const struct {
        std::optional<uint64_t> min, max, nominal;
        float min_rate, max_rate;
    } cases[] = {{pair(15, 2), pair(30, 1), pair(25, 1), 7.5f, 30},
                 {{}, pair(0, 1), pair(25, 1), 0, 25},
                 {{}, {}, pair(30000, 1001), 0, 30000.f / 1001},
                 {pair(5, 1), pair(30, 0), {}, 5, 0}};
    for (const auto& one : cases) {
        KivPtr<IMFMediaType> type;
        MediaFoundation::CreateMediaType(type.Out());
        type->SetGUID(MF_MT_SUBTYPE, MFVideoFormat_RGB24);
        type->SetUINT64(MF_MT_FRAME_SIZE, pair(320, static_cast<uint32_t>(-240)));  // the last row first
        if (one.min) type->SetUINT64(MF_MT_FRAME_RATE_RANGE_MIN, *one.min);
        if (one.max) type->SetUINT64(MF_MT_FRAME_RATE_RANGE_MAX, *one.max);
        if (one.nominal) type->SetUINT64(MF_MT_FRAME_RATE, *one.nominal);
        const KivMFMediaType read = torva::KivReadMediaType(*type);
        const auto found = torva::KivGetCapability(read);
        EXPECT_EQ(found.video_type, zel::ZelBGR24);
        EXPECT_EQ(found.width, 320u);
        EXPECT_EQ(found.height, 240u);
        EXPECT_TRUE(read.bottom_up);
        EXPECT_EQ(found.min_frame_rate, one.min_rate);
        EXPECT_EQ(found.max_frame_rate, one.max_rate);

        for (const int32_t stride : {-960, 960}) {
            type->SetUINT32(MF_MT_DEFAULT_STRIDE, stride);
            EXPECT_EQ(torva::KivReadMediaType(*type).bottom_up, stride < 0) << "whatever the height";
        }

        UINT64 rate = 0;
        for (const auto& [wanted, written] : {std::pair(29.97f, 29970u), {7.5f, 7500u}}) {
            torva::KivSetFrameRate(*type, wanted);
            type->GetUINT64(MF_MT_FRAME_RATE, &rate);
            EXPECT_EQ(rate, pair(written, 1000));
        }
    }
}

}  // namespace
}  // namespace kivtest
