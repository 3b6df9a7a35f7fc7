// What lies at each pixel of a delivered picture.

#include <random>

#include "FramePlan.h"
#include "ShapedPictures.h"

namespace kivtest {
namespace {

// As cameras have them.
constexpr Shape kLarge[] = {
    {"full HD",
     kCrop,
     false,
     {1920, 1080},
     {1280, 720},
     {1920, 1080, 1920, 1080},
     {0, 0, 1920, 1080},
     {0, 0, 1920, 1080}},
    {"VGA", kCrop, false, {640, 480}, {1280, 720}, {640, 360, 640, 360}, {0, 60, 640, 360}, {0, 0, 640, 360}},
    {"1280x960",
     kCrop,
     false,
     {1280, 960},
     {1280, 720},
     {1280, 720, 1280, 720},
     {0, 120, 1280, 720},
     {0, 0, 1280, 720}},
    {"640x358 cut",
     kCrop,
     false,
     {640, 358},
     {640, 480},
     {476, 358, 476, 358},
     {82, 0, 476, 358},
     {0, 0, 476, 358}},
    {"640x358 fitted",
     kFit,
     false,
     {640, 358},
     {640, 480},
     {640, 480, 640, 480},
     {0, 0, 640, 358},
     {0, 60, 640, 358}},
    {"phone",
     kCrop,
     false,
     {720, 1280},
     {1280, 720},
     {720, 1280, 720, 1280},
     {0, 0, 720, 1280},
     {0, 0, 720, 1280}},
    {"phone cut, between bars",
     kCrop,
     true,
     {720, 1280},
     {1280, 720},
     {1280, 720, 720, 720, 280},
     {0, 280, 720, 720},
     {280, 0, 720, 720}},
    {"phone between bars",
     kNone,
     true,
     {720, 1280},
     {1280, 720},
     {2274, 1280, 720, 1280, 777},
     {0, 0, 720, 1280},
     {777, 0, 720, 1280}},
};

constexpr uint32_t kOutputs[] = {zel::ZelI420,      zel::ZelYV12,   zel::ZelNV12,   zel::ZelYUY2,
                                 zel::ZelUYVY,      zel::ZelRGB24,  zel::ZelBGR24,  zel::ZelRGB24Flip,
                                 zel::ZelBGR24Flip, zel::ZelRGBA32, zel::ZelBGRA32, zel::ZelRGBPlanar};

TEST_F(PicturesTest, ShowWhatLiesAtEachPixelInEveryTypeAtEveryAngle) {
    for (const Shape& shape : kSmall) {
        for (const uint32_t output : kOutputs) {
            for (const uint32_t angle : {0, 90, 180, 270}) {
                Choose(shape, output, angle);
                for (uint32_t type = 1; type <= 20; ++type) {
                    if (type == zel::ZelMJPG) continue;
                    const bool odd = (type + angle / 90) % 2 != 0, raw = (type / 2 + output) % 2 != 0;
                    SCOPED_TRACE(testing::Message() << shape.name << ", " << type << " to " << output << " by "
                                                    << angle << (odd ? ", odd" : "") << (raw ? ", raw" : ""));
                    Deliver(shape, type, angle, odd, raw);
                    ASSERT_NO_FATAL_FAILURE(Expect(shape, output, angle));
                }
            }
        }
    }
}

TEST_F(PicturesTest, ShowAllOfACameraPictureThatFits) {
    for (const uint8_t library : {0, 1}) {
        Set(*m_pipeline, KIV_PROCESSING_OPTION_EXTERNAL_VP, library);
        for (const Shape& shape : kLarge) {
            const uint32_t output = library ? zel::ZelNV12 : zel::ZelI420;
            SCOPED_TRACE(testing::Message() << shape.name << " as " << output);
            Choose(shape, output);
            Deliver(shape, library ? zel::ZelI420 : zel::ZelNV12, 0, false, false);
            ASSERT_NO_FATAL_FAILURE(Expect(shape, output, 0));
        }
    }
}

// Colours that change slowly tell their place in a smaller picture too.
TEST_F(PicturesTest, AreMadeSmallerToFitBetweenBars) {
    const auto color = [](double x, double y) {
        return Color{static_cast<int>(40 + 160 * x), static_cast<int>(40 + 160 * y), 90};
    };
    struct Case {
        KivPictureSize picture, delivered;
        KivRect place;
    };
    for (const auto& [size, delivered, place] :
         {Case{{640, 480}, {640, 360}, {80, 0, 480, 360}}, Case{{360, 640}, {360, 202}, {124, 0, 112, 202}}}) {
        for (const uint32_t output : {zel::ZelI420, zel::ZelNV12, zel::ZelRGB24}) {
            SetOutput(*m_pipeline, output, 1280, 720, KIV_RESIZE_FIT);
            const auto sample = GetSample(zel::ZelBGRA32, size.width, size.height);
            PictureAccess source(sample.Get());
            for (uint32_t y = 0; y < size.height; ++y) {
                for (uint32_t x = 0; x < size.width; ++x) {
                    source.Set(x, y, color(1.0 * x / size.width, 1.0 * y / size.height));
                }
            }
            const KivRect face{static_cast<int32_t>(size.width) / 2, 0, 40, 40};
            sample->SetRectListA(&face, 1, 5);
            m_pipeline->DeliverImage(sample.Get());
            const auto picture = m_pictures->Take();
            ASSERT_TRUE(picture);
            const PictureAccess pixels(picture.Get());
            EXPECT_EQ((KivPictureSize{pixels.width, pixels.height}), delivered);
            EXPECT_EQ(m_sink.last, (KivOutputGeometry{delivered.width, delivered.height, delivered.width,
                                                      delivered.height}));
            EXPECT_TRUE(Shows(pixels, [&](int x, int y) {
                const int left = x - place.x;
                if (left < 0 || left >= place.width) return kBlack;
                return color((left + 0.5) / place.width, (y + 0.5) / place.height);
            })) << output;
            KivVideoFormat format;
            picture->GetVideoFormat(&format);
            EXPECT_EQ(format.frame_rate, 30);
            KivRect moved{};
            uint32_t count = 1, tag = 0;
            picture->GetRectListA(&moved, &count, &tag);
            EXPECT_EQ(moved.x, place.x + place.width / 2);
            EXPECT_EQ(tag, 5u);
        }
    }
    // Without a scaler they keep their size.
    KivTesting::FailNext("IVideoProcess::Process", static_cast<uint32_t>(-3));
    m_pipeline->DeliverImage(GetSample(zel::ZelNV12, 640, 480).Get());
    EXPECT_EQ(PictureAccess(m_pictures->Take().Get()).height, 480u);
    EXPECT_EQ(m_sink.last, (KivOutputGeometry{640, 480, 640, 480}));
}

// Whatever host and camera come up with: a picture that arrives is as the host was told, and lies in its
// memory.
TEST_F(PicturesTest, AreToldRightInEverySize) {
    std::minstd_rand random(11);
    const auto any = [&](uint32_t least, uint32_t most) {
        return static_cast<uint32_t>(least + (random() >> 8) % (most - least + 1));
    };
    int arrived = 0;
    for (int i = 0; i < 8000; ++i) {
        const uint32_t types[] = {1, 3, 5, 7, 9, 12, 18, 20}, methods[] = {1, 3, 6};
        const uint32_t type = types[any(0, 7)], width = any(1, 80), height = any(1, 80), angle = any(0, 3) * 90;
        const uint32_t output = kOutputs[any(0, 11)];
        const KivPictureSize aspect{any(1, 40), any(0, 9) == 0 ? 4000 : any(1, 40)};
        SCOPED_TRACE(testing::Message() << type << " " << width << "x" << height << " by " << angle << " into "
                                        << output << " " << aspect.width << ":" << aspect.height);
        SetOutput(*m_pipeline, output, aspect.width, aspect.height, methods[any(0, 2)]);
        Set<uint8_t>(*m_pipeline, KIV_PROCESSING_OPTION_FIT_VERTICAL_FRAME, any(0, 1));
        Set<uint8_t>(*m_pipeline, KIV_PROCESSING_OPTION_AV1RGBENCODING, any(0, 3) == 0);
        Set(*m_pipeline, KIV_PROCESSING_OPTION_VIDEO_ROTATION, angle);
        if (any(0, 1)) {
            const OwnedPicture raw(type, width, height, any(0, 9));
            const VideoRawDataPack pack = raw.Pack(any(0, 3) * 90);
            m_pipeline->DeliverRawImage(&pack);
        } else {
            const auto sample = GetSample(type, width, height);
            const KivRect face{0, 0, 8, 8};
            if (any(0, 1)) sample->SetRectListA(&face, 1, 0);
            m_pipeline->DeliverImage(sample.Get());
        }
        const auto delivered = m_pictures->Take();
        if (!delivered) {
            const uint32_t ratio = std::max(aspect.width / aspect.height, aspect.height / aspect.width);
            ASSERT_TRUE(std::min(width, height) < 40 || ratio >= 10);  // else something is left to show
            continue;
        }
        ++arrived;
        const PictureAccess picture(delivered.Get());
        ASSERT_TRUE(m_sink.last);
        const KivOutputGeometry told = *m_sink.last;
        ASSERT_EQ((KivPictureSize{picture.width, picture.height}), (KivPictureSize{told.width, told.height}));
        ASSERT_LE(told.content_left + told.content_width, told.width);
        ASSERT_EQ(told.content_height, told.height);
    }
    EXPECT_GT(arrived, 6000);
}

TEST(FramePlan, CutsBackgroundsInTheMiddle) {
    struct Case {
        KivPictureSize picture;
        bool landscape;
        KivRect part;
    };
    for (const auto& [picture, landscape, part] :
         {Case{{1280, 720}, true, {0, 0, 1280, 720}}, Case{{1280, 1024}, true, {0, 152, 1280, 720}},
          Case{{1000, 1000}, true, {4, 220, 992, 558}}, Case{{1280, 720}, false, {442, 8, 396, 704}}}) {
        EXPECT_EQ(CutBackground(picture, landscape), part);
    }
    EXPECT_EQ(CutToAspect({1280, 720}, {640, 480}), (KivRect{160, 0, 960, 720}));
    EXPECT_EQ(CutToAspect({1280, 720}, {480, 640}), (KivRect{370, 0, 540, 720}));
    EXPECT_EQ(CutToAspect({1280, 720}, {1, 4000}), KivRect{});
}

}  // namespace
}  // namespace kivtest
